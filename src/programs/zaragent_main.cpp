// The agent by which other clients use this machine: the engine listens, and does what they ask for as if
// it were typed here.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <functional>
#include <iostream>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/messages/global_rc.h"
#include "base/os_version.h"
#include "base/product.h"
#include "base/text/strings.h"
#include "base/threads/mutex.h"
#include "base/threads/shutdown.h"
#include "c2c/agent.h"
#include "c2c/agent_work.h"
#include "c2c/line_owner.h"
#include "c2c/machine_list.h"
#include "c2c/wanted_detail.h"
#include "engine/refreshed_options.h"
#include "options/codes.h"
#include "options/node_name.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/text/text.h"
#include "programs/agent_mounts.h"
#include "programs/agent_words.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/found_lists.h"
#include "programs/console.h"
#include "programs/lent_backup.h"
#include "programs/own_certificate.h"
#include "programs/subfolders.h"
#include "programs/version.h"
#include "reduction/key_ring.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/password_utilities.h"
#include "session/transport/acceptor.h"
#include "session/transport/tcp_connect.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "versions/capacity.h"
#include "vm/groups/machine_group.h"
#include "vm/mount/mount_list.h"
#include "vss/component_choice.h"
#include "vss/managed_capacity.h"

namespace {

using namespace zar;

constexpr char agentUsage[] =
    "zaragent [-httpport=1581]\n"
    "zaragent password\n"
    "zaragent open|close FOLDER|DISK\n";
constexpr char agentHelp[] =
    "Lets other machines start backups on this one, until Ctrl-C or SIGTERM:\n"
    "  zarc -agent=HOST incremental /srv\n"
    "Who asks must know the agent's password, which 'zaragent password' sets, or be\n"
    "the same user on the same machine. The options are those of zarc here, in the\n"
    "same file. Files of a folder can be fetched, replaced, restored and listed from\n"
    "outside once 'zaragent open FOLDER' was said here, and snapshots be read of a\n"
    "disk that 'zaragent open /dev/sdb' names.\n";
constexpr std::string_view listOfFolders = "agent-folders";
constexpr std::u16string_view ownLogin = u"own";  // no host has a name without its port

// A visitor who is no administrator is measured by localServerPassword, an administrator by the
// password that choosePassword stores under ownLogin. A failed lookup gives an empty Secret, which
// listen() reads as no password being set.
Secret passwordOf(const AgentVisitor& visitor) {
    Secret password;
    if (!visitor.administrator) return localServerPassword(password).ok() ? password : Secret();
    StoredLogin login;
    return pswdFGetOtherPswd(StoredKind::agent, ownLogin, login).ok() ? login.password : Secret();
}

// As the server of this machine's backups knows them.
class KnownNodes final : public NodeProofs {
public:
    explicit KnownNodes(Client& client) : client_(client) {}

