/*
 * Backs up a volume as one image that shares a group with the documents of its component.
 * requestOfDrive() builds the request, walk() lists the component first and the image after it,
 * and send() and tellServer() choose by AddCode::image between image_ and ComponentFileKind. The
 * extras of the request carry the state between these steps: group and figures in ObjEnumRequest,
 * name, size and snapshot in ImageRequest. findVolume() and refuseSystemVolume() work on names of
 * places, by way of the device mounted there.
 */
#include "vss/drive_images.h"

#include <filesystem>

#include "backup/sending/send_context.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "image/codes.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"
#include "system/codes.h"
#include "system/paths/operands.h"
#include "vss/codes.h"

namespace zar {
namespace {

// "D:" and "\\PC1\D$" are the directories that the drives stand for.
std::u16string rootOf(std::u16string_view place) {
    std::u16string root(place);
    if (root.ends_with(u':') || root.ends_with(u'$')) root += u'\\';
    return root;
}

}  // namespace

void DriveBackup::join(BackupKinds& backups, RestoreKinds&) {
    backups.kinds[RequestType::vssImage] = this;
}

Rc DriveBackup::walk(baProducerCtx& ctx, baSpec& spec) {
    const fileSpec_t volume = spec.fileSpec;
    const Rc rc = psBaObjEnum(ctx, spec);
    // The enumeration gets the same spec, so the volume is put back before image_.walk() reads it,
    // whatever was left there.
    spec.fileSpec = volume;
    const bool isSent = spec.extras.find<OffloadedRequest>() != nullptr;  // by another machine
    if (rc.failed() || isSent) return rc;
    const ObjEnumRequest& own = spec.extras.get<ObjEnumRequest>();
    own.figures->front() = {
        .objects = 1, .bytes = spec.extras.get<ImageRequest>().attrib.fileSize, .sent = 1};
    ctx.list.tlSetGroup(own.components.front().groupId);
    const Rc walked = image_.walk(ctx, spec);
    // Reset even when the image failed, or what is listed next would fall into this component's
    // group.
    ctx.list.tlSetGroup(0);
    return walked;
}

Rc DriveBackup::send(txnConCtx& ctx, txnSpec& spec) {
    // The first item decides for the whole transaction; tellServer() decides for each item.
    const bool hasImage = !spec.items.empty() && spec.items.front().kind == AddCode::image;
    return hasImage ? image_.send(ctx, spec) : ComponentFileKind::send(ctx, spec);
}

Rc DriveBackup::tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) {
    return item.kind == AddCode::image ? image_.tellServer(context, item, header)
                                       : ComponentFileKind::tellServer(context, item, header);
}

baSpec requestOfDrive(const fileSpec_t& volume, ObjEnumRequest own) {
    baSpec request = baInitSpec(volume, RequestType::vssImage);
    FileSpaceFacts& space = request.fileSpec.space.edit();
    space.origFsName = own.fsName;
    space.fsCSType = 1;
    request.fileSpec.fsID = own.fsID;
    request.solveSparse = false;
    // Must come before `own` is moved from below; its components must not be empty.
    request.extras.get<ImageRequest>().name = own.components.front().componentName;
    request.extras.get<ObjEnumRequest>() = std::move(own);
    return request;
}

Rc lendDrive(const baSpec& spec, std::vector<LentFiles>& lent) {
    const ImageRequest* const image = spec.extras.find<ImageRequest>();
    if (!image || !image->snapshot) return rc::providerMissing;
    const fileSpec_t& volume = spec.fileSpec;
    LentFiles& one =
        lent.emplace_back(volume.fs.str(), volume.hl.str(), volume.ll.str(), false, std::string());
    return image->snapshot->lend(one.snapshot);
}

Rc findVolume(std::u16string_view place, fileSpec_t& volume) {
    const LinuxPath path(rootOf(place));
    std::error_code error;
    if (path.error()) return rc::volumeMissing;
    // What is no directory is parsed as given, without the backslash that rootOf() may have added.
    if (!std::filesystem::is_directory(path.view(), error)) return parseBackOperand(place, volume);
    const std::string device = deviceMountedAt(std::string(path.view()));
    return device.empty() ? rc::volumeMissing : parseBackOperand(pathMap().toWindows(device), volume);
}

Rc refuseSystemVolume(std::u16string_view place) {
    const LinuxPath path(rootOf(place));
    const std::string device = deviceMountedAt("/");
    std::error_code error;
    // equivalent() compares what the names lead to, not their text, so another path to the same
    // device is recognised.
    const bool isSystem =
        path.view() == "/" || (!device.empty() && std::filesystem::equivalent(path.view(), device, error));
    return isSystem ? rc::systemVolume : Rc();
}

}  // namespace zar
