// Images of whole volumes, of those on file servers, too. The room joins the runs of backup and restore with
// them, and knows where the plug-in lies that reads and writes volumes.
#pragma once

#include "image/image_backup.h"
#include "image/image_restore.h"
#include "image/nas/nas_images.h"

namespace zar {

class ImageKinds {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

private:
    ImageBackup backup_;
    ImageRestore restore_;
    DeleteImages delete_;
    NasBackup nasBackup_;
    NasRestore nasRestore_;
    OperationFollowing following_;
};

}  // namespace zar
