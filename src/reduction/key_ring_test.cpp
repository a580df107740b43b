/*
 * Tests the key ring against a store in memory. The fixture installs a ring and a store as the
 * current ones; walk() makes a keyRingObj, add() enters a key and next() gives the next key's
 * text, empty at the end. Where a test needs the next process, it installs a fresh KeyRing over
 * the same store, so that only saved keys come back.
 */
#include "reduction/key_ring.h"

#include <gtest/gtest.h>

#include <map>
#include <utility>

#include "base/codes.h"
#include "reduction/codes.h"

namespace zar {
namespace {

// Keeps the node's keys in saved and one key for each server in ofServers, and counts reads and
// migrations. Without saved keys it answers rc::noPassword, the one answer on which keyRingObj
// writes a key.
class Store : public EncryptKeyStore {
public:
    Rc readEncryptKeys(const KeyOwner& owner, bool migrate, std::vector<Secret>& keys) override {
        EXPECT_EQ(owner.node, u"node");
        ++reads;
        migrated += migrate;
        keys = saved;
        return saved.empty() ? rc::noPassword : Rc{};
    }
    Rc writeEncryptKey(const KeyOwner&, const Secret& key) override {
        saved.push_back(key);
        return {};
    }
    Rc readServersKey(const KeyOwner& owner, Secret& key) override {
        if (!ofServers.contains(owner.server)) return rc::noPassword;
        key = ofServers[owner.server];
        return {};
    }
    Rc writeServersKey(const KeyOwner& owner, const Secret& key) override {
        ofServers[owner.server] = key;
        return {};
    }
    std::vector<Secret> saved;
    std::map<std::u16string, Secret> ofServers;
    int reads = 0, migrated = 0;
};

class KeyRingTest : public testing::Test {
protected:
    static keyRingObj walk(KeysSaved saved = KeysSaved::no, MayPrompt prompt = MayPrompt::yes,
                           KeyUse use = KeyUse::newData, std::u16string server = u"server") {
        return {{u"node", std::move(server)}, saved, prompt, use};
    }
    static std::string next(keyRingObj& ring) { return std::string(ring.keyGetKeyFromRing().reveal()); }
    static void add(keyRingObj& ring, std::string_view key) {
        ASSERT_EQ(ring.keyAddKeyToRing(Secret(key)), Rc{});
    }

