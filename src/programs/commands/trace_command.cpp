
/*
 * Lets a user look at, start or stop the trace of another running zarc process, given by its
 * number. The words typed are checked first, then one request goes to that process and its reply
 * is told on the console. A number alone asks for the state, "disable" ends the trace, and
 * "enable" may be followed by a file and by trace classes.
 */
#include "base/codes.h"
#include "base/text/format.h"
#include "engine/trace_request.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "settings/codes.h"

namespace zar {
namespace {

// Tells the outcome and hands the code back unchanged, except when the request got through but the
// reply is an error: then the command fails as well, with the text of the reply.
Rc tell(Console& console, const std::string& process, Rc rc, const TraceReply& reply) {
    if (rc == rc::timedOut) {
        console.fail("The process " + process + " does not answer.");
    } else if (rc.failed()) {
        console.fail("No zarc of yours with the number " + process +
                     " can be asked; 'pgrep zarc' tells which ones run.");
    } else if (reply.level == TraceLevel::error) {
        return console.refuse(rc::optionInvalid, reply.text);
    } else if (!reply.text.empty()) {
        console.say(reply.text);
    }
    return rc;
}

}  // namespace

Rc traceProcess(Client&, Console& console, const CommandLine& line) {
    const std::span<const std::string> words = line.operands;
    const std::string process = words.empty() ? "" : words[0], action = words.size() < 2 ? "" : words[1];
    std::uint32_t number = 0;
    const bool enables = action == "enable";
    // Zero is no process to ask. Words after the action are taken only with "enable", so "4711
    // disable now" is refused.
    if (!readNumber(process, number) || number == 0 ||
        (!enables && (words.size() > 2 || (!action.empty() && action != "disable"))))
        return console.refuse("Say which process, and what: 'zarc help trace' tells more.");
    TraceReply reply;
    if (action.empty()) {
        const std::string on[] = {"ON"};
        return tell(console, process, askForTrace(number, TraceRequest::query, on, reply), reply);
    }
    if (!enables) return tell(console, process, askForTrace(number, TraceRequest::disable, {}, reply), reply);

    const std::string file = words.size() > 2 ? words[2] : homeDirectory() + "/trace-" + process + ".txt";
    std::string classes;
    // A span can't be cut beyond its end, hence the minimum: "4711 enable" has two words, gives an
    // empty rest, and SERVICE is used. Classes can be given only after a file.
    for (const std::string& name : words.subspan(std::min<std::size_t>(3, words.size())))
        classes += name + ' ';
    const std::string items[] = {"TRACEFILE=" + toUtf8(windowsPathOf(file)),
                                 "TRACEFLAGS=" + (classes.empty() ? "SERVICE" : classes)};
    const Rc rc = tell(console, process, askForTrace(number, TraceRequest::enable, items, reply), reply);
    // The hint needs both: the request got through, and the process reported success.
    if (rc.ok() && reply.level == TraceLevel::success)
        console.say("It writes what it does into " + file + "; 'zarc trace " + process +
                    " disable' ends that.");
    return rc;
}

}  // namespace zar
