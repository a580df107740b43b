#include "vm/restore/directory_repair.h"

#include <array>

namespace zar {

std::u16string_view guestToRepair(std::uint8_t kind) {
    constexpr std::array<std::u16string_view, 3> guests{u"winLonghornGuest", u"winLonghorn64Guest",
                                                        u"windows7Server64Guest"};
    return kind >= 1 && kind <= guests.size() ? guests[kind - 1] : std::u16string_view();
}

}  // namespace zar
