// Looks into the trees of a mounted btrfs. Only root may.
#pragma once

#include <linux/btrfs.h>
#include <linux/btrfs_tree.h>
#include <sys/ioctl.h>

#include <cstdint>
#include <cstring>
#include <memory>
#include <new>

namespace zar {

struct BtrfsItem {
    std::uint64_t objectId = 0, offset = 0;
    std::uint32_t type = 0;
    const char* data = nullptr;
    std::size_t size = 0;

    // False when the item is too short for the record.
    bool read(auto& record, std::size_t at = 0) const {
        if (size < at + sizeof record) return false;
        std::memcpy(&record, data + at, sizeof record);
        return true;
    }
};

struct BtrfsRange {
    std::uint64_t tree = 0;  // 0: that of the subvolume which the descriptor leads into
    std::uint32_t firstType = 0, lastType = 255;
    std::uint64_t firstObject = 0, lastObject = ~std::uint64_t{0};
    std::uint64_t since = 0;  // a transaction: what nobody wrote beside since then is left out
};

// Hands over the items of a tree in the order of their keys. False with errno when the file system does
// not tell.
bool forEachItem(int descriptor, const BtrfsRange& range, auto take) {
    constexpr std::size_t room = 65536;  // no item is larger
    using Search = btrfs_ioctl_search_args_v2;
    const auto memory = std::make_unique_for_overwrite<std::uint64_t[]>((sizeof(Search) + room) / 8);
    auto& search = *new (memory.get()) Search{};
    btrfs_ioctl_search_key& key = search.key;
    key.tree_id = range.tree;
    key.min_objectid = range.firstObject;
    key.max_objectid = range.lastObject;
    key.min_type = range.firstType;
    key.max_type = range.lastType;
    key.max_offset = key.max_transid = ~std::uint64_t{0};
    key.min_transid = range.since;
    const char* const found = reinterpret_cast<const char*>(memory.get()) + sizeof(Search);
    while (true) {
        key.nr_items = ~std::uint32_t{0};
        search.buf_size = room;
        if (ioctl(descriptor, BTRFS_IOC_TREE_SEARCH_V2, &search) != 0) return false;
        if (key.nr_items == 0) return true;
        std::size_t at = 0;
        for (std::uint32_t i = 0; i < key.nr_items; ++i) {
            btrfs_ioctl_search_header header;
            std::memcpy(&header, found + at, sizeof header);
            at += sizeof header;
            if (header.type >= range.firstType && header.type <= range.lastType)
                take(BtrfsItem{header.objectid, header.offset, header.type, found + at, header.len});
            at += header.len;
            key.min_objectid = header.objectid;
            key.min_type = header.type;
            key.min_offset = header.offset;
        }
        // Behind the last one.
        if (++key.min_offset == 0 && ++key.min_type == 0 && ++key.min_objectid == 0) return true;
    }
}

}  // namespace zar
