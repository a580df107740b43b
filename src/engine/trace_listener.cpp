#include "engine/trace_listener.h"

#include <stop_token>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace_diagnostics.h"
#include "base/trace/trace_output.h"
#include "engine/engine.h"
#include "engine/trace_verbs.h"
#include "options/table/option_names.h"
#include "options/table/option_text.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/network/pipes.h"
#include "platform/processes/handles.h"
#include "platform/processes/process.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "status/return_code_messages.h"
#include "system/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// For each step of somebody who asks: he may run on a busy machine, and others wait behind him for
// twice as long.
constexpr auto patience = 5s;

// How a command ended, as whoever asked gets it.
struct Outcome {
    TraceLevel level = TraceLevel::success;
    std::string text = {};
};

Outcome failure(Rc rc) {
    return {TraceLevel::error, nlMsgText(QzcRCMap::ccMap(rc))};
}
Outcome invalidItem(std::string_view item) {
    return {TraceLevel::error, nlMsgText(1107, item)};
}

// The items without their first letters. Nothing when a text has no end.
std::optional<std::vector<std::string_view>> itemsOf(ByteView bytes) {
    std::vector<std::string_view> items;
    for (std::string_view rest = traceText(bytes); !rest.empty() && rest.front() != 0;) {
        const std::size_t end = rest.find('\0');
        if (end == rest.npos) return std::nullopt;
        items.push_back(rest.substr(1, end - 1));
        rest.remove_prefix(end + 1);
    }
    return items;
}

struct TraceWishes {
    std::string_view file, flags;
    std::uint32_t maximum = 0, segment = 0;

    bool read(std::string_view item) {
        const std::size_t equals = std::min(item.find('='), item.size());
        const std::string_view value = item.substr(std::min(equals + 1, item.size()));
        if (value.empty()) return false;
        switch (optGetOptionIdByName(toUtf16(item.substr(0, equals)))) {
            case OptionId::traceFile:
                file = value;
                return true;
            case OptionId::traceFlags:
                flags = value;
                return true;
            case OptionId::traceMax:
                return readNumber(value, maximum);
            case OptionId::traceSegSize:
                return readNumber(value, segment) && segment <= 1000;
            default:
                return false;
        }
    }
};

Outcome enable(ByteView bytes) {
    const auto items = itemsOf(bytes);
    if (!items || items->empty()) return failure(rc::optionInvalid);
    TraceWishes wishes;
    for (const std::string_view item : *items)
        if (!wishes.read(item)) return invalidItem(item);

    Outcome outcome;
    if (!trIsOpen()) {
        trSetSegSize(wishes.segment);
        trSetMaxSize(wishes.maximum);
        if (!wishes.file.empty() && traceOpenFromOutside(wishes.file).failed())
            return failure(rc::traceNotOpened);
    } else if (!wishes.file.empty() || wishes.maximum != 0 || wishes.segment != 0) {
        outcome = {TraceLevel::warning, nlMsgText(2804, typedPathOf(toUtf16(trGetFileName())))};
    }
    // What is wrong with the list is told where it came from, not on this process's screen.
    const std::string flags = toUtf8(optCommasToBlanks(toUtf16(wishes.flags)));
    if (!flags.empty() && traceSetFlags(flags, true).failed()) return invalidItem("TRACEFLAGS=" + flags);
    return outcome;
}

Outcome query(ByteView bytes) {
    const auto items = itemsOf(bytes);
    if (!items) return failure(rc::optionInvalid);
    TraceStatus wanted = TraceStatus::all;
    for (const std::string_view item : *items) {
        const OptionRow* const name = optGetOptionName(toUtf16(item));
        if (name && name->name == u"ALL")
            wanted = TraceStatus::all;
        else if (name && name->name == u"ON")
            wanted = TraceStatus::enabled;
        else if (name && name->name == u"OFF")
            wanted = TraceStatus::disabled;
        else if (name && name->name == u"BASIC")
            wanted = TraceStatus::summary;
        else
            return invalidItem(item);
    }
    return {TraceLevel::success, trStatus(wanted)};
}

