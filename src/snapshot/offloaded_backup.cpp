/*
 * Lets another client back up files from snapshots taken here. A request is marked when it is
 * queued, with the target and the rules among its extras. When its turn to be walked comes, its
 * files are paired with lent snapshots. A session with the other client is then opened, sends the
 * set's documents if there are some, asks for the backup and is read answer by answer until the
 * end. What is heard goes through callbacks to the tasklet of this run, and their answers can ask
 * the other side to stop.
 */
#include "snapshot/offloaded_backup.h"

#include <algorithm>
#include <iterator>

#include "backup/object_news.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace_flags.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "options/statements/statement_display.h"
#include "options/table/option_display.h"
#include "options/table/option_use.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/lent_snapshot.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "snapshot/codes.h"
#include "snapshot/request_snapshot.h"
#include "snapshot/snapshot_control.h"
#include "system/codes.h"

namespace zar {

// The lock is held during the whole transfer, so a second request of the set waits and then gets
// the stored result, be it good or bad. The first file that fails ends the sending. A set without
// files succeeds.
Rc OffloadDocuments::sendOnce(OffloadSession& session) {
    const std::lock_guard lock(mutex_);
    if (result_) return *result_;
    Rc rc;
    for (const auto& [local, remote] : files_) {
        rc = session.putFile(local, remote);
        if (rc.ok()) continue;
        (void)errorLogWrite(nlMsgTextW(5255, local, remote));
        break;
    }
    return *(result_ = rc);
}

namespace {

// The documents go before the request, so a failure there means that no backup is asked for.
// Failures of the session itself return at once; those of single objects are gathered in `result`
// until the other client says that it has ended.
Rc followRemote(const baSpec& spec, const OffloadedRequest& offloaded, const OffloadReports& reports) {
    OffloadClients* const clients = current<OffloadClients>();
    if (!clients) return rc::notOffered;
    std::unique_ptr<OffloadSession> session;
    if (const Rc rc = clients->open(offloaded.target, session); rc.failed()) return rc;
    if (offloaded.documents)
        if (const Rc rc = offloaded.documents->sendOnce(*session); rc.failed()) return rc;
    if (const Rc rc = session->askForBackup(spec); rc.failed()) return rc;

    // Once set, this stays set. It does not end the loop: the other client hears of it at its next
    // mayItGoOn, and reading goes on until `ended`.
    bool aborted = false;
    Rc result;
    // Of what the reports answer, rc::abortedByUser alone counts; other failures to report do not
    // disturb the backup.
    const auto note = [&](Rc answer) { aborted = aborted || answer == rc::abortedByUser; };
    while (true) {
        OffloadAnswer answer;
        if (const Rc rc = session->next(answer); rc.failed()) return rc;
        switch (answer.kind) {
            case OffloadAnswer::Kind::mayItGoOn:
                if (const Rc rc = session->goOn(!aborted); rc.failed()) return rc;
                break;
            case OffloadAnswer::Kind::object: {
                if (answer.result.ok()) break;
                // Every home has some pipes.
                if (answer.result == rc::notDiskFile && answer.ll != spec.fileSpec.ll.str()) break;
                // rc::notDiskFile comes this far only when the object's ll equals that of the
                // request, so a pipe that was merely met on the way is no failure. The value stays
                // though later objects succeed, and is returned even if the backup ends well.
                result = rc::offloadFailed;
                const fileSpec_t object = fmNewFileSpec(answer.fileSpace, answer.hl, answer.ll);
                (void)errorLogWrite(nlMsgTextW(5281, offloaded.target.node, offloaded.target.address,
                                               answer.hl, answer.ll, answer.result));
                note(reports.failed(object, answer.result));
                break;
            }
            case OffloadAnswer::Kind::progress:
                note(reports.sent(answer.bytes));
                break;
            case OffloadAnswer::Kind::component:
                if (reports.component) reports.component(answer.figures);
                break;
            case OffloadAnswer::Kind::texts:
                for (const std::u16string& text : answer.texts) note(reports.text(text));
                break;
            case OffloadAnswer::Kind::ended:
                // The order matters: a stop by people outweighs whatever result came with the end.
                // A good end still yields rc::offloadFailed if an object failed before. Another
                // code, such as rc::diskFull, is reported once against the request's own name,
                // whereas rc::offloadFailed is passed on without a further report.
                if (aborted) return rc::abortedByUser;
                if (answer.result.ok()) return result;
                if (answer.result != rc::offloadFailed) note(reports.failed(spec.fileSpec, answer.result));
                return rc::offloadFailed;
        }
    }
}

}  // namespace

// A lost line to the other client is none to the server: people would look there.
Rc baHandleRemote(const baSpec& spec, const OffloadedRequest& offloaded, const OffloadReports& reports) {
    // With this flag value success is returned before a session is opened, so neither documents
    // nor request leave this machine.
    constexpr std::int64_t onlySnapshot = 3;
    if (testFlagNumber(TEST_VSSEXPIMP) == onlySnapshot) {
        (void)errorLogWrite(u"baHandleRemote(): VSSEXPIMP TESTFLAG - bypassing offload.");
        return {};
    }
    const Rc rc = followRemote(spec, offloaded, reports);
    // Other codes pass unchanged. A communication failure, be it from opening, sending or reading,
    // becomes a text for people and rc::offloadFailed, so callers do not take it for a loss of
    // their own session.
    if (!isCommFailure(rc)) return rc;
    const Rc told = reports.text(nlMsgTextW(17620, offloaded.target.node));
    return told == rc::abortedByUser ? told : rc::offloadFailed;
}

namespace {

// Fills `text` with what the other client needs to read the folder from the snapshot.
Rc lend(const snapVolEntry& volume, std::u16string_view folder, std::string& text) {
    const LinuxPath path(folder);
    // The root is handed over as an empty path, not as "/".
    const DWORD error =
        lendSnapshot(toUtf8(volume.snapshotName), std::string(path.view() == "/" ? "" : path.view()), text);
    return error == ERROR_NOT_SUPPORTED ? rc::providerMissing : TransWin32Err(error);
}

// Needs a SnapshotRequest among the extras, which queued() asks for. The first volume of it is
// taken as the one that holds the folder.
Rc lendFolder(const baSpec& spec, std::vector<LentFiles>& lent) {
    const SnapshotRequest& own = *spec.extras.find<SnapshotRequest>();
    if (own.volumes.empty()) return rc::providerMissing;
    const fileSpec_t& folder = spec.fileSpec;
    LentFiles& files = lent.emplace_back(fmGetRealFsName(folder).str(), folder.hl.str(), folder.ll.str(),
                                         spec.subdirs, std::string());
    // The entry is already in the list and gets its snapshot text in place; if that fails, the
    // caller drops the request by the code returned.
    return lend(own.volumes.front(), readFolder(spec), files.snapshot);
}

// The files of the first one: others are documents.
Rc lendComponent(const baSpec& spec, const ObjEnumRequest& components, std::vector<LentFiles>& lent) {
    // Expects at least one component. Every file description of the first one becomes an entry,
    // and the first that cannot be placed or lent ends the work.
    const SnapshotRequest& own = *spec.extras.find<SnapshotRequest>();
    for (const VssFiledesc& files : components.components.front().fileList) {
        fileSpec_t place;
        if (const Rc rc = placeOf(files, place); rc.failed()) return rc;
        // Taken before lead() is handed `place`: the volume is looked up by this name, and the
        // other client is told it.
        const std::u16string fileSpace = place.fs.str();
        if (const Rc rc = components.lead(spec, place); rc.failed()) return rc;
        const auto volume = std::ranges::find(own.volumes, fileSpace, &snapVolEntry::volumeName);
        if (volume == own.volumes.end()) return rc::providerMissing;
        // The first two characters, the drive, are cut off, as the file space stands for them:
        // path `C:\data` with filespec `*.mdb` gives `\data` and `\*.mdb`. The path must have at
        // least two characters. lend() below still gets it whole.
        LentFiles& one = lent.emplace_back(fileSpace, files.path.substr(2), u'\\' + files.filespec,
                                           files.recursive, std::string());
        if (const Rc rc = lend(*volume, files.path, one.snapshot); rc.failed()) return rc;
    }
    return {};
}

}  // namespace

// Takes part in backups, not in restores. The list gets the address of this object, which
// therefore has to outlive its use there.
void OffloadStep::join(BackupKinds& backups, RestoreKinds&) {
    backups.steps.push_back(this);
}

Rc OffloadStep::queued(baSpec& spec, SessionObject& session) {
    const Options options = session.options();
    // Groups and images go to the other client only if their maker has already put an
    // OffloadedRequest there; the three file backups need nothing but the option. Requests with a
    // file list stay here.
    const bool mayBe =
        isOneOf(spec.opType, RequestType::vssGroup, RequestType::vssImage)
            ? spec.extras.find<OffloadedRequest>() != nullptr
            : isOneOf(spec.opType, RequestType::incremental, RequestType::incrByDate, RequestType::selective);
    if (options->offloadNodeName.empty() || spec.extras.find<FileListRequest>() || !mayBe) return {};
    OffloadedRequest& request = spec.extras.get<OffloadedRequest>();
    // A request that brings its own `lend` finds its snapshot by that, so its own is not marked as
    // lent.
    spec.extras.get<SnapshotRequest>().isLent = !request.lend;
    request.target = {.node = options->offloadNodeName, .server = session.attr.serverName};
    request.node = session.attr.names.node();
    // The include and exclude statements come first, then the reader's options are appended to the
    // same list.
    request.rules = mxStatementLines(*options);
    std::ranges::move(optLinesOf(*options, optionBy::reader), std::back_inserter(request.rules));
    return {};
}

// True means that `result` is final and nothing is left to walk here; false leaves the walk to
// this machine, either for the whole request or for the rest of its components.
bool OffloadStep::walks(baProducerCtx& ctx, baSpec& spec, Rc& result) {
    auto* const offloaded = spec.extras.find<OffloadedRequest>();
    if (!offloaded) return false;
    auto* const components = spec.extras.find<ObjEnumRequest>();
    // Emptied first, for the finders append: a second walk would otherwise send the files twice.
    offloaded->files.clear();
    result = offloaded->lend ? offloaded->lend(spec, offloaded->files)
             : components    ? lendComponent(spec, *components, offloaded->files)
                             : lendFolder(spec, offloaded->files);
    if (result.failed()) return true;
    QzcTaskletStatus& tasklet = *ctx.tasklet;
    const OffloadReports reports{
        .failed =
            [&](const fileSpec_t& object, Rc why) {
                return reportFailed(tasklet, ctx.list.tlGetFuncSpecInfo().get(), object, why);
            },
        .text = [&](std::u16string_view text) { return tellText(tasklet, text); },
        .sent = [&](std::uint64_t bytes) { return tasklet.ccMsgTimer({.bytes = bytes}); },
        .component = [&](const ObjEnumRequest::Figures& figures) { components->figures->push_back(figures); },
    };
    // The callbacks refer to locals of this method, which is enough since the call returns after
    // the last report.
    result = baHandleRemote(spec, *offloaded, reports);
    spec.requestDone = true;
    if (!components || result.failed()) return true;
    // A component that was backed up without figures cannot be accounted for, so success turns
    // into rc::systemError.
    if (components->figures->empty()) return result = rc::systemError, true;
    // The first component is done by the other client. With it gone, the walk that follows here
    // meets just the remaining ones.
    components->components.erase(components->components.begin());
    return false;  // the documents
}

}  // namespace zar
