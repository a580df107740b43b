// What restores, queries and deletes report to, and ask of, the party that runs
// them: one callback with a code and the status block of the restore object.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "base/codes.h"
#include "base/secret.h"
#include "object/attributes.h"
#include "status/tasklet_messages.h"

namespace zar {

class SessionObject;

enum class RestoreNews : std::uint16_t {
    processingStarts = 1,
    restoring = 2,
    restored = 3,
    failed = 4,
    fileExists = 5,    // asks, value 108; reports a restore-if-newer skip, value 144
    diskFull = 6,      // asks
    accessDenied = 7,  // asks
    mountVolume = 8,   // asks
    finished = 9,
    progress = 10,
    dataUnavailable = 11,
    fileReadonly = 12,
    directoryRestored = 13,
    sizeExceeded = 14,
    waiting = 15,
    waitForFiles = 16,
    restartNotPossible = 17,  // asks
    filesProcessed = 18,
    nullSymlink = 19,
    reopenBegins = 20,
    reopenTells = 21,
    reopenWaits = 22,
    reopenSucceeded = 23,
    reopenFailed = 24,
    restartRsm = 26,  // ask
    restartRsmNext = 27,
    restartRsmLast = 28,
    backupsetVolume = 30,  // asks
    archiveDeleted = 35,
    dataSkipped = 36,
    destinationLarger = 37,  // asks
    qjfRestoreWarning = 39,  // asks
    rebootWarning = 40,      // asks
    missingComponent = 41,
    objectFailed = 44,
    backupExpired = 45,
    archiveDeleteConfirm = 46,  // asks
    remoteOperation = 47,
    remoteProgress = 48,
    groupDeleted = 49,
    retentionEvent = 50,
    fileExistsAgain = 51,  // asks
    restoredBySource = 52,
    tooManyLinks = 53,  // asks
    listed = 54,        // the value counts the bytes that will come
    ignored = 55,
    wrongKey = 83,
    keyWanted = 84,  // asks
    encryptionNotAuthorized = 85,
    keyCheckSkipped = 86,
    lanFreeStats = 87,
    statusMessage = 88,
    searchFound = 89,
    backupDeleteConfirm = 90,  // ask
    backupDeleted = 91,
    groupDeleteConfirm = 92,
    groupMemberDeleted = 93,
    yesNo = 94,  // asks
    restoringCounted = 95,
    restoredUninspected = 96,
    restoringAgain = 97,
    restoredUncounted = 98,
    vmTaskProgress = 99,
    vmTaskState = 100,
};

// Somebody who wants to know what came back, the journal service for one.
class RestoredObjectListener {
public:
    virtual ~RestoredObjectListener() = default;
    virtual bool restored(const std::u16string& localName,
                          const attrib_t& attrib) = 0;  // false: tell no more
};

// The status block of a restore object: what there is to know of its current object.
struct restNotifyInfo {
    std::uint32_t fsID = 0;
    ObjectNames source, destination;
    std::u16string destinationFullName;      // shown instead of the parts; forgotten after each object
    const attrib_t* attrib = nullptr;        // of the object, or of the local file that is in its way
    const attrib_t* serverAttrib = nullptr;  // of the object when `attrib` is the local file's
    char16_t drive = 0;
    SessionObject* session = nullptr;
    RestoredObjectListener* listener = nullptr;

    PromptKind promptKind = PromptKind::ask;
    bool allInForce = false;      // an answer for all objects holds already
    bool skipAllApplies = false;  // "skip all in use" was answered
    bool hasDestination = false;  // the destination is not the object's own place

    std::u16string messageText;
    std::u16string reopenReason;
    std::array<std::u16string, 2> volumes;
    std::uint32_t waitReason = 0;
    BackupsetVolume backupsetVolume;
    std::uint64_t keyId = 0;
    Secret* enteredKey = nullptr;  // with keyWanted: takes the answer

    std::uint32_t restoreKind = 0, restoreFlags = 0;
    std::uint64_t filesProcessed = 0;
    LanFreeCounters lanFree{};
    std::uint32_t number = 0;       // with status messages
    std::uint64_t largeNumber = 0;  // likewise; progress or state of a virtual machine
    std::uint32_t vmKind = 0;
    std::uint8_t percentage = 0;
    RemoteOperation remoteOperation;
};

// `value` is a return code or count, `count` bytes, `elapsed` microseconds and
// `kind` 1 for data written, 2 for expanded and 3 for compressed data.
using restNotifyFunc = std::function<Rc(RestoreNews news, restNotifyInfo& info, std::uint32_t value,
                                        std::uint64_t count, double elapsed, std::uint32_t kind)>;

}  // namespace zar
