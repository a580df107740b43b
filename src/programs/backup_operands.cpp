/*
 * Turns what was typed, or else the domain, into engine paths and those into backup requests.
 * operandsOf gives the paths, meantBy resolves patterns against the disk, and requestFor makes one
 * request of one path; it refuses patterns in the folder part, so these must be resolved before.
 * takeGoneNames and takeSingleFiles take out of the caller's operands what they hand back in
 * another form, so that it isn't processed twice. Whatever asks the server loads its file spaces
 * anew for each call and takes a failure there for "nothing found".
 */
#include "programs/backup_operands.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "backup/codes.h"
#include "backup/walk/changed_objects.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/win32_rc.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "options/files/option_lines.h"
#include "options/statements/domain_names.h"
#include "options/statements/patterns.h"
#include "options/statements/statement_matching.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/sqlite_writer.h"
#include "programs/client.h"
#include "programs/file_lists.h"
#include "programs/shown_names.h"
#include "programs/stored_run.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/operands.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

// True for "C:\home\*\photos", where a "\" follows the first wildcard, but not for
// "C:\home\photo*", whose pattern is only in the last name.
bool hasFolderPattern(const std::u16string& path) {
    const std::size_t wild = path.find_first_of(u"*?");
    return wild != path.npos && path.find(u'\\', wild) != path.npos;
}

// "/home/*/photos": the folders that fit come one by one; with `below` also what is called so deeper in them.
void addFoldersThatFit(std::vector<std::u16string>& meant, const std::u16string& path, Subdirectories below) {
    const std::size_t wild = path.find_first_of(u"*?"), last = path.rfind(u'\\');
    const std::size_t end = wild == path.npos ? wild : path.find(u'\\', wild);
    std::vector<FoundEntry> found;
    if (end == path.npos) {
        // What has to exist: the path itself, or, when its last name is still a pattern, the
        // folder where that pattern is to be looked for.
        const std::u16string folder = path.substr(0, last), place = wild == path.npos ? path : folder;
        if (GetFileAttributesW(place.c_str()) != INVALID_FILE_ATTRIBUTES ||
            GetLastError() == ERROR_ACCESS_DENIED)  // which the walk tells
            meant.push_back(path);
        // Only a plain last name is searched for deeper down. A path that ends in "\" has no last
        // name to search for.
        if (wild == path.npos && below == Subdirectories::yes && last + 1 < path.size())
            (void)psFileEnumEntries(found, folder, path.substr(last + 1), below, EntryKinds::all);
        // The path itself has been added above, and would stand here twice.
        for (const FoundEntry& entry : found)
            if (entry.path != path) meant.push_back(entry.path);
        return;
    }
    const std::size_t begin = path.rfind(u'\\', wild);
    (void)psFileEnumEntries(found, path.substr(0, begin), path.substr(begin + 1, end - begin - 1),
                            Subdirectories::no, EntryKinds::directories);
    // The order of the operands then does not depend on how the file system lists its entries.
    std::ranges::sort(found, {}, &FoundEntry::path);
    // Links to directories are not followed, or the same files could be taken a second time under
    // another path.
    for (const FoundEntry& entry : found)
        if (!(GetFileAttributesW(entry.path.c_str()) & FILE_ATTRIBUTE_REPARSE_POINT))
            addFoldersThatFit(meant, withFoldersThatAreHere(entry.path + path.substr(end)), below);
}

// For "/home/*/letter*" a path for each home that has some; `without` gets the others.
std::vector<std::u16string> byFolders(const std::vector<std::u16string>& typed, Subdirectories below,
                                      const IsThere& isThere, std::set<std::u16string>& without) {
    std::vector<std::u16string> all;
    for (const std::u16string& each : typed) {
        // A path without any "\" gives npos, which min turns into the full length: all of it is
        // then the folder part, and the rest is empty.
        const std::size_t name = std::min(each.rfind(u'\\'), each.size());
        const std::u16string path = withNamesThatAreThere(each.substr(0, name), isThere) + each.substr(name);
        // From here on in `all` stand the paths that come from this one operand.
        const std::size_t before = all.size();
        if (hasFolderPattern(path)) addFoldersThatFit(all, path, below);
        std::set<std::u16string> others;
        std::copy_if(all.begin() + static_cast<std::ptrdiff_t>(before), all.end(),
                     std::inserter(others, others.end()),
                     [&](const std::u16string& one) { return !fitsAnything(one, below); });
        // With letters only at anna's, ben's path goes to `without`, but both stay in `all`. When
        // none of the homes has any, `without` gets nothing: without subfolders the paths are
        // dropped and the operand itself takes their place below, and with subfolders they stay as
        // they are.
        if (others.size() < all.size() - before)
            without.merge(others);
        else if (below == Subdirectories::no)
            all.resize(before);  // nothing here fits, which is told as typed
        if (all.size() == before) all.push_back(path);
    }
    return all;
}

