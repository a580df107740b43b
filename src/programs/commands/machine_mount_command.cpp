// Backups of virtual machines as folders.
#include <algorithm>
#include <filesystem>
#include <functional>
#include <ranges>

#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/shown_lines.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "c2c/codes.h"
#include "options/node_name.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/console.h"
#include "programs/remote_agent.h"
#include "programs/run_output.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "system/machine/sys_info.h"
#include "vm/files_back/codes.h"
#include "vm/files_back/remote_mount.h"
#include "vm/guest/guest_credentials.h"
#include "vm/mount/codes.h"
#include "vm/mount/file_level_restore.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

constexpr int inHour = 3600;

// Where backups are seen when nobody says where: below the home of who may make nothing in the first folder.
std::string usualMountPoint() {
    // The two are joined as plain text with no slash put between, so usualMountRoot has to begin
    // with one.
    return geteuid() == 0 ? usualMountRoot : homeDirectory() + usualMountRoot;
}

constexpr char nobodyNamed[] =
    "It is no share, for nobody was named: -exportparameter=NAME says who may read.";

// Looks for the machine's file space first, so that an unknown name ends as nothingFound before
// any details are asked for. `backup` may be used only when the result is ok.
Rc findBackup(vmAPISendData& api, const std::u16string& machine, std::optional<dsDate> notLater,
              BackupContents& backup) {
    std::vector<vmQueryEntry> known;
    const VmObjectName name{vmFileSpaceOf(machine), {}, {}};
    if (const Rc rc = api.queryAll({.type = apiQuery::fileSpaces, .name = name}, known); rc.failed())
        return rc;
    if (known.empty()) return rc::nothingFound;
    // A file space that was found is no proof yet. When the details then say invalidFileSystem,
    // this becomes nothingFound, so that exposeMachine has a single code to look for.
    const Rc rc = vmGetRestoreDetails(api, machine, notLater, backup);
    return rc == rc::invalidFileSystem ? rc::nothingFound : rc;  // a pattern fits other ones
}

// What the steps have not told. `computer`: another one, or none.
void explain(Console& console, Rc rc, const std::string& place, const std::string& computer = {}) {
    // An empty `computer` stands for this one. A lost connection gets its own words only for
    // another computer, because the folder may still be there and has to be ended by name.
    // abortedByUser gets none, and the remaining codes are only noted.
    const std::string there = computer.empty() ? "" : " on " + computer;
    if (rc == rc::alreadyExists)
        console.fail(place + " is not empty" + there + ". Name a new folder.");
    else if (rc == rc::agentMissing || rc == rc::shellMissing)
        console.fail(computer.empty()
                         ? "The program zarmount is missing, which belongs beside zarc."
                         : "On " + computer +
                               " the program zarmount is missing, which belongs beside zaragent.");
    else if (isCommFailure(rc) && !computer.empty())
        console.fail("The connection to " + computer + " is lost. 'zarc unexpose " + forShell(place) +
                     " -node=" + computer + "' ends what may be there.");
    else if (rc != rc::abortedByUser)
        console.noteTold(rc);
}

// A line that is lost between two requests is opened anew.
std::unique_ptr<IvmFileLevelRestoreInterface> elsewhere(Console& console, AgentSession& agent,
                                                        SessionObject& session, const std::string& node) {
    // The lambda holds references to the console, the session, the agent and the node's name, so
    // the result must not outlive them. Both callers declare the agent before the restore object
    // that takes this over.
    return std::make_unique<vmFileLevelRestoreRemoteLinuxFunctions>(
        agent.line(), node, [&] { return openAgentOf(console, toUtf16(node), session, agent); });
}