    bool showsTo(const std::u16string& node) override {
        // The list is read anew for each question, so a backup shown or withdrawn meanwhile counts
        // at once. If it can't be read, the answer is no.
        vmFileLevelRestoreLocalData shown;
        return shown.ReadData().ok() && std::ranges::any_of(shown.dataSets(), [&](const auto& one) {
                   return isShownFor(one, {.name = {}, .asNode = node});
               });
    }
    bool isOf(const CommObject& line, const std::u16string& node) override {
        std::shared_ptr<SessionObject> session;
        // Without a server address there is nobody who could confirm the node, and no session is
        // tried. A session that can't be opened means no, too.
        return !optGetCurrentOptions()->tcpServerAddress.empty() && client_.openSession(session).ok() &&
               isLineOf(*session, line, node);
    }

private:
    Client& client_;
};

// An open folder with this path somewhere in it; empty when there is none.
std::string openAround(const std::string& path) {
    // The slash keeps neighbours apart: an open "/srv/a" holds "/srv/a/b" but not "/srv/ab". An
    // open "/" ends with one already and gets no second. The path itself does not count, only
    // folders around it.
    for (const std::string& open : readMachineList(listOfFolders))
        if (open != path && path.starts_with(open.ends_with('/') ? open : open + '/')) return open;
    return {};
}

std::string nameOf(const ObjectNames& names) {
    return toUtf8(names.fs + names.hl + names.ll);
}

// Those of this machine, and what was asked for.
std::shared_ptr<OptionSet> optionsFor(const CommandLine& line, bool subfolders,
                                      const std::vector<std::string>& more = {}) {
    // Works on a copy, so the options of the program stay as they are. The settings typed on the
    // line come last and can replace what the two steps before have set. One that is refused makes
    // the whole result null, which carryOutWith tells the visitor.
    auto options = std::make_shared<OptionSet>(*optGetCurrentOptions());
    const Rc rc = options->change([&](clientOptions& changed) {
        takeWantedDetail(more, changed);
        wantSubfolders(changed, subfolders);
        OptionInput input(changed);
        return applySettings(line.settings, input);
    });
    return rc.ok() ? options : nullptr;
}

// A folder comes with all that is in it, unless it was named by a pattern.
std::shared_ptr<OptionSet> optionsFor(const CommandLine& line, const AgentRestore& restore,
                                      const AgentOperand& operand) {
    auto options = optionsFor(line, operand.subfolders, restore.more);
    if (!options) return nullptr;
    (void)options->change([&](clientOptions& changed) {
        // Nobody can be asked here, so Replace::prompt is taken as no wish, and the value from the
        // line or the options stays.
        if (restore.replace != Replace::prompt) changed.replace = restore.replace;
        // The call above has turned "no subfolders" into a typed no. Taking the mark away again
        // leaves the matter open, so that the command decides by whether a folder or a pattern was
        // named.
        if (!operand.subfolders) wantSubfolders(changed, std::nullopt);
        return Rc();
    });
    return options;
}

// The program's own. What a session has to say while it serves a visitor is the visitor's.
class AgentConsole final : public Console {
public:
    using Console::say;
    void say(std::string_view text) override {
        // The pointer belongs to the thread, so a message raised while a visitor is served goes to
        // that visitor, and one from a thread without a visitor goes to the program's own console.
        if (visitor)
            visitor->say(text);
        else
            Console::say(text);
    }

    void complain(std::string_view text) override { say(text); }
    bool isAttended() const override { return !visitor && Console::isAttended(); }

    // Set and cleared by Serving; it does not own the console.
    static inline thread_local Console* visitor = nullptr;
};

// What work for somebody has to say goes to who has asked for it; nobody can be asked.
class VisitorConsole final : public Console {
public:
    // `stops` counts the wishes that everything ends.
    VisitorConsole(AgentReport& report, const std::atomic<int>& stops)
        : report_(report), stops_(stops), stopsBefore_(stops) {}

    using Console::say;
    void say(std::string_view text) override { report_.say(text); }
    void complain(std::string_view text) override { say(text); }
    void noteFailure(Rc rc, const ObjectNames& names) override {
        report_.failed(names, rc);
        Console::noteFailure(rc, names);
    }

    bool tellsFailures() const override { return !report_.areFailuresTold(); }
    // Only kept here. It goes to the visitor with the next question in goesOn().
    void progress(std::string_view text) override { line_ = text; }

    void endProgress() override {}
    bool isAttended() const override { return false; }
    bool goesOn(const QzcStatusBlock& block) override {
        // The visitor is asked at most every half second, counted from when this console was made.
        // With calls after 100, 600 and 700 milliseconds only the one at 600 asks; the others
        // answer from memory. A wish to stop is looked at in each call, ahead of that limit, and a
        // refusal is final: `refused_` does not go back to false.
        constexpr std::chrono::milliseconds often(500);
        const auto now = std::chrono::steady_clock::now();
        if (stops_ != stopsBefore_) refused_ = true;
        if (refused_ || now < asked_ + often) return !refused_;
        asked_ = now;
        refused_ = !report_.goesOn(progressOf(block, line_));
        return !refused_;
    }
    void ended(const QzcStatusBlock& block) override {
        AgentProgress all = progressOf(block, {});
        all.hasEnded = true;
        report_.ended(all);
    }

private:
    AgentReport& report_;
    const std::atomic<int>& stops_;
    // The count at the beginning. Since stop() only adds to it, a difference means that a stop was
    // wished during this work, and stops from before do not matter.
    const int stopsBefore_;
    std::string line_;  // of progress
    std::chrono::steady_clock::time_point asked_ = std::chrono::steady_clock::now();
    bool refused_ = false;
};

// Each request has the options of its moment. With a mistake in them it does not begin, and the visitor
// reads which one.
class Serving {
public:
    explicit Serving(Console& visitor) {
        // Set before the options are read again, so that a complaint about them already reaches
        // the visitor.
        AgentConsole::visitor = &visitor;
        begun_ = current<RefreshedOptions>()->refresh();
    }
    // Clears the pointer and does not bring back an earlier one. Two of these must not be nested
    // on one thread, or the outer visitor would get no more messages.
    ~Serving() { AgentConsole::visitor = nullptr; }
    Serving(const Serving&) = delete;
    Serving& operator=(const Serving&) = delete;

