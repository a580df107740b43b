#include "restore/unknown_folders.h"

#include <ranges>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"
#include "filedata/blocks/security_access.h"
#include "filedata/directory_creation.h"
#include "object/file_names.h"
#include "platform/files/directory_reader.h"
#include "restore/restore_object.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

DWORD giveToOwner(const std::u16string& folder) {
    constexpr std::uint32_t ownerAlone = 040700;
    DirectoryReader reader;
    DirectoryEntry inside;
    if (const DWORD error = reader.open(w32AddLongPathPrefix(folder))) return error;
    if (!reader.next(inside)) return reader.error();
    const PosixFacts facts{inside.posix.owner, inside.posix.group, ownerAlone};
    DWORD error = 0;
    const FileHandle opened(uc_CreateFile(folder, READ_CONTROL | WRITE_DAC | WRITE_OWNER,
                                          FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING,
                                          FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, error));
    return error ? error : SetFileSecurityInfo(opened.get(), securityOf(facts));
}

}  // namespace

Rc makeUnknownFolder(restoreObj& restObj, const fileSpec_t& folder) {
    fileSpec_t resolved = folder;
    fmResolveVolume(resolved);
    const std::u16string name = fmGetFullName(resolved);
    if (const Rc rc = fioMkDirPath(folder); rc.failed()) return rc;
    if (const Rc rc = fioMakeDirectory(name, DirectoryFor::owner); rc.failed()) return rc;
    restObj.unknownFolders.push_back(name);
    return {};
}

void giveToOwners(restoreObj& restObj) {
    for (const std::u16string& folder : restObj.unknownFolders | std::views::reverse)  // what is inside first
        if (const DWORD error = giveToOwner(folder))
            ZAR_TRACE(TR_RESTORE, "'%s' stays with who restored it: error %u\n", folder, error);
    restObj.unknownFolders.clear();
}

}  // namespace zar
