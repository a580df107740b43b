// What stands behind a named object: a file of the machine directory that all its
// users map. Its locks tell who uses it, and the kernel drops the locks of a process
// that ends, however it ends; so a file without users is stale, and whoever comes next
// begins it anew.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "platform/processes/handles.h"
#include "platform/types.h"

namespace zar {

class SharedFile : NoCopy {
public:
    enum class Kind : std::uint32_t { mutex = 1, event = 2, section = 3, pipe = 4 };

    // The last page of the file: what comes before it is laid out as others know it.
    struct State {
        std::atomic<Kind> kind;
        std::atomic<std::uint32_t> word;  // see each kind of object
        std::atomic<std::uint32_t> flag;  // the same
        std::uint64_t size;               // of the memory
    };

    // What a new file begins with.
    struct Beginning {
        std::size_t size = 0;
        std::uint32_t word = 0;
        std::uint32_t flag = 0;
    };

    // An empty path makes a file that nobody else can open. Null with the last error
    // set; `existed` tells whether somebody uses it already.
    static std::unique_ptr<SharedFile> open(const std::string& path, Kind kind, const Beginning& beginning,
                                            bool create, bool& existed);
    ~SharedFile();

    void forgetPath();

    // Removes a file that nobody uses any more, and one that lies beside it for its users. Who uses or begins
    // it notices nothing.
    static void removeLeft(const std::string& path, const std::string& beside = {});

    State& state() { return *state_; }
    std::span<BYTE> memory() { return {start_, state_->size}; }

    // One holder among all processes; the kernel gives it back when the holder ends.
    bool tryOwn();
    void disown();

private:
    explicit SharedFile(int descriptor) : descriptor_(descriptor) {}

    DWORD takePart(Kind kind, const Beginning& beginning, bool create, bool& existed);
    bool map(std::size_t size);

    std::string path_;
    int descriptor_;
    BYTE* start_ = nullptr;
    State* state_ = nullptr;
    std::size_t mapped_ = 0;
};

// The path for an object's name below a folder of the machine directory, made when it is
// missing. Names may hold anything, so the file is called by the name's digest. Empty
// without a machine.
std::string sharedFilePath(std::string_view folder, std::u16string_view name);
// The same in a folder that is there.
std::string sharedFilePathIn(std::string folder, std::u16string_view name);

// Sleeps while the word is as expected, until the deadline or for a short while: the
// caller looks again. Wakes cross processes. Without a stop request that may come, who waits
// for nothing that a killed process can hold may sleep for long.
enum class Sleep { isShort, mayBeLong };
void waitWhile(const std::atomic<std::uint32_t>& word, std::uint32_t expected, const Deadline& until,
               const std::stop_token& stop, Sleep sleep = Sleep::isShort);
void wakeWaiters(const std::atomic<std::uint32_t>& word, int count);

}  // namespace zar
