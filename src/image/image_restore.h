// Brings images of volumes back: onto the volume, another device, or into a file. The image plug-in
// writes them. Before that it refuses a volume: rc::imageVolumeLocked or rc::destinationTooSmall.
#pragma once

#include <memory>

#include "archive/listed_kinds.h"
#include "image/image_object.h"
#include "restore/restore_kind.h"

namespace zar {

// Among a request's extras: an image that belongs to a group.
struct GroupedImage {
    std::uint64_t leader = 0;
    std::u16string component = {};  // whose image it is, for people
};

class ImageRestore final : public RestoreKind {
public:
    Rc setUp(restoreObj& restObj, restoreSpec& spec) override;
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    std::unique_ptr<ObjectPlace> placeOf(const restListEntry& entry) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

// Images go for good: those of the request's StateSelector, date, or time between two dates.
class DeleteImages final : public DeleteBackups {
public:
    DeleteImages() : DeleteBackups(RestoreNews::groupMemberDeleted) {}
    Rc query(restoreObj& restObj, const restoreSpec& spec, const BackupQuery& question, const Take& take,
             std::size_t& unreadable) override {
        BackupQuery images = question;
        images.objType = ObjType::image;
        return RestoreKind::query(restObj, spec, images, take, unreadable);
    }
};

// Of each volume that was asked about the newest image that fits the request.
Rc chooseImages(const restoreSpec& spec, std::vector<piImgQueryResp>& images);

}  // namespace zar
