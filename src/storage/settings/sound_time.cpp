#include "storage/settings/sound_time.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "base/text/passed_time.h"

namespace zar {

Rc readClocks(SqlDatabase& sql, std::vector<ClockPeriod>& clocks) {
    clocks = {{}};
    SqlRows rows = sql.query("SELECT number, before, since, ahead FROM clocks ORDER BY number");
    while (rows.next())
        clocks.push_back({rows.number<std::uint64_t>(0), rows.number(1), rows.number(2), rows.number(3)});
    return rows.result();
}

Rc SoundTime::read(SqlDatabase& sql, Seconds now) {
    constexpr Seconds hour = 60 * 60;
    Rc rc = readClocks(sql, clocks_);
    if (rc.failed()) return rc;
    const auto last = sql.value(rc, "SELECT value FROM facts WHERE name = 'soundTime'");
    if (rc.failed()) return rc;
    kept_ = last.value_or(0);

    // It goes as it went before, or as it did at some time: back where it had been right.
    std::optional<Seconds> ahead;
    for (const ClockPeriod& clock : clocks_) {
        const Seconds time = now - clock.ahead;
        const bool isLikely = !last || (time >= *last - hour && time <= *last + longestPause);
        if (isLikely && (!ahead || clock.ahead > *ahead)) ahead = clock.ahead;
    }
    if (!ahead) ahead = now - *last;
    now_ = now - *ahead;
    isNew_ = clocks_.back().ahead != *ahead;
    if (isNew_)
        clocks_.push_back(
            {std::numeric_limits<std::int64_t>::max(), kept_ + clocks_.back().ahead, now, *ahead});
    return {};
}

Rc SoundTime::keep(SqlDatabase& sql, std::uint64_t next) {
    if (!isNew_ && now_ <= kept_) return {};
    if (isNew_) {
        clocks_.back().number = next;
        if (const Rc rc = sql.run("INSERT OR REPLACE INTO clocks VALUES(?, ?, ?, ?)", next,
                                  clocks_.back().before, clocks_.back().since, clocks_.back().ahead);
            rc.failed())
            return rc;
    }
    isNew_ = false;
    kept_ = now_;
    return sql.run("INSERT OR REPLACE INTO facts VALUES('soundTime', ?)", now_);
}

const ClockPeriod& SoundTime::clockAt(std::uint64_t number) const {
    return *(std::ranges::upper_bound(clocks_, number, {}, &ClockPeriod::number) - 1);
}

}  // namespace zar
