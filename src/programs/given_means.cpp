/*
 * Tries to raise the limit of open files, then compares files and memory with the least that is
 * needed; the first shortage is the one told.
 */
#include "programs/given_means.h"

#include "platform/files/open_file_limit.h"
#include "platform/processes/memory_limit.h"

namespace zar {

std::string lackingMeansText() {
    constexpr std::uint64_t megabyte = 1 << 20, leastMemory = 400 * megabyte;
    constexpr std::size_t leastFiles = 64, enoughFiles = 16'384;  // a backup keeps folders open
    // Raised before it is read, so that a low limit that can be lifted stops nothing. Less than
    // 16,384 is accepted, down to 64.
    raiseOpenFileLimit(enoughFiles);
    if (const std::size_t files = openFileLimit(); files < leastFiles)
        return "This program may have only " + std::to_string(files) + " files open at a time, and needs " +
               std::to_string(leastFiles) + ". 'ulimit -n' shows and changes that limit.";
    if (const std::uint64_t memory = memoryLimit(); memory < leastMemory)
        return "This program may use only " + std::to_string(memory / megabyte) +
               " MB of memory, and needs " + std::to_string(leastMemory / megabyte) +
               " MB. 'ulimit -v' and 'ulimit -d' show and change that limit.";
    return {};
}

}  // namespace zar
