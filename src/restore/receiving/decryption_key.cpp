/*
 * Tries candidate keys in a fixed order until one fits: the object's own key, the one that fitted
 * last, those of the ring, then what the user enters. Both public searches wrap their test in a
 * callable and pass it to the same private search, so they differ only in how a key is tested. A
 * test answers twice: a failed Rc ends the search, while Fit tells whether the key suits.
 * Fit::unknown is accepted, but leaves `proven` false.
 */
#include "restore/receiving/decryption_key.h"

#include <algorithm>
#include <array>

#include "base/trace/trace.h"
#include "reduction/codes.h"
#include "reduction/key_text.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "verbs/codes.h"

namespace zar {

std::shared_ptr<keyRingObj> newKeyRing(const SessionObject& session, MayPrompt mayPrompt) {
    const Options options = session.options();
    // Who has the server keep the keys of new files still has older ones, and theirs.
    const KeysSaved saved = options->passwordAccess != PasswordAccess::generate ? KeysSaved::no
                            : options->encryptKey == EncryptKey::save           ? KeysSaved::yes
                            : options->encryptKey == EncryptKey::generate       ? KeysSaved::before
                                                                                : KeysSaved::no;
    return std::make_shared<keyRingObj>(
        KeyOwner{session.attr.names.authorizingNode(), session.attr.serverName}, saved, mayPrompt,
        KeyUse::oldData);
}

DecryptionKeys::DecryptionKeys(restoreObj& restObj) : restObj_(restObj) {
    if (restObj.shared.keyRing) ring_ = *restObj.shared.keyRing;
}

Rc DecryptionKeys::find(Crypto& cipher, const KeyCheck& check, ByteView data, const Secret& ownKey,
                        bool& proven) {
    return find([&](const Secret& key, Fit& fit) { return CheckKeyValidity(cipher, check, data, key, fit); },
                ownKey, proven);
}

Rc DecryptionKeys::find(const SealHeader& header, const Secret& ownKey, SealingKey& key) {
    if (!strange_.isWorthATry(header.salt)) return rc::encryptionKeyWrong;
    bool proven = false;
    KeyRing* const ring = current<KeyRing>();
    // When the current ring has this check value noted as unknown, kept keys are still tried but
    // nobody is asked. The flag is set back below, since the search for unsealed data reads it
    // too.
    mayAsk_ = !ring || !ring->isUnknown(header.keyCheck);
    const Rc rc = find(
        [&](const Secret& text, Fit& fit) {
            const Rc rc = sealingKeyOf(text, header.salt, key);
            fit = rc.ok() && key.check() == header.keyCheck ? Fit::yes : Fit::no;
            return rc;
        },
        ownKey, proven);
    // Only a wrong key marks the salt. After encryptionKeyMissing it stays unmarked, so a later
    // object with the same salt is searched for anew.
    if (rc == rc::encryptionKeyWrong) strange_.add(header.salt);
    // Who can't ask anybody, as when only rights are read, leaves it to others.
    if (rc == rc::encryptionKeyWrong && ring && restObj_.listens()) ring->noteUnknown(header.keyCheck);
    mayAsk_ = true;
    return rc;
}

Rc DecryptionKeys::find(const Try& test, const Secret& ownKey, bool& proven) {
    constexpr int mostAnswers = 5;
    Fit fit = Fit::no;
    const auto fits = [&](const Secret& key, Rc& rc) {
        rc = test(key, fit);
        proven = fit == Fit::yes;
        return rc.ok() && fit != Fit::no;
    };
    Rc rc;
    // An own key stands alone: when it doesn't fit, neither the ring nor the user is turned to.
    if (!ownKey.empty()) return fits(ownKey, rc) || rc.failed() ? rc : rc::encryptionKeyWrong;
    // A failure left in rc is not lost: last_ is only set where there is a ring, so the first pass
    // of the walk returns it, or the last line if the ring is empty.
    if (!last_.empty() && fits(last_, rc)) return {};
    if (!ring_) return rc::encryptionKeyMissing;

    bool tried = false;
    ring_->keyPurgeKeyRing();  // from its beginning
    for (Secret key = ring_->keyGetKeyFromRing(); !key.empty(); key = ring_->keyGetKeyFromRing()) {
        if (rc.failed()) return rc;
        tried = true;
        if (!fits(key, rc)) continue;
        if (proven) ring_->keySetKeyValid();
        last_ = std::move(key);
        return {};
    }
    // Five entries that don't fit end in encryptionKeyWrong. A failed test ends the questions as
    // well, through rc.ok().
    for (int answers = 0; rc.ok() && mayAsk_ && answers < mostAnswers; ++answers) {
        if (tried && restObj_.listens() && ring_->mayPrompt())
            if (const Rc told = restObj_.report(RestoreNews::wrongKey, rc::encryptionKeyWrong); told.failed())
                return told;
        Secret key;
        if (const Rc asked = ask(key); asked.failed())
            return asked == rc::encryptionKeyMissing && tried ? rc::encryptionKeyWrong : asked;
        tried = true;
        if (!fits(key, rc)) {  // as it is kept since all ways to type a letter count as one?
            const Secret composed = composedKey(key);
            // The text is tested as typed first. Its composed form goes into the ring here only if
            // it differs and fits, otherwise the next question follows.
            if (composed == key || rc.failed() || !fits(composed, rc)) continue;
            key = composed;
            if (const Rc added = ring_->keyAddKeyToRing(key); added.failed()) return added;
        }
        if (proven) ring_->keySetKeyValid();
        last_ = std::move(key);
        return {};
    }
    return rc.failed() ? rc : rc::encryptionKeyWrong;
}

Rc DecryptionKeys::ask(Secret& key) {
    if (!restObj_.listens()) return rc::encryptionKeyMissing;
    const KeyPrompt prompt = [this](Secret& entered) {
        // Points to the caller's Secret, so it is taken back as soon as the question is answered.
        restObj_.notifyInfo.enteredKey = &entered;
        const Rc answer = restObj_.notify(RestoreNews::keyWanted);
        restObj_.notifyInfo.enteredKey = nullptr;
        return answer;
    };
    return ring_->keyAskForKey(prompt, key);
}

// A failure is one of the cipher itself, not of the key.
Rc DecryptionKeys::CheckKeyValidity(Crypto& cipher, const KeyCheck& check, ByteView data, const Secret& key,
                                    Fit& fit) {
    constexpr std::uint8_t hasKeysOwnValue = 5;
    fit = Fit::unknown;
    if (check.encryption & KeyCheck::canBeTested && check.version < hasKeysOwnValue) {
        std::uint32_t hash = 0;
        bool enough = false;
        Rc rc = firstBytes(cipher, Piece::more, data, key, hash, enough);
        // With Piece::more a cipher may hold bytes back, so short data is tried again as the last
        // piece. If even that yields only 6 of the 10 bytes, fit stays unknown and the key is
        // taken unproven.
        if (rc.ok() && !enough) rc = firstBytes(cipher, Piece::last, data, key, hash, enough);
        // A wrong key can make deciphering itself fail, so decryptFailed counts as a key that
        // doesn't fit.
        if (rc.failed() && rc != rc::decryptFailed) return rc;
        if (rc.failed() || enough) fit = rc.ok() && hash == check.checksum ? Fit::yes : Fit::no;
    }
    if (fit == Fit::no) return {};
    // The hash test has moved the cipher on. It starts over here, so that the caller can decipher
    // from the first byte.
    if (const Rc rc = cipher.encDataInit(CipherMode::decrypt, key); rc.failed()) return rc;
    if (check.encryption & KeyCheck::canBeTested && check.version >= hasKeysOwnValue)
        fit = cipher.getVerifyLen() == check.checksum ? Fit::yes : Fit::no;
    if (fit == Fit::no) ZAR_TRACE(TR_ENCRYPT, "%s: checksum didn't match\n", "CheckKeyValidity");
    return {};
}

// The hash of the first ten bytes under this key.
Rc DecryptionKeys::firstBytes(Crypto& cipher, Piece piece, ByteView data, const Secret& key,
                              std::uint32_t& hash, bool& enough) {
    constexpr std::size_t hashed = 10;
    constexpr std::size_t blocks = 3 * largestCipherBlock;  // a cipher may keep the last one back
    std::array<std::uint8_t, blocks + 2 * largestCipherBlock> clear;
    std::size_t written = 0;
    if (const Rc rc = cipher.encDataInit(CipherMode::decrypt, key); rc.failed()) return rc;
    const Rc rc = cipher.encData(piece, data.first(std::min(data.size(), blocks)), clear, written);
    enough = rc.ok() && written >= hashed;
    if (enough) hash = Crypto::keyHash(ByteView(clear).first(hashed));
    // These are deciphered bytes of the object, wiped even when the cipher failed halfway.
    wipe(clear.data(), clear.size());
    return rc;
}

}  // namespace zar
