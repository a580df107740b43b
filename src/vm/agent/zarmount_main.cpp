// The mount agent: it shows the disks of a virtual machine's backup as files. 'zarc expose vm' starts it.
#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <map>
#include <set>

#include "admin/options.h"
#include "base/crc32.h"
#include "base/messages/messages.h"
#include "base/threads/thread_manager.h"
#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/processes/service_folder.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "platform/volumes/file_mount.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/version.h"
#include "session/session_functions.h"
#include "vm/agent/mount_folder.h"
#include "vm/agent/running_machine.h"
#include "vm/agent/server_disk.h"
#include "vm/instant/instant_restore.h"
#include "vm/mount/offloaded_volumes.h"
#include "vm/mount/target_mounter.h"
#include "vm/restore/backup_contents.h"
#include "vm/restore/codes.h"
#include "vm/tables/object_names.h"
#include "wire/group_use.h"

namespace zar {
namespace {

constexpr char usage[] =
    "zarmount shows the disks of a virtual machine's backup as files, in a folder\n"
    "below /run/zarmount. 'zarc expose vm' starts it; when unmounted, it ends.\n"
    "  zarmount -c mount add -vmname MACHINE -date \"2026-Dec-24 18:30:00\"\n"
    "                        -target NAME [-disk LABEL] [-OPTION=VALUE...]\n"
    "  zarmount -c mount view\n"
    "  zarmount -c mount again                what virtual machines run from, after a\n"
    "                                         restart of this computer\n"
    "  zarmount -c mount del -target NAME [-force]\n"
    "  zarmount -c mount free ...             as add: no machine runs from it now\n";

using enum AgentStatus;

// The command line, taken apart. Words with '=' are kept whole for the client's own option reader;
// the others are looked up here by name.
struct Order {
    std::string verb;
    std::map<std::string, std::string> values;  // "-target" and what stands behind it
    std::vector<std::string> settings;          // "-storage=..."
    std::string running;                        // a machine's identifier, when no backup is meant
    bool force = false;

