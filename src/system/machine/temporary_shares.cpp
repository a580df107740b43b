#include "system/machine/temporary_shares.h"

#include "base/trace/trace.h"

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

}  // namespace zar