// By the computer that shows it, whichever would do it now.
Rc endElsewhere(Client& client, Console& console, const vmFileLevelRestoreDataSet& dataSet, CleanupOf what) {
    std::shared_ptr<SessionObject> session;
    // The agent is reached by way of a server session, so even a cleanup needs the server when
    // another computer shows the folder.
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    AgentSession agent;
    if (const Rc rc = openAgentOf(console, toUtf16(dataSet.HostName), *session, agent); rc.failed())
        return rc;
    // agent.line() is asked for at the moment of the interrupt, so the abort meets the line in use
    // then, even one that was opened anew.
    const StopAtInterrupt interrupt([&] { agent.line().abort(); });
    vmFileLevelRestore there(elsewhere(console, agent, *session, dataSet.HostName), Steps::told);
    const Rc rc = there.startCleanup(dataSet, std::move(what));
    if (rc.failed()) explain(console, rc, dataSet.MountPoint, dataSet.HostName);
    return rc;
}

// Ends one entry of the list, here or on the computer that shows it, and tells a failure. `isOld`
// is only handed on to the cleanup.
Rc endOne(Client& client, Console& console, const vmFileLevelRestoreDataSet& dataSet, bool isOld) {
    CleanupOf what{settingsForAgent(), isOld};
    // Added whatever was typed, while settingsWaiting leaves a typed value alone. A cleanup asks
    // for 0 where people who look at files get 2.
    what.settings.push_back(u"-commrestartduration=0");
    if (isElsewhere(dataSet)) return endElsewhere(client, console, dataSet, std::move(what));
    vmFileLevelRestore run(Steps::told);
    const Rc rc = run.startCleanup(dataSet, std::move(what));
    if (rc.failed()) explain(console, rc, dataSet.MountPoint);
    return rc;
}

// With a session the cleanup runs inside the events that the server gets. Without one it comes
// first and by itself, and a session is sought only afterwards; then the finished result is
// wrapped as the work, so that the same events can be sent.
Rc endExposed(Client& client, Console& console, const vmFileLevelRestoreDataSet& dataSet,
              SessionObject* session, bool isOld = false) {
    const auto tell = [&](SessionObject* to, const std::function<Rc()>& work) {
        return vmVddkFileLevelRestoreVM(to, toUtf16(dataSet.VMName), cleanupEvents, work);
    };
    if (session) return tell(session, [&] { return endOne(client, console, dataSet, isOld); });
    // The work is done before anybody looks for a server, so a server that is away can't hold it
    // up. What comes of the telling is dropped, and the caller gets the result of the cleanup.
    const Rc rc = endOne(client, console, dataSet, isOld);
    const auto found = sessionForNews(client);
    (void)tell(found.get(), [rc] { return rc; });
    return rc;
}

// Keeps ASCII letters, digits and the underscore: "web-1" becomes "web1", and a message says so.
std::string mountTagIn(const clientOptions& options) {
    const std::string tag = keepAllowedCharacters(
        toUtf8(options.mountTag), "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_");
    // One side counts UTF-8 bytes, the other UTF-16 units. The comparison still holds, since all
    // characters that are kept take one of either, and each one dropped makes the tag shorter.
    if (tag.size() != options.mountTag.size()) nlPrintf(3180, "-mounttag", tag);
    return tag;
}

// Gathers what a mount on this computer needs. isOnReplica is not set here, but by exposeMachine,
// which has the session.
vmFileLevelRestoreParameter parametersOf(const clientOptions& options, const CommandLine& line,
                                         const BackupContents& backup, bool isWindows) {
    vmFileLevelRestoreParameter wanted{.m_strMountTag = mountTagIn(options),
                                       .settings = settingsForPeople(),
                                       .isOfWindows = isWindows,
                                       .m_bExportFs = options.exportFs,
                                       .m_strExportParameter = toUtf8(options.exportParameter)};
    // A place that was typed is taken as it is; the tag, the machine's name and the date make no
    // folders below it.
    if (line.operands.size() == 2) {
        wanted.m_strMountPoint = absolutePath(line.operands[1]);
        return wanted;
    }
    // Without a typed place the folder is built below -mountpoint, or below the usual one, from
    // the tag, the machine's name and the date of the backup.
    wanted.m_strMountPoint =
        mountPlace(options.mountPoint.empty() ? usualMountPoint() : absolutePath(toUtf8(options.mountPoint)),
                   wanted.m_strMountTag, backup.vmName, backup.date);
    return wanted;
}

