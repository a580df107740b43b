/*
 * Looks before the work whether the system grants enough for it, and gives an orderly end to what
 * nobody caught during it. endInOrder runs the program and turns an exception into a sentence on
 * stderr and status 12. Where the runtime calls std::terminate instead, endAtOnce does the same
 * for lack of memory and leaves the rest to the handler that stood there before.
 */
#include "programs/orderly_end.h"

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <new>
#include <system_error>

#include "platform/files/open_file_limit.h"
#include "platform/processes/memory_limit.h"

namespace zar {
namespace {

constexpr int failed = 12;

// What is said takes no memory.
int endWithoutMemory() {
    std::fputs("This computer has no memory left for it. What was finished before is safe.\n", stderr);
    return failed;
}

// std::thread throws a system_error with this code when no thread can be started.
bool isThreadRefused(const std::exception& failure) {
    const auto* const refused = dynamic_cast<const std::system_error*>(&failure);
    return refused && refused->code() == std::errc::resource_unavailable_try_again;
}

// Set by endInOrder before the program runs; endAtOnce calls it without a check.
std::terminate_handler crash = nullptr;

// Some functions of the C++ library promise to throw nothing, and need memory all the same.
void endAtOnce() {
    try {
        // Throwing it again is how its type is learned. std::terminate can also be called with no
        // exception at all, and then crash takes over.
        if (const std::exception_ptr failure = std::current_exception()) std::rethrow_exception(failure);
    } catch (const std::bad_alloc&) {
        // Runs no destructors and no exit handlers, which might want memory again.
        std::_Exit(endWithoutMemory());
    } catch (...) {
    }
    crash();
}

}  // namespace

std::string lackingMeansText() {
    if (std::error_code ignored; !std::filesystem::exists("/proc/self/exe", ignored))
        return "/proc is not mounted here, and this program needs it: mount -t proc proc /proc";
    constexpr std::uint64_t megabyte = 1 << 20, leastMemory = 400 * megabyte;
    constexpr std::size_t leastFiles = 128, enoughFiles = 16'384;  // a backup keeps folders open
    // Comes before the check, so that the raised limit is the one compared.
    raiseOpenFileLimit(enoughFiles);
    if (const std::size_t files = openFileLimit(); files < leastFiles)
        return "This program may have only " + std::to_string(files) + " files open at a time, and needs " +
               std::to_string(leastFiles) + ". 'ulimit -n' shows and changes that limit.";
    // The division rounds down: one byte less than 400 MB is told as 399.
    if (const std::uint64_t memory = memoryLimit(); memory < leastMemory)
        return "This program may use only " + std::to_string(memory / megabyte) +
               " MB of memory, and needs " + std::to_string(leastMemory / megabyte) +
               " MB. 'ulimit -v' and 'ulimit -d' show and change that limit.";
    return {};
}

// What is not derived from std::exception passes both handlers and, because of noexcept, ends in
// endAtOnce.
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
