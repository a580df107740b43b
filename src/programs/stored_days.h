// What days mean at a server, and whether its last backup has ended.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/text/ds_date.h"
#include "filespace/server_corr_table.h"

namespace zar {

class SessionObject;

// By the server's clock: a moment means what was there when the last backup had ended by then. Zero stays
// zero.
dsDate storedMoment(SessionObject& session, const ServerCorrTable& fileSpaces, std::u16string_view node,
                    dsDate moment);

// The same for what was typed, by the clock of this machine.
dsDate storedMoment(SessionObject& session, std::u16string_view node, const std::optional<dsDate>& typed);

// In one line, whether the last backup of a file space is on its way, or was cut off; empty when it has
// ended.
std::string openRunText(SessionObject& session, std::uint32_t fsID, std::u16string_view node,
                        const std::string& folder);

}  // namespace zar