// An entry whose time stamp gives no date is never old, whatever the limit. Otherwise the age in
// seconds is compared: 24 hours are 24 * 3600 = 86400, and an age of just that much is old
// already. With 0 hours every dated entry fits whose stamp does not lie ahead.
bool isOlder(const vmFileLevelRestoreDataSet& dataSet, std::int64_t hours) {
    const dsDate since = dateOf(dataSet.TimeStamp);
    return !since.isZero() && dateToTime(dateGetCurrent()) - dateToTime(since) >= hours * inHour;
}

// A failure is told here, so callers only pass the code on.
Rc readList(Console& console, vmFileLevelRestoreLocalData& list) {
    const Rc rc = list.ReadData();
    if (rc.failed()) nlPrintf(3123, typedPathOf(list.path()));
    if (rc.failed()) console.noteTold(rc);
    return rc;
}

// The first failure is the result, and stops nothing. With a session the server hears of it. The last one
// may lie in a folder of an earlier one.
Rc endAll(Client& client, Console& console, SessionObject* session, bool areOld,
          const std::function<bool(const vmFileLevelRestoreDataSet&)>& isMeant) {
    // Read once, before the first cleanup, so the loop goes through the entries as they were then.
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = readList(console, list); rc.failed()) return rc;
    const MachineStatistics statistics({}, wantedDetail() == Detail::verbose);
    FirstFailure failure;
    for (const vmFileLevelRestoreDataSet& dataSet : std::views::reverse(list.dataSets())) {
        if (!isMeant(dataSet)) continue;
        failure.note(endExposed(client, console, dataSet, session, areOld));
    }
    return failure.result();
}

// Without a name nobody is let in.
Rc shareMachine(Console& console, vmFileLevelRestore& run) {
    // Both callers come here when the backup can be seen already. A refusal therefore concerns
    // only the share: nothing here takes the folder back, but the code becomes the result of the
    // command.
    const std::string reader = toUtf8(optGetCurrentOptions()->exportParameter);
    if (reader.empty()) return console.refuse(rc::noSuchAccount, nobodyNamed);
    const Rc rc = run.share(reader);
    if (rc == rc::noSuchAccount || rc == rc::noGuestShare) console.noteTold(rc);
    return rc;
}

// Windows knows its users by other marks than numbers.
void tellOfReader(Console& console, bool isWindows) {
    const std::u16string reader = optGetCurrentOptions()->exportParameter;
    if (!reader.empty() && !isWindows) console.say(nlMsgText(28300, reader));
}

// Has the agent on `node` show the backup. `place` is a path of that computer, so it is used as
// given and not resolved against the folders here.
Rc exposeElsewhere(Console& console, SessionObject& session, const BackupContents& backup, bool isWindows,
                   const std::string& node, const std::string& place, const std::string& tag) {
    if (session.attr.serverAddress.empty())
        return console.refuse("-node needs a server that both machines use: TCPSERVERADDRESS names it.");
    AgentSession agent;
    if (const Rc rc = openAgentOf(console, toUtf16(node), session, agent); rc.failed()) return rc;
    const StopAtInterrupt interrupt([&] { agent.line().abort(); });
    vmFileLevelRestore there(elsewhere(console, agent, session, node), Steps::told);
    const Options options = optGetCurrentOptions();
    const std::string reader = toUtf8(options->exportParameter);
    // The mount runs inside the events for the server, so a failure is reported there as well as
    // told here.
    const Rc rc = vmVddkFileLevelRestoreVM(&session, backup.vmName, mountEvents, [&] {
        return there.startFileLevelRestore(backup, {.m_strMountPoint = place,
                                                    .m_strMountTag = tag,
                                                    .isOfWindows = isWindows,
                                                    .m_bExportFs = options->exportFs,
                                                    .m_strExportParameter = reader});
    });
    if (rc.failed()) {
        explain(console, rc, place, node);
        return rc;
    }
    console.say(nlMsgText(26551, node, place, forShell(place), node));
    tellOfReader(console, isWindows);
    // Shared only after the mount has worked, and through the same object, so over the same agent.
    return options->exportFs ? shareMachine(console, there) : Rc();
}

