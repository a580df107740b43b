/*
 * Builds the command lines of the mount agent, runs it and turns its exit status and output into a
 * return code and a text for people. Showing and letting go of a backup go through order(), which
 * puts client options, target and date into one argument list; asking for a target and removing
 * one need only a few arguments of their own. They meet in ExecuteShellCommand, which runs the
 * program that init() has found, so init() must have succeeded before. The other functions
 * translate between the agent's forms and this program's: repositories, target names and dates.
 */
#include "vm/mount/target_mounter.h"

#include <algorithm>
#include <array>
#include <sstream>

#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/os_version.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/processes/service_folder.h"
#include "platform/registry/registry.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/machine/commands.h"
#include "system/machine/installation.h"
#include "vm/mount/codes.h"

namespace zar {
namespace {

// English names, whatever the locale. The order counts: dateForAgent takes entry month - 1, and
// dateOfAgent adds 1 to the position that it finds.
constexpr std::array months = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                               "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// describeTarget joins with these and targetOfSpecification cuts at them. The blank before
// "initiator" belongs to the second one, so the name between them ends without it.
constexpr std::string_view specificationBegin = "ISCSI:target=", specificationRest = " initiator=";

// Where the backups are: a folder, or a server and who asks it. The agent has passwords of its own.
std::u16string repositoryOf(const clientOptions& options, bool isOnReplica) {
    // Without a server address the folder alone is the whole argument.
    if (options.tcpServerAddress.empty()) return options.storage;
    // Null means the node's own server below, whether no replica was wanted or none was found.
    const ReplServer* const replica = isOnReplica ? replicaOf(options) : nullptr;
    const std::u16string text = u"krv: ip=" + (replica ? replica->address : options.tcpServerAddress) +
                                u" port=" +
                                toUtf16(std::to_string(replica ? replica->tcpPort : options.tcpPort)) +
                                u" node=" + options.nodeName + u" pass=";
    // Nothing follows "pass=" but a blank, if anything. So maskPasswordInCommandLine cuts "pass=
    // as_node=X" down to "as_node=X" and the rest stays readable.
    return options.asNodeName.empty() ? text : text + u" as_node=" + options.asNodeName;
}

// Whatever is neither tape nor vtl counts as disk.
std::u16string storageTypeOf(const clientOptions& options) {
    return options.vmStorageType == VmStorageType::tape  ? u"tape"
           : options.vmStorageType == VmStorageType::vtl ? u"vtl"
                                                         : u"disk";
}

// The index is the agent's exit status: 5 gives "Volume already mounted", 11 "dismount failed", 13
// "view failed". An entry put in between would shift those after it, so new ones belong at the
// end.
constexpr std::array<std::string_view, 38> resultTexts = {
    "",
    "Mount Failed",
    "Mount Driver Error",
    "Mount Volume Letter Busy",
    "Mount Wrong Parameters",
    "Volume already mounted",
    "Mount wrong permissions",
    "Mount Network Drive",
    "Mount Locked by Server",
    "Can not change repository",
    "Dismount successful",
    "dismount failed",
    "view successful",
    "view failed",
    "connection failed",
    "connection timed out",
    "Mount Failed to Find Repository",
    "Mount Job Not Found",
    "Mount Job Folder Not Found",
    "Mount wait for next DR",
    "Mount Job not found",
    "Mount Job Folder not found",
    "Wait for Next DR",
    "Can Not Remove Repository",
    "Repository Got Mounts",
    "Remove Success",
    "IRestore Submit Success",
    "IRestore Submit fail",
    "IRestore failed to find repository",
    "IRestore Job Not Found",
    "IRestore Job Folder Not Found",
    "IRestore wait for next DR",
    "IRestore wrong parameters",
    "IRestore wrong permissions",
    "IRestore Network Drive",
    "IRestore Locked by server",
    "IRestore Volume Letter in use",
    "IRestore Already Restored",
};

// Agents may say more of a target in its line. A longer name is another one.
bool namesTarget(std::string_view said, std::string_view target) {
    // What may belong to a longer name. "web-7" is not found in "web-70" or "old.web-7", but it is
    // in "target=web-7 initiator", for neither '=' nor a blank is a part.
    const auto isPart = [](char c) {
        return isAsciiLetterOrDigit(c) || std::string_view(",-.:").find(c) != std::string_view::npos;
    };
    // A hit within a longer name does not end the search, since the name may stand alone further
    // on.
    for (std::size_t at = said.find(target); at != said.npos; at = said.find(target, at + 1)) {
        const std::size_t end = at + target.size();
        if ((at == 0 || !isPart(said[at - 1])) && (end == said.size() || !isPart(said[end]))) return true;
    }
    return false;
}

}  // namespace

std::string folderOfTarget(std::string_view target) {
    const std::string folder = targetsFolder();
    // An empty folder is handed on as it is. With the name appended it would become "/web-7", a
    // path at the root.
    return folder.empty() ? folder : folder + '/' + std::string(target);
}

vmFileLevelRestoreDiskData describeTarget(const std::string& name, std::string_view initiator) {
    return {formatNarrow("%s%s%s%s", specificationBegin, name, specificationRest, initiator), name,
            folderOfTarget(name)};
}

std::string targetOfSpecification(std::string_view specification) {
    if (specification.starts_with(specificationBegin)) specification.remove_prefix(specificationBegin.size());
    // Without the initiator part find() gives npos and substr() takes the whole rest, so a bare
    // "web-7" comes back unchanged.
    return std::string(specification.substr(0, specification.find(specificationRest)));
}

std::string dateForAgent(const dsDate& date) {
    // Guards the index into months. A zero date has month 0 and becomes an empty text.
    if (date.month < 1 || date.month > months.size()) return {};
    return formatNarrow("%04u-%s-%02u %02u:%02u:%02u", date.year(), months[date.month - 1], date.day,
                        date.hour, date.minute, date.second);
}

dsDate dateOfAgent(std::string_view text) {
    // '0' stands for a digit and 'A' for a character that the search in months checks; the others
    // must be there as they are. This fixes the offsets below: month at 5, day at 9, hour at 12,
    // minute at 15, second at 18.
    constexpr std::string_view form = "0000-AAA-00 00:00:00";
    if (text.size() != form.size()) return {};
    for (std::size_t i = 0; i < form.size(); ++i)
        if (form[i] == '0' ? text[i] < '0' || text[i] > '9' : form[i] != 'A' && text[i] != form[i]) return {};
    const auto month = std::ranges::find(months, text.substr(5, 3));
    if (month == months.end()) return {};
    // Reads two digits, which the form has already checked, so the value is 99 at most and fits a
    // byte. The year takes two of them: "2026" is 20 * 100 + 26.
    const auto number = [&](std::size_t at) {
        return static_cast<std::uint8_t>((text[at] - '0') * 10 + text[at + 1] - '0');
    };
    return {static_cast<std::uint16_t>(number(0) * 100 + number(2)),
            static_cast<std::uint8_t>(month - months.begin() + 1),
            number(9),
            number(12),
            number(15),
            number(18)};
}

// The command for showDisks and letGo, which differ only in the verb. `line`, when given, has the
// arguments appended for a later message.
AgentStatus vmFileLevelRestoreMounter::order(std::u16string_view verb, const MountTarget& wanted,
                                             std::string& said, std::string* line) const {
    const Options options = optGetCurrentOptions();
    std::vector<std::u16string> arguments = {std::u16string(verb),
                                             u"-rep",
                                             repositoryOf(*options, wanted.isOnReplica),
                                             u"-vmname",
                                             wanted.machine,
                                             u"-date",
                                             toUtf16(dateForAgent(wanted.date)),
                                             u"-WriteCacheType",
                                             u"disk",
                                             u"-target",
                                             toUtf16(wanted.target.FullName),
                                             u"-expireprotect",
                                             options->vmExpireProtect ? u"yes" : u"no",
                                             u"-VMISCSIServerAddress",
                                             options->vmIscsiServerAddress,
                                             u"-StorageType",
                                             storageTypeOf(*options)};
    // An empty label leaves "-disk" out, rather than giving it an empty value.
    if (!wanted.target.label.empty())
        arguments.insert(arguments.end(), {u"-disk", toUtf16(wanted.target.label)});
    if (wanted.isNeeded) arguments.insert(arguments.end(), {u"-needed", u"yes"});
    arguments.insert(arguments.end(), wanted.settings.begin(), wanted.settings.end());
    // Collected before the password is dealt with, so the line has nothing of it.
    if (line)
        for (const std::u16string& argument : arguments) *line += toUtf8(argument) + ' ';
    // One that was typed is stored nowhere; among the arguments others could read it.
    std::optional<std::string> password;
    if (options->setBy[static_cast<std::size_t>(OptionId::password)] & optionSource::application) {
        // The argument is only the word "read"; the password goes in through the agent's input,
        // ended by a newline.
        arguments.insert(arguments.end(), {u"-password", u"read"});
        password = std::string(options->password.reveal()) + '\n';
    }
    const AgentStatus status = ExecuteShellCommand(std::move(arguments), said, password);
    // Not before the call has returned, for the agent's input is taken from this string.
    if (password) wipe(password->data(), password->size());
    return status;
}

// On success `why` keeps what it had. Unlike showDisks this writes nothing to the error log, so
// the caller has to pass the reason on.
Rc vmFileLevelRestoreMounter::letGo(const MountTarget& wanted, std::string& why) const {
    std::string said;
    if (order(u"free", wanted, said) == AgentStatus::done) return {};
    why = getQJSmessage(said);
    return rc::targetFailed;
}

// The disks of a machine are one target of our own agent, for a volume may lie on several of them.
Rc vmFileLevelRestoreMounter::showDisks(const MountTarget& wanted, std::string& why) const {
    std::string said, line;
    const AgentStatus status = order(u"add", wanted, said, &line);
    if (status == AgentStatus::done) {
        // Success may still come with a warning, and `why` gets the text from its code on, without
        // the newlines at the end. In "ok\nKMQ3108W disk 2\n" that starts at 3 and is 15
        // characters long. Without the code `missing` is the size of the text, and substr() from
        // there is empty whatever the count.
        const std::size_t missing = std::min(said.find("KMQ3108W"), said.size());
        why = said.substr(missing, said.find_last_not_of('\n') + 1 - missing);
        return {};
    }
    const std::string& name = wanted.target.ShortName;
    // That a target is mounted already has a message of its own, except for a machine that needs
    // it: there the agent's words are kept.
    why = status == AgentStatus::mountedAlready && !wanted.isNeeded
              ? nlMsgText(2524, wanted.machine, name)
              : nlMsgText(2435, wanted.machine, name, getQJSmessage(said));
    // For a machine that runs from the backup the command and the whole output come first. The
    // command is masked, as the repository in it has a "pass=" part.
    if (wanted.isNeeded) why = nlMsgText(2448, maskPasswordInCommandLine(std::move(line)), said) + why;
    (void)errorLogWrite(why);
    return rc::targetFailed;
}

// Another agent is asked for this one target; ours is asked without a name, and its answer is
// searched. A question that fails gives unknown and not no, so that hideDisks still tries to
// remove the target.
IsMounted vmFileLevelRestoreMounter::isDiskMounted(std::string_view target) const {
    std::string said;
    std::vector<std::u16string> question = {u"view"};
    if (isForeign()) question.push_back(toUtf16(target));
    if (ExecuteShellCommand(std::move(question), said) != AgentStatus::done) return IsMounted::unknown;
    return namesTarget(said, target) ? IsMounted::yes : IsMounted::no;
}

Rc vmFileLevelRestoreMounter::hideDisks(std::string_view machine, const vmFileLevelRestoreDiskData& target,
                                        InUse inUse) const {
    // Only a certain no ends it here. With unknown the removal is tried, and the agent's answer
    // decides.
    if (isDiskMounted(target.ShortName) == IsMounted::no) return {};
    std::vector<std::u16string> arguments = {u"del", u"-target", toUtf16(target.FullName)};
    if (inUse == InUse::goes) arguments.push_back(u"-force");
    std::string said;
    if (ExecuteShellCommand(std::move(arguments), said) == AgentStatus::done) return {};
    (void)errorLogWrite(nlMsgTextW(2436, machine, target.ShortName, getQJSmessage(said)));
    return rc::targetFailed;
}

// The other one is a program for a single kind of processor.
Rc WardelforVEMounter::init() {
    // No registry value means our own agent. A value that is empty, or another processor than
    // amd64, means that the named agent can't be used; ours does not take its place then.
    const auto path = registryText(HKEY_LOCAL_MACHINE, u"SOFTWARE\\OKV\\Mendrel", u"InstallPath");
    if (path && (path->empty() || psGetProcessorType() != ProcessorType::amd64)) return rc::agentMissing;
    isForeign_ = path.has_value();
    // The registry's path is joined without a separator, so it must end in a backslash itself. The
    // path and isForeign_ are set before the file is looked for, and stay so when it is missing.
    shell_ = path ? *path + u"shell\\MendrelShell.exe" : psGetProgramDir() + u"\\zarmount";
    ZAR_TRACE(TR_VMRESTFILE, "%s: mount command is \"%s\"\n", __func__, shell_);
    return psFileExists(shell_) ? rc::success : rc::shellMissing;
}

AgentStatus WardelforVEMounter::ExecuteShellCommand(std::vector<std::u16string> arguments, std::string& said,
                                                    const std::optional<std::string>& input) const {
    // Callers pass the verb and what follows it; the program and "-c mount" come in front here.
    arguments.insert(arguments.begin(), {shell_, u"-c", u"mount"});
    if (traceOn(TR_VMRESTFILE)) {
        std::string line;
        for (const std::u16string& argument : arguments) line += toUtf8(argument) + ' ';
        ZAR_TRACE(TR_VMRESTFILE, "%s: %s\n", __func__, maskPasswordInCommandLine(std::move(line)));
    }
    ProgramResult result;
    const Rc rc = psCmdExecute(
        {.arguments = std::move(arguments), .input = input, .output = Program::Output::capture}, result);
    said = std::move(result.output);
    // A program that could not be run counts as mountFailed. Otherwise the exit status is taken as
    // it is, so it may be a number that AgentStatus has no name for; resultText copes with that.
    const auto status = rc.ok() ? static_cast<AgentStatus>(result.status) : AgentStatus::mountFailed;
    ZAR_TRACE(TR_VMRESTFILE, "Wardel for VE Mounter: %s, rc = %d\n%s\n", resultText(status), result.status,
              said);
    return status;
}

// The first 'E' of the line must be at index 7, right after "QJC" and four characters. "QJC0123E"
// is kept, while "QJC0123W Error" has its first 'E' at 9 and is left out.
std::string WardelforVEMounter::getQJSmessage(const std::string& said) {
    constexpr std::size_t severity = 7;
    std::istringstream lines(said);
    std::string errors;
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with("QJC") && line.find('E') == severity) errors += '\t' + line + '\n';
    return errors.empty() ? said : errors;
}

std::string_view WardelforVEMounter::resultText(AgentStatus status) {
    // A negative status becomes a huge number here, so the one comparison below catches it, too.
    const auto number = static_cast<std::size_t>(status);
    return number < resultTexts.size() ? resultTexts[number] : "Internal Error occurred";
}

std::string maskPasswordInCommandLine(std::string line) {
    const std::size_t begin = line.find("pass=");
    if (begin == line.npos) return line;
    // The blank goes with the password: "node=WEB pass=abc -vmname" becomes "node=WEB -vmname".
    // Without a blank the rest of the line is cut.
    const std::size_t blank = line.find(' ', begin);
    return line.erase(begin, blank == line.npos ? line.npos : blank + 1 - begin);
}

}  // namespace zar
