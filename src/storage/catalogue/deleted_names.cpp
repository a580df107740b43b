/*
 * Keeps marks of deleted names as rows of the table facts: the name is "deleted", the file space
 * and the mark, with spaces between, and the value is the time. Listing and forgetting find their
 * rows by ranges of that text, so its form can't change in one place alone.
 */
#include "storage/catalogue/deleted_names.h"

#include <string>

#include "storage/catalogue/sqlite.h"
#include "verbs/deleted_names.h"

namespace zar {

Rc DeletedNames::note(std::uint64_t version, Seconds now) {
    std::string fact;
    {
        SqlRows row = sql_.query("SELECT fileSpace, path, name FROM objects WHERE id = ?", version);
        if (!row.next()) return row.result();
        const std::int64_t mark = markOfDeleted(nameText(row.bytes(1)) + nameText(row.bytes(2)));
        // No mark, nothing to note: this counts as success.
        if (mark == 0) return {};
        fact = "deleted " + std::to_string(row.number(0)) + ' ' + std::to_string(mark);
    }
    return sql_.run("INSERT OR REPLACE INTO facts VALUES(?, ?)", fact, now);
}

Rc DeletedNames::list(std::uint32_t fileSpace, std::vector<std::int64_t>& marks) {
    const std::string all = "deleted " + std::to_string(fileSpace) + ' ';
    // ':' follows '9', so the range takes names that go on with a digit or a minus sign. For file
    // space 5 it has "deleted 5 123" but not "deleted 51 7".
    return sql_.list(marks,
                     "SELECT CAST(substr(name, length(?1) + 1) AS INTEGER) FROM facts WHERE name > ?1 AND "
                     "name < ?1 || ':'",
                     all);
}

Rc DeletedNames::forgetOld(Seconds now) {
    constexpr Seconds kept = 30 * day;
    // '!' follows the space, so just names that begin with "deleted " are in the range.
    return sql_.run("DELETE FROM facts WHERE name > 'deleted ' AND name < 'deleted!' AND value < ?",
                    now - kept);
}

}  // namespace zar
