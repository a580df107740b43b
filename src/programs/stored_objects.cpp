/*
 * Finds out what the server holds under a typed name and what that name means: a file, a folder,
 * or a pattern. Most questions end in one of two ways: newestOf looks at one version, and
 * forEachMeant reads the answers to a selection's queries and hands on those that are meant.
 * storedAs builds on newestOf, and the path functions build on storedAs when they choose between a
 * name as typed, its exact form without patterns and its former place. Backup sets have no such
 * queries and are read through instead. The session is locked wherever answers are read.
 */
#include "programs/stored_objects.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <unordered_map>
#include <utility>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/name_tests.h"
#include "filespace/known_names.h"
#include "platform/names/meant_names.h"
#include "platform/names/path_map.h"
#include "programs/shown_names.h"
#include "programs/subfolders.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/operands.h"
#include "system/paths/unc_names.h"
#include "verbs/archive_queries.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/deleted_names.h"
#include "verbs/high_level_queries.h"
#include "verbs/object_sets.h"
#include "verbs/tables_of_contents.h"

namespace zar {

bool isPattern(const fileSpec_t& named) {
    return clmHasWildcards(named.hl) || clmHasWildcards(named.ll);
}

namespace {

// A set has no index: it is looked through until `isEnough` of an object in the same folder.
void lookThroughSet(SessionObject& session, const fileSpec_t& spec, const ServerCorrTable& set,
                    auto&& isEnough) {
    // The entries of a set carry the name of their file space, so the id in `spec` is first turned
    // into a name by the set's table. A failure looks to the caller like a set without the object.
    const ServerCorrEntryPtr fileSpace = set.ctFindCorrItem(spec.fsID);
    std::optional<SetVolumes> volumes = set.ctGetVolumes();
    if (!fileSpace || !volumes || cuObjectSetContentsQuery(session, {.spec = spec}).failed()) return;
    AnswerLoop answers(session, answeringVolumes(session, *volumes));
    TocEntry entry;
    while (cuGetObjectSetTocResp(answers, session, entry).ok())
        if (entry.object.hl == spec.hl && entry.fsName == fileSpace->fsName && isEnough(entry.object)) return;
}

Stored storedInSet(SessionObject& session, const fileSpec_t& spec, const ServerCorrTable& set) {
    Stored stored = Stored::nothing;
    lookThroughSet(session, spec, set, [&](const BackupObject& object) {
        if (object.ll != spec.ll) return false;
        stored = objectType::isDirectory(object.attrib.type) ? Stored::folder : Stored::file;
        return true;
    });
    return stored;
}

// By its newest version, or the only one of a moment.
Stored newestOf(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question,
                const dsDate& pitDate) {
    FoundVersion newest;  // what came before a failure counts
    if (question.repository == Repository::archive)
        (void)hlQryNewestArchive(
            session, {.spec = spec, .node = question.node, .description = question.description}, newest);
    else
        (void)hlQryNewestBackup(
            session, {.spec = spec, .objState = ObjState::any, .node = question.node, .pitDate = pitDate},
            newest);
    // wasDirectory matters only when all versions are asked for: a name that is a file today but
    // was a folder before then counts as a folder, since its old contents may be meant.
    if (!newest.found()) return Stored::nothing;
    const bool isFolder = objectType::isDirectory(newest.attrib.type);
    return isFolder || (question.allVersions && newest.wasDirectory) ? Stored::folder : Stored::file;
}

// `\a` with `\b` becomes the folder `\a\b` with the name `\*`. A lone backslash as hl is dropped
// first, or a folder in the root would get two at its beginning.
fileSpec_t insideOf(const fileSpec_t& folder) {
    fileSpec_t inside = folder;
    inside.hl = (folder.hl == u"\\" ? u"" : folder.hl.str()).append(folder.ll);
    inside.ll = u"\\*";
    return inside;
}

// Some of the names that a pattern fits, but for one.
std::string othersThatFit(SessionObject& session, const fileSpec_t& pattern, std::u16string_view except,
                          const StoredQuestion& question) {
    // Gathers up to four names to show three: the fourth only proves that there are more. With
    // five that fit, the text has three names "and others". The set also makes one name out of the
    // many versions of an object.
    constexpr std::size_t enough = 3;
    std::set<std::string> names;
    const Selection selection({.named = pattern, .contents = Selection::Contents::none});
    (void)forEachMeant(session, pattern, selection, question, ObjState::any, [&](const BackupObject& object) {
        if (object.ll != except && names.size() <= enough)
            names.insert(shownPath({pattern.fs.str(), object.hl, object.ll}));
    });
    std::string text;
    const bool areMore = names.size() > enough;
    for (const std::string& name : names | std::views::take(enough))
        text += (text.empty() ? "" : ", ") + name;
    return areMore ? text + " and others" : text;
}

}  // namespace

// Asks one query for each question of the selection and filters the answers with `means`, as a
// query can bring more than is meant. Nothing here removes repeats: versions of one object come
// one by one, and two questions may find the same, so `take` has to bear that. An unknown file
// space is a success without answers, and so is an end by `isEnough`.
Rc forEachMeant(SessionObject& session, const fileSpec_t& like, const Selection& selection,
                const StoredQuestion& question, ObjState state,
                const std::function<void(const BackupObject&)>& take, const std::function<bool()>& isEnough) {
    const bool archived = question.repository == Repository::archive;
    if (like.fsID == 0) return {};
    const SessionLock lock(session);
    for (const Selection::Question& asked : selection.questions()) {
        fileSpec_t spec = like;
        spec.hl = asked.hl;
        spec.ll = asked.ll;
        Rc rc = archived
                    ? cuArchQry(session,
                                {.spec = spec, .node = question.node, .description = question.description})
                    : cuBackQryEnh(session,
                                   {.spec = spec,
                                    .objType = question.mostGone != 0 ? ObjType::file : ObjType::filesAndDirs,
                                    .node = question.node,
                                    .objState = state,
                                    .mostGone = question.mostGone});
        if (rc.failed()) return rc;
        BackupAnswers answers(session);
        BackupObject object;
        while ((rc = archived ? cuGetArchQryResp(answers, object) : cuGetBackQryResp(answers, object)).ok())
            if (selection.means(object.hl, object.ll)) {
                take(object);
                if (isEnough && isEnough()) return {};
            }
        // A question without a match does not end the search, as the next one may have some. Other
        // failures do, after `take` has had what came before them.
        if (rc != rc::finished && rc != Rc(abortReason::noMatch)) return rc;
    }
    return {};
}

bool fitsSomething(SessionObject& session, const fileSpec_t& pattern, const StoredQuestion& question) {
    if (question.set) return true;  // which is looked through once, when files come back
    const Selection selection({.named = pattern,
                               .contents = Selection::Contents::none,
                               .inSubfolders = wantedSubfolders().value_or(false)});
    bool fits = false;
    const Rc rc = forEachMeant(session, pattern, selection, question, ObjState::any,
                               [&](const BackupObject&) { fits = true; });
    // A failed query counts as a fit, so that a failure is not taken for proof that nothing is
    // there.
    return fits || rc.failed();
}

// Sorts what a name fits into folders, each asked for with all in it, and into places that hold
// fitting files. A folder `\b` found in `\a` gives `\a\b` with `\*`; files found in `\a` give `\a`
// with the name as typed, once for however many there are. What was found before a failure is
// added, too, and the failure returned.
Rc findNamed(SessionObject& session, const fileSpec_t& named, const StoredQuestion& question,
             NamedObjects& found) {
    const Selection selection({.named = named,
                               .contents = Selection::Contents::none,
                               .inSubfolders = wantedSubfolders().value_or(false) && isPattern(named)});
    std::set<std::u16string> folders, withFiles;
    // A pattern takes in only what is there now; a name typed in full also finds what was deleted.
    const ObjState state = isPattern(named) ? ObjState::active : ObjState::any;
    const Rc rc = forEachMeant(session, named, selection, question, state, [&](const BackupObject& object) {
        const std::u16string folder = object.hl == u"\\" ? u"" : object.hl;
        if (objectType::isDirectory(object.attrib.type))
            folders.insert(folder + object.ll);
        else
            withFiles.insert(folder);
    });
    const auto add = [&](std::vector<fileSpec_t>& to, const std::u16string& folder,
                         std::u16string_view name) {
        fileSpec_t& spec = to.emplace_back(named);
        spec.hl = folder;
        spec.ll = name;
    };
    for (const std::u16string& folder : folders) add(found.folders, folder, u"\\*");
    for (const std::u16string& folder : withFiles) add(found.files, folder, named.ll);
    return rc;
}

// Goes through the path part by part and takes the exact form of a part when something of that
// name is there. Both strings are compared and replaced at the same positions, so withoutPatterns
// has to keep the length. In `C:\a*\b\c*` the parts `C:` and `\b` do not differ and are passed
// without a question; `\a*` is asked for, and `\c*` only if `\a*` was there. Parts replaced before
// the loop breaks stay replaced.
std::u16string withNamesThatAreThere(std::u16string path, const IsThere& isThere) {
    const std::u16string exact = withoutPatterns(path);
    for (std::size_t begin = 0; begin < path.size();) {
        const std::size_t end = std::min(path.find(u'\\', begin + 1), path.size());
        if (path.compare(begin, end - begin, exact, begin, end - begin) != 0) {
            // Behind a pattern each folder that fits has names of its own.
            if (!isThere(path.substr(0, begin) + exact.substr(begin, end - begin))) break;
            path.replace(begin, end - begin, exact, begin, end - begin);
        }
        begin = end;
    }
    return path;
}

// The last part is left as typed, so a pattern there stays one; only the folders before it are
// tried as exact names.
std::u16string withFoldersThatAreHere(std::u16string path) {
    const std::size_t last = path.rfind(u'\\');
    const auto isThere = [](const std::u16string& name) {
        return psFileExists(name) || wasMeantAsName(name);
    };
    return last == path.npos ? path
                             : withNamesThatAreThere(path.substr(0, last), isThere) + path.substr(last);
}

std::u16string exactNameFirst(SessionObject& session, Console& console, KnownFileSpaces& server,
                              std::u16string path, const StoredQuestion& question) {
    // This machine's disk can speak for a name only when the question is about its own node, not
    // about a set, and the path does not name a file space in braces.
    const bool isOfHere = !question.set && question.node.empty() && !path.starts_with(u'{');
    std::u16string exact = withNamesThatAreThere(path, [&](const std::u16string& name) {
        fileSpec_t spec;
        // The local tests come first, since they spare a query to the server.
        if ((isOfHere && psFileExists(name)) || wasMeantAsName(name)) return true;
        if (parseRestOperand(name, server, spec).failed()) return false;
        if (question.set) return storedAs(session, spec, question) != Stored::nothing;
        // Both repositories are asked, whichever the question is for: a name stored in either one
        // exists, and is not a pattern.
        const auto isStoredIn = [&](Repository one) {
            return storedAs(session, spec, {.repository = one, .node = question.node}) != Stored::nothing;
        };
        return isStoredIn(Repository::backup) || isStoredIn(Repository::archive) ||
               wasDeletedAsName(session, spec, question.node);
    });
    fileSpec_t spec, pattern;
    const std::size_t end = exact.find_last_not_of(u'\\') + 1;
    // There is nothing to tell when no part was replaced, and no single object is meant while a
    // pattern is left. A set would have to be read through once more for the message.
    if (exact == path || clmHasWildcards(exact) || question.set ||
        parseRestOperand(exact.substr(0, end), server, spec).failed() ||
        parseRestOperand(path.substr(0, end), server, pattern).failed())
        return exact;
    const SessionLock lock(session);
    const std::string others = othersThatFit(session, pattern, spec.ll, question);
    const bool isThere = (isOfHere && psFileExists(exact)) || isStored(session, server, exact, question);
    if (!others.empty())
        console.say((isThere ? "There is " + typedPathOf(exact) + " itself"
                             : typedPathOf(exact) + " was deleted by this name") +
                    ", and it alone is meant. As a pattern it would fit " + others + ", too.");
    return exact;
}

bool isStored(SessionObject& session, KnownFileSpaces& server, std::u16string path,
              const StoredQuestion& question) {
    // A pattern is judged by the folder that holds it: `C:\docs\*.txt` is cut to `C:\docs\` and
    // then, without its last backslash, to `C:\docs`. True therefore does not say that the pattern
    // fits anything.
    if (const std::size_t pattern = path.find_first_of(u"*?"); pattern != path.npos)
        path.resize(path.rfind(u'\\', pattern) + 1);
    path.resize(path.find_last_not_of(u'\\') + 1);
    fileSpec_t spec;
    return parseRestOperand(path, server, spec).ok() && storedAs(session, spec, question) != Stored::nothing;
}

// Names a folder that has a drive letter of its own by its place under the folder above. If D:
// stands for /srv/data and /srv is `C:\srv`, `D:\x` becomes `C:\srv\data\x`. The path comes back
// as it was when it has no such drive or the folder above has no Windows name.
std::u16string pathWithoutLetter(const std::u16string& path) {
    const bool hasLetter = path.size() > 2 && path[1] == u':';
    const Volume* const volume = hasLetter ? pathMap().drive(path[0]) : nullptr;
    const std::size_t end = volume ? volume->directory.rfind('/') : std::string::npos;
    if (end == std::string::npos) return path;
    std::u16string name = pathMap().toWindows(end == 0 ? "/" : volume->directory.substr(0, end));
    if (name.empty()) return path;
    if (!name.ends_with(u'\\')) name += u'\\';
    appendWindowsName(name, std::string_view(volume->directory).substr(end + 1));
    return name.append(path, 2);
}

std::u16string storedPath(SessionObject& session, Console& console, KnownFileSpaces& server,
                          const ServerCorrTable& fileSpaces, const std::string& typed,
                          const StoredQuestion& question) {
    const std::u16string changed = changedPath(typed);
    std::u16string path = pathAtNode(fileSpaces, changed, question.node);
    // Another form is taken only when the path so far is not stored and that form is. Once the
    // former path has been taken, the form without a letter can no longer replace it.
    for (const std::u16string& other : {formerPath(typed), pathWithoutLetter(changed)}) {
        const std::u16string former = pathAtNode(fileSpaces, other, question.node);
        if (former != path && !isStored(session, server, path, question) &&
            isStored(session, server, former, question))
            path = former;
    }
    return exactNameFirst(session, console, server, std::move(path), question);
}

// False both when an active version is there and when nothing was ever stored, so it tells a
// deleted name from an unknown one.
bool hasOnlyDeleted(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question) {
    const SessionLock lock(session);
    const auto has = [&](ObjState state) {
        FoundVersion newest;
        (void)hlQryNewestBackup(session, {.spec = spec, .objState = state, .node = question.node}, newest);
        return newest.found();
    };
    return !has(ObjState::active) && has(ObjState::inactive);
}

// Looks at what lay directly in the folder; deeper levels are not asked for.
bool wasEmptied(SessionObject& session, const fileSpec_t& folder, const StoredQuestion& question) {
    return hasOnlyDeleted(session, insideOf(folder), question);
}

dsDate emptiedAt(SessionObject& session, const fileSpec_t& folder) {
    const fileSpec_t inside = insideOf(folder);
    if (!hasOnlyDeleted(session, inside)) return {};
    const SessionLock lock(session);
    FoundVersion newest;
    (void)hlQryNewestBackup(session, {.spec = inside, .objState = ObjState::inactive}, newest);
    // The day on which the newest of the deleted versions expired stands for the day of emptying.
    // A zero date comes back when something is still active there or nothing was stored.
    return newest.record.expDate;
}

// Counts names, not versions. A file counts as deleted when its first version comes and is taken
// back once when an active one does: inactive, active, inactive gives 1, 0, 0. With `enough` 10
// the reading stops at 11 and 10 is returned. A failure gives 0 and not a part of the count.
std::size_t countDeleted(SessionObject& session, const fileSpec_t& folder, const StoredQuestion& question,
                         std::size_t enough) {
    std::unordered_map<std::u16string, bool> isGone;
    std::size_t deleted = 0;
    const auto take = [&](const BackupObject& object) {
        if (objectType::isDirectory(object.attrib.type)) return;
        const auto [file, isNew] = isGone.try_emplace(object.hl + object.ll, true);
        if (isNew) ++deleted;
        if (object.record.isActive() && std::exchange(file->second, false)) --deleted;
    };
    // The active version of the last file may still come.
    const auto isEnough = [&] { return deleted > enough; };
    const Selection all({.named = folder});
    StoredQuestion gone = question;
    gone.mostGone = static_cast<std::uint32_t>(enough + 1);
    const Rc rc = forEachMeant(session, folder, all, gone, ObjState::any, take, isEnough);
    return rc.ok() ? std::min(deleted, enough) : 0;
}

// The moment itself is not sent with the query, because the versions made after it are the ones
// looked for. The text is empty when the oldest of them is not later than that moment.
std::string firstBackupText(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question) {
    if (question.pitDate.isZero() || spec.fsID == 0 || question.repository == Repository::archive) return {};
    dsDate first;
    const Selection selection({.named = spec, .contents = Selection::Contents::files});
    (void)forEachMeant(session, spec, selection, question, ObjState::any, [&](const BackupObject& object) {
        if (first.isZero() || object.record.insDate < first) first = object.record.insDate;
    });
    if (first.isZero() || first <= question.pitDate) return {};
    return "The first backup of it that there is was made on " +
           dateToString(ServerClock(session).toOurs(first)) + ".";
}

// Tries the cheapest answers first. A pattern is called a file without a query, and a set is read
// through instead of asked. When a moment is given it comes first, but what is stored only at
// another time still counts, so that the caller can tell "not yet" from "never".
Stored storedAs(SessionObject& session, const fileSpec_t& spec, const StoredQuestion& question) {
    if (spec.fsID == 0) return Stored::nothing;
    if (isPattern(spec)) return Stored::file;
    const SessionLock lock(session);
    if (question.set) return storedInSet(session, spec, *question.set);
    if (!question.pitDate.isZero()) {
        if (const Stored then = newestOf(session, spec, question, question.pitDate); then != Stored::nothing)
            return then;
        // The version of a folder may be gone while those of its files are still kept.
        if (newestOf(session, insideOf(spec), question, question.pitDate) != Stored::nothing)
            return Stored::folder;
    }
    // A folder may have no version of its own. Then its contents prove it: for `\a\b`, first what
    // lies in `\a\b`, then what lies in `\a\b\*`.
    if (const Stored now = newestOf(session, spec, question, {}); now != Stored::nothing) return now;
    fileSpec_t below = insideOf(spec);
    if (newestOf(session, below, question, {}) != Stored::nothing) return Stored::folder;
    below.hl = below.hl.str() + u"\\*";  // archives of a folder may be held in folders that are gone
    return newestOf(session, below, question, {}) != Stored::nothing ? Stored::folder : Stored::nothing;
}

// Unlike storedAs, this keeps to the moment of the question and does not fall back to what is
// there now.
bool hasStoredIn(SessionObject& session, const fileSpec_t& folder, const StoredQuestion& question) {
    const SessionLock lock(session);
    return newestOf(session, insideOf(folder), question, question.pitDate) != Stored::nothing;
}

// Another node's drive letter means nothing on this machine, so it is replaced by the file space
// that had it there: `C:\docs` becomes `{\\pc\c$}\docs`. Of several that fit, the one backed up
// last is taken. Without a node, without a letter or without a fitting file space the path stays
// as it is.
std::u16string pathAtNode(const ServerCorrTable& fileSpaces, std::u16string path, std::u16string_view node) {
    if (node.empty() || path.find(u':') != 1) return path;
    // A node that has moved has a drive of each computer: the one of today is meant.
    ServerCorrEntryPtr found;
    for (const ServerCorrEntryPtr& entry : fileSpaces.ctGetItems()) {
        const auto parts = splitUncName(entry->fsName);
        const bool isDrive = parts && driveOfShare(parts->share) == path[0];
        if (isDrive && (!found || found->lastBackOpDate < entry->lastBackOpDate)) found = entry;
    }
    return found ? u"{" + found->fsName + u"}" + path.substr(2) : path;
}

}  // namespace zar
