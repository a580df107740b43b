// The mapper's entity: its volume, and the disks under that.
#include "disks/disk_mapper.h"

#include <algorithm>

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "disks/virtual_disks.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

constexpr std::uint64_t block = 512;
constexpr std::int32_t ntfs = 27, fat = 20;

struct TypeName {
    std::u16string_view name;
    std::int32_t type;
};
constexpr TypeName typeNames[] = {{u"ReFS", 60},   {u"NTFS", ntfs}, {u"FAT", fat},
                                  {u"FAT32", fat}, {u"HPFS", 21},   {u"CSVFS", 63}};

std::int32_t typeOf(std::u16string_view name) {
    const auto row = std::ranges::find(typeNames, name, &TypeName::name);
    return row == std::end(typeNames) ? -1 : row->type;
}

// How its device is made tells whether places on disks can be given.
void classify(dmVolConfig& volume, const VolumeOnDisks& found, std::uint32_t stripeKilobytes) {
    std::uint64_t all = 0;
    for (const DiskExtent& extent : found.extents) all += extent.place.length;
    const std::size_t disks = volume.disks.size();
    if (found.device.starts_with(u"HarddiskVolume")) {
        volume.mappable = true;
    } else if (found.device.starts_with(u"Volume")) {
        volume.mappable = found.extents.size() == 1 || all <= found.length;
        if (!volume.mappable && found.length != 0 && all % found.length == 0) {
            const bool mirror = all / found.length == disks;
            volume.mirrorCount = mirror ? static_cast<std::int32_t>(disks) : 2;
            volume.mappable = mirror && disks == 2 && found.extents.size() == 2;
        }
    } else if (found.device.starts_with(u"Stripe") && all <= found.length && found.extents.size() == disks) {
        volume.striped = true;
        volume.stripeMembers = static_cast<std::uint32_t>(disks);
        volume.stripeSize = stripeKilobytes * 2;
    }
    if (volume.fileSystemType == fat) volume.mappable = false;
}

DWORD describe(std::uint32_t number, dmDiskInfo& disk) {
    if (const DWORD error = theDisks().sectorSize(number, disk.bytesPerSector)) return error;
    const ScsiIdentity identity = GetSerialAndLun(number);
    disk.serialNumber = toUtf16(identity.serial);
    disk.lun = identity.lun;
    disk.storageKind = identity.storageKind;
    disk.diskNumber = number;
    disk.diskName = u"Harddisk" + toUtf16(std::to_string(number));
    return ERROR_SUCCESS;
}

constexpr BYTE serialNumberPage = 0x80, identificationPage = 0x83;
constexpr std::string_view identifiedByName = "K4D4";

struct Family {
    std::string_view product;
    std::uint16_t kind;
};
constexpr Family families[] = {{"K4A1", 2}, {"K4B2", 5}, {"K4C3", 6}, {identifiedByName, 3}, {"K4E5", 9}};

bool isSpace(BYTE c) {
    return c == ' ' || (c >= 9 && c <= 13);
}

std::string productOf(const InquiryData& data) {
    std::string product;
    for (std::size_t i = 16; i < 32 && isAsciiLetterOrDigit(data[i]); ++i)
        product += static_cast<char>(data[i]);
    return product;
}

}  // namespace

Rc diskRcOf(std::uint32_t win32) {
    switch (win32) {
        case 0:
            return {};
        case ERROR_FILE_NOT_FOUND:
        case ERROR_PATH_NOT_FOUND:
            return rc::mapMissing;
        case ERROR_NOT_ENOUGH_MEMORY:
            return rc::mapperNoMemory;
        default:
            return rc::mapperCallFailed;
    }
}

Rc PsDiskMapper::record(Rc why, std::u16string text) {
    lastError_ = why;
    errorText_ = std::move(text);
    (void)errorLogWrite(errorText_);
    return why;
}

Rc PsDiskMapper::dmSetEntityName(std::u16string_view name, std::uint32_t stripeKilobytes) {
    *this = {};
    entity_ = name;
    stripeKilobytes_ = stripeKilobytes;
    return {};
}

