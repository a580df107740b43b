// Directories above an object. The server takes an object only below directories that it
// knows, so those that it lacks are queued first.

#include <algorithm>
#include <optional>
#include <vector>

#include "backup/archive_request.h"
#include "backup/groups/group_request.h"
#include "backup/object_news.h"
#include "backup/sending/sent_attributes.h"
#include "backup/transactions/transaction_list.h"
#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/codes.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "options/policy/policy_binding.h"
#include "platform/names/path_map.h"
#include "platform/names/volume_names.h"
#include "platform/snapshots/snapshot_view.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "system/paths/path_parsing.h"
#include "verbs/codes.h"
#include "verbs/high_level_queries.h"
#include "verbs/network_attributes.h"
#include "wire/codes.h"

namespace zar {
namespace {

std::u16string keyOf(const fileSpec_t& spec, std::u16string_view path) {
    if (fioFsIsCaseSensitive(spec)) return std::u16string(path);
    fileSpec_t folded = spec;
    folded.hl = path;
    fmUpperCaseNames(folded);
    return folded.hl.str();
}

// Whose path a record has: 0 for the folder, 1 for the object in it, none where neither is open by its name.
std::optional<std::size_t> heldPart(const fileSpec_t& object, std::u16string& top) {
    const FolderPtr& held = object.folder;
    if (!held || (held->volume() && held->volume()->view && !isLivePart(held))) return {};
    fileSpec_t root = fmResolved(object);
    root.hl = root.ll = SharedText();
    top = w32AddLongPathPrefix(fmGetPathName(root));
    top.resize(top.find_last_not_of(u'\\') + 1);
    const std::u16string_view whole = held->path();
    if (!whole.starts_with(top)) return {};
    const std::u16string_view own = whole.substr(top.size());
    if (own == object.hl.view()) return 0;
    return own == object.hl.str().append(object.ll) ? std::optional<std::size_t>(1) : std::nullopt;
}

bool isSame(const Folder& folder, std::uint64_t number) {
    const Folder::Identity its = folder.identity();
    return number == 0 || its.number == number || !keepsFileNumbers(folder.nameOf(), its.volume);
}

// The folders on the way to the one that an object is held by, each found in the one before it: what has
// their names by now may be others. False when another one lies at the end of the way.
bool holdWayTo(const Folder& held, const std::u16string& top, std::vector<FolderPtr>& way) {
    const std::u16string_view own = std::u16string_view(held.path()).substr(top.size());
    DWORD error = 0;
    FolderPtr folder = Folder::open(top + u'\\', Folder::Links::trusted, error);
    for (std::size_t at = 0; folder && at < own.size();) {
        const std::size_t end = std::min(own.find(u'\\', at + 1), own.size());
        FolderPtr next = folder->enter(own.substr(at + 1, end - at - 1), {}, error);
        if (!next)  // a link that root has made
            next = Folder::open(top + std::u16string(own.substr(0, end)), Folder::Links::trusted, error);
        folder = next;
        way.push_back(std::move(next));
        at = end;
    }
    return folder && isSame(*folder, held.identity().number);
}

}  // namespace

struct txnList::DirectoryAbove {
    fileSpec_t spec;
    attrib_t attrib{};
    FoundVersion atServer{};
    Rc answer{};
};

void txnList::askAbove(const baSpec& spec, const fileSpec_t& fileSpec) {
    const std::u16string path = fileSpec.hl.str();
    for (std::size_t end = 0; end != std::u16string::npos;) {
        end = path.find(fileSpec.space->dirDelimiter, end + 1);
        fileSpec_t above = fileSpec;
        above.hl = path.substr(0, end);
        if (above.hl.size() < 2) continue;
        above.ll = SharedText();
        fmSplitLastComponent(above);
        (void)hlAskObjList(*session_, {.spec = above}, memberCheck(groupToJoin(spec)));
    }
}

Rc txnList::SolveSparseTree(const baSpec& spec, const fileSpec_t& fileSpec) {
    const std::u16string path = fileSpec.hl.str();
    if (!solveSparse_ || path.size() < 2) return {};
    const InstrInterval timed(InstrCategory::solveTree);
    // By each path one run knows one folder: who exchanges them gets nothing of one below the other's record.
    auto& known = knownDirs_[fileSpec.fsID];
    const auto itself = known.find(keyOf(fileSpec, path));
    std::u16string top;
    const std::optional<std::size_t> part = heldPart(fileSpec, top);
    if (itself != known.end()) {
        if (!part) return {};
        if (*part == 0) return isSame(*fileSpec.folder, itself->second) ? Rc() : rc::folderReplaced;
    }
    std::vector<FolderPtr> way;
    if (part && !holdWayTo(*fileSpec.folder, top, way)) return rc::folderReplaced;
    auto held = way.begin();
    const BindRulesPtr rules = session_->policy->rules();
    const bool archive = listKind_ == ListKind::archive;
    const char16_t delimiter = fileSpec.space->dirDelimiter;
    std::vector<DirectoryAbove> directories;
    for (std::size_t end = 0; end != std::u16string::npos;) {
        end = path.find(delimiter, end + 1);
        const std::u16string above = path.substr(0, end);
        const FolderPtr folder = held == way.end() ? nullptr : *held++;
        if (above.size() < 2) continue;
        const auto [one, isNew] =
            known.try_emplace(keyOf(fileSpec, above), folder ? folder->facts().stx_ino : 0);
        if (!isNew && folder && !isSame(*folder, one->second)) return rc::folderReplaced;
        if (!isNew) continue;
        DirectoryAbove directory{.spec = fileSpec};
        directory.spec.hl = above;
        directory.spec.ll = SharedText();
        if (folder) directory.spec.folder = folder;
        if (fioGetAttrib(directory.spec, directory.attrib).failed()) continue;  // the object will tell
        pbFileBind(*rules, fmGetRealFullName(directory.spec), directory.attrib,
                   archive ? OperationKind::archive : OperationKind::incremental);
        fmSplitLastComponent(directory.spec);
        directories.push_back(std::move(directory));
    }
    if (!archive)
        if (const Rc rc = askFor(groupToJoin(spec), directories); rc.failed()) return rc;
    for (DirectoryAbove& directory : directories)
        if (const Rc rc = queueMissingDirectory(spec, directory); rc.failed()) return rc;
    return {};
}

Rc txnList::askFor(const GroupRequest* group, std::span<DirectoryAbove> directories) {
    const auto waited = tlLockSessionTimed();
    const auto ask = [&](std::span<DirectoryAbove> together) {
        for (DirectoryAbove& one : together) {
            one.answer = hlAskObjList(*session_, {.spec = one.spec}, memberCheck(group));
            if (isCommFailure(one.answer)) return one.answer;
        }
        for (DirectoryAbove& one : together) {
            one.atServer = {};
            if (one.answer.failed()) continue;  // its name can't travel
            one.answer = hlTakeObjList(*session_, {.spec = one.spec}, memberCheck(group), one.atServer);
            if (isCommFailure(one.answer)) return one.answer;
        }
        return Rc();
    };
    while (!directories.empty()) {
        const std::size_t count = takesQuestionsAhead(*session_) ? directories.size() : 1;
        const Rc rc =
            SessionKeeper(session_, restartNotify()).run([&] { return ask(directories.first(count)); });
        if (rc.failed()) return rc;
        directories = directories.subspan(count);
    }
    return {};
}

Rc txnList::queueMissingDirectory(const baSpec& spec, DirectoryAbove& above) {
    const fileSpec_t& directory = above.spec;
    attrib_t& attrib = above.attrib;
    const bool archive = listKind_ == ListKind::archive;
    if (!archive) {
        const FoundVersion& version = above.atServer;
        if (above.answer == rc::groupMember) {
            tlAddQueuedId(version.record.objId, groupToJoin(spec)->handle);
            BackupEvent event;
            event.spec = &directory;
            event.objectType = attrib.type;
            (void)tasklet_->ccBackStatusCallbackRoutine(BackupNews::assigned, event);
            (void)tasklet_->ccBackStatusCallbackRoutine(BackupNews::inspected, event);
            return {};
        }
        // A damaged one looks as if it had been shared otherwise, and is sent again. So is one that others
        // could enter then and can't now: what comes below it is to be as closed as it is here.
        if (above.answer.ok() && version.found() && version.attrib.dep.shareCRC == attrib.dep.shareCRC &&
            !fioHasOtherRights(version.attrib, attrib))
            return {};
        if (above.answer.failed() && above.answer != Rc(abortReason::noMatch)) return above.answer;
    }

    std::uint64_t archived = 0;
    if (const ArchiveRequest* const request = spec.extras.find<ArchiveRequest>(); archive && request)
        if (const Rc rc = findArchived(request->description, directory, attrib, archived); rc.failed())
            return rc;
    if (archived != 0) return tlArchObj(AddCode::updateArchivedDirectory, spec, attrib, directory, archived);

    traceMsg(TR_TXN, 20276, directory.ll);
    traceMsg(TR_TXN, 20277, directory.hl);
    reportInspected(*tasklet_, directory, attrib);
    const bool before = std::exchange(solveSparse_, false);
    Rc rc;
    if (!archive && above.answer == Rc(abortReason::noMatch)) rc = expireFileOf(spec, directory);
    if (rc.ok())
        rc = archive ? tlArchObj(AddCode::archiveDirectory, spec, attrib, directory)
                     : tlBackObj(AddCode::backupDirectory, spec, attrib, directory);
    solveSparse_ = before;
    if (rc.ok()) traceMsg(TR_TXN, 20278);
    return rc;
}

// What was a file of this name before could not come back beside it.
Rc txnList::expireFileOf(const baSpec& spec, const fileSpec_t& directory) {
    if (groupToJoin(spec)) return {};
    FoundVersion file;
    const auto waited = tlLockSessionTimed();
    const Rc rc = SessionKeeper(session_, restartNotify()).run([&] {
        return hlQryObjList(*session_, {.spec = directory, .objType = ObjType::file}, {}, file);
    });
    if (rc == Rc(abortReason::noMatch) || (rc.ok() && !file.found())) return {};
    return rc.ok() ? tlBackObj(AddCode::expire, spec, asGone(file.attrib, attribFlag2::wasMissing), directory)
                   : rc;
}

// A directory that an archive of this description has already, as open to others, is kept as long as the new
// one.
Rc txnList::findArchived(std::u16string_view description, const fileSpec_t& directory, attrib_t& attrib,
                         std::uint64_t& id) {
    if (description.empty() || !sessTestFuncMap(*session_, ServerFunction::archiveExpiration)) return {};
    FoundVersion version;
    const auto waited = tlLockSessionTimed();
    const Rc rc = SessionKeeper(session_, restartNotify()).run([&] {
        return hlQryNewestArchive(
            *session_, {.spec = directory, .objType = ObjType::directory, .description = description},
            version);
    });
    id = fioHasOtherRights(version.attrib, attrib) ? 0 : version.record.objId;
    if (id != 0) keepMarks(version.attrib, attrib);
    return rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

// Of one alone nobody has looked at those above it, nor which one it is when others may have its name by now.
void txnList::tlAddKnownDir(const fileSpec_t& directory) {
    auto& known = knownDirs_[directory.fsID];
    const std::u16string path = directory.hl.str().append(directory.ll);
    const std::u16string above = path.substr(0, path.rfind(directory.space->dirDelimiter));
    if (above.size() >= 2 && !known.contains(keyOf(directory, above))) return;
    std::u16string top;
    const std::optional<std::size_t> part = heldPart(directory, top);
    if (part == 0 && !directory.ll.empty()) return;
    known.try_emplace(keyOf(directory, path), part ? directory.folder->facts().stx_ino : 0);
}

}  // namespace zar
