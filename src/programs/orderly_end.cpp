#include "programs/orderly_end.h"

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <new>
#include <system_error>

namespace zar {

namespace {

constexpr int failed = 12;

// What is said takes no memory.
int endWithoutMemory() {
    std::fputs("This computer has no memory left for it. What was finished before is safe.\n", stderr);
    return failed;
}

bool isThreadRefused(const std::exception& failure) {
    const auto* const refused = dynamic_cast<const std::system_error*>(&failure);
    return refused && refused->code() == std::errc::resource_unavailable_try_again;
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
    std::fputs(isThreadRefused(failure) ? "The system gives this program no more threads." : failure.what(),
               stderr);
    std::fputs("\n", stderr);
    return failed;
}

}  // namespace zar
