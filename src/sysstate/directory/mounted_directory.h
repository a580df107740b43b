// A backed-up database of a directory, which that directory's own program serves for as long as this lives:
//
//     ntdsmount.exe -dbpath DATABASE -ldapPort PORT
//
// It stands in the installation's folder, and ends with its standard input. Objects are then read from the
// copy as from any directory.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/types.h"
#include "sysstate/directory/adaptor.h"

namespace zar {

class MountedDirectory {
public:
    MountedDirectory() = default;
    ~MountedDirectory();
    MountedDirectory(const MountedDirectory&) = delete;
    MountedDirectory& operator=(const MountedDirectory&) = delete;

    // rc::directoryNotMounted when the program fails, rc::directoryUnreachable after ten minutes.
    Rc mount(std::u16string_view database);
    ADAdaptor& directory() { return directory_; }

private:
    Rc serve(std::u16string_view database, std::uint16_t port);
    void end();

    ADAdaptor directory_;
    HANDLE program_ = nullptr, input_ = nullptr;
};

}  // namespace zar
