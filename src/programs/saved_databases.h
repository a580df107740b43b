// Databases that writers saved are no part of the folders that they lie in: who restores those hears of them.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "programs/console.h"

namespace zar {

class SessionObject;
struct CommandLine;
struct ServerCorrEntry;
struct VssStoredBackup;

// "PostgreSQL 15/srv/data", as people know a component; "Drive /srv" for all that is on one.
std::string titleOf(std::u16string_view writer, std::u16string_view component);
std::string titleOf(const VssStoredBackup& backup);
// "/", "virtual machine web", or what component it is of. `machine` ("PC1:") stands before folders.
std::string shownFileSpace(const ServerCorrEntry& fileSpace, const std::string& machine = {});
// Of a machine that was backed up with others as one: the file space of what they are together. Else empty.
std::u16string groupOfMachine(std::u16string_view fileSpace);

// All that there are, behind this line. Whether there are any.
bool tellSavedDatabases(const std::shared_ptr<SessionObject>& session, Console& console,
                        std::string_view title = "Databases, which 'zarc restore writer' brings back:");

// Those that lie in restored folders ("C:\srv\") and did not come back with them. When nothing came, also
// those that the names lie in. Each with what brings it from where `line` has looked. Whether there are any.
enum class Came { rest, nothing };
bool tellSavedDatabasesIn(const std::vector<std::u16string>& folders, Came came,
                          const std::shared_ptr<SessionObject>& session, Console& console,
                          const CommandLine& line, const dsDate& pitDate = {});

}  // namespace zar
