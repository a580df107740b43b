/*
 * Brings files back from a kept snapshot by walking the snapshot's own folders.
 * LocalRestore::query lets SnapshotQuery look for matches and hands each one to a callback;
 * buildList either reverts a whole volume at once or has a list made from such queries; process
 * then gives a list that isn't empty to CopyRun. There one further thread copies what may be
 * written behind, while the calling thread copies the rest, asks the user and makes all reports.
 * Both sides work on entries of the same list, so a batch is left only after the thread has
 * finished with it.
 */
#include "snapshot/local_restore.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <vector>

#include "base/answer.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/codes.h"
#include "filedata/directory_scan.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/restore_notes.h"
#include "platform/names/path_map.h"
#include "restore/choosing/group_lists.h"
#include "restore/choosing/selection.h"
#include "restore/codes.h"
#include "restore/failure_actions.h"
#include "restore/receiving/next_batch.h"
#include "restore/writing/begun_restores.h"
#include "restore/writing/earlier_runs.h"
#include "restore/writing/former_folders.h"
#include "restore/writing/object_questions.h"
#include "restore/writing/restored_directories.h"
#include "restore/writing/write_behind.h"
#include "snapshot/codes.h"
#include "snapshot/volume_revert.h"
#include "status/codes.h"
#include "system/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

Rc openSource(const restListEntry& entry, fioHandlePtr& source) {
    return fioOpen(inSnapshot(*entry.spec, entry.hl, entry.ll), &entry.attrib, OpenMode::read, source);
}

// Quicker than to ask for all that is known of it: most files come to a place where there is none.
bool isThere(const fileSpec_t& place) {
    // The link itself is looked at, not its target, so a link that leads nowhere counts as there.
    // So does a name that can't be turned into a path, and a place that can't be examined: in
    // doubt the question about replacing is asked.
    const LinuxPath path(fmGetFullName(place));
    std::error_code error;
    return path.error() || std::filesystem::symlink_status(path.c_str(), error).type() !=
                               std::filesystem::file_type::not_found;
}

// Answers one question from one snapshot. Without wildcards it looks at a single object, otherwise
// it walks down from the top of the selection. The spec, the selection, the callback and the
// counter are held by reference and must outlive it, which is why it is made and run in one
// expression.
class SnapshotQuery {
public:
    SnapshotQuery(const restoreSpec& spec, const Selection& selection, const Selection::Question& question,
                  ObjType type, const RestoreKind::Take& take, std::size_t& unreadable)
        : spec_(spec),
          selection_(selection),
          hl_(question.hl),
          ll_(question.ll),
          isOne_(!clmHasWildcards(hl_) && !clmHasWildcards(ll_)),
          wantsFiles_(type != ObjType::directory),
          wantsDirectories_(type != ObjType::file),
          take_(take),
          unreadable_(unreadable) {}

    // 2 when nothing matches.
    Rc run() {
        // A failure goes before noMatch, which is given only when the search itself went well.
        const Rc rc = isOne_ ? lookAtOne() : look(selection_.top());
        return rc.ok() && !found_ ? Rc(abortReason::noMatch) : rc;
    }

private:
    Rc lookAtOne();
    Rc look(const std::u16string& directory);
    void passOver(const std::u16string& directory);
    Rc answer(const std::u16string& directory, const DirEntry& entry);
    bool isWanted(const std::u16string& directory, const DirEntry& entry) const;
    bool holdsBackupsNow(const std::u16string& directory) const;

    const restoreSpec& spec_;
    const Selection& selection_;
    const std::u16string hl_, ll_;
    const bool isOne_;  // else all of the selection
    const bool wantsFiles_, wantsDirectories_;
    const RestoreKind::Take& take_;
    // The caller's counter: it is added to here and never reset.
    std::size_t& unreadable_;
    bool found_ = false;
};

