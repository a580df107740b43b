/*
 * Brings the files of a restored image to a later moment in two passes: it deletes what the server
 * and the caller report as gone, then restores what changed since the image. Both passes get their
 * objects from findSinceImage, which asks the server and drops what the image has in a later
 * state. A single spec, settled in the constructor, turns the server's names into places at the
 * destination and carries the folders that may be written to. Failures to delete are traced and
 * passed over, while failed queries, and told failures whose answer is a failure, end the run.
 */
#include "restore/reconcile.h"

#include <algorithm>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/name_tests.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/object_access.h"
#include "object/file_names.h"
#include "restore/choosing/destination_names.h"
#include "restore/choosing/list_building.h"
#include "restore/choosing/object_choice.h"
#include "restore/choosing/selection.h"
#include "restore/codes.h"
#include "restore/receiving/batches.h"
#include "restore/request_steps.h"
#include "restore/restore_kind.h"
#include "restore/writing/earlier_runs.h"
#include "session/session_check.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/network_attributes.h"
#include "wire/codes.h"

namespace zar {
namespace {

// Made for one run. It keeps references to the restore object and to the request, so both must
// outlive it.
class Reconciliation {
public:
    Reconciliation(restoreObj& restObj, std::u16string_view node, const Reconcile& what)
        : restObj_(restObj), node_(node), what_(what) {
        // The rest builds on what initSpec fills in, and the two settle calls come when the names
        // and subdir have their final values. An empty node leaves the node name that initSpec has
        // set.
        spec_.initSpec(*restObj.sessP, what.source, what.destination, RestoreFunc::restore);
        if (!node.empty()) spec_.nodeName = node;
        spec_.preservePath = what.source.hl.size() > 1 ? PreservePath::noBase : PreservePath::complete;
        spec_.subdir = true;
        spec_.srcFileSpec.ll = u"\\*";
        // A source path of at most one character means the whole file space, and is written as an
        // empty one from here on. isOfSource draws the same line.
        if (spec_.srcFileSpec.hl.size() <= 1) spec_.srcFileSpec.hl = u"";
        settleSelection(spec_);
        settleDestination(spec_);
        spec_.fileRun = std::make_shared<RestoreRun>(fmGetPathName(what.destination));
    }

    Rc run() {
        // Deleting comes before anything is written, so it can't take away what this run has just
        // restored. A failure here means that nothing is restored either.
        if (what_.deletes)
            if (const Rc rc = removeAll(); rc.failed()) return rc;
        QzcRestoreGlobalData& forAll = *restObj_.shared.globalData;
        forAll.replaceMode = Replace::all;
        forAll.tapePrompt = true;
        for (const ObjType type : {ObjType::directory, ObjType::file}) {
            std::vector<BackupObject> changed;
            if (const Rc rc = findSinceImage(type, reconcileAction::restore, changed); rc.failed()) return rc;
            for (BackupObject& object : changed) {
                // Has to be looked at here, because the object is moved into the list by the next
                // statement.
                hasLinks_ |= (object.attrib.dep.hardLinksHash & markOfNames) != 0;
                if (const Rc rc = rpAddFileEntry(restObj_, spec_, std::move(object)); rc.failed()) return rc;
            }
        }
        Rc rc = rpProcessRestList(restObj_, spec_);
        // Set after the list was processed, so the date works on the joining of names and the
        // search for gone versions, not on the list, whose versions the server has already chosen.
        if (!what_.isNow) spec_.pitDate = what_.to;
        // A file of the image may have got one more name since.
        if (rc.ok() && hasLinks_) rc = joinNamesOfRuns(restObj_, spec_);
        return rc.ok() && spec_.pitDate ? tellGoneVersions() : rc;
    }

private:
    // The rules of the server keep no version for ever: of these files the image's is older than the moment
    // that is wanted.
    Rc tellGoneVersions() {
        ObjectChoice choice(restObj_, spec_);
        const auto tell = [&](const BackupObject& object) -> Rc {
            if (!object.isDefunct) return {};
            // Without a last part of the name there is no single object to tell of, so it is told
            // as a failure of the whole request.
            return object.ll.empty() ? choice.tellRequestFailed(rc::versionGone)
                                     : choice.tellFailed(object, rc::versionGone);
        };
        fileSpec_t names = spec_.srcFileSpec;
        // Two queries: the first for what lies in the folder itself, the second for all folders
        // below it, where \data becomes \data\*. That one of them finds nothing is no failure.
        for (const bool below : {false, true}) {
            if (below) names.hl = names.hl.str() + names.space->dirDelimiter + u'*';
            std::size_t unreadable = 0;
            const Rc rc = RestoreKind().query(restObj_, spec_,
                                              {.spec = names,
                                               .objType = ObjType::file,
                                               .node = spec_.nodeName,
                                               .owner = spec_.ownerName,
                                               .pitDate = what_.to,
                                               .defunct = true},
                                              tell, unreadable);
            if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
        }
        return {};
    }

