// What a restore that the server works through by itself brings: all that was there when it began, also
// when it goes on days later. Backups go on meanwhile, and what they replace or delete stays until the
// restore is done, is given up, or has rested for a week. What people delete is gone; its name stays, so
// that the restore can tell of it.
//
// A moment is the number that the next version gets, whatever the clock says.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

struct RestoreMoment {
    std::uint32_t fileSpace = 0;
    Seconds name = 0;              // about the time, by which clients know the restore
    std::uint64_t firstLater = 0;  // the number of the first version that came afterwards
};

constexpr Seconds longestRestore = 7 * 24 * 60 * 60;  // since it was last gone on with

// Those of all restores that are not over, for a transaction that changes something.
class RestoreMoments {
public:
    Rc read(SqlDatabase& sql, Seconds now);

    // Whether one of them has to bring a version that ended before the version `endNumber` came.
    bool need(std::uint32_t fileSpace, std::uint64_t version, std::uint64_t endNumber) const;
    // Somebody deletes the version.
    Rc keepName(SqlDatabase& sql, std::uint32_t fileSpace, std::uint64_t version) const;
    // Somebody deletes all that the file space holds.
    Rc noteEmptied(SqlDatabase& sql, std::uint32_t fileSpace) const;
    static Rc checkNotEmptied(SqlDatabase& sql, const RestoreMoment& moment);  // rc::notFound

    // Owner and attributes of a version are about to change: those who have seen it get them as they were.
    Rc keepAttributes(SqlDatabase& sql, std::uint32_t fileSpace, std::uint64_t version) const;
    // What nobody needs any more.
    static Rc forget(SqlDatabase& sql);

    // For one that begins. Inside a transaction.
    static Rc next(SqlDatabase& sql, RestoreMoment& moment);

    // Who asks for the beginning of a restore of his own that is not over means exactly that; else 0.
    static Rc find(SqlDatabase& sql, std::int64_t node, Seconds name, std::uint64_t& firstLater);

    // Versions that the rules would have removed are looked at again from this date on; 0: there are none.
    static Rc noteKept(SqlDatabase& sql, Seconds ended);
    static Rc takeKept(SqlDatabase& sql, Seconds& since);

    bool empty() const { return moments_.empty(); }

private:
    bool concern(std::uint32_t fileSpace) const;

    std::vector<RestoreMoment> moments_;
};

}  // namespace zar
