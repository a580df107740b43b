// Backup sets that the server keeps for its nodes: a file each in the folder "sets" of the store. They hold
// copies, so that no version has to stay for them, and what is known of one stands at its beginning.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

class ObjectStore;
class SoundTime;

struct KeptSet {
    static constexpr std::uint32_t forever = 0xFFFF'FFFF;
    static constexpr std::size_t longestName = 64;

    std::u16string file, node, name;
    Seconds made = 0;
    std::uint64_t next = 0;  // the number that the next version was to get then
    std::uint32_t days = 0;  // that it is kept
    std::uint64_t size = 0;
    std::vector<std::uint8_t> header;  // the verb that it begins with

    Seconds end() const;  // 0 for one that stays
};

// Where a set of this name lies, or would.
std::u16string keptSetFile(const ObjectStore& store, std::u16string_view node, std::u16string_view name);

// Those of a node, or of all, by their names. A node sees its own only.
std::vector<KeptSet> keptSets(const ObjectStore& store, std::u16string_view node = {});

// By true days, however the clock went when they were made.
void removeOldSets(const ObjectStore& store, const SoundTime& time);

// 0 when it is as it was written. `read` hears of each piece; its failure ends the work.
Rc readKeptSet(const KeptSet& set, const std::function<Rc(std::uint64_t bytes)>& read);

}  // namespace zar
