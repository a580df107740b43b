// What the repository's databases hold as text, for people who look for a fault.
#pragma once

#include <string>
#include <string_view>

#include "vserver/repository/records.h"

namespace zar {

std::u16string textOfControl(const lqDbControlRecord& control);
// Of a database of this type, see lqDbControlRecord.
std::u16string textOfEntry(std::uint32_t database, std::u16string_view key, ByteView record);

}  // namespace zar
