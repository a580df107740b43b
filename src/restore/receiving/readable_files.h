// Files that come back readable, although a note in the backups says that such files are enciphered: somebody
// without the key can have put them there, or exchanged older ones. See reduction/sealing/sealed_note.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/secret.h"

namespace zar {

class SessionObject;
class keyRingObj;
struct restListEntry;

// Who has the backups at hand, and not only a line to them (Present).
class BackupsAtHand {
public:
    virtual ~BackupsAtHand() = default;
    // Tells when one of these file spaces holds other objects than its note says. So many enciphered files
    // have come back: for few of them not all others are read.
    virtual void tellIfChanged(const std::vector<Secret>& keys, const std::set<std::uint32_t>& fileSpaces,
                               std::uint64_t files) = 0;
};

class ReadableFiles {
public:
    // Before anything is restored.
    void begin(SessionObject& session);
    // One that has come back. Any thread may call.
    void add(const restListEntry& file);
    // A file was sealed when its file space had a note.
    void expectNote(std::uint32_t fileSpace, std::u16string_view node);
    // At the end, when all keys are known that people have typed. Names those that should have been
    // enciphered, and asks who has the backups at hand.
    void tell(keyRingObj ring);

private:
    static constexpr std::size_t most = 100'000;
    struct Note {
        std::u16string fileSpace;
        std::vector<std::uint8_t> info;
        std::vector<std::u16string> readable{};  // files that have come back
        bool hasSealed = false;                  // ... and such that were sealed when it was there
    };

    std::u16string node_;
    std::map<std::uint32_t, Note> notes_;  // by file space; none: nothing is noted
    std::mutex mutex_;                     // guards what the notes say of files
    std::size_t count_ = 0;
    std::uint64_t sealed_ = 0;
    std::atomic<bool> isNoteLost_{false};
};

}  // namespace zar
