// Files that come back readable, although a note in the backups says that such files are enciphered: somebody
// without the key can have put them there, or exchanged older ones. See reduction/sealing/sealed_note.h.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/secret.h"
#include "reduction/sealing/sealed_note.h"

namespace zar {

class ServerCorrTable;
class keyRingObj;
struct restListEntry;
struct restoreSpec;

// Who has the backups at hand, and not only a line to them (Present).
class BackupsAtHand {
public:
    virtual ~BackupsAtHand() = default;
    // Whether one of these file spaces had a note, and has none any more.
    virtual bool isNoteLost(const std::set<std::uint32_t>& fileSpaces) = 0;
    // Tells when one of these file spaces holds other objects than its note says. So many enciphered files
    // have come back: for few of them not all others are read.
    virtual void tellIfChanged(const std::vector<Secret>& keys, const std::set<std::uint32_t>& fileSpaces,
                               std::uint64_t files) = 0;
};

class ReadableFiles {
public:
    // Before anything of a request comes, whose file spaces are known. `node` is the session's. Any thread
    // may call this and the next three.
    void expect(const restoreSpec& spec, std::u16string_view node, std::shared_ptr<const keyRingObj> ring);
    // One that has come back.
    void add(const restListEntry& file);
    // One that the options would encipher now, though nothing may say that it ever was.
    void addCovered(std::u16string name);
    // One that was sealed; `hadNote`: its file space had a note then.
    void addSealed(std::uint32_t fileSpace, std::u16string_view node, bool hadNote);
    // At the end, when all keys are known that people have typed. Names those that should have been
    // enciphered, and asks who has the backups at hand.
    void tell();
    // Then: whether some of what has come can be theirs who have no key.
    bool mayBeStrangers() const { return mayBeStrangers_; }

private:
    struct File {
        std::u16string name;
        bool isImage = false;
    };
    struct FileSpace {
        std::u16string name;
        std::vector<std::uint8_t> info;                  // has the note, or none
        std::optional<EncipheredNames> enciphered = {};  // once a key has opened it
        std::vector<File> readable = {};                 // that have come back
        bool hasReadable = false, hasSealed = false;     // ... ever
        bool hadNote = false;                            // as sealed ones tell
    };
    FileSpace* find(std::uint32_t fileSpace);
    void look(FileSpace& fileSpace, const std::vector<Secret>& keys);

    std::mutex mutex_;                              // guards all that follows
    std::shared_ptr<const ServerCorrTable> table_;  // that was read last
    std::shared_ptr<const keyRingObj> ring_;
    std::u16string node_;  // none: a backup set, which may be another computer's
    std::map<std::uint32_t, FileSpace> fileSpaces_;
    std::size_t exposed_ = 0, unsure_ = 0, covered_ = 0;
    std::u16string firstCovered_;
    std::uint64_t sealed_ = 0;
    bool mayBeStrangers_ = false;
};

}  // namespace zar
