// What passwords are worth on the wire. Client and server call the same functions:
// a server needs to keep no password, only the keys that passwordKey makes of it.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "reduction/cipher.h"

namespace zar {

enum class KeyType : std::uint8_t {
    authentication = 0,
    owner = 6,     // of the user's name in the sign-on
    platform = 7,  // of the fixed text that goes with it
};

// The text that a client enciphers under KeyType::platform.
inline constexpr std::string_view platformText = "ZarPlatform";

// The key of a password for this cipher. Letters a-z count as capitals; the character
// set is that of the server.
Rc passwordKey(Crypto& crypto, const Secret& password, std::uint8_t serverCharSet, KeyType type, Secret& key);

// Whole texts under a password. cipherType: 1 DES-56, 2 AES-128.
Rc scPswdCipher(std::uint8_t cipherType, const Secret& password, std::uint8_t serverCharSet, KeyType type,
                ByteView clear, std::vector<std::uint8_t>& enciphered);
Rc scPswdDecipher(std::uint8_t cipherType, const Secret& password, std::uint8_t serverCharSet, KeyType type,
                  ByteView enciphered, Secret& clear);

// A password as it stands in a verb that changes or proves it: in capitals for servers
// without complex passwords, in the server's character set.
Secret passwordForServer(const Secret& password, std::uint8_t serverCharSet, bool complexPasswords);
// The server's way back.
Secret passwordFromClient(ByteView verifier, std::uint8_t serverCharSet);

// Fields enciphered with the key that both ends agreed on when the client signed on.
Rc sessionCipher(CipherMode mode, std::uint8_t cipherType, const Secret& sessionKey, ByteView in,
                 Secret& out);

}  // namespace zar
