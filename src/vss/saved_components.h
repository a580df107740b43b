// Databases and the like that were backed up as wholes within the last day: the ordinary backup leaves them
// out meanwhile. Once nobody does that any more it has them again. And what the writers say is worth nothing.
//
//     SavedComponents saved;
//     saved.find(*session, {u"C:\\srv"});
//     const Present<ExcludeCache> present(saved);
#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/ds_date.h"
#include "filedata/directory_scan.h"
#include "platform/snapshots/shadow_copies.h"

namespace zar {

class SessionObject;

class SavedComponents : public ExcludeCache {
public:
    // For a backup of these files and folders, which may be patterns; none: of everything.
    Rc find(SessionObject& session, const std::vector<std::u16string>& operands);
    bool contains(std::u16string_view path) override;
    bool isEmpty() const { return all_.empty() && worthless_.empty(); }

    struct Saved {
        std::u16string path;  // "C:\srv\db"
        dsDate time;
    };
    const std::vector<Saved>& all() const { return all_; }

private:
    std::vector<Saved> all_;
    std::set<std::u16string, std::less<>> paths_;
    std::vector<VssFiledesc> worthless_;
};

}  // namespace zar
