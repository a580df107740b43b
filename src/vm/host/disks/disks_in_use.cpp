/*
 * Collects the files that machines use, by name and by inode, and tells of one file whether it is
 * used, free or uncertain. The constructors fill the lists, the folders and doubt_ from libvirt
 * and, for the full answer, from definition files on disk. After that of() asks the lists first,
 * then QEMU's locks, and last reads the images in all folders it knows of to see what they lie
 * upon. What could not be learnt becomes a doubt, and a doubt turns "nobody found" into unknown.
 */
#include "vm/host/disks/disks_in_use.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <mutex>
#include <vector>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/processes/service_folder.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/machines/machine_disks.h"
#include "vm/host/machines/state_files.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// A backup that is seen here has one name, and its server may not answer now.
std::optional<std::pair<std::uint64_t, std::uint64_t>> inodeOf(const std::string& file) {
    struct stat about {};
    // stat follows links, so a link and its target give the same pair. A file that is not there
    // gives none, and two such must not be taken for a match.
    if (file.empty() || file.starts_with(targetsFolder() + '/') || stat(file.c_str(), &about) < 0)
        return std::nullopt;
    return std::pair<std::uint64_t, std::uint64_t>(about.st_dev, about.st_ino);
}

bool isInUse(const std::string& file) {
    // O_NONBLOCK keeps the open from waiting, as it would at a pipe that nobody writes to.
    const Descriptor open(::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (!open.open() && lacksFiles(errno)) return true;  // nobody can tell
    return isLocked(open, QemuLock::any);
}

bool othersMayRead(const std::string& file) {
    struct stat about {};
    return stat(file.c_str(), &about) == 0 && (about.st_mode & (S_IRGRP | S_IROTH));
}

// Empty for what is none.
std::string definitionIn(const std::string& file) {
    constexpr off_t longest = 1 << 20;
    const Descriptor open = openToRead(file);
    struct stat about {};
    // Asked of the open file and not of its name, so that size and kind belong to what is read
    // below. More than 1048576 bytes count as no definition.
    if (!open.open() || fstat(open.number(), &about) < 0 || !S_ISREG(about.st_mode) ||
        about.st_size > longest)
        return "";
    std::vector<BYTE> text(static_cast<std::size_t>(about.st_size));
    DWORD count = 0;
    (void)open.read(text, count);
    return {text.begin(), text.begin() + count};
}

// Files in which the libvirts of this computer keep what they know of their machines.
std::vector<std::string> filesOfDefinitions(bool& areUnread) {
    static std::mutex mutex;  // the list of accounts is one for the whole process
    const std::lock_guard lock(mutex);
    std::set<std::string> folders{"/etc/libvirt/qemu"};
    setpwent();
    // getpwent returns null at the end of the list and on failure alike. Only errno tells them
    // apart, so it is cleared first.
    errno = 0;
    while (const passwd* const account = getpwent())
        folders.insert(std::string(account->pw_dir) + "/.config/libvirt/qemu");
    areUnread = lacksFiles(errno);
    endpwent();
    std::vector<std::string> files;
    std::error_code error;
    for (const std::string& folder : folders) {
        for (const std::string& name : namesIn(folder, error))
            if (name.ends_with(".xml")) files.push_back(folder + '/' + name);
        areUnread |= lacksFiles(error.value());
    }
    return files;
}

}  // namespace

void DisksInUse::Files::add(const std::string& file, const std::string& user) {
    if (file.empty()) return;
    // emplace keeps the first user that was named for a file. The name is kept even when there is
    // no inode, so a disk that is missing now is still found by its name.
    names_.emplace(file, user);
    if (const auto inode = inodeOf(file)) inodes_.emplace(*inode, user);
}

const std::string* DisksInUse::Files::userOf(const std::string& file) const {
    if (const auto found = names_.find(file); found != names_.end()) return &found->second;
    // A second name of the same file is found here, such as a link /a/x that leads to /b/y when
    // only /b/y was added.
    const auto inode = inodeOf(file);
    const auto found = inode ? inodes_.find(*inode) : inodes_.end();
    return found == inodes_.end() ? nullptr : &found->second;
}

DisksInUse::DisksInUse(virConnect* connection, std::string except, unsigned wanted)
    : except_(std::move(except)), datastores_(connection) {
    addMachines(connection, wanted, Owner::here);
}

// The 0 asks libvirt for all machines, running or not. The delegated constructor has to come
// first: add() needs except_ and datastores_.
DisksInUse::DisksInUse(virConnect* connection, const std::string& except)
    : DisksInUse(connection, except, 0) {
    bool areUnread = false;
    for (const std::string& file : filesOfDefinitions(areUnread)) {
        // An empty text may mean a file that is no definition, or one that could not be opened;
        // errno has to be fresh to tell which.
        errno = 0;
        const std::string definition = definitionIn(file);
        areUnread |= definition.empty() && lacksFiles(errno);
        add(XmlTree(definition).root(), nullptr, Owner::elsewhere);
    }
    if (areUnread) doubt_ = "the machines of other accounts can't be read, and may need it";
    // Without root's rights the connection may be that of one account only, so the system's
    // libvirt is asked as well. If it does not answer, nothing is added.
    virConnect* const system = geteuid() == 0 ? nullptr : virConnectOpenReadOnly("qemu:///system");
    if (!system) return;
    addMachines(system, 0, Owner::elsewhere);
    virConnectClose(system);
}

