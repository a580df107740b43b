// Files that come back readable, although a note in the backups says that such files are enciphered: somebody
// without the key can have put them there. See reduction/sealing/sealed_note.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace zar {

class SessionObject;
class keyRingObj;
struct restListEntry;

class ReadableFiles {
public:
    // Before anything is restored.
    void begin(SessionObject& session);
    // One that has come back. Any thread may call.
    void add(const restListEntry& file);
    // At the end, when all keys are known that people have typed. Names those that should have been
    // enciphered.
    void tell(keyRingObj ring);

private:
    static constexpr std::size_t most = 100'000;

    std::map<std::uint32_t, std::vector<std::uint8_t>> notes_;  // by file space; none: nothing is noted
    std::mutex mutex_;
    std::map<std::uint32_t, std::vector<std::u16string>> files_;
    std::size_t count_ = 0;
};

}  // namespace zar
