#include "base/files/private_files.h"

#include <vector>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/win32_rc.h"
#include "platform/security/security.h"

namespace zar {

Rc psCreatePrivateDir(std::u16string_view path, bool* wasThere) {
    if (const Rc rc = psFileCreateDir(path.substr(0, path.rfind(u'\\'))); rc.failed()) return rc;
    const std::vector<BYTE> ownerOnly = ownerOnlyDirectorySecurity();
    const SECURITY_ATTRIBUTES security{ownerOnly};
    DWORD error = 0;
    const bool made = uc_CreateDirectory(path, error, &security);
    if (wasThere) *wasThere = !made && error == ERROR_ALREADY_EXISTS;
    return made || error == ERROR_ALREADY_EXISTS ? Rc() : TransWin32RC(error, u"psCreatePrivateDir");
}

}  // namespace zar
