// Files come back into the folder that has the name of theirs now. Somebody else may have made that one
// since, and would read there what the folder of then had closed to him.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "restore/receiving/reading.h"

namespace zar {

// Leaves such files of a sorted list of versions out, and tells of them.
Rc leaveOutOfOthersFolders(restoreObj& restObj);

// It comes to another place, and is here no more: its folder may be another one by now, in the backup as
// well.
bool isGone(const restListEntry& file);

using FolderRights = std::vector<std::uint8_t>;
// What this version of a folder, which has the path at the server, says of them.
Rc readFormerRights(restoreObj& restObj, const restoreSpec& spec, const std::u16string& path,
                    const BackupObject& folder, FolderRights& rights);
// Whether the owner of the folder that is here could not enter the one of then. `isNamed`: it was typed as
// the place for what comes.
bool wasClosedToOwner(const std::u16string& folder, const FolderRights& then, bool isNamed);

// Whether it lets somebody in who could not enter the one of then.
bool isMoreOpen(const std::u16string& folder, const FolderRights& then);

// Takes what a folder's entry says of its rights. No folder is made.
class RightsPlace final : public ReadPlace {
public:
    using Take = std::function<void(FolderRights rights)>;
    explicit RightsPlace(Take take) : ReadPlace(nullptr), take_(std::move(take)) {}

    Rc open(const restListEntry& entry, OpenMode mode) override;
    Rc close(bool& stands) override;

private:
    const Take take_;
};

}  // namespace zar
