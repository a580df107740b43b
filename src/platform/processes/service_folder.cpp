#include "platform/processes/service_folder.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/shared_file.h"

namespace zar {
namespace {

// Only this user can write there; empty otherwise.
std::string ownFolder(const std::string& folder) {
    mkdir(folder.c_str(), 0700);
    struct stat facts;
    const bool isPrivate = lstat(folder.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) &&
                           facts.st_uid == geteuid() && (facts.st_mode & 022) == 0;
    return isPrivate ? folder : std::string();
}

}  // namespace

std::string serviceFolder() {
    passwd user, *found = nullptr;
    char room[4096];
    if (getpwuid_r(geteuid(), &user, room, sizeof room, &found) != 0 || !found) return {};
    return ownFolder(std::string("/run/zarjournal-") + user.pw_name);
}

std::string memoryFolder() {
    return ownFolder("/dev/shm/zar-" + std::to_string(geteuid()));
}

std::string serviceFile(std::u16string_view name) {
    const std::string folder = serviceFolder();
    return folder.empty() ? folder : sharedFilePathIn(folder, name);
}

}  // namespace zar
