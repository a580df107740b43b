// Disks of a storage system that its copies may use, as a provider's text names them. Each holds one copy: a
// file in the machine's directory says which, from before it is made until it is removed.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace zar {

class TargetDisks {
public:
    explicit TargetDisks(std::vector<std::string> disks) : disks_(std::move(disks)) {}

    bool empty() const { return disks_.empty(); }
    // Whether lock() would find one; those of the copies of a set count as free.
    bool haveFree(const std::string& original, const std::string& set) const;
    // The first free one that is large enough for the original. ERROR_BUSY when there is none.
    DWORD lock(const std::string& copy, const std::string& original) const;
    std::string diskOf(const std::string& copy) const;  // empty when it has none
    void giveBack(const std::string& copy) const;

private:
    const std::vector<std::string> disks_;
};

}  // namespace zar
