#include "storage/catalogue/schema.h"

#include <string>

#include "storage/catalogue/sqlite.h"

namespace zar {

Rc schema::climb(SqlDatabase& sql, std::int64_t from, std::int64_t until) {
    for (std::int64_t step = from; step < until; ++step)
        if (const Rc rc = sql.execute(ladder[step]); rc.failed()) return rc;
    return sql.execute(("PRAGMA user_version = " + std::to_string(until)).c_str());
}

}  // namespace zar
