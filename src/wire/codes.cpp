#include "wire/codes.h"

namespace zar {

std::string_view cuObjTypeName(ObjType type) {
    switch (type) {
        case ObjType::none:
            break;
        case ObjType::file:
            return "FILE";
        case ObjType::directory:
            return "DIRECTORY";
        case ObjType::virtualVolume:
            return "VIRT VOLUME";
        case ObjType::nqrFilesAndDirs:
            return "NQR FILES+DIRS";
        case ObjType::image:
            return "IMAGE";
        case ObjType::backupSet:
            return "BACKUPSET";
        case ObjType::filespace:
            return "FILESPACE";
        case ObjType::delta:
            return "DELTA";
        case ObjType::base:
            return "BASE";
        case ObjType::groupLeader:
            return "GROUP LEADER";
        case ObjType::groupMember:
            return "GROUP MEMBER";
        case ObjType::imageBase:
            return "IMAGE BASE";
        case ObjType::imageDelta:
            return "IMAGE DELTA";
        case ObjType::imageVolExtents:
            return "IMAGE VOL EXTENTS";
        case ObjType::imageVolData:
            return "IMAGE VOL DATA";
        case ObjType::imageObfExtents:
            return "IMAGE OBF EXTENTS";
        case ObjType::imageObfData:
            return "IMAGE OBF DATA";
        case ObjType::groupBase:
            return "GROUP BASE";
        case ObjType::groupDiff:
            return "GROUP DIFF";
        case ObjType::groupList:
            return "GROUP LIST";
        case ObjType::localDataCont:
            return "LOCAL DATA CONT";
        case ObjType::imageMultipart:
            return "IMAGE MULTIPART";
        case ObjType::wildcard:
            return "WILDCARD";
        case ObjType::filesAndDirs:
            return "QRY FILES+DIRS";
    }
    return "UNKNOWN";
}

std::string_view cuRepositoryName(Repository repository) {
    switch (repository) {
        case Repository::all:
            return "ALL";
        case Repository::archive:
            return "ARCHIVE";
        case Repository::backup:
            return "BACKUP";
        case Repository::anyMatch:
            return "ANYMATCH";
        case Repository::disasterBackup:
            return "DISASTERBACKUP";
    }
    return "???";
}

std::string_view cuMediaClassName(std::uint8_t mediaClass) {
    switch (mediaClass) {
        case mediaClass::fixed:
            return "fixed";
        case mediaClass::library:
            return "library";
        case mediaClass::network:
            return "network";
        case mediaClass::shelf:
            return "shelf";
        case mediaClass::offsite:
            return "offsite";
        case mediaClass::unavailable:
            return "unavailable";
        default:
            return "UNKNOWN";
    }
}

}  // namespace zar
