// Finds the key that the data of an object was enciphered with: the one that came with the
// object, one of the key ring, or what the user enters.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "base/secret.h"
#include "base/text/bytes.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "reduction/key_ring.h"
#include "reduction/sealing/sealing_key.h"
#include "reduction/sealing/strange_salts.h"
#include "restore/restore_object.h"
#include "verbs/codes.h"

namespace zar {

// The keys that are kept for a session's node, and who is asked for others.
std::shared_ptr<keyRingObj> newKeyRing(const SessionObject& session, MayPrompt mayPrompt);

// What the header of the data says about its key, see data_transformer.h.
struct KeyCheck {
    static constexpr std::uint8_t canBeTested = 0x80;

    std::uint8_t version = 0;
    std::uint8_t encryption = 0;
    std::uint32_t checksum = 0;
};

class DecryptionKeys {
public:
    explicit DecryptionKeys(restoreObj& restObj);

    // Leaves the cipher ready to decipher. `data` is the first that there is of it; `proven`
    // stays false when it was too little to test the key with.
    //
    // rc::encryptionKeyMissing without a key and without anybody who enters one,
    // rc::encryptionKeyWrong when none fits, or the answer that the user gave instead.
    Rc find(Crypto& cipher, const KeyCheck& check, ByteView data, const Secret& ownKey, bool& proven);
    // The same for what is sealed, which always proves its key.
    Rc find(const SealHeader& header, const Secret& ownKey, SealingKey& key);

private:
    enum class Fit : std::uint8_t { no, yes, unknown };
    using Try = std::function<Rc(const Secret& key, Fit& fit)>;

    Rc find(const Try& test, const Secret& ownKey, bool& proven);
    Rc CheckKeyValidity(Crypto& cipher, const KeyCheck& check, ByteView data, const Secret& key, Fit& fit);
    static Rc firstBytes(Crypto& cipher, Piece piece, ByteView data, const Secret& key, std::uint32_t& hash,
                         bool& enough);
    Rc ask(Secret& key);

    restoreObj& restObj_;
    std::optional<keyRingObj> ring_;  // a walk of its own
    Secret last_;                     // most objects have the key of the one before
    bool mayAsk_ = true;
    StrangeSalts strange_;
};

}  // namespace zar
