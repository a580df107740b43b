// Who could get to what comes to another place: whoever could not shall not by way of that, either. The
// backup tells it of folders that are gone, or that somebody else may have made anew since.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace zar {

class restoreObj;
struct restoreSpec;

// Owners of the folders around what is asked for. None: everybody could get there. Any thread; each folder is
// asked for once in a run, however many names of a list lie there.
std::optional<std::vector<std::uint32_t>> insidersOf(restoreObj& restObj, const restoreSpec& spec);
// Of those that the objects of the list lay in, from the `first` one on: for who leaves these folders out of
// a destination.
std::optional<std::vector<std::uint32_t>> insidersOfListed(restoreObj& restObj, const restoreSpec& spec,
                                                           std::size_t first);
// Folders of the destination that are there, and whose own entries don't come, may let in more than those
// did: what comes into them is its owner's alone.
void closeInStanding(restoreObj& restObj, const restoreSpec& spec, std::size_t first);
// Of something that has or had this name here. Where its folder is gone, nobody could get there.
std::optional<std::vector<std::uint32_t>> insidersAround(std::u16string_view place);

}  // namespace zar
