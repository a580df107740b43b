#include "base/files/private_files.h"

#include <vector>

#include "base/files/long_path.h"
#include "base/win32_rc.h"
#include "platform/files/directory_reader.h"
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

Rc psCreatePrivateFile(FileHandle& file, std::u16string_view path) {
    const std::vector<BYTE> ownerOnly = ownerOnlySecurity();
    const SECURITY_ATTRIBUTES security{ownerOnly};
    DWORD error = 0;
    uc_DeleteFile(path, error);
    FileHandle made(uc_CreateFile(path, GENERIC_READ | GENERIC_WRITE,
                                  FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, CREATE_NEW,
                                  FILE_ATTRIBUTE_NORMAL, error, &security));
    if (!made.isOpen()) return TransWin32RC(error, u"psCreatePrivateFile");
    file = std::move(made);
    return {};
}

void psMakePrivate(std::u16string_view path) {
    constexpr std::uint32_t others = 077;
    DirectoryEntry entry;
    if (readEntry(w32AddLongPathPrefix(path), entry) != 0 || (entry.posix.mode & others) == 0) return;
    entry.posix.mode &= ~others;
    FileHandle file;
    if (psFileOpen(file, path, WRITE_DAC, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                   OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT)
            .ok())
        SetKernelObjectSecurity(file.get(), DACL_SECURITY_INFORMATION, securityOf(entry.posix));
}

}  // namespace zar