std::optional<DisksInUse> DisksInUse::ofRunning(virConnect* connection, const std::string& except) {
    DisksInUse inUse(connection, except, VIR_CONNECT_LIST_DOMAINS_ACTIVE);
    // One doubt about the running machines is enough to give no answer at all.
    return inUse.doubt_.empty() ? std::optional(std::move(inUse)) : std::nullopt;
}

void DisksInUse::addMachines(virConnect* connection, unsigned wanted, Owner owner) {
    bool isRefused = false;
    // Each machine is described twice, with 0 and with nextStart, and a file in either description
    // counts as used. The else belongs to the inner if: a description that fails raises a doubt,
    // but only for machines of the caller's own connection.
    for (const Domain& machine : listed<Domain, virConnectListAllDomains>(connection, wanted, &isRefused))
        for (const unsigned which : {0U, nextStart})
            if (const XmlTree tree = descriptionOf(machine.get(), which); tree.root())
                add(tree.root(), connection, owner);
            else if (owner == Owner::here)
                doubt_ =
                    std::string("libvirt does not tell what '") + virDomainGetName(machine.get()) + "' uses";
    if (isRefused && owner == Owner::here) doubt_ = "libvirt does not tell which machines there are";
}

void DisksInUse::add(const XmlNode& machine, virConnect* connection, Owner owner) {
    // With an empty except_ no machine is left out, not even one whose description has no uuid.
    if (!except_.empty() && machine["uuid"].text() == except_) return;
    const std::string user = machine["name"].text();
    for (const char* const place : {"file", "dev"})
        for (const XmlNode& disk : machine["devices"].all("disk")) {
            own_.add(disk["source"].get(place), user);
            // The target of a copy that is still running. It is kept apart from own_, and of()
            // does not look at it: who cares about it asks grows().
            growing_.add(disk["mirror"]["source"].get(place), user);
        }
    own_.add(variablesIn(machine), user);
    for (const MachineDisk& disk : disksOf(machine, connection)) {
        const std::optional<std::vector<std::string>> below = disk.liesUpon();
        own_.add(disk.file, user);
        for (const std::string& file : below.value_or(std::vector<std::string>())) own_.add(file, user);
        if (disk.file.starts_with('/')) folders_.insert(fs::path(disk.file).parent_path());
        if (owner == Owner::elsewhere) continue;
        // With a disk a upon b upon c, last is c. If c is missing and its pool is stopped, the
        // chain may go on below c where nobody can see it, so any file may be needed.
        const std::string& last = below && !below->empty() ? below->back() : disk.file;
        const std::optional<Datastore> place = datastores_.find(datastores_.pathOf(last).datastore);
        std::error_code error;
        if (!below)
            doubt_ = "what '" + disk.file + "' of the machine '" + user + "' lies upon can't be read";
        else if (place && !place->active && !fs::exists(last, error))
            doubt_ = "the storage pool '" + place->name + "' is stopped, and the machine '" + user +
                     "' has a disk there that may need it";
    }
}

FileUse DisksInUse::of(const std::string& file) const {
    if (const std::string* const user = own_.userOf(file))
        return {FileUse::used, "the machine '" + *user + "' uses it"};
    // The lists know only machines that could be read; the lock also shows one that could not.
    if (isInUse(file)) return {FileUse::used, "a program works with it"};
    std::string doubt = doubt_;
    std::set<std::string> folders = folders_;
    // The file's own folder is searched even if no machine or pool is known there, as an image
    // that lies upon it may be next to it.
    folders.insert(fs::path(file).parent_path());
    for (const Datastore& pool : datastores_.pools())
        if (pool.keepsFiles()) folders.insert(pool.path);
    bool areUnread = false;
    for (const std::string& folder : knownFolders(&areUnread)) folders.insert(folder);
    if (areUnread) doubt = "the list of folders with disks can't be read, and one there may need it";
    std::error_code error;
    for (const std::string& folder : folders) {
        if (folder.starts_with(targetsFolder())) continue;
        const std::vector<std::string> names = namesIn(folder, error);
        // A folder that is missing or closed to this process raises no doubt, or nearly every
        // answer would be unknown.
        if (error && error != std::errc::no_such_file_or_directory && error != std::errc::permission_denied)
            doubt = "what lies in '" + folder + "' can't be read, and may need it";
        for (const std::string& name : names) {
            MachineDisk image;
            image.file = fs::path(folder) / name;
            if (!fs::is_regular_file(image.file, error)) continue;
            if (name.starts_with(scratchMark) && !isInUse(image.file))
                continue;  // of a backup that was killed
            errno = 0;
            const std::optional<std::vector<std::string>> below = image.liesUpon();
            // An unreadable image matters if file descriptors ran out, or if the file's mode lets
            // group or others read it: then the image of another account may lie upon it.
            if (!below && (lacksFiles(errno) || othersMayRead(file)))
                doubt = "'" + image.file + "' can't be read, and may need it";
            // The inode of one is tested before comparing, since two empty optionals are equal and
            // any two missing files would match.
            if (below && std::ranges::any_of(*below, [&](const std::string& one) {
                    return one == file || (inodeOf(one) && inodeOf(one) == inodeOf(file));
                }))
                return {FileUse::used, "'" + image.file + "' lies upon it"};
        }
    }
    // Reached only when no user was found: a sure hit returns earlier and outweighs each doubt.
    return doubt.empty() ? FileUse() : FileUse{FileUse::unknown, doubt};
}

}  // namespace zar
