// Where a run's time goes: code marks what it does, and the report tells for each thread how long it
// did that. Marks nest; time within an inner one counts for that alone. Off unless the test flag
// INSTRUMENT names classes, and then a mark costs one look at a number.
//
//     const InstrInterval reading(InstrCategory::fileIo);
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"

namespace zar {

// clang-format off
enum class InstrCategory : std::uint8_t {
    other, queryServerDirs, queryServerFiles, processDirs, cacheExamine, solveTree, compute, beginTxnVerb,
    transaction, fileIo, compression, encryption, crc, delta, dataVerb, confirmVerb, endTxnVerb, sleep,
    tcpRead, dedupFingerprint, dedupDigest, queryDedupCache, queryServerDedup, updateDedupCache, vmSnapshot,
    vmSendData, vmGetData, vmQuery, vmQueryVe, vmAssign, vmVcmLock, vmTransaction, vmIo, vmControlFileIo,
    threadWait, waitingOnApp, apiSendData, apiQuery, apiGetData, apiEndTxn, apiDedupFingerprint,
    apiDedupDigest, apiQueryDedupCache, apiQueryServerDedup, apiMisc, dbQuery, dbInsUpdate, dbDelete,
    dbTreewalkCallback, dbTreewalk,
};
// clang-format on
inline constexpr std::size_t instrCategories = 50;

// The classes, by the bits of the flag's number.
enum InstrClass : std::uint16_t { instrDetail = 1, instrApi = 2, instrDbOps = 4 };

// 0 for "Other", which is in all of them.
constexpr std::uint16_t instrClassOf(InstrCategory category) {
    if (category == InstrCategory::other) return 0;
    if (category <= InstrCategory::threadWait) return instrDetail;
    return category <= InstrCategory::apiMisc ? instrApi : instrDbOps;
}

struct InstrFrame;

class instrObj {
public:
    // The report "zarinstr.report.pNUMBER" lies beside the error log and grows with each run.
    Rc instrInit(std::u16string_view errorLog, std::uint16_t classes, bool detail);
    ~instrObj();

    void instrStart(std::uint16_t instrClass);
    // Writes that class's part of the report.
    void instrStop(std::uint16_t instrClass);

    void instrBegin(InstrCategory category);
    // An end that does not belong to the last begin, and more than 49 within each other, end the
    // measuring of the run; the report says so.
    void instrEnd(InstrCategory category);
    void instrReplace(InstrCategory category);

    void instrThreadBegin();
    void instrThreadEnd();
    void instrAddComment(std::string_view text);  // a line at the report's end

    // Those that are started now in this process.
    static inline std::atomic<std::uint16_t> started{0};

private:
    using Clock = std::chrono::steady_clock;
    enum class Status { success, stackOverflow, invalidEnd };

    InstrFrame* frameOf(std::uint16_t instrClass);
    void suspend(Status status, std::string_view what, InstrCategory category, const InstrFrame& frame);
    void detailLine(const char* kind, InstrCategory first, const char* then, InstrCategory second);
    void push(InstrFrame& frame, InstrCategory category, Clock::time_point now);
    bool pop(InstrFrame& frame, InstrCategory category, Clock::time_point now);
    std::string rowsOf(const InstrFrame& frame, std::uint16_t instrClass) const;
    void write(std::string_view text);

    std::mutex mutex_;  // of all that is not a frame's
    FileHandle report_;
    std::uint16_t active_ = 0;
    bool detail_ = false;
    std::time_t startedAt_ = 0;
    std::vector<std::shared_ptr<InstrFrame>> frames_;  // the newest last
    std::vector<std::string> comments_;
    std::atomic<Status> status_{Status::success};
    // Each start's number, by class: a thread may still have a frame of an earlier one.
    std::array<std::atomic<std::uint64_t>, 3> starts_{};
    static inline std::atomic<std::uint64_t> allStarts_{0};
};

class InstrInterval : NoCopy {
public:
    explicit InstrInterval(InstrCategory category) : category_(category) {
        if (instrObj::started.load(std::memory_order_relaxed) & instrClassOf(category)) [[unlikely]]
            begin();
    }
    ~InstrInterval() {
        if (object_) [[unlikely]]
            object_->instrEnd(category_);
    }

private:
    void begin();

    const InstrCategory category_;
    instrObj* object_ = nullptr;
};

}  // namespace zar
