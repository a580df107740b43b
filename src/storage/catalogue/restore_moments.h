// What a restore that the server works through by itself brings: all that was there when it began, also
// when it goes on days later. Backups go on meanwhile, and what they replace or delete stays until the
// restore is done, is given up, or has rested for a week.
//
// Its beginning is a moment of its own in the catalogue: nothing had ended later, and what changes
// afterwards has a later date.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

struct RestoreMoment {
    std::uint32_t fileSpace = 0;
    Seconds time = 0;
    std::uint64_t firstLater = 0;  // the number of the first version that came afterwards

    // Of its file space.
    bool needs(std::uint64_t version, Seconds ended) const { return version < firstLater && ended > time; }
};

constexpr Seconds longestRestore = 7 * 24 * 60 * 60;  // since it was last gone on with

// Those of all restores that are not over.
class RestoreMoments {
public:
    Rc read(SqlDatabase& sql, Seconds now);

    // The date for changes of now.
    Seconds dateOfChanges(Seconds now) const;
    bool empty() const { return moments_.empty(); }
    bool need(std::uint32_t fileSpace, std::uint64_t version, Seconds ended) const;

    // Owner and attributes of a version are about to change: those who have seen it get them as they were.
    Rc keepAttributes(SqlDatabase& sql, std::uint32_t fileSpace, std::uint64_t version) const;
    // Nobody needs them any more.
    static Rc forgetAttributes(SqlDatabase& sql);

    // For one that begins. Inside a transaction.
    static Rc next(SqlDatabase& sql, Seconds now, RestoreMoment& moment);

    // Who asks for the beginning of one that is not over means exactly that; else 0.
    static Rc find(SqlDatabase& sql, Seconds time, std::uint64_t& firstLater);

    // Versions that the rules would have removed are looked at again from this date on; 0: there are none.
    static Rc noteKept(SqlDatabase& sql, Seconds ended);
    static Rc takeKept(SqlDatabase& sql, Seconds& since);

private:
    std::vector<RestoreMoment> moments_;
};

}  // namespace zar
