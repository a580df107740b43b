#include "backup/object_news.h"

#include <algorithm>

#include "backup/backup_kind.h"
#include "backup/unreadable_folders.h"
#include "filespace/codes.h"
#include "filespace/server_corr_table.h"
#include "reduction/subfile/delta_object.h"

namespace zar {

BackupEvent eventOf(const TxnItem& item, funcSpecInfo* funcSpec) {
    BackupEvent event;
    event.action = item.kind;
    event.spec = &item.fileSpec;
    event.size = item.attrib.fileSize;
    event.objectType = item.attrib.type;
    event.result = item.status;
    event.encrypted = item.encryption.on();
    event.inFileList = item.fileSpec.fileListEntry;
    event.systemObject = item.fileSpec.systemObject;
    event.changedWhileRead = item.changedWhileRead;
    event.count = item.retries;
    event.secondCount = item.changeRetries;
    event.bytesPreCompress = item.bytes.read;
    event.bytesPostCompress = item.bytes.sent;
    if (const auto* counters = item.extras.find<TransferCounters>()) {
        event.lanFree = counters->lanFree;
        event.dedupExtents = counters->dedup[0];
        std::copy(counters->dedup.begin() + 1, counters->dedup.end(), event.dedup.begin());
    }
    if (const auto* subfile = item.extras.find<SubfileState>(); subfile && subfile->sent) {
        event.subfile = subfile->sent->isDelta();
        event.deltaSize = subfile->sent->deltaSize();
    }
    event.fullSize = item.attrib.fileSize;
    if (funcSpec) {
        noteRequest(event, funcSpec->request.opType);
        event.ofJournal = funcSpec->request.journaled;
        event.requestFailures = &funcSpec->failCount;
    }
    return event;
}

void noteRequest(BackupEvent& event, RequestType type) {
    event.ofDifferences = type == RequestType::snapDiff;
    event.ofVolume = type == RequestType::vssImage;
}

BackupEvent eventOf(const fileSpec_t& fileSpec, const attrib_t& attrib) {
    BackupEvent event;
    event.spec = &fileSpec;
    event.objectType = attrib.type;
    event.size = attrib.fileSize;
    return event;
}

void reportInspected(QzcTaskletStatus& tasklet, const fileSpec_t& fileSpec, const attrib_t& attrib) {
    (void)tasklet.ccBackStatusCallbackRoutine(BackupNews::inspected, eventOf(fileSpec, attrib));
}

Rc reportFailed(QzcTaskletStatus& tasklet, funcSpecInfo* funcSpec, const fileSpec_t& fileSpec, Rc why,
                const attrib_t* attrib) {
    if (funcSpec && fileSpec.ll.empty() && UnreadableFolders::areToldOf(funcSpec->request, fileSpec, why))
        return {};
    BackupEvent event = attrib ? eventOf(fileSpec, *attrib) : BackupEvent();
    event.action = AddCode::backupFile;
    event.spec = &fileSpec;
    event.result = why;
    event.inFileList = fileSpec.fileListEntry;
    event.systemObject = fileSpec.systemObject;
    if (funcSpec) {
        noteRequest(event, funcSpec->request.opType);
        event.requestFailures = &funcSpec->failCount;
        if (why == rc::fileSpaceWaits && funcSpec->request.srvCorrTable)
            if (const auto atServer = funcSpec->request.srvCorrTable->ctFindCorrItem(fileSpec.fsID))
                event.detail = atServer->failOverWriteDelay;
        noteLeftOut(funcSpec, fileSpec, why);
    }
    return tasklet.ccBackStatusCallbackRoutine(BackupNews::failed, event);
}

Rc reportFailed(QzcTaskletStatus& tasklet, funcSpecInfo* funcSpec, const TxnItem& item) {
    noteLeftOut(funcSpec, item.fileSpec, item.status);
    return tasklet.ccBackStatusCallbackRoutine(BackupNews::failed, eventOf(item, funcSpec));
}

void noteLeftOut(const funcSpecInfo* funcSpec, const fileSpec_t& fileSpec, Rc why) {
    if (!funcSpec) return;
    for (ObjectFollower* follower : backupKinds().followers) follower->leftOut(*funcSpec, fileSpec, why);
}

Rc tellText(QzcTaskletStatus& tasklet, std::u16string_view text, const fileSpec_t* spec,
            StatusChange::To about) {
    StatusChange news;
    news.to = about;
    news.spec = spec;
    news.text = text;
    return tasklet.ccMsgStatus(news);
}

RestartNotify reopenNews(std::shared_ptr<QzcTaskletStatus> tasklet) {
    return [tasklet = std::move(tasklet)](SessionObject&, RestartEvent event, std::u16string_view timeLeft) {
        constexpr BackupNews news[] = {BackupNews::reopenBegins, BackupNews::reopenTells,
                                       BackupNews::reopenWaits, BackupNews::reopenSucceeded,
                                       BackupNews::reopenFailed};
        BackupEvent told;
        told.reason = timeLeft;
        return tasklet->ccBackStatusCallbackRoutine(news[static_cast<int>(event) - 1], told);
    };
}

}  // namespace zar
