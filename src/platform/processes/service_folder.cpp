/*
 * Finds or creates folders that other users can't write to; an empty string means that there is
 * none. Each candidate goes through ownFolder, which tries to create it and then checks what is
 * really there.
 */
#include "platform/processes/service_folder.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "platform/files/shared_file.h"

namespace zar {
namespace {

// Only this user can write there; empty otherwise.
std::string ownFolder(const std::string& folder, mode_t mode = 0700) {
    mkdir(folder.c_str(), mode);
    struct stat facts;
    // The folder may have existed before mkdir. lstat doesn't follow links, so a link in its place
    // is refused. Mode 0755 passes; 0775 fails, as its group may write.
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

std::string ownFolderAmongOthers(const std::string& folder) {
    const std::string own = ownFolder(folder);
    // Root goes on and swaps a folder of its own into the occupied place.
    if (!own.empty() || geteuid() != 0) return own;
    std::string beside = folder + ".XXXXXX";
    if (!mkdtemp(beside.data())) return {};
    // At once, so that nobody is faster.
    static_cast<void>(renameat2(AT_FDCWD, beside.c_str(), AT_FDCWD, folder.c_str(), RENAME_EXCHANGE));
    // After the exchange this is what stood there before. A folder with something in it stays; the
    // check below decides in any case.
    std::remove(beside.c_str());
    return ownFolder(folder);
}

std::string memoryFolder() {
    const std::string user = std::to_string(geteuid());
    const std::string folder = ownFolderAmongOthers("/dev/shm/zar-" + user);
    return folder.empty() ? ownFolder("/run/user/" + user + "/zar") : folder;
}

std::string targetsFolder() {
    // Others may pass through the folder but not list it.
    if (geteuid() == 0) return ownFolder(targetsOfRoot, 0711);
    const char* const own = std::getenv("XDG_RUNTIME_DIR");
    const std::string folder = own && *own == '/' ? ownFolder(std::string(own) + "/zarmount") : std::string();
    if (!folder.empty()) return folder;
    const std::string memory = memoryFolder();
    return memory.empty() ? memory : ownFolder(memory + "/mount");
}

std::string serviceFile(std::u16string_view name) {
    const std::string folder = serviceFolder();
    return folder.empty() ? folder : sharedFilePathIn(folder, name);
}

}  // namespace zar
