#include "base/private_files.h"

#include <string>
#include <vector>

#include "base/files.h"
#include "base/long_path.h"
#include "base/win32_rc.h"
#include "platform/security.h"

namespace zar {
namespace {

std::u16string_view parentOf(std::u16string_view path) {
    return path.substr(0, path.rfind(u'\\'));
}

}  // namespace

Rc psCreatePrivateDir(std::u16string_view path) {
    if (const Rc rc = psFileCreateDir(parentOf(path)); rc.failed()) return rc;
    const std::vector<BYTE> ownerOnly = ownerOnlyDirectorySecurity();
    const SECURITY_ATTRIBUTES security{ownerOnly};
    DWORD error = 0;
    return uc_CreateDirectory(path, error, &security) || error == ERROR_ALREADY_EXISTS
               ? Rc()
               : TransWin32RC(error, u"psCreatePrivateDir");
}

// Made beside and renamed: whoever opens the file finds it finished.
Rc psCreatePrivateFile(std::u16string_view path) {
    if (psFileExists(path)) return {};
    FileHandle file;
    std::u16string beside;
    if (const Rc rc = psCreateTempFile(file, beside, parentOf(path)); rc.failed()) return rc;
    Rc rc = file.close();
    if (rc.ok()) rc = psFileRename(beside, path);
    DWORD ignored = 0;
    if (rc.failed()) uc_DeleteFile(beside, ignored);
    return rc == rc::alreadyExists ? rc::success : rc;
}

}  // namespace zar
