// Looks into the trees of a mounted btrfs. Only root may.
#pragma once

#include <linux/btrfs.h>
#include <linux/btrfs_tree.h>
#include <sys/ioctl.h>

#include <cstdint>
#include <cstring>

namespace zar {

struct BtrfsItem {
    std::uint64_t objectId = 0, offset = 0;
    std::uint32_t type = 0;
    const char* data = nullptr;
    std::size_t size = 0;

    // False when the item is too short for the record.
    template <class Record>
    bool read(Record& record, std::size_t at = 0) const {
        if (size < at + sizeof record) return false;
        std::memcpy(&record, data + at, sizeof record);
        return true;
    }
};

// Hands over the items of a tree from one type to another, in the order of their keys. False with errno
// when the file system does not tell.
template <class Take>
bool forEachItem(int descriptor, std::uint64_t tree, std::uint32_t firstType, std::uint32_t lastType,
                 Take take) {
    btrfs_ioctl_search_args search = {};
    btrfs_ioctl_search_key& key = search.key;
    key.tree_id = tree;
    key.max_objectid = key.max_offset = key.max_transid = ~std::uint64_t{0};
    key.min_type = firstType;
    key.max_type = lastType;
    while (true) {
        key.nr_items = 4096;
        if (ioctl(descriptor, BTRFS_IOC_TREE_SEARCH, &search) != 0) return false;
        if (key.nr_items == 0) return true;
        std::size_t at = 0;
        for (std::uint32_t i = 0; i < key.nr_items; ++i) {
            btrfs_ioctl_search_header header;
            std::memcpy(&header, search.buf + at, sizeof header);
            at += sizeof header;
            if (header.type >= firstType && header.type <= lastType)
                take(BtrfsItem{header.objectid, header.offset, header.type, search.buf + at, header.len});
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
