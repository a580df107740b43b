// What the backups of a file space say of themselves to who has their key: which files are enciphered, how
// often something was backed up, and what was there in the end. Somebody without the key can add readable
// files to a disk, and put an earlier state of one file or of all in the place of the newer one; he can't
// write such a note.
//
//     in the file space's information record, behind its 304 bytes (system/paths/file_space_info.h):
//      0  the head of what is sealed (seal_format.h): its name is "note", its mark the state, its node whose
//         file space it is
//     58  one piece:   0  which note it is, random: 8      8  runs: 4      12  a line for each statement
//
// A line is "+" or "-" and a pattern, as INCLUDE.ENCRYPT and EXCLUDE.ENCRYPT have it. The first that fits
// decides. Behind them each image that was enciphered has a line with "=" and its volume: no pattern need
// name it, and one from before may lie readable.
//
// Each run that ends writes the note anew. When somebody has taken it away, what was sealed since it was
// there tells. Records without it are as they always were.
//
// The state is a digest of what exists in the file space (storage/sealed_states.h), written by who has
// changed something when nobody does so any more; 0 as long as somebody may. Taking it out counts as a run:
// else a note of such a moment could take the place of the one with the state.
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
    std::uint64_t state = 0;  // 0: unknown

    // Each note of a file space has come further than those before it.
    std::uint64_t progress() const { return std::uint64_t{runs} * 2 + (state != 0); }
};

// Where it belongs: that of another computer with the same key says nothing here.
struct NotePlace {
    std::u16string_view node;  // empty where nobody else's can be
    std::u16string_view fileSpace;
};

// Finds the key of what has this salt, or fails.
using FindSealingKey = std::function<Rc(const SealHeader& header, SealingKey& key)>;
FindSealingKey amongKeys(const std::vector<Secret>& texts);

bool hasNote(ByteView fileSpaceInfo);
bool hasState(ByteView fileSpaceInfo);  // in its note
// By which headers tell the key of a note that is not found; 0 where there is none, or its key is known.
std::uint32_t unknownKeyOf(ByteView fileSpaceInfo, const FindSealingKey& find);
// Nothing without one, or without its key.
std::optional<SealedNote> openNote(ByteView fileSpaceInfo, const NotePlace& place,
                                   const FindSealingKey& find);
// Puts the note in the place of the one before. It has as many of the first lines as there is room for: what
// the others encipher is not looked for.
Rc sealNote(const SealedNote& note, const NotePlace& place, const Secret& text, const SealSalt& salt,
            std::vector<std::uint8_t>& info);
// The same note, under the same key, with another state.
Rc sealState(std::uint64_t state, const NotePlace& place, const FindSealingKey& find,
             std::vector<std::uint8_t>& info);

// For a note: the line of the volume whose image was stored, if any, and those that the note before it has.
std::u16string linesOfImages(std::u16string_view before, std::u16string_view stored);

// Whether a note's lines encipher this file or image, by the name that statements know it by.
class EncipheredNames {
public:
    explicit EncipheredNames(std::u16string_view lines);
    ~EncipheredNames();
    EncipheredNames(EncipheredNames&&) noexcept;
    bool has(std::u16string_view path, bool isImage = false) const;

private:
    struct Line;
    std::vector<Line> lines_;
};

}  // namespace zar
