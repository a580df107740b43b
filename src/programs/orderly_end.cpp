#include "programs/orderly_end.h"

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <new>

namespace zar {

namespace {

constexpr int failed = 12;

// What is said takes no memory.
int endWithoutMemory() {
    std::fputs("This computer has no memory left for it. What was finished before is safe.\n", stderr);
    return failed;
}

std::terminate_handler crash = nullptr;

// Some functions of the C++ library promise to throw nothing, and need memory all the same.
void endAtOnce() {
    try {
        if (const std::exception_ptr failure = std::current_exception()) std::rethrow_exception(failure);
    } catch (const std::bad_alloc&) {
        std::_Exit(endWithoutMemory());
    } catch (...) {
    }
    crash();
}

}  // namespace

int endInOrder(int (*program)(int argc, char** argv), int argc, char** argv) noexcept try {
    crash = std::set_terminate(endAtOnce);
    return program(argc, argv);
} catch (const std::bad_alloc&) {
    return endWithoutMemory();
} catch (const std::exception& failure) {
    std::fputs("It could not go on: ", stderr);
    std::fputs(failure.what(), stderr);
    std::fputs("\n", stderr);
    return failed;
}

}  // namespace zar
