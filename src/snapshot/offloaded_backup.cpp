#include "snapshot/offloaded_backup.h"

#include "backup/object_news.h"
#include "base/current.h"
#include "base/log_file.h"
#include "base/messages.h"
#include "object/file_names.h"

namespace zar {
namespace {

constexpr Rc failedThere{5750};

}  // namespace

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

Rc baHandleRemote(const baSpec& spec, const OffloadedRequest& offloaded, const OffloadReports& reports) {
    OffloadClients* const clients = current<OffloadClients>();
    if (!clients) return rc::notOffered;
    std::unique_ptr<OffloadSession> session;
    if (const Rc rc = clients->open(offloaded.target, session); rc.failed()) return rc;
    if (offloaded.documents)
        if (const Rc rc = offloaded.documents->sendOnce(*session); rc.failed()) return rc;
    if (const Rc rc = session->askForBackup(spec); rc.failed()) return rc;

    bool aborted = false;
    Rc result;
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
                result = failedThere;
                const fileSpec_t object = fmNewFileSpec(answer.fileSpace, answer.hl, answer.ll);
                (void)errorLogWrite(nlMsgTextW(5281, offloaded.target.node, offloaded.target.address,
                                               answer.hl, answer.ll, answer.result));
                note(reports.failed(object, answer.result));
                break;
            }
            case OffloadAnswer::Kind::progress:
                note(reports.sent(answer.bytes));
                break;
            case OffloadAnswer::Kind::texts:
                for (const std::u16string& text : answer.texts) note(reports.text(text));
                break;
            case OffloadAnswer::Kind::ended:
                if (aborted) return rc::abortedByUser;
                if (answer.result.ok()) return result;
                note(reports.failed(spec.fileSpec, answer.result));
                return failedThere;
        }
    }
}

void OffloadStep::join(BackupKinds& backups, RestoreKinds&) {
    backups.steps.push_back(this);
}

bool OffloadStep::walks(baProducerCtx& ctx, baSpec& spec, Rc& result) {
    const auto* const offloaded = spec.extras.find<OffloadedRequest>();
    if (!offloaded) return false;
    QzcTaskletStatus& tasklet = *ctx.tasklet;
    const OffloadReports reports{
        .failed =
            [&](const fileSpec_t& object, Rc why) {
                return reportFailed(tasklet, ctx.list.tlGetFuncSpecInfo().get(), object, why);
            },
        .text = [&](std::u16string_view text) { return tellText(tasklet, text); },
        .sent = [&](std::uint64_t bytes) { return tasklet.ccMsgTimer({.bytes = bytes}); },
    };
    result = baHandleRemote(spec, *offloaded, reports);
    spec.requestDone = true;
    return true;
}

}  // namespace zar
