// The disk mapper answers questions about one thing of this machine: a drive, a volume, a share, a folder
// or a file. Which volume holds it, on which disks and at which places it lies, which of its blocks are
// used. It also gives disks and volumes back what a snapshot has taken from them.
//
//     PsDiskMapper mapper;
//     if (Rc rc = mapper.dmSetEntityName(u"C:\\data"); rc.failed()) return rc;
//     const dmVolConfig* volume = nullptr;
//     if (Rc rc = mapper.dmGetVolConfig(volume); rc.failed()) return rc;
//
// Block numbers and lengths count 512 bytes. A mapper belongs to one thread at a time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "disks/codes.h"
#include "platform/volumes/disks/disk_table.h"

namespace zar {

struct dmDiskInfo {
    std::u16string diskName;         // "Harddisk1"; empty for one that is not found
    std::u16string clusterResource;  // that it is, on a cluster
    PartitionStyle partitionStyle = PartitionStyle::mbr;
    std::uint32_t signature = 0;  // of an MBR disk
    std::u16string gptId;         // "{...}"
    std::u16string serialNumber;  // disks are told apart by it
    std::uint16_t storageKind = 0;
    std::uint32_t diskNumber = 0;
    std::uint32_t bytesPerSector = 512;
    std::uint32_t lun = 0;
};
using dmDiskList = std::vector<dmDiskInfo>;

struct dmVolConfig {
    std::u16string uniqueName;      // "\\?\Volume{...}", without a backslash at its end
    std::u16string deviceName;      // "\Device\HarddiskVolume3"; of a filer: the share
    std::u16string fileSystemName;  // "C:"; of a filer: the entity
    std::u16string mountOptions, remoteHost, remoteVolume;  // of a filer
    std::int32_t fileSystemType = -1;                       // 27 NTFS, 45 a filer's
    std::uint64_t fileSystemSize = 0;                       // bytes
    std::uint32_t clusterSize = 512;
    std::uint64_t volumeSize = 0;  // blocks
    std::int32_t mirrorCount = 1;
    std::uint32_t stripeMembers = 0;
    std::uint32_t stripeSize = 0;  // blocks
    dmDiskList disks;              // that hold it, in the order of its extents
    bool striped = false, logicalVolumeOnly = false;
    bool mappable = false;  // to places on disks
    std::uint32_t shareResult = 0;
};

struct dmExtMapEntry {
    std::uint64_t logicalStart = 0, physicalStart = 0, length = 0;
    std::uint64_t physicalLength = 0;  // in the disk's sectors
    std::uint32_t diskNumber = 0;
};
using dmExtMap = std::vector<dmExtMapEntry>;

struct dmUsedBlock {
    std::uint64_t start = 0, length = 0;
    friend bool operator==(const dmUsedBlock&, const dmUsedBlock&) = default;
};

enum class EntityType : std::uint8_t { unknown = 0, file = 2, directory = 3, rawVolume = 4, volume = 5 };

class PsDiskMapper {
public:
    // Forgets what is known of the one before.
    Rc dmSetEntityName(std::u16string_view name, std::uint32_t stripeKilobytes = 0);

    // Collected at first use; the mapper's own.
    Rc dmGetVolConfig(const dmVolConfig*& volume);
    EntityType entityType() const { return entityType_; }

    // --- Places ---

    // Of a file, or of all of a volume. The extent is counted from 1.
    Rc dmGenerateBlockMap(std::uint32_t extent, dmExtMap& map);
    // Of a range of the volume that begins with the extent.
    Rc dmGenLogicalExtMap(std::uint32_t extent, std::uint64_t start, std::uint64_t count, dmExtMap& map);
    // Runs of used blocks. Shorter gaps between them don't count; with 0 there is one run.
    Rc dmCollectUsedBlkInfo(std::uint32_t gapKilobytes, std::vector<dmUsedBlock>& used);

    // --- Disks ---

    Rc dmGetDisksInSystem(dmDiskList& disks);
    // Completes records that have a serial number; an empty list becomes that of the entity's volume.
    // rc::diskMissing when one is not there.
    Rc dmGetDiskInfo(dmDiskList& disks);

    // Gives each disk the signature or identifier of its record.
    Rc dmConfigureDisks(const dmDiskList& disks);
    // For disks of a cluster; others are left alone.
    Rc dmResetSnapFlag(const dmDiskList& disks);
    Rc dmSetClusterDisksInfo(const dmDiskList& disks);

    // --- Volumes ---

    // Bits of `properties`: 1 set, 2 clear, 0x10 what a snapshot flags, else read-only alone.
    Rc dmUpdateVolProp(std::uint32_t properties);
    Rc dmVerifySnapshotVolume(std::u16string_view volumeName, bool& isSnapshot);
    Rc dmMount();    // volumes that came back are noticed
    Rc dmUnmount();  // the entity's volume
    // Puts the disks under the entity's volume right, while nobody else has it.
    Rc dmDoInstantRestore();

    // --- Network drives ---

    Rc dmRemoteMount(std::u16string_view remoteName, std::u16string_view localName);
    Rc dmRemoteUnmount(std::u16string_view localName);  // 0 also when it was not connected
    // What stands behind a network drive or share; `volume.fileSystemType` is 45 then.
    Rc dmMapNasVolume(dmVolConfig& volume);

    // Changes with each call that can fail.
    const Rc* dmGetLastErrorP() const { return &lastError_; }
    // Of the last failure that is for people.
    const std::u16string& errorText() const { return errorText_; }

private:
    Rc record(Rc why, std::u16string text);
    Rc collect();
    Rc resolve(std::u16string& path, std::u16string& mountPoint);
    static Rc describeDisks(const VolumeOnDisks& volume, dmDiskList& disks);
    Rc checkMappable();
    Rc mapFile(std::uint32_t extent, dmExtMap& map);

    std::u16string entity_;
    std::u16string root_;  // of its volume, "C:\"
    std::uint32_t stripeKilobytes_ = 0;
    EntityType entityType_ = EntityType::unknown;
    std::uint64_t fileSize_ = 0;
    std::optional<dmVolConfig> volume_;
    std::vector<DiskExtent> extents_;  // of the volume, in logical order
    Rc lastError_;
    std::u16string errorText_;
};

// The one rule that turns a Win32 error into a result of the mapper.
Rc diskRcOf(std::uint32_t win32);

// What identifies a disk: its serial number and the storage system that it belongs to, from the answers
// to SCSI INQUIRY.
struct ScsiIdentity {
    std::string serial;  // empty when the disk does not tell
    std::uint32_t lun = 0;
    std::uint16_t storageKind = 0;  // 2, 3, 5, 6, 9: families of storage systems
};
ScsiIdentity GetSerialAndLun(std::uint32_t disk);

// The serial number of the unit serial number page, or the identifier of the device identification
// page; empty when there is none.
std::string serialOfPage80(const InquiryData& page);
std::string getVLQSerial(const InquiryData& page);

}  // namespace zar
