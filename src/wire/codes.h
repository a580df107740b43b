// Numbers that verbs carry and that client and server must both know.
#pragma once

#include <cstdint>
#include <string_view>

namespace zar {

enum class Vote : std::uint8_t { commit = 1, abort = 2 };

// Why the server votes abort or ends an object. Clients decide by it what becomes of each object, and
// return it as a code of the same number.
namespace abortReason {
inline constexpr std::uint16_t system = 1;
inline constexpr std::uint16_t noMatch = 2;  // nothing matches a query
inline constexpr std::uint16_t byClient = 3;
inline constexpr std::uint16_t noSuchObject = 4;
inline constexpr std::uint16_t noData = 5;  // the object never had any
inline constexpr std::uint16_t passwordRefused = 6;
inline constexpr std::uint16_t mountNeeded = 9;
inline constexpr std::uint16_t tooLarge = 10;
inline constexpr std::uint16_t noSpace = 11;
inline constexpr std::uint16_t noRoomForObject = 12;
inline constexpr std::uint16_t largerThanEstimated = 13;
inline constexpr std::uint16_t notServed = 14;
inline constexpr std::uint16_t busy = 15;
inline constexpr std::uint16_t fileSpaceExists = 19;
inline constexpr std::uint16_t poolUnavailable = 24;
inline constexpr std::uint16_t storageUsedUp = 25;
inline constexpr std::uint16_t duplicateObject = 32;
inline constexpr std::uint16_t cannotRestart = 37;
inline constexpr std::uint16_t restorePending = 38;
inline constexpr std::uint16_t noMountPoint = 41;
inline constexpr std::uint16_t volumeFailed = 43;  // of a backup set
inline constexpr std::uint16_t noSuchBase = 44;
inline constexpr std::uint16_t attributesInconsistent = 45;
inline constexpr std::uint16_t held = 49;
inline constexpr std::uint16_t inUse = 50;
inline constexpr std::uint16_t comesAlone = 143;  // not within a streamed restore
inline constexpr std::uint16_t damagedData = 236;
inline constexpr std::uint16_t pieceMissing = 254;  // that the client took for known
inline constexpr std::uint16_t dedupInconsistent = 255;
inline constexpr std::uint16_t dedupOff = 257;
}  // namespace abortReason

// Types of sessions. Those up to `scheduled` are of nodes, the others of administrators.
namespace sessionType {
inline constexpr std::uint8_t openRegistration = 2, nodeUpdate = 3, general = 4, scheduled = 5,
                              adminConsole = 6, adminGeneral = 7, adminUpdate = 8, adminMount = 10;
}
// Who signs on.
namespace idType {
inline constexpr std::uint8_t administrator = 1, node = 2;
}
// Result codes of the sign-on verbs; the client returns them plus 50.
namespace signOnResult {
inline constexpr std::uint8_t accepted = 0, notServed = 1, passwordExpired = 2, unknownNode = 3, locked = 11,
                              reconnect = 19, refused = 30;
}
// Verdicts of AuthResult and AuthResultEx.
namespace authVerdict {
inline constexpr std::uint8_t accepted = 1, wrongPassword = 2, passwordExpired = 3, locked = 4,
                              lockedByDirectory = 5, expiresSoon = 6, expiredWithWarning = 7;
}
// What the server settles for a node, or leaves to it.
namespace serverSetting {
inline constexpr std::uint8_t yes = 1, no = 2, asClientWants = 3;
}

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

// What an update of a file space changes; bits.
namespace fsUpdate {
inline constexpr std::uint64_t name = 0x1;
inline constexpr std::uint64_t type = 0x2;
inline constexpr std::uint64_t info = 0x4;
inline constexpr std::uint64_t backupStarts = 0x8;  // the server takes its own time
inline constexpr std::uint64_t backupCompleted = 0x10;
inline constexpr std::uint64_t occupancy = 0x20;
inline constexpr std::uint64_t capacity = 0x40;
inline constexpr std::uint64_t delimiter = 0x80;
inline constexpr std::uint64_t incrementalImage = 0x100;
inline constexpr std::uint64_t renameState = 0x200;  // nobody is asked about its rename again
inline constexpr std::uint64_t fullImage = 0x400;
inline constexpr std::uint64_t maxPathLength = 0x800;
inline constexpr std::uint64_t objectCount = 0x1000;
inline constexpr std::uint64_t backupStored = 0x10000, archiveStored = 0x20000, migrationStored = 0x40000;
inline constexpr std::uint64_t entity = 0x100000;
inline constexpr std::uint64_t protectSize = 0x200000;
inline constexpr std::uint64_t macAddress = 0x400000;
// A backup or archive that begins, in its first commits, or has come to its end. The information is its name:
// see verbs/run_history.h.
inline constexpr std::uint64_t runBegins = 0x800000, runEnds = 0x1000000;
}  // namespace fsUpdate

// What an update of a backup changes; bits.
namespace backupUpdate {
inline constexpr std::uint16_t owner = 0x1, attributes = 0x2;
}
// What an update of an archive changes; bits.
namespace archiveUpdate {
inline constexpr std::uint16_t owner = 0x1, attributes = 0x2, description = 0x4;
// Another archive with the same description holds the object as well: it is kept as long.
inline constexpr std::uint16_t renew = 0x8;
}  // namespace archiveUpdate

// Tells what decides about the retention of archived objects.
enum class RetentionSignal : std::uint8_t {
    event = 1,  // the event has come that their retention waits for
    hold = 2,   // nothing may delete them
    release = 3,
};
// Whether the days of an archive count yet.
namespace retention {
inline constexpr std::uint8_t runs = 1, waitsForEvent = 2;
}

// Where a streamed restore stands when the client asks for it.
namespace restorePhase {
inline constexpr std::uint8_t begins = 0, goesOn = 1, ended = 2;
}
// Which changes since an image a client asks for; or for the number that the next version gets, which comes
// as the only object's; or for the runs by which a day is understood; or for names that were deleted and
// could be patterns. Servers that know dates alone find none.
namespace reconcileAction {
inline constexpr std::uint8_t remove = 1, restore = 2, number = 3, runs = 4, deletedNames = 5;
}
// What is done about a volume that must be mounted.
namespace mountAnswer {
inline constexpr std::uint8_t mounted = 1, abort = 2, skip = 3, dontAskAgain = 4;
}

// What the data of an object lies on.
namespace mediaClass {
inline constexpr std::uint8_t fixed = 16, library = 32, network = 48, shelf = 64, offsite = 80,
                              unavailable = 240;
}
std::string_view cuMediaClassName(std::uint8_t mediaClass);

// The code page of file spaces that keep their names as Unicode.
inline constexpr std::uint16_t unicodeCodePage = 0x7000;

}  // namespace zar
