#include "platform/machine.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/home.h"
#include "platform/text/checksum.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/this_computer.h"
#include "platform/volumes/mounts.h"

namespace zar {
namespace {

constexpr std::size_t longestComputerName = 15;

// Makes the directory and those above it. It is nobody else's, and neither is the home that it lies in.
bool makeDirectories(const std::string& path) {
    for (std::size_t slash = path.find('/', 1);; slash = path.find('/', slash + 1)) {
        const std::string part = path.substr(0, slash);
        if (mkdir(part.c_str(), slash < path.rfind('/') ? 0755 : 0700) != 0 && errno != EEXIST) return false;
        if (slash == std::string::npos) return true;
    }
}

// Somebody may have been faster than who made the home, and would have him work by other options.
bool isExposed(const std::string& directory) {
    const Descriptor folder(::open(directory.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
        home(openat(folder.number(), "..", O_PATH | O_DIRECTORY | O_CLOEXEC));
    return !home.open() || !exposedPlaceText(folder.path()).empty() || !otherOwning(folder.path()).empty() ||
           !otherOwning(home.path()).empty();
}

// As somebody has made it who was about to write its options.
void closeHome(const std::string& directory) {
    const std::string home = directory.substr(0, directory.rfind('/'));
    if (!home.ends_with("/.zar")) return;  // any other he has chosen
    const Descriptor opened(::open(home.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat facts {};
    if (opened.open() && fstat(opened.number(), &facts) == 0 && facts.st_uid == geteuid() &&
        (facts.st_mode & 077) != 0)
        static_cast<void>(fchmod(opened.number(), facts.st_mode & 07700));
}

std::u16string lettersFor(std::u16string_view text) {
    constexpr std::size_t length = 6;
    std::uint64_t hash = checksumOf(text);
    std::u16string letters;
    for (hash ^= hash >> 32; letters.size() < length; hash >>= 5)
        letters += u"ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"[hash % 32];
    return letters;
}

// A host's name as Windows has them. One that loses something on the way ends in a checksum of
// the whole: two machines with the same beginning must not become one.
std::u16string computerNameOf(std::u16string_view host) {
    std::u16string whole, name;
    for (const char16_t c : host) whole += upperCase(c);
    for (const char16_t c : std::u16string_view(whole).substr(0, whole.find(u'.')))
        if (isAsciiCapital(c) || isAsciiDigit(c) || c == u'-' || c == u'_') name += c;
    if (name == whole && name.size() <= longestComputerName) return name;
    if (name.empty()) name = u"LINUX";
    const std::u16string end = u"-" + lettersFor(whole);
    return name.substr(0, longestComputerName - end.size()) + end;
}

bool writeAll(int file, std::string_view content) {
    while (!content.empty()) {
        const ssize_t written = ::write(file, content.data(), content.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) content.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

}  // namespace

Machine::Machine(std::string directory) : directory_(std::move(directory)) {
    while (directory_.size() > 1 && directory_.back() == '/') directory_.pop_back();
    if (!makeDirectories(directory_)) error_ = errorFromErrno(errno);
    if (!error_ && isExposed(directory_)) error_ = ERROR_INVALID_OWNER;
    if (!error_) closeHome(directory_);
    mounts_ = std::make_unique<MountMemory>(file("mounts"));
    // Without what it remembers, a missing file system would look like deleted files.
    if (!error_) error_ = mounts_->error();
    missedMounts_ = std::make_unique<MountMemory>(file("missed-mounts"));
    readComputerName();
    readDrives();
}

Machine::~Machine() = default;

std::u16string Machine::computerName() const {
    const std::lock_guard lock(nameMutex_);
    return computerName_;
}

bool Machine::setComputerName(std::u16string_view name) {
    const std::u16string clean = computerNameOf(name);
    if (clean.empty() || replaceFile(file("computer-name"), toUtf8(clean) + "\n") != 0) return false;
    goBy(clean);
    return true;
}

void Machine::goBy(std::u16string_view name) {
    const std::lock_guard lock(nameMutex_);
    computerName_ = name;
}

void Machine::readComputerName() {
    std::string text;
    DWORD failed = readWholeFile(file("computer-name"), text);
    if (!failed) {
        text.resize(std::min(text.find('\n'), text.size()));
        computerName_ = computerNameOf(toUtf16(text));
        if (!computerName_.empty()) return;
    }
    computerName_ = computerNameOf(hostName());
    // A name that is there but can't be read now must not be lost.
    if (!failed || failed == ERROR_FILE_NOT_FOUND)
        failed = replaceFile(file("computer-name"), toUtf8(computerName_) + "\n");
    if (failed && !error_) error_ = failed;
}

// Lines "D: /srv/data"; C: is the root directory unless a line says otherwise.
void Machine::readDrives() {
    std::string text;
    if (const DWORD failed = readWholeFile(file("drives"), text)) {
        if (failed != ERROR_FILE_NOT_FOUND && !error_) error_ = failed;
        return;
    }
    for (std::string_view rest = text; !rest.empty();) {
        const std::string line(takePart(rest, '\n'));
        const std::size_t path = line.find('/');
        if (line.size() > 2 && line[1] == ':' && path != std::string::npos)
            paths_.mapDrive(static_cast<unsigned char>(line[0]), line.substr(path));
    }
}

bool Machine::saveDrives() const {
    std::string text;
    for (const Volume* drive : paths_.drives())
        text += toUtf8(drive->name) + " " + (drive->directory.empty() ? "/" : drive->directory) + "\n";
    return replaceFile(file("drives"), text) == 0;
}

void Machine::noticeOnce(std::u16string_view text) {
    PlatformNotices* const people = current<PlatformNotices>();
    if (!people) return;  // the next one who finds it tells
    {
        const std::lock_guard lock(noticesMutex_);
        if (!notices_.emplace(text).second) return;
    }
    people->notice(text);
}

std::u16string runOfMachine() {
    std::string id;
    (void)readWholeFile("/proc/sys/kernel/random/boot_id", id);
    return toUtf16(id.substr(0, id.find('\n')));
}

DWORD replaceFile(const std::string& name, std::string_view content, unsigned mode) {
    const LinuxPath path(name, Folder::Links::refuse);
    if (path.error()) return path.error();
    std::string beside = std::string(path.view()) + ".XXXXXX";
    const int file = mkostemp(beside.data(), O_CLOEXEC);
    if (file < 0) return errorFromErrno(errno);
    bool good = fchmod(file, mode) == 0 && writeAll(file, content) && fsync(file) == 0;
    int reason = errno;
    if (::close(file) != 0 && good) {
        good = false;
        reason = errno;
    }
    if (good && rename(beside.c_str(), path.c_str()) != 0) {
        good = false;
        reason = errno;
    }
    if (!good) {
        unlink(beside.c_str());
        return errorFromErrno(reason);
    }
    // The new name itself must survive a power cut, too.
    const int parent = openat(path.folder(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (parent >= 0) {
        fsync(parent);
        ::close(parent);
    }
    return 0;
}

DWORD readWholeFile(const std::string& path, std::string& content) {
    content.clear();
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return errorFromErrno(errno);
    DWORD error = 0;
    char buffer[16384];
    while (true) {
        const ssize_t count = ::read(file, buffer, sizeof buffer);
        if (count > 0) content.append(buffer, static_cast<std::size_t>(count));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) error = errorFromErrno(errno);
        if (count <= 0) break;
    }
    ::close(file);
    return error;
}

}  // namespace zar