    Rc begun() const { return begun_; }

private:
    Rc begun_;
};

// For questions that are answered all the same.
class SilentConsole final : public Console {
public:
    void say(std::string_view) override {}
    void complain(std::string_view) override {}
    bool isAttended() const override { return false; }
};
void refreshSilently() {
    // The result of the refresh is dropped: whoever calls this goes on with the options that are
    // current then.
    SilentConsole nobody;
    const Serving serving(nobody);
}

class AgentProgram final : public AgentWork {
public:
    AgentProgram() : client_(console_) {}

    // The exit status of the program.
    int run(std::vector<std::string> arguments) {
        std::vector<std::string> words(arguments.begin() + 1, arguments.end());
        // The parser wants a command first, so one is put in front. "zaragent open /srv" is read
        // as "incremental open /srv", which makes "open" and "/srv" operands and takes the options
        // as usual.
        words.insert(words.begin(), "incremental");
        const CommandLine line = readCommandLine(words);
        const std::string what = line.operands.empty() ? "" : line.operands[0];
        const bool folders = what == "open" || what == "close";
        // No word means listening and takes no operand, "open" and "close" need a folder behind
        // them, and "password" stands alone. An unknown word has the right count, too, and is
        // caught by the last part of the test below.
        const std::size_t operands = what.empty() ? 0 : folders ? 2 : 1;
        if (!line.problem.empty() || line.operands.size() != operands ||
            !(what.empty() || folders || what == "password")) {
            std::fprintf(stderr, "%s\n%s", line.problem.c_str(), agentUsage);
            return 12;
        }
        // The arguments are given away here. What is needed afterwards comes from `line` and
        // `what`, which have copies of their own.
        if (client_.start(line, std::move(arguments)).failed()) return 12;
        if (folders) return changeFolders(what, line.operands[1]);
        return what.empty() ? listen() : choosePassword();
    }

    void admitted(const AgentVisitor& who) override {
        const std::lock_guard lock(mutex_);
        if (who.administrator) lastVisit_ = dateGetCurrent();
    }

    Rc backUp(const AgentVisitor& who, const AgentBackup& backup, AgentReport& report,
              int& exitStatus) override {
        // Set before anything else, so that each way out before the work begins leaves a failure
        // behind.
        exitStatus = 12;
        if (backup.lent) {
            const Rc rc = workFor(who, "lets it read a snapshot", report, [&](Console& console) {
                exitStatus = concludeWith(console, backUpLent(client_, console, backup, report));
            });
            // workFor has told the visitor already that the agent is busy, so this does not count
            // as an error of the request.
            return rc == rc::busy ? Rc() : rc;  // has been said
        }
        std::vector<std::string> words = typedWords(backup), operands;
        if (words.empty()) return rc::notOffered;
        // An operand without a name is left out, so the command may end up with no operands at
        // all.
        for (const AgentOperand& operand : backup.operands)
            if (std::string name = nameOf(operand.names); !name.empty()) operands.push_back(std::move(name));
        const CommandLine line = lineFor(std::move(words), operands);
        if (!line.problem.empty()) {
            report.say(line.problem);
            return {};
        }
        const std::string what =
            operands.empty() ? std::string(line.command->words) : "backs up " + operands.front();
        return workFor(who, what, report, [&](Console& console) {
            exitStatus = carryOutWith(optionsFor(line, backup.operands.front().subfolders, backup.more),
                                      console, line);
        });
    }

