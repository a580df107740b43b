#include "platform/files/home.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "platform/files/descriptor.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

constexpr std::uintmax_t largestCopy = 16 << 20;  // a trace, say, is nothing to read on

bool isSet(const char* value) {
    return value && *value;
}

class User {
public:
    explicit User(uid_t id) { (void)getpwuid_r(id, &record_, text_, sizeof text_, &found_); }
    const char* name() const { return found_ ? found_->pw_name : nullptr; }
    const char* home() const { return found_ ? found_->pw_dir : nullptr; }

private:
    passwd record_{};
    char text_[4096];
    passwd* found_ = nullptr;
};

// The path, or as much of it as there is.
fs::path whatIsThere(const std::string& name) {
    std::error_code failed;
    fs::path path = fs::absolute(name, failed);
    while (path.has_relative_path() && !fs::exists(fs::symlink_status(path, failed)))
        path = path.parent_path();
    return path;
}

}  // namespace

std::string homeOfUser() {
    if (const char* home = std::getenv("HOME"); isSet(home)) return home;
    const User user(geteuid());
    return isSet(user.home()) ? user.home() : "";
}

std::string homeDirectory() {
    if (const char* home = std::getenv("ZAR_HOME"); isSet(home)) return home;
    const std::string user = homeOfUser();
    return user.empty() ? "/var/lib/zar" : user + "/.zar";
}

bool canKeepFiles(const std::string& directory) {
    return access(whatIsThere(directory).c_str(), W_OK | X_OK) == 0;
}

bool diskAnswers(const std::string& file) {
    const Descriptor opened(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    if (!opened.open()) return errno == EACCES || errno == EMFILE || errno == ENFILE;
    (void)posix_fadvise(opened.number(), 0, 0, POSIX_FADV_DONTNEED);
    char first = 0;
    return pread(opened.number(), &first, 1, 0) >= 0 && (fsync(opened.number()) == 0 || errno == EINVAL);
}

std::string ownerOf(const std::string& path) {
    struct stat found {};
    if (lstat(whatIsThere(path).c_str(), &found) != 0) return {};
    const User user(found.st_uid);
    return isSet(user.name()) ? user.name() : "user " + std::to_string(found.st_uid);
}

bool isOwn(const std::string& path) {
    struct stat found {};
    return lstat(path.c_str(), &found) == 0 && found.st_uid == geteuid();
}

void leaveToOwner(const std::string& directory) {
    struct stat home {};
    if (geteuid() != 0 || stat(directory.c_str(), &home) != 0 || home.st_uid == 0) return;
    std::error_code failed;
    const auto options = fs::directory_options::skip_permission_denied;
    for (fs::recursive_directory_iterator entry(directory, options, failed), end; !failed && entry != end;
         entry.increment(failed)) {
        struct stat found {};
        const char* const path = entry->path().c_str();
        if (lstat(path, &found) == 0 && found.st_uid == 0) (void)!lchown(path, home.st_uid, home.st_gid);
    }
}

BorrowedHome::BorrowedHome(const std::string& original) {
    std::error_code failed;
    std::string room = (fs::temp_directory_path(failed) / "zar-home.XXXXXX").string();
    if (failed || !mkdtemp(room.data())) return;
    directory_ = room;
    const auto copy = [&](const fs::path& from, const fs::path& to) {
        std::error_code missing;
        for (fs::directory_iterator entry(from, missing), end; !missing && entry != end;
             entry.increment(missing)) {
            std::error_code unreadable;
            if (entry->is_regular_file(unreadable) && entry->file_size(unreadable) <= largestCopy)
                fs::copy_file(entry->path(), to / entry->path().filename(), unreadable);
        }
    };
    fs::create_directory(fs::path(room) / "machine", failed);
    copy(original, room);
    copy(fs::path(original) / "machine", fs::path(room) / "machine");
}

BorrowedHome::~BorrowedHome() {
    std::error_code failed;
    if (!directory_.empty()) fs::remove_all(directory_, failed);
}

}  // namespace zar
