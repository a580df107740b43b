#include "storage/catalogue/named_moment.h"

#include <vector>

#include "storage/settings/sound_time.h"

namespace zar {

Rc NamedMoment::find(SqlDatabase& sql) {
    SoundTime time;  // knows of a jump also when nothing was stored since
    if (const Rc rc = time.read(sql, secondsNow()); rc.failed() || time.clocks().size() == 1) return rc;
    const std::vector<ClockPeriod>& clocks = time.clocks();
    std::uint64_t end = later_;  // of a period
    // What the clock showed in the end, or when somebody looked last: people name a moment a little later.
    constexpr Seconds minute = 60;
    Seconds last = secondsNow(), nearest = 0;
    next_ = later_ = 1;  // nothing was there yet
    for (auto clock = clocks.rbegin(); clock != clocks.rend(); ++clock) {
        if (clock->since <= date_ && date_ <= last + minute) return findBetween(sql, clock->number, end);
        if (last < date_ && last > nearest) {
            nearest = last;
            next_ = later_ = end;
        }
        end = clock->number;
        last = clock->before;
    }
    return {};
}

// In a period dates grow with the numbers.
Rc NamedMoment::findBetween(SqlDatabase& sql, std::uint64_t first, std::uint64_t end) {
    Rc rc;
    next_ = first;
    later_ = end;
    while (rc.ok() && next_ < later_) {
        const std::uint64_t middle = next_ + (later_ - next_) / 2;
        SqlRows row = sql.query(
            "SELECT id, inserted FROM versions WHERE id >= ? AND id < ? ORDER BY id LIMIT 1", middle, later_);
        const bool isThere = row.next();
        rc = row.result();
        if (!isThere)
            later_ = middle;
        else if (row.number(1) <= date_)
            next_ = row.number<std::uint64_t>(0) + 1;
        else
            later_ = middle;
    }
    if (rc.ok())
        later_ = static_cast<std::uint64_t>(
            sql.value(rc, "SELECT id FROM versions WHERE id >= ? AND id < ? ORDER BY id LIMIT 1", next_, end)
                .value_or(static_cast<std::int64_t>(end)));
    return rc;
}

}  // namespace zar
