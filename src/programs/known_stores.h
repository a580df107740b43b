// Folders that have had backups of this home. One that is empty now lost them, or its disk: new backups there
// would look as if nothing had happened.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "session/conversation/stores_of_home.h"

namespace zar {

// In small files that hold a note in each line.
bool hasLine(const std::string& lines, const std::string& line);

// What somebody wants with the backups in a folder.
enum class StoreUse { look, change };

struct StoreState {
    Rc rc;
    std::string refusal;  // why they can't be used so
    std::string remark;   // or what must be known to who looks at them all the same
};

class KnownStores {
public:
    explicit KnownStores(const std::string& home) : home_(home), stores_(home) {}

    // Whether a folder's backups can be used now, or begin. What was theirs may be somebody's trap by now,
    // their disk be away, and older ones lie below its place.
    StoreState stateOf(const std::string& folder, StoreUse use) const;
    bool has(const std::string& folder) const { return stores_.facts().find("at", folder); }
    // Of a folder that is open: its name may lead elsewhere by then.
    void remember(const std::string& folder, const std::string& opened) const;
    std::vector<std::string> all() const;
    // Those with backups in them. Where a disk may not answer nobody looks.
    std::vector<std::string> inUse() const;

    // Somebody has deleted the files, and a folder that is empty stays.
    static bool isEmptied(const std::string& folder);
    // Whether any folder has backups: rc::success, rc::accessDenied or rc::notFound.
    static Rc look(const std::string& folder);
    // Why look() has found none, for who wants to read them, and where they may be.
    std::string whyNoneText(const std::string& folder, Rc found) const;
    static std::string failedDiskText(const std::string& folder);
    // Where the disk may be mounted now: desktops choose another place after it was pulled out.
    static std::string movedDiskText(const std::string& folder);
    // Why there is nothing in one of them; and how new backups begin there all the same.
    static std::string goneText(const std::string& folder);
    std::string beginAnewText(const std::string& folder) const;
    // ... after which the backups in a folder count as if this home had had none there.
    std::string forgetFolderCommand(const std::string& folder) const;
    // Takes the lines that match out of what the home knows, for people to type.
    std::string forgetCommand(const std::string& pattern) const;
    // Somebody could exchange root's backups there; else empty.
    static std::string exposedText(const std::string& folder, const std::string& opened);
    // Before they begin on a disk that lets others read them; else empty.
    static std::string readableText(const std::string& folder);
    // Before backups begin in a folder that holds files of people, which are left out from then on; else
    // empty.
    static std::string sharedText(const std::string& folder);
    // ... and where disks are mounted, and none is; else empty.
    static std::string ownDiskText(const std::string& folder);

private:
    // Who has typed -storage or sudo once may look for those backups where his own would lie; else empty.
    std::string elsewhereText(const std::string& folder) const;
    // When the disk of a folder is not mounted any more, or answers only errors; else empty.
    static std::string lostDiskText(const std::string& folder);
    // Its disk is not there: /etc/fstab has one for that place, or the backups were on one. Backups that
    // begin or go on there would hide as soon as it comes. Else empty.
    std::string missingDiskText(const std::string& folder) const;

    const std::string home_;
    const StoresOfHome stores_;
};

}  // namespace zar
