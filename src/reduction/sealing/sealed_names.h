// What ties sealed data to the object whose they are: whose backup it is in, where it lies and what it is
// called, and when it was written last. A store that has given the data of one to another is found out.
#pragma once

#include <cstdint>
#include <string_view>

#include "object/attributes.h"
#include "reduction/sealing/seal_format.h"

namespace zar {

struct ObjectPlaceNames {
    std::u16string_view fs, hl, ll;
    std::u16string_view node = {};  // that has the file space; empty where nobody else's can be there
};

// How much of a name stays the same from backup to restore.
enum class NameBound : std::uint8_t {
    whole,
    anyCase,  // on file systems that don't tell cases apart
};

// Of the file space only the drive: computers get new names. Without one: what the server has in another file
// space, such as members of groups.
std::uint64_t sealedNameOf(const ObjectPlaceNames& names, NameBound bound);

// Two computers with one key may have files of the same name. The last bit says whether the file space had a
// sealed note then (sealed_note.h): one that has none any more has lost it.
std::uint32_t sealedNodeOf(std::u16string_view node, bool hasNote = false);
inline bool hadNote(const SealedNames& names) {
    return names.node & 1;
}

// When it was written, or what is known of an image. 0 for what may get other dates without new data.
std::uint64_t sealedMarkOf(const attrib_t& attrib);

// Also when it was sealed without a name, as images and members of groups were.
bool isSealedAs(const SealedNames& sealed, const ObjectPlaceNames& names);

}  // namespace zar
