// The folder that a restored machine gets. Until it is complete it lies beside its place, and goes with this
// object.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

class NewFolder {
public:
    NewFolder(std::u16string_view parent, std::u16string_view name);
    ~NewFolder();
    NewFolder(const NewFolder&) = delete;
    NewFolder& operator=(const NewFolder&) = delete;

    // What an earlier restore has left there goes first.
    Rc make();
    const std::u16string& place() const { return place_; }  // that it has in the end
    // The path of a file in it, whose folders are made. Names come from a backup: empty for one that leads
    // out.
    std::u16string fileOf(std::u16string_view relative) const;
    // Takes its place; what is there now is removed afterwards.
    Rc complete();

private:
    std::u16string place_, beside_, old_;
    bool isMade_ = false;
};

}  // namespace zar
