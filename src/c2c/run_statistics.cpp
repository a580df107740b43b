#include "c2c/run_statistics.h"

#include <algorithm>
#include <utility>

#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::uint32_t secondsOfDay = 86400;

dsDate elapsedDate(double microseconds) {
    const auto seconds = static_cast<std::uint32_t>(microseconds / 1e6);
    dsDate date;
    date.day = static_cast<std::uint8_t>(std::min(seconds / secondsOfDay, 255U));
    date.hour = static_cast<std::uint8_t>(seconds / 3600 % 24);
    date.minute = static_cast<std::uint8_t>(seconds / 60 % 60);
    date.second = static_cast<std::uint8_t>(seconds % 60);
    return date;
}

double elapsedTime(const dsDate& date) {
    return 1e6 * (date.day * double{secondsOfDay} + date.hour * 3600 + date.minute * 60 + date.second);
}

std::uint64_t rateOf(std::uint64_t bytes, double microseconds) {
    return microseconds > 0 ? static_cast<std::uint64_t>(static_cast<double>(bytes) * 1e6 / microseconds) : 0;
}

// Each figure that both know, once for both ways.
void eachFigure(auto& total, auto& news, auto&& is) {
    is(total.objectsAssigned, news.objectsAssigned);
    is(total.objectsInspected, news.objectsExamined);
    is(total.objectsSent, news.objectsCompleted);
    is(total.objectsFailed, news.objectsFailed);
    is(total.objectsDeleted, news.objectsDeleted);
    is(total.objectsExpired, news.objectsExpired);
    is(total.objectsRebound, news.objectsRebound);
    is(total.objectsUpdated, news.objectsUpdated);
    is(total.objectsEncrypted, news.objectsEncrypted);
    is(total.objectsSkipped, news.objectsSkipped);
    is(total.subfileObjects, news.objectsSubfile);
    is(total.bytesTransferred, news.totalBytes);
    is(total.bytesInspected, news.totalBytesInspected);
    is(total.bytesPreCompress, news.preCompressBytes);
    is(total.bytesPostCompress, news.postCompressBytes);
    is(total.dedup[0], news.preDedupEngineBytes);
    is(total.dedup[1], news.postDedupEngineBytes);
    is(total.lanFree[0], news.VsAgntBytesSent);
    is(total.lanFree[1], news.VsAgntBytesRecv);
    is(total.lanFree[2], news.VsAgntDataBytesSent);
    is(total.lanFree[3], news.VsAgntDataBytesRecv);
}

}  // namespace

AgentProgress progressOf(const QzcStatusBlock& block, std::string line) {
    return {std::move(line),
            block.total,
            block.elapsedTime,
            static_cast<std::uint32_t>(std::max(block.compressionPercent, 0)),
            block.dedupReduction,
            block.totalReduction,
            block.aggregateGauge,
            block.networkGauge,
            block.lanFreeSession,
            block.dedupOn,
            false,
            block.encryptionType,
            {block.workers.begin(), block.workers.end()}};
}

void fillStatistics(const AgentProgress& progress, verb::DiStatsNew& news) {
    news.funcType = verb::DiStatsNew::progress;
    news.statusMsg = progress.line;
    eachFigure(progress.total, news, [](const auto& from, auto& to) { to = from; });
    news.elapTime = elapsedDate(progress.elapsedTime);
    news.transferRate = rateOf(progress.total.bytesTransferred, progress.total.transferTime);
    news.aggrTransferRate = rateOf(progress.total.bytesTransferred, progress.elapsedTime);
    news.aggrRateProgress = progress.aggregateGauge;
    news.networkRateProgress = progress.networkGauge;
    news.compressRatio = progress.compressionPercent;
    news.distDedupRatio = progress.dedupReduction;
    news.dataReductionRatio = progress.totalReduction;
    news.distDeduplication = progress.dedupOn;
    news.usingJournal = progress.total.journalObjects > 0;
    news.lanfreeEnabled = progress.lanFree;
    news.dataEncryptionType = static_cast<std::uint32_t>(progress.encryption);
    news.completedFlag = progress.hasEnded;
    for (const QzcMiniStat& worker : progress.workers) {
        if (news.numMiniStat == news.miniStat.size()) break;
        verb::MiniStat& slot = news.miniStat[news.numMiniStat++];
        slot.statWord = worker.tasklet;
        slot.statQuad = worker.objectSize;
        slot.fileSpace = worker.names.fs;
        slot.pathName = worker.names.hl;
        slot.fileName = worker.names.ll;
        slot.statusMsg = worker.statusText;
        slot.progPercent = worker.percentage;
    }
}

AgentProgress readStatistics(const verb::DiStatsNew& news) {
    AgentProgress progress;
    progress.line = toUtf8(news.statusMsg.text({}));
    eachFigure(progress.total, news, [](auto& to, const auto& from) { to = from; });
    progress.elapsedTime = elapsedTime(news.elapTime);
    progress.aggregateGauge = news.aggrRateProgress;
    progress.networkGauge = news.networkRateProgress;
    progress.compressionPercent = news.compressRatio;
    progress.dedupReduction = news.distDedupRatio;
    progress.totalReduction = news.dataReductionRatio;
    progress.dedupOn = news.distDeduplication != 0;
    progress.lanFree = news.lanfreeEnabled != 0;
    progress.encryption = static_cast<EncryptionType>(news.dataEncryptionType);
    progress.hasEnded = news.completedFlag != 0;
    const std::size_t count = std::min<std::size_t>(news.numMiniStat, news.miniStat.size());
    for (std::size_t i = 0; i < count; ++i) {
        const verb::MiniStat& slot = news.miniStat[i];
        QzcMiniStat& worker = progress.workers.emplace_back();
        worker.tasklet = slot.statWord;
        worker.objectSize = slot.statQuad;
        worker.names = {slot.fileSpace.text({}), slot.pathName.text({}), slot.fileName.text({})};
        worker.statusText = slot.statusMsg.text({});
        worker.percentage = slot.progPercent;
    }
    return progress;
}

}  // namespace zar
