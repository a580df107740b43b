// How somebody waits between two tries: a test does something else meanwhile.
#pragma once

#include <functional>

#include "base/threads/threads.h"

namespace zar {

using Pause = std::function<Rc(std::chrono::milliseconds)>;  // psThreadDelay

}  // namespace zar
