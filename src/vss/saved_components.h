// Databases and the like that were backed up as wholes within the last day: the ordinary backup leaves them
// out meanwhile. Once nobody does that any more it has them again.
//
//     SavedComponents saved;
//     saved.find(*session);
//     const Present<ExcludeCache> present(saved);
#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/ds_date.h"
#include "filedata/directory_scan.h"

namespace zar {

class SessionObject;

class SavedComponents : public ExcludeCache {
public:
    Rc find(SessionObject& session);
    bool contains(std::u16string_view path) override;
    std::u16string allIn(std::u16string_view folder) override;
    bool isEmpty() const { return all_.empty(); }
    void without(std::u16string_view named);  // which somebody wants all the same

    struct Saved {
        std::u16string path;  // "C:\srv\db"
        dsDate time;
    };
    const std::vector<Saved>& all() const { return all_; }

private:
    std::vector<Saved> all_;
    std::set<std::u16string, std::less<>> paths_;
};

}  // namespace zar
