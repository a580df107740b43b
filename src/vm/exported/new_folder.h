// The folder that a restored machine gets. Until it is complete it lies beside its place, and goes with this
// object.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

// The path of a file below a folder, whose folders are made. Names come from a backup: empty for one that
// leads out.
std::u16string fileBelow(std::u16string_view folder, std::u16string_view relative);

// Until it is complete it lies beside its place, and goes with this object.
class NewFolder {
public:
    NewFolder(std::u16string_view parent, std::u16string_view name);
    ~NewFolder();
    NewFolder(const NewFolder&) = delete;
    NewFolder& operator=(const NewFolder&) = delete;

    // What an earlier restore has left there goes first.
    Rc make();
    const std::u16string& place() const { return place_; }  // that it has in the end
    const std::u16string& path() const { return beside_; }  // until then
    // Takes its place; what is there now is removed afterwards.
    Rc complete();

private:
    std::u16string place_, beside_, old_;
    bool isMade_ = false;
};

}  // namespace zar
