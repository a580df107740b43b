#include "reduction/subfile/cache_files.h"

#include <vector>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/security/security.h"
#include "reduction/codes.h"

namespace zar {

Rc createCacheFile(FileHandle& file, std::u16string_view path, DWORD disposition) {
    const std::vector<BYTE> ownerOnly = ownerOnlySecurity();
    const SECURITY_ATTRIBUTES security{ownerOnly};
    DWORD error = 0;
    FileHandle made(uc_CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, disposition,
                                  FILE_ATTRIBUTE_NORMAL, error, &security));
    if (error == ERROR_FILE_EXISTS) return rc::alreadyExists;
    if (error) return TransWin32RC(error, u"createCacheFile(): CreateFile");
    file = std::move(made);
    return {};
}

Rc removeCacheFile(std::u16string_view path) {
    DWORD error = 0;
    if (uc_DeleteFile(path, error) || error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND)
        return {};
    ZAR_TRACE(TR_DELTA, "Remove File: Failed to remove file %s\n", path);
    return rc::cacheFileStays;
}

}  // namespace zar
