// What a Windows machine calls its volumes. Its own registry has the letters, each with what it knows the
// partition by.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zar {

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