// Some versions have nothing above their folder, and then that may be gone, or a file by now.
Rc SnapshotQuery::lookAtOne() {
    DirEntry entry;
    entry.name = ll_;
    const Rc rc = fioGetAttrib(inSnapshot(spec_, hl_, ll_), entry.attrib);
    // Missing is no failure: found_ stays false, and run makes noMatch of it. An object of a kind
    // that wasn't asked for ends the same way.
    if (rc == rc::notFound || rc == rc::pathNotFound) return {};
    return rc.ok() && isWanted(hl_, entry) ? answer(hl_, entry) : rc;
}

// Devices, pipes and sockets are in no backup.
bool SnapshotQuery::isWanted(const std::u16string& directory, const DirEntry& entry) const {
    if ((entry.attrib.type & objectType::kind) > 2) return false;
    return entry.isDirectory() ? wantsDirectories_
                               : wantsFiles_ && !selection_.leavesOutFile(directory, entry.name);
}

// Entries are answered for while their folder is scanned, and the folders among them are entered
// only afterwards. So a folder that is wanted itself is handed over before anything that lies in
// it.
Rc SnapshotQuery::look(const std::u16string& directory) {
    DirScanPtr scan;
    Rc rc = fioScanBegin({.directory = inSnapshot(spec_, directory, u""), .kinds = EntryKinds::all}, scan);
    if (rc == rc::pathNotFound) return {};
    std::vector<std::u16string> directories;
    DirEntry entry;
    while (rc.ok() && (rc = fioScanDirEntry(*scan, entry)).ok()) {
        // A disk that was there at another time. With one of its own away a version can't be read at all.
        if (entry.state == DirEntry::State::notMounted) continue;
        if (entry.state != DirEntry::State::good) {
            ++unreadable_;
            continue;
        }
        // Any part but none is a reason to go down, while only itself and what ranks above it is
        // answered for. A folder can thus be entered for the sake of something below it without
        // being handed over.
        const Selection::Part part = selection_.partOf(directory, entry.name);
        // A reparse point isn't entered, so a link that leads back up can't make the walk endless.
        // It can still be answered for as an object, and so can a folder that now holds backups:
        // only its contents are left out.
        if (part != Selection::Part::none && entry.isDirectory() &&
            !(entry.attrib.dep.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) &&
            !holdsBackupsNow(directory + entry.name.str()))
            directories.push_back(directory + entry.name.str());
        if (part >= Selection::Part::itself && isWanted(directory, entry))
            if (const Rc taken = answer(directory, entry); taken.failed()) return taken;
    }
    // A scan that ends well ends with finished, so anything else is a failure, also one of
    // fioScanBegin, after which the loop never ran. At the top it is returned. Further down it is
    // counted and logged, and the folders found before it are still entered.
    if (rc != rc::finished) {
        if (directory == selection_.top()) return rc;
        passOver(directory);
    }
    // A failure from below comes from the callback, since deeper folders that can't be scanned end
    // in passOver. It therefore stops the whole walk.
    for (const std::u16string& one : directories)
        if (const Rc found = look(one); found.failed()) return found;
    return {};
}

// One folder that is closed or damaged holds up nothing else.
void SnapshotQuery::passOver(const std::u16string& directory) {
    // A folder counts as one, however much lies in it.
    ++unreadable_;
    (void)errorLogWrite(nlMsgTextW(2066, typedPathOf(fmGetRealVolume(spec_.srcFileSpec) + directory)));
}

// With an earlier catalogue in their folder all later backups would be lost. Whoever wants that names it.
bool SnapshotQuery::holdsBackupsNow(const std::u16string& directory) const {
    // With another destination the folder that is there now isn't written to.
    if (spec_.destFileSpec) return false;
    fileSpec_t place = spec_.srcFileSpec;
    // The look is at the live place, not into the snapshot: for \docs\shared it is
    // \docs\shared\data. Only where that exists is the folder examined more closely.
    place.hl = directory;
    place.ll = u"\\data";
    const LinuxPath folder(fmGetPathName(place));
    return isThere(place) && !folder.error() && holdsBackups(folder.c_str());
}

