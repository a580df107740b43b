#include "wire/codes.h"

#include "platform/table.h"

namespace zar {

std::string_view cuObjTypeName(ObjType type) {
    constexpr std::pair<ObjType, std::string_view> names[] = {
        {ObjType::file, "FILE"},
        {ObjType::directory, "DIRECTORY"},
        {ObjType::virtualVolume, "VIRT VOLUME"},
        {ObjType::nqrFilesAndDirs, "NQR FILES+DIRS"},
        {ObjType::image, "IMAGE"},
        {ObjType::backupSet, "BACKUPSET"},
        {ObjType::filespace, "FILESPACE"},
        {ObjType::delta, "DELTA"},
        {ObjType::base, "BASE"},
        {ObjType::groupLeader, "GROUP LEADER"},
        {ObjType::groupMember, "GROUP MEMBER"},
        {ObjType::imageBase, "IMAGE BASE"},
        {ObjType::imageDelta, "IMAGE DELTA"},
        {ObjType::imageVolExtents, "IMAGE VOL EXTENTS"},
        {ObjType::imageVolData, "IMAGE VOL DATA"},
        {ObjType::imageObfExtents, "IMAGE OBF EXTENTS"},
        {ObjType::imageObfData, "IMAGE OBF DATA"},
        {ObjType::groupBase, "GROUP BASE"},
        {ObjType::groupDiff, "GROUP DIFF"},
        {ObjType::groupList, "GROUP LIST"},
        {ObjType::localDataCont, "LOCAL DATA CONT"},
        {ObjType::imageMultipart, "IMAGE MULTIPART"},
        {ObjType::wildcard, "WILDCARD"},
        {ObjType::filesAndDirs, "QRY FILES+DIRS"},
    };
    return valueIn(names, type, "UNKNOWN");
}

std::string_view cuRepositoryName(Repository repository) {
    constexpr std::pair<Repository, std::string_view> names[] = {
        {Repository::all, "ALL"},
        {Repository::archive, "ARCHIVE"},
        {Repository::backup, "BACKUP"},
        {Repository::anyMatch, "ANYMATCH"},
        {Repository::disasterBackup, "DISASTERBACKUP"},
    };
    return valueIn(names, repository, "???");
}

std::string_view cuMediaClassName(std::uint8_t mediaClass) {
    constexpr std::pair<std::uint8_t, std::string_view> names[] = {
        {mediaClass::fixed, "fixed"},     {mediaClass::library, "library"},
        {mediaClass::network, "network"}, {mediaClass::shelf, "shelf"},
        {mediaClass::offsite, "offsite"}, {mediaClass::unavailable, "unavailable"},
    };
    return valueIn(names, mediaClass, "UNKNOWN");
}

}  // namespace zar
