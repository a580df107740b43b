// What a run has found out of the folders around what comes to another place, for closed_sources.h.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace zar {

struct KnownSource {
    bool isClosed = false;              // to some
    std::vector<std::uint32_t> owners;  // of this folder and those around it
    bool isAsBefore = false;            // it was asked whether it was closed in the backup

    void add(std::uint32_t owner, bool keepsSomeOut) {
        isClosed |= keepsSomeOut;
        if (owner != 0) owners.push_back(owner);
    }
    void add(const KnownSource& around) {
        isClosed |= around.isClosed;
        owners.insert(owners.end(), around.owners.begin(), around.owners.end());
    }
};

struct KnownSources {
    std::mutex mutex;
    std::map<std::pair<std::u16string, std::u16string>, KnownSource> folders;  // by file space and path
};

}  // namespace zar