Rc SnapshotQuery::answer(const std::u16string& directory, const DirEntry& entry) {
    BackupObject object;
    object.fsID = spec_.srcFileSpec.fsID;
    object.hl = directory;
    object.ll = entry.name.str();
    object.attrib = entry.attrib;
    object.record.objType = entry.isDirectory() ? ObjType::directory : ObjType::file;
    // The same for all objects, so it can't tell two of them apart.
    object.record.objId = 1;
    // Set before the callback is asked: a match that it refuses was still a match.
    found_ = true;
    return take_(object);
}

// Objects of the list, one after the other; a thread copies small ones meanwhile.
class CopyRun {
public:
    CopyRun(restoreObj& restObj, std::span<restoreSpec* const> unit)
        : restObj_(restObj), unit_(unit), next_(restObj) {
        // The first request speaks for the whole unit, which must not be empty. Where begun_ stays
        // null no notes are given and no earlier run is looked at.
        const auto* const begun = unit.front()->extras.find<std::shared_ptr<BegunRestore>>();
        // A single file comes whole or not at all, unless it is the rest.
        if (begun && ((*begun)->goesOn() || restObj.list.count() > 1)) begun_ = *begun;
    }

    Rc run();

private:
    Rc copyAll();
    Rc copy(restListEntry& entry);
    Rc lookAtEarlierRun(const restListEntry& entry, bool& stays);
    Rc copyHere(restListEntry& entry);
    Rc end(restListEntry& entry, Rc rc, bool stands);
    Rc takeWritten(WriteBehind::Wait wait);

    restoreObj& restObj_;
    const std::span<restoreSpec* const> unit_;
    std::shared_ptr<BegunRestore> begun_;
    // btrfs takes files one at a time: with more threads it is slower.
    Crew copier_{u"File Copier", 1};
    // Must stand below copier_: members go in reverse order, so the thread outlives what hands it
    // work.
    WriteBehind behind_{copier_};
    NextBatch next_;
};

Rc CopyRun::run() {
    // Needs a first entry. LocalRestore::process sends empty lists elsewhere.
    rpSetEntryNotifyInfo(restObj_, restObj_.list.entry(0));
    if (restObj_.notify(RestoreNews::processingStarts) == rc::abortedByUser) return rc::nothingTried;
    restObj_.list.order({});
    if (const Rc rc = leaveOutOfOthersFolders(restObj_); rc.failed()) return rc;
    // Entries to be ignored don't count. When nobody listens the pass through the list is spared
    // and the sum stays 0.
    std::uint64_t bytes = 0;
    for (std::size_t i = 0; restObj_.listens() && i < restObj_.list.count(); ++i)
        if (!restObj_.list.isIgnored(i)) bytes += restObj_.list.entry(i).attrib.fileSize;
    FirstFailure result;
    result.note(restObj_.report(RestoreNews::listed, {}, bytes));
    if (result.result().ok() && begun_) {
        // lookAtEarlierRun reads the notes through the request of each entry, so all requests of
        // the unit get theirs before the first copy.
        begun_->begin();
        for (restoreSpec* const request : unit_) result.note(begun_->giveNotes(*request));
    }
    if (result.result().ok()) result.note(copyAll());
    // Folders get their dates last, since each file written into one changes its date again. This
    // is done after a failure, too, for the folders that were reached.
    for (const std::size_t place : next_.directories()) setDirectoryDate(restObj_.list.entry(place));
    // If not one entry was tried this is the result, whatever was noted before, and no finished
    // report goes out.
    if (!next_.triedAny()) return rc::nothingTried;
    if (result.result() != rc::abortedByUser)
        result.note(restObj_.report(RestoreNews::finished, result.result()));
    return result.result();
}

Rc CopyRun::copyAll() {
    while (next_.take()) {
        for (const NextBatch::Refused& refused : next_.refused())
            if (const Rc rc = rpTellFailed(restObj_, *refused.entry, refused.why); rc.failed()) return rc;
        Rc rc;
        // After a failure the rest of the batch is passed over, but there is no return yet: the
        // thread may still be working with entries of this batch.
        for (restListEntry* entry : next_.batch())
            if (rc.ok()) rc = copy(*entry);
        // The threads work with the batch.
        const Rc written = takeWritten(WriteBehind::Wait::yes);
        if (rc.failed() || written.failed()) return rc.failed() ? rc : written;
    }
    return {};
}