// Who may read it here without a share has to be somebody, too.
Rc checkReader(Console& console) {
    const std::u16string reader = optGetCurrentOptions()->exportParameter;
    if (reader.empty() || accountByName(reader)) return {};
    nlPrintf(3176, reader);
    console.noteTold(rc::noSuchAccount);
    return rc::noSuchAccount;
}

// Asks the server which computer does the mount for this node and hands the work there.
// exposeMachine sends only backups that are not of Windows this way, hence the fixed `false` in
// the last call.
Rc exposeAtPartner(Console& console, const std::shared_ptr<SessionObject>& session,
                   const BackupContents& backup, const CommandLine& line) {
    vmAPISendData::MountProxy partner;
    const Rc rc = getLinuxMountPartner(session, partner);
    const std::string own = toUtf8(session->attr.names.authorizingNode());
    // The name for server.opt is made from the own one: in "WEB_MP_WIN" the ending begins at 3, so
    // "WEB" is kept and becomes "WEB_MP_LNX". Only this code is explained here; other failures are
    // returned without words.
    if (rc == rc::noMountPartner)
        console.fail(own + " leaves this to its partner, and the server knows none: 'PROXY " +
                     own.substr(0, own.rfind("_MP_WIN")) + "_MP_LNX " + toUtf8(session->attr.names.node()) +
                     "' in its server.opt names it. With -node=" + own + " it is done here.");
    if (rc.failed()) return rc;
    const Options options = optGetCurrentOptions();
    // The user and the home directory here say nothing about the partner, so the default is
    // usualMountRoot itself and not usualMountPoint.
    const std::string top = toUtf8(options->mountPoint), tag = mountTagIn(*options);
    // A typed place goes to the partner unchanged. Otherwise the folder is built as for a local
    // mount, but an empty tag is replaced by a fixed one.
    const std::string place = line.operands.size() == 2 ? line.operands[1]
                                                        : mountPlace(top.empty() ? usualMountRoot : top,
                                                                     tag.empty() ? "krv_file_level" : tag,
                                                                     backup.vmName, backup.date);
    return exposeElsewhere(console, *session, backup, false, addressOfPartner(partner), place, tag);
}

}  // namespace

// Fills `login` from what is stored, or else by asking. Only after `true` may it be used.
bool loginInMachine(Console& console, const std::string& machine, StoredLogin& login) {
    if (GetGuestCredentials(toUtf16(machine), login).ok()) return true;
    const std::optional<std::string> user = console.askName("Login in " + machine + ":");
    // The password is asked for only when a name was given. No name, an empty one and no password
    // all end as an empty optional, so the one test below covers them.
    const std::optional<Secret> password =
        user && !user->empty() ? console.askSecret("Password of " + *user + ":") : std::nullopt;
    if (!password) {
        console.fail("It takes a login in " + machine + ": zarc set password -type=guest " +
                     nameForShell(machine) + " USER");
        return false;
    }
    login = {toUtf16(*user), *password};
    return true;
}

