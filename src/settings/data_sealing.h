// In which form data is enciphered from now on.
#pragma once

#include <cstddef>

#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {

// Sealed, unless this computer's own ENCRYPTIONTYPE names an old form. A server's counts for nothing: it
// could wish for one that it can break.
inline bool sealsData(const clientOptions& options) {
    constexpr std::uint16_t servers = optionSource::server | optionSource::serverForced;
    const std::uint16_t setBy = options.setBy[static_cast<std::size_t>(OptionId::encryptionType)];
    return setBy == 0 || (setBy & servers) != 0;
}

}  // namespace zar
