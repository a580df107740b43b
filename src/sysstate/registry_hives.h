// The hives of the machine's registry as files: saved before a backup, and the registry's again with the
// next start of the engine after a restore.
//
//     rc = regBackupWin2kReg(folder);              FOLDER\REGISTRY\MACHINE\SYSTEM\config\system …
//     rc = regActivateWin2kReg(folder, saved);     the hives that are replaced then lie below SAVED
//
// What the running machine must keep goes into a restored SYSTEM hive first: see
// platform/registry/registry_merge.h.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/registry/registry.h"

namespace zar {

struct RegistryHive {
    HKEY root = nullptr;
    std::u16string key;  // "SYSTEM"
};

// By the path below the folder: "\REGISTRY\MACHINE\SYSTEM\config\system". Else rc::invalidParameter.
Rc regKeyFromStagingPath(std::u16string_view path, RegistryHive& hive);

// All loaded hives; rc::hivesNotSaved at the first failure. Only the owner of the files can read them.
Rc regBackupWin2kReg(std::u16string_view directory);

// rc::hivesNotActivated when a key was not replaced; the others are all the same. One that this machine does
// not have is left out.
Rc regActivateWin2kReg(std::u16string_view directory, std::u16string_view saveDirectory);

// One file that is called after its key: "SYSTEM.hiv". The replaced hive becomes `saveFile`; empty: its
// name with ".sav". -1 for a file that is no hive.
Rc RegActivateRegistryFile(std::u16string_view file, std::u16string saveFile = {});

// Single ones of what was backed up: "SYSTEM", "DEFAULT" for that of the users. Else rc::notFound.
Rc activateHives(std::u16string_view directory, std::u16string_view saveDirectory,
                 const std::vector<std::u16string>& keys);

}  // namespace zar