    // Of an older image only the date is known. What the server heard of in its second may be older than it:
    // then the image's file was written later.
    Rc findSinceImage(ObjType type, std::uint8_t action, std::vector<BackupObject>& objects) {
        constexpr std::int64_t unsure = 1;
        const dsDate& taken = what_.image.taken;
        // With a number from the server there is no doubt about the order, and one query is
        // enough.
        if (what_.image.firstLater != 0) return ask(type, action, taken, objects);
        std::vector<BackupObject> later;
        if (const Rc rc = ask(type, action, taken, later); rc.failed()) return rc;
        // For an image taken at 12:00:05 the first query starts at 12:00:05 and this one at
        // 12:00:04. What both return is surely later than the image, and what comes from this one
        // alone has to be compared with the file on the disk.
        if (const Rc rc = ask(type, action, dateFromTime(dateToTime(taken) - unsure), objects); rc.failed())
            return rc;
        // A directory goes only when it is empty, and has a new date since its files went.
        if (type == ObjType::directory && action == reconcileAction::remove) return {};
        std::set<std::uint64_t> sure;
        for (const BackupObject& object : later) sure.insert(object.record.objId);
        // An object goes from the list when it is in doubt, its place can be found and read, and
        // the file there is the later one. If any of this can't be established it stays in the
        // list, so a file that is missing on the disk is restored.
        std::erase_if(objects, [&](const BackupObject& object) {
            fileSpec_t place;
            attrib_t inImage;
            return !sure.contains(object.record.objId) && findPlace(object, place) &&
                   fioGetAttrib(place, inImage).ok() && fioCmpWriteTime(inImage, object.attrib);
        });
        return {};
    }

    Rc ask(ObjType type, std::uint8_t action, const dsDate& since, std::vector<BackupObject>& objects) {
        const Rc asked = cuPitReconQry(*restObj_.sessP, {.node = node_,
                                                         .fsID = what_.source.fsID,
                                                         .objType = type,
                                                         .action = action,
                                                         .fromDate = since,
                                                         .toDate = what_.to,
                                                         .fromNumber = what_.image.firstLater,
                                                         .toNumber = what_.toNumber});
        if (asked.failed()) return asked;
        BackupAnswers answers(*restObj_.sessP);
        BackupObject object;
        Rc rc;
        while ((rc = cuGetPitReconQryResp(answers, object)).ok())
            if (isOfSource(object)) objects.push_back(object);
        // Nothing found is a regular end, like finished. Other codes fail the query, and the
        // caller then doesn't use the objects read so far.
        if (rc != rc::finished && rc != Rc(abortReason::noMatch)) return rc;
        if (answers.skipped() == 0) return {};
        // Objects whose attributes couldn't be read are missing from the list. Whoever hears of it
        // decides whether the run goes on without them, as the answer becomes the result.
        return ObjectChoice(restObj_, spec_).tellRequestFailed(rc::attributesUndecodable);
    }

    // The server knows file spaces, and what has an image may be mounted inside of one.
    bool isOfSource(const BackupObject& object) const {
        // The query names the file space but no path, so the path is compared here.
        return what_.source.hl.size() <= 1 || isWithin(object.hl, what_.source.hl);
    }

    // The server's names lead to nothing outside of what was restored.
    bool findPlace(const BackupObject& object, fileSpec_t& place) {
        RestoredName name;
        if (rpBuildOneFile(spec_, object.hl, object.ll, name).failed()) return false;
        place = destinationSpec(spec_, name.hl, name.ll);
        // The place may be filled in although the answer is no, so callers use it after true
        // alone. This check stands before each deletion.
        return spec_.fileRun->folders.mayWrite(fmGetFullName(place));
    }

