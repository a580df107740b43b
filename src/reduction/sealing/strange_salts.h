// Salts under which no key that is known here opens anything. Each one takes its time, and a prepared store
// may have one for each object: after so many, new ones are not tried.
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "reduction/sealing/seal_format.h"

namespace zar {

class StrangeSalts {
public:
    static constexpr std::size_t most = 1000;  // of computers that share a store

    bool isWorthATry(const SealSalt& salt) const { return salts_.size() < most || has(salt); }
    void add(const SealSalt& salt) {
        if (!has(salt)) salts_.push_back(salt);
    }

private:
    bool has(const SealSalt& salt) const { return std::ranges::find(salts_, salt) != salts_.end(); }

    std::vector<SealSalt> salts_;
};

}  // namespace zar
