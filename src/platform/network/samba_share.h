// Shares of other computers by way of Samba's library, where that is installed.
#pragma once

#include "platform/network/remote_share.h"

namespace zar {

DWORD openSambaShare(std::u16string_view remoteName, std::u16string_view user, std::string_view password,
                     std::unique_ptr<RemoteShare>& share);

}  // namespace zar
