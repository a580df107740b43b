// What a backup is told to take, as it was typed or as the domain has it: what of that lies here, and what is
// gone. Paths are the engine's.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "backup/backup_spec.h"
#include "programs/stored_objects.h"
#include "system/paths/directory_listing.h"

namespace zar {

class Console;
class FileList;
class SessionObject;
struct CommandLine;

// "C:\\docs\\*" is what "C:\\docs\\" is.
bool isAllOfFolder(std::u16string_view path);

// Those of the line, else the domain's. Of a domain links and files stand without a "\\" at their end.
std::vector<std::u16string> operandsOf(const CommandLine& line);
// "DOMAIN ~/d -~/d/letters": what lies in a folder of the domain is no name of its own there.
Rc leaveOutOfDomain();
inline constexpr std::u16string_view stateInDomain = u"SYSTEMSTATE";  // no folder: the machine's state

// A file of exactly the typed name comes before others that fit it as a pattern. What fits means folders with
// all that is in them. Of "/home/*/letter*" some homes may have no letters: `without` gets these.
std::vector<std::u16string> meantBy(Console& console, const std::vector<std::u16string>& typed,
                                    std::optional<bool> wanted, const IsThere& isThere,
                                    std::set<std::u16string>& without);
// Names that are gone here while the server still has them as if they were there. They leave the operands, of
// which the walk reads what is here.
std::vector<std::u16string> takeGoneNames(SessionObject& session, const std::vector<std::u16string>& typed,
                                          std::optional<bool> subfolders,
                                          std::vector<std::u16string>& operands);
// A request for each of a thousand files would take far longer than one for all of them. Databases have logs
// beside them, and stay among the operands. Null for a few.
std::shared_ptr<FileList> takeSingleFiles(std::vector<std::u16string>& operands);

// Whether one names what lies in another, or may do so.
bool haveInCommon(const std::vector<std::u16string>& operands);
// Whether something here fits the last name of a path.
bool fitsAnything(const std::u16string& path, Subdirectories below, EntryKinds kinds = EntryKinds::all);
// In the backups.
bool wasFolder(SessionObject& session, const std::u16string& operand);
// In either state, and in archives.
bool wasEverStored(SessionObject& session, const std::u16string& path);

// What "C:\\docs\\*", or another name, means as an operand.
baSpec requestOf(fileSpec_t spec, RequestType type, bool subfolders);
// "C:\\docs\\" and "C:\\docs", when that is a directory, mean all that it holds.
Rc requestFor(std::u16string operand, std::optional<bool> subfolders, RequestType type, baSpec& request);
Rc requestForGone(const std::u16string& path, baSpec& request);
// A database that is named, or meant by a pattern, is worth little without its logs. What is gone is gone in
// the backups, too: it would destroy the database that has come since.
std::vector<baSpec> logsOf(const baSpec& database);

}  // namespace zar
