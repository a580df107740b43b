// For tests of what must not take long.
#pragma once

#include <chrono>

namespace zar {

#if defined __SANITIZE_THREAD__ || defined __SANITIZE_ADDRESS__
inline constexpr bool isSanitized = true;
#else
inline constexpr bool isSanitized = false;
#endif

// Whether something can be done in less than this time. A machine that is slow or busy gets more
// tries, for ten minutes, so that only what waits or does too much every time fails. Sanitizers make all of
// it slow, so nobody counts there.
template <class Work>
bool canTakeLessThan(std::chrono::milliseconds limit, Work&& work) {
    const auto until = std::chrono::steady_clock::now() + std::chrono::minutes(10);
    for (int tries = 0; tries < 30 || std::chrono::steady_clock::now() < until; ++tries) {
        const auto start = std::chrono::steady_clock::now();
        work();
        if (isSanitized || std::chrono::steady_clock::now() - start < limit) return true;
    }
    return false;
}

}  // namespace zar
