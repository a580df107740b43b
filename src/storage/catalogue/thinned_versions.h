// Which files had versions that the rules have removed, and when these were the active ones. Who
// restores a folder as it was at some moment learns from it what is missing.
//
// It has a row for each file and each time without a gap; beyond a million the oldest go, and
// then it remembers only that there was something.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/object_query.h"

namespace zar {

class ThinnedVersions {
public:
    explicit ThinnedVersions(SqlDatabase& sql) : sql_(sql) {}

    // Inside a transaction, before the version is removed; of one file the older ones first.
    Rc note(std::uint64_t version);
    // Its owner removes the version, and wants no trace of the file.
    Rc forgetFileOf(std::uint64_t version);
    Rc move(std::int64_t fromDirectory, ByteView fromName, std::int64_t directory, ByteView name);
    Rc removeOldest(std::int64_t most = 1'000'000);

    struct File {
        std::vector<std::uint8_t> hl, ll;
    };
    // The files that match and whose version of `filter.at` is gone. One without a name stands for
    // those that nobody remembers, or that are too many.
    Rc find(const ObjectFilter& filter, std::vector<File>& files);

private:
    SqlDatabase& sql_;
};

}  // namespace zar
