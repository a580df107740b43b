#include "system/machine/temporary_shares.h"

#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/security/access_list.h"
#include "platform/security/accounts.h"
#include "platform/security/security.h"

namespace zar {

DWORD psCreateTempShare(std::u16string_view server, const Share& share) {
    const DWORD error = NetShareAdd(server, share);
    ZAR_TRACE(TR_WIN2K, "NetShareAdd '%s': Win32Err %u\n", share.name, error);
    return error;
}

DWORD psDeleteTempShare(std::u16string_view server, std::u16string_view name) {
    const DWORD error = NetShareDel(server, name);
    ZAR_TRACE(TR_WIN2K, "NetShareDel '%s': Win32Err %u\n", name, error);
    return error;
}

std::int32_t psExportData(std::u16string_view share, std::u16string_view user) {
    constexpr std::int32_t malformed = -1;
    constexpr DWORD readAndExecute = 0x80000020, mayRead = 1;
    const auto mayHarm = [](std::u16string_view text) {
        return text.find_first_of(u"\"\n\r&|<>;") != text.npos;
    };
    const std::size_t equals = share.find(u'=');
    const bool isWhole = equals != share.npos && equals != 0 && equals + 1 < share.size();
    if (!isWhole || user.empty() || mayHarm(share) || mayHarm(user)) {
        ZAR_TRACE(TR_ERROR, "psExportData(): '%s' for '%s' is no share\n", share, user);
        return malformed;
    }
    const std::optional<Account> reader = accountByName(user);
    if (!reader) return static_cast<std::int32_t>(ERROR_NONE_MAPPED);
    const AccessEntry entry{.mask = readAndExecute, .sid = reader->sid, .rest = {}};
    const std::vector<BYTE> list = makeAccessList({&entry, 1});
    Share made;
    made.name = share.substr(0, equals);
    made.path = share.substr(equals + 1);
    made.security = makeSecurityDescriptor({.owner = {}, .group = {}, .dacl = list, .sacl = {}});
    made.permissions = mayRead;
    return static_cast<std::int32_t>(psCreateTempShare({}, made));
}

}  // namespace zar