// Makes one spelling of a path, so that it can be compared with the mount points in the list.
// Links are followed in the part that exists, and names that don't exist yet are put behind it
// unchanged.
std::string absolutePath(const std::string& typed) {
    namespace fs = std::filesystem;
    std::error_code error;
    fs::path path = fs::absolute(typed, error).lexically_normal();
    // "/mnt/web/" has an empty last name after normalizing. Without this step that empty name
    // would be set aside below in place of "web".
    if (!path.has_filename()) path = path.parent_path();
    // What is seen lies in a folder of its own, so that alone is never looked through.
    fs::path missing;
    // Only the kind of the last name is asked for, without following it. A link stays in `path`
    // and is resolved; anything else is set aside, and only the folders above it are.
    if (fs::symlink_status(path, error).type() != fs::file_type::symlink) {
        missing = path.filename();
        path = path.parent_path();
    }
    // Climbs to the nearest name that exists. With only /mnt there, "/mnt/a/b/web" starts as path
    // "/mnt/a/b" and missing "web", and ends as "/mnt" and "a/b/web". symlink_status counts a link
    // without a target as existing, so it is not taken for a missing folder. The root ends the
    // climb.
    while (path.has_relative_path() && !fs::exists(fs::symlink_status(path, error))) {
        missing = path.filename() / missing;
        path = path.parent_path();
    }
    const fs::path real = typedPathOf(followTrustedLinks(windowsPathOf(path.string())));
    return missing.empty() ? real.string() : (real / missing).string();
}

// Resolves a path only as far as the mount point it lies in, and leaves what follows as typed,
// because links further down belong to the backup and not to this computer. With a backup at
// /mnt/web and a link /then that leads to it, "/then/srv" becomes "/mnt/web/srv".
std::string pathInShown(const std::vector<vmFileLevelRestoreDataSet>& dataSets, const std::string& typed) {
    namespace fs = std::filesystem;
    std::error_code error;
    fs::path path = fs::absolute(typed, error).lexically_normal();
    if (!path.has_filename()) path = path.parent_path();
    fs::path above;
    // Goes from the top down and stops at the first mount point, so no name below it is ever
    // resolved.
    for (auto name = path.begin(); name != path.end(); ++name) {
        above /= *name;
        if (above == path.root_path()) continue;
        const std::string real = absolutePath(above.string());
        // Mount points of other computers are passed over: the same path means another folder
        // there.
        if (std::ranges::none_of(dataSets, [&](const vmFileLevelRestoreDataSet& one) {
                return !isElsewhere(one) && one.MountPoint == real;
            }))
            continue;
        // For the mount point itself the rest is ".", which would otherwise be left hanging at the
        // end of the result.
        const fs::path rest = path.lexically_relative(above);
        return rest == "." ? real : (real / rest).string();
    }
    // It lies in no backup shown here, so the whole path is resolved.
    return absolutePath(typed);
}

// Gives null when no session can be opened, and callers have to expect that. With
// CommMethod::tsMem none is even tried. The failure itself is not passed on, since the work does
// not depend on it.
std::shared_ptr<SessionObject> sessionForNews(Client& client) {
    std::shared_ptr<SessionObject> session;
    const bool isOwn = optGetCurrentOptions()->commMethod == CommMethod::tsMem;
    return isOwn || client.openSession(session).failed() ? nullptr : session;
}

// Picks from the command line what another process needs to work with the same settings. Only
// "-name=value" is taken: "-quiet" has no value and stays behind.
std::vector<std::u16string> settingsForAgent() {
    std::vector<std::u16string> settings;
    for (const std::string& argument : psGetSysInfo().arguments) {
        const std::size_t equals = argument.find('=');
        if (!argument.starts_with('-') || equals == argument.npos) continue;
        // For "-pw=x" the sign stands at 3, so two characters from 1 on give "pw". Upper case
        // makes the tests below independent of the spelling; what is handed on keeps the one that
        // was typed.
        std::u16string name = toUtf16(argument.substr(1, equals - 1));
        upperCase(name);
        const auto has = [&](std::u16string_view part) { return name.find(part) != name.npos; };
        // Passwords and keys are not handed on. The first three are looked for anywhere in the
        // name, so a harmless option with "KEY" inside is left out as well; PIT counts only at the
        // beginning, as in -pitdate.
        if (!has(u"PASSW") && !has(u"PW") && !has(u"KEY") && !name.starts_with(u"PIT"))
            settings.push_back(toUtf16(argument));
    }
    return settings;
}

