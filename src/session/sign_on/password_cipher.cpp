#include "session/sign_on/password_cipher.h"

#include <algorithm>

#include "base/ebcdic.h"
#include "platform/text/letters.h"
#include "session/session.h"

namespace zar {
namespace {

// Keeps the keys of names apart from those that prove passwords.
constexpr std::uint8_t nameKeyAddend = 0x5A;

// Works on bytes that are wiped wherever the work ends.
class Bytes {
public:
    explicit Bytes(const Secret& text) : bytes_(text.revealBytes().begin(), text.revealBytes().end()) {}
    explicit Bytes(ByteView bytes) : bytes_(bytes.begin(), bytes.end()) {}
    ~Bytes() { wipe(bytes_.data(), bytes_.size()); }
    Bytes(const Bytes&) = delete;
    Bytes& operator=(const Bytes&) = delete;

    Bytes& upperCase() {
        for (std::uint8_t& byte : bytes_) byte = asciiUpper(byte);
        return *this;
    }
    std::span<std::uint8_t> span() { return bytes_; }
    Secret secret() const { return Secret(std::span<const std::uint8_t>(bytes_)); }

private:
    std::vector<std::uint8_t> bytes_;
};

Rc cipherUnder(CipherMode mode, std::uint8_t cipherType, const Secret& password, std::uint8_t charSet,
               KeyType type, ByteView in, Secret& out) {
    Rc rc;
    const std::unique_ptr<Crypto> crypto = new_Crypto(cipherType, rc);
    if (!crypto) return rc;
    Secret key;
    if (rc = passwordKey(*crypto, password, charSet, type, key); rc.failed()) return rc;
    return crypto->cipherData(mode, key.revealBytes(), in, out);
}

}  // namespace

Rc passwordKey(Crypto& crypto, const Secret& password, std::uint8_t serverCharSet, KeyType type,
               Secret& key) {
    Bytes text(password);
    cvtAsciiToEbcdic(serverCharSet, text.upperCase().span());
    if (Rc rc = crypto.utEncKey(text.secret(), key); rc.failed()) return rc;
    if (type == KeyType::authentication) return {};
    Bytes shifted(key);
    for (std::uint8_t& byte : shifted.span()) byte = static_cast<std::uint8_t>(byte + nameKeyAddend);
    key = shifted.secret();
    return {};
}

Rc scPswdCipher(std::uint8_t cipherType, const Secret& password, std::uint8_t serverCharSet, KeyType type,
                ByteView clear, std::vector<std::uint8_t>& enciphered) {
    Secret out;
    if (Rc rc = cipherUnder(CipherMode::encrypt, cipherType, password, serverCharSet, type, clear, out);
        rc.failed())
        return rc;
    enciphered.assign(out.revealBytes().begin(), out.revealBytes().end());
    return {};
}

Rc scPswdDecipher(std::uint8_t cipherType, const Secret& password, std::uint8_t serverCharSet, KeyType type,
                  ByteView enciphered, Secret& clear) {
    return cipherUnder(CipherMode::decrypt, cipherType, password, serverCharSet, type, enciphered, clear);
}

Secret passwordForServer(const Secret& password, std::uint8_t serverCharSet, bool complexPasswords) {
    Bytes text(password);
    if (!complexPasswords) text.upperCase();
    cvtAsciiToEbcdic(serverCharSet, text.span());
    return text.secret();
}

Secret passwordFromClient(ByteView verifier, std::uint8_t serverCharSet) {
    const auto end = std::ranges::find(verifier, 0);  // some are filled up with zeros
    Bytes text(ByteView(verifier.begin(), end));
    cvtEbcdicToAscii(serverCharSet, text.span());
    return text.secret();
}

Rc sessionCipher(CipherMode mode, std::uint8_t cipherType, const Secret& sessionKey, ByteView in,
                 Secret& out) {
    Rc rc;
    const std::unique_ptr<Crypto> crypto = new_Crypto(cipherType, rc);
    return crypto ? crypto->cipherData(mode, sessionKey.revealBytes(), in, out) : rc;
}

}  // namespace zar
