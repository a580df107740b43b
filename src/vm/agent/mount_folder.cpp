/*
 * Serves disks as files through libfuse, with two generated text files beside them. mount hands
 * Inside to libfuse as private data, serve runs the loop, and the callbacks, which may run on
 * several threads at once, get Inside back from shown(). For attributes and reads the text files
 * are tried first, then the disks. The mutex in Inside covers the owners and the read counters;
 * disk reads and writes run without it, so a slow one doesn't hold up the others here.
 */
#include "vm/agent/mount_folder.h"

#define FUSE_USE_VERSION 35
#include <fuse.h>
#include <fuse_log.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <map>
#include <mutex>
#include <optional>

#include "base/trace/trace.h"

namespace zar {

constexpr std::string_view descriptionName = "volumes", statisticsName = "ReadStatistics.stat";

struct MountFolder::Inside {
    ShownDisks& disks;
    const std::string description;
    const std::time_t since = std::time(nullptr);
    fuse* session = nullptr;
    bool mounted = false;

    std::mutex mutex;
    std::map<std::string, std::pair<uid_t, gid_t>, std::less<>> owners;  // of files that were given away
    std::map<std::string, std::uint64_t, std::less<>> read;              // bytes, of each file

    // How much of each file somebody has wanted until now.
    std::string statistics() {
        // Takes the mutex itself, so nobody may call this, or textOf, while holding it: one thread
        // can't lock a std::mutex twice.
        const std::lock_guard lock(mutex);
        std::string sizes = "[Volume size]\n", reads = "[Read size]\n";
        for (const DiskVolume& file : disks.files()) {
            sizes += file.name + '=' + std::to_string(file.size()) + '\n';
            reads += file.name + '=' + std::to_string(read[file.name]) + '\n';
        }
        return sizes + reads;
    }
    // Nothing for the files with data.
    std::optional<std::string> textOf(std::string_view name) {
        if (name == descriptionName) return description;
        if (name == statisticsName) return statistics();
        return std::nullopt;
    }
};

namespace {

MountFolder::Inside& shown() {
    return *static_cast<MountFolder::Inside*>(fuse_get_context()->private_data);
}

int getAttributes(const char* path, struct stat* facts, fuse_file_info*) {
    MountFolder::Inside& folder = shown();
    *facts = {};
    facts->st_nlink = 1;
    facts->st_uid = geteuid();
    facts->st_gid = getegid();
    facts->st_atime = facts->st_mtime = facts->st_ctime = folder.since;
    const std::string_view name(path + 1);
    if (name.empty()) {
        facts->st_mode = S_IFDIR | 0711;
        return 0;
    }
    if (const auto text = folder.textOf(name)) {
        facts->st_mode = S_IFREG | 0400;
        facts->st_size = static_cast<off_t>(text->size());
        return 0;
    }
    const DiskVolume* const file = folder.disks.file(name);
    if (!file) return -ENOENT;
    facts->st_mode = S_IFREG | 0600;
    facts->st_size = static_cast<off_t>(file->size());
    const std::lock_guard lock(folder.mutex);
    if (const auto owner = folder.owners.find(name); owner != folder.owners.end())
        std::tie(facts->st_uid, facts->st_gid) = owner->second;
    return 0;
}

int readDirectory(const char*, void* list, fuse_fill_dir_t add, off_t, fuse_file_info*, fuse_readdir_flags) {
    for (const char* const name : {".", "..", descriptionName.data(), statisticsName.data()})
        add(list, name, nullptr, 0, {});
    for (const DiskVolume& file : shown().disks.files()) add(list, file.name.c_str(), nullptr, 0, {});
    return 0;
}

int openFile(const char* path, fuse_file_info* file) {
    // The counters change between reads, so the kernel must neither cache this text nor cut it to
    // a size it learned earlier. For the other files it may keep the pages of earlier openings.
    file->direct_io = path + 1 == statisticsName;
    file->keep_cache = !file->direct_io;
    return 0;
}

// Between the offset and the end of a file of this size.
std::size_t countWithin(std::uint64_t size, off_t at, std::size_t count) {
    const auto offset = static_cast<std::uint64_t>(at);
    // For a size of 10 and a count of 4, offset 8 gives 2 and offset 10 gives 0. Checking the
    // offset first keeps the subtraction from wrapping round.
    return offset >= size ? 0 : std::min<std::uint64_t>(count, size - offset);
}

int readFile(const char* path, char* room, std::size_t count, off_t at, fuse_file_info*) {
    MountFolder::Inside& folder = shown();
    if (const auto text = folder.textOf(path + 1)) {
        count = countWithin(text->size(), at, count);
        // std::string::copy throws when the offset lies behind the end, which is why a count of 0
        // returns first.
        return count == 0 ? 0 : static_cast<int>(text->copy(room, count, static_cast<std::size_t>(at)));
    }
    const DiskVolume* const file = folder.disks.file(path + 1);
    if (!file) return -ENOENT;
    count = countWithin(file->size(), at, count);
    const Rc rc = folder.disks.read(*file, static_cast<std::uint64_t>(at),
                                    {reinterpret_cast<std::uint8_t*>(room), count});
    if (rc.ok()) {
        // Only bytes that were delivered count, and the mutex is taken after the disk has
        // answered.
        const std::lock_guard lock(folder.mutex);
        folder.read[file->name] += count;
        return static_cast<int>(count);
    }
    ZAR_TRACE(TR_VMRESTFILE, "%s can't be read at %llu, rc = %d\n", path, std::uint64_t(at), rc);
    return -EIO;
}

int writeFile(const char* path, const char* bytes, std::size_t count, off_t at, fuse_file_info*) {
    MountFolder::Inside& folder = shown();
    const DiskVolume* const file = folder.disks.file(path + 1);
    if (!file) return -EACCES;
    count = countWithin(file->size(), at, count);
    // Files have a fixed size: a write across the end is cut short, and one that begins at the end
    // or behind it gets ENOSPC.
    if (count == 0) return -ENOSPC;
    const Rc rc = folder.disks.write(*file, static_cast<std::uint64_t>(at),
                                     {reinterpret_cast<const std::uint8_t*>(bytes), count});
    return rc.ok() ? static_cast<int>(count) : -EIO;
}

// Who copies a disk leaves out where nothing was ever written.
off_t seekFile(const char* path, off_t at, int what, fuse_file_info*) {
    MountFolder::Inside& folder = shown();
    const DiskVolume* const file = folder.disks.file(path + 1);
    if (!file || (what != SEEK_DATA && what != SEEK_HOLE)) return -EINVAL;
    const std::uint64_t size = file->size();
    // Goes from area to area until one is of the wanted kind. With data in 0 to 100 and nothing in
    // 100 to 200, SEEK_HOLE from 50 gives 100, and SEEK_DATA from 150 gives ENXIO. Each area has
    // to end behind the place asked for, else this loop would not come to an end.
    for (auto place = static_cast<std::uint64_t>(at); place < size;) {
        const DiskArea area = folder.disks.area(*file, place);
        if (area.hasData == (what == SEEK_DATA)) return static_cast<off_t>(place);
        place = area.end;
    }
    // The end of a file counts as a hole, as lseek has it, so a disk that is full of data gives
    // its size.
    return what == SEEK_HOLE && static_cast<std::uint64_t>(at) < size ? static_cast<off_t>(size) : -ENXIO;
}

// The host of machines gives a disk to the user that runs them.
int changeOwner(const char* path, uid_t user, gid_t group, fuse_file_info*) {
    struct stat facts;
    // Also fills in the present owner, which stands in for an identifier of -1, meaning no change.
    // It locks the mutex, so it has to come before the lock below.
    if (const int error = getAttributes(path, &facts, nullptr); error) return error;
    if (!S_ISREG(facts.st_mode)) return -EPERM;
    if (user == uid_t(-1)) user = facts.st_uid;
    if (group == gid_t(-1)) group = facts.st_gid;
    MountFolder::Inside& folder = shown();
    const std::lock_guard lock(folder.mutex);
    folder.owners[path + 1] = {user, group};
    return 0;
}

int synchronize(const char*, int, fuse_file_info*) {
    return 0;  // nobody needs it after this process
}

void* begin(fuse_conn_info*, fuse_config* config) {
    config->kernel_cache = 1;
    config->attr_timeout = config->entry_timeout = 1;
    // What init returns becomes the private data from then on, so anything else here would break
    // shown().
    return fuse_get_context()->private_data;
}

fuse_operations operations() {
    fuse_operations all{};
    all.getattr = getAttributes;
    all.readdir = readDirectory;
    all.open = openFile;
    all.read = readFile;
    all.write = writeFile;
    all.lseek = seekFile;
    all.chown = changeOwner;
    all.fsync = synchronize;
    all.init = begin;
    return all;
}

}  // namespace

MountFolder::MountFolder(ShownDisks& disks, std::string description)
    : inside_(new Inside{
          .disks = disks, .description = std::move(description), .mutex = {}, .owners = {}, .read = {}}) {}

MountFolder::~MountFolder() {
    // Unmounting needs the session, so it comes before fuse_destroy. A session whose mount failed
    // is only destroyed.
    if (inside_->mounted) fuse_unmount(inside_->session);
    if (inside_->session) fuse_destroy(inside_->session);
}

bool MountFolder::mount(const std::string& folder) {
    // QEMU runs as another user. The kernel looks at each file's owner and mode.
    std::string name = "zarmount", option = "-o",
                value = geteuid() == 0 ? "fsname=zarmount,allow_other,default_permissions"
                                       : "fsname=zarmount,default_permissions";
    // Only root asks for allow_other: for other users it is refused unless /etc/fuse.conf permits
    // it.
    char* words[] = {name.data(), option.data(), value.data(), nullptr};
    fuse_args arguments = FUSE_ARGS_INIT(3, words);
    const fuse_operations all = operations();
    fuse_set_log_func([](fuse_log_level, const char*, va_list) {});  // who asked for it explains
    inside_->session = fuse_new(&arguments, &all, sizeof all, inside_.get());
    fuse_opt_free_args(&arguments);
    inside_->mounted = inside_->session && fuse_mount(inside_->session, folder.c_str()) == 0;
    return inside_->mounted;
}

void MountFolder::serve() {
    fuse_loop_config config{};
    config.max_idle_threads = 10;
    fuse_loop_mt(inside_->session, &config);
}

}  // namespace zar
