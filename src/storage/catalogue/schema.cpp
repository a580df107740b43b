#include "storage/catalogue/schema.h"

#include <string>
#include <string_view>

#include "storage/catalogue/sqlite.h"

namespace zar {

Rc schema::climb(SqlDatabase& sql, std::int64_t from, std::int64_t until) {
    for (std::int64_t step = from; step < until; ++step)
        if (const Rc rc = sql.execute(ladder[step]); rc.failed()) return rc;
    return sql.execute(("PRAGMA user_version = " + std::to_string(until)).c_str());
}

std::map<std::string, std::string> schema::views(std::int64_t version) {
    constexpr std::string_view word = " VIEW ";
    std::map<std::string, std::string> views;
    for (std::int64_t step = 0; step < version; ++step) {
        const std::string_view text = ladder[step];
        for (std::size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
            const std::size_t begin = at + word.size();
            const std::string_view view = text.substr(begin, text.find(';', begin) - begin);
            const std::string name(view.substr(0, view.find(' ')));
            if (text.substr(0, at).ends_with("DROP"))
                views.erase(name);
            else
                views[name] = "CREATE VIEW " + std::string(view);
        }
    }
    return views;
}

}  // namespace zar
