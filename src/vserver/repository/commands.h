// Commands about the repository, as administrators type them: "*JQT* QUERY NODE". Names become
// capitals.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "base/secret.h"
#include "vserver/repository/context.h"

namespace zar {

// 0 when it is done, 2 for what is no command, 3 for wrong arguments, 4 when it failed, 10 and 11 for
// something that is there, or not there, already.
std::uint16_t ProcessAdminCommand(vsLqContext& context, const Secret& command,
                                  const std::function<void(std::u16string_view text)>& say);

}  // namespace zar
