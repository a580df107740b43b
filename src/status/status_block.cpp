/*
 * Keeps the totals of one run and derives from them the percentages, times and gauges that its
 * statistics and display need. Workers' counters are summed with operator+=, and ccComputeStats
 * then works out the derived fields from total, so it has to be called again after total changes.
 * ccAddFailure collects entries for the final report, while ccGetSummary and ccSetSummary carry
 * totals and failures from one block to another.
 */
#include "status/status_block.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/display_names.h"
#include "base/text/display_numbers.h"
#include "filedata/codes.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "status/codes.h"

namespace zar {
namespace {

constexpr std::size_t longestFailureName = 6767;

// What is left of the whole, in percent; all of it when there is no whole.
std::int32_t percentOf(std::uint64_t part, std::uint64_t whole) {
    // Callers subtract the result from 100, so an empty whole means no reduction. The fraction is
    // cut off: 2 of 3 gives 66, hence a reduction of 34.
    if (whole == 0) return 100;
    return static_cast<std::int32_t>(static_cast<double>(part) * 100 / static_cast<double>(whole));
}

// Maps a rate of 0 to 5000 KB/s onto a quarter sine wave, so slow rates move the gauge more than
// fast ones. 2500 gives sin(0.785), a reading of 70, not 50. Rates above 5000 read the same as
// 5000.
std::uint32_t gauge(std::uint64_t bytes, double microseconds) {
    const double rate = std::clamp(utCalcRateKBps(bytes, microseconds), 0.0, 5000.0);
    return static_cast<std::uint32_t>(std::sin(rate / 5000 * 1.57) * 100);
}

}  // namespace

// A new counter needs its own line here, or its value is lost when the workers' counts are added
// up.
TaskletCounters& TaskletCounters::operator+=(const TaskletCounters& other) {
    objectsInspected += other.objectsInspected;
    objectsSent += other.objectsSent;
    objectsFailed += other.objectsFailed;
    systemObjectFailures += other.systemObjectFailures;
    objectsDeleted += other.objectsDeleted;
    objectsSkipped += other.objectsSkipped;
    objectsAssigned += other.objectsAssigned;
    objectsExpired += other.objectsExpired;
    objectsUpdated += other.objectsUpdated;
    objectsRebound += other.objectsRebound;
    objectsEncrypted += other.objectsEncrypted;
    subfileObjects += other.subfileObjects;
    journalObjects += other.journalObjects;
    snapDiffObjects += other.snapDiffObjects;
    objectsGrown += other.objectsGrown;
    transactionObjects += other.transactionObjects;
    cacheAdded += other.cacheAdded;
    cacheHandled += other.cacheHandled;
    bytesInspected += other.bytesInspected;
    bytesTransferred += other.bytesTransferred;
    bytesAssigned += other.bytesAssigned;
    bytesPreCompress += other.bytesPreCompress;
    bytesPostCompress += other.bytesPostCompress;
    subfileBaseBytes += other.subfileBaseBytes;
    bytesPlanned += other.bytesPlanned;
    bytesKnown += other.bytesKnown;
    for (std::size_t i = 0; i < dedup.size(); ++i) dedup[i] += other.dedup[i];
    dedupExtents += other.dedupExtents;
    for (std::size_t i = 0; i < lanFree.size(); ++i) lanFree[i] += other.lanFree[i];
    transferTime += other.transferTime;
    waitedTime += other.waitedTime;
    return *this;
}

// The -999 marks kinds without a compression figure only until ccComputeStats, which sets the
// field for every kind.
QzcStatusBlock::QzcStatusBlock(RunKind kind, std::u16string_view name)
    : operation(kind),
      runName(name),
      subfilePossible(isOneOf(kind, RunKind::incremental, RunKind::selective, RunKind::group,
                              RunKind::groupOther, RunKind::vmBackup)),
      compressionPercent(isDeletion(kind) || isOneOf(kind, RunKind::restore, RunKind::retrieve,
                                                     RunKind::recall, RunKind::imageRestore)
                             ? -999
                             : 0) {}

void QzcStatusBlock::ccComputeStats() {
    using Microseconds = std::chrono::duration<double, std::micro>;
    // The steady clock keeps changes of the system time out of the result.
    elapsedTime = Microseconds(std::chrono::steady_clock::now() - start_).count() - total.waitedTime;

    // Without deduplicated data, compression is measured on the run's own byte counts; otherwise
    // on slots 2 and 3, so 200 bytes compressed to 150 give 25. Data that grew gives a negative
    // percentage, which is why the field is signed.
    if (total.dedup[0] == 0) {
        dedupReduction = 0;
        compressionPercent = total.bytesPostCompress == 0
                                 ? 0
                                 : 100 - percentOf(total.bytesPostCompress, total.bytesPreCompress);
    } else {
        dedupReduction = utCalcPctReduction(total.dedup[0], total.dedup[1]);
        compressionPercent =
            total.dedup[2] != 0 && total.dedup[3] != 0 ? 100 - percentOf(total.dedup[3], total.dedup[2]) : 0;
    }

    std::uint64_t sent = total.bytesTransferred;
    // For these kinds the smaller count is taken as sent. A zero bytesPostCompress is passed over,
    // as it would make everything look saved.
    if ((isImage(operation) || operation == RunKind::vmBackup) && total.bytesPostCompress != 0)
        sent = std::min(sent, total.bytesPostCompress);
    // The larger of inspected and sent serves as the whole, so the part never exceeds it.
    totalReduction = sent == 0 && total.bytesPreCompress != 0
                         ? 0
                         : utCalcPctReduction(std::max(total.bytesInspected, sent), sent);
    // Raised to zero before the cast, since a negative value would wrap to a huge unsigned one. 30
    // bytes against a base of 120 give 75.
    subfileReductionPercent = static_cast<std::uint32_t>(
        std::max(0, 100 - percentOf(total.bytesPreCompress, total.subfileBaseBytes)));
    networkGauge = gauge(total.bytesTransferred, total.transferTime);
    aggregateGauge = gauge(total.bytesTransferred, elapsedTime);
}

void QzcStatusBlock::ccAddFailure(Rc rc, MessageNumber message, const ObjectNames& names) {
    if (rc == rc::fileChanging || rc == rc::skippedByUser || rc == rc::excludedFromBackup) return;
    const std::u16string fs(strFsDisplayName(names.fs, names.hl));
    // An image is a whole file space, so its failure is named by that alone, without directory and
    // file.
    const bool isWhole = isImage(operation) || operation == RunKind::imageRestore;
    std::u16string name = toUtf16(isWhole ? typedPathOf(fs) : typedPathOf(fs, names.hl, names.ll));
    // The limit includes the dots: a name of 7000 UTF-16 units keeps its first 6764 and ends up
    // with 6767.
    if (name.size() > longestFailureName) name.replace(longestFailureName - 3, name.npos, u"...");
    std::u16string text = nlMsgTextW(message, fs, names.hl, names.ll);
    if (text.empty()) return;
    failures.push_back({rc, message, std::move(name), std::move(text)});
}

void QzcStatusBlock::ccGetSummary(StatisticsSummary& summary) const {
    // The values are matched by position, so their order must follow the members of
    // StatisticsSummary. Whatever summary held before is replaced.
    summary = {total,           cacheLoad,    cachePass, encryptionType, elapsedTime, remoteStatusText,
               remoteLastError, summaryValue, failures};
}

// Overwrites the totals instead of adding to them, so anything this block counted earlier is gone.
// The summary is taken by value so that its texts and failures can be moved out.
void QzcStatusBlock::ccSetSummary(StatisticsSummary summary) {
    total = summary.total;
    cacheLoad = summary.cacheLoad;
    cachePass = summary.cachePass;
    encryptionType = summary.encryptionType;
    elapsedTime = summary.elapsedTime;
    remoteStatusText = std::move(summary.remoteStatusText);
    remoteLastError = std::move(summary.remoteLastError);
    summaryValue = summary.value;
    std::ranges::move(summary.failures, std::back_inserter(failures));
    using Microseconds = std::chrono::duration<double, std::micro>;
    // Moving the start back by the earlier time makes the next ccComputeStats count on from it.
    // For other kinds that call measures from this block's own start and replaces the elapsedTime
    // set above.
    if (operation == RunKind::vmBackup)
        start_ -= std::chrono::duration_cast<std::chrono::steady_clock::duration>(
            Microseconds(summary.elapsedTime));
}

}  // namespace zar
