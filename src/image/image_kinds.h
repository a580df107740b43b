// What plug-ins save and bring back: whole volumes, file systems of file servers, databases of groupware
// servers. The room joins the runs with them, and knows where the plug-in for volumes lies.
#pragma once

#include "image/folder_volumes.h"
#include "image/groupware/groupware_kinds.h"
#include "image/image_backup.h"
#include "image/image_by_date.h"
#include "image/image_restore.h"
#include "image/nas/nas_images.h"

namespace zar {

class ImageKinds {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

private:
    ImageBackup backup_;
    ImageByDate byDate_;
    FolderVolumesStep folders_;
    ImageRestore restore_;
    DeleteImages delete_;
    NasBackup nasBackup_;
    NasRestore nasRestore_;
    OperationFollowing following_;
    GroupwareBackup groupwareBackup_;
    GroupwareRestore groupwareRestore_;
};

}  // namespace zar