    // An absent option reads as an empty string and isn't added to the map, so callers just test
    // for empty.
    const std::string& operator[](const char* name) const {
        static const std::string none;
        const auto found = values.find(name);
        return found == values.end() ? none : found->second;
    }
};

bool read(const std::vector<std::string>& arguments, Order& order) {
    if (arguments.size() < 4 || arguments[1] != "-c" || arguments[2] != "mount") return false;
    order.verb = arguments[3];
    for (std::size_t i = 4; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (!argument.starts_with('-')) return false;
        // Tested before '=', so an identifier that contains one isn't taken for a setting.
        if (argument.starts_with(asItIsNow))
            order.running = argument.substr(asItIsNow.size());
        else if (argument.find('=') != argument.npos)
            order.settings.push_back(argument);
        else if (argument == "-force")
            order.force = true;
        else if (i + 1 < arguments.size())
            order.values[argument] = arguments[++i];
        else
            return false;
    }
    // Done once here, so that folder, lock file and the number for the server all come from the
    // same form of the name.
    if (const auto target = order.values.find("-target"); target != order.values.end())
        target->second = targetOfSpecification(target->second);
    return true;
}

// The name becomes a single step of a path below the targets' folder; a slash or ".." would lead
// out of it.
bool isFileName(const std::string& name) {
    return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos;
}

// It lies beside the folder and not in it, so a mount doesn't cover it and it can be locked before
// the folder exists.
std::string lockFileOf(const std::string& folder) {
    return folder + ".lock";
}

// False while it is still there.
bool clear(const std::string& folder) {
    while (endMountLater(folder) == 0) continue;
    // rmdir refuses a folder that is still mounted or not empty. One that is already gone counts
    // as cleared.
    return rmdir(folder.c_str()) == 0 || errno == ENOENT;
}

// --- A target, for as long as it is mounted ---

// The server removes nothing of a backup for an hour after somebody has asked for a part of its leader; see
// group_use.h for longer.
Rc useBackup(vmAPISendData& api, std::uint64_t leader, const std::vector<ObjectExtent>& parts) {
    if (const Rc rc = api.beginGetData(parts, leader); rc.failed()) return rc;
    // The declarators run from left to right: one part is fetched, then the transaction is ended,
    // whatever the fetch answered. Both moreData and finished mean that the server took the
    // request, so then the result of the end counts.
    const Rc rc = api.getObj(leader), ended = api.termGetDataWithObj();
    return rc == Rc(apiRc::moreData) || rc == Rc(apiRc::finished) ? ended : rc;
}

// Empty when nothing is known that speaks against it.
std::string whatIsMissingToMount() {
    constexpr char device[] = "/dev/fuse";
    if (access(device, F_OK) != 0) return "Linux has no /dev/fuse here: 'sudo modprobe fuse' may bring it.";
    if (access(device, R_OK | W_OK) != 0) return "Only root may use /dev/fuse here. Try it with sudo.";
    // Without root the mount needs the helper program fusermount3, so either of its usual places
    // will do.
    if (geteuid() != 0 && access("/usr/bin/fusermount3", X_OK) != 0 && access("/bin/fusermount3", X_OK) != 0)
        return "The program fusermount3 is missing; it is in the package fuse3.";
    return {};
}

std::string whyNothingMounts() {
    const std::string missing = whatIsMissingToMount();
    if (!missing.empty()) return missing;
    return "Linux lets nothing be mounted here" + std::string(geteuid() == 0 ? "." : ". Try it with sudo.");
}

// By which the server knows the machine that needs the backup: the same for a target whenever it is shown.
std::uint64_t numberOf(const std::string& target) {
    // Two checksums of computer name and target fill the upper and the lower 32 bits. The lowest
    // bit is set, so the number is never 0, which openDisks uses in the extent {0, 1} beside it.
    const std::string whole = toUtf8(computerName()) + '/' + target;
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(whole.data()), whole.size());
    return std::uint64_t{crc32c(bytes, 0)} << 32 | crc32c(bytes, 1) | 1;
}

// One target from the client's start to the end of serving. open() must have answered done before
// serve(), which needs the mounted files; letGo() stands alone and mounts nothing. The order is
// kept by reference and has to outlive this object.
class Target {
public:
    explicit Target(const Order& order)
        : order_(order), folder_(folderOfTarget(order["-target"])), client_(console_) {}

    // Why not has been said.
    AgentStatus letGo(const std::vector<std::string>& arguments) {
        CommandLine line;
        if (const AgentStatus status = begin(arguments, line); status != done) return status;
        BackupContents backup;
        // Each step runs only if the one before went well, so the single conclude below reports
        // whichever failed first.
        Rc rc = openLine(line);
        if (rc.ok()) rc = find(backup);
        if (rc.ok())
            rc = line_->with([&](vmAPISendData& api) {
                // The same number as in openDisks names this target to the server; the second
                // value of the extent says what is wanted: here letGo, there reader or held.
                return useBackup(api, backup.leader,
                                 {{numberOf(order_["-target"]), groupUse::letGo / sectorSize}});
            });
        if (rc.failed()) console_.conclude(rc);
        return rc.failed() ? mountFailed : done;
    }

    // The same.
    AgentStatus open(const std::vector<std::string>& arguments) {
        // Before the server keeps a backup for it.
        if (const std::string missing = whatIsMissingToMount(); !missing.empty())
            return fail(missing, mountFailed);
        CommandLine line;
        if (const AgentStatus status = begin(arguments, line); status != done) return status;
        if (const Rc rc = order_.running.empty() ? openBackup(line) : openRunning(); rc.failed()) {
            console_.conclude(rc);
            return mountFailed;
        }
        // All disks have been added by now. The description is complete only after this, and the
        // next line needs it.
        disks_.findVolumes();
        files_.emplace(disks_, disks_.description());
        if (!files_->mount(folder_)) return fail(whyNothingMounts(), mountFailed);
        return done;
    }

    void serve() {
        // Without -asker this is 0, and nobody is watched.
        const pid_t asker = std::atoi(order_["-asker"].c_str());
        if (asker > 0) endWith(asker);
        files_->serve();
    }

private:
    static constexpr std::uint64_t sectorSize = 512;

