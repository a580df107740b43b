#include "image/image_callback.h"

#include <utility>

#include "backup/backup_controller.h"
#include "backup/object_news.h"
#include "base/codes.h"
#include "base/messages/global_rc.h"
#include "base/trace/trace.h"
#include "filespace/attribute_updates.h"
#include "image/codes.h"
#include "image/image_object.h"
#include "session/session_check.h"
#include "status/return_code_messages.h"

namespace zar {
namespace {

// clang-format off
enum class Event : std::uint32_t {
    progress = 0, destinationLarger = 1, counted = 5, starts = 8, waits = 9, status = 10, failed = 11,
    remoteOperation = 12, number = 13, counters = 14, saveTimeStamp = 15,
};
// clang-format on

RemoteOperation operationOf(const piImgCallbackMsg& message, std::u16string_view fileSpace) {
    RemoteOperation told;
    const auto* const given = reinterpret_cast<const piImgRemoteOperation*>(message.value);
    if (!given) return told;
    told.code = given->processId;
    told.date = dateIn(given->startTime);
    told.flags = {given->moverType, given->operationType};
    told.texts[0] = fileSpace;
    told.value = given->size.value();
    told.moreFlags = {given->state, given->result, 0};
    return told;
}

void raiseProcessCode(const piImgCallbackMsg& message) {
    constexpr std::int16_t byReturnCode = 1112;
    if (message.message != byReturnCode) {
        if (message.message != 0)
            raiseGlobalRC(MessageNumber::computed(static_cast<std::uint32_t>(message.message)));
    } else if (message.rc != 0) {
        raiseGlobalRC(QzcRCMap::ccMap(Rc(message.rc)));
    }
}

}  // namespace

Rc tellOfBackup(txnConCtx& ctx, txnSpec& spec, const piImgCallbackMsg& message) {
    TxnItem& item = spec.items.front();
    QzcTaskletStatus& tasklet = *ctx.tasklet;
    switch (static_cast<Event>(message.type)) {
        case Event::counted:
            item.bytes.read += message.read;
            item.bytes.sent += message.sent;
            [[fallthrough]];
        case Event::progress:  // from whatever thread reads; people hear of the bytes as they are sent
            return ctx.controller.bacIsAborted() ? rc::abortedByUser : rc::success;
        case Event::starts:
            // The whole volume was planned.
            tasklet.plan(message.objectSize - item.attrib.fileSize);
            item.attrib.fileSize = message.objectSize;
            return {};
        case Event::waits: {
            if (std::exchange(ctx.mountAsked, true)) return {};
            BackupEvent event = eventOf(item, spec.funcSpec.get());
            event.result = 1;  // only shown: the plug-in waits whatever people say
            (void)tasklet.ccBackStatusCallbackRoutine(BackupNews::waiting, event);
            return {};
        }
        case Event::status:
        case Event::number: {
            StatusChange change;
            change.to = message.type == 10 ? StatusChange::To::operationPrepares : StatusChange::To::text;
            change.spec = &item.fileSpec;
            change.largeNumber = message.value;
            return tasklet.ccMsgStatus(change);
        }
        case Event::failed:
            return rc::abortedByUser;
        case Event::remoteOperation:
            return tasklet.ccMsgRemoteOperation(operationOf(message, item.fileSpec.fs));
        case Event::counters: {
            item.bytes.read += message.read;
            auto& counters = item.extras.get<TransferCounters>();
            if (message.hasDedup) {
                counters.dedup = {counters.dedup[0] + 1, counters.dedup[1] + message.dedup[0],
                                  counters.dedup[2] + message.dedup[1], counters.dedup[3] + message.dedup[2],
                                  counters.dedup[4] + message.dedup[3]};
                item.bytes.sent = message.dedup[4] ? message.dedup[4] : message.dedup[1];
            } else {
                item.bytes.sent += message.sent;
            }
            counters.lanFree[0] += message.lanFree;
            return {};
        }
        case Event::saveTimeStamp: {
            Rc rc = CheckSession2(*ctx.session, reopenNews(ctx.tasklet));
            if (rc.ok())
                rc =
                    fsUpdateAndQuery(*ctx.session, item.fileSpec.fsID, item.fileSpec.fs, fsUpdate::fullImage);
            ZAR_TRACE(TR_IMAGE, "ImageCallback(): the time stamp was saved, rc = %d.", rc);
            return {};
        }
        default:
            return {};
    }
}

Rc tellOfRestore(restoreObj& restObj, piImgCallbackMsg& message, bool noPrompt, bool& toldOfWaiting) {
    switch (static_cast<Event>(message.type)) {
        case Event::progress:
        case Event::status:
            return restObj.report(RestoreNews::progress, {}, message.processed);
        case Event::destinationLarger:
            if (noPrompt || testFlag(TEST_IMAGENOPROMPT)) return {};
            return restObj.report(RestoreNews::destinationLarger, {}, message.processed);
        case Event::starts:
            (void)restObj.report(RestoreNews::restoring, {}, message.objectSize);
            return {};
        case Event::waits:
            // The plug-in says so as long as it waits.
            return std::exchange(toldOfWaiting, true) ? Rc() : restObj.report(RestoreNews::waiting);
        case Event::failed:
            return rc::abortedByUser;
        case Event::remoteOperation:
            restObj.notifyInfo.remoteOperation = operationOf(message, restObj.notifyInfo.source.fs);
            (void)restObj.report(RestoreNews::remoteOperation);
            return {};
        case Event::number:
            restObj.notifyInfo.largeNumber = message.value;
            return restObj.report(RestoreNews::statusMessage);
        case Event::counters:
            if (message.lanFree == 0) return {};
            restObj.notifyInfo.lanFree[0] = message.lanFree;
            (void)restObj.report(RestoreNews::lanFreeStats);
            return {};
        default:
            return {};
    }
}

void ImageCallback(piImgCallbackMsg* message, piImgCallbackResp* answer) {
    const auto* const image = reinterpret_cast<const ImageObject*>(message->imageObject);
    raiseProcessCode(*message);
    if (image && image->group != 0 && static_cast<Event>(message->type) == Event::destinationLarger)
        message->rc = static_cast<std::int16_t>(rc::driveOfOtherSize.number());  // people are told below
    const Rc rc = image && image->news ? image->news(*message) : rc::success;
    if (rc.failed()) ZAR_TRACE(TR_IMAGE, "Action Aborted because or rc = %d from user", rc);
    answer->version = 1;
    answer->action = rc.failed();
}

}  // namespace zar
