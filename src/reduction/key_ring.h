// The encryption keys that this process knows: entered by users or read from the
// password store. The ring is one for the process; each session, transaction list or
// restore run walks it with a keyRingObj of its own, from the oldest key to the newest,
// until a key fits the data.
//
//     keyRingObj ring({node, server}, KeysSaved::yes, MayPrompt::yes);
//     for (Secret key = ring.keyGetKeyFromRing(); !key.empty(); key = ring.keyGetKeyFromRing())
//         if (fits(key)) return ring.keySetKeyValid();
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/current.h"
#include "base/secret.h"
#include "base/threads/mutex.h"
#include "reduction/codes.h"
#include "reduction/sealing/sealing_key.h"

namespace zar {

// A key text is UTF-8 of at most so many bytes: the store and the key derivation take no more.
inline constexpr std::size_t longestKeyText = 64;

// Under these names the password store keeps keys.
struct KeyOwner {
    std::u16string node;    // the local node name
    std::u16string server;  // the primary server's name
};

// What the ring needs of the password store, which installs itself (Present). Without one
// nothing is saved.
class EncryptKeyStore {
public:
    virtual ~EncryptKeyStore() = default;
    // Every key of the node, those for the named server first; rc::noPassword when there is
    // none. "migrate" moves them to the store's current layout.
    virtual Rc readEncryptKeys(const KeyOwner& owner, bool migrate, std::vector<Secret>& keys) = 0;
    virtual Rc writeEncryptKey(const KeyOwner& owner, const Secret& key) = 0;
    // The one that opened what this server has, where nobody has chosen one: it may be a stranger's, and is
    // good for no other server.
    virtual Rc readServersKey(const KeyOwner&, Secret&) { return rc::noPassword; }
    virtual Rc writeServersKey(const KeyOwner&, const Secret&) { return rc::noPassword; }
    // A lasting one of this installation, so that whoever restores makes each key once.
    virtual Rc readSalt(SealSalt&) { return rc::noPassword; }
};

// Asks the user for a key text and answers 0 when he gave one.
using KeyPrompt = std::function<Rc(Secret& key)>;

// What somebody enters for old data may be mistyped: until it has deciphered something it is
// neither saved nor given to new data.
enum class KeyUse : bool { newData, oldData };

// The keys of the process; the engine holds it from start to end (Present). While none is
// in place, no key is known.
class KeyRing {
public:
    // Any thread may call.
    std::uint32_t add(const Secret& text, bool valid, KeyUse use = KeyUse::newData,
                      std::u16string_view server = {});
    // The first entry for this use at this server behind the one with this id, which need not exist any
    // more: its id and text, or 0 and an empty text at the end.
    std::uint32_t next(std::uint32_t id, KeyUse use, std::u16string_view server, Secret& text) const;
    bool empty() const;
    // True when nobody knew it before.
    bool setValid(const Secret& text);
    // Drops what was never proven, but for the newest key.
    void purge();

    // Somebody was asked for the key that has this check, and does not know it: nobody asks again.
    bool isUnknown(std::uint32_t check) const;
    void noteUnknown(std::uint32_t check);

    // For several steps that belong together; it nests.
    pkMutex& mutex() const { return mutex_; }

    // True for the first caller.
    bool beginMigration();

    SealingKeys& sealing() { return sealing_; }

private:
    struct Entry {
        std::uint32_t id;
        Secret text;
        KeyUse use;             // that it was entered for
        bool valid;             // it fitted data, or came from the store
        std::u16string server;  // that had the old data
    };
    mutable pkMutex mutex_;
    std::vector<Entry> entries_;
    std::set<std::uint32_t> unknown_;
    bool migrated_ = false;
    SealingKeys sealing_;
};

// ENCRYPTKEY SAVE with PASSWORDACCESS GENERATE. `before`: those that were saved until then are still read.
enum class KeysSaved : std::uint8_t { no, yes, before };
enum class MayPrompt : bool { no, yes };  // no for a service

class keyRingObj {
public:
    keyRingObj(KeyOwner owner, KeysSaved saved, MayPrompt mayPrompt, KeyUse use = KeyUse::newData);

    // The next key, or an empty one at the end; the call after that begins anew. On an empty
    // ring the saved keys are read first.
    Secret keyGetKeyFromRing();

    // Puts a key that was entered on the ring, where the walk then stands, and saves one for new
    // data when keys are saved. rc::encryptionKeyMissing for an empty one, rc::invalidParameter if too long.
    Rc keyAddKeyToRing(const Secret& key);

    // Asks for a key and adds it. Without a prompt, without leave to use it, and for an empty
    // answer: rc::encryptionKeyMissing. Any other answer is handed back.
    Rc keyAskForKey(const KeyPrompt& prompt, Secret& key);

    // The key at which the walk stands has deciphered data; one that was entered is saved now.
    void keySetKeyValid();

    // Begins the walk anew and drops keys that were never proven, but for the newest.
    void keyPurgeKeyRing();

    // A walk of its own over the same keys, for another session.
    keyRingObj keyDupKeyRing(KeyOwner owner) const;

    bool mayPrompt() const { return mayPrompt_ == MayPrompt::yes; }

private:
    friend void migrateEncryptKey(const KeyOwner& owner, KeysSaved saved);
    void readSavedKeys(KeyRing& ring, bool migrate);
    void save(const Secret& key) const;

    KeyOwner owner_;
    KeysSaved saved_;
    MayPrompt mayPrompt_;
    KeyUse use_;
    std::uint32_t at_ = 0;
    Secret key_;  // at which the walk stands
};

// The key of a text under which objects are sealed, made once in this process.
Rc sealingKeyOf(const Secret& text, const SealSalt& salt, SealingKey& key);
// For what is sealed from now on.
SealSalt saltForNewData();

// For a session that opens with the option MIGRATEENCRYPTKEY: once in a process, moves the
// saved keys to the store's current layout and puts them on the ring.
void migrateEncryptKey(const KeyOwner& owner, KeysSaved saved);

}  // namespace zar
