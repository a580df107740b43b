// By what time the days of versions are counted. A clock that has gone back, or more than a month ahead,
// since the last clean-up may be wrong for a while: what it says counts once it has said so for a week. Until
// then no version gets older; after a long pause they stay that much longer.
#pragma once

#include "storage/catalogue/catalogue.h"

namespace zar {

// `now`, or the last time that was not in doubt.
Rc soundTime(SqlDatabase& sql, Seconds now, Seconds& sound);
// For clean-ups. False while the clock is in doubt.
Rc noteTime(SqlDatabase& sql, Seconds now, bool& isSound);

}  // namespace zar
