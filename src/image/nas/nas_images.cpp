/*
 * Starts image backups and restores that a file server carries out itself, and follows them if
 * that was asked for. The plug-in's answer to a start holds a token; monitorProcess() needs it to
 * watch the operation, so it is taken out before success is told. Backups go from
 * NasBackup::send() through nasSelective() to follow(). Restores first look the image up in
 * buildList(), which leaves the NasObject in the request's extras, and process() starts each one
 * and lets go of the object. Failures are reported where they arise, so send() and process()
 * themselves return success.
 */
#include "image/nas/nas_images.h"

#include <algorithm>

#include "backup/object_news.h"
#include "backup/transactions/abort_handling.h"
#include "backup/transactions/consumer_context.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "image/codes.h"
#include "restore/restore_controller.h"
#include "session/session.h"
#include "system/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::uint32_t wholeImage = 13, differentialImage = 14;

// The names under which the server keeps what file servers send.
fileSpec_t imageOf(const fileSpec_t& fileSystem) {
    // Only the file system's name survives from the request; the other two parts are the same for
    // all images.
    fileSpec_t image = fileSystem;
    image.hl = u"/NAS";
    image.ll = u"/IMAGE";
    return image;
}

// The plug-in's first byte says how long it is.
Rc tokenOf(const NasToken& field, OperationToken& token) {
    // The length byte takes one place itself, so a length equal to the field's size would already
    // read past its end. A length of 3 copies the bytes 1 to 3.
    if (field[0] >= sizeof field) return rc::systemError;
    token.assign(field + 1, field + 1 + field[0]);
    return {};
}

// Serves the answers to both backup and restore, which share these field names. Texts 3 to 5 stay
// empty here; nasRestorePick() adds the destination there.
RemoteOperation operationOf(const auto& out) {
    RemoteOperation told;
    told.code = out.processId;
    told.date = dateIn(out.startTime);
    told.flags = {out.moverType, out.operationType};
    std::ranges::copy(out.token, told.block.begin());
    told.texts[0] = textIn(out.fsName);
    told.texts[1] = textIn(out.hl);
    told.texts[2] = textIn(out.ll);
    told.texts[6] = textIn(out.node);
    told.texts[7] = textIn(out.admin);
    told.value = out.size.value();
    told.moreFlags = {out.state, out.result, out.third};
    return told;
}

// Only the node's own server follows its operations.
bool isFollowed(const SessionObject& session, const Extras& extras) {
    // A request without a NasRequest among its extras is not followed: it is done as soon as the
    // file server has begun.
    const NasRequest* const request = extras.find<NasRequest>();
    return request && request->monitored && session.attr.mode == SessionMode::direct;
}

// --- Backups ---

Rc fillRecord(piNasSendIn& in, const NasObject& nas, const nasQueryResp& fileSystem, RequestType type) {
    in.version = 1;
    in.handle = nas.handle();
    // The put() calls share this one code, which is looked at only after the last of them.
    Rc rc;
    put(in.fsName, nas.source.fs, rc);
    put(in.hl, nas.source.hl, rc);
    put(in.ll, nas.source.ll, rc);
    put(in.fsType, textIn(fileSystem.fsType), rc);
    put(in.nasNode, nas.node(), rc);
    in.operation = type == RequestType::nasDifferential ? differentialImage : wholeImage;
    in.occupancy.set(fileSystem.occupancy.value());
    in.capacity.set(fileSystem.capacity.value());
    in.firstValue = nas.firstValue;
    in.secondValue = nas.secondValue;
    return rc;
}

// The file server has begun, or says why it does not.
Rc nasSelective(txnConCtx& ctx, const txnSpec& spec, NasObject& nas, OperationToken& token) {
    const RequestType type = spec.funcSpec->request.opType;
    ZAR_TRACE(TR_NAS, "nasSelective() Verifying %s with the filer", nas.source.fs);
    nas.question = NasQuestion::allFileSystems;
    nasQueryResp fileSystem{};
    // Does more than check: it also fills `fileSystem`, whose type, occupancy and capacity go into
    // the request.
    if (nas.nasIsFileSystemValid(nas.source.fs, fileSystem).failed()) return rc::invalidFileSystem;
    const auto in = std::make_unique<piNasSendIn>();
    const auto out = std::make_unique<piNasSendOut>();
    Rc rc = fillRecord(*in, nas, fileSystem, type);
    ZAR_TRACE(TR_NAS, "nasSelective() %s",
              in->operation == wholeImage ? "Full Image Backup" : "Differential Image Backup");
    if (rc.ok()) rc = nas.ask(nasEntry::send, *in, *out);
    // An answer without a usable token counts as a failed start, since the operation could not be
    // followed.
    if (rc.ok()) rc = tokenOf(out->token, token);
    if (rc.failed()) {
        ZAR_TRACE(TR_NAS, "nasSelective() piNasSend() failed.  rc = %d", rc);
        return rc;
    }
    ZAR_TRACE(TR_NAS, "nasSelective() Remote Backup Started Successfully, process %u", out->processId);
    // The message's own result is returned, so a failure to tell of the operation makes the item
    // fail as well.
    return ctx.tasklet->ccMsgRemoteOperation(operationOf(*out));
}

