// What a worker tells the program that embeds the engine: an object begun, sent,
// restored or failed, a change of what it does, or a question that it waits on.
// The id says what happened; the class says which facts come with it. Workers
// don't make messages themselves, their QzcTaskletStatus does.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/ds_date.h"

namespace zar {

class QzcTaskletStatus;

enum class TaskletMsgId : std::uint16_t {
    none = 0,
    started = 1,
    sent = 2,
    status = 3,
    failed = 5,
    wait = 6,
    reopen = 7,
    keyWanted = 8,
    fsRename = 9,
    restoreStarted = 10,
    finished = 11,
    wrongKey = 13,
    restored = 14,
    restoreFailed = 15,
    objectFailed = 16,
    missingComponent = 17,
    fileExists = 18,
    diskFull = 19,
    accessDenied = 20,
    restoreWait = 21,
    dataUnavailable = 23,
    dataSkipped = 24,
    fileReadonly = 25,
    directoryRestored = 26,
    sizeExceeded = 27,
    waiting = 28,
    restoreKeyWanted = 29,
    waitForFiles = 30,
    restartNotPossible = 31,
    backupsetVolume = 32,
    restoreReopen = 33,
    restartRsmLast = 34,
    restartRsmNext = 35,
    restartRsm = 36,
    archiveDeleted = 37,
    destinationLarger = 38,
    qjfRestoreWarning = 39,
    rebootWarning = 40,
    filesProcessed = 41,
    nullSymlink = 42,
    backupExpired = 43,
    remoteOperation = 44,
    archiveDeleteConfirm = 45,
    encryptionNotAuthorized = 46,
    keyCheckSkipped = 47,
    lanFreeStats = 48,
    groupDeleted = 50,
    retentionEvent = 51,
    backupDeleteConfirm = 52,
    backupDeleted = 53,
    yesNo = 56,
    backupsetQuery = 57,
    tooManyLinks = 58,
    vmTaskProgress = 59,
    vmTaskState = 60,
    changedWhileRead = 61,
};

struct ObjectNames {
    std::u16string fs, hl, ll;
};

struct QzcTaskletMsg {
    QzcTaskletMsg(std::shared_ptr<const QzcTaskletStatus> sender, TaskletMsgId id)
        : tasklet(std::move(sender)), msgID(id) {}
    virtual ~QzcTaskletMsg() = default;
    QzcTaskletMsg(const QzcTaskletMsg&) = delete;
    QzcTaskletMsg& operator=(const QzcTaskletMsg&) = delete;

    const std::shared_ptr<const QzcTaskletStatus> tasklet;  // null for a question that no worker asks
    const TaskletMsgId msgID;
    std::uint16_t subKind = 0;     // of reopen messages and remote operations; 6 for a wait to show only
    std::uint16_t statusKind = 0;  // what the sender does now
    std::uint32_t value = 0;       // a return code or an argument of the event
    std::u16string text;           // for an output that does not know the code: to be shown, or asked

    // A question: the output puts the answer here, and how long the person took.
    bool wantsAnswer = false;
    Rc answer;
    double waitedTime = 0;  // microseconds
};

struct QzcTaskletMsgName : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
    ObjectNames names;
};

struct QzcTaskletMsgStatus : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
    std::array<std::uint32_t, 4> arguments{};
    std::u16string secondText;
    std::u16string systemObjectName;
    std::u16string extraName;
    std::uint32_t number = 0;
    std::uint64_t largeNumber = 0;
};

struct QzcTaskletMsgSent : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
    std::uint32_t transactionCount = 0;
    std::uint32_t action = 0;  // 48: sent as the difference to an earlier version
    std::uint16_t objectType = 0;
    std::uint64_t size = 0;
    bool isDirectory = false;
    bool isLink = false;
    std::uint16_t callbackCode = 69;  // 96 for an assigned object
};

struct QzcTaskletMsgKey : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
    std::uint64_t keyId = 0;
    Secret key;  // the answer; none when it stays empty
};

struct QzcTaskletMsgEncNotAuthorized : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
};

struct QzcTaskletMsgNamePrompt : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
    std::uint64_t size = 0;
};

struct QzcTaskletMsgWait : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
    std::array<std::u16string, 2> volumes;
    bool ofRestore = false;
    std::uint32_t reason = 0;
};

// How the question about an existing or busy file is to be settled.
enum class PromptKind : std::uint8_t { none = 0, ask = 1, replace = 2, skip = 3, replaceSilently = 4 };

struct QzcTaskletMsgFileError : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
    dsDate localDate, serverDate;
    std::uint64_t localSize = 0, serverSize = 0;
    PromptKind promptKind = PromptKind::none;
    bool skipAllApplies = false;
    bool allInForce = false;
    std::uint16_t objectType = 0;
    std::u16string displayName;
    std::uint16_t callbackCode = 0;
};

struct QzcTaskletMsgRestored : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
    ObjectNames destination;
    std::u16string destinationFullName;
    std::uint64_t size = 0;
    std::uint16_t objectType = 0;
    std::uint32_t restoreKind = 0, restoreFlags = 0;
    std::uint16_t callbackCode = 0;
};

struct QzcTaskletMsgFailed : QzcTaskletMsgName {
    using QzcTaskletMsgName::QzcTaskletMsgName;
    Rc failure;
    std::u16string shownName;
    std::uint32_t statusArgument = 0;
    std::uint16_t objectType = 0;
    std::uint32_t detail = 0;
};

struct QzcTaskletMsgFailedPrompt : QzcTaskletMsgFailed {
    using QzcTaskletMsgFailed::QzcTaskletMsgFailed;
    bool notCounted = false;  // set by the output: the object is no failure
};

// The volume of a backup set: asked for, and named by the output.
struct BackupsetVolume {
    std::uint32_t deviceKind = 0;
    std::u16string name;  // empty: there is none
    std::uint32_t positionKind = 0;
    std::uint32_t requestFlag = 0;
};

struct QzcTaskletMsgBackupset : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
    BackupsetVolume volume;
};

struct QzcTaskletMsgReopen : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
    enum SubKind : std::uint16_t { begins = 1, ended = 2, waits = 3, failed = 4, tells = 5 };
    std::u16string reason;  // with `tells`
};

struct QzcTaskletMsgPrompt : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
};

struct QzcTaskletMsgFilesProcessed : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
    std::uint64_t files = 0;
};

using LanFreeCounters = std::array<std::uint64_t, 4>;

struct QzcTaskletMsgLanFreeStats : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
    LanFreeCounters counters{};
};

// News of an operation that another client carries out for this one.
struct RemoteOperation {
    std::uint32_t code = 0;
    dsDate date;
    std::array<std::uint8_t, 2> flags{};
    std::array<std::uint8_t, 32> block{};
    std::array<std::u16string, 8> texts;
    std::uint64_t value = 0;
    std::array<std::uint8_t, 3> moreFlags{};
};

struct QzcTaskletMsgRemoteOperation : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
    RemoteOperation operation;
};

struct QzcTaskletMsgVMTaskProgress : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
    std::uint64_t progressKind = 0, progress = 0;
};

struct QzcTaskletMsgVMTaskState : QzcTaskletMsg {
    using QzcTaskletMsg::QzcTaskletMsg;
    std::uint64_t stateKind = 0, state = 0;
};

}  // namespace zar
