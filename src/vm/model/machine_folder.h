// The folder that a machine has on this computer. People choose the names of machines, and some are ".." or
// have a "/": nothing of that may become a path.
//
//     MachineFolder folder(base, u"web", uuid);                // "base\web-4dea22b3-…"
//     Rc rc = folder.make(u"CDF_Local\\Hard Disk 1");
//     rc = folder.remove(u"CDF_Local");                        // never anything outside
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

// One component of a path. Different names give different ones, unless they are longer than any file's.
std::u16string machineFileName(std::u16string_view name);

class MachineFolder {
public:
    MachineFolder(std::u16string_view base, std::u16string_view name, std::u16string_view uuid);

    const std::u16string& path() const { return path_; }
    // What lies below it; empty when the path would lead out.
    std::u16string below(std::u16string_view path) const;

    // With the folders above it. rc::accessDenied when the path would lead out.
    Rc make(std::u16string_view path = {}) const;
    // With all that is in it.
    Rc remove(std::u16string_view path = {}) const;

private:
    std::u16string path_;
};

}  // namespace zar