Rc CopyRun::copy(restListEntry& entry) {
    // Waiting has to come before the next two calls: takeWritten sets the notify info and the
    // replace answer for the entries it settles, and would overwrite those of this one.
    if (entry.isDirectory() || behind_.isTaken(entry))
        if (const Rc rc = takeWritten(WriteBehind::Wait::yes); rc.failed()) return rc;
    rcResetReplaceAnswer(restObj_);
    rpSetEntryNotifyInfo(restObj_, entry);
    bool stays = false;
    if (begun_ && begun_->goesOn())
        if (const Rc rc = lookAtEarlierRun(entry, stays); rc.failed() || stays) return rc;
    const Rc existing = isThere(getDestFileSpec(entry)) ? rcPromptFileExists(restObj_, entry) : Rc();
    // To skip a file is the user's wish and no failure, so the run goes on with the next.
    if (existing.failed()) return existing == answer::skip ? rc::success : existing;

    if (!mayBeWrittenBehind(entry)) return copyHere(entry);
    // The answer travels with the entry, because restObj_ will hold that of another one when the
    // result is taken. The function is for the thread and keeps away from restObj_: its progress
    // callback does nothing, and takeWritten reports for it.
    behind_.give({&entry, restObj_.replaceAnswer, {}, [&entry](FilePlace& place) {
                      fioHandlePtr source;
                      const Rc rc = openSource(entry, source);
                      return rc.ok() ? place.copy(*source, [](std::uint64_t) { return Rc(); }) : rc;
                  }});
    return takeWritten(WriteBehind::Wait::no);
}

// What it has brought is there, and what somebody has written there since is his.
Rc CopyRun::lookAtEarlierRun(const restListEntry& entry, bool& stays) {
    if (entry.isDirectory()) {
        using Folder = RestoreNotes::Folder;
        const Folder found = entry.spec->fileRun->notes->findFolder(fmGetFullName(getDestFileSpec(entry)));
        // Only a folder that is still the same one is gone on with. One on another disk also gives
        // a failure, which ends the run.
        stays = found != Folder::same;
        return found == Folder::onOtherDisk ? rc::onOtherDisk : rc::success;
    }
    const Standing standing = standingOf(entry);
    // An unproven file is written again by force. A whole one stays without a word, one written
    // since stays and is told as failed, and all others are copied as usual.
    if (standing == Standing::unproven) restObj_.replaceAnswer = ReplaceAnswer::replaceForced;
    stays = standing == Standing::whole || standing == Standing::writtenSince;
    return standing == Standing::writtenSince ? rpTellFailed(restObj_, entry, rc::writtenSince) : rc::success;
}

Rc CopyRun::copyHere(restListEntry& entry) {
    fioHandlePtr source;
    // Opened once for all tries. A source that can't be opened costs only this entry, unless the
    // answer to the report says otherwise.
    if (const Rc rc = openSource(entry, source); rc.failed()) return rpTellFailed(restObj_, entry, rc);
    const auto tell = [&](std::uint64_t bytes) {
        constexpr std::uint32_t written = 1;
        return restObj_.report(RestoreNews::progress, {}, bytes, 0, written);
    };
    constexpr int mostTries = 100;  // of somebody who always answers "again"
    // Starts as retry so that the first try needs no case of its own.
    Rc rc = answer::retry;
    for (int tries = 0; rc == answer::retry && tries < mostTries; ++tries) {
        if (rc = restObj_.report(RestoreNews::restoring); rc.failed()) return rc;
        FilePlace place;  // what was not closed leaves nothing
        bool stands = false;
        rc = place.open(entry, openModeFor(restObj_.replaceAnswer));
        // An earlier try may have read part of the source. Without going back, the next one would
        // begin in the middle.
        if (rc.ok() && tries > 0) rc = fioRewind(*source);
        if (rc.ok()) rc = place.copy(*source, tell);
        if (rc.ok()) rc = place.close(stands);
        // Nobody is asked about an object that stands in spite of a failure: end marks it as
        // restored and deals with the code.
        if (rc.ok() || stands) return end(entry, rc, stands);
        bool decided = false;
        // From here rc is the answer and no longer the failure. With retry the loop goes round
        // again, a decided answer returns at once, and anything else leaves the loop for end.
        rc = rcAskAboutPlace(restObj_, entry, rc, decided);
        if (decided) return rc == answer::skipped ? rc::success : rc;
    }
    return end(entry, rc, false);
}

