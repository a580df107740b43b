#include "platform/processes/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <system_error>
#include <thread>
#include <vector>

namespace zar {

void forEachIndex(std::size_t count, std::size_t threads, const std::function<void(std::size_t)>& work) {
    std::atomic<std::size_t> next{0};
    const auto share = [&] {
        for (std::size_t i = next++; i < count; i = next++) work(i);
    };
    std::vector<std::jthread> others;
    try {
        while (others.size() + 1 < std::min(threads, count)) others.emplace_back(share);
    } catch (const std::system_error&) {
        // The machine has no more threads: those that there are do all.
    }
    share();
}

}  // namespace zar
