// Where the engine is installed, and what it does there. Directories end in a backslash
// unless a line says otherwise; nothing means that it is not installed.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

std::optional<std::u16string> psGetZarDir();  // ZAR_DIR, else where the installation put it
std::optional<std::u16string> psGetKRVDir();  // of the product family; without the backslash

enum class InstalledPart { databaseDriver = 0, backupClient = 1 };
std::optional<std::u16string> psGetRegInstallPath(InstalledPart part);
std::optional<std::u16string> psGetApi64Path();

// Of the running program, without the backslash.
std::u16string psGetProgramDir();

// With the folders "vmkrvvss" and "vmscan": programs for virtual machines with Windows.
std::u16string psGetGuestProgramDir();

// Below the directory for temporary files; not made yet.
std::u16string psGetDefaultStagingDir();

// The share where recovery data of this machine lies: "\\pc1\VUDIR".
std::u16string psGetDrPath();

// What a former run left when it crashed.
std::vector<std::u16string> psCollectCrashDumps(std::u16string_view home);

// Adds a directory to a list such as PATH, for this process and those that it starts.
// -1 when the list would become too long.
Rc psUpdateEnv(std::u16string_view variable, std::u16string_view directory);

}  // namespace zar
