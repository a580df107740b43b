// The file spaces that this machine offers, one after the other: its drives by letter,
// the system state, mounted volumes, DFS roots and links, shares, and connections
// without a letter.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/codes.h"
#include "object/file_spec.h"
#include "system/volumes/file_systems.h"

namespace zar {

namespace fileSpaceKind {
inline constexpr std::uint16_t local = 0x1;
inline constexpr std::uint16_t remote = 0x2;
inline constexpr std::uint16_t removable = 0x4;
inline constexpr std::uint16_t dfs = 0x10;
}  // namespace fileSpaceKind

// Where the enumeration stands.
class FileSpaceEnum {
public:
    explicit FileSpaceEnum(std::uint16_t kinds);
    ~FileSpaceEnum();

private:
    friend Rc fsGetNextFileSpace(FileSpaceEnum&, fsStatInfo_t&, fileSpec_t&);
    struct State;
    std::unique_ptr<State> state_;
};

// Puts the next file space into both records; rc::finished when there are no more.
// What can't be reached is passed over.
Rc fsGetNextFileSpace(FileSpaceEnum& list, fsStatInfo_t& info, fileSpec_t& spec);

bool fsStatMatchesMask(std::uint16_t kinds, const fsStatInfo_t& info);

// True for the file space that the virtual-machine data mover keeps on the server, and
// for a name that begins like a path.
bool psIsVmApiFileSpace(char16_t first, std::u16string_view name);

// A local volume that a shadow copy could cover.
struct fsVssEligibleVolume {
    std::u16string name;  // "C:" or "C:\mnt\data"
    std::u16string guid;  // "\\?\Volume{...}\"
    bool eligible = false;
};

// Marks the volumes that a shadow copy covers (src/vss/). Without it none is.
class ShadowCopyCheck {
public:
    virtual ~ShadowCopyCheck() = default;
    virtual Rc setShadowCopyVolume(std::vector<fsVssEligibleVolume>& volumes) = 0;
};
Rc psGetVssEligibleVolumes(std::vector<fsVssEligibleVolume>& volumes);

}  // namespace zar
