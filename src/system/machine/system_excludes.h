// The exclude statements that the engine adds on its own: for what the system names as
// not to be backed up, and for the engine's own work files.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// Appends statements such as `EXCLUDE.DIR "C:\dir"`; what was appended before a failure
// stays.
Rc psGetSystemExcludeList(std::vector<std::u16string>& statements);

// `EXCLUDE "C:\dir\...\*"` for the system's "C:\dir\* /s".
Rc psFilesNotToBackupToExclude(std::u16string_view entry, std::u16string& statement);

// What the writers of shadow copies exclude, and the files of the system's event logs
// (src/vss/, src/sysstate/). Without it there is nothing of either.
class SystemExclusions {
public:
    virtual ~SystemExclusions() = default;
    struct Exclusion {
        std::u16string name;     // a directory, or a directory with a file pattern
        bool directory = false;  // with all that is in it
    };
    virtual std::vector<Exclusion> writerExclusions() = 0;
    virtual Rc eventLogFiles(std::vector<std::u16string>& files) = 0;
};

}  // namespace zar
