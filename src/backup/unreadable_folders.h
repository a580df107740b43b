// A folder that can't be opened fails once, though two meet it: the walk, and who sends its own record.
#pragma once

#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "backup/backup_spec.h"
#include "base/codes.h"

namespace zar {

// One of the request's extras, from before its walk on.
class UnreadableFolders {
public:
    // Whether this failure of a folder is no news.
    static bool areToldOf(const baSpec& request, const fileSpec_t& folder, Rc why) {
        const auto* const folders =
            why == rc::accessDenied ? request.extras.find<UnreadableFolders>() : nullptr;
        if (!folders) return false;
        const std::lock_guard lock(folders->told_->mutex);
        return !folders->told_->paths.insert(folder.hl.str().append(folder.ll)).second;
    }

private:
    struct Told {
        std::mutex mutex;
        std::set<std::u16string> paths;
    };
    std::shared_ptr<Told> told_ = std::make_shared<Told>();  // by all copies of the request
};

}  // namespace zar
