// Files between two images of a volume: backups that send what has changed since the last one, and
// restores that bring it to the image.
#pragma once

#include <vector>

#include "backup/backup_spec.h"
#include "image/image_records.h"
#include "restore/restore_object.h"

namespace zar {

// Makes requests for files of a mounted volume: what has changed since its last image, and `lists` for a run
// of its own when those are stored, which say what is gone: a file may have got another name. Without an
// image that tells its moment, or of a volume that is mounted elsewhere now, they become one for an image.
// `isListed`: it is known what the image holds; else dates alone decide, and deletions and the content of
// folders that were moved are missed. rc::volumeMissing for a device that is not mounted.
Rc baIncrByImageDate(SessionObject& session, const fileSpec_t& volume, std::vector<baSpec>& requests,
                     std::vector<baSpec>& lists, bool& isListed);

// Among the extras of a restore request: the files follow the image.
struct FilesAfterImage {
    bool deletes = false;  // what the server knows to have been deleted since the image goes as well
};
// `device` has the image already, which was made of a mounted volume. A Linux path.
Rc restoreFilesAfterImage(restoreObj& restObj, const restoreSpec& spec, const piImgQueryResp& image,
                          const std::string& device, const FilesAfterImage& wanted);

}  // namespace zar