Outcome carryOut(const VerbView& command) {
    ZAR_TRACE(TR_UTIL, "Trace command %#08x.\n", command.code());
    if (const auto enabling = readVerb<verb::ClientTraceEnableCmd>(command)) return enable(enabling->items);
    if (const auto asking = readVerb<verb::ClientTraceQueryCmd>(command)) return query(asking->items);
    if (!command.is<verb::ClientTraceDisableCmd>()) return failure(rc::optionInvalid);
    traceClose();
    return {};
}

class TraceDoor {
public:
    Rc run() {
        // Nobody asks a short run, and a pipe would cost it some milliseconds.
        if (psThreadDelay(1s).failed()) return {};
        ZAR_TRACE(TR_UTIL, "Entering listenForTraceNotification(). pipeNameIn = '%s'\n", name_);
        if (const Rc rc = inbound_.create(name_); rc.failed()) return failed("NpInitInbound()", rc);
        // A wait for somebody ends at once when somebody comes.
        const std::stop_callback wake(threadStopToken(), [this] { knock(); });
        inbound_.whenSilent(patience, noLonger);
        for (bool goesOn = true; goesOn && !threadStopRequested();) {
            const Rc rc = inbound_.accept(1h);
            if (rc == Rc(ERROR_SEM_TIMEOUT)) continue;
            if (threadStopRequested()) return rc;
            if (rc.failed()) return failed("NpAcceptInbound()", rc);
            goesOn = !inbound_.isPartnerTrusted() || serve();
            inbound_.disconnect();
        }
        return {};
    }

private:
    // Why nobody can switch this trace on is read in the error log.
    static Rc failed(const char* what, Rc rc) {
        traceErrorMsg(TR_UTIL, "%s failed, rc = %d.\n", what, rc);
        return rc;
    }
    void knock() {
        inbound_.abort();
        const HANDLE pipe = CreateFileW(name_.c_str(), GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr);
        if (pipe == INVALID_HANDLE_VALUE) return;  // busy, and then it notices
        DWORD put = 0;
        (void)WriteFile(pipe, "", 1, &put, nullptr);
        CloseHandle(pipe);
    }

    // One client with one command. False when the listener is to end.
    bool serve() {
        std::vector<std::uint8_t> room;
        const auto first = receiveTraceVerb(inbound_, room);
        if (!first) {
            (void)failed("getVerb()", rc::unexpected);
            return true;
        }
        if (first->is<verb::ClientTraceShutdown>()) return false;
        const std::u16string name = tracePipeName(TracePipe::out, GetCurrentProcessId());
        PipeTransport answers;
        constexpr auto milliseconds = static_cast<DWORD>(std::chrono::milliseconds(patience).count());
        if (!WaitNamedPipeW(name.c_str(), milliseconds) || answers.open(name, true).failed() ||
            !answers.isPartnerTrusted())
            return true;
        answers.limitWrites(1s);  // the engine's end waits for it

        verb::ClientTraceSignOnResp greeting;
        greeting.party.type = traceParty();
        const Outcome refusal = failure(rc::unexpected);
        const bool signsOn = readVerb<verb::ClientTraceSignOn>(*first).has_value();
        if (!signsOn) greeting.result = refusal.level, greeting.message = traceBytes(refusal.text);
        if (sendTraceVerb(answers, greeting).failed() || !signsOn) return true;

        const auto command = receiveTraceVerb(inbound_, room);
        if (!command) return true;
        const Outcome outcome = carryOut(*command);
        verb::ClientTraceCmdResp answer;
        answer.result = outcome.level;
        answer.message = traceBytes(outcome.text).first(std::min(outcome.text.size(), longestField));
        if (const Rc rc = sendTraceVerb(answers, answer); rc.failed()) (void)failed("NpWrite()", rc);
        return true;
    }

    const std::u16string name_ = tracePipeName(TracePipe::in, GetCurrentProcessId());
    PipeTransport inbound_;
};

}  // namespace

Rc TraceListener::start(StartUp& startUp) {
    const ProgramType program = startUp.settings.program;
    if (program == ProgramType::admin || program == ProgramType::acceptor) return {};
    if (!optGetCurrentOptions()->zarTraceListen) return {};
    const Rc rc = BeginNamedThread(
        thread_, u"psListenForTraceNotification", [] { return TraceDoor().run(); }, ThreadLimit::exempt);
    if (rc.failed()) ZAR_TRACE(TR_UTIL, "listenForTraceNotification thread did not start, rc = %d.\n", rc);
    return {};
}

}  // namespace zar
