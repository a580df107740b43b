// Where a machine has its volumes: by the table that it mounts them with (/etc/fstab), or the letters that a
// Windows machine gives them. Its own registry has these, each with what it knows the partition by.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vm/mount/file_systems.h"

namespace zar {

struct MountableVolume {
    std::string name;       // of its file: "disk1p2", "vg-root"
    std::string partition;  // what PARTUUID= means, or the identifier of a volume of LVM
    FileSystemFacts facts;
    std::uint64_t start = 0;          // on its disk
    std::string partitionLabel = {};  // what PARTLABEL= means
    std::string target = {};          // the folder of its file, where there are several
};

struct GuestPlace {
    std::size_t volume = 0;
    std::string place;                     // "/home"
    std::string subvolume;                 // of btrfs; mostly empty
    std::string subvolumeId = {};          // the same by its number, where that stands there
    std::vector<std::size_t> others = {};  // volumes that the table may mean as well
    friend bool operator==(const GuestPlace&, const GuestPlace&) = default;
};

// Those above others first. Places are cleaned: none leads out of the guest's root.
std::vector<GuestPlace> readGuestPlaces(std::string_view fstab, std::span<const MountableVolume> volumes);

// A second volume of the same name, from a copy of its disks: "vg-root~2". No name of LVM has this sign.
inline constexpr char copyMark = '~';

// --- Windows ---

struct RegHiveData {
    char letter = 0;
    std::vector<std::uint8_t> identification;
};

// From a file "Windows\system32\config\SYSTEM". None from a damaged one, or one that tells of no letters.
std::vector<RegHiveData> readDriveLetters(std::vector<std::uint8_t> hive);

// What such a machine knows a partition by: its identifier here ("1234abcd-01", or a GUID), and where it
// begins.
std::vector<std::uint8_t> identificationOf(std::string_view partition, std::uint64_t start);

// "My:Disk/1" becomes "My-Disk-1".
std::string SanitizeLabel(std::string label);

// Of the one machine that these folders are volumes of; empty when there is none, or more than one.
std::string findSystemHive(std::span<const std::string> folders);

}  // namespace zar