// Tells of what could not be followed to its end.
Rc follow(txnConCtx& ctx, txnSpec& spec, const OperationToken& token) {
    (void)ctx.tasklet->ccBackStatusCallbackRoutine(BackupNews::started,
                                                   eventOf(spec.items.front(), spec.funcSpec.get()));
    BackupOperationNews news(ctx, spec);
    const Rc rc = monitorProcess(*ctx.session, token, news);
    if (rc.failed()) tlReportFailedObjects(ctx, spec, rc);
    // Success even after a failure, because that was already reported for the objects above; the
    // caller would otherwise have to tell it twice.
    return {};
}

// --- Restores ---

struct FoundNasImage {
    // Carries the opened object from buildList() to process().
    std::shared_ptr<NasObject> nas;
};

// The plug-in reads the names of files as a chain.
struct NasFileRecord {
    char16_t name[1296];
    NasFileRecord* next;
};
// 1296 units are 2592 bytes, and the pointer adds eight. The plug-in walks these records by
// address, so neither part may change.
static_assert(sizeof(NasFileRecord) == 2600);

Rc chainOf(const std::vector<std::u16string>& files, std::vector<NasFileRecord>& chain) {
    // Gets its full size before any address is taken. Growing it later would move the records and
    // leave the `next` pointers hanging.
    chain.resize(files.size());
    Rc rc;
    for (std::size_t i = 0; i < files.size(); ++i) {
        put(chain[i].name, files[i], rc);
        // For two files the first points to the second and the second to null, which ends the
        // chain.
        chain[i].next = i + 1 < files.size() ? &chain[i + 1] : nullptr;
    }
    return rc;
}

Rc fillRecord(piNasGetIn& in, const NasObject& nas) {
    const nasQueryResp& image = nas.info;
    in.version = 1;
    in.handle = nas.handle();
    Rc rc;
    std::ranges::copy(image.fsName, in.fsName);
    put(in.destination, nas.destination.fs, rc);
    put(in.nasNode, nas.node(), rc);
    in.drives[0] = in.drives[1] = u'X';
    in.objectId = image.objectId;
    // Copies only the bytes in use; the rest of the field stays 0 from the caller's make_unique.
    std::copy_n(image.objectInfo, image.objectInfoLength, in.objectInfo);
    in.one1 = in.one2 = 1;
    // NasCallback() turns this number back into the object, so `nas` has to stay at its address as
    // long as messages can come.
    in.nasObject = reinterpret_cast<std::uintptr_t>(&nas);
    in.bufferSize = 262144;
    in.sizeEstimate.set(image.sizeEstimate.value());
    return rc;
}

Rc tellOfRestore(restoreObj& restObj, const piNasCallbackMsg& message) {
    constexpr std::uint32_t progress = 0, restored = 1;
    // The answer to progress goes back to the plug-in and can abort the operation. The one to
    // `restored` is dropped, as there is nothing left to stop.
    if (message.type == progress) return restObj.report(RestoreNews::progress, {}, message.processed.value());
    if (message.type == restored) (void)restObj.report(RestoreNews::restored, {}, message.size.value());
    return {};
}

Rc nasRestorePick(restoreObj& restObj, NasObject& nas, const NasRequest& request, OperationToken& token) {
    nas.question = NasQuestion::allFileSystems;
    nasQueryResp place{};
    // Also fetches the capacity of the destination, which the next check needs.
    if (const Rc rc = nas.nasIsFileSystemValid(nas.destination.fs, place); rc.failed()) {
        ZAR_TRACE(TR_NAS, "Destination file space %s does not exist.", nas.destination.fs);
        return rc;
    }
    // A destination exactly as large as the estimate is accepted.
    if (nas.info.sizeEstimate.value() > place.capacity.value()) {
        ZAR_TRACE(TR_NAS, "%s piNasGet() failed. Destination %s too small.", "nasRestorePick()",
                  nas.destination.fs);
        return rc::destinationTooSmall;
    }
    const auto in = std::make_unique<piNasGetIn>();
    const auto out = std::make_unique<piNasGetOut>();
    std::vector<NasFileRecord> files;
    Rc rc = fillRecord(*in, nas);
    if (rc.ok()) rc = chainOf(request.files, files);
    // The record holds only the address of the chain, which is why `files` is declared out here
    // and outlives the call. No files means null.
    in->fileList = files.empty() ? nullptr : files.data();
    nas.news = [&](const piNasCallbackMsg& message) { return tellOfRestore(restObj, message); };
    if (rc.ok()) rc = nas.call<nasEntry::Get>(nasEntry::get, in.get(), out.get(), &NasCallback);
    if (rc.ok()) rc = tokenOf(out->token, token);
    if (rc.failed()) return rc;
    RemoteOperation& told = restObj.notifyInfo.remoteOperation;
    told = operationOf(*out);
    // The places that operationOf() leaves open: where the image goes, as the plug-in names it.
    told.texts[3] = textIn(out->destFsName);
    told.texts[4] = textIn(out->destHl);
    told.texts[5] = textIn(out->destLl);
    ZAR_TRACE(TR_NAS, "Remote Restore Started Successfully.");
    return restObj.report(RestoreNews::remoteOperation);
}

