// Brackets a restore that puts the blocks of a snapshot back under live volumes. Nobody may write to them
// meanwhile, and a cluster must not react to disks that change.
//
//     before    psPrepareVolForSnapRestore for each volume, then psPrepareDiskForSnapRestore
//     after     psConfigDisksAfterSnapRestore, then psConfigVolAfterSnapRestore for each volume
//     failed    psResetDisksOnFail, then psResetVolOnFail for each volume
//
// The caller keeps a volume's handle and the list of disks in between.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"
#include "disks/disk_mapper.h"
#include "system/paths/file_space_list.h"

namespace zar {

// Who took the snapshot. Those of storage systems may have disks of a cluster.
namespace snapshotOwner {
inline constexpr std::uint32_t system = 3;
inline constexpr std::uint32_t diskArray = 7;
inline constexpr std::uint32_t volumeController = 10;
inline constexpr std::uint32_t otherArray = 12;
}  // namespace snapshotOwner

// Flushes and locks the volume and stops the cluster from watching its disks; after a failure nothing of that
// is left. rc::disksNotRescanned when its disks can't be told, rc::notOpened when it can't be opened,
// rc::systemError when it can't be flushed, rc::clusterRefuses when the cluster refuses.
Rc psPrepareVolForSnapRestore(std::u16string_view volume, std::uint32_t owner, FileHandle& locked);
// Mounts it anew, without the flags of a snapshot.
Rc psConfigVolAfterSnapRestore(std::u16string_view volume, std::uint32_t owner, FileHandle locked);
void psResetVolOnFail(std::u16string_view volume, std::uint32_t owner, FileHandle locked);

// The disks that a snapshot is of, by their serial numbers.
Rc psPrepareDiskForSnapRestore(const std::vector<std::u16string>& serialNumbers, dmDiskList& disks);
Rc psConfigDisksAfterSnapRestore(const dmDiskList& disks);
// The system still knows their old partitions: it reads them anew, as far as the disks are known by an MBR
// signature. rc::disksNotRescanned when that fails for one; the others are still done.
Rc RescanDisks(const dmDiskList& disks, bool clusterDisksOnly);
void psResetDisksOnFail(const dmDiskList& disks);

Rc getOKVProviderType(std::u16string_view volume, std::uint32_t& owner);
Rc resetVolAttrib(std::u16string_view volume);

// A snapshot is not taken of another one.
class SnapshotVolumeCheck : public ShadowCopyCheck {
public:
    Rc setShadowCopyVolume(std::vector<fsVssEligibleVolume>& volumes) override;
};

}  // namespace zar
