#include "reduction/key_derivation.h"

#include "base/codes.h"
#include "base/trace/trace.h"

namespace zar {

Rc utKeyDerivation(ByteView password, unsigned rounds, std::span<std::uint8_t, 32> key) {
    if (password.size() > longestDerivedPassword) {
        ZAR_TRACE(TR_ENCRYPT, "utKeyDerivation(): the user's password is too long");
        return rc::refused;
    }
    Digest digest(DigestType::sha256);
    ByteView from = password;
    for (unsigned round = 0; round < rounds; ++round) {
        Rc rc = digest.DigestInit();
        if (rc.ok()) rc = digest.DigestData(from);
        if (rc.ok()) rc = digest.DigestFinal(key);
        if (rc.failed()) return rc;
        from = key;
    }
    return {};
}

}  // namespace zar
