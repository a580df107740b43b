/*
 * Moves a file, across volumes too, and reduces the Windows error to rc::accessDenied or
 * rc::ioFailure. The helper reports through `error`, from which the result is chosen.
 */
#include "system/paths/renaming.h"

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

// A target that only its read-only attribute protects gives way too.
bool move(std::u16string_view from, std::u16string_view to, ExistingTarget target, DWORD& error) {
    const bool replace = target == ExistingTarget::replace;
    const DWORD flags = MOVEFILE_COPY_ALLOWED | (replace ? MOVEFILE_REPLACE_EXISTING : 0);
    if (uc_MoveFileEx(from, to, flags, error)) return true;
    if (!replace || error != ERROR_ACCESS_DENIED) return false;
    // Errors of the attribute calls go here, so that the caller still sees ERROR_ACCESS_DENIED
    // from the move.
    DWORD ignored = 0;
    const DWORD attributes = uc_GetFileAttributes(to, ignored);
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_READONLY) ||
        !uc_SetFileAttributes(to, attributes & ~FILE_ATTRIBUTE_READONLY, ignored))
        return false;
    if (uc_MoveFileEx(from, to, flags, error)) return true;
    // The second move failed as well, so the target gets its read-only attribute back.
    uc_SetFileAttributes(to, attributes, ignored);
    return false;
}

}  // namespace

Rc psFileRenameEx(std::u16string_view from, std::u16string_view to, ExistingTarget target) {
    DWORD error = 0;
    if (move(from, to, target, error)) return {};
    ZAR_TRACE(TR_FILEOPS, "psFileRenameEx: MoveFile(%s, %s) failed; rc=%u\n", from, to, error);
    return error == ERROR_ACCESS_DENIED ? rc::accessDenied : rc::ioFailure;
}

}  // namespace zar
