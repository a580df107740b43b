/*
 * Turns a run's status block into the ordered list of message numbers and texts that make up its
 * final statistics. statisticsLines builds a short-lived Lines object, whose make chooses by run
 * kind between a short set of object counts and the full set of allCounts, after which closing
 * adds bytes, times, rates and reductions. The elapsed time and the reductions are read from the
 * block as they stand, so ccComputeStats has to run before the lines are made.
 */
#include "status/statistics_lines.h"

#include <algorithm>

#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "platform/text/text.h"

namespace zar {
namespace {

using enum RunKind;

bool isRestore(RunKind kind) {
    return isOneOf(kind, restore, nasRestore, imageRestore, restoreOther);
}

// The tests go from top to bottom, and a kind that none of them names, such as archive or
// updateObjects, ends with 14953.
MessageNumber objectsMessageOf(RunKind kind) {
    if (isDeletion(kind)) return 14957;
    if (isRestore(kind)) return 14955;
    if (kind == retrieve) return 14956;
    if (isImage(kind) || isOneOf(kind, incremental, selective, incrByDate, expire, nasBackup, group,
                                 groupOther, groupLast, backupLast, comparison, vmScan, vmBackup))
        return 14954;
    return 14953;
}

MessageNumber encryptionMessageOf(EncryptionType type) {
    switch (type) {
        case EncryptionType::aes256:
            return 26101;
        case EncryptionType::aes128:
            return 10891;
        default:
            return 10890;
    }
}

// Takes hundredths of a percent, so 1234 becomes 12.34.
std::u16string hundredths(std::uint32_t value) {
    return formatText(u"%.2f", value / 100.0);
}

class Lines {
public:
    // Keeps references to the block and its counters, so the block must outlive this object.
    Lines(const QzcStatusBlock& block, bool dedup, bool compression)
        : block_(block), total_(block.total), dedup_(dedup), compression_(compression) {}

    std::vector<StatisticsLine> make();

private:
    void add(MessageNumber message, std::u16string value) { lines_.push_back({message, std::move(value)}); }
    // Takes 32 bits only. A 64-bit count passed here would be narrowed silently, which is why
    // dedupExtents is formatted by its caller.
    void add(MessageNumber message, std::uint32_t count) { add(message, utFormatUInt32(count)); }
    void addBytes(MessageNumber message, std::uint64_t bytes) { add(message, utFormatByteCount(bytes)); }

    void allCounts();
    void closing();

    const QzcStatusBlock& block_;
    const TaskletCounters& total_;
    const bool dedup_, compression_;
    std::vector<StatisticsLine> lines_;
};

std::vector<StatisticsLine> Lines::make() {
    const RunKind kind = block_.operation;
    const MessageNumber objects = objectsMessageOf(kind);
    // This kind gets a single line without a value, chosen by whether anything failed, and none of
    // the closing lines.
    if (kind == deleteMany) {
        add(total_.objectsFailed == 0 ? MessageNumber(2029) : MessageNumber(2030), u"");
        return lines_;
    }
    if (isDeletion(kind) || isRestore(kind) ||
        isOneOf(kind, retrieve, nasBackup, updateObjects, comparison)) {
        if (kind == comparison) add(14952, total_.objectsInspected);
        add(objects, total_.objectsSent);
        add(14959, total_.objectsFailed);
        if (kind == updateObjects) add(14960, total_.objectsUpdated);
        // NAS runs end with their object counts; bytes, times and rates are left out.
        if (isOneOf(kind, nasBackup, nasRestore)) return lines_;
    } else {
        allCounts();
    }
    closing();
    return lines_;
}

void Lines::allCounts() {
    const RunKind kind = block_.operation;
    add(14952, total_.objectsInspected);
    // A groupOther run shows this count even when it is zero.
    if (kind == groupOther || total_.objectsAssigned != 0) add(14951, total_.objectsAssigned);
    add(objectsMessageOf(kind), total_.objectsSent);
    add(14958, total_.objectsRebound);
    add(14960, total_.objectsUpdated);
    // Deletions use 14957 for objectsSent, but make keeps them out of this method, so the number
    // appears once in a list.
    add(14957, total_.objectsDeleted);
    add(14970, total_.objectsExpired);
    add(14959, total_.objectsFailed);
    if (kind == vmBackup) add(14287, total_.objectsSkipped);
    add(14197, total_.objectsEncrypted);
    if (total_.objectsEncrypted != 0) add(14196, nlMsgTextW(encryptionMessageOf(block_.encryptionType)));
    if (block_.snapDiff) add(14939, total_.snapDiffObjects);
    if (block_.subfilePossible && !dedup_) add(14965, total_.subfileObjects);
    if (dedup_) add(14982, utFormatUInt64(total_.dedupExtents));
    add(14914, total_.objectsGrown);
    add(14916, total_.transactionObjects);
    addBytes(14977, total_.bytesInspected);
    if (dedup_) {
        // With compression off nothing may have been counted before compression; the transferred
        // bytes then stand in for the zero.
        addBytes(14975, !compression_ && total_.bytesPreCompress == 0 ? total_.bytesTransferred
                                                                      : total_.bytesPreCompress);
        addBytes(14984, total_.dedup[0]);
        addBytes(14198, total_.dedup[1]);
    }
}

void Lines::closing() {
    const RunKind kind = block_.operation;
    addBytes(14961, isImage(kind) || kind == vmBackup ? total_.bytesPostCompress : total_.bytesTransferred);
    // Slot 3 holds the count for restores and retrieves, slot 2 the one for other kinds.
    if (block_.lanFreeSession && !isDeletion(kind))
        addBytes(14971, total_.lanFree[isRestore(kind) || kind == retrieve ? 3 : 2]);
    // Microseconds divided by 10000 are hundredths of a second: 12345678 becomes 1234, shown with
    // two decimals.
    add(14963, utFormatUInt32(static_cast<std::uint32_t>(total_.transferTime / 10000), 2));
    // Both rates use the same bytes: first over the transfer time summed over the workers, then
    // over the run's elapsed time.
    add(14966, utFormatRate(total_.bytesTransferred, total_.transferTime));
    add(14967, utFormatRate(total_.bytesTransferred, block_.elapsedTime));
    if (!isOneOf(kind, restore, retrieve, imageRestore)) {
        add(14968, formatText(u"%d", block_.compressionPercent));
        if (dedup_) add(14981, hundredths(block_.dedupReduction));
        add(14976, hundredths(block_.totalReduction));
    }
    if (block_.subfilePossible && !dedup_) add(14969, formatText(u"%u", block_.subfileReductionPercent));
    add(14964, elapsedTimeText(block_));
}

}  // namespace

std::u16string elapsedTimeText(const QzcStatusBlock& block) {
    // elapsedTime has the waited time taken off and can be negative. It is raised to zero first
    // because converting a negative double to an unsigned type is undefined.
    const auto seconds = static_cast<std::uint64_t>(std::max(0.0, block.elapsedTime) / 1e6);
    dsHostDate time;
    // The hour field has one byte, so longer runs stop at 255 instead of wrapping: 1000000 seconds
    // are 277 hours and come out as 255:46:40.
    time.hour = static_cast<std::uint8_t>(std::min<std::uint64_t>(255, seconds / 3600));
    time.minute = static_cast<std::uint8_t>(seconds / 60 % 60);
    time.second = static_cast<std::uint8_t>(seconds % 60);
    return toUtf16(timeToString(dateFromHost(time)));
}

std::vector<StatisticsLine> statisticsLines(const QzcStatusBlock& block, bool dedup, bool compression) {
    return Lines(block, dedup, compression).make();
}

}  // namespace zar
