// Directories above an object. The server takes an object only below directories that it
// knows, so those that it lacks are queued first.

#include "backup/archive_request.h"
#include "backup/groups/group_request.h"
#include "backup/object_news.h"
#include "backup/sending/sent_attributes.h"
#include "backup/transactions/transaction_list.h"
#include "base/codes.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "options/policy/policy_binding.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/codes.h"
#include "verbs/high_level_queries.h"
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

}  // namespace

Rc txnList::SolveSparseTree(const baSpec& spec, const fileSpec_t& fileSpec) {
    const std::u16string path = fileSpec.hl.str();
    if (!solveSparse_ || path.size() < 2) return {};
    const InstrInterval timed(InstrCategory::solveTree);
    std::unordered_set<std::u16string>& known = knownDirs_[fileSpec.fsID];
    if (known.contains(keyOf(fileSpec, path))) return {};

    const char16_t delimiter = fileSpec.space->dirDelimiter;
    for (std::size_t end = 0; end != std::u16string::npos;) {
        end = path.find(delimiter, end + 1);
        const std::u16string above = path.substr(0, end);
        if (above.size() < 2 || !known.insert(keyOf(fileSpec, above)).second) continue;
        fileSpec_t directory = fileSpec;
        directory.hl = above;
        directory.ll = SharedText();
        if (const Rc rc = queueMissingDirectory(spec, std::move(directory)); rc.failed()) return rc;
    }
    return {};
}

Rc txnList::queueMissingDirectory(const baSpec& spec, fileSpec_t directory) {
    attrib_t attrib;
    if (fioGetAttrib(directory, attrib).failed()) return {};  // the object will tell
    const bool archive = listKind_ == ListKind::archive;
    const BindRulesPtr rules = session_->policy->rules();
    pbFileBind(*rules, fmGetRealFullName(directory), attrib,
               archive ? OperationKind::archive : OperationKind::incremental);
    fmSplitLastComponent(directory);

    if (!archive) {
        const GroupRequest* const group = groupToJoin(spec);
        FoundVersion version;
        const auto waited = tlLockSessionTimed();
        const Rc rc = SessionKeeper(session_, restartNotify()).run([&] {
            return hlQryObjList(*session_, {.spec = directory}, memberCheck(group), version);
        });
        if (rc == rc::groupMember) {
            tlAddQueuedId(version.record.objId, group->handle);
            BackupEvent event;
            event.spec = &directory;
            event.objectType = attrib.type;
            (void)tasklet_->ccBackStatusCallbackRoutine(BackupNews::assigned, event);
            (void)tasklet_->ccBackStatusCallbackRoutine(BackupNews::inspected, event);
            return {};
        }
        // A damaged one looks as if it had been shared otherwise, and is sent again.
        if (rc.ok() && version.found() && version.attrib.dep.shareCRC == attrib.dep.shareCRC) return {};
        if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
    }

    std::uint64_t archived = 0;
    if (const ArchiveRequest* const request = spec.extras.find<ArchiveRequest>(); archive && request)
        if (const Rc rc = findArchived(request->description, directory, attrib, archived); rc.failed())
            return rc;
    if (archived != 0) return tlArchObj(AddCode::updateArchivedDirectory, spec, attrib, directory, archived);

    ZAR_TRACE(TR_TXN, "SolveSparseTree: queueing directory %s%s", directory.hl, directory.ll);
    reportInspected(*tasklet_, directory, attrib);
    const bool before = std::exchange(solveSparse_, false);
    const Rc rc = archive ? tlArchObj(AddCode::archiveDirectory, spec, attrib, directory)
                          : tlBackObj(AddCode::backupDirectory, spec, attrib, directory);
    solveSparse_ = before;
    return rc;
}

// A directory that an archive of this description has already is kept as long as the new one.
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
    id = version.record.objId;
    if (id != 0) keepMarks(version.attrib, attrib);
    return rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

void txnList::tlAddKnownDir(const fileSpec_t& directory) {
    knownDirs_[directory.fsID].insert(keyOf(directory, directory.hl.str() + directory.ll.str()));
}

}  // namespace zar