    Rc restore(const AgentVisitor& who, const AgentRestore& restore, AgentReport& report,
               int& exitStatus) override {
        exitStatus = 12;
        const std::vector<std::string> words = typedWords(restore);
        if (words.empty()) return rc::notOffered;
        const std::string first = nameOf(restore.operands.front().names);
        return workFor(who, "restores " + (first.empty() ? "all" : first), report, [&](Console& console) {
            // From here on the worst status of all groups counts, so the 12 that stood for "not
            // begun" has to go.
            exitStatus = 0;
            const std::vector<AgentOperand>& all = restore.operands;
            // Each turn takes a group of neighbours that can share one command line. With a
            // destination and operands a, b and c, of which only c is without subfolders, a and b
            // go in one run and c in a second, because one set of options can't serve both. Files
            // going back to their own places make three runs.
            for (auto next = all.begin(); next != all.end();) {
                const AgentOperand& first = *next;
                std::vector<std::string> operands;
                // One folder takes them together, so that none falls onto another. To their own places
                // files go one by one: a folder behind others would be the place to put them.
                const bool isOfFiles =
                    restore.type == RestoreFunc::restore || restore.type == RestoreFunc::retrieve;
                const bool together = !restore.destination.empty() || !isOfFiles;
                do {
                    if (std::string name = nameOf(next->names); !name.empty())
                        operands.push_back(std::move(name));
                } while (++next != all.end() && together && next->subfolders == first.subfolders);
                // The destination has to be the last operand, since the command takes it from
                // there.
                if (!restore.destination.empty()) operands.push_back(restore.destination);
                // Asking whether "/" is open is asking whether this visitor may reach the whole
                // machine. Only then may the description alone decide where things go.
                CommandLine line = lineFor(words, operands);
                // Behind a description a folder alone may be the place for all of an archive.
                if (restore.destination.empty() && line.options.has(u"DESCRIPTION") &&
                    !isOpen(windowsPathOf("/"), openFolders(who)))
                    line.problem =
                        "This machine lets others at some folders only: name what is to come back of "
                        "the archive, and behind it the folder for it.";
                // A mistake ends the whole request, including the groups still to come. What
                // earlier groups brought back stays.
                if (!line.problem.empty()) {
                    console.fail(line.problem);
                    exitStatus = 12;
                    return;
                }
                exitStatus =
                    std::max(exitStatus, carryOutWith(optionsFor(line, restore, first), console, line));
                console.beginAnew();
            }
        });
    }

    // Does not go through workFor, so it is answered even while a backup or restore is running.
    Rc query(const AgentQuery& query, AgentReport& report) override {
        const CommandLine line = lineFor(typedWords(query), {nameOf(query.names)});
        if (!line.problem.empty()) return rc::notOffered;
        VisitorConsole console(report, stops_);
        const Serving serving(console);
        if (serving.begun().failed()) return serving.begun();
        const OwnOptions own(optionsFor(line, query.subfolders));
        std::shared_ptr<SessionObject> session;
        if (const Rc rc = client_.openSession(session); rc.failed()) {
            console.conclude(rc);
            return rc;
        }
        // Held until the list is complete, so that nothing else uses the session in between.
        const SessionLock lock(*session);
        return listBackups(
            *session, console, line, [&](const FoundBackup& backup) { return report.found(backup); }, query);
    }

    Rc queryWriters(AgentReport& report, std::vector<FoundComponent>& found) override {
        VisitorConsole console(report, stops_);
        const Serving serving(console);
        if (serving.begun().failed()) return serving.begun();
        return listComponents(console, u"", [&](const FoundComponent& component) {
            found.push_back(component);
            return Rc();
        });
    }

