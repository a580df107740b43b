// The ciphers there are.
#include "base/codes.h"
#include "base/trace/trace.h"
#include "reduction/aes_cipher.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"
#include "reduction/des_cipher.h"

namespace zar {

std::unique_ptr<Crypto> new_Crypto(std::uint8_t type, Rc& rc) {
    rc = {};
    if (type == cipher::best) type = cryptoSupportedTypes() & cipher::aes256 ? cipher::aes256 : cipher::des56;
    if (type & cipher::des56) return std::make_unique<DESCrypt>();
    for (const std::uint8_t aes : {cipher::aes128, cipher::aes256}) {
        if (!(type & aes)) continue;
        // With the test flag NOAES there is only DES.
        if (!testFlag(TEST_NOAES) && cryptoLibrary().cipher(aes)) return std::make_unique<VCXCrypt>(aes);
        ZAR_TRACE(TR_ENCRYPT, "new_Crypto(): no AES-%d", aes == cipher::aes256 ? 256 : 128);
        rc = rc::cryptoMissing;
        return nullptr;
    }
    ZAR_TRACE(TR_ENCRYPT, "new_Crypto(): invalid parameter: <%d>", type);
    rc = rc::invalidParameter;
    return nullptr;
}

}  // namespace zar
