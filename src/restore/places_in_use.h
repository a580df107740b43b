// Backups that lie where a restore writes, whoever they belong to, and what opens newer ones: who restores a
// folder above does not mean to lose what came since.
#pragma once

#include <cstdint>
#include <limits>
#include <mutex>
#include <set>
#include <string>

namespace zar {

class PlacesInUse {
public:
    // A restore that goes on completes what it has brought since it was begun, in seconds since 1970.
    void goOnSince(std::int64_t begun) { begun_ = begun; }

    // The place in use below `top` that a file would go to; empty: none. Asked before the file is written.
    std::string placeOf(const std::string& top, const std::string& file);
    // Whether the answer may differ from that for another file of the same folder.
    static bool isSpecial(std::u16string_view name);

    bool isNews(const std::string& place);  // the first time

private:
    bool isInUse(const std::string& mark, bool isThere, bool comesNow);

    std::int64_t begun_ = std::numeric_limits<std::int64_t>::max();
    std::mutex lock_;
    std::set<std::string> brought_;  // by this restore: their marks
    std::set<std::string> told_;
};

}  // namespace zar
