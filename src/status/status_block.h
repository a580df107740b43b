// The statistics of one run: what its workers counted, and what follows from it.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "base/messages/message_number.h"
#include "base/rc.h"
#include "settings/option_values.h"
#include "status/tasklet_messages.h"

namespace zar {

// What a run does. It decides which lines its final statistics have. Those with
// "other" and "last" in their names are the same as far as statistics go.
enum class RunKind : std::uint32_t {
    incremental = 0,
    selective = 1,
    incrByDate = 2,
    archive = 3,
    deleteObjects = 4,
    restore = 5,
    retrieve = 6,
    recall = 8,  // of migrated files
    image = 14,
    imageOther = 15,
    expire = 16,
    nasBackup = 17,
    nasRestore = 20,
    snapshotImage = 21,
    imageRestore = 22,
    group = 25,  // system state and the like
    groupOther = 26,
    groupLast = 27,
    deleteMany = 28,  // tells only whether all are gone
    backupLast = 29,
    updateObjects = 35,
    deleteOther = 36,
    comparison = 39,
    restoreOther = 40,
    deleteLast = 41,
    vmScan = 42,
    vmBackup = 43,
};

template <class... Kinds>
constexpr bool isOneOf(RunKind kind, Kinds... kinds) {
    return ((kind == kinds) || ...);
}
constexpr bool isImage(RunKind kind) {
    return isOneOf(kind, RunKind::image, RunKind::imageOther, RunKind::snapshotImage);
}
constexpr bool isDeletion(RunKind kind) {
    return isOneOf(kind, RunKind::deleteObjects, RunKind::deleteOther, RunKind::deleteLast);
}

enum class CacheState : std::uint8_t { done = 0, initial = 1, running = 2 };

// What one worker counts until the run collects it.
struct TaskletCounters {
    std::uint32_t objectsInspected = 0, objectsSent = 0, objectsFailed = 0, systemObjectFailures = 0;
    std::uint32_t objectsDeleted = 0, objectsSkipped = 0, objectsAssigned = 0, objectsExpired = 0;
    std::uint32_t objectsUpdated = 0, objectsRebound = 0, objectsEncrypted = 0;
    std::uint32_t subfileObjects = 0, journalObjects = 0, snapDiffObjects = 0;
    std::uint32_t objectsGrown = 0, transactionObjects = 0;
    std::uint32_t cacheAdded = 0, cacheHandled = 0;
    std::uint64_t bytesInspected = 0, bytesTransferred = 0, bytesAssigned = 0;
    std::uint64_t bytesPreCompress = 0, bytesPostCompress = 0, subfileBaseBytes = 0;
    std::uint64_t bytesPlanned = 0;        // of the objects that are on their way, or were
    std::uint64_t bytesKnown = 0;          // of these, what the server had already
    std::array<std::uint64_t, 4> dedup{};  // before and after it, then its data before and after compression
    std::uint64_t dedupExtents = 0;
    LanFreeCounters lanFree{};
    double transferTime = 0, waitedTime = 0;  // microseconds

    TaskletCounters& operator+=(const TaskletCounters& other);
};

// What one worker does now, for the display.
struct QzcMiniStat {
    std::uint32_t tasklet = 0;
    ObjectNames names;
    std::uint64_t objectSize = 0;
    std::u16string statusText;
    std::uint32_t percentage = 0;
    bool recoveryMedia = false;
    bool largeObject = false;
    std::uint32_t displayBits = 0;  // of restores: displayBit
    std::uint32_t restoreKind = 0;
    std::uint16_t lastCode = 0;
};

namespace displayBit {
inline constexpr std::uint32_t found = 960;
inline constexpr std::uint32_t object = 0x13C0;
inline constexpr std::uint32_t dataArrives = 0x2000;
inline constexpr std::uint32_t waitingForFiles = 0x10000;
}  // namespace displayBit

struct FailureEntry {
    Rc rc;
    MessageNumber message;
    std::u16string name, text;
};

// What a run has counted, on its way into another one's block: of a run that goes on, or of another
// machine's.
struct StatisticsSummary {
    TaskletCounters total;
    CacheState cacheLoad = CacheState::initial, cachePass = CacheState::initial;
    EncryptionType encryptionType = EncryptionType::aes128;
    double elapsedTime = 0;
    std::u16string remoteStatusText, remoteLastError;
    std::uint32_t value = 0;  // of whoever sends it
    std::vector<FailureEntry> failures;
};

class QzcStatusBlock {
public:
    QzcStatusBlock(RunKind kind, std::u16string_view runName);

    const RunKind operation;
    const std::u16string runName;

    TaskletCounters total;
    CacheState cacheLoad = CacheState::initial, cachePass = CacheState::initial;
    bool lanFreeSession = false;
    bool snapDiff = false;
    bool dedupOn = false;
    bool allPlanned = false;  // nothing more will be found to do
    const bool subfilePossible;
    EncryptionType encryptionType = EncryptionType::aes128;
    TaskletMsgId lastMsgID = TaskletMsgId::none;
    std::vector<FailureEntry> failures;
    std::list<QzcMiniStat> workers;
    std::u16string remoteStatusText, remoteLastError;  // of another machine's run
    std::uint32_t summaryValue = 0;

    // Filled by ccComputeStats.
    double elapsedTime = 0;  // microseconds, without the time that people took to answer
    std::int32_t compressionPercent;
    std::uint32_t subfileReductionPercent = 0;
    std::uint32_t dedupReduction = 0, totalReduction = 0;  // hundredths of a percent
    std::uint32_t aggregateGauge = 0, networkGauge = 0;    // 0 to 100

    void ccComputeStats();

    // For the report at the end. Failures without a text, and those that a person
    // chose or that are none, are not kept.
    void ccAddFailure(Rc rc, MessageNumber message, const ObjectNames& names);

    void ccGetSummary(StatisticsSummary& summary) const;
    // The failures that it has are added to those here. Backups of machines go on counting their time.
    void ccSetSummary(StatisticsSummary summary);

    // Why snapshots could not be compared; empty when nothing was wrong.
    const std::u16string& ccGetSnapDiffError() const { return snapDiffError_; }
    void ccSetSnapDiffError(std::u16string_view reason) { snapDiffError_ = reason; }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    std::u16string snapDiffError_;
};

}  // namespace zar
