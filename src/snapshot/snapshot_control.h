// The plug-in that a run's snapshots are taken with, and how each volume's is to be taken.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "backup/backup_spec.h"
#include "base/codes.h"
#include "options/policy/operation_kind.h"
#include "snapshot/request_snapshot.h"

namespace zar {

struct clientOptions;
struct ieImageOptions;

// Of a filer, or of the storage virtual machine that has the volume.
struct FilerLogin {
    FilerLogin() = default;
    ~FilerLogin();
    FilerLogin(const FilerLogin&) = delete;
    FilerLogin& operator=(const FilerLogin&) = delete;

    std::u16string userId, password;
    std::u16string svmName, svmFilerName;  // the machine, and the filer that hosts it
};
// rc::refused when none is stored; the request knows why.
Rc BaGetFilerUidPwd(std::u16string_view filer, baSpec& spec, FilerLogin& login);

// Binds the run to the plug-in of the request's provider, once. rc::providerMissing when there is none.
Rc BaInitSnapshotProvider(QzcPISnapshot& manager, baSpec& spec);

// What the options say of snapshots; those of INCLUDE.FS hold for its file space.
SnapshotOptions snapshotOptionsFor(const clientOptions& options, const baSpec& spec);
// What INCLUDE.FS says for what is backed up; for the folders of a list it may be several things. Null:
// nothing.
std::vector<const ieImageOptions*> ownSnapshotOptions(const clientOptions& options, const baSpec& spec);
// Folders of one volume may each have a command of their own: all run, a line each.
void addCommands(std::u16string& commands, const std::u16string& others);

Rc BaPrepareSnapshotControl(const baSpec& spec, const snapVolEntry& entry, SnapControl& record);

// The source volume of an entry, in drive form.
Rc BaPrepareSnapshotVolumeInfo(const snapVolEntry& entry, SnapshotProvider provider,
                               krvSnapVolumeList_t& node);

// Names the volume that is mounted at the path, if the path is a mount point.
Rc psHandleMountPoint(std::u16string_view path, krvSnapVolumeList_t& node);

// Whether the request reads nothing that the options leave out.
bool obeysExcludes(const baSpec& spec);
// Linux paths that nobody will read: of what the options leave out, and of folders that readPlaces() does not
// enter. Databases there need not be kept still. Null: there are none.
std::function<bool(const std::string& path)> unreadPaths(bool obeysExcludes, std::u16string_view places = {},
                                                         OperationKind kind = OperationKind::backup);

// "C:\docs" when that is all that the request reads.
std::u16string readFolder(const baSpec& spec);

// All that it reads of its drive, a folder or file a line: components lie here and there. "C:\docs\*" is that
// folder without those in it.
std::u16string readPlaces(const baSpec& spec);

}  // namespace zar
