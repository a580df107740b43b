// What the backup of a virtual machine says of the databases in it: the files of each, and where in the
// machine's disks they lie. It stands beside the backup as a document.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"

namespace zar {

struct VmDatabaseFile {
    std::string path;       // in the machine: "D:\data\orders.mdf"
    std::string disk;       // its number
    std::string partition;  // in the disk
    std::string volume;     // where the machine has mounted it; "Unknown" where it does not say
};

struct VmDatabase {
    std::string name;
    std::vector<VmDatabaseFile> files;
};

struct VmServerInstance {
    std::string name;
    std::vector<VmDatabase> databases;
};

struct VmApplicationInfo {
    std::string machine;
    std::vector<VmServerInstance> servers;
};

// rc::notFound, or 109 when the file is no such document.
Rc vmAppParseVMInfo(std::u16string_view path, VmApplicationInfo& info);

std::vector<VmDatabaseFile> vmAppGetDatabaseFiles(const VmApplicationInfo& info, std::string_view server,
                                                  std::string_view database);

}  // namespace zar
