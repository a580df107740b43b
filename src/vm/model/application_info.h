// What the backup of a virtual machine says of the databases in it: the state of each, its files, and where
// in the machine's disks they lie. The guest writes it, and it stands beside the backup as a document.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"

namespace zar {

struct VmDatabaseFile {
    std::string path = {};         // in the machine: "D:\data\orders.mdf"
    std::string disk = {};         // its number
    std::string partition = {};    // in the disk
    std::string volume = {};       // where the machine has mounted it; "Unknown" where it does not say
    std::string logicalPath = {};  // as the database knows it
    std::string fileName = {};
    std::string size = "0";
    std::string diskType = {};       // "Basic", "Dynamic", "Unknown"
    std::string partStyle = {};      // "MBR", "GPT"
    std::string excludedDisk = "0";  // a number; not 0: the backup leaves the disk out
};

struct VmDatabase {
    std::string name = {}, size = {}, group = {};
    std::string state = "0";  // 1 dismounted, 2 unhealthy, 3 unknown
    std::vector<VmDatabaseFile> files = {};
};

struct VmServerInstance {
    std::string name = {};
    std::vector<VmDatabase> databases = {};
};

struct VmApplicationInfo {
    std::string machine = {};
    std::vector<VmServerInstance> servers = {};
};

inline constexpr std::u16string_view appProtectionFile = u"APPPROTECTIONDBINFO.XML",
                                     appProtectionFileBefore = u"SQLDBINFO.XML";  // of former releases

// rc::notFound, or rc::invalidParameter when the file is no such document, or larger than any of them.
Rc vmAppParseVMInfo(std::u16string_view path, VmApplicationInfo& info);
Rc vmAppReadVMInfo(std::string_view document, VmApplicationInfo& info);

// Those that can come back by themselves.
std::vector<const VmDatabase*> vmAppGetProtectableDatabases(const VmServerInstance& server);
// And a sentence for each of the others, which says why not.
std::vector<std::string> vmAppBuildDatabaseStatusText(const VmServerInstance& server);

// Names go by whatever case.
std::vector<VmDatabaseFile> vmAppGetDatabaseFiles(const VmApplicationInfo& info, std::string_view server,
                                                  std::string_view database);

}  // namespace zar