Rc PsDiskMapper::dmGetVolConfig(const dmVolConfig*& volume) {
    volume = nullptr;
    if (!volume_)
        if (const Rc rc = collect(); rc.failed()) return rc;
    volume = &*volume_;
    return {};
}

// "C:\dir" for a share's "\\host\c$\dir"; what names a volume stays as it is.
Rc PsDiskMapper::resolve(std::u16string& path, std::u16string& mountPoint) {
    if (entity_.empty()) return rc::entityMissing;
    path = entity_;
    if (path.starts_with(u"\\\\?\\Volume")) {
        mountPoint = path + (path.ends_with(u'\\') ? u"" : u"\\");
        return {};
    }
    if (path.size() > 1 && path[1] == u'\\') {
        const std::size_t dollar = path.find(u'$');
        if (dollar == path.npos || dollar == 0) return rc::mapMissing;
        path = path.substr(dollar - 1, 1) + u":" + path.substr(dollar + 1);
    }
    if (path.size() < 2 || path[1] != u':') return rc::mapMissing;
    if (path.size() == 2) path += u'\\';
    WCHAR root[1024];
    if (!GetVolumePathNameW(path.c_str(), root, 1024)) return diskRcOf(GetLastError());
    mountPoint = root;
    return GetDriveTypeW(root) == DRIVE_REMOTE ? rc::diskNotLocal : Rc();
}

Rc PsDiskMapper::describeDisks(const VolumeOnDisks& volume, dmDiskList& disks) {
    for (const DiskExtent& extent : volume.extents) {
        if (std::ranges::find(disks, extent.disk, &dmDiskInfo::diskNumber) != disks.end()) continue;
        dmDiskInfo disk;
        if (const DWORD error = describe(extent.disk, disk)) return diskRcOf(error);
        disks.push_back(std::move(disk));
    }
    return {};
}

Rc PsDiskMapper::collect() {
    std::u16string path;
    if (const Rc rc = resolve(path, root_); rc.failed()) {
        ZAR_TRACE(TR_DISKMAP, "'%s' leads to no volume, rc = %d\n", entity_, rc);
        return rc;
    }
    const bool isRoot = path.size() <= root_.size();
    if (!isRoot) {
        WIN32_FILE_ATTRIBUTE_DATA facts;
        if (!GetFileAttributesExW(path.c_str(), GetFileExInfoStandard, &facts)) return rc::mapMissing;
        const bool directory = facts.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY;
        entityType_ = directory ? EntityType::directory : EntityType::file;
        fileSize_ = directory ? 0 : std::uint64_t{facts.nFileSizeHigh} << 32 | facts.nFileSizeLow;
    }

    dmVolConfig volume;
    WCHAR text[1024];
    if (GetVolumeNameForVolumeMountPointW(root_.c_str(), text, 1024)) volume.uniqueName = text;
    if (volume.uniqueName.ends_with(u'\\')) volume.uniqueName.pop_back();
    if (GetVolumePathNamesForVolumeNameW(volume.uniqueName.c_str(), text, 1024, nullptr))
        volume.fileSystemName = text;
    if (volume.fileSystemName.ends_with(u'\\')) volume.fileSystemName.pop_back();
    volume.deviceName = getKernelDeviceForVolume(volume.uniqueName);

    VolumeOnDisks found;
    if (const DWORD error = theDisks().volume(root_, found)) return diskRcOf(error);
    if (const Rc rc = describeDisks(found, volume.disks); rc.failed()) return rc;
    volume.volumeSize = found.length / block;
    volume.logicalVolumeOnly =
        !GetVolumeInformationW(root_.c_str(), nullptr, 0, nullptr, nullptr, nullptr, text, 1024);
    if (!volume.logicalVolumeOnly) {
        ULARGE_INTEGER total;
        if (!GetDiskFreeSpaceExW(root_.c_str(), nullptr, &total, nullptr)) return diskRcOf(GetLastError());
        volume.fileSystemSize = total.QuadPart;
        volume.fileSystemType = typeOf(text);
        if (volume.fileSystemType == ntfs || volume.fileSystemType == fat)
            volume.clusterSize = found.clusterSize;
    }
    if (entityType_ == EntityType::unknown)
        entityType_ = volume.logicalVolumeOnly ? EntityType::rawVolume : EntityType::volume;
    classify(volume, found, stripeKilobytes_);
    extents_ = std::move(found.extents);
    volume_ = std::move(volume);
    return {};
}