Rc CopyRun::end(restListEntry& entry, Rc rc, bool stands) {
    entry.ignore = true;
    entry.restored = stands;
    // An object that takes its place only at the next restart is reported as restored.
    if (rc.ok() || rc == rc::replacedAtRestart)
        return restObj_.report(RestoreNews::restored, {}, entry.attrib.fileSize);
    const Rc told = rpTellFailed(restObj_, entry, rc);
    // One failed object doesn't end the run. That takes a failed answer to the report, which goes
    // first, or a verdict that the failure would stop the others as well.
    return told.ok() && verdictOn(rc, MetAt::place) == Verdict::stop ? rc : told;
}

Rc CopyRun::takeWritten(WriteBehind::Wait wait) {
    Rc rc;
    while (std::optional<WholeObject> object = behind_.take(wait)) {
        // After a failure the remaining results are still taken, but neither reported nor tried
        // again.
        if (rc.failed()) continue;
        restListEntry& entry = *object->entry;
        rpSetEntryNotifyInfo(restObj_, entry);
        // The answer given when the entry was handed over, or the general one if that ranks higher
        // by now.
        restObj_.replaceAnswer = std::max(object->replace, restObj_.shared.globalData->answerAtStart());
        rc = object->stands ? restObj_.report(RestoreNews::progress, {}, entry.attrib.fileSize, 0, 1) : Rc();
        // What the thread couldn't put in place is tried anew from the start here, where the user
        // can be asked. The thread's own failure is dropped.
        if (rc.ok()) rc = object->stands ? end(entry, object->rc, true) : copyHere(entry);
    }
    return rc;
}

}  // namespace

void LocalRestore::join(BackupKinds&, RestoreKinds& restores) {
    // Only the address is kept, so this object must outlive the kinds.
    restores.local = this;
}

Rc LocalRestore::query(restoreObj&, const restoreSpec& spec, const BackupQuery& question, const Take& take,
                       std::size_t& unreadable) {
    // The selection must have been settled before, as it is used without a check.
    return SnapshotQuery(spec, *spec.selection, {question.spec.hl.str(), question.spec.ll.str()},
                         question.objType, take, unreadable)
        .run();
}