    Rc capacity(AgentReport& report, const std::u16string& node, const std::u16string& folder,
                std::vector<FoundVolume>& found) override {
        VisitorConsole console(report, stops_);
        const Serving serving(console);
        if (serving.begun().failed()) return serving.begun();
        std::shared_ptr<SessionObject> session;
        std::vector<VolumeCapacity> volumes;
        Rc rc = client_.openSession(session);
        if (rc.ok()) rc = vssQueryManagedCapacity(*session, node, volumes);
        if (rc.failed()) console.conclude(rc);
        // Stays empty without a folder, and then all volumes are returned. With one, only the
        // volume that the folder lies on is.
        SourceVolume wanted;
        // "C:\Data" has ":\" at position 1 and is taken as it is. "/srv" has none and is converted
        // first.
        if (rc.ok() && !folder.empty())
            rc = sourceVolumeOf(folder.find(u":\\") == 1 ? folder : windowsPathOf(toUtf8(folder)), wanted);
        for (VolumeCapacity& volume : volumes)
            if (folder.empty() || StriCmp(volume.volume, wanted.mountPoint) == 0)
                found.push_back({std::move(volume.volume), volume.capacity});
        return rc;
    }

    Rc machines(AgentReport& report, const std::u16string& name, std::vector<FoundMachine>& found) override {
        VisitorConsole console(report, stops_);
        const Serving serving(console);
        if (serving.begun().failed()) return serving.begun();
        return listMachines(console, name.empty() ? u"" : u"vm=" + name, found);
    }

    std::vector<std::u16string> machineGroups() override {
        std::vector<std::u16string> names;
        // The qualifier is needed: without it the name would mean this method itself.
        for (const std::unique_ptr<MachineGroup>& group : zar::machineGroups())
            names.push_back(group->name());
        return names;
    }

    Rc seenBackups(std::vector<SeenBackup>& found) override {
        const auto shown = [](const DateAndTime& moment) { return moment.Date + " " + moment.Time; };
        vmFileLevelRestoreLocalData list;
        if (const Rc rc = list.ReadData(); rc.failed()) return rc;
        for (const vmFileLevelRestoreDataSet& one : list.dataSets()) {
            if (!one.HostName.empty()) continue;  // another computer shows it
            // The reference stays valid through this turn, because nothing else is added to
            // `found` before the next one.
            SeenBackup& backup = found.emplace_back(SeenBackup{one.MountID, one.VMName, shown(one.SnapShot),
                                                               shown(one.TimeStamp), one.MountPoint});
            // A volume without a folder can't be reached by anybody and is left out.
            for (const vmFileLevelRestoreVolumeData& volume : one.Volumes)
                if (!volume.MountDir.empty())
                    backup.volumes.push_back({volume.MountDir, volume.OriginalMountPoint,
                                              volume.VolumeMountStatus, volume.VolumeLabel,
                                              volume.FileSystemType});
            backup.host = toUtf8(optComputerName());
            backup.hostAddress = toUtf8(hostAddress(toUtf16(backup.host), CommMethod::tcpip));
            backup.reader = one.ExportParameter;
            backup.tag = one.MountTag;
            constexpr std::uint32_t windows = 2;
            // Any other number is reported as Linux.
            backup.system = one.OSType == windows ? "Windows" : "Linux";
            backup.askedBy = one.MountInitiatingHost;
            backup.center = one.DataCenterNodeName;
            backup.backup = one.BackupID;
            backup.mayBeSeenTwice = one.IsMultipleMountsAllowed != 0;
        }
        return {};
    }

    AgentState state() override {
        // Done before the lock is taken, so that reading the options does not hold up those who
        // only want to tell or read the state.
        refreshSilently();
        const std::lock_guard lock(mutex_);
        return {toUtf8(optComputerName()), std::string(productVersion), client_.store(), doing_};
    }

    Rc writers(const AgentVisitor& who, AgentWriters& writers) override {
        VssApplication application;
        const Rc rc = vssQueryApp(who.name, optComputerName(), application);
        // Filled in even when the question failed; the code that is returned tells the difference.
        writers = {application.installed, application.documents, application.plugin};
        return rc;
    }

    std::unique_ptr<MachineMounts> mountsFor(const AgentVisitor& who) override {
        // The visitor is copied into the callback, because the reference ends with this call while
        // the mounts live on. The callback asks anew each time, so a folder opened or closed
        // meanwhile counts. It also keeps `this`, so the agent has to outlive the mounts.
        return std::make_unique<AgentMounts>(client_, who, [this, who] { return openFolders(who); });
    }

