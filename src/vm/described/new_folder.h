// The folder that a restored machine gets. Until it is complete it lies beside its place, is its owner's
// alone, and goes with this object.
//
// It may take the place of one that is there: of that only the machine's own files go. A list of them lies in
// the new folder, so that whoever comes after a kill can end what was begun.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files/lock_file.h"
#include "base/rc.h"

namespace zar {

// The path of a file below a folder, whose folders are made. Names come from a backup: empty for one that
// leads out.
std::u16string fileBelow(std::u16string_view folder, std::u16string_view relative);

using FilesBelow = std::vector<std::u16string>;  // "Virtual Hard Disks\a.vhdx"

class NewFolder {
public:
    NewFolder(std::u16string_view parent, std::u16string_view name);
    ~NewFolder();
    NewFolder(const NewFolder&) = delete;
    NewFolder& operator=(const NewFolder&) = delete;

    // What killed restores have left in a folder of machines is settled: what they were making goes, and a
    // machine that was whole gets its place.
    static void settleLeft(const std::u16string& parent);

    // rc::fileInUse while somebody else makes it.
    Rc make();
    const std::u16string& place() const { return place_; }  // that it has in the end
    const std::u16string& path() const { return beside_; }  // until then
    // Takes its place. All that is there now comes into the new folder, but for `replaced`; `kept` are its
    // topmost names.
    Rc complete(const FilesBelow& replaced, FilesBelow& kept);

private:
    Rc takeTurn(psLockFile::Wait wait);
    Rc settle();
    Rc mergeOld(FilesBelow& kept);

    std::u16string place_, beside_, old_, turn_;
    psLockFile lock_;
    bool isMade_ = false;
};

}  // namespace zar
