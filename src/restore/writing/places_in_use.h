// Backups that lie where a restore writes, whoever they belong to, and what opens newer ones: who restores a
// folder above does not mean to lose what came since. And databases that run there, which would be destroyed.
#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zar {

class PlacesInUse {
public:
    // An interrupted restore completes what it has brought. So does one that is typed again and goes to a
    // folder of its own, `isElsewhere`; where the files had been, a copy may be all that there is.
    void goOn() { goesOn_ = true; }

    // The place in use below `top` that a file would go to; empty: none. Asked before the file is written.
    std::string placeOf(const std::string& top, const std::string& file, bool isElsewhere);
    // The same of databases. Who names a file with their settings gets it back.
    std::string databaseOf(const std::string& top, const std::string& file);
    // Whether the answer may differ from that for another file of the same folder.
    static bool isSpecial(std::u16string_view name);

    bool isNews(const std::string& place);  // the first time

private:
    bool isInUse(const std::string& mark, bool isThere, bool comesNow, bool isElsewhere);

    bool goesOn_ = false;
    std::mutex lock_;
    std::string free_;                                   // neither this folder nor one above it is in use
    std::optional<std::vector<std::string>> databases_;  // that ran when it was first asked
    std::set<std::string> brought_;                      // by this restore: their marks
    std::set<std::string> told_;
};

}  // namespace zar