    // Each Present stands behind the object it installs and is therefore destroyed before it.
    KeyRing keys_;
    Present<KeyRing> present_{keys_};
    Store store_;
    Present<EncryptKeyStore> storePresent_{store_};
};

TEST_F(KeyRingTest, walksFromTheOldestKeyToTheNewestAndAgain) {
    keyRingObj ring = walk();
    EXPECT_EQ(next(ring), "");
    add(ring, "A");
    add(ring, "B");
    EXPECT_EQ(next(ring), "");  // it stood at B
    keyRingObj other = ring.keyDupKeyRing({u"node", u"other"});
    // Each walk has its own place: ring begins anew after the end it just met, and other begins at
    // the oldest key, because keyDupKeyRing does not hand on the place.
    for (const char* key : {"A", "B", "", "A"}) {
        EXPECT_EQ(next(ring), key);
        EXPECT_EQ(next(other), key);
    }
    EXPECT_TRUE(store_.saved.empty());
}

TEST_F(KeyRingTest, purgeKeepsProvenKeysAndTheNewest) {
    keyRingObj ring = walk(), other = walk();
    add(ring, "A");
    // A is proven here; B and C stay unproven, and C survives the purge only as the newest.
    ring.keySetKeyValid();
    add(ring, "B");
    add(ring, "C");
    EXPECT_EQ(next(other), "A");
    // This leaves the second walk at B, the key that the purge removes.
    EXPECT_EQ(next(other), "B");
    ring.keyPurgeKeyRing();
    EXPECT_EQ(next(other), "C");  // B is gone, the walk goes on
    EXPECT_EQ(next(ring), "A");
    EXPECT_EQ(next(ring), "C");
    EXPECT_EQ(next(ring), "");
}

TEST_F(KeyRingTest, savesAndFindsKeysInTheStore) {
    keyRingObj ring = walk(KeysSaved::yes);
    EXPECT_EQ(next(ring), "");
    add(ring, "A");
    ASSERT_EQ(store_.saved.size(), 1u);
    {
        KeyRing later;  // of the next process
        const Present<KeyRing> present(later);
        // Put straight into the store, since a key entered through a walk is not written once A is
        // there.
        store_.saved.push_back(Secret("older"));
        keyRingObj restore = walk(KeysSaved::yes);
        EXPECT_EQ(next(restore), "A");
        EXPECT_EQ(next(restore), "older");
        add(restore, "entered for old data");
        EXPECT_EQ(store_.saved.size(), 2u);
        restore.keyPurgeKeyRing();
        EXPECT_EQ(next(restore), "A");  // it counts as proven
    }
    keyRingObj unsaved = walk(KeysSaved::no);
    add(unsaved, "B");
    EXPECT_EQ(store_.saved.size(), 2u);
}

TEST_F(KeyRingTest, aKeyMistypedForOldDataIsNeitherSavedNorUsedForNew) {
    // Both walks are for the same server; otherwise the proven key would not reach the backup.
    keyRingObj restore = walk(KeysSaved::yes, MayPrompt::yes, KeyUse::oldData), backup = walk(KeysSaved::yes);
    add(restore, "mistyped");
    EXPECT_TRUE(store_.saved.empty());
    // The unproven key is on the ring but hidden from a walk for new data.
    EXPECT_EQ(next(backup), "");
    add(restore, "right");
    restore.keySetKeyValid();
    EXPECT_EQ(next(backup), "right");
}

// Whoever gave it may read what is enciphered with it.
TEST_F(KeyRingTest, aKeyThatOpensOldDataIsGoodForItsServerAlone) {
    const auto backup = [](const char16_t* server) {
        return walk(KeysSaved::yes, MayPrompt::yes, KeyUse::newData, server);
    };
    keyRingObj restore = walk(KeysSaved::yes, MayPrompt::yes, KeyUse::oldData, u"strange");
    add(restore, "a stranger's");
    // No key of the node is saved, so this one is written as the key of the server strange.
    restore.keySetKeyValid();
    keyRingObj own = backup(u"own"), strange = backup(u"strange");
    EXPECT_EQ(next(own), "");
    EXPECT_EQ(next(strange), "a stranger's");

    KeyRing later;  // of the next process
    const Present<KeyRing> present(later);
    own = backup(u"own");
    // The new ring is empty and is filled from the store, which has no key of the node and none
    // for the server own.
    EXPECT_EQ(next(own), "");
    add(own, "chosen");
    EXPECT_EQ(store_.saved, std::vector<Secret>{Secret("chosen")});
    KeyRing last;
    const Present<KeyRing> presentToo(last);
    strange = backup(u"strange");
    // The keys of the node are put on the ring before the server's, hence this order.
    EXPECT_EQ(next(strange), "chosen");
    EXPECT_EQ(next(strange), "a stranger's");
}

TEST_F(KeyRingTest, whatWasSavedBeforeIsReadAndNothingIsAdded) {
    store_.saved = {Secret("kept")};
    keyRingObj restore = walk(KeysSaved::before, MayPrompt::no, KeyUse::oldData);
    EXPECT_EQ(next(restore), "kept");
    // With a key still in the store nothing would be written anyway; emptied, it shows that
    // KeysSaved::before is what prevents the saving.
    store_.saved.clear();
    add(restore, "typed");
    restore.keySetKeyValid();
    EXPECT_TRUE(store_.saved.empty() && store_.ofServers.empty());
}

TEST_F(KeyRingTest, onlyRealAnswersBecomeKeys) {
    const auto answers = [](std::string text, Rc rc = {}) {
        return [=](Secret& key) {
            key = Secret(text);
            return rc;
        };
    };
    // The cancelled prompt fills in a key and still fails: its return code counts, not the text.
    // The 65 letters are one more than longestKeyText.
    const struct {
        const char* name;
        MayPrompt mayPrompt;
        KeyPrompt prompt;
        Rc rc;
    } cases[] = {
        {"a service", MayPrompt::no, answers("key"), rc::encryptionKeyMissing},
        {"no display", MayPrompt::yes, {}, rc::encryptionKeyMissing},
        {"an empty answer", MayPrompt::yes, answers("", rc::success), rc::encryptionKeyMissing},
        {"too long for the store", MayPrompt::yes, answers(std::string(65, 'k')), rc::invalidParameter},
        {"cancelled", MayPrompt::yes, answers("key", rc::abortedByUser), rc::abortedByUser},
    };
    Secret key;
    for (const auto& c : cases) {
        keyRingObj ring = walk(KeysSaved::yes, c.mayPrompt);
        EXPECT_EQ(ring.keyAskForKey(c.prompt, key), c.rc) << c.name;
        EXPECT_TRUE(key.empty()) << c.name;
    }
    EXPECT_TRUE(keys_.empty());
    EXPECT_TRUE(store_.saved.empty());

    keyRingObj ring = walk(KeysSaved::yes);
    EXPECT_EQ(ring.keyAskForKey(answers("key", rc::success), key), Rc{});
    EXPECT_EQ(key, Secret("key"));
    EXPECT_EQ(store_.saved.size(), 1u);
}

TEST_F(KeyRingTest, savedKeysMigrateOnceInAProcess) {
    store_.saved = {Secret("A")};
    const KeyOwner owner{u"node", u"server"};
    migrateEncryptKey(owner, KeysSaved::yes);
    // beginMigration() lets just the first call through.
    migrateEncryptKey(owner, KeysSaved::yes);
    EXPECT_EQ(store_.migrated, 1);
    EXPECT_EQ(store_.reads, 1);
    // This walk may not read the store, so A can only come from the ring that the migration
    // filled.
    keyRingObj ring = walk();
    EXPECT_EQ(next(ring), "A");
}

}  // namespace
}  // namespace zar
