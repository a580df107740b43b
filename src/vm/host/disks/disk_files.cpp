/*
 * Works on image files by descriptor where it can: openToRead() and copyFile() examine what a name
 * leads to and go on with the handle, so that a later change of the name has no effect. Images are
 * shown by starting qemu-nbd, after a server left over on the same socket has been ended. The last
 * two functions tell callers whether others could swap a name in a folder.
 */
#include "vm/host/disks/disk_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <thread>

#include "base/codes.h"
#include "platform/files/data_copy.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/processes/process.h"
#include "platform/text/text.h"
#include "vm/host/disks/made_disks.h"
#include "vm/host/disks/nbd_disk.h"
#include "vm/host/libvirt/libvirt.h"
#include "vm/model/codes.h"

namespace zar {

Descriptor openToChange(const std::string& file, int flags) {
    // A new file is made with links refused; for one that exists, Links::trusted applies.
    const LinuxPath place(file, flags & O_CREAT ? Folder::Links::refuse : Folder::Links::trusted);
    return Descriptor(place.open(flags | O_RDWR, S_IRUSR | S_IWUSR));
}

bool removeFile(const std::string& file) {
    const LinuxPath place(file, Folder::Links::refuse);
    return !place.error() && unlink(place.c_str()) == 0;
}

Rc copyFile(const std::string& from, const std::string& to) {
    std::error_code error;
    std::string made;
    if (!to.empty()) (void)makeFolders(std::filesystem::path(to).parent_path(), made);
    if (!std::filesystem::exists(from, error) || to.empty())
        return failure(rc::notFound, "the file has no place on this computer");
    // The source is opened and measured before the target is removed: when it can't be read, what
    // lies at the target stays.
    const Descriptor source(LinuxPath(from, Folder::Links::refuse).openToCopy(O_RDONLY));
    std::uint64_t size = 0;
    int failed = source.open() && source.size(size) ? 0 : errno;
    if (!failed) {
        (void)removeFile(to);
        // O_EXCL makes this fail when the old file couldn't be removed or another one has appeared
        // since.
        const Descriptor target = openToChange(to, O_CREAT | O_EXCL);
        if (target.open()) rememberNew(to, target);
        failed = target.open() ? copyData(source.number(), target.number(), size) : errno;
    }
    return failed ? failure(rc::ioFailure, from + ": " + std::strerror(failed)) : Rc();
}

Descriptor openToRead(const std::string& file) {
    // O_PATH gives a handle without opening a pipe or device, so the type can be told with no side
    // effect. The second open goes through this handle's path and so gets what was examined here.
    const Descriptor found(::open(file.c_str(), O_PATH | O_CLOEXEC));
    struct stat about {};
    if (!found.open() || fstat(found.number(), &about) < 0) return {};
    if (!S_ISREG(about.st_mode) && !S_ISBLK(about.st_mode)) {
        errno = EINVAL;
        return {};
    }
    const std::string itself = found.path();
    return Descriptor(::open(itself.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
}

Rc runQemu(const std::vector<std::string>& words, Rc refusal, std::string* said) {
    Program program{.arguments = {}, .output = Program::Output::capture, .isOthers = true};
    for (const std::string& word : words) program.arguments.push_back(toUtf16(word));
    const std::optional<ProgramResult> ended = run(program);
    if (said && ended) *said = ended->output;
    return ended && ended->status == 0 ? Rc() : failure(refusal, ended ? ended->output : "");
}

// QEMU waits for its first reader for ever, and ends with its last one.
void endLeftDisk(const std::string& socket, const std::string& target) {
    // The NbdDisk is a temporary that is gone after this line, so a waiting server gets its first
    // and last reader at once.
    const bool isLeft = NbdDisk(socket, target, "").open().ok();
    // It removes its socket as its last act: later that would be the next one's.
    constexpr std::chrono::milliseconds moment(10);
    // 3000 rounds of 10 ms are about 30 seconds; then the socket's name is removed even if the
    // server still runs.
    constexpr int longest = 3000;
    for (int i = 0; isLeft && i < longest && access(socket.c_str(), F_OK) == 0; ++i)
        std::this_thread::sleep_for(moment);
    (void)removeFile(socket);
}

Rc showDisk(const ShownDisk& disk) {
    endLeftDisk(disk.socket, disk.target);
    std::vector<std::string> words = {"qemu-nbd",
                                      "--fork",
                                      "--read-only",
                                      "--shared=0",
                                      "--export-name=" + disk.target,
                                      "--socket=" + disk.socket};
    // A json: name, as DiskRights::openedName() builds it, tells the drivers itself.
    if (!disk.file.starts_with("json:")) words.push_back("--format=" + disk.format);
    if (!disk.bitmap.empty()) words.push_back("--bitmap=" + disk.bitmap);
    if (!disk.processFile.empty()) {
        (void)removeFile(disk.processFile);  // the one before it may still lock that
        words.push_back("--pid-file=" + disk.processFile);
    }
    words.push_back(disk.file);
    return runQemu(words, rc::hostRefused);
}

// Takes no lock, but asks whether a write lock would meet one, which shared locks hinder as well.
// `toWrite` asks for byte 101, `any` for bytes 100 to 299. A file that isn't open, or a question
// that fails, counts as not locked.
bool isLocked(const Descriptor& file, QemuLock lock) {
    struct flock bytes {};
    bytes.l_type = F_WRLCK;
    bytes.l_start = lock == QemuLock::toWrite ? 101 : 100;
    bytes.l_len = lock == QemuLock::toWrite ? 1 : 200;
    return file.open() && fcntl(file.number(), F_OFD_GETLK, &bytes) == 0 && bytes.l_type != F_UNLCK;
}

std::string ownFolderNear(const std::string& file) {
    namespace fs = std::filesystem;
    std::error_code error;
    const fs::path folder = fs::canonical(fs::path(file).parent_path(), error);
    struct stat last {
    }, about{};
    if (error || stat(folder.c_str(), &last) < 0) return "";
    std::string nearest;
    fs::path at;
    // From the root downwards, so that `nearest` ends as the deepest folder that fits. If /srv
    // belongs to root with mode 755 and /srv/disks lets its group write without a sticky bit,
    // /srv/disks/a gets /srv, provided that both are on one file system and we can write there.
    for (const fs::path& name : folder) {
        at /= name;
        if (lstat(at.c_str(), &about) < 0 || !isTrusted(about.st_uid)) break;
        const bool othersWrite = about.st_mode & (S_IWGRP | S_IWOTH);
        if (!othersWrite && about.st_dev == last.st_dev && access(at.c_str(), W_OK) == 0) nearest = at;
        if (othersWrite && !(about.st_mode & S_ISVTX)) break;  // there they can also exchange folders
    }
    return nearest;
}

bool othersMayExchange(const std::string& file) {
    const std::string folder = std::filesystem::path(file).parent_path();
    const Descriptor opened(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    // For root, a folder that can't be opened counts as one where others may exchange files.
    return geteuid() == 0 && (!opened.open() || othersAround(opened.number()).mayExchange());
}

}  // namespace zar
