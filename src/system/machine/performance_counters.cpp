#include "system/machine/performance_counters.h"

#include <algorithm>
#include <cstring>

#include "base/text/format.h"
#include "base/threads/named_mutex.h"
#include "base/threads/threads.h"
#include "platform/errors.h"
#include "platform/processes/sync.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t headerWord = 3120;
constexpr std::size_t counterSize = 32, listWords = 128;

std::u16string mutexName(std::uint32_t thread) {
    return formatText(u"VELK_Client_PerfCounter_Mutex_%u", thread);
}
std::u16string sectionName(std::uint32_t thread) {
    return formatText(u"VELK_Client_PerfCounter_ShMem_%u", thread);
}

// Named memory, which nobody uses without its mutex, and nobody waits for that longer than a second.
class GuardedMemory {
public:
    ~GuardedMemory() {
        if (section_) CloseHandle(section_);
    }
    bool create(const std::u16string& mutex, const std::u16string& section, std::size_t size) {
        if (mutex_.init(mutex).failed()) return false;
        section_ = createSection(section.c_str(), size);
        isNew_ = section_ && GetLastError() != ERROR_ALREADY_EXISTS;
        return section_ != nullptr;
    }
    bool open(const std::u16string& mutex, const std::u16string& section) {
        section_ = openSection(section.c_str());
        return section_ && mutex_.init(mutex).ok();
    }
    bool isNew() const { return isNew_; }

    bool use(auto work) {
        if (mutex_.lock(1000ms).failed()) return false;
        work(sectionMemory(section_));
        return mutex_.unlock().ok();
    }

private:
    psMutex mutex_;
    HANDLE section_ = nullptr;
    bool isNew_ = false;
};

// The numbers of the threads that publish: first how many, then a word for each, 0 where it is free.
class ThreadList {
public:
    ThreadList() {
        isOpen_ = memory_.create(u"VELK_Client_ThreadList_Mutex", u"VELK_Client_ThreadList_ShMem",
                                 listWords * sizeof(std::uint32_t));
    }
    // `work` gets a copy of the words and may change them.
    bool use(auto work) {
        return isOpen_ && memory_.use([&](std::span<BYTE> bytes) {
            std::array<std::uint32_t, listWords> words;
            std::memcpy(words.data(), bytes.data(), sizeof words);
            work(words);
            std::memcpy(bytes.data(), words.data(), sizeof words);
        });
    }

private:
    GuardedMemory memory_;
    bool isOpen_ = false;
};

bool isPublished(std::uint32_t thread) {
    const HANDLE section = openSection(sectionName(thread).c_str());
    return section && CloseHandle(section);
}

}  // namespace

struct perfCtrRecord {
    const std::uint32_t thread = psThreadSelf();
    ThreadList list;
    GuardedMemory counter;
    bool isListed = false;

    bool create() {
        if (!counter.create(mutexName(thread), sectionName(thread), counterSize) || !counter.isNew())
            return false;
        const bool begun = counter.use([](std::span<BYTE> bytes) {
            std::ranges::fill(bytes, BYTE{0});
            std::memcpy(bytes.data(), &headerWord, sizeof headerWord);
        });
        return begun && list.use([this](auto& words) {
            const std::span<std::uint32_t> threads = std::span(words).subspan(1);
            for (std::uint32_t& each : threads)
                if (each != 0 && !isPublished(each)) each = 0;  // a killed process has left it
            if (const auto free = std::ranges::find(threads, 0u); free != threads.end()) {
                *free = thread;
                isListed = true;
            }
            words[0] = static_cast<std::uint32_t>(threads.size() -
                                                  static_cast<std::size_t>(std::ranges::count(threads, 0u)));
        });
    }
    ~perfCtrRecord() {
        if (!isListed) return;
        (void)list.use([this](auto& words) {
            const std::span<std::uint32_t> threads = std::span(words).subspan(1);
            const auto own = std::ranges::find(threads, thread);
            if (own == threads.end()) return;
            *own = 0;
            --words[0];
        });
    }
    void set(const std::array<std::uint64_t, 6>& counters) {
        (void)counter.use([&](std::span<BYTE> bytes) {
            const auto objects = static_cast<std::uint32_t>(counters[2]),
                       last = static_cast<std::uint32_t>(counters[5]);
            std::memcpy(&bytes[8], &counters[0], 8);
            std::memcpy(&bytes[16], &counters[3], 8);
            std::memcpy(&bytes[24], &objects, 4);
            std::memcpy(&bytes[28], &last, 4);
        });
    }
};

PerformanceStatistics::PerformanceStatistics() = default;

PerformanceStatistics::~PerformanceStatistics() {
    perfStatsStop();
}

bool PerformanceStatistics::perfStatsStart() {
    counters = {};
    rates = {};
    begin_ = std::chrono::steady_clock::now();
    auto record = std::make_unique<perfCtrRecord>();
    record_ = record->create() ? std::move(record) : nullptr;
    return record_ != nullptr;
}

void PerformanceStatistics::perfStatsCompute() {
    if (!record_) return;
    const auto elapsed =
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - begin_).count();
    if (const auto seconds = static_cast<std::uint64_t>(elapsed); seconds != 0) {
        constexpr std::array<std::size_t, 4> exact = {0, 1, 3, 4};
        for (std::size_t i = 0; i < exact.size(); ++i)
            rates[i] = static_cast<double>(counters[exact[i]]) / static_cast<double>(seconds);
        rates[4] = static_cast<double>(counters[2] / seconds);
        rates[5] = static_cast<double>(static_cast<std::uint32_t>(counters[5] / seconds));
    }
    record_->set(counters);
}

void PerformanceStatistics::perfStatsStop() {
    record_.reset();
}

std::vector<PublishedCounters> readPublishedCounters() {
    std::vector<PublishedCounters> found;
    ThreadList list;
    std::array<std::uint32_t, listWords> threads{};
    (void)list.use([&](const auto& words) { threads = words; });
    for (const std::uint32_t thread : std::span(threads).subspan(1)) {
        GuardedMemory counter;
        if (thread == 0 || !counter.open(mutexName(thread), sectionName(thread))) continue;
        PublishedCounters published{.thread = thread};
        (void)counter.use([&](std::span<const BYTE> bytes) {
            std::memcpy(&published.counter1, &bytes[8], 8);
            std::memcpy(&published.counter4, &bytes[16], 8);
            std::memcpy(&published.counter3, &bytes[24], 4);
            std::memcpy(&published.counter6, &bytes[28], 4);
        });
        found.push_back(published);
    }
    return found;
}

}  // namespace zar
