#include "image/quenby/quenby_scripts.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "image/codes.h"
#include "image/quenby/quenby_helper.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "system/machine/companion_products.h"

namespace zar {
namespace {

// What stands in braces is filled in. {LOG}: a line of the script's log follows; {AT}: where the volume is
// mounted; {BEGIN TEXT} and {END TEXT}: the frames around what the script does.
constexpr std::string_view mountScript = R"(@echo off
rem 
rem MOUNTING THE '{VOLUME}' VOLUME BEFORE THE BACKUP
{BEGIN Start Mount}
{QDRIVE}
cd "{INSTALL}\shell"
QuenbyShell.exe -c mount add -ro -rep "{REPOSITORY}" -target "{AT}" -policy "{POLICY}" -server "{CLIENT}" -volume "{VOLUME}\" -date "last snapshot" -login UserFromFile -pass "{QDRIVE}\QuenbyKRVScripts\credential.txt" >> "{DIR}\Mount.log" 2>&1
if errorlevel 1 goto :error_end
{END  End  Mount}
rem FINISHED MOUNTING THE '{VOLUME}' VOLUME
cd "{DIR}"
EXIT /B
rem Error occurred - Do Error Processing
:error_end
{LOG} .
{LOG} ***** ERROR: could not mount drive, aborting backup *****
{FRAME  End  Mount}
cd "{DIR}"
EXIT /B
)";
constexpr std::string_view dismountScript = R"(@echo off
rem 
rem DISMOUNTING THE '{VOLUME}' VOLUME AFTER THE BACKUP
{BEGIN Start Dismount}
{QDRIVE}
cd "{INSTALL}\shell"
QuenbyShell.exe -c mount del -target "{AT}" -force >> "{DIR}\Dismount.log" 2>&1
{END  End  Dismount}
rem FINISHED DISMOUNTING THE '{VOLUME}' VOLUME
cd "{DIR}"
EXIT /B
)";
constexpr std::string_view backupScript = R"(@echo off
rem 
rem Must have already registered this node "register node {NODE} <password>" - this is done in the scheduler.bat
rem Must have already registered this node "register node {CLIENT} <password>" - this is done in the scheduler.bat
rem Must have already established proxy relationships "grant proxy target={CLIENT} agent={NODE}" - this is done in the scheduler.bat
rem {TYPE} backup of the '{VOLUME}' drive of server {CLIENT}
{BEGIN Start Backup}
{CDRIVE}
cd "{HERE}"
zarc.exe {TYPE} "{VOLUME}*" -sub=yes -asnode={CLIENT} -snapshotroot="{AT}"{DESCRIPTION} >> "{DIR}\Krv.log" 2>&1
if errorlevel 1 goto :error_end
{END  End  Backup}
{QDRIVE}
cd "{DIR}"
EXIT /B
rem Error occurred - Do Error Processing
:error_end
{LOG} .
{LOG} ***** ERROR: could not backup Quenby *****
{FRAME  End  Backup}
{QDRIVE}
cd "{DIR}"
EXIT /B
)";
// Passwords reach it in files that only their owner reads, for every user can list command lines.
constexpr std::string_view schedulerScript = R"(@echo off
rem 
{BEGIN Schedule Backup}
if "%1" == "" goto :commandsyntax
if "%2" == "" goto :commandsyntax
{CDRIVE}
cd "{HERE}"
if "%3" == "" goto :noregisternode
{LOG} --------- Registering KRV Node {CLIENT} -----------------
{LOG} --------- Registering KRV Node {NODE} -----------------
zaradmc.exe -id=%1 macro %3 < %2 >> "{DIR}\Schedule.log" 2>&1
:noregisternode
zaradmc.exe -id=%1 grant proxy target={CLIENT} agent={NODE} < %2 >> "{DIR}\Schedule.log" 2>&1
zaradmc.exe -id=%1 define schedule {DOMAIN} {SCHEDULE} description='{POLICY}' action=command objects='{DIR}\krv.bat' options='-preschedulecmd={DIR}\mount.bat -postschedulecmd={DIR}\dismount.bat' starttime={START} period={PERIOD} perunits={UNIT} dayofWeek={DAY} < %2 >> "{DIR}\Schedule.log" 2>&1
zaradmc.exe -id=%1 define association {DOMAIN} {SCHEDULE} {NODE} < %2 >> "{DIR}\Schedule.log" 2>&1
{QDRIVE}
cd "{DIR}"
{END  End Schedule Backup}
EXIT /B
:commandsyntax
echo Command syntax:
echo         scheduler (KRV Admin UserId) (Password file) (Macro file)
echo where:
echo        (KRV Admin UserId) = UserId for the zaradmc.exe program
echo        (Password file)    = File with the password for the zaradmc.exe program
echo        (Macro file)       = File with "register node" for {CLIENT} and {NODE} (OPTIONAL)
{LOG} .
{LOG} ***** ERROR: correct parameters not supplied on command line *****
{FRAME  End  Backup}
EXIT /B
)";