// Everything that fails is told here, or by who followed the operation.
Rc restoreImage(restoreObj& restObj, const restoreSpec& spec, NasObject& nas) {
    const auto namesOf = [](const fileSpec_t& names) {
        return ObjectNames{names.fs.str(), names.hl.str(), names.ll.str()};
    };
    // The same notifyInfo serves one image after the other, so nothing of the last one may show
    // through.
    restObj.notifyInfo = {};
    restObj.notifyInfo.source = namesOf(nas.source);
    restObj.notifyInfo.destination = namesOf(nas.destination);
    restObj.notifyInfo.hasDestination = spec.destFileSpec.has_value();
    const NasRequest* const request = spec.extras.find<NasRequest>();
    OperationToken token;
    // Without a NasRequest an empty one stands in, which names no single files.
    if (const Rc rc = nasRestorePick(restObj, nas, request ? *request : NasRequest(), token); rc.failed()) {
        (void)restObj.report(RestoreNews::failed, rc);
        return rc;
    }
    // Success means here only that the file server has begun.
    if (!isFollowed(*restObj.sessP, spec.extras)) return {};
    (void)restObj.report(RestoreNews::processingStarts);
    (void)restObj.report(RestoreNews::restoring);
    RestoreOperationNews news(restObj);
    return monitorProcess(*restObj.sessP, token, news);
}

}  // namespace

void NasCallback(piNasCallbackMsg* message, piImgCallbackResp* answer) {
    const auto* const nas = reinterpret_cast<const NasObject*>(message->nasObject);
    // A message without an object, or one that nobody listens to, lets the operation go on.
    const Rc rc = nas && nas->news ? nas->news(*message) : rc::success;
    if (rc.failed()) ZAR_TRACE(TR_NAS, "Action Aborted because or rc = %d from user", rc);
    answer->version = 1;
    // The truth value becomes the number that the plug-in expects: 1 aborts, 0 goes on.
    answer->action = rc.failed();
}

Rc NasBackup::send(txnConCtx& ctx, txnSpec& spec) {
    TxnItem& item = spec.items.front();
    // Changed in the item itself, so that later reports use the server's names, too.
    item.fileSpec = imageOf(item.fileSpec);
    Rc rc;
    OperationToken token;
    // The object lives only as long as this statement. Following needs no more than the token,
    // which was copied out.
    if (const std::unique_ptr<NasObject> nas = openNas(*ctx.session, rc)) {
        nas->source = item.fileSpec;
        rc = nasSelective(ctx, spec, *nas, token);
    }
    if (rc.failed())
        tlReportFailedObjects(ctx, spec, rc);
    else if (isFollowed(*ctx.session, spec.funcSpec->request.extras))
        return follow(ctx, spec, token);
    else
        item.state.finish();  // the file server goes on by itself
    return {};
}

Rc OperationFollowing::send(txnConCtx& ctx, txnSpec& spec) {
    // Follows an operation that is already running: nothing is started, and the token comes from
    // the request.
    const FollowedOperation* const operation = spec.funcSpec->request.extras.find<FollowedOperation>();
    if (operation) return follow(ctx, spec, operation->token);
    tlReportFailedObjects(ctx, spec, rc::systemError);
    return {};
}

Rc NasRestore::buildList(restoreObj& restObj, restoreSpec& spec) {
    Rc rc;
    std::shared_ptr<NasObject> nas = openNas(*restObj.sessP, rc);
    if (!nas) return rc;
    nas->source = imageOf(spec.srcFileSpec);
    // Without a destination the image goes back to where it came from.
    nas->destination = imageOf(spec.destFileSpec.value_or(spec.srcFileSpec));
    nas->inactive = spec.inactive;
    nas->pitDate = spec.pitDate;
    rc = nas->nasGetNasInfo();
    if (rc.failed()) return rc;
    // The query can succeed and still find nothing; an object number of 0 says so and ends in
    // abortReason::noMatch.
    spec.objectsAdded = nas->info.objectId.value() != 0;
    if (spec.objectsAdded) spec.extras.get<FoundNasImage>().nas = std::move(nas);
    return spec.objectsAdded ? rc::success : Rc(abortReason::noMatch);
}

Rc NasRestore::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    for (restoreSpec* spec : unit) {
        FoundNasImage* const found = spec->extras.find<FoundNasImage>();
        if (!found || !found->nas) continue;
        const Rc rc = restoreImage(restObj, *spec, *found->nas);
        found->nas.reset();
        // The failure is left with the controller and the loop goes on, so that one image does not
        // keep the others from being restored.
        if (rc.failed() && restObj.shared.controller) restObj.shared.controller->setRunRc(rc);
    }
    return {};
}

}  // namespace zar
