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
#include "base/trace/trace_diagnostics.h"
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
    std::unordered_set<std::u16string>& known = knownDirs_[fileSpec.fsID];
    if (known.contains(keyOf(fileSpec, path))) return {};

    const BindRulesPtr rules = session_->policy->rules();
    const bool archive = listKind_ == ListKind::archive;
    const char16_t delimiter = fileSpec.space->dirDelimiter;
    std::vector<DirectoryAbove> directories;
    for (std::size_t end = 0; end != std::u16string::npos;) {
        end = path.find(delimiter, end + 1);
        const std::u16string above = path.substr(0, end);
        if (above.size() < 2 || !known.insert(keyOf(fileSpec, above)).second) continue;
        DirectoryAbove directory{.spec = fileSpec};
        directory.spec.hl = above;
        directory.spec.ll = SharedText();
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
        // A damaged one looks as if it had been shared otherwise, and is sent again.
        if (above.answer.ok() && version.found() && version.attrib.dep.shareCRC == attrib.dep.shareCRC)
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
    const Rc rc = archive ? tlArchObj(AddCode::archiveDirectory, spec, attrib, directory)
                          : tlBackObj(AddCode::backupDirectory, spec, attrib, directory);
    solveSparse_ = before;
    if (rc.ok()) traceMsg(TR_TXN, 20278);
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