// Names that are gone here while the server still has them as if they were there.
std::vector<std::u16string> goneNames(SessionObject& session, const std::u16string& operand) {
    const SessionLock lock(session);
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    fileSpec_t spec;
    std::vector<std::u16string> gone;
    if (server.load().failed() || parseRestOperand(withoutEnd(operand), server, spec).failed()) return gone;
    const Selection selection({.named = spec, .contents = Selection::Contents::none});
    (void)forEachMeant(session, spec, selection, {}, ObjState::active, [&](const BackupObject& object) {
        std::u16string path = windowsPathOf(shownPath({spec.fs.str(), object.hl, object.ll}));
        if (GetFileAttributesW(path.c_str()) != INVALID_FILE_ATTRIBUTES) return;
        const DWORD why = GetLastError();
        // Another error, such as denied access, does not show that the name is gone.
        if (why == ERROR_FILE_NOT_FOUND || why == ERROR_PATH_NOT_FOUND) gone.push_back(std::move(path));
    });
    return gone;
}

// EXCLUDE.FS may say "C:" or "\\pc1\c$" for the same file space.
bool isExcludedFromDomain(const clientOptions& options, const std::u16string& operand) {
    fileSpec_t spec;
    // Without rules, or with a name that can't be parsed, the operand stays in the backup.
    if (!options.inclExcl || parseBackOperand(operand, spec).failed()) return false;
    return mxIsFsExcluded(*options.inclExcl, fmGetRealVolume(spec)) ||
           mxIsFsExcluded(*options.inclExcl, fmGetRealFsName(spec));
}

// Of a part of the domain as if it was typed, "C:\srv" in place of "\\pc1\c$\srv": what a backup is told of
// folders has it so. It may go by the name of another node that this one acts for.
std::u16string placeOf(const std::u16string& name) {
    LocalName local;
    return psGetNonUncName(name, local).ok() && local.sameComputer ? local.path : name;
}

}  // namespace

bool isAllOfFolder(std::u16string_view path) {
    return path.ends_with(u"\\*");
}

std::vector<std::u16string> operandsOf(const CommandLine& line) {
    std::vector<std::u16string> operands;
    const bool deletes = line.options.has(u"DELETEFILES");
    for (const std::string& typed : line.operands)
        operands.push_back(deletes ? changedPath(typed) : enginePath(typed));
    if (!operands.empty()) return operands;
    const Options options = optGetCurrentOptions();
    for (std::u16string name : optBackupDomain(*options)) {
        if (name == stateInDomain) continue;
        name = placeOf(name);
        // "C:\srv\" becomes "C:\srv", so that each name is asked for in the same form; "C:\"
        // becomes "C:" and gets its "\" back below.
        name.resize(name.find_last_not_of(u'\\') + 1);
        const DWORD attributes = GetFileAttributesW(name.c_str());
        // A name that isn't there counts as a folder. A link to a directory has both attributes
        // and so fails the comparison: it stays without "\", as a name of its own and not as what
        // it leads to.
        const bool isFolder = attributes == INVALID_FILE_ATTRIBUTES ||
                              (attributes & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT)) ==
                                  FILE_ATTRIBUTE_DIRECTORY;
        if (isFolder) name += u'\\';
        if (!isExcludedFromDomain(*options, name)) operands.push_back(std::move(name));
    }
    return operands;
}