    // A machine as it is now is wanted by one process alone. Killed, that would leave it held for ever.
    void endWith(pid_t asker) {
        // A pidfd stands for the process itself, so a number that is given out again later can't
        // be mistaken for the asker.
        const auto process =
            std::make_shared<Descriptor>(static_cast<int>(syscall(SYS_pidfd_open, asker, 0)));
        // ESRCH means that the asker is already gone: the thread starts all the same, skips its
        // loop and unmounts at once. After another error nobody can be watched, and the mount
        // stays until it is ended otherwise.
        if (!process->open() && errno != ESRCH) return;
        (void)BeginNamedThread(watcher_, u"watcher", [this, process] {
            pollfd end{process->number(), POLLIN, 0};
            // A pidfd becomes readable when its process ends. poll doesn't wait here; the delay
            // does, and when that fails the thread ends and unmounts nothing.
            while (process->open() && poll(&end, 1, 0) == 0)
                if (psThreadDelay(std::chrono::milliseconds(200)).failed()) return;
            for (const std::string& place : placesOfFilesIn(folder_)) (void)endMountLater(place);
            clear(folder_);
        });
    }

    AgentStatus begin(const std::vector<std::string>& arguments, CommandLine& line) {
        constexpr Command showing{"mount", "", optionIn::queryVmBackup, "", nullptr, true};
        // The settings are read as if they belonged to 'query vmbackup', so a wrong one is
        // reported by the client's reader before any session is opened.
        std::vector<std::string> words = {"query", "vmbackup"};
        words.insert(words.end(), order_.settings.begin(), order_.settings.end());
        line = readCommandLine(words);
        line.command = &showing;
        if (!line.problem.empty()) return fail(line.problem, wrongParameters);
        return client_.start(line, arguments).failed() ? mountFailed : done;
    }

    static AgentStatus fail(const std::string& why, AgentStatus status) {
        std::fprintf(stderr, "%s\n", why.c_str());
        return status;
    }

    Rc openRunning() {
        const Rc rc = running_.emplace().open(toUtf16(order_.running));
        return rc.ok() ? running_->show(disks_, homeDirectory()) : rc;
    }

    Rc openLine(const CommandLine& line) {
        std::shared_ptr<SessionObject> session;
        if (const Rc rc = client_.openSession(session); rc.failed()) return rc;
        // find() and openDisks() work through this line, so it must be there before them.
        line_.emplace(std::move(session), upperNode(toUtf16(line.options.value(u"FROMNODE"))));
        return {};
    }

    Rc openBackup(const CommandLine& line) {
        const Rc rc = openLine(line);
        return rc.ok() ? openDisks() : rc;
    }

    Rc find(BackupContents& backup) {
        const dsDate date = dateOfAgent(order_["-date"]);
        // A date of zero is passed on as no date at all. with() may repeat this after a broken
        // line.
        return line_->with([&](vmAPISendData& api) {
            return vmGetRestoreDetails(api, toUtf16(order_["-vmname"]),
                                       date.isZero() ? std::nullopt : std::optional(date), backup);
        });
    }

