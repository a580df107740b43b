// What a date means in a file space at the server.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "base/text/ds_date.h"

namespace zar {

class SessionObject;

// The moment before the backup that was on its way then. Without a date: when the last backup began, if it has not
// ended. A server that can't tell leaves the date as it is.
Rc cuQryMoment(SessionObject& session, std::uint32_t fsID, std::u16string_view node, dsDate& date);

}  // namespace zar