Rc leaveOutOfDomain() {
    return optCurrentSet()->change([](clientOptions& options) {
        const NameList domain = optBackupDomain(options);
        OptionInput input(options);
        for (std::u16string name : options.domain.excluded) {
            name.resize(name.find_last_not_of(u'\\') + 1);
            // Of the folder "C:\home\anna" the name "C:\home\anna\letters" is a part, as a "\"
            // follows the common beginning; "C:\home\annabel" is not. A folder that ends in "\"
            // itself, such as "C:\", needs no such test.
            const bool isInside = std::ranges::any_of(domain, [&](const std::u16string& folder) {
                return name.size() > folder.size() && name.starts_with(folder) &&
                       (folder.ends_with(u'\\') || name[folder.size()] == u'\\');
            });
            if (!isInside) continue;
            // Not before the comparison: the domain's folders are compared in the form that the
            // options give them, and "C:\srv\x" would not be found in "\\pc1\c$\srv".
            name = placeOf(name);
            const DWORD attributes = GetFileAttributesW(name.c_str());
            const bool isFile =
                attributes != INVALID_FILE_ATTRIBUTES && !(attributes & FILE_ATTRIBUTE_DIRECTORY);
            // A name that isn't there is excluded as a folder.
            const std::u16string_view statement = isFile ? u"EXCLUDE" : u"EXCLUDE.DIR";
            if (const Rc rc = optSetOptionById(
                    input,
                    std::u16string(statement)
                        .append(u" \"")
                        .append(mxQuotePath(windowsPathOf(typedPathOf(name))))  // no volume's name
                        .append(u"\""),
                    optionSource::application);
                rc.failed())
                return rc;
        }
        return Rc();
    });
}

// For each path the result has the exact file of that name, or the pattern followed by the folders
// that fit it, each with "\" at its end so that its contents are meant.
std::vector<std::u16string> meantBy(Console& console, const std::vector<std::u16string>& typed,
                                    std::optional<bool> wanted, const IsThere& isThere,
                                    std::set<std::u16string>& without) {
    // `wanted` has three states. Not set, a pattern looks at its own level only, yet the folders
    // that fit there are added; yes looks for them at any depth; no leaves the pattern alone.
    const Subdirectories below = wanted.value_or(false) ? Subdirectories::yes : Subdirectories::no;
    std::vector<std::u16string> meant;
    for (const std::u16string& path : byFolders(typed, below, isThere, without)) {
        const std::u16string exact = withoutPatterns(path);
        const std::size_t last = path.rfind(u'\\');
        const std::u16string_view folder = std::u16string_view(path).substr(0, last);
        std::vector<FoundEntry> found;
        // Nothing to decide here: no pattern, no folder part, or a pattern among the folders,
        // which byFolders has handed back because nothing fitted it.
        if (exact == path || last == path.npos || folder.find_first_of(u"*?") != folder.npos) {
            meant.push_back(path);
            continue;
        }
        const bool isHere = GetFileAttributesW(exact.c_str()) != INVALID_FILE_ATTRIBUTES;
        // `isThere` may know a name that is no longer on the disk. It is then meant exactly, too,
        // but without a word about others.
        if (isHere || isThere(exact)) {
            (void)psFileEnumEntries(found, folder, path.substr(last + 1), Subdirectories::no,
                                    EntryKinds::all);
            // The exact name is among those found: 2 found means one other, 4 found means "3
            // others".
            if (isHere && found.size() > 1)
                console.say(formatNarrow(
                    "There is %s itself, and it alone is meant. As a pattern it would fit %s, too.",
                    typedPathOf(exact),
                    found.size() == 2 ? std::string("another one")
                                      : formatNarrow("%s others", utFormatUInt64(found.size() - 1))));
            meant.push_back(exact);
            continue;
        }
        meant.push_back(path);
        if (isAllOfFolder(path) || !wanted.value_or(true)) continue;
        (void)psFileEnumEntries(found, folder, path.substr(last + 1), below, EntryKinds::directories);
        std::ranges::sort(found, {}, &FoundEntry::path);
        std::u16string outer;
        for (const FoundEntry& entry : found) {
            const bool isLink = GetFileAttributesW(entry.path.c_str()) & FILE_ATTRIBUTE_REPARSE_POINT;
            if (isLink || (!outer.empty() && entry.path.starts_with(outer))) continue;
            // The "\" at the end keeps "C:\docs2" from passing for a part of "C:\docs".
            meant.push_back(outer = entry.path + u'\\');
        }
    }
    return meant;
}

