// Secrets that the catalogue keeps: enciphered under a random key that only the
// owner of the directory can read.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"

namespace zar {

class KeyVault {
public:
    // Makes the key when there is none yet.
    Rc open(std::u16string_view path);

    Rc seal(const Secret& clear, std::vector<std::uint8_t>& sealed) const;
    // rc::decryptFailed for what this vault did not seal.
    Rc unseal(ByteView sealed, Secret& clear) const;
    // Always the same for this vault and number, and nobody else can tell it.
    Rc mark(std::uint32_t number, std::span<std::uint8_t, 16> mark) const;

private:
    Secret key_;
};

// What a node's password is kept as: its key for each cipher that sessions use.
// The password itself can't be had from them.
Rc makeNodeKeys(const Secret& password, Secret& keys);
Secret nodeKey(const Secret& keys, std::uint8_t cipherType);  // empty for another cipher

}  // namespace zar
