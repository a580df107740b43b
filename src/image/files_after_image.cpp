#include "image/files_after_image.h"

#include <algorithm>
#include <vector>

#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "image/codes.h"
#include "image/image_object.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "platform/volumes/disks/raw_volume.h"
#include "platform/volumes/file_mount.h"
#include "restore/reconcile.h"
#include "session/conversation/server_clock.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

constexpr std::int64_t dateStep = 2;  // dates of files are compared in such steps

// In the same second there may have been changes behind it.
dsDate shortlyBefore(const dsDate& moment) {
    return dateFromTime(dateToTime(moment) - dateStep);
}

// "C:\\home", as a folder that all that follows lies in.
Rc folderSpec(const std::string& folder, fileSpec_t& spec) {
    std::u16string name = pathMap().toWindows(folder);
    if (!name.ends_with(u'\\')) name += u'\\';
    return parseBackOperand(name, spec);
}

}  // namespace

Rc baIncrByImageDate(SessionObject& session, const fileSpec_t& volume, baSpec& request) {
    const LinuxPath path(fmGetRealFullName(volume));
    RawVolume opened;
    if (path.error() || opened.open(path.c_str(), RawVolume::Access::read)) return rc::volumeMissing;
    const std::optional<MountedFileSystem> mount = opened.mount();
    if (!mount) return rc::volumeMissing;
    const std::string folder = mount->directory.empty() ? "/" : mount->directory;

    Rc rc;
    const std::unique_ptr<ImageObject> image = new_ImageObject(session, ImageUse::query, 0, rc);
    if (!image) return rc;
    image->source = volume;
    std::vector<piImgQueryResp> images;
    rc = image->imgOpen();
    if (rc.ok()) rc = image->imgQueryImageList(images);
    if (rc.failed()) return rc;

    const auto last = std::ranges::max_element(images, {}, [](const auto& one) { return dateIn(one.taken); });
    if (last == images.end() || dateIn(last->taken).isZero() || last->folder != folder) {
        request = baInitSpec(volume, RequestType::image);
        return {};
    }
    fileSpec_t files;
    if (rc = folderSpec(folder, files); rc.failed()) return rc;
    files.ll = u"\\*";
    request = baInitSpec(std::move(files), RequestType::incrByDate);
    request.allNames = request.subdirs = true;
    request.subPath = request.fileSpec.hl.size() > 1;
    request.procRoot = !request.subPath;
    request.dateSince = shortlyBefore(ServerClock(session).toOurClock(dateIn(last->taken)));
    return {};
}

Rc restoreFilesAfterImage(restoreObj& restObj, const restoreSpec& spec, const piImgQueryResp& image,
                          const std::u16string& device, const FilesAfterImage& wanted) {
    const std::string folder = image.folder;
    ZAR_TRACE(TR_IMAGE, "files after the image: of '%s' to '%s'", folder, device);
    if (folder.empty()) return rc::volumeMissing;
    WritableMount mount;
    if (const DWORD error = mount.open(std::string(LinuxPath(device).view()))) return TransWin32Err(error);

    fileSpec_t source = spec.srcFileSpec, place, destination;
    if (const Rc rc = folderSpec(folder, place); rc.failed()) return rc;
    if (const Rc rc = folderSpec(mount.folder(), destination); rc.failed()) return rc;
    source.hl = place.hl;
    source.ll = u"";
    destination.ll = u"";
    const dsDate now = ServerClock(*restObj.sessP).toTheirClock(dateGetCurrent());
    const Rc rc =
        rpPitReconcileAfterImage(restObj, spec.nodeName,
                                 {.source = source,
                                  .destination = destination,
                                  .from = shortlyBefore(dateIn(image.taken)),
                                  .to = spec.pitDate.value_or(dateFromTime(dateToTime(now) + dateStep)),
                                  .deletes = wanted.deletes});
    const DWORD ended = mount.end();
    return rc.ok() && ended ? TransWin32Err(ended) : rc;
}

}  // namespace zar