using Values = std::map<std::string_view, std::string>;

class Script {
public:
    // `log` is the name of the file that the script writes down in.
    Script(const Values& values, std::string_view log)
        : values_(values), line_("echo>>\"" + values.at("DIR") + "\\" + std::string(log) + ".log\"") {}

    std::string fill(std::string_view text) const {
        std::string out;
        while (true) {
            const std::size_t open = text.find('{');
            out += text.substr(0, open);
            if (open == text.npos) return out;
            const std::size_t close = text.find('}', open);
            out += valueOf(text.substr(open + 1, close - open - 1));
            text.remove_prefix(close + 1);
        }
    }

private:
    std::string valueOf(std::string_view name) const {
        const std::size_t blank = name.find(' ');
        const std::string_view word = name.substr(0, blank);
        if (word == "LOG") return line_;
        if (blank == name.npos) return values_.at(name);
        const std::string text = line_ + " --------- %date% %time% " + std::string(name.substr(blank + 1)) +
                                 " \"" + values_.at("AT") + "\" -----------------\n";
        const std::string frame = line_ + " " + std::string(147, word == "BEGIN" ? '*' : '-');
        const std::string dot = word == "END" ? line_ + " .\n" : "";
        return dot + frame + "\n" + text + frame;
    }

    const Values& values_;
    const std::string line_;
};

Rc writeFile(const std::u16string& path, std::string_view content) {
    FileHandle file;
    Rc rc = psFileOpen(file, path, GENERIC_WRITE, 0, CREATE_ALWAYS);
    if (rc.failed()) return rc::unexpected;
    rc = psFileWrite(file, {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()});
    const Rc closed = file.close();
    return rc.failed() ? rc : closed;
}

std::u16string withUnderscores(std::u16string text) {
    std::ranges::replace(text, u' ', u'_');
    return text;
}
std::u16string driveOf(std::u16string_view path) {
    return path.size() > 1 && path[1] == u':' ? std::u16string(path.substr(0, 2)) : u"C:";
}

// On a hub each repository has its own directories.
std::u16string belowHub(std::u16string_view repository) {
    const std::size_t colon = repository.find(u':');
    const std::u16string_view rest = colon == repository.npos ? repository : repository.substr(colon + 1);
    return (rest.starts_with(u'\\') ? u"" : u"\\") + std::u16string(rest);
}

// A line for a macro of zaradmc.
std::string registration(const std::u16string& node, const Secret& password, const std::u16string& contact) {
    if (password.empty()) return {};
    return "register node " + toUtf8(node) + " " + std::string(password.reveal()) + " contact=\"" +
           toUtf8(withUnderscores(contact.empty() ? node : contact)) + "\"\n";
}

Rc defineSchedule(const std::u16string& directory, const KrvScripts& scripts) {
    if (scripts.adminId.empty() || scripts.adminPassword.empty()) return rc::unexpected;
    PrivateFile password, macro;
    std::string registrations =
        registration(scripts.client, scripts.clientNodePassword, scripts.clientNodeContact) +
        registration(scripts.serverNodeName, scripts.serverNodePassword, scripts.serverNodeContact);
    Rc rc = password.make(directory, std::string(scripts.adminPassword.reveal()) + '\n');
    if (rc.ok() && !registrations.empty()) rc = macro.make(directory, registrations);
    wipe(registrations.data(), registrations.size());
    if (rc.failed()) return rc;
    std::vector<std::u16string> arguments = {u"cmd.exe", u"/c", directory + u"\\scheduler.bat",
                                             scripts.adminId, password.path()};
    if (!macro.path().empty()) arguments.push_back(macro.path());
    ProgramResult result;
    return psCmdExecute({.arguments = std::move(arguments), .output = Program::Output::capture}, result).ok()
               ? rc::success
               : rc::refused;
}

