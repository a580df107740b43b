// Drives, as the File System Writer has them. A backup of one holds the image of the volume that it lies on,
// beside the documents of the component, and comes back onto a volume or into a file. Nobody need stop for
// that: a volume is replaced only where it is not in use.
#pragma once

#include <string_view>

#include "backup/groups/component_files.h"
#include "image/image_backup.h"
#include "snapshot/offloaded_backup.h"

namespace zar {

struct RestoreKinds;

class DriveBackup final : public ComponentFileKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Rc prepare(baProducerCtx& ctx, baSpec& spec) override { return image_.prepare(ctx, spec); }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override;
    Rc send(txnConCtx& ctx, txnSpec& spec) override;
    Rc tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) override;
    std::unique_ptr<ObjectSource> sourceOf(const TxnItem& item) override { return image_.sourceOf(item); }

private:
    ImageBackup image_;
};

// The request that sends a volume, and the documents of its component.
baSpec requestOfDrive(const fileSpec_t& volume, ObjEnumRequest own);

// For another machine, which sends the image in place of this one.
Rc lendDrive(const baSpec& spec, std::vector<LentFiles>& lent);

// The volume that a drive or a folder stands for: "D:", "\\PC1\D$". The name of a volume, or of a file, means
// itself. rc::volumeMissing where no volume is mounted.
Rc findVolume(std::u16string_view place, fileSpec_t& volume);

// rc::systemVolume for the one that this system runs from, by whatever name.
Rc refuseSystemVolume(std::u16string_view place);

}  // namespace zar
