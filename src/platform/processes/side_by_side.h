// Pieces of work that don't wait for each other.
#pragma once

#include <cstddef>
#include <functional>

namespace zar {

// Does the work for each number below `count`, on so many threads at most. The caller is one of them.
void forEachIndex(std::size_t count, std::size_t threads, const std::function<void(std::size_t)>& work);

}  // namespace zar
