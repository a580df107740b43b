#include "storage/catalogue/schema.h"

#include <string>
#include <string_view>

#include "localdb/codes.h"
#include "storage/catalogue/sqlite.h"

namespace zar {

Rc schema::climb(SqlDatabase& sql, std::int64_t from, std::int64_t until) {
    for (std::int64_t step = from; step < until; ++step)
        if (const Rc rc = sql.execute(ladder[step]); rc.failed()) return rc;
    return sql.execute(("PRAGMA user_version = " + std::to_string(until)).c_str());
}

Rc schema::digestOfParts(SqlDatabase& sql, Sha256Value& digest) {
    constexpr int columns = 4;
    std::string all;
    // What ANALYZE has noted only tells how to search: somebody may have run it to find out something.
    SqlRows rows = sql.query(
        "SELECT type, name, tbl_name, sql FROM sqlite_schema WHERE sql IS NOT 'CREATE TABLE "
        "sqlite_stat1(tbl,idx,stat)' AND sql IS NOT 'CREATE TABLE sqlite_stat4(tbl,idx,neq,nlt,ndlt,sample)' "
        "ORDER BY type, name");
    while (rows.next())
        for (int column = 0; column < columns; ++column) {
            const std::string_view text = rows.text(column);
            (all += std::to_string(text.size()) + ' ') += text;  // no text can pass for two
        }
    if (rows.result().failed()) return rows.result();
    return digestOf(DigestType::sha256, {reinterpret_cast<const std::uint8_t*>(all.data()), all.size()},
                    digest);
}

Rc schema::check(SqlDatabase& sql, std::int64_t version) {
    Sha256Value found, own;
    if (const Rc rc = digestOfParts(sql, found); rc.failed()) return rc;
    if (version == top && found == partsOnTop) return {};
    // An older one, or another SQLite may write them down differently.
    SqlDatabase made;
    Rc rc = made.openInMemory();
    if (rc.ok()) rc = climb(made, 0, version);
    if (rc.ok()) rc = digestOfParts(made, own);
    if (rc.failed()) return rc;
    return found == own ? rc::success : rc::dbCorrupt;
}

}  // namespace zar
