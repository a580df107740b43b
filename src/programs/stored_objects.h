// What the server has under the names that a person typed.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "filespace/server_corr_table.h"
#include "object/file_spec.h"
#include "programs/command_line.h"
#include "programs/console.h"
#include "restore/choosing/selection.h"
#include "system/paths/known_file_spaces.h"
#include "verbs/backup_answers.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

enum class Stored { nothing, file, folder };

// By its newest version, deleted ones too, or by that of a moment: a name may have been a folder and be a
// file by now. A pattern is a file.
struct StoredQuestion {
    Repository repository = Repository::backup;
    std::u16string_view node = {};         // whose objects; empty: the session's
    const ServerCorrTable* set = nullptr;  // of a backup set that is asked in place of a server
    dsDate pitDate = {};                   // by the server's clock
    std::u16string description = {};       // of archives
    bool allVersions = false;              // all are meant: a folder when one of them is
    std::uint32_t mostGone = 0;            // see BackupQuery
};
Stored storedAs(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question = {});

// Whether there is something of a name, or of the folder that a pattern lies in.
bool isStored(SessionObject& session, KnownFileSpaces& server, std::u16string path,
              const StoredQuestion& question);

bool isPattern(const fileSpec_t& named);

// Each answer that is meant, one that fits two questions twice; or until it is enough.
Rc forEachMeant(SessionObject& session, const fileSpec_t& like, const Selection& selection,
                const StoredQuestion& question, ObjState state,
                const std::function<void(const BackupObject&)>& take,
                const std::function<bool()>& isEnough = {});

// Whether there is, or was, anything of such names.
bool fitsSomething(SessionObject& session, const fileSpec_t& pattern, const StoredQuestion& question);

// What is meant, by names: a folder is "\\d", "\\*", and below it all. Of the files in a folder the last name
// stays a pattern.
struct NamedObjects {
    std::vector<fileSpec_t> folders, files;
};
Rc findNamed(SessionObject& session, const fileSpec_t& named, const StoredQuestion& question,
             NamedObjects& found);

// In a path as pathAtNode has it, a name with "*" or "?" that `isThere` knows is no pattern.
using IsThere = std::function<bool(const std::u16string& path)>;
std::u16string withNamesThatAreThere(std::u16string path, const IsThere& isThere);
// The same for folders on disk: of a path to read only the last name may be a pattern.
std::u16string withFoldersThatAreHere(std::u16string path);

// The same for all that is here or was ever stored. What the pattern would fit as well is told.
std::u16string exactNameFirst(SessionObject& session, Console& console, KnownFileSpaces& server,
                              std::u16string path, const StoredQuestion& question);

// "C:\\srv\\books\\x" for "F:\\x": a disk that has a letter may have been backed up with the folder around
// it.
std::u16string pathWithoutLetter(const std::u16string& path);

// The path that the backups have for what was typed: as links lead now, or as it was before there were any.
std::u16string storedPath(SessionObject& session, Console& console, KnownFileSpaces& server,
                          const ServerCorrTable& fileSpaces, const std::string& typed,
                          const StoredQuestion& question);

// Whether what a name or pattern fits has older versions, and no newest one.
bool hasOnlyDeleted(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question = {});
// Whether all that a folder held was deleted here before its last backup.
bool wasEmptied(SessionObject& session, const fileSpec_t& folder, const StoredQuestion& question);
dsDate emptiedAt(SessionObject& session, const fileSpec_t& folder);  // by the server's clock; else zero

// Files below a folder that were deleted here, and are still kept; not more than `enough`.
std::size_t countDeleted(SessionObject& session, const fileSpec_t& folder, const StoredQuestion& question,
                         std::size_t enough);

// Whether anything lies directly in a folder.
bool hasStoredIn(SessionObject& session, const fileSpec_t& folder, const StoredQuestion& question);

// For who asked for a day before the first backup: when that was. Empty when it is not the reason.
std::string firstBackupText(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question);

// File spaces of another node are named after its machine: "C:\\home" is "{\\\\ITSNAME\\c$}\\home" there.
std::u16string pathAtNode(const ServerCorrTable& fileSpaces, std::u16string path, std::u16string_view node);

}  // namespace zar
