#include "storage/settings/sound_time.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <span>

#include "base/text/passed_time.h"

namespace zar {

Rc readClocks(SqlDatabase& sql, std::vector<ClockPeriod>& clocks) {
    clocks = {{}};
    SqlRows rows = sql.query("SELECT number, before, since, ahead FROM clocks ORDER BY number");
    while (rows.next())
        clocks.push_back({rows.number<std::uint64_t>(0), rows.number(1), rows.number(2), rows.number(3)});
    return rows.result();
}

namespace {

// How far each clock was ahead while it was in force: dateLate has changed that since. A clock that nobody
// knew began when the one before it had ended.
std::vector<Seconds> aheadsInForce(const std::vector<ClockPeriod>& clocks) {
    std::vector<Seconds> aheads{clocks.front().ahead};
    for (std::size_t i = 1; i < clocks.size(); ++i) {
        const ClockPeriod& clock = clocks[i];
        const bool isKnown = i + 1 == clocks.size() || std::ranges::find(aheads, clock.ahead) != aheads.end();
        aheads.push_back(isKnown ? clock.ahead : clock.since - clock.before + aheads.back());
    }
    return aheads;
}

// A clock that is back tells how much time has passed. Nobody knows when, if no other clock has shown it:
// what came while those were in force counts as late as it can be, so that it does not go too early.
void dateLate(std::span<ClockPeriod> others, Seconds unseen) {
    for (ClockPeriod& clock : others) clock.ahead -= unseen;
}

}  // namespace

Rc SoundTime::read(SqlDatabase& sql, Seconds now) {
    constexpr Seconds hour = 60 * 60;
    Rc rc = readClocks(sql, clocks_);
    if (rc.failed()) return rc;
    const auto last = sql.value(rc, "SELECT value FROM facts WHERE name = 'soundTime'");
    if (rc.failed()) return rc;
    kept_ = last.value_or(0);

    // It goes as it went before, or as it did at some time: back where it had been right.
    const std::vector<Seconds> aheads = aheadsInForce(clocks_);
    std::optional<Seconds> ahead;
    for (const Seconds one : aheads) {
        const Seconds time = now - one;
        const bool isLikely = !last || (time >= *last - hour && time <= *last + longestPause);
        if (isLikely && (!ahead || one > *ahead)) ahead = one;
    }
    if (!ahead) ahead = now - *last;
    now_ = now - *ahead;
    isNew_ = clocks_.back().ahead != *ahead;
    if (!isNew_) return {};
    const ClockPeriod next{std::numeric_limits<std::int64_t>::max(), kept_ + clocks_.back().ahead, now,
                           *ahead};
    const auto known = std::ranges::find(aheads.rbegin(), aheads.rend(), *ahead);
    if (known != aheads.rend() && now_ > kept_)
        dateLate(std::span(clocks_).last(static_cast<std::size_t>(known - aheads.rbegin())), now_ - kept_);
    clocks_.push_back(next);
    return {};
}

Rc SoundTime::keep(SqlDatabase& sql, std::uint64_t next) {
    if (!isNew_ && now_ <= kept_) return {};
    if (isNew_) {
        clocks_.back().number = next;
        for (const ClockPeriod& clock : clocks_) {
            if (clock.number == 0) continue;  // the first one needs no note
            const Rc rc = sql.run("INSERT OR REPLACE INTO clocks VALUES(?, ?, ?, ?)", clock.number,
                                  clock.before, clock.since, clock.ahead);
            if (rc.failed()) return rc;
        }
    }
    isNew_ = false;
    kept_ = now_;
    return sql.run("INSERT OR REPLACE INTO facts VALUES('soundTime', ?)", now_);
}

const ClockPeriod& SoundTime::clockAt(std::uint64_t number) const {
    return *(std::ranges::upper_bound(clocks_, number, {}, &ClockPeriod::number) - 1);
}

}  // namespace zar
