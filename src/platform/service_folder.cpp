/*
 * Makes or finds the folder of the effective user below /run, and hands out its path only after
 * checking what really stands there.
 */
#include "platform/service_folder.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/shared_file.h"

namespace zar {

std::string serviceFolder() {
    passwd user, *found = nullptr;
    char room[4096];
    if (getpwuid_r(geteuid(), &user, room, sizeof room, &found) != 0 || !found) return {};
    const std::string folder = std::string("/run/zarjournal-") + user.pw_name;
    // The result is not looked at, since the folder may exist already. The checks below decide,
    // and lstat makes a link fail them.
    mkdir(folder.c_str(), 0700);
    struct stat facts;
    const bool isPrivate = lstat(folder.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) &&
                           facts.st_uid == geteuid() && (facts.st_mode & 022) == 0;
    return isPrivate ? folder : std::string();
}

std::string serviceFile(std::u16string_view name) {
    const std::string folder = serviceFolder();
    return folder.empty() ? folder : sharedFilePathIn(folder, name);
}

}  // namespace zar
