// A file descriptor that closes itself, with the transfers that files need. Calls
// answer false with the last error set.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <span>
#include <string>
#include <utility>

#include "platform/types.h"

namespace zar {

class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        if (this != &other) {
            close();
            number_ = std::exchange(other.number_, -1);
        }
        return *this;
    }
    ~Descriptor() { close(); }

    bool open() const { return number_ >= 0; }
    int number() const { return number_; }
    int release() { return std::exchange(number_, -1); }
    // For calls that take no descriptor: good as long as it is open, whatever name leads there.
    std::string path() const { return "/proc/self/fd/" + std::to_string(number_); }
    bool close();

    // At the file pointer, or where `at` says. A read of 0 bytes is the end of the
    // file; a write takes all or fails.
    bool read(std::span<BYTE> room, DWORD& count, const std::uint64_t* at = nullptr) const;
    bool write(std::span<const BYTE> bytes, DWORD& count, const std::uint64_t* at = nullptr) const;
    bool seek(std::int64_t distance, DWORD method, std::uint64_t& position) const;
    bool size(std::uint64_t& size) const;
    bool resize(std::uint64_t size) const;

private:
    int number_ = -1;
};

// F_RDLCK, F_WRLCK or F_UNLCK for some bytes, 0 for all behind the first. Such a lock belongs to this opening
// of the file, and ends with it. False with errno.
bool lockBytes(int file, int kind, off_t from, off_t count, bool wait = false);

// Waits until nobody else, in this process or another, has the lock of this file, and
// holds it as long as the descriptor is open. Files that several processes read, change
// and replace are changed under it. Closed, with errno set, when there can be no lock.
Descriptor lockOf(const std::string& path);

}  // namespace zar
