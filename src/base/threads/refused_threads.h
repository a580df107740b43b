// For who has to tell why work has failed that lacked a thread somewhere.
#pragma once

#include <atomic>

namespace zar {

// Whether the system has refused this process one that it could not do without.
inline std::atomic<bool> threadsWereRefused{false};

}  // namespace zar
