/*
 * Collects from /proc which programs run, what they have open and where databases work, and turns
 * paths as another process sees them into paths here. ProgramsNow looks once and keeps its lists,
 * so later calls repeat the first answer. For each process openFiles() takes the links, gets root
 * and mounts from viewOf() and lets placesHere() find the places on this side. The free functions
 * filter these lists or, for single processes, read /proc themselves.
 */
#include "platform/snapshots/programs_now.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <iterator>
#include <set>
#include <system_error>

#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/processes/each_program.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/owner.h"
#include "platform/snapshots/snapshot_maker.h"
#include "platform/snapshots/their_files.h"

namespace zar {
namespace {

// Of thousands of open files: nobody asks first how long it is.
std::string targetOf(const std::string& link) {
    char target[PATH_MAX];
    const ssize_t length = readlink(link.c_str(), target, sizeof target);
    // readlink() writes no zero at the end and returns -1 on failure, which becomes an empty text
    // here.
    return {target, static_cast<std::size_t>(std::max<ssize_t>(length, 0))};
}

// Two processes share a namespace when these links read the same. If the link can't be read, the
// answer is no.
bool hasSpaceOfItsOwn(const std::string& process, const std::string& kind) {
    const std::string its = targetOf("/proc/" + process + "/ns/" + kind);
    return !its.empty() && its != targetOf("/proc/self/ns/" + kind);
}

// They work in the folder of their database.
constexpr std::string_view programs[] = {"postgres", "postmaster", "mariadbd", "mysqld"};

uid_t userOf(const std::string& process) {
    // Also the user for a process that has ended or whose status can't be read.
    constexpr uid_t nobody = 65534;  // who acts as several users at once
    return Owner::whoRuns(process).value_or(Owner{nobody, nobody}).user;
}

// Nobody keeps others out of folders that are not his; root may have some anywhere.
bool mayHave(const std::string& process, const std::string& folder) {
    const std::optional<Owner> owner = Owner::whoRuns(process);
    return owner && (owner->user == 0 || owner->has(folder));
}

}  // namespace

bool isInContainer(const std::string& process) {
    return hasSpaceOfItsOwn(process, "pid");
}

// Sockets and pipes have targets such as "socket:[123]" and drop out for want of a slash. An error
// is not reported: a process that has ended simply has no files.
std::vector<ProgramsNow::OpenFile> openFilesOf(const std::string& process) {
    std::vector<ProgramsNow::OpenFile> found;
    std::error_code error;
    const std::string folder = "/proc/" + process + "/fd/";
    for (const std::string& number : namesIn(folder, error))
        if (std::string path = targetOf(folder + number); path.starts_with('/'))
            found.push_back({folder + number, std::move(path)});
    return found;
}

const std::vector<ProgramsNow::Program>& ProgramsNow::all() {
    const std::lock_guard lock(looking_);
    // Filled by the first call only. A program that ends before its name is read is left out.
    if (!programs_)
        programs_ = ofRunningPrograms([](const std::string& process) {
            std::string name;
            if (readWholeFile("/proc/" + process + "/comm", name) != 0) return std::vector<Program>();
            while (name.ends_with('\n')) name.pop_back();
            return std::vector<Program>{{process, std::move(name)}};
        });
    return *programs_;
}

// Counted for the user and not for the process, so more processes bring no larger share.
bool ProgramsNow::haveTooManyLinks(const std::string& process, std::size_t more) {
    return links_.areUsedUp(userOf(process), more);
}

const std::vector<ProgramsNow::OpenFile>& ProgramsNow::openFiles() {
    const std::lock_guard lock(looking_);
    if (files_) return *files_;
    const std::string self = std::to_string(getpid());
    constexpr std::size_t mostOfOne = 200'000;
    Shares shares(mostOfOne);
    files_ = ofRunningPrograms([&](const std::string& process) {
        std::vector<OpenFile> found;
        if (process == self) return found;
        const uid_t user = userOf(process);
        // Asked with 0 before the files are listed and charged afterwards. A process with 250,000
        // files is therefore still read whole, and the user's next one is skipped.
        if (shares.areUsedUp(user, 0)) {
            noticeOnce(
                "User " + std::to_string(user) +
                " has more files open than anybody needs: which databases are among them is not asked.");
            return found;
        }
        std::optional<View> view;
        std::set<std::string> known;  // anybody may have one file open a million times
        const std::vector<OpenFile> all = openFilesOf(process);
        shares.areUsedUp(user, all.size());
        for (const auto& [link, path] : all) {
            // Only the first link of each path is kept, though all of them were counted above.
            if (!known.insert(path).second) continue;
            // The mounts are looked up at the first file, so processes without any cost nothing.
            if (!view) view = viewOf(process);
            for (std::string& place : placesHere(*view, path, false))
                found.push_back({link, std::move(place)});
        }
        return found;
    });
    return *files_;
}

// A root of "/" becomes empty, so that it can be put before a path or cut off it without doubling
// the slash.
ProgramsNow::View ProgramsNow::viewOf(const std::string& process) {
    std::string root = targetOf("/proc/" + process + "/root");
    if (root == "/") root.clear();
    if (!hasSpaceOfItsOwn(process, "mnt")) return {true, std::move(root), &own_};
    // A table of mounts shows paths from the process's root on, so processes in one namespace with
    // different roots need separate tables.
    const std::string key = targetOf("/proc/" + process + "/ns/mnt") + root;
    // Not looking_, which openFiles() holds while it calls this: taking that again would block for
    // good. The table is read under this lock, so nobody finds the new entry still empty.
    const std::lock_guard lock(mutex_);
    const auto [its, isNew] = others_.try_emplace(key);
    if (isNew) its->second = mountsOfProcess(process);
    return {false, std::move(root), &its->second};
}

// Gives every path here that shows the same file. If "/data/x" is "/vol/x" inside its file system
// and a mount here shows "/vol" of that device at "/srv", then "/srv/x" is one of them. Nothing
// comes back for a file of another namespace whose device isn't mounted here.
std::vector<std::string> ProgramsNow::placesHere(const View& view, std::string path, bool isText) const {
    // The system names files from the top of all mounts on, a table of mounts from the process's root on.
    if (view.isOwn && isText) path.insert(0, view.root);
    if (!view.isOwn && !isText) {
        // What lies outside the process's root is not in its table and can't be translated.
        if (!isBelow(path, view.root)) return {};
        path.erase(0, view.root.size());
    }
    const MountedFileSystem* const holder = holderOf(path, *view.mounts);
    std::vector<std::string> places;
    // In our own namespace the path itself is already valid, whether or not its mount is found.
    if (view.isOwn) places.push_back(path);
    if (!holder) return places;
    const std::string inside = pathInside(*holder, path);
    for (const MountedFileSystem& mount : own_)
        if (mount.device == holder->device && isBelow(inside, mount.root))
            if (std::string place = mount.directory + inside.substr(mount.root.size());
                std::ranges::find(places, place) == places.end())
                places.push_back(std::move(place));
    return places;
}

std::vector<std::string> ProgramsNow::placesHere(const std::string& process, std::string path, bool isText) {
    return placesHere(viewOf(process), std::move(path), isText);
}

// Keeps the wanted paths whose file is still the one that was opened, without those that this
// process writes to or has as its streams.
std::vector<std::string> openFiles(const Wanted& wanted) {
    // Who started this program may have its streams open, and what else it writes to. What it only reads is
    // another's all the same: one of its threads may be at it already. A backup has a folder open for each
    // that was typed: they are only looked at when something else is open.
    std::optional<std::set<std::pair<dev_t, ino_t>>> own;
    const auto isStream = [](const std::string& link) {
        // The slash belongs to the test: "/proc/self/fd/1" is a stream, "/proc/self/fd/11" is not.
        return link.ends_with("/0") || link.ends_with("/1") || link.ends_with("/2");
    };
    const auto readOwn = [&] {
        own.emplace();
        for (const auto& [link, path] : openFilesOf("self")) {
            struct stat way {};
            struct stat facts {};
            // The mode of the link itself tells how the descriptor was opened: the owner's write
            // bit is set when it can be written to. Hence lstat() here and stat() below, which
            // goes on to the file.
            const bool isOwn =
                isStream(link) || (lstat(link.c_str(), &way) == 0 && (way.st_mode & S_IWUSR) != 0);
            if (isOwn && stat(link.c_str(), &facts) == 0) own->emplace(facts.st_dev, facts.st_ino);
        }
    };
    std::vector<std::string> found;
    for (const auto& [link, path] : wanted.programs->openFiles()) {
        if (!isBelow(path, wanted.directory) || !wanted.includes(path)) continue;
        if (!own) readOwn();
        const Descriptor there = lookFor(path);
        struct stat here;
        struct statx its;
        // Inode and device must agree on both sides, or the path now belongs to another file.
        // AT_STATX_DONT_SYNC takes what is cached, so a network file system need not ask its
        // server.
        if (there.open() && fstat(there.number(), &here) == 0 && S_ISREG(here.st_mode) &&
            statx(AT_FDCWD, link.c_str(), AT_STATX_DONT_SYNC, STATX_INO, &its) == 0 &&
            its.stx_ino == here.st_ino && makedev(its.stx_dev_major, its.stx_dev_minor) == here.st_dev &&
            !own->contains({here.st_dev, here.st_ino}))
            found.push_back(path);
    }
    std::ranges::sort(found);
    // unique() only drops equal neighbours, which is why the list is sorted first.
    found.erase(std::ranges::unique(found).begin(), found.end());
    return found;
}

// Reads /proc at each call instead of using a kept list, so it also sees what was opened a moment
// ago.
bool isOpenInOwnPrograms(std::string_view path) {
    const std::string self = std::to_string(getpid());
    return std::ranges::any_of(runningPrograms(), [&](const std::string& process) {
        struct stat facts;
        if (process == self || stat(("/proc/" + process).c_str(), &facts) != 0 || facts.st_uid != geteuid())
            return false;
        return std::ranges::count(openFilesOf(process), path, &ProgramsNow::OpenFile::path) > 0;
    });
}

std::vector<std::string> foldersOfRunningDatabases(ProgramsNow& now) {
    std::vector<std::string> found;
    for (const auto& [process, name] : now.all()) {
        if (std::ranges::find(programs, name) == std::end(programs)) continue;
        std::vector<std::string> folders;
        // The working directory, and what the links in its "pg_tblspc" lead to. Failures are
        // ignored, since most of these programs have no such folder and any may have ended.
        for (const std::string place : {"cwd", "cwd/pg_tblspc/*"})
            static_cast<void>(linksOf(now, process, place, folders));
        for (std::string& folder : folders)
            if (folder != "/" && !mayNotAnswer(folder) && std::ranges::find(found, folder) == found.end() &&
                mayHave(process, folder))
                found.push_back(std::move(folder));
    }
    return found;
}

}  // namespace zar