    // A machine's backup is seen by the node that has asked for it, and by no other one.
    OpenFolders openFolders(const AgentVisitor& who) override {
        OpenFolders folders;
        vmFileLevelRestoreLocalData shown;
        // An empty result opens nothing. Without the list of shown backups it would be unknown
        // which folders must stay closed, and an open folder around one of them would give it
        // away.
        if (shown.ReadData().failed()) return folders;  // nobody could tell
        for (const std::string& folder : readMachineList(listOfFolders))
            folders.open.push_back(windowsPathOf(folder));
        // Only backups shown on this machine have a place here to be closed. Those that the
        // visitor may see are left out and follow the open folders.
        for (const vmFileLevelRestoreDataSet& one : shown.dataSets())
            if (one.HostName.empty() && !one.MountPoint.empty() && !isShownFor(one, who))
                folders.closed.push_back(windowsPathOf(one.MountPoint));
        return folders;
    }

    void stop() override { ++stops_; }

private:
    int carryOutWith(const std::shared_ptr<OptionSet>& options, Console& console, const CommandLine& line) {
        // Null comes from optionsFor when a setting was refused.
        if (!options) {
            console.fail("An option has a value that it can't have there.");
            return 12;
        }
        const OwnOptions own(options);
        return carryOut(client_, console, line);
    }

    // One at a time: `what` is told to others who ask meanwhile.
    Rc workFor(const AgentVisitor& who, const std::string& what, AgentReport& report,
               const std::function<void(Console&)>& work) {
        // Does not wait: a second visitor is told at once what is going on and can come back
        // later.
        const std::unique_lock run(running_, std::try_to_lock);
        if (!run.owns_lock()) {
            report.say("It is busy: " + state().doing + ".");
            return rc::busy;
        }
        VisitorConsole console(report, stops_);
        const Serving serving(console);
        // Returns success, because the visitor has read the reason. The exit status still is the
        // 12 that the caller has set before.
        if (serving.begun().failed()) return {};  // has been said
        // The saved keys may be others, too. Who still reads the old ones has them until the next request.
        keysBefore_ = std::exchange(keys_, std::make_unique<KeyRing>());
        const Present<KeyRing> keysPresent(*keys_);
        tellState(toUtf8(who.name) + " " + what);
        // Threads that stay, as those of the store, raise the program's.
        const OwnGlobalRC codes({std::shared_ptr<void>(), current<GlobalRC>()});
        // Codes left by an earlier request would otherwise count in the result of this one.
        globalRC()->clearAllRC();
        work(console);
        // The empty text is what state() reports while nothing is running.
        tellState("");
        return {};
    }

    int choosePassword() {
        std::optional<Secret> chosen;
        if (console_.isAttended()) {
            chosen = console_.askNewSecret("Password that other machines need to use this agent:");
        } else if (std::string line; std::getline(std::cin, line)) {
            // `chosen` has to take the line before it is wiped, so the two steps can't be swapped.
            chosen.emplace(line);
            wipe(line.data(), line.size());
        }
        constexpr std::size_t shortest = 8;
        // The end of the input, a question left unanswered and an empty line are treated alike,
        // and the stored password stays.
        if (!chosen || chosen->empty()) {
            console_.fail(
                "No password was typed, and nothing is changed. Without a terminal it is the first line of "
                "the input: zaragent password <FILE");
            return 12;
        }
        if (chosen->size() < shortest) {
            console_.fail("This password is too short: it needs " + std::to_string(shortest) +
                          " letters. Whoever guesses it can read what this machine has opened.");
            return 12;
        }
        // Stored under the same kind and name that passwordOf reads for an administrator, and
        // without a user name.
        if (const Rc rc = pswdFSetOtherPswd(StoredKind::agent, ownLogin, {u"", *chosen}); rc.failed()) {
            console_.fail(rc, u"");
            return 12;
        }
        console_.say("The password is set. Other machines are asked for it at their first 'zarc -agent=" +
                     toUtf8(optComputerName()) + "'.");
        return 0;
    }

