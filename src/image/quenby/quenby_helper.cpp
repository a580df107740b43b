#include "image/quenby/quenby_helper.h"

#include <algorithm>
#include <chrono>

#include "backup/staging.h"
#include "base/codes.h"
#include "base/files/config_lines.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "image/codes.h"
#include "platform/files/files.h"
#include "platform/text/text.h"
#include "session/sign_on/password_utilities.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/companion_products.h"
#include "system/machine/machine_names.h"
#include "system/paths/directory_listing.h"

namespace zar {
namespace {

constexpr int exitMountedAlready = 5, exitDismounted = 10;  // of the shell

// What the shell ends with, for the trace.
std::string_view meaningOf(int status) {
    static constexpr std::string_view texts[] = {
        "Mount successful",
        "Mount failed",
        "Mount driver error",
        "",
        "Mount wrong parameters",
        "Volume already mounted",
        "Mount wrong permissions",
        "Mount network drive",
        "Mount locked by server",
        "Can not change repository",
        "Dismount successful",
        "Dismount failed",
        "View successful",
        "View failed",
        "",
        "",
        "Connection failed",
        "",
        "Connection timed out",
        "Mount failed to find repository",
        "Mount job not found",
        "Mount job folder not found",
        "Mount wait for next DR",
        "",
        "Mount repository got mounts",
    };
    const auto index = static_cast<std::size_t>(status);
    return index < std::size(texts) ? texts[index] : "Internal error occurred";
}

// The shell's own way to a login that no list of processes shows.
Rc writeLogin(const QuenbyLogin& login, std::u16string_view directory, PrivateFile& file) {
    std::string text = toUtf8(login.userId) + '\n' + std::string(login.password.reveal()) + '\n' +
                       toUtf8(login.domain) + '\n';
    const Rc rc = file.make(directory, text);
    wipe(text.data(), text.size());
    return rc;
}

// Readable by the shell without a server of its own on this machine.
std::u16string asShare(std::u16string_view repository, const QuenbyLogin& login, const PrivateFile& file) {
    return formatText(u"share: %s user=UserFromFile pass=%s domain=%s", repository, file.path(),
                      login.domain);
}

void appendToLog(const std::string& text) {
    std::u16string directory;
    if (baGetStagingDirectory(u"log", StagingOf::all, CleanUp::no, directory).failed()) return;
    FileHandle file;
    if (psFileOpen(file, directory + u"\\Mount.log", FILE_APPEND_DATA, FILE_SHARE_READ | FILE_SHARE_WRITE,
                   OPEN_ALWAYS)
            .ok())
        (void)psFileWrite(file, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

// The value that a line of the shell's answer has for the question, or none. Its fields: server, repository,
// policy, client, volume.
std::u16string_view valueIn(std::u16string_view line, QuenbyInfo what, const QuenbyNames& of) {
    std::u16string_view fields[5];
    for (std::u16string_view& field : fields) field = trimmed(StrTok(line, u"\t\r\n").value_or(u""));
    if (what == QuenbyInfo::policies) return fields[2];
    if (StriCmp(fields[2], of.policy) != 0) return {};
    if (what == QuenbyInfo::clients) return fields[3];
    return StriCmp(fields[3], of.client) == 0 ? fields[4] : std::u16string_view();
}

Rc credentialsFor(std::string_view who, QuenbyLogin& login) {
    const std::u16string server = optGetCurrentOptions()->qjServer;
    const Rc rc = psQuenbyHlpr::getQuenbyCredentials(server, login);
    if (rc.ok()) return {};
    (void)errorLogWrite(formatText(
        u"%s Quenby Server User and Password for QJServer<%s> could not be read from encrypted pwd file", who,
        server));
    (void)errorLogWrite(
        u"Use zarc SET PASSWORD -type=Quenby 'Quenby hostname' 'userid' to save encrypted password.");
    return rc;
}

}  // namespace

std::u16string_view trimmed(std::u16string_view text) {
    while (!text.empty() && text.front() == u' ') text.remove_prefix(1);
    while (!text.empty() && text.back() == u' ') text.remove_suffix(1);
    return text;
}

bool isPlainText(std::u16string_view text) {
    return std::ranges::none_of(text, [](char16_t c) {
        return c < u' ' || std::u16string_view(u"\"%&|<>^!`$;").find(c) != std::u16string_view::npos;
    });
}
bool isPlainName(std::u16string_view name) {
    return !name.empty() && isPlainText(name) && name != u"." && name != u".." &&
           name.find_first_of(u"\\/:") == name.npos;
}

bool hasQuenbyShellAlone() {
    return !psQuenbyShellExists() && !psIsQuenbyHubInstalled() && psQuenbyShellExistsEx();
}

std::unique_ptr<psQuenbyHlpr> psQuenbyHlpr::instance(Rc& rc) {
    std::optional<std::u16string> path = psGetQuenbyInstallPath();
    rc = path ? rc::success : rc::quenbyMissing;
    if (path) return std::make_unique<psQuenbyHlpr>(std::move(*path));
    ZAR_TRACE(TR_GENERAL, "error: Quenby Install directory NOT FOUND: rc = %d", rc);
    return nullptr;
}

// --- A hub's repositories ---

Rc psQuenbyHlpr::getHubLocations(std::vector<std::u16string>& locations) const {
    locations.clear();
    ConfigFile file;
    if (file.open(installDir_ + u"\\drhub\\QuenbyDRHubServer.ini").failed()) return {};
    while (const std::optional<std::u16string_view> raw = file.nextLine()) {
        const std::u16string_view line = trimmed(*raw);
        const std::size_t equals = line.find(u'=');
        if (!line.starts_with(u"FTPRootPath") || equals == line.npos) continue;
        std::u16string_view location = trimmed(line.substr(equals + 1));
        if (location.ends_with(u'\\')) location.remove_suffix(1);
        locations.emplace_back(location);
    }
    if (!locations.empty()) return {};
    ZAR_TRACE(TR_GENERAL, "error: No Quenby Hub Repository locations found, no Quenby info returned");
    return rc::refused;
}

Rc psQuenbyHlpr::getHubRepositories(std::u16string_view hubLocation,
                                    std::vector<std::u16string>& names) const {
    names.clear();
    std::vector<FoundEntry> entries;
    const Rc rc =
        psFileEnumEntries(entries, hubLocation, u"REP_*", Subdirectories::no, EntryKinds::directories);
    if (rc.failed()) return rc;
    for (const FoundEntry& entry : entries) names.push_back(entry.path.substr(entry.path.rfind(u'\\') + 1));
    return names.empty() ? rc::refused : rc::success;
}

// --- The shell ---

// 901 when it did not start; what it ends with stands in the result.
Rc psQuenbyHlpr::run(std::vector<std::u16string> arguments, ProgramResult& result) const {
    arguments.insert(arguments.begin(), {installDir_ + u"\\shell\\QuenbyShell.exe", u"-c"});
    for (const std::u16string& argument : arguments) ZAR_TRACE(TR_GENERAL, "  %s", argument);
    const Rc rc =
        psCmdExecute({.arguments = std::move(arguments), .output = Program::Output::capture}, result);
    if (rc.ok()) ZAR_TRACE(TR_GENERAL, "QuenbyShell %s\n%s", meaningOf(result.status), result.output);
    return rc;
}

Rc psQuenbyHlpr::getQuenbyInformation(QuenbyInfo what, const QuenbyNames& of,
                                      std::vector<std::u16string>& values) const {
    values.clear();
    const std::u16string drive =
        installDir_.size() > 2 && installDir_[1] == u':' ? installDir_.substr(0, 2) : u"C:";
    const std::u16string scripts = drive + u"\\QuenbyKRVScripts";
    if (const Rc rc = psFileCreateDir(scripts); rc.failed()) return rc;
    std::u16string repository = of.repository;
    PrivateFile loginFile, answer;
    if (hasQuenbyShellAlone()) {
        QuenbyLogin login;
        if (const Rc rc = credentialsFor("psQuenbyHlpr::getQuenbyInformation", login); rc.failed()) return rc;
        if (const Rc rc = writeLogin(login, scripts, loginFile); rc.failed()) return rc;
        repository = asShare(of.repository, login, loginFile);
    }
    if (const Rc rc = answer.make(scripts); rc.failed()) return rc;

    ProgramResult result;
    (void)run({u"set_connection", u"mount_computer", lowerComputerName()}, result);
    if (const Rc rc = run({u"mount", u"dump", u"-type", u"share", u"-for", u"KRV", u"-full", u"-rep",
                           repository, u"-file", answer.path()},
                          result);
        rc.failed())
        return rc::refused;

    ConfigFile dump;
    if (dump.open(answer.path()).failed()) return rc::notFound;
    while (const std::optional<std::u16string_view> line = dump.nextLine()) {
        const std::u16string_view value = valueIn(*line, what, of);
        if (!value.empty() && std::ranges::find(values, value) == values.end()) values.emplace_back(value);
    }
    if (!values.empty()) return {};
    ZAR_TRACE(TR_GENERAL,
              "error: No Quenby information found matching specified criteria, no Quenby info returned");
    return rc::refused;
}

Rc psQuenbyHlpr::executeQJMountVolume(const QuenbyNames& volume, std::u16string_view root) const {
    if (volume.policy.empty() || root.empty() || volume.client.empty() || volume.repository.empty() ||
        volume.volume.empty() || !CharIsAlpha(volume.volume.front()))
        return rc::unexpected;
    QuenbyLogin login;
    if (credentialsFor("psQuenbyHlpr::executeQJMountVolume", login).failed()) return rc::unexpected;
    std::u16string client = volume.client;
    std::ranges::replace(client, u' ', u'_');
    std::u16string directory;
    if (const Rc rc = baGetStagingDirectory(u"log", StagingOf::all, CleanUp::no, directory); rc.failed())
        return rc;
    PrivateFile loginFile;
    if (const Rc rc = writeLogin(login, directory, loginFile); rc.failed()) return rc;

    const bool alone = hasQuenbyShellAlone();
    std::vector<std::u16string> arguments = {u"mount", u"add"};
    if (!alone)
        arguments.insert(arguments.end(),
                         {u"-login", u"UserFromFile", u"-pass", loginFile.path(), u"-domain", u"ombrevale"});
    arguments.insert(
        arguments.end(),
        {u"-target", std::u16string(root) + u'\\' + volume.volume.front(), u"-type", u"share", u"-rep",
         alone ? asShare(volume.repository, login, loginFile) : volume.repository, u"-policy", volume.policy,
         u"-server", client, u"-volume", volume.volume, u"-date", u"last snapshot", u"-ro"});
    ProgramResult result;
    if (const Rc rc = run(std::move(arguments), result); rc.failed()) return rc;
    appendToLog(result.output);
    return result.status == exitMountedAlready ? rc::quenbyMountedAlready : Rc(result.status);
}

Rc psQuenbyHlpr::disMountQjVolume(std::u16string_view target) const {
    if (target.empty()) return rc::unexpected;
    ProgramResult result;
    if (const Rc rc = run({u"mount", u"del", u"-target", std::u16string(target), u"-force"}, result);
        rc.failed())
        return rc;
    appendToLog(result.output);
    if (result.status == exitDismounted) return {};
    return result.status == 0 ? rc::systemError : Rc(result.status);
}

// --- What belongs to one backup ---

Rc psQuenbyHlpr::getStagingDirectory(QuenbyMachine& machine) {
    if (!isPlainName(machine.qjPolicyName) || !isPlainName(machine.vmName)) return rc::refused;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const std::u16string path = formatText(u"krvQuenbyDir\\QJTS_%lld\\QJPol_%s\\QJVol_%s",
                                           std::chrono::duration_cast<std::chrono::seconds>(now).count(),
                                           machine.qjPolicyName, machine.vmName);
    std::u16string directory;
    if (baGetStagingDirectory(path, StagingOf::process, CleanUp::no, directory).failed()) return rc::refused;
    machine.vmMountpointDirString = directory;
    machine.vmMountpointDirStringfilelevel = machine.vmMountpointDirStringFullVm = directory + u"\\letters";
    return {};
}

Rc psQuenbyHlpr::getQuenbyCredentials(std::u16string_view serverName, QuenbyLogin& login) {
    std::u16string server(serverName);
    StrUpr(server);
    StoredLogin stored;
    const Rc rc = pswdFGetOtherPswd(StoredKind::snapshotServer, server, stored);
    if (rc.failed() || stored.userId.empty() || stored.password.empty()) return rc::invalidParameter;
    const std::size_t colon = stored.userId.find(u':');
    const bool hasDomain = colon != stored.userId.npos;
    login.domain = hasDomain ? trimmed(std::u16string_view(stored.userId).substr(0, colon)) : u" ";
    login.userId = trimmed(std::u16string_view(stored.userId).substr(hasDomain ? colon + 1 : 0));
    login.password = stored.password;
    return {};
}

}  // namespace zar