    Rc openDisks() {
        BackupContents backup;
        if (const Rc rc = find(backup); rc.failed()) return rc;
        // The leader is copied, because the keeper thread goes on using it after `backup` has gone
        // out of scope.
        const auto use = [this, leader = backup.leader] {
            const ObjectExtent reader{numberOf(order_["-target"]), groupUse::reader / sectorSize};
            return line_->with([&](vmAPISendData& api) { return useBackup(api, leader, {{0, 1}, reader}); });
        };
        // Asked once in the foreground, so a refusal ends the order before anything is shown; the
        // keeper only renews it.
        if (const Rc rc = use(); rc.failed()) return rc;
        // A machine that runs from the backup needs it beyond the life of this process, so it is
        // also marked as held. 'free' takes that back under the same number.
        if (order_["-needed"] == "yes")
            if (const Rc rc = line_->with([&](vmAPISendData& api) {
                    return useBackup(api, backup.leader,
                                     {{numberOf(order_["-target"]), groupUse::held / sectorSize}});
                });
                rc.failed())
                return rc;
        // Ten minutes against the server's hour leave room for several failed renewals, whose
        // results are ignored. The thread starts before the disks are opened, so a long opening is
        // covered as well.
        const Rc begun = BeginNamedThread(keeper_, u"keeper", [use] {
            while (psThreadDelay(std::chrono::minutes(10)).ok()) (void)use();
        });
        if (begun.failed()) return begun;
        bool any = false;
        Rc missing;
        for (const DiskRestoreData& disk : backup.disks) {
            if (disk.diskObjInfo.status != 0) continue;  // it was left out
            const std::string label = toUtf8(diskName(disk.diskNumber));
            // Without -disk all of them are shown.
            if (!order_["-disk"].empty() && order_["-disk"] != label) continue;
            // Who looks around is told that it is missing; a machine can't run without it.
            if (!disk.diskObjId && order_["-needed"] == "yes") return rc::backupIncomplete;
            if (!disk.diskObjId) continue;
            auto read = std::make_unique<ServerDisk>(*line_);
            if (const Rc rc = read->open(backup, disk); rc.failed()) {
                // Someone who only looks around still gets the other disks and a message about
                // this one. Other errors end the order, and so does this one when a machine needs
                // the backup.
                if (rc != rc::backupIncomplete || order_["-needed"] == "yes") return rc;
                missing = rc;
                std::puts(nlMsgText(3108, label, nlMsgText(26055)).c_str());
                continue;
            }
            any = true;
            // Ownership passes from the reader to the written disk and from there to disks_. Each
            // has a side file of its own in the home directory.
            auto written = std::make_unique<WrittenDisk>(std::move(read));
            if (const Rc rc = written->open(homeDirectory()); rc.failed()) return rc;
            disks_.add(disk.diskNumber, std::move(written));
        }
        // One disk that can be shown is enough; missing ones then no longer count as a failure.
        return any ? Rc() : missing;
    }

    const Order& order_;
    const std::string folder_;
    Console console_;
    Client client_;
    // Members are destroyed from the last to the first: the files go before the disks they show,
    // the disks before the line they read through.
    std::optional<ServerLine> line_;
    std::optional<RunningMachine> running_;
    ManagedThread keeper_, watcher_;
    ShownDisks disks_;
    std::optional<MountFolder> files_;
};

// The new process answers when it is ready, and who started it ends then.
AgentStatus serveBehind(const Order& order, const std::vector<std::string>& arguments,
                        const std::string& folder, const Descriptor& alive) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return mountFailed;
    Descriptor ready(ends[0]), tell(ends[1]);
    const pid_t child = fork();
    if (child < 0) return mountFailed;
    if (child > 0) {
        // Only the child may hold the writing end. Otherwise the read below would wait for ever if
        // the child died without an answer; so it ends with a count of 0, and the child is
        // collected.
        tell.close();
        std::array<BYTE, 1> status{};
        DWORD count = 0;
        if (ready.read(status, count) && count == 1) return static_cast<AgentStatus>(status[0]);
        waitpid(child, nullptr, 0);
        return mountFailed;
    }
    ready.close();
    // A session of its own keeps the agent out of reach of what the asker's terminal sends, such
    // as Ctrl-C.
    setsid();
    // end() reads this number when it has to kill. The flock belongs to the open file that parent
    // and child share, so it lasts until the child has closed it too.
    dprintf(alive.number(), "%d", getpid());
    AgentStatus status = mountFailed;
    {
        // The block ends the target before the lock file is removed; _Exit below would run no
        // destructors.
        Target target(order);
        status = target.open(arguments);
        // Who reads our words waits for their end.
        const Descriptor nothing(::open("/dev/null", O_RDWR));
        // Buffered words must go out while the streams still lead to the asker.
        std::fflush(nullptr);
        for (const int stream : {0, 1, 2}) dup2(nothing.number(), stream);
        // add() made the folder before the fork; after a failure nothing is mounted there that
        // would remove it.
        if (status != done) rmdir(folder.c_str());
        const auto answer = static_cast<BYTE>(status);
        // Sent only now, when the folder is mounted and the streams are let go: the parent ends on
        // this byte, and its caller may use the files at once.
        DWORD count = 0;
        (void)tell.write({&answer, 1}, count);
        tell.close();
        if (status == done) target.serve();
    }
    if (!order["-asker"].empty()) unlink(lockFileOf(folder).c_str());  // who would do it may be gone
    // The child must not return into add(), whose remaining steps belong to the parent.
    std::_Exit(static_cast<int>(status));
}

