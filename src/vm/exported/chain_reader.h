// A disk of a machine in a folder, as backups read it: from the file that the machine wrote to last, through
// all its parents.
//
// What stands for a moment is the state of that file: the identity of its data, its length and its time.
// Files that have come on top since then are what has changed; when the file itself has changed, nobody can
// tell.
#pragma once

#include <string>
#include <string_view>

#include "disks/vhdx/disk_chain.h"
#include "vm/model/disk_reader.h"

namespace zar {

class ChainReader : public DiskReader {
public:
    Rc open(std::u16string_view path) { return chain_.open(path); }

    std::uint64_t size() const override { return chain_.size(); }
    Rc read(std::uint64_t at, std::span<std::byte> bytes) override;
    std::optional<Areas> areas(const std::string& changeId) override;

    std::string changeId() const { return idOf(*chain_.files().front()); }
    VhdxGuid identity() const { return chain_.files().back()->facts().page83; }
    const DiskChain& chain() const { return chain_; }

private:
    static std::string idOf(const VhdxFile& file);

    DiskChain chain_;
};

}  // namespace zar
