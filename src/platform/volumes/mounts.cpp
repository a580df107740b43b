/*
 * Tells what kind of file system an open object lies on, and remembers on which directories
 * something was mounted. fileSystemKind starts from the magic number of statfs and goes on to the
 * device number where that does not settle it, as for FUSE, tmpfs and the volumes of backups.
 * MountMemory keeps its paths in a file, one to a line, and publishes them as a list that is not
 * changed afterwards, so that readers need no lock. A change reads the file again under a lock,
 * applies itself, writes if needed and publishes a new list.
 */
#include "platform/volumes/mounts.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/processes/service_folder.h"
#include "platform/volumes/disks/block_device.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

constexpr unsigned long fuse = 0x65735546;
constexpr unsigned long memory = 0x01021994;  // tmpfs, and the device directory

FileSystemKind kindOfMagic(unsigned long magic) {
    switch (magic) {
        // clang-format off
        case 0x9FA0:      // proc
        case 0x62656572:  // sysfs
        case 0x64626720:  // debugfs
        case 0x74726163:  // tracefs
        case 0x73636673:  // securityfs
        case 0x27E0EB:    // cgroup
        case 0x63677270:  // cgroup2
        case 0xCAFE4A11:  // bpf
        case 0x1CD1:      // devpts
        case 0x62656570:  // configfs
        case 0xDE5E81E4:  // efivarfs
        case 0x65735543:  // fusectl
        case 0x958458F6:  // hugetlbfs
        case 0x19800202:  // mqueue
        case 0x6165676C:  // pstore
        case 0x42494E4D:  // binfmt_misc
        case 0x0187:      // autofs
        case 0x6E736673:  // nsfs
        case 0x67596969:  // rpc_pipefs
        case 0x6E667364:  // nfsd
        case 0xF97CFF8C:  // selinux
            return FileSystemKind::pseudo;
        case 0x6969:      // nfs
        case 0x517B:      // smb
        case 0xFE534D42:  // smb2
        case 0xFF534D42:  // cifs
        case 0x00C36400:  // ceph
        case 0x5346414F:  // afs
        case 0x6B414653:  // kafs
        case 0x01021997:  // 9p
        case 0x73757245:  // coda
        case 0x0BD00BD0:  // lustre
            return FileSystemKind::network;
        case memory:
        case 0x858458F6:  // ramfs
        case 0x794C7630:  // overlay
        case 0x73717368:  // squashfs
        case 0x9660:      // iso9660
        case 0x15013346:  // udf
            return FileSystemKind::passing;
        default:
            // What is not listed counts as local, which isWalked lets through without a condition.
            return FileSystemKind::local;
            // clang-format on
    }
}

// Only the table of mounts tells which program serves a FUSE file system.
FileSystemKind kindOfFuse(dev_t device) {
    // Each thread keeps its last answer, so a walk through one file system reads the table once
    // and not for each file.
    thread_local dev_t lastDevice = 0;
    thread_local FileSystemKind lastKind = FileSystemKind::network;
    if (device == lastDevice) return lastKind;

    std::string table;
    // This stays the answer when the table can't be read or has no line for the device.
    FileSystemKind kind = FileSystemKind::network;
    if (readWholeFile("/proc/self/mountinfo", table) == 0) {
        char number[32];
        // The blanks on both sides keep 0:5 from being found in 0:57.
        std::snprintf(number, sizeof number, " %u:%u ", major(device), minor(device));
        const std::size_t line = table.find(number);
        const std::size_t end = std::min(table.find('\n', line), table.size());
        // The type begins three characters after the place of " - ". It has to lie before the end
        // of the line, or it would be the type of another mount.
        const std::size_t type = line == std::string::npos ? line : table.find(" - ", line);
        const auto is = [&](std::string_view one) { return table.compare(type + 3, one.size(), one) == 0; };
        // A disk that a program reads, or several that one joins.
        if (type < end && (is("fuseblk ") || is("fuse.mergerfs "))) kind = FileSystemKind::local;
    }
    lastDevice = device;
    lastKind = kind;
    return kind;
}

