// What the backups of a file space say of themselves to who has their key: which files are enciphered, and
// how often something was backed up. Somebody without the key can add readable files to a disk, and put an
// earlier state in the place of the newer one; he can't write such a note.
//
//     in the file space's information record, behind its 304 bytes (system/paths/file_space_info.h):
//      0  the head of what is sealed (seal_format.h); its name is "note", the rest of it is 0
//     58  one piece:   0  which note it is, random: 8      8  runs: 4      12  a line for each statement
//
// A line is "+" or "-" and a pattern, as INCLUDE.ENCRYPT and EXCLUDE.ENCRYPT have it. The first that fits
// decides. Each run that ends writes the note anew. Who takes it away takes its protection, unseen. Records
// without it are as they always were.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "reduction/sealing/sealing_key.h"

namespace zar {

struct SealedNote {
    std::uint64_t number = 0;
    std::uint32_t runs = 0;
    std::u16string lines;
};

// Finds the key of what has this salt, or fails.
using FindSealingKey = std::function<Rc(const SealHeader& header, SealingKey& key)>;
FindSealingKey amongKeys(const std::vector<Secret>& texts);

bool hasNote(ByteView fileSpaceInfo);
// Nothing without one, or without its key.
std::optional<SealedNote> openNote(ByteView fileSpaceInfo, const FindSealingKey& find);
// Puts the note in the place of the one before. rc::nameTooLong when the record has no room for so many
// lines.
Rc sealNote(const SealedNote& note, const Secret& text, const SealSalt& salt,
            std::vector<std::uint8_t>& info);

// Whether a note's lines encipher this file, by the name that statements know it by.
class EncipheredNames {
public:
    explicit EncipheredNames(std::u16string_view lines);
    ~EncipheredNames();
    EncipheredNames(EncipheredNames&&) noexcept;
    bool has(std::u16string_view path) const;

private:
    struct Line;
    std::vector<Line> lines_;
};

}  // namespace zar