// --- Disks ---

Rc PsDiskMapper::dmGetDisksInSystem(dmDiskList& disks) {
    constexpr std::uint32_t mostAfterAGap = 100;
    disks.clear();
    bool gap = false;
    for (std::uint32_t number = 0; !gap || number < mostAfterAGap; ++number) {
        dmDiskInfo disk;
        if (const DWORD error = describe(number, disk)) {
            if (number == 0) return diskRcOf(error);
            gap = true;
            continue;
        }
        DiskLayout layout;
        if (theDisks().layout(number, layout) == 0) {
            disk.partitionStyle = layout.style;
            disk.signature = layout.signature;
            if (!layout.guid.empty()) disk.gptId = u"{" + toUtf16(layout.guid) + u"}";
        }
        disks.insert(disks.begin(), std::move(disk));
    }
    return {};
}

Rc PsDiskMapper::dmGetDiskInfo(dmDiskList& disks) {
    if (disks.empty()) {
        const dmVolConfig* volume = nullptr;
        if (const Rc rc = dmGetVolConfig(volume); rc.failed()) return rc;
        disks = volume->disks;
    }
    dmDiskList all;
    Rc result = dmGetDisksInSystem(all);
    for (dmDiskInfo& disk : disks) {
        const auto found = std::ranges::find(all, disk.serialNumber, &dmDiskInfo::serialNumber);
        if (!disk.serialNumber.empty() && found != all.end()) {
            const std::u16string resource = std::move(disk.clusterResource);
            disk = *found;
            disk.clusterResource = resource;
        } else if (result.ok()) {
            result = rc::diskMissing;
        }
    }
    return result;
}

std::string serialOfPage80(const InquiryData& page) {
    std::string serial;
    const std::size_t end = std::min<std::size_t>(4 + page[3], page.size());
    for (std::size_t i = 4; i < end && page[i] != 0; ++i) {
        if (isSpace(page[i]) && serial.empty()) continue;
        if (!isSpace(page[i]) && (page[i] < 0x21 || page[i] > 0x7E)) return {};
        serial += static_cast<char>(page[i]);
    }
    while (!serial.empty() && isSpace(static_cast<BYTE>(serial.back()))) serial.pop_back();
    return serial;
}

std::string getVLQSerial(const InquiryData& page) {
    constexpr BYTE ofLogicalUnit = 0, naa = 3;
    const std::size_t end = std::min<std::size_t>(4 + page[3], page.size());
    for (std::size_t at = 4; at + 4 <= end;) {
        const std::size_t length = page[at + 3], next = at + 4 + length;
        if (next > end) return {};
        if ((page[at + 1] >> 4 & 3) == ofLogicalUnit && (page[at + 1] & 15) == naa) {
            std::string serial;
            for (std::size_t i = at + 4; i < next; ++i) serial += formatNarrow("%02X", page[i]);
            return serial;
        }
        at = next;
    }
    return {};
}

ScsiIdentity GetSerialAndLun(std::uint32_t disk) {
    ScsiIdentity identity;
    DiskTable& disks = theDisks();
    InquiryData data;
    if (disks.logicalUnit(disk, identity.lun) != 0 || disks.inquiry(disk, std::nullopt, data) != 0)
        return identity;
    const std::string product = productOf(data);
    for (const Family& family : families)
        if (identity.storageKind == 0 && product.starts_with(family.product))
            identity.storageKind = family.kind;
    const bool byName = product == identifiedByName;
    if (disks.inquiry(disk, byName ? identificationPage : serialNumberPage, data) == 0)
        identity.serial = byName ? getVLQSerial(data) : serialOfPage80(data);
    return identity;
}

}  // namespace zar
