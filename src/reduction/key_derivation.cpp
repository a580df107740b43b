/*
 * Turns a password into a 32-byte key by repeated SHA-256.
 */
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
        if (const Rc rc = digest.of({from}, key); rc.failed()) return rc;
        // From the second round on, input and output are the same bytes; that works because of()
        // reads its input before DigestFinal writes.
        from = key;
    }
    return {};
}

}  // namespace zar