std::vector<std::u16string> volumesIn(std::u16string_view list) {
    std::vector<std::u16string> volumes;
    list.remove_prefix(1);
    while (const std::optional<std::u16string_view> volume = StrTok(list, u"],"))
        if (!trimmed(*volume).empty()) volumes.emplace_back(trimmed(*volume));
    return volumes;
}

}  // namespace

Rc createKrvScripts(const psQuenbyHlpr& quenby, KrvScripts scripts) {
    scripts.client = withUnderscores(scripts.client);
    scripts.serverNodeName = withUnderscores(scripts.serverNodeName);
    if (!isPlainName(scripts.policy) || !isPlainName(scripts.client) || !scripts.volumes.starts_with(u'['))
        return rc::unexpected;
    if (scripts.serverNodeName.empty()) return rc::serverNodeMissing;
    for (const std::u16string* text :
         {&scripts.repositoryDir, &scripts.volumes, &scripts.serverNodeName, &scripts.protectionType,
          &scripts.policyDomain, &scripts.startTime, &scripts.unit, &scripts.period, &scripts.dayOfWeek,
          &scripts.adminId, &scripts.serverNodeContact, &scripts.clientNodeContact})
        if (!isPlainText(*text)) return rc::unexpected;

    const std::u16string drive = driveOf(quenby.installDir()), here = windowsPathOf(".");
    const std::u16string below = psIsQuenbyHubInstalled() ? belowHub(scripts.repositoryDir) : u"";
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    Rc result;
    for (const std::u16string& volume : volumesIn(scripts.volumes)) {
        std::u16string key = volume;
        if (const std::size_t at = key.find(u":\\"); at != key.npos) key.erase(at, 2);
        if (!isPlainName(key)) return rc::unexpected;
        const std::u16string own = u"\\" + scripts.policy + u"\\" + scripts.client + u"\\" + key;
        const std::u16string directory = withUnderscores(drive + u"\\QuenbyKRVScripts" + below + own);
        if (const Rc rc = psFileCreateDir(directory); rc.failed()) return rc;
        Values values = {
            {"VOLUME", toUtf8(volume)},
            {"DIR", toUtf8(directory)},
            {"AT", toUtf8(drive + u"\\QuenbyMountedVolumes" + below + own)},
            {"INSTALL", toUtf8(quenby.installDir())},
            {"HERE", toUtf8(here)},
            {"QDRIVE", toUtf8(drive)},
            {"CDRIVE", toUtf8(driveOf(here))},
            {"REPOSITORY", toUtf8(scripts.repositoryDir)},
            {"POLICY", toUtf8(scripts.policy)},
            {"CLIENT", toUtf8(scripts.client)},
            {"NODE", toUtf8(scripts.serverNodeName)},
            {"TYPE", toUtf8(scripts.protectionType)},
            {"DOMAIN", toUtf8(scripts.policyDomain)},
            {"START", toUtf8(scripts.startTime)},
            {"PERIOD", toUtf8(scripts.period)},
            {"UNIT", toUtf8(scripts.unit)},
            {"DAY", toUtf8(scripts.dayOfWeek)},
            {"SCHEDULE", formatNarrow("%.16s_%s_%lld", scripts.client, key,
                                      std::chrono::duration_cast<std::chrono::seconds>(now).count())}};
        values["DESCRIPTION"] = scripts.protectionType == u"Archive"
                                    ? " -description=\"%date% %time% Start Backup of " + values["CLIENT"] +
                                          "\\" + toUtf8(key) + "\""
                                    : "";
        const struct {
            std::u16string_view name;
            std::string_view text, log;
        } files[] = {{u"mount.bat", mountScript, "Mount"},
                     {u"dismount.bat", dismountScript, "Dismount"},
                     {u"krv.bat", backupScript, "Krv"},
                     {u"scheduler.bat", schedulerScript, "Schedule"}};
        for (const auto& file : files)
            if (const Rc rc = writeFile(directory + u"\\" + std::u16string(file.name),
                                        Script(values, file.log).fill(file.text));
                rc.failed())
                return rc;
        if (!scripts.runScheduler) continue;
        const Rc rc = defineSchedule(directory, scripts);
        if (rc.failed() && rc != rc::refused) return rc;
        if (rc.failed()) result = rc;
    }
    return result;
}

}  // namespace zar