    Rc removeAll() {
        std::vector<BackupObject> files, directories;
        fileSpec_t place;
        Rc told;
        if (const Rc rc = findSinceImage(ObjType::file, reconcileAction::remove, files); rc.failed())
            return rc;
        // Comes before stays, which judges by the flags of a version: those of an older version
        // would give the wrong reason.
        keepLastVersions(files);
        std::erase_if(files, [&](BackupObject& file) { return stays(file, told); });
        // Added after the filter on purpose. These objects have no flags from the server, so stays
        // would take them for unknown and keep them all.
        addGone(false, files);
        for (const BackupObject& file : files)
            if (findPlace(file, place))
                if (const Rc rc = fioDelete(place); rc.failed())
                    ZAR_TRACE(TR_RESTORE, "'%s' stays, rc = %d\n", fmGetFullName(place), rc);

        // Directories come after the files, because one that still has files in it can't be
        // removed.
        if (const Rc rc = findSinceImage(ObjType::directory, reconcileAction::remove, directories);
            rc.failed())
            return rc;
        keepLastVersions(directories);
        std::erase_if(directories, [&](BackupObject& directory) { return stays(directory, told); });
        addGone(true, directories);
        // What is inside goes first.
        const auto depth = [](const BackupObject& object) { return std::ranges::count(object.hl, u'\\'); };
        std::ranges::stable_sort(directories, std::greater(), depth);
        for (const BackupObject& directory : directories)
            if (findPlace(directory, place))
                if (const Rc rc = fioDirDelete(place); rc.failed())
                    ZAR_TRACE(TR_RESTORE, "'%s' stays, rc = %d\n", fmGetFullName(place), rc);
        return told;
    }

    // The server tells of each version that ended. Only the last one says why.
    static void keepLastVersions(std::vector<BackupObject>& objects) {
        const auto nameOf = [](const BackupObject& object) { return std::tie(object.hl, object.ll); };
        // Sorts by name and, within a name, by falling number, as unique keeps the first of
        // equals. Of the versions 7 and 9 of one file, 9 comes first and is the one that is left.
        std::ranges::sort(objects, [&](const BackupObject& a, const BackupObject& b) {
            return nameOf(a) == nameOf(b) ? a.record.objId > b.record.objId : nameOf(a) < nameOf(b);
        });
        const auto others = std::ranges::unique(objects, {}, nameOf);
        objects.erase(others.begin(), others.end());
    }

    void addGone(bool areDirectories, std::vector<BackupObject>& objects) const {
        for (const GoneObject& gone : what_.gone) {
            if (gone.isDirectory != areDirectories) continue;
            BackupObject& object = objects.emplace_back();
            object.hl = gone.hl;
            object.ll = gone.ll;
        }
    }

    // Backups no longer had it as active: because it was gone, or because they left it out. Older ones don't
    // tell which.
    bool stays(BackupObject& object, Rc& told) {
        // True takes the object off the list of deletions. Missing at the time of the backup is
        // the one reason to delete, left out is a reason to keep it silently, and with neither
        // flag it is kept and told.
        if (object.attrib.flags2 & attribFlag2::wasMissing) return false;
        fileSpec_t place;
        const bool isKnown = object.attrib.flags2 & attribFlag2::wasLeftOut;
        // Told of as long as no answer was a failure, and where something is really there. The
        // result is shared by files and directories, so one refusal silences the rest of both and
        // then ends the run.
        if (!isKnown && told.ok() && findPlace(object, place) && fioCheckFileAccess(place).ok())
            told = ObjectChoice(restObj_, spec_).tellFailed(object, rc::deletionUnknown);
        return true;
    }

    restoreObj& restObj_;
    const std::u16string node_;
    const Reconcile& what_;
    restoreSpec spec_;
    bool hasLinks_ = false;
};

}  // namespace

Rc rpPitReconcileAfterImage(restoreObj& restObj, std::u16string_view node, const Reconcile& what) {
    // The session is checked before the constructor runs, which already uses it to set up the
    // spec.
    if (const Rc rc = checkSession(*restObj.sessP); rc.failed()) return rc;
    return Reconciliation(restObj, node, what).run();
}

}  // namespace zar
