/*
 * Builds the restore list of a request by putting the selection's questions to its restore kind.
 * An answer is compared with its question, dropped if it has come before, and judged by the object
 * choice before it reaches restObj.list. Meanwhile the folders met are noted in a tree, where the
 * request wants directories. Then follow a round about versions that are gone, the folders along
 * the source's path, and the folders in the tree whose records did not come. These last steps rely
 * on the tree and on the set of staying folders, so they come after the main round.
 */
#include "restore/choosing/list_building.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <set>
#include <string>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/name_tests.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/codes.h"
#include "filedata/object_access.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "restore/choosing/destination_names.h"
#include "restore/choosing/object_choice.h"
#include "restore/choosing/selection.h"
#include "restore/codes.h"
#include "restore/restore_kind.h"
#include "verbs/backup_queries.h"
#include "verbs/directory_tree.h"

namespace zar {
namespace {

constexpr unsigned answersBetweenNews = 1000;

bool isDirectory(const attrib_t& attrib) {
    return objectType::isDirectory(attrib.type);
}

// rc::finished is not softened here: addDirectory uses it to say that a folder lies outside what
// is restored.
Rc nothingFoundIsFine(Rc rc) {
    return rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

class ListBuilder {
public:
    // spec.selection has to be set before, since selection_ refers to what it holds.
    ListBuilder(restoreObj& restObj, restoreSpec& spec)
        : restObj_(restObj),
          spec_(spec),
          choice_(restObj, spec),
          selection_(*spec.selection),
          useDirTree_(spec.bringsObjects && !spec.filesOnly),
          tree_(NameOrder(spec.srcFileSpec), spec.srcFileSpec.space->escapeCharacter) {}

    Rc build() {
        const fileSpec_t& source = spec_.srcFileSpec;
        ZAR_TRACE(TR_RESTORE, "Issuing query for node:'%s' owner:'%s'\n", spec_.nodeName, spec_.ownerName);
        ZAR_TRACE(TR_RESTORE, "fsID: %lu\n\tfs:'%s' hl:'%s' ll:'%s'\n", source.fsID, source.fs, source.hl,
                  source.ll);
        const Rc asked = askAll(restObj_.objType);
        // A missing match is not the end yet: folders along the path may still be added. asked
        // keeps the code for the returns below.
        if (nothingFoundIsFine(asked).failed()) return asked;
        // A request that brings no objects needs no folders around them, so it ends here, with
        // noMatch if nothing was added.
        if (!spec_.bringsObjects) return spec_.objectsAdded ? rc::success : asked;
        if (spec_.pitDate && !spec_.dirsOnly)
            if (const Rc rc = tellGoneVersions(); rc.failed()) return rc;
        if (choice_.allExcluded())
            if (const Rc told = choice_.tellRequestFailed(rc::excludedFromBackup); told.failed()) return told;

        if (spec_.dirPathEntries && !spec_.filesOnly)
            if (const Rc rc = rpRestoreDirPath(); rc.failed()) return rc;
        if (spec_.objectsAdded && useDirTree_)
            if (const Rc rc = AddRemainingDirs(); rc.failed()) return rc;
        // An entry of a file list learns that nothing matched it; other requests succeed with an
        // empty list.
        return source.fileListEntry ? asked : rc::success;
    }

    // For an object that is known without a query. It is not noted in the tree, so the folders
    // above it are sought along the source's path at once.
    Rc addKnown(BackupObject& object) {
        if (spec_.dirsOnly && !isDirectory(object.attrib)) return {};
        if (const Rc rc = take(object, false); rc.failed()) return rc;
        return spec_.bringsObjects ? GetTopLevelDir2Restore() : rc::success;
    }

private:
    struct Query {
        std::u16string_view hl, ll;
        ObjType type;
    };
    // abortReason::noMatch when there is no answer to any question.
    Rc askAll(ObjType type) {
        // A missing kind falls back to plain questions here, and ask then answers with
        // systemError.
        const bool knowsPatterns = kindOf(spec_) && kindOf(spec_)->knowsPatterns();
        const std::vector<Selection::Question> questions =
            knowsPatterns ? selection_.questions() : selection_.plainQuestions();
        Rc result = abortReason::noMatch;
        for (const Selection::Question& question : questions) {
            once_.begins(!knowsPatterns || &question == &questions.back());
            const Rc rc = ask({question.hl, question.ll, type}, useDirTree_ && !asksDefunct_);
            if (nothingFoundIsFine(rc).failed()) return rc;
            // One question that was answered makes the whole round a success.
            if (rc.ok()) result = rc;
        }
        // Cleared, so that later queries for single folders are not held against the ids of this
        // round.
        once_ = {};
        return result;
    }

    // --- Answers ---

    Rc ask(const Query& query, bool useDirTree) {
        fileSpec_t pattern = spec_.srcFileSpec;
        pattern.hl = query.hl;
        pattern.ll = query.ll;
        BackupQuery question = questionOf(restObj_, spec_, pattern, query.type);
        question.versionId = spec_.versionId;
        question.defunct = asksDefunct_;
        RestoreKind* const kind = kindOf(spec_);
        if (!kind) return rc::systemError;
        const auto takeAsked = [&](BackupObject& object) {
            // With patterns in the selection an answer that does not fit is passed over in
            // silence; without them it is told as a failure of that object.
            if (!isAsked(query, object))
                return selection_.hasPatterns() ? Rc() : choice_.tellFailed(object, rc::notAskedFor);
            return once_.isNew(object.record.objId) ? takeAnswer(object, useDirTree) : Rc();
        };
        std::size_t unreadable = 0;
        const Rc rc = kind->query(restObj_, spec_, question, takeAsked, unreadable);
        if (rc.failed()) return rc;
        // Nobody knows their names: the request they belong to is named for them.
        for (; unreadable > 0; --unreadable)
            if (const Rc told = choice_.tellRequestFailed(rc::attributesUndecodable); told.failed())
                return told;
        return {};
    }

    bool isAsked(const Query& query, const BackupObject& object) const {
        // Of all that it has removed a server may not know the names.
        if (asksDefunct_ && object.isDefunct && object.ll.empty()) return true;
        if (testFlag(TEST_GETALLVERSIONS)) return true;  // each version has a name of its own then
        // Names without wildcards have to be the same as the answer's. With wildcards the
        // selection as a whole decides, not this one question.
        const bool isOne = !clmHasWildcards(query.hl) && !clmHasWildcards(query.ll);
        return isOne ? isSame(query, object) : selection_.means(object.hl, object.ll);
    }

    bool isSame(const Query& query, const BackupObject& object) const {
        const NameOrder order(spec_.srcFileSpec);
        // A delimiter alone as hl counts as an empty one, so both spellings of the topmost level
        // are the same.
        return order.compare(query.ll, object.ll) == 0 &&
               order.compare(query.hl, object.hl == u"\\" ? std::u16string_view() : object.hl) == 0;
    }

    Rc takeAnswer(BackupObject& object, bool useDirTree) {
        // In the round for versions that are gone the others are dropped, as the main round has
        // dealt with them.
        if (asksDefunct_ && !object.isDefunct) return {};
        // A defunct version is never listed, just told of: under its name, or for the request when
        // it came without one.
        if (object.isDefunct)
            return object.ll.empty() ? choice_.tellRequestFailed(rc::versionGone)
                                     : choice_.tellFailed(object, rc::versionGone);
        if (const Rc rc = take(object, useDirTree); rc.failed()) return rc;
        // The count is raised first, so news goes out at the answers 1000, 2000 and so on. Answers
        // that the choice turned down count as well.
        const bool tells = ++restObj_.notifyInfo.filesProcessed % answersBetweenNews == 0;
        return tells ? restObj_.report(RestoreNews::filesProcessed) : rc::success;
    }

    // Decides about one object. 0 to go on.
    Rc take(BackupObject& object, bool useDirTree) {
        Rc told;
        // No folder is of some days: it comes with what is in it.
        const bool isFolderItself = choice_.isFolderItself(object);
        if (isFolderItself && useDirTree && (spec_.fromDate || spec_.toDate)) return {};
        spec_.objectsAdded |= isFolderItself;  // an empty one is all that there is
        if (!choice_.wants(object, told)) return told;
        // The named folder is here already as it should be. staying_ keeps addDirectory from
        // asking for it again, and an entry marked ignore goes on the list for requests of the
        // latest state or with a destination.
        if (isFolderItself && choice_.stays(object)) {
            staying_.insert(object.hl + object.ll);
            restListEntry passed = choice_.entryOf(object);
            passed.ignore = true;
            passed.onlyDated = spec_.destFileSpec.has_value();  // a copy has its date again
            return spec_.latest || passed.onlyDated ? restObj_.list.rpAdd(passed) : rc::success;
        }
        // Noted with its attributes, which tells AddRemainingDirs that this folder's record has
        // come.
        if (useDirTree && isDirectory(object.attrib))
            if (const Rc rc = tree_.dtAddDir(object.hl + object.ll, object.attrib); rc.failed()) return rc;
        if (const Rc rc = restObj_.list.rpAdd(choice_.entryOf(object)); rc.failed()) return rc;
        spec_.objectsAdded = true;
        // The parent is noted by its name alone. If its own record does not come, the node has no
        // attributes and AddRemainingDirs asks for it. An empty hl has no parent to note.
        return useDirTree && !object.hl.empty() ? tree_.dtAddDir(object.hl) : rc::success;
    }

    // --- Directories that the answers did not bring ---

    enum class Existing : bool { skip, add };
    // Restored from their own records, so that they don't come into being with default attributes.
    Rc addDirectory(std::u16string_view hl, std::u16string_view ll, Existing existing) {
        // Gives rc::finished where the folder is outside what is restored. That ends the climb in
        // addPath, while AddRemainingDirs goes on with its next folder.
        RestoredName place;
        if (rpBuildOneFile(spec_, hl, ll, place).failed()) return rc::finished;
        if (!choice_.hasPlace(hl, ll, place)) return keepDateOfCopy(hl, ll);
        if (staying_.contains(std::u16string(hl).append(ll))) return {};
        const bool isItself = selection_.partOf(hl, ll) == Selection::Part::itself;
        // A folder that exists here is left alone, unless the request names it itself or the
        // caller wants existing ones too.
        if (existing == Existing::skip && !isItself && choice_.isHere(place)) return {};
        ZAR_TRACE(TR_RESTORE, "GetTopLevelDir2Restore(): issuing backup query for %s%s\n", hl, ll);
        // Holds for the query and for the search of the nearest version, and is taken back after
        // both. A return in between would leave it switched on for later objects.
        choice_.passDirectories(true);
        // The tree stays out of this, because AddRemainingDirs may be walking through it at this
        // moment.
        Rc rc = ask({hl, ll, ObjType::directory}, false);
        if (rc == Rc(abortReason::noMatch)) rc = addNearestVersion(hl, ll, place);
        choice_.passDirectories(false);
        return rc;
    }

    // All that the server has of a folder; nothing is no failure.
    Rc askVersions(std::u16string_view hl, std::u16string_view ll, const RestoreKind::Take& take) {
        fileSpec_t folder = spec_.srcFileSpec;
        folder.hl = hl;
        folder.ll = ll;
        std::size_t unreadable = 0;
        const BackupQuery question{.spec = folder,
                                   .objType = ObjType::directory,
                                   .node = spec_.nodeName,
                                   .owner = spec_.ownerName,
                                   .objState = ObjState::any,
                                   .tocSetToken = spec_.corrTable ? spec_.corrTable->ctGetObjSetId() : 0};
        return nothingFoundIsFine(kindOf(spec_)->query(restObj_, spec_, question, take, unreadable));
    }

    // The destination may be a copy of the folder that something comes from: then it keeps that one's date.
    Rc keepDateOfCopy(std::u16string_view hl, std::u16string_view ll) {
        const std::u16string folder = std::u16string(hl).append(ll);
        // An empty kept part means that the folder's contents go straight into the destination,
        // which makes the destination its copy. No value at all compares as different too and ends
        // here.
        if (!spec_.destFileSpec || spec_.srcFileSpec.fileListEntry || selection_.kept(folder) != u"")
            return rc::finished;
        const std::u16string copy = spec_.destFileSpec->hl.str();
        // Splits the destination into parent and name: with '/' as delimiter, "/home/copy" gives
        // "/home" and "/copy". Without a delimiter the name is empty, and the test below gives up.
        const std::size_t name = std::min(copy.rfind(spec_.srcFileSpec.space->dirDelimiter), copy.size());
        const std::u16string_view copyHl = std::u16string_view(copy).substr(0, name),
                                  copyLl = std::u16string_view(copy).substr(name);
        attrib_t local;
        if (copyLl.empty() || fioGetAttrib(destinationSpec(spec_, copyHl, copyLl), local).failed())
            return rc::finished;
        std::optional<BackupObject> copied;
        const auto choose = [&](BackupObject& version) {
            // Compared in both directions: the version is of the local folder's date when neither
            // comparison holds.
            const bool isOfItsDate =
                !fioCmpWriteTime(version.attrib, local) && !fioCmpWriteTime(local, version.attrib);
            if (isOfItsDate && !version.isDefunct && isSame({hl, ll, ObjType::directory}, version))
                copied = version;
            return Rc();
        };
        if (const Rc rc = askVersions(hl, ll, choose); rc.failed()) return rc;
        if (!copied) return rc::finished;
        restListEntry entry = choice_.entryOf(*copied);
        entry.destHl = copyHl;
        entry.destLl = copyLl;
        // Marked like the staying folder in take: listed for its date, not to be restored.
        entry.ignore = entry.onlyDated = true;
        return restObj_.list.rpAdd(entry);
    }

    // The versions of a folder go by rules of their own, while files in it are still kept: who may enter it
    // is told by the version nearest to the wanted moment.
    Rc addNearestVersion(std::u16string_view hl, std::u16string_view ll, const RestoredName& place) {
        if (restObj_.rpType != RestoreMode::restore || spec_.func != RestoreFunc::restore) return {};
        std::optional<BackupObject> nearest;
        const auto distance = [&](const BackupObject& version) {
            return std::abs(dateToTime(version.record.insDate) - dateToTime(*spec_.pitDate));
        };
        const auto isNearer = [&](const BackupObject& version) {
            // With a wanted moment the smaller distance wins, before or after it alike: for day
            // 10, a version of day 12 beats one of day 7, by 2 against 3. At equal distance the
            // first one stays. Without a moment the highest id wins.
            return spec_.pitDate ? distance(version) < distance(*nearest)
                                 : version.record.objId > nearest->record.objId;
        };
        const auto choose = [&](BackupObject& version) {
            if (!isSame({hl, ll, ObjType::directory}, version))
                return choice_.tellFailed(version, rc::notAskedFor);
            // nearest is tested first because isNearer reads it.
            if (!version.isDefunct && (!nearest || isNearer(version))) nearest = version;
            return Rc();
        };
        if (const Rc rc = askVersions(hl, ll, choose); rc.failed()) return rc;
        if (nearest) return take(*nearest, false);

        const fileSpec_t here = destinationSpec(spec_, place.hl, place.ll);
        // No version is left. The folder is made here only if it is missing and may be written,
        // and it is then told as unknown, since its attributes could not be had.
        if (fioCheckFileAccess(here) != rc::notFound || !spec_.fileRun ||
            !spec_.fileRun->folders.mayWrite(fmGetFullName(here)))
            return {};
        FolderPtr made;
        if (spec_.fileRun->folders.find(fmGetFullName(here), {.makes = true}, made).failed())
            return {};  // files in it tell why
        BackupObject unknown;
        unknown.hl = hl;
        unknown.ll = ll;
        return choice_.tellFailed(unknown, rc::folderUnknown);
    }

    // Those along the source's path, the nearest first, as far as the request reaches.
    Rc addPath(Existing existing) {
        const std::u16string path = spec_.srcFileSpec.hl.str();
        const char16_t delimiter = spec_.srcFileSpec.space->dirDelimiter;
        for (std::u16string_view above = path; !above.empty();) {
            // For "/a/b" this asks for "/b" in "/a", then for "/a" below nothing, and stops. The
            // minimum gives a valid index when no delimiter is left, so above gets shorter with
            // each pass and the loop ends.
            const std::size_t last = std::min(above.rfind(delimiter), above.size() - 1);
            const Rc rc = addDirectory(above.substr(0, last), above.substr(last), existing);
            // Once a folder lies outside, those above it are not asked for, and that is a good
            // end.
            if (rc.failed()) return rc == rc::finished ? rc::success : rc;
            above = above.substr(0, last);
        }
        return {};
    }

    // Takes in folders that exist here already, whereas the climb below skips them.
    Rc rpRestoreDirPath() { return addPath(Existing::add); }
    Rc GetTopLevelDir2Restore() { return spec_.filesOnly ? rc::success : addPath(Existing::skip); }
    Rc AddRemainingDirs() {
        DirTreeWalk walk(tree_);
        while (const DirNode* directory = walk.dtGetNextDir()) {
            // Attributes mean that the folder's own answer has come; without a name there is
            // nothing to ask for.
            if (directory->attrib() || directory->name().empty()) continue;
            const Rc rc = addDirectory(walk.parentPath(), directory->name(), Existing::skip);
            if (rc.failed() && rc != rc::finished) return rc;
        }
        return {};
    }

    // The rules of the server keep no version for ever: a folder as it was may lack some.
    Rc tellGoneVersions() {
        // The flag turns the same round into one about defunct versions: ask puts it into the
        // query, takeAnswer tells instead of listing, and the tree gets nothing. It has to be off
        // again before folders are asked for.
        asksDefunct_ = true;
        const Rc rc = nothingFoundIsFine(askAll(ObjType::file));
        asksDefunct_ = false;
        return rc;
    }

    restoreObj& restObj_;
    restoreSpec& spec_;
    ObjectChoice choice_;
    const Selection& selection_;
    const bool useDirTree_;
    DirTree tree_;
    bool asksDefunct_ = false;
    AnsweredOnce once_;
    // The keys are hl and ll joined; addDirectory has to build them the same way to find them.
    std::set<std::u16string> staying_;  // named folders that are here as they are to be
};

}  // namespace

// Starts the count of answers anew; tree, choice and staying folders belong to a builder that
// lives for this one call.
Rc rpBuildQueryList(restoreObj& restObj, restoreSpec& spec) {
    restObj.notifyInfo.filesProcessed = 0;
    return ListBuilder(restObj, spec).build();
}

// The object comes by value because addKnown works on a reference that it may change.
Rc rpAddFileEntry(restoreObj& restObj, restoreSpec& spec, BackupObject object) {
    return ListBuilder(restObj, spec).addKnown(object);
}

}  // namespace zar
