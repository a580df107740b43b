// A folder in /tmp that stays for the next run. Anybody can make one that is called so, and have root write
// where its links lead.
#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

namespace zar {

inline std::string ownFolder(const std::string& name) {
    const std::string folder = "/tmp/" + name;
    struct stat facts {};
    (void)mkdir(folder.c_str(), 0755);
    if (lstat(folder.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) && facts.st_uid == geteuid())
        return folder;
    std::fprintf(stderr, "%s was made by somebody else: remove it.\n", folder.c_str());
    std::exit(1);
}

}  // namespace zar
