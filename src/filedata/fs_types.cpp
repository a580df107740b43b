/*
 * Tells the type and flags of the file system below an object, and keeps the answer in FsTypes
 * when the process holds one. Reading and setting get their key from the same volumeOf, so a type
 * that was set is found by later questions.
 */
#include "filedata/fs_types.h"

#include <mutex>

#include "base/codes.h"
#include "base/current.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "system/codes.h"
#include "system/volumes/file_systems.h"

namespace zar {
namespace {

// The drive, or the file space for one that no letter leads to.
Rc volumeOf(const fileSpec_t& spec, std::u16string& volume) {
    // A file space "c:" gives "C:", and a share with the drive letter d gives "D:", so both ways
    // of writing a drive meet in one entry. A share without a letter, or a volume alias, keeps its
    // own name.
    volume = spec.fs.str();
    if (spec.volAliasInUse || spec.space->useVolumeName) return {};
    const bool shared = spec.fs.view().starts_with(u"\\\\");
    if (shared && !spec.driveLetter) return {};
    const char16_t letter = CharToUpper(shared || spec.fs.empty() ? spec.driveLetter : spec.fs[0]);
    if (letter < u'A' || letter > u'Z') {
        ZAR_TRACE(TR_FILEOPS, "FioGetFsType(%s): file space is not valid\n", spec.fs);
        return rc::systemError;
    }
    volume = {letter, u':'};
    return {};
}

}  // namespace

std::optional<FsType> FsTypes::find(const std::u16string& volume) const {
    const std::shared_lock guard(mutex_);
    const auto found = types_.find(volume);
    return found == types_.end() ? std::nullopt : std::optional(found->second);
}

void FsTypes::set(const std::u16string& volume, FsType type) {
    const std::unique_lock guard(mutex_);
    types_[volume] = type;
}

Rc FioGetFsType(const fileSpec_t& spec, FsType& type) {
    std::u16string volume;
    if (const Rc rc = volumeOf(spec, volume); rc.failed()) return rc;
    FsTypes* known = current<FsTypes>();
    if (known)
        if (const std::optional<FsType> found = known->find(volume)) {
            type = *found;
            return {};
        }
    fileSpec_t root = spec;
    // Without a path the question goes to the top of the file space, whose answer is kept for the
    // whole volume.
    root.hl = root.ll = u"";
    fsStatInfo_t info;
    const Rc rc = fioStatFS(root, info);
    // The validity of the answer decides and not the result code: success without an answer
    // becomes a failure.
    if (!info.valid) return rc.ok() ? rc::invalidFileSystem : rc;
    type = {info.fsKind, info.fsFlags};
    if (known) known->set(volume, type);
    return {};
}

Rc FioSetFsType(const fileSpec_t& spec, FsType type) {
    std::u16string volume;
    const Rc rc = volumeOf(spec, volume);
    FsTypes* known = current<FsTypes>();
    if (rc.ok() && known) known->set(volume, type);
    return rc;
}

}  // namespace zar
