/*
 * Turns a restore request into the list of objects to restore. ListBuilder asks the server for the
 * source pattern and, when subdirectories are wanted, for what is below it; each answer goes from
 * ask() through takeAnswer() to take(), which decides and adds. Folders that were found only as
 * parts of paths are asked for afterwards, since a tree has to know first which ones came by
 * themselves. The members asksDefunct_ and notesFolders_ change both the question and the handling
 * of answers, so they are set just around their queries.
 */
#include "restore/list_building.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "filedata/codes.h"
#include "filedata/object_access.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "platform/security/changed_security.h"
#include "restore/asked_names.h"
#include "restore/codes.h"
#include "restore/destination_names.h"
#include "restore/object_choice.h"
#include "restore/restore_kind.h"
#include "verbs/backup_queries.h"
#include "verbs/directory_tree.h"

namespace zar {
namespace {

constexpr unsigned answersBetweenNews = 1000;

bool isDirectory(const attrib_t& attrib) {
    return objectType::isDirectory(attrib.type);
}

Rc nothingFoundIsFine(Rc rc) {
    return rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

// Serves one request. It keeps references to the restore and the request, which must outlive it,
// and records in spec_.objectsAdded whether anything was found.
class ListBuilder {
public:
    ListBuilder(restoreObj& restObj, restoreSpec& spec)
        : restObj_(restObj),
          spec_(spec),
          choice_(restObj, spec),
          useTree_(spec.subdir && !spec.filesOnly),
          asksBelow_(spec.subdir && !spec.leavesOutFolders),
          tree_(NameOrder(spec.srcFileSpec), spec.srcFileSpec.space->escapeCharacter) {}

    Rc build();
    Rc addKnown(BackupObject& object);
    // Before the list is built: they are requests of their own.
    Rc findFolders(std::vector<std::shared_ptr<restoreSpec>>& found);

private:
    struct Query {
        // Views only: the strings behind them must last until ask() has copied them into its
        // pattern.
        std::u16string_view hl, ll;
        ObjType type;
    };
    Rc ask(const Query& query, bool useTree);
    Rc takeAnswer(BackupObject& object, bool useTree);
    Rc take(BackupObject& object, bool useTree);

    // What to do about a folder that is already at the destination: `skip` mostly leaves it alone,
    // `add` asks for its record all the same.
    enum class Existing : bool { skip, add };
    Rc addDirectory(std::u16string_view hl, std::u16string_view ll, Existing existing);
    Rc addNearestVersion(std::u16string_view hl, std::u16string_view ll, const RestoredName& place);
    Rc addPath(Existing existing);
    Rc rpRestoreDirPath() { return addPath(Existing::add); }
    Rc GetTopLevelDir2Restore() { return spec_.filesOnly ? rc::success : addPath(Existing::skip); }
    Rc AddRemainingDirs();
    Rc findEmptyFolder();
    Rc tellGoneVersions(const std::u16string& below);
    bool isInFolders(std::u16string_view path) const;

    restoreObj& restObj_;
    restoreSpec& spec_;
    ObjectChoice choice_;
    const bool useTree_, asksBelow_;
    DirTree tree_;
    bool asksDefunct_ = false;
    bool notesFolders_ = false;
    std::set<std::u16string, std::less<>> folders_;  // those that come by requests of their own
};

Rc ListBuilder::build() {
    const fileSpec_t& source = spec_.srcFileSpec;
    ZAR_TRACE(TR_RESTORE, "Issuing query for node:'%s' owner:'%s'\n", spec_.nodeName, spec_.ownerName);
    ZAR_TRACE(TR_RESTORE, "fsID: %lu\n\tfs:'%s' hl:'%s' ll:'%s'\n", source.fsID, source.fs, source.hl,
              source.ll);
    // Finding nothing is no reason to stop, as there may be objects below, but the code is kept:
    // it is the result when nothing else turns up for some requests.
    const Rc first = ask({source.hl, source.ll, restObj_.objType}, useTree_);
    if (nothingFoundIsFine(first).failed()) return first;

    // With a backslash as delimiter, \docs becomes \docs\*, which stands for all levels below.
    std::u16string below = source.hl.str();
    (below += source.space->dirDelimiter) += u'*';
    if (asksBelow_) {
        if (const Rc rc = nothingFoundIsFine(ask({below, source.ll, restObj_.objType}, useTree_));
            rc.failed())
            return rc;
    }
    // A request that brings no objects ends here, before anything is told of lost versions or
    // folders are added.
    if (!spec_.bringsObjects) return spec_.objectsAdded ? rc::success : first;
    if (spec_.pitDate && !spec_.dirsOnly)
        if (const Rc rc = tellGoneVersions(below); rc.failed()) return rc;
    if (choice_.allExcluded())
        if (const Rc told = choice_.tellRequestFailed(rc::excludedFromBackup); told.failed()) return told;

    if (spec_.dirPathEntries && !spec_.filesOnly)
        if (const Rc rc = rpRestoreDirPath(); rc.failed()) return rc;
    const bool isOfSomeDays = spec_.fromDate || spec_.toDate;  // no folder is one
    // This has to come before the folders are added, because it sets objectsAdded, on which the
    // next step depends.
    if (useTree_ && !isOfSomeDays && !spec_.objectsAdded && source.ll == u"\\*" && !source.hl.empty())
        if (const Rc rc = findEmptyFolder(); rc.failed()) return rc;
    if (spec_.objectsAdded && (useTree_ || !source.hl.empty()))
        if (const Rc rc = useTree_ ? AddRemainingDirs() : GetTopLevelDir2Restore(); rc.failed()) return rc;
    // An entry of a file list reports that its own name wasn't found. Other requests succeed, and
    // leave objectsAdded to tell whether there was anything.
    return source.fileListEntry ? first : rc::success;
}

Rc ListBuilder::findFolders(std::vector<std::shared_ptr<restoreSpec>>& found) {
    const fileSpec_t& source = spec_.srcFileSpec;
    // While this is set, takeAnswer() only collects the names of folders and adds nothing to the
    // list.
    notesFolders_ = true;
    Rc rc = nothingFoundIsFine(ask({source.hl, source.ll, ObjType::directory}, false));
    if (rc.ok() && spec_.subdir)
        rc = nothingFoundIsFine(ask({source.hl.str() + u"\\*", source.ll, ObjType::directory}, false));
    notesFolders_ = false;
    // With \a and \a\b both found, \a\b goes, since the request for \a brings it. All levels above
    // are looked at, so \a\b\c is recognised by \a even after \a\b has been erased.
    std::erase_if(folders_, [&](const std::u16string& folder) {
        return isInFolders(std::u16string_view(folder).substr(0, folder.rfind(source.space->dirDelimiter)));
    });
    for (const std::u16string& folder : folders_) {
        // A copy, so that node, owner, dates and options stay the same. It is shared because
        // entries of the list will refer to it.
        restoreSpec inside = spec_;
        inside.srcFileSpec.hl = folder;
        inside.srcFileSpec.ll = u"\\*";
        inside.subdir = true;
        found.push_back(std::make_shared<restoreSpec>(std::move(inside)));
    }
    return rc;
}

bool ListBuilder::isInFolders(std::u16string_view path) const {
    // The path itself is tested, then each level above: \a\b, then \a.
    for (; !path.empty() && !folders_.empty(); path = path.substr(0, path.rfind(u'\\')))
        if (folders_.contains(path)) return true;
    return false;
}

// The rules of the server keep no version for ever: a folder as it was may lack some.
Rc ListBuilder::tellGoneVersions(const std::u16string& below) {
    const fileSpec_t& source = spec_.srcFileSpec;
    // The objects that still exist were taken by the earlier queries; takeAnswer() passes over
    // them while this is set, so that none is listed twice.
    asksDefunct_ = true;
    Rc rc = nothingFoundIsFine(ask({source.hl, source.ll, ObjType::file}, false));
    if (rc.ok() && asksBelow_) rc = nothingFoundIsFine(ask({below, source.ll, ObjType::file}, false));
    asksDefunct_ = false;
    return rc;
}

// An empty folder is all that there is of itself, and found even if it stays as it is.
Rc ListBuilder::findEmptyFolder() {
    const std::u16string_view path = spec_.srcFileSpec.hl;
    // \a\b is split into \a and \b. The path must not be empty, which build() has checked; without
    // a delimiter the split falls before the last character.
    const std::size_t last = std::min(path.rfind(spec_.srcFileSpec.space->dirDelimiter), path.size() - 1);
    const Rc rc = ask({path.substr(0, last), path.substr(last), ObjType::directory}, true);
    spec_.objectsAdded |= rc.ok();
    return nothingFoundIsFine(rc);
}

Rc ListBuilder::addKnown(BackupObject& object) {
    if (spec_.dirsOnly && !isDirectory(object.attrib)) return {};
    // The object comes from the caller and not from a query, so no tree is needed: only the
    // folders along the source's path are added.
    if (const Rc rc = take(object, false); rc.failed()) return rc;
    return spec_.bringsObjects ? GetTopLevelDir2Restore() : rc::success;
}

// --- Answers ---

Rc ListBuilder::ask(const Query& query, bool useTree) {
    fileSpec_t pattern = spec_.srcFileSpec;
    pattern.hl = query.hl;
    pattern.ll = query.ll;
    const BackupQuery question{
        .spec = pattern,
        .objType = query.type,
        .node = spec_.nodeName,
        .owner = spec_.ownerName,
        .objState = notesFolders_ ? ObjState::any : restObj_.objState,
        .pitDate = spec_.pitDate.value_or(dsDate()),
        .versionId = spec_.versionId,
        .tocSetToken = spec_.corrTable ? spec_.corrTable->ctGetObjSetId() : 0,
        .defunct = asksDefunct_,
    };
    RestoreKind* const kind = kindOf(spec_);
    // Returned before any query, so addNearestVersion(), which runs only after an answer of
    // noMatch, can rely on there being a kind.
    if (!kind) return rc::systemError;
    // Answers are held against the question: an object that nobody asked for is reported as failed
    // and never reaches the list.
    const AskedNames asked(pattern);
    const auto takeAsked = [&](BackupObject& object) {
        // Of all that it has removed a server may not know the names.
        const bool isNameless = asksDefunct_ && object.isDefunct && object.ll.empty();
        const bool isRenamed = testFlag(TEST_GETALLVERSIONS);  // each version has a name of its own then
        return isNameless || isRenamed || asked.have(object.hl, object.ll)
                   ? takeAnswer(object, useTree)
                   : choice_.tellFailed(object, rc::notAskedFor);
    };
    std::size_t unreadable = 0;
    const Rc rc = kind->query(restObj_, spec_, question, takeAsked, unreadable);
    // This includes noMatch; callers for whom that is no failure pass the result through
    // nothingFoundIsFine().
    if (rc.failed()) return rc;
    // Nobody knows their names: the request they belong to is named for them.
    for (; unreadable > 0; --unreadable)
        if (const Rc told = choice_.tellRequestFailed(rc::attributesUndecodable); told.failed()) return told;
    return {};
}

Rc ListBuilder::takeAnswer(BackupObject& object, bool useTree) {
    // This comes first because the query for folders asks for objects in any state, and none of
    // them may be added or reported.
    if (notesFolders_) {
        if (isDirectory(object.attrib)) folders_.insert(object.hl + object.ll);
        return {};
    }
    if (asksDefunct_ && !object.isDefunct) return {};
    // A version that the server no longer has is told as a failure, under its name or, if it has
    // none, under that of the request.
    if (object.isDefunct)
        return object.ll.empty() ? choice_.tellRequestFailed(rc::versionGone)
                                 : choice_.tellFailed(object, rc::versionGone);
    if (const Rc rc = take(object, useTree); rc.failed()) return rc;
    // Counted first and tested afterwards, so news comes with answers 1000, 2000 and so on. A
    // failure of report() ends the query.
    const bool tells = ++restObj_.notifyInfo.filesProcessed % answersBetweenNews == 0;
    return tells ? restObj_.report(RestoreNews::filesProcessed) : rc::success;
}

// Decides about one object. 0 to go on.
Rc ListBuilder::take(BackupObject& object, bool useTree) {
    Rc told;
    // What is inside a noted folder comes with that folder's request, whose own builder has noted
    // no folders and so takes it.
    if (isInFolders(object.hl)) return {};
    if (spec_.bringsObjects && isDirectory(object.attrib) && folders_.contains(object.hl + object.ll))
        return {};
    if (!choice_.wants(object, told)) {
        // An unwanted object is dropped, except for the source folder itself: it stays in the list
        // as ignored, so that its record remains known to those who look for folders there.
        if (told.failed() || !isDirectory(object.attrib) || !choice_.isSource(object.hl, object.ll))
            return told;
        restListEntry passed = choice_.entryOf(object);
        passed.ignore = true;
        return restObj_.list.rpAdd(passed);
    }
    // Entered with its attributes, the folder counts as delivered, and AddRemainingDirs() won't
    // ask for it again.
    if (useTree && isDirectory(object.attrib))
        if (const Rc rc = tree_.dtAddDir(object.hl + object.ll, object.attrib); rc.failed()) return rc;
    if (const Rc rc = restObj_.list.rpAdd(choice_.entryOf(object)); rc.failed()) return rc;
    spec_.objectsAdded = true;
    // The folder above is entered by name alone. If no answer brings it, AddRemainingDirs() finds
    // it without attributes and asks for it.
    return useTree && !object.hl.empty() ? tree_.dtAddDir(object.hl) : rc::success;
}

// --- Directories that the answers did not bring ---

// Restored from their own records, so that they don't come into being with default attributes.
Rc ListBuilder::addDirectory(std::u16string_view hl, std::u16string_view ll, Existing existing) {
    RestoredName place;
    // `finished` means that this folder is outside the request. addPath() ends there, as those
    // above lie further out, while AddRemainingDirs() goes on with other branches.
    if (rpBuildOneFile(spec_, hl, ll, place).failed()) return rc::finished;
    const bool isSource = choice_.isSource(hl, ll);
    if (!isSource && !rcCheckDirScope(spec_, hl, ll, place)) return rc::finished;
    const fileSpec_t here = destinationSpec(spec_, place.hl, place.ll);
    const std::u16string name = fmGetFullName(here);
    const bool isMade = (spec_.fileRun && spec_.fileRun->lacksEntry(name)) ||
                        isUnfinished(w32AddLongPathPrefix(name));  // by this restore, or one that was killed
    // A folder that stands keeps its own attributes, unless it is the source or was made by a
    // restore. Any result but notFound counts as standing, a refused access too.
    if (existing == Existing::skip && !isSource && !isMade && fioCheckFileAccess(here) != rc::notFound)
        return {};
    ZAR_TRACE(TR_RESTORE, "GetTopLevelDir2Restore(): issuing backup query for %s%s\n", hl, ll);
    // Holds for the queries of this one folder and must be off again afterwards, so nothing
    // returns between the two calls.
    choice_.passDirectories(true);
    // No tree here: AddRemainingDirs() may be walking it at this moment.
    Rc rc = ask({hl, ll, ObjType::directory}, false);
    if (rc == Rc(abortReason::noMatch)) rc = addNearestVersion(hl, ll, place);
    choice_.passDirectories(false);
    return rc;
}

// The versions of a folder go by rules of their own, while files in it are still kept: who may enter it is
// told by the version nearest to the wanted moment.
Rc ListBuilder::addNearestVersion(std::u16string_view hl, std::u16string_view ll, const RestoredName& place) {
    // Other modes and functions do without a substitute, and the folder is silently missing from
    // the list.
    if (restObj_.rpType != RestoreMode::restore || spec_.func != RestoreFunc::restore) return {};
    fileSpec_t folder = spec_.srcFileSpec;
    folder.hl = hl;
    folder.ll = ll;
    const AskedNames asked(folder);
    std::optional<BackupObject> nearest;
    const auto distance = [&](const BackupObject& version) {
        // The distance counts in both directions: for moment 100, a version of 90 is nearer than
        // one of 130. At equal distance the one that came first stays.
        return std::abs(dateToTime(version.record.insDate) - dateToTime(*spec_.pitDate));
    };
    const auto isNearer = [&](const BackupObject& version) {
        // Without a date the highest object number wins, as the latest version.
        return spec_.pitDate ? distance(version) < distance(*nearest)
                             : version.record.objId > nearest->record.objId;
    };
    const auto choose = [&](BackupObject& version) {
        if (!asked.have(version.hl, version.ll)) return choice_.tellFailed(version, rc::notAskedFor);
        // isNearer() looks into `nearest`, so it may run only when there is one. The version is
        // copied because the query fills the same object again for the next answer.
        if (!version.isDefunct && (!nearest || isNearer(version))) nearest = version;
        return Rc();
    };
    std::size_t unreadable = 0;
    // Unlike the question in ask(), this one names no date and accepts any state, so that all
    // versions come to `choose`.
    const BackupQuery question{.spec = folder,
                               .objType = ObjType::directory,
                               .node = spec_.nodeName,
                               .owner = spec_.ownerName,
                               .objState = ObjState::any,
                               .tocSetToken = spec_.corrTable ? spec_.corrTable->ctGetObjSetId() : 0};
    const Rc rc = kindOf(spec_)->query(restObj_, spec_, question, choose, unreadable);
    if (nothingFoundIsFine(rc).failed()) return rc;
    if (nearest) return take(*nearest, false);

    const fileSpec_t here = destinationSpec(spec_, place.hl, place.ll);
    // No version is left. Only a folder that is missing, in a run that may write there, is made
    // and told of; in other cases there is nothing to do.
    if (fioCheckFileAccess(here) != rc::notFound || !spec_.fileRun ||
        !spec_.fileRun->mayWrite(fmGetFullName(here)))
        return {};
    fileSpec_t inside = here;
    // makeFoldersOf() gets a place within the folder, so that the folder itself is among those it
    // makes: \a and \b give \a\b.
    inside.hl = here.hl.str().append(here.ll);
    if (spec_.fileRun->makeFoldersOf(inside).failed()) return {};  // files in it tell why
    BackupObject unknown;
    unknown.hl = hl;
    unknown.ll = ll;
    return choice_.tellFailed(unknown, rc::folderUnknown);
}

// Those along the source's path, the nearest first, as far as the request reaches.
Rc ListBuilder::addPath(Existing existing) {
    const std::u16string path = spec_.srcFileSpec.hl.str();
    const char16_t delimiter = spec_.srcFileSpec.space->dirDelimiter;
    for (std::u16string_view above = path; !above.empty();) {
        // For \a\b\c the rounds ask for \c in \a\b, \b in \a, and \a in nothing. Each shortens the
        // path by at least one character, so the loop ends.
        const std::size_t last = std::min(above.rfind(delimiter), above.size() - 1);
        const Rc rc = addDirectory(above.substr(0, last), above.substr(last), existing);
        if (rc.failed()) return rc == rc::finished ? rc::success : rc;
        above = above.substr(0, last);
    }
    return {};
}

Rc ListBuilder::AddRemainingDirs() {
    // The source folder is entered by name, so that it is asked for even if no object lay directly
    // in it.
    if (!spec_.srcFileSpec.hl.empty())
        if (const Rc rc = tree_.dtAddDir(spec_.srcFileSpec.hl); rc.failed()) return rc;
    DirTreeWalk walk(tree_);
    while (const DirNode* directory = walk.dtGetNextDir()) {
        // Those with attributes came with the answers, and a node without a name is no folder that
        // could be asked for.
        if (directory->attrib() || directory->name().empty()) continue;
        const Rc rc = addDirectory(walk.parentPath(), directory->name(), Existing::skip);
        if (rc.failed() && rc != rc::finished) return rc;
    }
    return {};
}

}  // namespace

Rc rpBuildQueryList(restoreObj& restObj, restoreSpec& spec) {
    restObj.notifyInfo.filesProcessed = 0;
    ListBuilder builder(restObj, spec);
    auto* const whole = spec.extras.find<WholeFolders>();
    if (!whole) return builder.build();
    std::vector<std::shared_ptr<restoreSpec>> folders;
    // The folders must be known before build(), which then passes over what is in them.
    if (const Rc rc = builder.findFolders(folders); rc.failed()) return rc;
    const Rc result = builder.build();
    if (nothingFoundIsFine(result).failed()) return result;
    // Stored before the next builders run, since the entries they add refer to these requests and
    // must not outlive them.
    whole->found = folders;  // the list refers to them
    for (const std::shared_ptr<restoreSpec>& folder : folders) {
        // build() doesn't look at WholeFolders, so the copied requests don't search for folders
        // again. A folder without matches doesn't spoil the others.
        if (const Rc rc = nothingFoundIsFine(ListBuilder(restObj, *folder).build()); rc.failed()) return rc;
        spec.objectsAdded |= folder->objectsAdded;
    }
    // That nothing was found is reported only when neither the request nor any of its folders
    // brought something.
    return spec.objectsAdded ? rc::success : result;
}

Rc rpAddFileEntry(restoreObj& restObj, restoreSpec& spec, BackupObject object) {
    return ListBuilder(restObj, spec).addKnown(object);
}

}  // namespace zar
