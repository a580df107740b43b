// How much time has passed for what the server keeps for some days. Clocks go back, and years ahead, and then
// are right again: that makes nothing older. Time goes on by as little as what the clock says allows, and a
// jump of more than five weeks counts as no time at all. After so long a pause things stay that much longer.
//
// What a date is worth depends on how the clock went when it was given: the numbers of versions tell that.
#pragma once

#include <cstdint>
#include <vector>

#include "storage/catalogue/catalogue.h"

namespace zar {

// How the clock has gone from a number on.
struct ClockPeriod {
    std::uint64_t number = 0;
    Seconds before = 0, since = 0;  // what it had shown last, and showed then
    Seconds ahead = 0;              // of the time that counts
};
// At least one; the last one is in force.
Rc readClocks(SqlDatabase& sql, std::vector<ClockPeriod>& clocks);

class SoundTime {
public:
    Rc read(SqlDatabase& sql, Seconds now);
    // Inside a transaction that writes dates, or that removes by them. `next` is the number of the first
    // version that has them.
    Rc keep(SqlDatabase& sql, std::uint64_t next);
    bool hasJumped() const { return isNew_; }  // and nobody has kept that yet

    Seconds now() const { return now_; }
    // When it was what the clock called `date`, while the next version was to get `number`.
    Seconds of(Seconds date, std::uint64_t number) const { return date - clockAt(number).ahead; }

    const ClockPeriod& clockAt(std::uint64_t number) const;
    const std::vector<ClockPeriod>& clocks() const { return clocks_; }

private:
    std::vector<ClockPeriod> clocks_;
    bool isNew_ = false;  // the last one
    Seconds now_ = 0, kept_ = 0;
};

}  // namespace zar