    int changeFolders(const std::string& how, const std::string& folder) {
        // Links are followed for "open" and "close" alike. If "/data" leads to "/mnt/disk", the
        // list holds "/mnt/disk", and closing "/data" finds that entry again.
        const std::string path = typedPathOf(followLinks(windowsPathOf(folder)));
        // Only opening needs the folder to be there. One that has been deleted since can still be
        // taken off the list.
        if (how == "open" && !psFileExists(windowsPathOf(path))) {
            console_.fail("There is no " + path + ".");
            return 12;
        }
        const Rc rc = how == "open" ? addToMachineList(listOfFolders, path)
                                    : removeFromMachineList(listOfFolders, path);
        if (rc.failed()) {
            console_.fail(rc, windowsPathOf(folder));
            return 12;
        }
        // The entry itself is gone by now, but a folder above it may still be open and would go on
        // letting visitors in. That is told as a failure, so that nobody takes the folder for
        // closed.
        if (how == "close")
            if (const std::string around = openAround(path); !around.empty()) {
                console_.fail(path + " stays open: it lies in " + around + ", which is. 'zaragent close " +
                              around + "' closes all of that.");
                return 12;
            }
        // Read again after the change, so what is shown is what is stored now.
        const std::vector<std::string> open = readMachineList(listOfFolders);
        console_.say(open.empty() ? "No folder is open to other machines." : "Open to other machines:");
        for (const std::string& each : open) console_.say("  " + each);
        return 0;
    }

    int listen() {
        const std::string home = homeDirectory();
        ListenInfo info = ListenInfo::tcp(static_cast<std::uint16_t>(optGetCurrentOptions()->httpPort));
        info.tls = ownCertificate(home + "/agent.pem", home + "/agent.key");
        // The demand holds for lines from this machine, too, not just for those from outside.
        info.tlsDemand = TlsDemand::everybody;
        if (!info.tls) {
            console_.fail(home + "/agent.pem and agent.key are no pair. Without them new ones are made.");
            return 12;
        }
        // The nodes and the door are made before the acceptor, whose callback refers to the door,
        // so they are still there when it is destroyed.
        KnownNodes nodes(client_);
        const Present<NodeProofs> nodesPresent(nodes);
        AgentDoor door;
        door.facts = [this] { return facts(); };
        door.passwordOf = passwordOf;
        // Each line is served with return codes of its own, so that the failure of one visitor
        // does not show up with another.
        AcceptorObj acceptor([&](CommObject& line) {
            const OwnGlobalRC codes;
            serveVisitor(line, door, *this);
        });
        if (acceptor.acceptorInit(info).failed()) {
            console_.fail("Port " + std::to_string(info.port) +
                          " can't be used: another program has it. -httpport=N names another one.");
            return 12;
        }
        // The port is taken from the acceptor after it has been set up, and is entered before
        // start(), so that no visitor is served with a door that lacks it.
        door.port = acceptor.port();
        if (const Rc rc = acceptor.start(u"Agent"); rc.failed()) return 12;

        pkCondBlock wished;
        const StopAtInterrupt interrupt([&] { wished.post(); });
        std::string text = "Other machines can use this one at port " + std::to_string(door.port) +
                           ".\nCertificate " + info.tls->fingerprint();
        // Asks for the password an administrator would need, which is the one that "zaragent
        // password" sets.
        if (passwordOf({{}, true}).empty())
            text += "\nNo password is set: only you can, on this machine. 'zaragent password' sets one.";
        console_.say(text);
        // Output to a pipe or file is buffered, and the program now waits for a long time; without
        // this the text could stay unseen until the end.
        std::fflush(stdout);
        const pkMutexGuard hold(wished.mutex());
        // Each ten seconds without a wish to stop are used to end strangers, with a limit of one
        // minute. Any other result than a timeout leaves the loop.
        while (wished.timedWait(std::chrono::seconds(10)) == rc::timedOut)
            acceptor.endStrangers(std::chrono::minutes(1));
        // Comes before the acceptor is stopped: work under way sees the new count at its next
        // goesOn() and gives up, which lets its line end within the 30 seconds. If that is not
        // enough, the exit status is 12.
        stop();
        return acceptor.stop(std::chrono::seconds(30)) ? 0 : 12;
    }

    void tellState(std::string doing) {
        const std::lock_guard lock(mutex_);
        doing_ = std::move(doing);
    }