std::vector<std::u16string> takeGoneNames(SessionObject& session, const std::vector<std::u16string>& typed,
                                          std::optional<bool> subfolders,
                                          std::vector<std::u16string>& operands) {
    std::vector<std::u16string> all;
    // A pattern with subfolders counts as being here without a look at the disk; without them
    // something has to fit it.
    const auto isHere = [&](const std::u16string& path) {
        return path.find_first_of(u"*?") != path.npos
                   ? subfolders.value_or(false) || fitsAnything(path, Subdirectories::no)
                   : GetFileAttributesW(path.c_str()) != INVALID_FILE_ATTRIBUTES;
    };
    for (const std::u16string& each : typed) {
        const std::u16string path = withFoldersThatAreHere(each);
        // A pattern among the folders is always taken to the server: "C:\home\*\letters" may fit
        // at anna's while ben's letters are gone, which the disk alone does not show.
        if (isHere(path) && !hasFolderPattern(path)) continue;
        const std::vector<std::u16string> gone = goneNames(session, path);
        // Only when the server has named something gone does the operand leave. Otherwise it
        // stays, to be treated as any other operand.
        if (!gone.empty()) std::erase(operands, path);
        all.insert(all.end(), gone.begin(), gone.end());
    }
    return all;
}

std::shared_ptr<FileList> takeSingleFiles(std::vector<std::u16string>& operands) {
    constexpr std::size_t many = 20;
    constexpr DWORD others = FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_DEVICE;
    // All operands count, not only files: with 17 folders and 3 files the three still become a
    // list.
    if (operands.size() < many) return nullptr;
    const auto isOther = [&](const std::u16string& operand) {
        // A pattern gets the attributes of a missing file, and so stays among the operands.
        const DWORD attributes = operand.find_first_of(u"*?") == operand.npos
                                     ? GetFileAttributesW(operand.c_str())
                                     : INVALID_FILE_ATTRIBUTES;
        const LinuxPath path(operand);
        return attributes == INVALID_FILE_ATTRIBUTES || attributes & others || path.error() ||
               mayBeSqlite(SqliteFile::database, path.c_str());
    };
    // Both halves keep their order: what stays is in front, the single files are behind and are
    // copied before they are cut off.
    const auto files = std::stable_partition(operands.begin(), operands.end(), isOther);
    if (files == operands.end()) return nullptr;
    std::vector<std::u16string> paths(files, operands.end());
    operands.erase(files, operands.end());
    return std::make_shared<FileList>(std::move(paths));
}

// Each operand is reduced to a folder, a pattern to the one above its first wildcard: "C:\a\x*"
// and "C:\a\y*" both give "C:\a\" and count as having something in common, even if no file fits
// both.
bool haveInCommon(const std::vector<std::u16string>& operands) {
    std::vector<std::u16string> places;
    for (const std::u16string& operand : operands) {
        const std::size_t wild = operand.find_first_of(u"*?");
        places.push_back(
            withoutEnd(wild == operand.npos ? operand : operand.substr(0, operand.rfind(u'\\', wild))) +
            u'\\');
    }
    // Sorted, whatever begins with a place follows directly after it, so comparing neighbours is
    // enough. This needs the "\" at each end, without which "C:\doc" would also be the beginning
    // of "C:\docs".
    std::ranges::sort(places);
    return std::ranges::adjacent_find(places, [](const auto& outer, const auto& inner) {
               return inner.starts_with(outer);
           }) != places.end();
}

bool fitsAnything(const std::u16string& path, Subdirectories below, EntryKinds kinds) {
    const std::size_t last = path.rfind(u'\\');
    // With no pattern to test the answer is yes, even for a name that does not exist. Who needs to
    // know that has to ask for the file itself.
    if (last == path.npos || isAllOfFolder(path) || path.find_first_of(u"*?", last) == path.npos) return true;
    std::vector<FoundEntry> found;
    const Rc read = psFileEnumEntries(found, path.substr(0, last), path.substr(last + 1), below, kinds);
    return read == rc::notOpened || !found.empty();  // the walk tells which folder can't be read
}

bool wasFolder(SessionObject& session, const std::u16string& operand) {
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    fileSpec_t spec;
    // The file spaces have to be loaded before the operand can be parsed against them. A failure
    // of either gives false, the same as for something that was no folder.
    return server.load().ok() && parseRestOperand(operand, server, spec).ok() &&
           storedAs(session, spec, {}) == Stored::folder;
}

