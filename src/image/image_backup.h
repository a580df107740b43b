// Backups of whole volumes, each as one object that the image plug-in reads:
//
//     baSpec request = baInitSpec(volume, RequestType::image);
//     request.extras.get<ImageRequest>().dynamic = true;      read while it is in use
//
// The volume is a device, or a file that holds what a device would, named as a file is.
#pragma once

#include <cstdint>
#include <string>

#include "backup/backup_kind.h"
#include "image/image_object.h"
#include "image/volume_snapshot.h"
#include "options/statements/include_exclude.h"

namespace zar {

// How a volume is read. What is asked for goes before the options.
struct ImageRequest {
    bool dynamic = false;           // as it is, while others write to it
    std::u16string snapshotVolume;  // that shows it as it was; empty: none
    std::uint32_t snapshotValue = 0;
    std::u16string name;  // that people know the volume by, where it has one: "D:"
    bool isLent = false;  // the volume is another machine's: only its snapshot is here

    // Found out by the request's preparation
    std::string device;  // that has the volume now, see volume_names.h
    std::shared_ptr<VolumeSnapshot> snapshot;
    ImageMoment moment;
    std::string folder;  // where it is mounted
    bool isRaw = false;  // it has no file system
    attrib_t attrib;
};

class ImageBackup final : public BackupKind {
public:
    // rc::volumeMissing for a volume that is not there.
    Rc prepare(baProducerCtx& ctx, baSpec& spec) override;
    Rc walk(baProducerCtx& ctx, baSpec& spec) override;
    Rc send(txnConCtx& ctx, txnSpec& spec) override;
    std::unique_ptr<ObjectSource> sourceOf(const TxnItem& item) override;
};

// Fills the record and has the plug-in read the volume. The image object is ready, but not open.
Rc imgSelective(ImageObject& image, const ImageRequest& request);

// What a statement INCLUDE.IMAGE says of the volume, where nobody has said otherwise on the way here.
void GetInclImageOptions(piImgSendIn& in, const ieImageOptions& own, const clientOptions& options);

// The name that INCLUDE.IMAGE and EXCLUDE.IMAGE are matched with: of the folder where the volume is mounted,
// when there is such a line for it, else of its device.
std::u16string imageMatchName(const fileSpec_t& volume, const std::string& folder,
                              const clientOptions& options);

}  // namespace zar