// Where a machine's backup is looked into, which may end at any moment: a loop device has its volume. Those
// of btrfs have numbers of their own, which only the table of mounts explains.
bool isOfBackup(dev_t device) {
    thread_local dev_t lastDevice = 0;
    thread_local bool lastAnswer = false;
    if (device == lastDevice) return lastAnswer;

    constexpr unsigned loops = 7;
    constexpr std::string_view loop = "/dev/loop";
    std::string name;
    // Device 7:3 gives "loop3".
    if (major(device) == loops) name = "loop" + std::to_string(minor(device));
    // btrfs reports numbers with major 0. The mount whose top has this number leads to the loop
    // device, and substr(5) cuts "/dev/loop3" down to "loop3".
    if (major(device) == 0)
        for (const MountedFileSystem& mount : mountsOf("")) {
            struct stat facts;
            if (mount.type == "btrfs" && mount.source.starts_with(loop) &&
                stat(mount.directory.c_str(), &facts) == 0 && facts.st_dev == device)
                name = mount.source.substr(5);
        }
    lastDevice = device;
    lastAnswer = !name.empty() && isBelow(fileOfLoop("/sys/block/" + name), targetsOfRoot);
    return lastAnswer;
}

// The device directory says of itself that it is a tmpfs.
bool isDeviceDirectory(dev_t device) {
    static const dev_t devices = [] {
        struct stat root, dev;
        // Where /dev is just a folder of the root, its number is the root's, and a root on tmpfs
        // would be taken for devices altogether. 0 is kept instead.
        const bool own = stat("/", &root) == 0 && stat("/dev", &dev) == 0 && root.st_dev != dev.st_dev;
        return own ? dev.st_dev : dev_t{0};
    }();
    return device == devices;
}

}  // namespace

FileSystemKind fileSystemKind(int descriptor) {
    struct statfs system;
    if (fstatfs(descriptor, &system) != 0) return FileSystemKind::local;
    // f_type is signed, and a sign carried into higher bits would keep a number like 0xFF534D42
    // from matching its case.
    const auto magic = static_cast<unsigned long>(system.f_type) & 0xFFFFFFFF;
    // FUSE and tmpfs pass as local for the moment, so that the next check does not return and
    // their device number can decide.
    const FileSystemKind kind = magic == fuse || magic == memory ? FileSystemKind::local : kindOfMagic(magic);
    struct stat facts;
    if (kind != FileSystemKind::local || fstat(descriptor, &facts) != 0) return kind;
    if (magic != fuse && magic != memory)
        return isOfBackup(facts.st_dev) ? FileSystemKind::passing : FileSystemKind::local;
    if (magic == fuse) return kindOfFuse(facts.st_dev);
    return isDeviceDirectory(facts.st_dev) ? FileSystemKind::pseudo : FileSystemKind::passing;
}

bool isOnNetwork(std::u16string_view file) {
    // O_PATH needs no right to read the file and does not start a device or wait for a pipe. What
    // can't be opened gives the answer no.
    const Descriptor opened(LinuxPath(file).open(O_PATH));
    return opened.open() && fileSystemKind(opened.number()) == FileSystemKind::network;
}

bool isWalked(int descriptor, FileSystemKind kind, const Volume* volume) {
    // Network and pseudo file systems are walked just where the volume is one itself: the object
    // must then have the device number of the volume's top. Without a volume they are left out.
    if (kind == FileSystemKind::local || kind == FileSystemKind::passing) return true;
    struct stat here, root;
    return volume && fstat(descriptor, &here) == 0 &&
           stat(volume->directory.empty() ? "/" : volume->directory.c_str(), &root) == 0 &&
           here.st_dev == root.st_dev;
}

bool beginsBackup(int directory) {
    struct stat here, above;
    // At the top of a mount ".." leads to the file system that it is mounted on. So this holds for
    // the first folder of a backup and not for those inside.
    return fstat(directory, &here) == 0 && isOfBackup(here.st_dev) &&
           fstatat(directory, "..", &above, 0) == 0 && !isOfBackup(above.st_dev);
}

MountMemory::MountMemory(std::string file) : file_(std::move(file)), paths_(nullptr) {
    Paths paths;
    error_ = read(paths);
    // After a failure an empty list is published, because the readers follow paths_ without a test
    // for null.
    use(std::move(paths));
}

MountMemory::~MountMemory() = default;