bool wasEverStored(SessionObject& session, const std::u16string& path) {
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    fileSpec_t spec;
    // Archives are asked only when the backups have nothing. False may also mean that the server
    // could not be asked.
    return server.load().ok() && parseRestOperand(path, server, spec).ok() &&
           (storedAs(session, spec, {}) != Stored::nothing ||
            storedAs(session, spec, {.repository = Repository::archive}) != Stored::nothing);
}

// With ll "\*" and hl "\docs" the request has allNames and subPath, but no procRoot. With ll "\*"
// and an empty hl it has procRoot, and with subfolders in one of the two incremental types it is
// for the full file system.
baSpec requestOf(fileSpec_t spec, RequestType type, bool subfolders) {
    baSpec request = baInitSpec(std::move(spec), type);
    // `spec` has been moved away, so the names are read from where they are now.
    const fileSpec_t& names = request.fileSpec;
    request.allNames = names.ll == u"\\*";
    request.subPath = !names.hl.empty() && names.hl != u"\\";
    request.subdirs = subfolders;
    request.procRoot = !request.subPath && request.allNames;
    request.fullFs = request.procRoot && request.subdirs &&
                     isOneOf(type, RequestType::incremental, RequestType::incrByDate);
    return request;
}

Rc requestFor(std::u16string operand, std::optional<bool> subfolders, RequestType type, baSpec& request) {
    if (hasFolderPattern(operand)) return rc::nothingMatches;  // else its folders stand here
    const bool hasPattern = operand.find_first_of(u"*?") != operand.npos;
    bool folder = operand.ends_with(u'\\') || isAllOfFolder(operand);
    // A plain name must exist, else its error goes back to the caller. A pattern is not checked
    // here and may fit nothing.
    if (!hasPattern) {
        const DWORD attributes = GetFileAttributesW(operand.c_str());
        if (attributes == INVALID_FILE_ATTRIBUTES)
            return GetLastError() == ERROR_NOT_READY ? rc::notMounted : TransWin32Err(GetLastError());
        // "C:\docs" without its "\" would be parsed as a single name in "C:\" and not as all that
        // the folder holds.
        if ((attributes & FILE_ATTRIBUTE_DIRECTORY) && !folder) {
            operand += u'\\';
            folder = true;
        }
    }
    fileSpec_t spec;
    if (Rc rc = parseBackOperand(operand, spec); rc.failed()) return rc;
    // An archive may take the place of files: of a name that of this one alone, whatever SUBDIR says.
    const bool isAlone = type == RequestType::archive && !hasPattern && !folder;
    // Where SUBDIR isn't given, the kind of operand decides: "C:\docs\" goes into subfolders,
    // "C:\docs\a.txt" and "C:\docs\*.txt" don't.
    request = requestOf(std::move(spec), type, !isAlone && subfolders.value_or(folder));
    return {};
}

Rc requestForGone(const std::u16string& path, baSpec& request) {
    fileSpec_t spec;
    if (const Rc rc = parseBackOperand(path, spec, OperandParsing::lite); rc.failed()) return rc;
    // Copied before `spec` is moved into the request on the next line. The request names only this
    // object as changed.
    const ChangedObject object{spec.hl.str(), spec.ll.str(), true};
    request = requestOf(std::move(spec), RequestType::incremental, false);
    request.extras.get<ChangesAlone>().objects.push_back(object);
    return {};
}

std::vector<baSpec> logsOf(const baSpec& database) {
    std::vector<baSpec> logs;
    // Where all names are meant, the logs are among them.
    if (database.allNames) return logs;
    const bool isPattern = database.fileSpec.ll.view().find_first_of(u"*?") != std::u16string_view::npos;
    const LinuxPath path(fmGetFullName(database.fileSpec));
    // A pattern is not checked, as it may fit databases; a single name must look like one.
    if (!isPattern && (path.error() || !mayBeSqlite(SqliteFile::database, path.c_str()))) return logs;
    for (const char16_t* const end : {u"-wal", u"-journal"}) {
        baSpec log = database;
        // "\notes.db" gives "\notes.db-wal" and "\notes.db-journal", and the pattern "\*.db" gives
        // "\*.db-wal" in the same way.
        log.fileSpec.ll = log.fileSpec.ll.str() + end;
        // A database often has neither of the two logs, which must not count as a failure.
        log.mayBeMissing = true;
        log.solveSparse = false;
        if (log.opType == RequestType::selective) log.opType = RequestType::incremental;
        logs.push_back(std::move(log));
    }
    return logs;
}

}  // namespace zar
