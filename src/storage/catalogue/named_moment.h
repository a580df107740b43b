// A moment that a question names, by its date or by the number that the next version got then, or by both.
// Only the number says for certain what had happened by then; a date is what the clock showed, the last time
// that it did.
#pragma once

#include <cstdint>
#include <limits>

#include "storage/catalogue/catalogue.h"

namespace zar {

class NamedMoment {
public:
    NamedMoment() = default;
    explicit NamedMoment(Seconds date, std::uint64_t number = 0) : date_(date) {
        if (number != 0) next_ = later_ = number;
    }
    // Of a date alone: as long as the clock has never jumped, that says it all.
    Rc find(SqlDatabase& sql);
    // That the next version got then. 0: a date says it all.
    std::uint64_t number() const { return next_; }

    bool hadCome(const StoredVersion& version) const { return hadHappened(version.id, version.inserted); }
    bool hadEnded(const StoredVersion& version) const {
        return !version.active() && hadHappened(version.endNumber, version.ended);
    }
    bool sees(const StoredVersion& version) const { return hadCome(version) && !hadEnded(version); }
    // What the clock called `date`, when the next version was to get `number`; 0: an older server did not
    // say.
    bool hadHappened(std::uint64_t number, Seconds date) const {
        if (number == 0) return date <= date_;
        return number < next_ || (number < later_ && date <= date_);
    }

private:
    Rc findBetween(SqlDatabase& sql, std::uint64_t first, std::uint64_t end);

    Seconds date_ = 0;
    std::uint64_t next_ = 0;                                          // what has a lower number had happened
    std::uint64_t later_ = std::numeric_limits<std::int64_t>::max();  // what has this one or a higher had not
};

}  // namespace zar
