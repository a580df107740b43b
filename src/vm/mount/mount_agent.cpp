#include "vm/mount/mount_agent.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "platform/processes/service_folder.h"
#include "platform/registry/registry.h"
#include "platform/text/text.h"
#include "system/machine/commands.h"
#include "system/machine/installation.h"
#include "vm/mount/codes.h"

namespace zar {
namespace {

constexpr std::array months = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                               "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

}  // namespace

std::string folderOfTarget(std::string_view target) {
    const std::string folder = targetsFolder();
    return folder.empty() ? folder : folder + '/' + std::string(target);
}

std::string dateForAgent(const dsDate& date) {
    if (date.month < 1 || date.month > months.size()) return {};
    return formatNarrow("%04u-%s-%02u %02u:%02u:%02u", date.year(), months[date.month - 1], date.day,
                        date.hour, date.minute, date.second);
}

dsDate dateOfAgent(std::string_view text) {
    constexpr std::string_view form = "0000-AAA-00 00:00:00";
    if (text.size() != form.size()) return {};
    for (std::size_t i = 0; i < form.size(); ++i)
        if (form[i] == '0' ? text[i] < '0' || text[i] > '9' : form[i] != 'A' && text[i] != form[i]) return {};
    const auto month = std::ranges::find(months, text.substr(5, 3));
    if (month == months.end()) return {};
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

// People may have another one.
Rc WardelforVEMounter::init() {
    const auto path = registryText(HKEY_LOCAL_MACHINE, u"SOFTWARE\\OKV\\Mendrel", u"InstallPath");
    if (path && path->empty()) return rc::agentMissing;
    shell_ = path ? *path + u"shell\\MendrelShell.exe" : psGetProgramDir() + u"\\zarmount";
    return psFileExists(shell_) ? rc::success : rc::shellMissing;
}

Rc WardelforVEMounter::run(std::vector<std::u16string> arguments, std::string& said) const {
    arguments.insert(arguments.begin(), {shell_, u"-c", u"mount"});
    ProgramResult result;
    const Rc rc =
        psCmdExecute({.arguments = std::move(arguments), .output = Program::Output::capture}, result);
    said = std::move(result.output);
    ZAR_TRACE(TR_VMRESTFILE, "WardelforVEMounter: status %d\n%s\n", result.status, said);
    return rc.ok() && result.status == 0 ? rc::success : rc::targetFailed;
}

Rc WardelforVEMounter::createiSCSITarget(const MountTarget& target, std::string& why) const {
    std::vector<std::u16string> arguments = {
        u"add",     u"-vmname",          target.machine, u"-date", toUtf16(dateForAgent(target.date)),
        u"-target", toUtf16(target.name)};
    arguments.insert(arguments.end(), target.settings.begin(), target.settings.end());
    return run(std::move(arguments), why);
}

Rc WardelforVEMounter::removeiSCSITarget(std::string_view target, InUse inUse) const {
    std::string said;
    std::vector<std::u16string> arguments = {u"del", u"-target", toUtf16(target)};
    if (inUse == InUse::goes) arguments.push_back(u"-force");
    return run(std::move(arguments), said);
}

}  // namespace zar
