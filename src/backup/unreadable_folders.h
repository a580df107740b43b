// A folder that can't be opened fails once, though two meet it: the walk, and who sends its own record.
#pragma once

#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>

namespace zar {

// One of the request's extras, from before its walk on.
class UnreadableFolders {
public:
    // True for whoever comes first.
    bool note(std::u16string path) const {
        const std::lock_guard lock(told_->mutex);
        return told_->paths.insert(std::move(path)).second;
    }

private:
    struct Told {
        std::mutex mutex;
        std::set<std::u16string> paths;
    };
    std::shared_ptr<Told> told_ = std::make_shared<Told>();  // by all copies of the request
};

}  // namespace zar