// A folder that goes back as a whole, because it is a volume, needs no list.
Rc LocalRestore::buildList(restoreObj& restObj, restoreSpec& spec) {
    if (const auto* const group = spec.extras.find<GroupRestore>(); group && !group->places.empty())
        return rpBuildPlaceList(
            restObj, spec,
            [&](const Selection& place, const Selection::Question& question, const Take& take) {
                // A component with a part that can't be read fails as a whole. For a typed folder
                // the count goes to the caller instead.
                std::size_t unreadable = 0;
                const Rc rc =
                    SnapshotQuery(spec, place, question, ObjType::filesAndDirs, take, unreadable).run();
                return rc.ok() && unreadable > 0 ? rc::readFailed : rc;
            });
    const std::shared_ptr<VolumeRevert>& revert = spec.extras.find<LocalSource>()->revert;
    // A revert changes everything in the volume, so any narrowing rules it out: D:\* with its
    // subfolders may be reverted, D:\let* or a restore to another place is copied.
    const bool isWhole = spec.subdir && !spec.filesOnly && !spec.dirsOnly && !spec.destFileSpec &&
                         spec.srcFileSpec.ll == u"\\*";
    if (!revert || !isWhole) return RestoreKind::buildList(restObj, spec);
    std::u16string name = fmGetRealVolume(spec.srcFileSpec).append(spec.srcFileSpec.hl);
    if (!name.ends_with(u'\\')) name += u'\\';
    const LinuxPath folder(name);
    std::string directory(folder.view());
    // The root "/" becomes empty here. The message shows it as "/" again, while the revert gets
    // the empty name.
    if (directory.ends_with('/')) directory.pop_back();
    restObj.tellText(nlMsgTextW(13056, directory.empty() ? "/" : directory));
    restObj.tellText(nlMsgTextW(13058));
    const Rc rc = folder.error() ? rc::pathNotFound : revert->run(directory);
    // Set although the list gets nothing: everything is already back.
    spec.objectsAdded = rc.ok();
    if (rc.ok()) {
        restObj.tellText(nlMsgTextW(13060));
        restObj.tellText(formatText(u"%s \t\t%5zu", nlMsgTextW(13062), revert->volumes()));
        restObj.tellText(formatText(u"%s \t\t%5zu", nlMsgTextW(13063), revert->reverted()));
        restObj.notifyInfo.source = {spec.srcFileSpec.fs.str(), spec.srcFileSpec.hl.str(), {}};
        return restObj.report(RestoreNews::restored);
    }
    // Only this failure leads on to copying file by file. After any other one the request fails,
    // and nothing is copied.
    const bool mayBeCopied = rc == rc::providerMissing;
    const SnapshotSet::Refusal refusal = revert->refusal();
    const std::u16string told = mayBeCopied              ? nlMsgTextW(5262)
                                : rc == rc::volumeLocked ? nlMsgTextW(1050, windowsPathOf(directory))
                                : rc == rc::notUsable    ? nlMsgTextW(5259, directory)
                                : !refusal.provider.empty()
                                    ? nlMsgTextW(5263, refusal.provider, refusal.words)
                                    : nlMsgTextW(13064);
    (void)errorLogWrite(told);
    // Told without a code when copying follows, since the request hasn't failed then.
    restObj.tellText(told, mayBeCopied ? Rc() : rc);
    if (mayBeCopied) restObj.tellText(nlMsgTextW(13061));
    return mayBeCopied ? RestoreKind::buildList(restObj, spec) : rc;
}

// Nobody has typed a folder for a component: that in which all of it lies.
static std::string folderOf(const restoreSpec& spec, const RestoreList& list) {
    if (!spec.extras.find<GroupRestore>()) return typedPathOf(fmGetRealPathName(spec.srcFileSpec));
    std::optional<std::string> folder;
    for (std::size_t i = 0; i < list.count(); ++i) {
        const restListEntry entry = list.entry(i);
        if (entry.spec != &spec) continue;
        const std::string path = typedPathOf(entry.fs, entry.hl, {});
        // Shortens the folder until it holds this path, too. From /srv/a/b and /srv/ac it goes by
        // way of /srv/a to /srv; the added slash keeps /srv/a from passing as the start of
        // /srv/ac. At the latest the empty name fits, which is returned as "/".
        if (!folder) folder = path;
        while (!(path + '/').starts_with(*folder + '/')) folder->resize(folder->rfind('/'));
    }
    return folder && !folder->empty() ? *folder : "/";
}

Rc LocalRestore::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    if (restObj.list.empty()) return RestoreKind::process(restObj, unit);
    const RestoreList::Use use(restObj.list);
    std::string names;
    for (const restoreSpec* const spec : unit)
        names += (names.empty() ? "" : ", ") + folderOf(*spec, restObj.list);
    restObj.tellText(nlMsgTextW(13055, names));
    const Rc rc = CopyRun(restObj, unit).run();
    // A user who stops the run, or a run that tried nothing, needs no line in the error log.
    if (rc.failed() && rc != rc::abortedByUser && rc != rc::nothingTried)
        (void)errorLogWrite(nlMsgTextW(5266, typedPathOf(fmGetRealPathName(unit.back()->srcFileSpec))));
    restObj.notifyInfo.attrib = nullptr;  // the list goes
    return rc;
}

}  // namespace zar