DWORD MountMemory::read(Paths& paths) const {
    std::string text;
    // A file that does not exist yet is an empty list and no error.
    if (const DWORD error = readWholeFile(file_, text)) return error == ERROR_FILE_NOT_FOUND ? 0 : error;
    for (std::size_t at = 0; at < text.size();) {
        // The last line counts without a newline too, and empty lines are passed over.
        const std::size_t end = std::min(text.find('\n', at), text.size());
        if (end > at) paths.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    return 0;
}

void MountMemory::use(Paths paths) {
    // Older lists stay in kept_, since a reader may still be going through one. The release below
    // pairs with the acquire of the readers, who thus see a finished list.
    kept_.push_back(std::make_unique<Paths>(std::move(paths)));
    paths_.store(kept_.back().get(), std::memory_order_release);
}

void MountMemory::change(auto change) {
    const std::lock_guard lock(mutex_);
    const Descriptor others = lockOf(file_);
    // Without reading again, replacing the file would drop paths that other processes have added
    // since.
    Paths paths;
    const bool isRead = read(paths) == 0;  // else a new file would lack what others have seen
    // What could not be written is known to this process only.
    if (!stored_ || !isRead)
        for (const std::string& path : *paths_.load())
            if (std::ranges::find(paths, path) == paths.end()) paths.push_back(path);
    // `change` says whether there is something to write. The list is published either way, so that
    // additions by others arrive here too.
    if (change(paths)) {
        std::string text;
        for (const std::string& path : paths) (text += path) += '\n';
        // If this fails, the next change starts from the file and adds the paths known here again.
        stored_ = isRead && replaceFile(file_, text) == 0;
    }
    use(std::move(paths));
}

void MountMemory::remember(std::string_view path) {
    // A newline divides the paths in the file, so one inside a path would make two of it.
    if (knows(path) || path.find('\n') != std::string_view::npos) return;
    change([path](Paths& paths) {
        // Asked again under the lock: another process may have added the path by now, and then
        // nothing is written.
        const bool isNew = std::ranges::find(paths, path) == paths.end();
        if (isNew) paths.emplace_back(path);
        return isNew;
    });
}

void MountMemory::rememberMountOf(const std::string& directory) {
    const Descriptor opened(::open(directory.c_str(), O_PATH | O_CLOEXEC));
    if (!opened.open() || fileSystemKind(opened.number()) == FileSystemKind::passing) return;
    const std::vector<MountedFileSystem> mounts = mountsOf(directory);
    // The mount's own directory is kept: for "/mnt/disk/photos" on a volume at "/mnt/disk" that is
    // "/mnt/disk". The root has an empty directory and is left out.
    if (!mounts.empty() && !mounts.front().directory.empty()) remember(mounts.front().directory);
}

void MountMemory::forget(std::string_view path) {
    // If the path was not there, 0 are erased and the file stays untouched.
    change([path](Paths& paths) { return std::erase(paths, path) > 0; });
}

bool MountMemory::knows(std::string_view path) const {
    const Paths& paths = *paths_.load(std::memory_order_acquire);
    return std::find(paths.begin(), paths.end(), path) != paths.end();
}

std::vector<std::string> MountMemory::allBelow(std::string_view directory) const {
    std::vector<std::string> found;
    // The comparison of sizes leaves out the directory itself.
    std::ranges::copy_if(
        *paths_.load(std::memory_order_acquire), std::back_inserter(found),
        [&](const std::string& path) { return path.size() > directory.size() && isBelow(path, directory); });
    return found;
}

std::vector<std::string> MountMemory::namesIn(std::string_view directory) const {
    std::vector<std::string> names;
    for (const std::string& path : *paths_.load(std::memory_order_acquire)) {
        // "/mnt/disk" splits into "/mnt" and "disk", so direct children match and deeper paths do
        // not. For "/data" the front is "", which is how the root has to be passed.
        const std::size_t slash = path.rfind('/');
        if (slash != std::string::npos && std::string_view(path).substr(0, slash) == directory &&
            slash + 1 < path.size())
            names.push_back(path.substr(slash + 1));
    }
    return names;
}

std::string firstNameBelow(std::string_view directory, std::string_view path) {
    // The path must have at least a slash behind the directory, or substr throws. "/mnt" and
    // "/mnt/a/b" leave "a/b", of which "a" is returned.
    const std::string_view below = path.substr(directory.size() + 1);
    return std::string(below.substr(0, below.find('/')));
}

std::vector<std::string> MountMemory::namesTowards(std::string_view directory) const {
    // A name comes once for each path behind it: "/mnt/a/b" and "/mnt/a/c" give "a" twice.
    std::vector<std::string> names;
    for (const std::string& path : *paths_.load(std::memory_order_acquire))
        if (path.size() > directory.size() + 1 && isBelow(path, directory))
            names.push_back(firstNameBelow(directory, path));
    return names;
}

std::string MountMemory::missingOne(std::string_view path) const {
    for (const std::string& mount : *paths_.load(std::memory_order_acquire)) {
        if (!isBelow(path, mount)) continue;
        struct statx facts;
        // A directory that exists but is not the top of a mount counts as missing, as does one
        // that statx can't reach. The first such directory that contains the path is returned.
        const bool mounted = statx(AT_FDCWD, mount.c_str(), 0, STATX_BASIC_STATS, &facts) == 0 &&
                             facts.stx_attributes & STATX_ATTR_MOUNT_ROOT;
        if (!mounted) return mount;
    }
    return {};
}

}  // namespace zar
