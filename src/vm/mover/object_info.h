// What the server keeps for us beside the objects of a machine's backup: three small records of at most
// 255 bytes. All numbers have their high byte first.
//
//     0   1  version                  2   2  where the texts begin
//     1   1  length of all            4      fields; a text's is its place behind there, and its length
//
// Earlier versions lack the last fields. A record that would get too long loses parts of names and places,
// never of what another backup compares.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"

namespace zar {

enum class VmInfoBackupType : std::uint8_t { full = 0, incr = 1, ifFull = 2, ifIncr = 3 };

// Domain controllers, whose bit is among the applications. Records count these kinds from 1 on.
inline constexpr std::uint64_t domainControllerBit = 128;
inline constexpr std::array<std::u16string_view, 4> domainControllerGuests{
    u"winLonghornGuest", u"winLonghorn64Guest", u"windows7Server64Guest", u"windows8Server64Guest"};

// Of the leaders of a backup's groups.
struct VmObjInfo {
    static constexpr std::uint8_t current = 8;

    std::uint8_t version = current, major = 5, minor = 1;
    std::uint8_t dataFormat = 1;   // 1 control data, 0 lists of extents
    std::uint8_t proxyOsType = 1;  // 0 Windows
    std::u16string displayName = {}, ipAddress = {}, host = {}, size = {}, uuid = {},
                   timestamp = {};  // size: decimal, in KB
    std::uint8_t backupOrigin = 0, snapshotOrigin = 0;
    VmInfoBackupType backupType{};
    std::uint16_t backupsSinceFull = 0;
    std::uint8_t fragRatio = 0, cbtRatio = 0;
    std::uint32_t objCount = 0;
    bool isTemplate = false;
    std::uint64_t totalIncrementalSize = 0;
    std::uint8_t domainControllerGuest = 0;
    std::uint64_t databaseProtection = 0;
    bool toolsRunning = false, poweredOn = false;
    std::uint8_t snapshotType = 0;  // 8 in the guest, 16 quiesced by the tools, 32 not quiesced
    bool sectorBackup = false;
    std::uint16_t numberOfDisks = 0;
    std::uint64_t appProtection = 0;
    std::uint32_t mblkNameLength = 8;
};
std::vector<std::uint8_t> vmSetObjInfoVM(const VmObjInfo& info);
// rc::attributesUnreadable for what is no such record.
Rc vmGetObjInfoVM(ByteView record, VmObjInfo& info, bool assumeIncremental = false);

// Of a disk's object.
struct VmDiskInfo {
    static constexpr std::uint8_t current = 4;

    std::uint8_t version = current;
    std::uint64_t capacity = 0;  // bytes
    std::u16string label = {}, changeId = {}, uuid = {}, location = {};
    std::uint64_t sizeOnDisk = 0;
    std::uint8_t status = 0;  // not 0: it was left out
    std::uint64_t incrementalSize = 0;
    std::uint32_t blocksPerMblk = 0, blockSize = 0;  // 0 when it is written: as of new disks
};
std::vector<std::uint8_t> vmSetObjInfoDiskData(VmDiskInfo info);
Rc vmGetObjInfoDisk(ByteView record, VmDiskInfo& info);

// Of the machine's file space.
struct VmFsInfo {
    static constexpr std::uint8_t current = 7;

    std::uint8_t version = current;
    std::u16string uuid = {}, datacenter = {}, guestFullName = {}, proxyNodeName = {}, host = {},
                   changeVersion = {};
    bool isTemplate = false;
    dsDate lastBackup = {};
    std::uint8_t hypervisorType = 0;  // 1: machines in a folder
    std::uint16_t nextHardDisk = 0;
    std::uint64_t appProtection = 0;
};
std::vector<std::uint8_t> vmSetFsInfo(VmFsInfo info, bool withChangeVersion);
Rc vmGetFsInfo(ByteView record, VmFsInfo& info);

// Of disks that are backed up for the first time.
std::uint32_t VmCalcBlockSize();
std::uint32_t VmCalcBlocksPerMBLK(std::uint64_t capacity, std::uint32_t blockSize);

}  // namespace zar
