#include "storage/catalogue/stored_runs.h"

#include <algorithm>

#include "platform/text/text.h"
#include "storage/catalogue/sqlite.h"

namespace zar {

StoredRuns::StoredRuns(SqlDatabase& sql, std::uint32_t fileSpace, const std::u16string& user)
    : sql_(sql), fileSpace_(fileSpace), user_(toUtf8(user)) {}

Rc StoredRuns::begin(Seconds now) {
    return sql_.run(
        "INSERT OR IGNORE INTO runs SELECT ?1, ?2, ?3, NULL WHERE NOT EXISTS "
        "(SELECT 1 FROM runs WHERE fileSpace = ?1 AND user = ?2 AND ended IS NULL)",
        fileSpace_, user_, now);
}

Rc StoredRuns::end(Seconds now) {
    return sql_.run("UPDATE runs SET ended = ? WHERE fileSpace = ? AND user = ? AND ended IS NULL", now,
                    fileSpace_, user_);
}

Rc StoredRuns::findMoment(Seconds& date) {
    // What seems to have taken longer has met a clock that jumped, or nobody has gone on with it.
    constexpr Seconds longest = 30 * 24 * 60 * 60;
    Rc rc;
    const auto first = sql_.value(rc, "SELECT inserted FROM versions ORDER BY id LIMIT 1");
    for (Seconds moment = date; rc.ok() && moment >= first.value_or(0);) {
        date = moment;
        const auto began = sql_.value(rc,
                                      "SELECT min(began) FROM runs WHERE fileSpace = ?1 AND (user = ?2 OR ?2 = "
                                      "'*') AND began <= ?3 AND coalesce(ended, ?4) > ?3 AND "
                                      "coalesce(ended, ?4) - began <= ?5",
                                      fileSpace_, user_, moment, std::max(secondsNow(), moment + 1), longest);
        if (!began) break;
        moment = *began - 1;  // another one may have been on its way then
    }
    return rc;
}

Rc StoredRuns::findOpen(Seconds& began) {
    Rc rc;
    began = sql_.value(rc,
                       "SELECT max(began) FROM runs WHERE fileSpace = ?1 AND (user = ?2 OR ?2 = '*') AND ended "
                       "IS NULL",
                       fileSpace_, user_)
                .value_or(0);
    return rc;
}

}  // namespace zar
