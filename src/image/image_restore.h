// Brings images of volumes back: onto the volume, another device, or into a file. The image plug-in
// writes them. It refuses a volume that is in use (4190) or too small (4184) before anything is written.
#pragma once

#include <memory>

#include "image/image_object.h"
#include "restore/restore_kind.h"

namespace zar {

class ImageRestore final : public RestoreKind {
public:
    Rc setUp(restoreObj& restObj, restoreSpec& spec) override;
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    std::unique_ptr<ObjectPlace> placeOf(const restListEntry& entry) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

// Of each volume that was asked about the newest image that fits the request.
Rc chooseImages(const restoreSpec& spec, std::vector<piImgQueryResp>& images);

}  // namespace zar
