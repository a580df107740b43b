// Which file each name led to while a backup runs. A letter that goes from one mailbox to another and back is
// one file: what is stored by one of its names need not come by the next, and keeps one of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "backup/transactions/func_spec_info.h"

namespace zar {

class NamesOfFiles {
public:
    // A file that is listed or sent; MovedFiles::numberOf() it, 0 for one that has none.
    void note(std::u16string_view path, std::u16string_view name, std::uint64_t number) {
        add(path, name, number, true);
    }
    // One beside those that the journal has named: nobody asks whether it is stored, until it moves.
    void noteOther(std::u16string_view path, std::u16string_view name, std::uint64_t number) {
        add(path, name, number, false);
    }
    // All that was noted is stored by now, but for what was missed.
    void settle(const std::vector<MissedFiles::File>& missed);

    // --- Of what is settled ---

    std::uint64_t numberOf(std::u16string_view path, std::u16string_view name) const;  // the last one, or 0
    std::uint64_t numberOf(const MissedFiles::File& file) const;
    // Whether it led to a file before, or may have: there are too many to know.
    bool hasSeen(std::u16string_view path, std::u16string_view name) const;
    bool isStored(std::uint64_t number) const { return stored_.contains(number); }
    bool isMissing(std::uint64_t number) const { return missing_.contains(number); }
    bool missesSome() const { return !missing_.empty(); }
    bool hasMoved(std::uint64_t number) const { return moved_.contains(number); }  // it had several names
    bool haveMoved() const { return !moved_.empty(); }
    const std::unordered_set<std::uint64_t>& stored() const { return stored_; }

private:
    static constexpr std::size_t most = 1 << 16;  // beyond that some come back twice until the next night
    struct File {
        std::uint64_t number = 0;
        bool isSeen = false;  // by who compares
    };
    static std::uint64_t keyOf(std::u16string_view path, std::u16string_view name);
    void add(std::u16string_view path, std::u16string_view name, std::uint64_t number, bool isSeen);

    std::vector<std::pair<std::uint64_t, File>> noted_;  // by names: few runs look at them
    std::size_t count_ = 0;                              // of all that were ever noted
    std::unordered_map<std::uint64_t, File> lastFiles_;
    std::unordered_map<std::uint64_t, std::uint64_t> firstNames_;
    std::unordered_set<std::uint64_t> stored_, missing_, moved_;
};

}  // namespace zar