// Adds a waiting time only where nobody has set one, so a value of the user's wins over both
// defaults.
static std::vector<std::u16string> settingsWaiting(std::u16string_view minutes) {
    std::vector<std::u16string> settings = settingsForAgent();
    const auto& setBy = optGetCurrentOptions()->setBy;
    if (setBy[static_cast<std::size_t>(OptionId::commRestartDuration)] == 0)
        settings.push_back(std::u16string(u"-commrestartduration=").append(minutes));
    return settings;
}

std::vector<std::u16string> settingsForPeople() {
    return settingsWaiting(u"2");
}

std::vector<std::u16string> settingsForRunning() {
    return settingsWaiting(u"9999");  // without end
}

// Finds the backup first, then chooses who shows it: the partner, another node or this computer.
// The query is closed before any of them begins.
Rc exposeMachine(Client& client, Console& console, const CommandLine& line) {
    const Options options = optGetCurrentOptions();
    const std::string node = line.options.value(u"NODENAME");
    // The place may be left out only without -node, because the usual one is worked out for this
    // computer.
    const bool hasPlace = line.operands.size() == 2 || node.empty();
    if (line.operands.empty() || !hasPlace)
        return console.refuse("Which virtual machine, and where? For example: zarc expose vm web /mnt/then");
    const std::string& machine = line.operands[0];
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::unique_ptr<vmAPISendData> api;
    const std::u16string owner = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    if (const Rc rc = vmVddkQueryVMInit(session, api, false, {.fromNode = owner}); rc.failed()) return rc;
    BackupContents backup;
    Rc rc = findBackup(*api, toUtf16(machine), line.options.pitDate, backup);
    const std::u16string own = session->attr.names.authorizingNode();
    // Naming a node, even the own one, turns the partner off. That is how -node with the own name
    // gets the work done here.
    const bool hasPartner = node.empty() && hasLinuxMountPartner(own);
    bool isWindows = false;
    if (rc.ok()) rc = isOfWindows(*api, backup, isWindows);
    if (rc.ok()) rc = vmRestoreSanityCheck(backup);
    // Reached whichever of the steps above failed, so the query is closed in each case. From here
    // on `api` is empty.
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    if (rc == rc::nothingFound) {
        console.failMissing("There is no such backup of '" + machine +
                            "'; 'zarc query vmbackup' lists them.");
        return rc;
    }
    // The failure of a step goes before that of the closing, which would hide the cause.
    if (rc.failed() || ended.failed()) return rc.failed() ? rc : ended;
    const MachineStatistics statistics(session, wantedDetail() == Detail::verbose);
    if (hasPartner && !isWindows) return exposeAtPartner(console, session, backup, line);
    // The own node in any mix of upper and lower case counts as this computer and goes on below.
    if (!node.empty() && StriCmp(toUtf16(node), own) != 0)
        return exposeElsewhere(console, *session, backup, isWindows, node, line.operands[1],
                               mountTagIn(*options));
    vmFileLevelRestoreParameter wanted = parametersOf(*options, line, backup, isWindows);
    wanted.isOnReplica = session->attr.onFailoverServer;
    // A reference into `wanted`, which therefore has to stay alive for the messages below.
    const std::string& place = wanted.m_strMountPoint;
    vmFileLevelRestore run(Steps::told);
    rc = vmVddkFileLevelRestoreVM(session.get(), backup.vmName, mountEvents,
                                  [&] { return run.startFileLevelRestore(backup, wanted); });
    if (rc.failed()) {
        explain(console, rc, place);
        return rc;
    }
    console.say(nlMsgText(26550, place, forShell(place)));
    console.say(nlMsgText(28301));
    tellOfReader(console, isWindows);
    return options->exportFs ? shareMachine(console, run) : checkReader(console);
}