    // By which the server of the backups is known: of what it says, and whether another one stands in for it.
    // Null when they stay here. It need not answer, and strangers could make us ask.
    std::shared_ptr<const SessionObject> serverSession() {
        constexpr std::chrono::seconds seldom(10), usual(60);
        refreshSilently();
        const Options options = optGetCurrentOptions();
        if (options->tcpServerAddress.empty()) return nullptr;
        // Held while the server is being asked. Visitors who come meanwhile wait and then get that
        // answer, so that many at once do not cause many sign-ons.
        const std::lock_guard lock(serverMutex_);
        const auto now = std::chrono::steady_clock::now();
        const std::u16string address =
            options->tcpServerAddress + u':' + toUtf16(std::to_string(options->tcpPort));
        // An answer counts as usual when it names the server and does not come from one standing
        // in. It is kept for 60 seconds, any other for 10: asked at second 0, a usual one still
        // serves at 45, while one from a failover server is asked for again from second 10.
        // Another address or port in the options ends both at once.
        const bool isUsual = server_ && !server_->attr.serverName.empty() && !server_->attr.onFailoverServer;
        if (server_ && address == serverAddress_ && now < serverAsked_ + (isUsual ? usual : seldom))
            return server_;
        serverAddress_ = address;
        // Noted before the attempt, so that one that fails also counts and is not repeated for
        // each visitor.
        serverAsked_ = now;
        // A node that the server does not know is not registered for a stranger.
        auto own = std::make_shared<OptionSet>(*options);
        (void)own->change([](clientOptions& changed) {
            changed.appType = ProgramType::acceptor;
            return Rc();
        });
        const std::shared_ptr<SessionObject> session = new_SessionObject(own, Counted::no);
        if (!session) return server_;
        SilentConsole nobody;
        const Serving serving(nobody);
        const OwnGlobalRC codes;
        const SessionLock hold(*session);
        // The session runs for a visitor while nobody sits here, so it is to give no notice and
        // not to try again for a password.
        session->attr.noNotice = session->attr.noPasswordRetry = true;
        (void)checkSession(*session, CheckFor::use);
        (void)session->close();
        // The session is closed and kept only for what it has learned in `attr`. After a failed
        // check it is kept as well; without a server name it is then asked again after the shorter
        // time.
        return server_ = session;
    }

    AgentFacts facts() {
        AgentFacts facts{optComputerName(), psGetOsName(), {}};
        // Called before `mutex_` is taken, because it may wait for the network, and admitted() and
        // state() need that lock.
        facts.session = serverSession();
        {
            const std::lock_guard lock(mutex_);
            facts.lastVisit = lastVisit_;
        }
        // With no server, or none that could be asked so far, the fields about it keep their
        // defaults.
        if (!facts.session) return facts;
        facts.server = facts.session->attr.serverName;
        facts.isFailedOver = facts.session->attr.onFailoverServer;
        facts.serverCharSet = facts.session->attr.serverCharSet;
        return facts;
    }

    // Has to stand before `client_`, which is built with it: members are made in the order of
    // their declaration.
    AgentConsole console_;
    Client client_;
    std::atomic<int> stops_{0};
    std::mutex serverMutex_;  // guards the next three
    std::u16string serverAddress_;
    std::shared_ptr<const SessionObject> server_;
    std::chrono::steady_clock::time_point serverAsked_;
    std::mutex running_;  // guards the next
    std::unique_ptr<KeyRing> keys_, keysBefore_;
    std::mutex mutex_;   // guards the next two
    dsDate lastVisit_;   // by the owner's password
    std::string doing_;  // "anna@BERTA-PC backs up /srv"
};

}  // namespace

int main(int argc, char** argv) {
    beginInOrder();
    outliveReaders();
    const std::vector<std::string> arguments(argv, argv + argc);
    if (tellsVersion("zaragent", arguments)) return 0;
    // Looks at all arguments, so "zaragent open help" prints the help as well. A folder of that
    // name has to be typed as "./help".
    for (const std::string& argument : arguments)
        if (argument == "help" || argument == "-h" || argument == "-help" || argument == "--help") {
            std::printf("%s%s", agentUsage, agentHelp);
            return 0;
        }
    AgentProgram program;
    return program.run(arguments);
}
