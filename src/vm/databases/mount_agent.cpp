#include "vm/databases/mount_agent.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/registry/registry.h"
#include "platform/text/text.h"
#include "system/machine/commands.h"

namespace zar {
namespace {

constexpr Rc agentMissing{6525}, shellMissing{6526}, agentFailed{6586};
constexpr int exitMountedAlready = 5, exitDismounted = 10;

Rc findShell(std::u16string& shell) {
    const auto path = registryText(HKEY_LOCAL_MACHINE, u"SOFTWARE\\OKV\\Mendrel", u"InstallPath");
    if (!path || path->empty()) return agentMissing;
    shell = *path + u"shell\\MendrelShell.exe";
    return psFileExists(shell) ? Rc() : shellMissing;
}

// Runs "mount ..."; `also`: what the agent may end with besides 0 when all is well.
Rc MendrelCLICmd(std::vector<std::u16string> arguments, int also) {
    std::u16string shell;
    if (const Rc rc = findShell(shell); rc.failed()) return rc;
    arguments.insert(arguments.begin(), {shell, u"-c", u"mount"});
    for (const std::u16string& argument : arguments) ZAR_TRACE(TR_GENERAL, "  %s\n", argument);
    ProgramResult result;
    const Rc rc =
        psCmdExecute({.arguments = std::move(arguments), .output = Program::Output::capture}, result);
    ZAR_TRACE(TR_GENERAL, "MendrelCLICmd(): status %d\n%s\n", result.status, result.output);
    return rc.ok() && (result.status == 0 || result.status == also) ? Rc() : agentFailed;
}

Rc told(Rc rc) {
    if (rc == agentFailed) (void)errorLogWrite(nlMsgTextW(6586));
    return rc;
}

// The agent takes the words of the repository's name apart.
bool isOneWord(std::u16string_view text) {
    return !text.empty() && std::ranges::none_of(text, [](char16_t c) { return c <= u' ' || c == u'"'; });
}

Rc repositoryOf(const SessionObject& session, std::u16string& repository) {
    const SessionAttributes& attr = session.attr;
    const std::u16string &node = attr.names.node(), &from = attr.names.fromNode();
    const std::u16string& as = attr.names.asNode();
    if (attr.serverPort == 0 || !isOneWord(attr.serverAddress) || !isOneWord(node))
        return rc::invalidParameter;
    repository = formatText(u"krv: ip=%s port=%d node=%s", attr.serverAddress, attr.serverPort, node);
    const std::u16string& other = as.empty() ? from : as;
    if (!other.empty() && other != node) {
        if (!isOneWord(other)) return rc::invalidParameter;
        repository += (as.empty() ? u" -from_node=" : u" -as_node=") + other;
    }
    repository += u" pass=";  // it has its own
    return {};
}

// "2026-Dec-24 18:30:00". Empty for what is no date.
std::u16string dateForAgent(std::u16string_view digits) {
    constexpr std::array months = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                   "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
    if (digits.size() != 14 || !std::ranges::all_of(digits, isDigit)) return {};
    const std::size_t month = static_cast<std::size_t>((digits[4] - u'0') * 10 + digits[5] - u'0');
    if (month < 1 || month > months.size()) return {};
    return formatText(u"%s-%s-%s %s:%s:%s", digits.substr(0, 4), months[month - 1], digits.substr(6, 2),
                      digits.substr(8, 2), digits.substr(10, 2), digits.substr(12, 2));
}

}  // namespace

Rc RunMendrelMountCmd(const SessionObject& session, const VmPartition& partition,
                      std::u16string_view target) {
    std::u16string repository;
    if (const Rc rc = repositoryOf(session, repository); rc.failed()) return rc;
    const std::u16string date = dateForAgent(partition.date);
    if (date.empty()) return rc::invalidParameter;
    (void)MendrelCLICmd({u"remove", u"-rep", repository}, 0);  // a connection that an earlier run has left
    return told(
        MendrelCLICmd({u"add", u"-rep", repository, u"-vmname", partition.machine, u"-disk",
                       toUtf16(partition.disk), u"-date", date, u"-type", u"partition", u"-PartitionNumber",
                       toUtf16(partition.partition), u"-target", std::u16string(target)},
                      exitMountedAlready));
}

Rc dismountVmPartition(std::u16string_view target) {
    return told(MendrelCLICmd({u"del", u"-target", std::u16string(target), u"-force"}, exitDismounted));
}

}  // namespace zar
