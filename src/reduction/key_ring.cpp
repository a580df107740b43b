/*
 * Keeps the encryption keys known to the process in one KeyRing and lets each keyRingObj walk them
 * by id, from the lowest up. A walk that starts on an empty ring first tries to fill it from the
 * EncryptKeyStore. Entered keys go on the ring as unproven; keySetKeyValid marks the one at which
 * the walk stands. Keys for new data are offered to the store as they are entered, those for old
 * data once they have proven themselves. Ring and store are looked up through current() and may be
 * absent.
 */
#include "reduction/key_ring.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "reduction/cipher.h"

namespace zar {

// --- The keys of the process ---

std::uint32_t KeyRing::add(const Secret& text, bool valid, KeyUse use, std::u16string_view server) {
    const pkMutexGuard hold(mutex_);
    // Ids rise in the order of entries_, which next() relies on. purge() keeps the newest entry,
    // so its id is not handed out again while a walk may stand there.
    const std::uint32_t id = entries_.empty() ? 1 : entries_.back().id + 1;
    entries_.push_back({id, text, use, valid, std::u16string(server)});
    ZAR_TRACE(TR_ENCRYPT, "PutKeyOnRing(): placed key(%d) on encrypt key ring.", id);
    return id;
}

std::uint32_t KeyRing::next(std::uint32_t id, KeyUse use, std::u16string_view server, Secret& text) const {
    const pkMutexGuard hold(mutex_);
    // A walk for old data tries each key. One for new data takes the keys entered for new data,
    // proven or not, and of the others those that are proven and belong to its own server.
    const auto found = std::find_if(entries_.begin(), entries_.end(), [=](const Entry& e) {
        return e.id > id && (use == KeyUse::oldData || e.use == use || (e.valid && e.server == server));
    });
    if (found == entries_.end()) {
        text.clear();
        return 0;
    }
    text = found->text;
    return found->id;
}

bool KeyRing::empty() const {
    const pkMutexGuard hold(mutex_);
    return entries_.empty();
}

bool KeyRing::setValid(const Secret& text) {
    const pkMutexGuard hold(mutex_);
    const auto found =
        std::find_if(entries_.begin(), entries_.end(), [&](const Entry& e) { return e.text == text; });
    if (found == entries_.end()) {
        ZAR_TRACE(TR_ENCRYPT, "keySetKeyValid(): can't find input key.");
        return false;
    }
    ZAR_TRACE(TR_ENCRYPT, "keySetKeyValid(): mark key(%d) valid.", found->id);
    return !std::exchange(found->valid, true);
}

void KeyRing::purge() {
    const pkMutexGuard hold(mutex_);
    if (entries_.empty()) return;
    const std::uint32_t newest = entries_.back().id;
    // With ids 1 to 3 and only 1 proven, 2 goes; a walk that stood at 2 goes on to 3, since next()
    // compares ids and not places.
    std::erase_if(entries_, [=](const Entry& e) { return !e.valid && e.id != newest; });
}

bool KeyRing::isUnknown(std::uint32_t check) const {
    const pkMutexGuard hold(mutex_);
    return unknown_.contains(check);
}

void KeyRing::noteUnknown(std::uint32_t check) {
    const pkMutexGuard hold(mutex_);
    unknown_.insert(check);
}

bool KeyRing::beginMigration() {
    const pkMutexGuard hold(mutex_);
    return !std::exchange(migrated_, true);
}

// --- A walk over them ---

keyRingObj::keyRingObj(KeyOwner owner, KeysSaved saved, MayPrompt mayPrompt, KeyUse use)
    : owner_(std::move(owner)), saved_(saved), mayPrompt_(mayPrompt), use_(use) {}

Secret keyRingObj::keyGetKeyFromRing() {
    KeyRing* const ring = current<KeyRing>();
    if (!ring) return {};
    // 0 means the start of a walk: before the first call, or after next() has answered 0 at the
    // end.
    if (at_ == 0) readSavedKeys(*ring, false);
    at_ = ring->next(at_, use_, owner_.server, key_);
    return key_;
}

// Only while the ring is empty. What the store holds has proven itself before.
void keyRingObj::readSavedKeys(KeyRing& ring, bool migrate) {
    EncryptKeyStore* const store = current<EncryptKeyStore>();
    if (saved_ == KeysSaved::no || !store) return;
    // Held from the check to the last add, so that two threads can't both fill the ring; empty()
    // and add() lock it again inside.
    const pkMutexGuard hold(ring.mutex());
    if (!ring.empty()) return;
    std::vector<Secret> keys;
    const Rc rc = store->readEncryptKeys(owner_, migrate, keys);
    ZAR_TRACE(TR_ENCRYPT, "ReadLocalEncryptKey(): got %d keys from getPassword(), rc = %d.", keys.size(), rc);
    for (const Secret& key : keys) {
        if (!key.empty()) ring.add(key, true);
    }
    // Added with its server's name and for old data, so that walks for new data find it at this
    // server alone.
    if (Secret key; store->readServersKey(owner_, key).ok())
        ring.add(key, true, KeyUse::oldData, owner_.server);
}

Rc keyRingObj::keyAddKeyToRing(const Secret& key) {
    KeyRing* const ring = current<KeyRing>();
    if (!ring || key.empty()) return rc::encryptionKeyMissing;
    if (key.size() > longestKeyText) return rc::invalidParameter;
    // The walk now stands at the new key, so a keySetKeyValid that follows means this one.
    at_ = ring->add(key, false, use_, use_ == KeyUse::oldData ? std::u16string_view(owner_.server) : u"");
    key_ = key;
    if (use_ == KeyUse::newData) save(key);
    return {};
}

// One that is entered because no saved key fitted belongs to old data: new data keeps its key.
void keyRingObj::save(const Secret& key) const {
    EncryptKeyStore* const store = current<EncryptKeyStore>();
    if (saved_ != KeysSaved::yes || !store) return;
    std::vector<Secret> saved;
    const bool isChosen = use_ == KeyUse::newData;
    Rc rc = store->readEncryptKeys(owner_, false, saved);
    // Only a store without keys is written to: with A saved, entering B changes nothing there and
    // gives no warning.
    if (rc == rc::noPassword) {
        // A key already kept for this server stays; a later one does not replace it.
        if (Secret first; !isChosen && store->readServersKey(owner_, first).ok()) return;
        rc = isChosen ? store->writeEncryptKey(owner_, key) : store->writeServersKey(owner_, key);
        ZAR_TRACE(TR_ENCRYPT, "WriteLocalEncryptKey(): wrote encrypt key to local storage; rc=%d", rc);
    }
    // Who entered it relies on the store, and may forget it.
    if (isChosen && saved.empty() && rc.failed())
        tellWarning(
            u"The encryption key could not be saved. Write it down: without it these files can't be "
            u"restored.");
}

Rc keyRingObj::keyAskForKey(const KeyPrompt& prompt, Secret& key) {
    key.clear();
    if (!mayPrompt() || !prompt) return rc::encryptionKeyMissing;
    // A text of its own, so that key stays empty on each failure.
    Secret answer;
    if (const Rc rc = prompt(answer); rc.failed()) return rc;
    if (const Rc rc = keyAddKeyToRing(answer); rc.failed()) return rc;
    key = std::move(answer);
    return {};
}

void keyRingObj::keySetKeyValid() {
    KeyRing* const ring = current<KeyRing>();
    // A key for new data is marked too, but not saved here: keyAddKeyToRing has already offered it
    // to the store.
    if (ring && at_ != 0 && ring->setValid(key_) && use_ == KeyUse::oldData) save(key_);
}

void keyRingObj::keyPurgeKeyRing() {
    at_ = 0;
    key_.clear();
    if (KeyRing* const ring = current<KeyRing>()) ring->purge();
}

keyRingObj keyRingObj::keyDupKeyRing(KeyOwner owner) const {
    return {std::move(owner), saved_, mayPrompt_, use_};
}

Rc sealingKeyOf(const Secret& text, const SealSalt& salt, SealingKey& key) {
    KeyRing* const ring = current<KeyRing>();
    return ring ? ring->sealing().find(text, salt, key) : SealingKey::of(text, salt, key);
}

SealSalt saltForNewData() {
    SealSalt salt;
    EncryptKeyStore* const store = current<EncryptKeyStore>();
    // The lasting salt of the store comes first, then the one of the process; with neither store
    // salt nor ring, one is filled in for this call alone.
    if (store && store->readSalt(salt).ok()) return salt;
    if (KeyRing* const ring = current<KeyRing>()) return ring->sealing().saltOfProcess();
    static_cast<void>(utRand(salt.salt));
    return salt;
}

void migrateEncryptKey(const KeyOwner& owner, KeysSaved saved) {
    KeyRing* const ring = current<KeyRing>();
    if (ring && ring->beginMigration()) keyRingObj(owner, saved, MayPrompt::no).readSavedKeys(*ring, true);
}

}  // namespace zar
