#include "storage/settings/sound_time.h"

#include <algorithm>

namespace zar {
namespace {

constexpr Seconds day = 24 * 60 * 60, farAhead = 30 * day, longEnough = 7 * day;

struct Doubt {
    bool exists = false;
    Seconds since = 0;  // 0: from now on
    Seconds last = 0;   // time that was sound
};

Rc findDoubt(SqlDatabase& sql, Seconds now, Doubt& doubt) {
    Rc rc;
    doubt.last = sql.value(rc, "SELECT value FROM facts WHERE name = 'soundTime'").value_or(now);
    if (rc.failed() || (now > doubt.last - day && now < doubt.last + farAhead)) return rc;
    const Seconds since = sql.value(rc, "SELECT value FROM facts WHERE name = 'doubtfulTime'").value_or(0);
    const bool isTheSame = since <= now && (since > doubt.last) == (now > doubt.last);
    doubt.since = isTheSame ? since : 0;
    doubt.exists = doubt.since == 0 || now - since < longEnough;
    return rc;
}

}  // namespace

Rc soundTime(SqlDatabase& sql, Seconds now, Seconds& sound) {
    Doubt doubt;
    const Rc rc = findDoubt(sql, now, doubt);
    sound = doubt.exists ? std::min(now, doubt.last) : now;
    return rc;
}

Rc noteTime(SqlDatabase& sql, Seconds now, bool& isSound) {
    Doubt doubt;
    Rc rc = findDoubt(sql, now, doubt);
    isSound = !doubt.exists;
    if (rc.ok() && isSound) rc = sql.run("INSERT OR REPLACE INTO facts VALUES('soundTime', ?)", now);
    if (rc.failed() || doubt.since != 0) return rc;
    return sql.run("INSERT OR REPLACE INTO facts VALUES('doubtfulTime', ?)", isSound ? 0 : now);
}

}  // namespace zar
