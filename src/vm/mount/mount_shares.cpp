// A folder with a backup as a share: somebody else reads it over the network.
#include "base/trace/trace.h"
#include "c2c/codes.h"
#include "platform/names/path_map.h"
#include "platform/network/network.h"
#include "platform/security/access_list.h"
#include "platform/text/text.h"
#include "vm/mount/codes.h"
#include "vm/mount/local_mounts.h"
#include "vm/mount/mount_list.h"
#include "vm/mount/mount_place.h"

namespace zar {

// Only this account may read it. The list has its name before it is there, so that whatever happens meanwhile
// it ends with the mount.
Rc vmFileLevelRestoreLocalFunctions::CreateShares(vmFileLevelRestoreDataSet& dataSet,
                                                  const vmFileLevelRestoreParameter& parameter) {
    const std::string& account = parameter.m_strExportParameter;
    constexpr DWORD readAndExecute = 0x80000020, mayRead = 1;
    const std::optional<Account> reader = accountByName(toUtf16(account));
    if (!reader) return rc::noSuchAccount;
    const AccessEntry entry{.mask = readAndExecute, .sid = reader->sid, .rest = {}};
    const std::vector<BYTE> list = makeAccessList({&entry, 1});
    const std::string& path = dataSet.MountPoint;
    Share share;
    share.name = toUtf16(shareNameOf(path));
    share.path = windowsPathOf(path);
    share.security = makeSecurityDescriptor({.owner = {}, .group = {}, .dacl = list, .sacl = {}});
    share.permissions = mayRead;
    dataSet.ExportDir = toUtf8(share.name);
    dataSet.ExportParameter = account;
    if (const Rc rc = vmFileLevelRestoreLocalData().SaveData(dataSet); rc.failed()) return rc;
    DWORD error = NetShareAdd({}, share);
    if (error == NERR_DuplicateShare) {  // left over, for whoever could read what was here then
        error = NetShareDel({}, share.name);
        if (error == NERR_Success) error = NetShareAdd({}, share);
    }
    ZAR_TRACE(TR_VMRESTFILE, "%s: NetShareAdd for share \"%s\": %d\n", __func__, share.name, error);
    return error == NERR_Success ? Rc() : rc::noGuestShare;
}

Rc vmFileLevelRestoreLocalFunctions::RemoveShares(const vmFileLevelRestoreDataSet& dataSet) {
    if (dataSet.ExportDir.empty()) return {};
    const DWORD error = NetShareDel({}, toUtf16(dataSet.ExportDir));
    ZAR_TRACE(TR_VMRESTFILE, "%s: NetShareDel for share \"%s\": %d\n", __func__, dataSet.ExportDir, error);
    return error == NERR_Success || error == NERR_NetNameNotFound ? Rc() : rc::noGuestShare;
}

}  // namespace zar
