// Numbers that verbs carry and that client and server must both know.
#pragma once

#include <cstdint>
#include <string_view>

namespace zar {

enum class Vote : std::uint8_t { commit = 1, abort = 2 };
inline constexpr std::uint16_t abortNoMatch = 2;  // the reason when nothing matches a query

enum class ConfirmAnswer : std::uint8_t { yes = 1, no = 2, skip = 3 };

enum class ObjType : std::uint8_t {
    none = 0,
    file = 1,
    directory = 2,
    virtualVolume = 4,
    nqrFilesAndDirs = 5,
    image = 6,
    backupSet = 7,
    filespace = 8,
    delta = 9,
    base = 10,
    groupLeader = 11,
    groupMember = 12,
    imageBase = 13,
    imageDelta = 14,
    imageVolExtents = 15,
    imageVolData = 16,
    imageObfExtents = 17,
    imageObfData = 18,
    groupBase = 20,
    groupDiff = 21,
    groupList = 22,
    localDataCont = 23,
    imageMultipart = 252,
    wildcard = 254,
    filesAndDirs = 255,  // in queries
};
std::string_view cuObjTypeName(ObjType type);

enum class ObjState : std::uint8_t { active = 1, inactive = 2, any = 255 };

enum class Repository : std::uint8_t {
    all = 1,
    archive = 10,
    backup = 11,
    anyMatch = 12,
    disasterBackup = 13,
};
std::string_view cuRepositoryName(Repository repository);

enum class GroupAction : std::uint16_t { begin = 1, open = 2, close = 3, add = 4, assignTo = 5, remove = 6 };

// Types of groups and of their members.
namespace groupType {
inline constexpr std::uint8_t none = 0, delta = 1, peer = 2, imageDelta = 3, attr = 4;
}

// Whether the days of an archive count yet.
namespace retention {
inline constexpr std::uint8_t runs = 1, waitsForEvent = 2;
}

std::string_view cuMediaClassName(std::uint8_t mediaClass);

// The code page of file spaces that keep their names as Unicode.
inline constexpr std::uint16_t unicodeCodePage = 0x7000;

}  // namespace zar
