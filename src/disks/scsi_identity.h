// What identifies a disk: its serial number and the storage system that it belongs to, from the answers
// to SCSI INQUIRY.
#pragma once

#include <string>

#include "platform/volumes/disks/disk_table.h"

namespace zar {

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
