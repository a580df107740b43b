/*
 * Saves the cluster's database through the cluster's service and brings it back in one of two
 * ways. For a backup the directory is created, the cluster opened and the directory shared, and
 * then the service is told to write to the share. A restore either hands the directory to the
 * running service or copies its files over those in the cluster's directory. Where Windows refuses
 * a step, the details go to the log and the caller gets rc::clusterRefuses.
 */
#include "cluster/database.h"

#include "base/files/log_file.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "cluster/codes.h"
#include "cluster/functions.h"
#include "cluster/identity.h"
#include "options/codes.h"
#include "platform/files/files.h"
#include "platform/system_info.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/system_objects.h"
#include "system/machine/temporary_shares.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

// Gives one code for whatever was refused, so the function and the Windows error can be read in
// the log alone.
Rc refuses(const char* function, DWORD error) {
    (void)nlMsgTextLogW(1183, clmGetSysObjName(systemObject::clusterDb), function, error, error);
    return rc::clusterRefuses;
}

// As a network sees a directory, while this object lives.
class TemporaryShare {
public:
    // A constructor can't return the failure, so whoever makes a share has to look at `error`
    // before using path(). After a failure the destructor deletes nothing, for the share of that
    // name would not be its own.
    explicit TemporaryShare(const std::u16string& directory) {
        Share share;
        share.name = name;
        share.remark = u"Temp KRV share to backup the clusterDB";
        share.path = directory;
        error = psCreateTempShare({}, share);
    }
    ~TemporaryShare() {
        if (error) return;
        if (const DWORD kept = psDeleteTempShare({}, name)) (void)refuses("NetShareDel", kept);
    }
    // A copy would delete the share a second time.
    TemporaryShare(const TemporaryShare&) = delete;
    TemporaryShare& operator=(const TemporaryShare&) = delete;

    std::u16string path() const { return u"\\\\" + computerName() + u"\\" + name; }

    DWORD error = 0;

private:
    static constexpr const char16_t* name = u"KRV_TMP_SHARE";
};

std::u16string windowsDirectory() {
    return environmentVariable(u"SYSTEMROOT").value_or(std::u16string());
}

// The checkpoint file is the database itself.
std::u16string nameInCluster(const std::u16string& name) {
    // For example "chk12.tmp" becomes "CLUSDB", while "chk12.log" keeps its name. Capitals matter.
    const bool isCheckpoint = name.find(u"chk") != name.npos && name.find(u".tmp") != name.npos;
    return isCheckpoint ? u"CLUSDB" : name;
}

// CopyFileW denies access when the target is hidden or read-only. Then both attributes are taken
// off and the copy is tried once more; other errors are final at once.
bool copyOver(const std::u16string& from, const std::u16string& to) {
    if (CopyFileW(from.c_str(), to.c_str(), FALSE)) return true;
    if (GetLastError() == ERROR_ACCESS_DENIED) {
        const DWORD attributes = GetFileAttributesW(to.c_str());
        SetFileAttributesW(to.c_str(), attributes & ~(FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_READONLY));
        if (CopyFileW(from.c_str(), to.c_str(), FALSE)) return true;
    }
    (void)errorLogWrite(formatNarrow("processRestoreClusDBWin2003():CopyFile() failed: %u src(%s) dest(%s)",
                                     GetLastError(), from, to));
    return false;
}

}  // namespace

// Sees to the initialisation itself, so it may be the first call. The pointer is null where the
// library lacks the function.
bool canBackUpClusterDatabase() {
    (void)psInitClusterInfoOnce();
    return psIsClusterNodeActive() && clusterFunctions().BackupClusterDatabase;
}

std::u16string clusterBackupPath() {
    std::u16string name;
    (void)dsGetMSClusterName(name);
    return std::u16string{psGetSystemDriveLetter(), u':'} + u"\\velk.sys\\CLUSTERDB\\" + name;
}

Rc processClusterDB(const std::u16string& directory) {
    if (!canBackUpClusterDatabase()) return rc::notOffered;
    for (std::size_t end = 3; end != directory.npos;) {  // each that is missing, behind "C:\"
        // With "C:\velk.sys\CLUSTERDB\HARBOUR" this finds 11, then 21, then npos. So
        // "C:\velk.sys", the directory in it and at last the whole path are created, and npos ends
        // the loop.
        end = directory.find(u'\\', end + 1);
        if (psCreatePrivateDir(std::u16string_view(directory).substr(0, end)).failed())
            return rc::clusterPlaceMissing;
    }
    OpenedCluster cluster;
    if (const DWORD error = dsOpenCluster(cluster)) return refuses("OpenCluster", error);
    // Declared after `cluster`, so it goes first: the share is removed while the cluster is still
    // open, but after the result of the backup is known.
    const TemporaryShare share(directory);
    if (share.error) return refuses("NetShareAdd", share.error);
    const DWORD error =
        callCluster(clusterFunctions().BackupClusterDatabase, cluster.get(), share.path().c_str());
    return error ? refuses("BackupClusterDatabase", error) : Rc();
}

std::u16string clusGetClusterDir() {
    const std::u16string windows = windowsDirectory();
    // An empty directory is passed on as it is, or "\cluster" would point to the root of the
    // current drive.
    return windows.empty() ? windows : windows + u"\\cluster";
}

std::u16string clusGetClusterBackupDir() {
    const std::u16string cluster = clusGetClusterDir();
    return cluster.empty() ? cluster : cluster + u"\\cluster_backup";
}

std::u16string clusMakeLogicalGroupPath(std::u16string_view name) {
    return clusGetClusterBackupDir() + u'\\' + std::u16string(name);
}

Rc processRestoreClusDB(const std::u16string& directory) {
    // Success as well, so a caller can't tell a skipped restore from a finished one by the code.
    if (psGetClusterServiceType() != ClusterService::windows) {
        ZAR_TRACE(TR_CLUSTER, "cluster is not online. Will not attempt restore operation.\n");
        return {};
    }
    // TRUE has the service go on even if other nodes are active or the quorum disk is another one.
    // The null names no new drive letter for the quorum.
    const DWORD error =
        callCluster(clusterFunctions().RestoreClusterDatabase, directory.c_str(), TRUE, nullptr);
    return error ? refuses("RestoreClusterDatabase", error) : Rc();
}

Rc processRestoreClusDBWin2003() {
    const std::u16string from = clusGetClusterBackupDir() + u'\\', to = clusGetClusterDir() + u'\\';
    ZAR_TRACE(TR_CLUSTER, "Copying %s to %s\n", from, to);
    WIN32_FIND_DATAW entry;
    const HANDLE search = FindFirstFileW((from + u'*').c_str(), &entry);
    if (search == INVALID_HANDLE_VALUE) return rc::clusterRefuses;
    bool complete = true;
    do {
        const std::u16string name = entry.cFileName;
        // copyOver() stands before `complete` so that it still runs after an earlier file has
        // failed; the other way round the rest would be skipped. Directories are passed over.
        if (!(entry.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY))
            complete = copyOver(from + name, to + nameInCluster(name)) && complete;
    } while (FindNextFileW(search, &entry));
    // Has to be read before FindClose(), which may change the last error.
    const DWORD end = GetLastError();
    FindClose(search);
    if (end == ERROR_NO_MORE_FILES) return complete ? Rc() : rc::clusterRefuses;
    (void)errorLogWrite(
        formatNarrow("processRestoreClusDBWin2003():FindNextFile() failed, Windows rc = %u", end));
    return rc::clusterRefuses;
}

}  // namespace zar
