/*
 * Decides from a backup's record whether its domain controller needs repair, and which guest name
 * such a repair goes by.
 */
#include "vm/restore/directory_repair.h"

#include <array>

namespace zar {

std::u16string_view guestToRepair(std::uint8_t kind) {
    constexpr std::array<std::u16string_view, 3> guests{u"winLonghornGuest", u"winLonghorn64Guest",
                                                        u"windows7Server64Guest"};
    // Kind 2 gives guests[1], "winLonghorn64Guest"; 0 and 4 give an empty view.
    return kind >= 1 && kind <= guests.size() ? guests[kind - 1] : std::u16string_view();
}

bool hasOutdatedDirectory(const VmObjInfo& backup) {
    constexpr std::uint64_t domainController = 0x80;
    constexpr std::uint8_t noticesItself = 4;
    return (backup.appProtection & domainController) && backup.domainControllerGuest != noticesItself;
}

}  // namespace zar