// An empty optional means that nothing in the list is shown at that place, which is no failure;
// the caller can then look elsewhere. A code says how ending it went.
std::optional<Rc> unexposeMachine(Client& client, Console& console, const std::string& typed,
                                  const std::string& node) {
    vmFileLevelRestoreLocalData list;
    // A path on another node can't be resolved here, so it has to be typed just as the list has
    // it.
    const std::string place = node.empty() ? absolutePath(typed) : typed;
    if (const Rc rc = readList(console, list); rc.failed()) return rc;
    const MachineStatistics statistics({}, wantedDetail() == Detail::verbose);
    // One that was killed while it was shown there is in the list, too. What lies on top goes first.
    FirstFailure failure;
    bool isThere = false;
    for (const vmFileLevelRestoreDataSet& dataSet : std::views::reverse(list.dataSets())) {
        // Without a node only entries with an empty HostName fit, so the same folder on another
        // computer is not touched.
        if (dataSet.MountPoint != place || StriCmp(toUtf16(dataSet.HostName), toUtf16(node)) != 0) continue;
        isThere = true;
        // Without a session endExposed does the work first and looks for the server afterwards.
        failure.note(endExposed(client, console, dataSet, nullptr));
    }
    return isThere ? std::optional(failure.result()) : std::nullopt;
}

// What is no number, or is below zero, is refused before the list is read, so a slip in typing
// ends nothing.
Rc unexposeOldMachines(Client& client, Console& console, const std::string& typed, SessionObject* session) {
    std::int64_t hours = 0;
    if (!readNumber(typed, hours) || hours < 0)
        return console.refuse("-vmmountage is a number of hours: -vmmountage=24");
    return endAll(client, console, session, true,
                  [&](const auto& dataSet) { return isOlder(dataSet, hours); });
}

// Serves the kinds of "restore vm" that concern files. A mount goes to exposeMachine, files with
// two operands or more go back into a machine, and the two cleanups stay here.
Rc mountByRestore(Client& client, Console& console, const CommandLine& line) {
    const Options options = optGetCurrentOptions();
    const VmRestoreType type = options->vmRestoreType;
    if (type == VmRestoreType::mount) return exposeMachine(client, console, line);
    if (type != VmRestoreType::mountCleanup && type != VmRestoreType::mountCleanupAll) {
        if (line.operands.size() >= 2) return restoreIntoMachine(client, console, line);
        return console.refuse(
            "Files of a backup come back by their names: zarc restore vm web /mnt/then/srv/shop");
    }
    // Unlike unexposeMachine this needs the server from the start: if it can't be reached, nothing
    // is cleaned up.
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    if (type == VmRestoreType::mountCleanupAll) {
        // No age means 0 hours, which takes every entry that isOlder accepts at that limit.
        const std::string hours = line.options.value(u"VMMOUNTAGE");
        return unexposeOldMachines(client, console, hours.empty() ? "0" : hours, session.get());
    }
    // 0 stands for any number, so it can't be used to choose an entry.
    const auto number = static_cast<std::uint32_t>(options->mountId);
    const auto isMeant = [&](const vmFileLevelRestoreDataSet& dataSet) {
        return (number == 0 || dataSet.MountID == number) &&
               (line.operands.empty() || dataSet.VMName == line.operands.front());
    };
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = readList(console, list); rc.failed()) return rc;
    std::string places;
    // Just one entry has to fit. If web is shown as 1 and 2, its name alone gives 2 and the
    // question; with -mountid=2 the count is 1 and that one is ended.
    const auto count = std::ranges::count_if(list.dataSets(), isMeant);
    // All entries are collected, not only those that fit, so a wrong name or number is answered
    // with what there is to choose from.
    for (const vmFileLevelRestoreDataSet& dataSet : list.dataSets())
        places +=
            formatNarrow("\n  -mountid=%u  %s at %s", dataSet.MountID, dataSet.VMName, dataSet.MountPoint);
    if (count != 1) {
        console.failMissing(places.empty() ? "No machine's backup is seen here."
                                           : "Which of these?" + places);
        return rc::nothingFound;
    }
    // endAll reads the list anew and applies the same test to it.
    return endAll(client, console, session.get(), false, isMeant);
}

}  // namespace zar
