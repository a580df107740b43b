// Ctrl-C and a terminate signal, as long as the object lives: the first one asks the
// work to end, a second one ends the program.
#pragma once

#include <functional>

namespace zar {

class StopAtInterrupt {
public:
    // An empty function: there is nothing to end in order, the first one ends the program.
    explicit StopAtInterrupt(std::function<void()> stop);
    ~StopAtInterrupt();
    StopAtInterrupt(const StopAtInterrupt&) = delete;
    StopAtInterrupt& operator=(const StopAtInterrupt&) = delete;

private:
    std::function<void()> before_;
};

}  // namespace zar