// Not open when somebody shows it, or begins to.
Descriptor lockOfNew(const std::string& folder) {
    for (;;) {
        Descriptor file(::open(lockFileOf(folder).c_str(), O_CREAT | O_RDWR | O_CLOEXEC, 0600));
        // Returned without waiting. add() tells from errno whether somebody else holds the lock.
        if (!file.open() || flock(file.number(), LOCK_EX | LOCK_NB) != 0) return {};
        struct stat own, named;
        // Between open and flock the former owner may have unlinked the file. The lock would then
        // be on a file without a name, while another process could make and lock a new one. Equal
        // inodes show that name and lock belong together; else the loop begins again.
        const bool isNamed = fstat(file.number(), &own) == 0 &&
                             stat(lockFileOf(folder).c_str(), &named) == 0 && own.st_ino == named.st_ino;
        // Else it was removed meanwhile. One that was killed has left its process's number.
        if (isNamed && ftruncate(file.number(), 0) == 0) return file;
    }
}

// The agent ends by itself when nobody reads any more; one that has just begun may still mount its folder.
// Another system's copy of a mount, a container's, could keep it for ever: then it is ended.
AgentStatus end(const std::string& folder) {
    clear(folder);
    const Descriptor file(::open(lockFileOf(folder).c_str(), O_RDONLY | O_CLOEXEC));
    constexpr int patience = 50;
    // The agent holds the lock as long as it lives, so getting it means that the agent has ended.
    // Without a lock file there is nobody to wait for.
    for (int tries = 0; file.open() && flock(file.number(), LOCK_EX | LOCK_NB) != 0; ++tries) {
        while (endMountLater(folder) == 0) continue;
        std::array<BYTE, 16> text{};
        DWORD count = 0;
        // Read from the beginning each time, since the loop may come here more than once.
        const std::uint64_t begin = 0;
        // After 50 tries of 100 ms, about 5 seconds, the agent is killed. Reading at most 15 of
        // the 16 bytes leaves a zero at the end for atoi. An empty file gives 0, which kill()
        // would take for the caller's own process group, so only numbers above 1 count.
        if (tries >= patience && file.read(std::span(text).first(15), count, &begin))
            if (const int process = std::atoi(reinterpret_cast<const char*>(text.data())); process > 1)
                kill(process, SIGKILL);
        usleep(100'000);
    }
    // The lock is held until this function returns, so no new agent can take the folder between
    // this and the unlink.
    const bool isGone = clear(folder);
    unlink(lockFileOf(folder).c_str());  // nobody else begins before that
    return isGone ? done : dismountFailed;
}

// Who was killed before this process had begun reads no answer any more.
bool askerIsGone(pid_t asker) {
    pollfd answer{STDOUT_FILENO, 0, 0};
    // An orphan gets another parent, so getppid changes. POLLERR is reported without being asked
    // for, and on a pipe it means that nobody holds the reading end.
    return getppid() != asker || (poll(&answer, 1, 0) == 1 && (answer.revents & POLLERR));
}

AgentStatus add(const Order& order, const std::vector<std::string>& arguments) {
    const std::string folder = folderOfTarget(order["-target"]);
    if (order["-vmname"].empty() || !isFileName(order["-target"])) {
        std::fputs(usage, stderr);
        return wrongParameters;
    }
    if (folder.empty()) {
        if (geteuid() == 0)
            std::fprintf(stderr, "That takes %s, a folder that nobody but root can change.\n", targetsOfRoot);
        else
            std::fputs("There is no folder in which disks could be shown.\n", stderr);
        return wrongPermissions;
    }
    // Remembered before the long work, to be compared with the parent at the end.
    const pid_t asker = getppid();
    // Who removes the target waits for its end, however far it has come.
    Descriptor alive = lockOfNew(folder);
    // With the lock in hand no living agent owns the folder, so whatever is there may go.
    if (alive.open()) clear(folder);  // a killed one may have left it
    // 0711 lets others pass through the folder to a name they know, but not list it.
    if (!alive.open() || mkdir(folder.c_str(), 0711) != 0) {
        const int error = errno;
        // EEXIST comes from mkdir and EWOULDBLOCK from flock; either way the target is taken.
        const bool isThere = error == EEXIST || error == EWOULDBLOCK;
        std::fprintf(stderr, "%s: %s\n", folder.c_str(),
                     isThere ? "Another backup is shown there." : std::strerror(error));
        return isThere ? mountedAlready : wrongPermissions;
    }
    const AgentStatus status = serveBehind(order, arguments, folder, alive);
    if (status == done && askerIsGone(asker)) {
        // end() opens the lock file anew, and that lock would conflict with the one still held
        // through this descriptor: it would wait for its own process.
        alive.close();
        (void)end(folder);
    }
    return status;
}

AgentStatus remove(const Order& order) {
    const std::string folder = folderOfTarget(order["-target"]);
    if (!isFileName(order["-target"]) || folder.empty()) {
        std::fputs(usage, stderr);
        return wrongParameters;
    }
    // Who has just ended may still have a file open.
    constexpr int patience = 50;
    // Up to 50 pauses of 100 ms are granted while the folder is busy. Any other answer leaves the
    // loop, and end() decides what became of it. With -force it goes there at once.
    for (int tries = 0; !order.force && endMount(folder) == ERROR_BUSY; ++tries) {
        if (tries == patience) {
            std::fprintf(stderr, "%s is in use. -force ends it all the same.\n", folder.c_str());
            return dismountFailed;
        }
        usleep(100'000);
    }
    return end(folder);
}

// Also those that are being made, and what is left of one that was killed.
AgentStatus view() {
    // A set, because a folder and its lock file stand for the same target.
    std::set<std::string> names;
    std::error_code error;
    for (const std::filesystem::path name : namesIn(targetsFolder(), error))
        names.insert(name == lockFileOf(name.stem()) ? name.stem() : name);
    // Without a targets' folder nothing has been shown yet: the list is empty and that is no
    // failure.
    if (error && error != std::errc::no_such_file_or_directory) return viewFailed;
    for (const std::string& name : names) std::puts(name.c_str());
    return done;
}

AgentStatus again(const std::vector<std::string>& arguments) {
    Console console;
    Client client(console);
    constexpr Command showing{"mount", "", optionIn::queryVmBackup, "", nullptr, true};
    CommandLine line = readCommandLine({"query", "vmbackup"});
    line.command = &showing;
    // The client must be started before the backups are shown again; no target or setting is read
    // here.
    if (client.start(line, arguments).failed()) return mountFailed;
    return showBackupsAgain([](const std::string& text) { std::puts(text.c_str()); }).ok() ? done
                                                                                           : mountFailed;
}

AgentStatus run(int argc, char** argv) {
    beginInOrder();
    // Copied before hidePasswords gets argv, so whatever that changes there, the order is still
    // read from the full words.
    const std::vector<std::string> arguments(argv, argv + argc);
    hidePasswords(argc, argv);
    if (tellsVersion("zarmount", arguments)) return done;
    Order order;
    if (read(arguments, order)) {
        // The password comes as one line from standard input, so it needn't stand in the command
        // line. It then goes on like any other setting.
        if (std::string typed; order["-password"] == "read" && std::getline(std::cin, typed))
            order.settings.push_back("-password=" + typed);
        // A verb that is none of these falls through to the usage below.
        if (order.verb == "add") return add(order, arguments);
        if (order.verb == "del") return remove(order);
        if (order.verb == "free") return Target(order).letGo(arguments);
        if (order.verb == "view") return view();
        if (order.verb == "again") return again(arguments);
    }
    const bool helps =
        std::ranges::any_of(arguments, [](const std::string& word) { return word.ends_with("help"); });
    // Asked for, the usage is the answer and goes to standard output with success; else it is an
    // error message.
    std::fputs(usage, helps ? stdout : stderr);
    return helps ? done : wrongParameters;
}

}  // namespace
}  // namespace zar

int main(int argc, char** argv) {
    // The status is the exit code, by which whoever started the agent learns the outcome.
    return static_cast<int>(zar::run(argc, argv));
}
