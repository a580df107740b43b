/*
 * Tests the password store, the generated passwords, the proof that client and server exchange,
 * and sign-on as a whole. The store's tests work on a simulated machine, where they plant, damage
 * or move raw records and key files and then read through the public calls. The sign-on tests run
 * a client against a TestPeer whose handlers play the server: they change its password, verdict or
 * sign-on result while the client waits. Unattended nodes use the store and compare it with what
 * the server holds; attended ones have people who answer prompts and no store.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <latch>
#include <mutex>
#include <thread>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/strings.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace_flags.h"
#include "options/node_name.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"
#include "reduction/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/sign_on/authentication.h"
#include "session/sign_on/authentication_exchange.h"
#include "session/sign_on/password_change.h"
#include "session/sign_on/password_records.h"
#include "session/sign_on/password_utilities.h"
#include "session/sign_on/salted_key.h"
#include "session/sign_on/sign_on.h"
#include "session/test_peer.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// The store is made present, so that functions which take no store as an argument, such as
// pswdFGetOtherPswd, work on store_ too.
class Passwords : public testing::Test {
protected:
    // Test flags are set outside the fixture and would otherwise still hold in the next test.
    ~Passwords() override { clearTestFlags(); }

    // The last part of the path is the value's name. A missing value gives an empty vector, so a
    // test that looks at byte 0 needs a record to be there.
    static std::vector<BYTE> record(std::u16string_view path) {
        RegValueNode value;
        return RegGetSingleValue(HKEY_LOCAL_MACHINE, path, value) ? value.data : std::vector<BYTE>();
    }
    // Writes the bytes past the store, just as they are. An ASSERT in here ends only this helper,
    // not the test that called it.
    static void putRecord(std::u16string_view place, std::u16string_view name, ByteView data) {
        HKEY key = nullptr;
        DWORD error = 0;
        ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, place, key, error));
        ASSERT_TRUE(setRegValue(key, name, data.data(), REG_BINARY, static_cast<DWORD>(data.size()), error));
        RegCloseKey(key);
    }
    // As former versions enciphered for a name.
    static std::vector<BYTE> oldCipher(std::u16string_view name, std::string_view text) {
        Rc rc;
        const std::unique_ptr<Crypto> crypto = new_Crypto(cipher::des56, rc);
        Secret out;
        EXPECT_EQ(crypto->cipherData(CipherMode::encrypt, dsStrHashDigits(toUtf8(name)).revealBytes(),
                                     Secret(text).revealBytes(), out),
                  Rc());
        // The result has no format byte, which is how the oldest records look. A test that wants
        // format 3 puts the 3 in front itself.
        return {out.revealBytes().begin(), out.revealBytes().end()};
    }

    TestProcess process_;
    PasswordFile store_{u"C:\\"};
    Present<PasswordFile> present_{store_};
};

// Covers the plain life of a password: missing, stored, replaced, read under names in other letter
// case, read by a second store object, deleted.
TEST_F(Passwords, areKeptByNodeAndServer) {
    Secret found;
    EXPECT_EQ(store_.getPassword(u"FRIDA", u"S1", found), rc::noPassword);
    ASSERT_EQ(store_.setPassword(u"FRIDA", u"S1", Secret("one")), Rc());
    ASSERT_EQ(store_.setPassword(u"FRIDA", u"S2", Secret("two")), Rc());
    ASSERT_EQ(store_.setPassword(u"FRIDA", u"S1", Secret("three")), Rc());
    ASSERT_EQ(store_.getPassword(u"frida", u"s1", found), Rc());
    EXPECT_EQ(found, Secret("three"));
    PasswordFile another(u"C:\\");  // the next process
    ASSERT_EQ(another.getPassword(u"FRIDA", u"S2", found), Rc());
    EXPECT_EQ(found, Secret("two"));
    EXPECT_EQ(store_.deletePassword(u"FRIDA", u"S1"), Rc());
    EXPECT_EQ(store_.getPassword(u"FRIDA", u"S1", found), rc::noPassword);

    // 64 bytes are the most that is taken. A backslash in a server's name would add a level to the
    // registry path, and the record would lie below that of another server.
    EXPECT_EQ(store_.setPassword(u"FRIDA", u"S1", Secret(std::string(64, 'x'))), Rc());
    EXPECT_EQ(store_.setPassword(u"FRIDA", u"S1", Secret(std::string(65, 'x'))), rc::refused);
    EXPECT_EQ(store_.setPassword(u"FRIDA", u"S1\\S2", Secret("x")), rc::refused);  // a server's idea
}

// The key record links the names: OLD and the address hold the same one, OTHER holds a different
// one.
TEST_F(Passwords, stayKnownWhenTheServerGetsAnotherName) {
    const std::u16string_view address = u"host:1500";
    for (const std::u16string_view place : {std::u16string_view(u"OLD"), address})
        ASSERT_EQ(store_.setKeyRecord(u"FRIDA", place, Secret("agreed")), Rc());
    ASSERT_EQ(store_.setPassword(u"FRIDA", u"OLD", Secret("one")), Rc());
    ASSERT_EQ(store_.writeEncryptKey({u"FRIDA", u"OLD"}, Secret("key")), Rc());
    ASSERT_EQ(store_.setKeyRecord(u"FRIDA", u"OTHER", Secret("another")), Rc());
    ASSERT_EQ(store_.setPassword(u"FRIDA", u"OTHER", Secret("two")), Rc());
    Secret found;
    // Nothing is kept under this address, so there is no ground for giving NEW what belongs to
    // another server.
    store_.followServer(u"FRIDA", u"NEW", u"elsewhere:1500");
    EXPECT_EQ(store_.getPassword(u"FRIDA", u"NEW", found), rc::noPassword) << "anybody has a name";
    store_.followServer(u"FRIDA", u"NEW", address);
    ASSERT_EQ(store_.getPassword(u"FRIDA", u"NEW", found), Rc());
    EXPECT_EQ(found, Secret("one"));
    std::vector<Secret> keys;
    ASSERT_EQ(store_.readEncryptKeys({u"FRIDA", u"NEW"}, false, keys), Rc());
    EXPECT_EQ(keys.front(), Secret("key"));
    // OTHER already has a password, and the one known for the address must not overwrite it.
    store_.followServer(u"FRIDA", u"OTHER", address);
    ASSERT_EQ(store_.getPassword(u"FRIDA", u"OTHER", found), Rc());
    EXPECT_EQ(found, Secret("two")) << "it has its own";
}

TEST_F(Passwords, areWorthNothingWithoutTheKey) {
    ASSERT_EQ(store_.setPassword(u"FRIDA", u"S1", Secret("one")), Rc());
    const std::vector<BYTE> sealed = record(ZAR_PRODUCT_KEY u"\\Nodes\\FRIDA\\S1\\Password");
    ASSERT_FALSE(sealed.empty());
    EXPECT_EQ(sealed[0], 4);

    Secret found;
    // The bytes are intact and the key is right, but the record was sealed for the place below
    // FRIDA, so the check value doesn't fit.
    putRecord(ZAR_PRODUCT_KEY u"\\Nodes\\DIEGO\\S1", u"Password", sealed);  // moved to another node
    EXPECT_EQ(store_.getPassword(u"DIEGO", u"S1", found), rc::noPassword);
    // "one" makes a record of 32 bytes, and one bit is turned in each of them in turn. Byte 0
    // becomes an unknown format; bytes 1 to 12 are the nonce, 13 to 15 the text and 16 to 31 the
    // check value, and a change in these fails the check.
    for (std::size_t i = 0; i < sealed.size(); ++i) {
        std::vector<BYTE> damaged = sealed;
        damaged[i] ^= 0x40;
        putRecord(ZAR_PRODUCT_KEY u"\\Nodes\\FRIDA\\S1", u"Password", damaged);
        EXPECT_EQ(store_.getPassword(u"FRIDA", u"S1", found), rc::noPassword) << i;
    }
    // The untouched bytes open again, so the failures above came from the damage and not from
    // something the store remembered.
    putRecord(ZAR_PRODUCT_KEY u"\\Nodes\\FRIDA\\S1", u"Password", sealed);
    ASSERT_EQ(store_.getPassword(u"FRIDA", u"S1", found), Rc());

    // The constructor only keeps the directory, so the key file can still be put there afterwards.
    // It has 32 bytes, the size that sealRecord asks for.
    PasswordFile foreign(u"C:\\other\\");
    process_.machine.write("other/krvpswd.key", std::string(32, 'k'));
    EXPECT_EQ(foreign.getPassword(u"FRIDA", u"S1", found), rc::noPassword);
}

// Older backups of this folder may have the key that was there before, readable.
TEST_F(Passwords, getAnotherKeyWhenAPersonChoosesHisOwn) {
    const KeyOwner owner{u"FRIDA", u"S1"};
    ASSERT_EQ(store_.setPassword(u"FRIDA", u"S1", Secret("one")), Rc());
    // The copy has to be taken before writeEncryptKey, which replaces the installation's key and
    // seals the existing records anew.
    const std::string before = process_.machine.read("krvpswd.key");
    ASSERT_EQ(store_.writeEncryptKey(owner, Secret("chosen")), Rc());
    process_.machine.write("thief/krvpswd.key", before);
    PasswordFile thief(u"C:\\thief\\");
    Secret found;
    std::vector<Secret> keys;
    // The password was stored before the key was replaced, and still the former key doesn't open
    // it: old records must be sealed again, not only new ones.
    EXPECT_EQ(thief.getPassword(u"FRIDA", u"S1", found), rc::noPassword);
    EXPECT_EQ(thief.readEncryptKeys(owner, false, keys), rc::noPassword);

    // A kill in the midst of it leaves two, and records by each.
    process_.machine.write("krvpswd.new", std::string(32, 'k'));
    PasswordFile next(u"C:\\");
    // With two key files there, the newer one comes first, so S2 stands under another key than S1.
    ASSERT_EQ(next.setPassword(u"FRIDA", u"S2", Secret("two")), Rc());
    // The first round reads while both keys are there. Then changeEncryptKey runs, and the second
    // round must find the same records again.
    for (const bool isDone : {false, true}) {
        EXPECT_EQ(next.getPassword(u"FRIDA", u"S1", found), Rc());
        EXPECT_EQ(found, Secret("one"));
        EXPECT_EQ(next.getPassword(u"FRIDA", u"S2", found), Rc());
        ASSERT_EQ(next.readEncryptKeys(owner, false, keys), Rc());
        // The newest key is at the front, so "chosen" is last in both rounds: first it is the only
        // one, then it stands behind "another".
        EXPECT_EQ(keys.back(), Secret("chosen"));
        if (!isDone) {
            EXPECT_EQ(next.changeEncryptKey(owner, Secret("another")), Rc());
        }
    }
    // Once the replacement is complete, a single key file remains.
    EXPECT_FALSE(process_.machine.exists("krvpswd.new"));
}

TEST_F(Passwords, oldRecordsAreReadAndWrittenAnew) {
    std::vector<BYTE> former = oldCipher(u"FRIDA", "former");
    former.insert(former.begin(), 3);
    putRecord(ZAR_PRODUCT_KEY u"\\Nodes\\FRIDA\\S1", u"Password", former);
    Secret found;
    ASSERT_EQ(store_.getPassword(u"FRIDA", u"S1", found), Rc());
    EXPECT_EQ(found, Secret("former"));
    // Reading alone has turned the record into format 4; nobody called setPassword.
    EXPECT_EQ(record(ZAR_PRODUCT_KEY u"\\Nodes\\FRIDA\\S1\\Password")[0], 4);

    // The enciphered part is still good. Only the format byte is unknown, and that must be enough
    // to refuse it rather than to try one of the known ciphers.
    former[0] = 5;
    putRecord(ZAR_PRODUCT_KEY u"\\Nodes\\FRIDA\\S1", u"Password", former);
    EXPECT_EQ(store_.getPassword(u"FRIDA", u"S1", found), rc::noPassword);

    // The oldest stand elsewhere, for node and computer.
    const std::u16string owner = u"DIEGO@" + optComputerName();
    putRecord(ZAR_PRODUCT_KEY u"\\BackupClient\\Nodes\\DIEGO", u"Password", oldCipher(owner, "oldest"));
    // No format byte here, another place, and a name that includes the computer. The record moves
    // when it is read: the old value is gone afterwards, and the second call finds the password at
    // its new place.
    ASSERT_EQ(store_.getPassword(u"DIEGO", u"S1", found), Rc());
    EXPECT_EQ(found, Secret("oldest"));
    EXPECT_TRUE(record(ZAR_PRODUCT_KEY u"\\BackupClient\\Nodes\\DIEGO\\Password").empty());
    EXPECT_EQ(store_.getPassword(u"DIEGO", u"S1", found), Rc());
}

TEST_F(Passwords, keysOfEveryServerAreFound) {
    std::vector<Secret> keys;
    EXPECT_EQ(store_.readEncryptKeys({u"FRIDA", u"S1"}, false, keys), rc::noPassword);
    ASSERT_EQ(store_.writeEncryptKey({u"FRIDA", u"A"}, Secret("a")), Rc());
    ASSERT_EQ(store_.writeEncryptKey({u"FRIDA", u"S1"}, Secret("s1")), Rc());
    ASSERT_EQ(store_.readEncryptKeys({u"FRIDA", u"s1"}, false, keys), Rc());
    // The key of the named server comes first, although A was written earlier and also stands
    // first in the alphabet. The lower-case s1 still counts as the named one.
    EXPECT_EQ(keys, (std::vector<Secret>{Secret("s1"), Secret("a")}));

    const std::u16string owner = u"DIEGO@" + optComputerName();
    putRecord(ZAR_PRODUCT_KEY u"\\BackupClient\\Nodes\\DIEGO\\S1", u"Encrypt", oldCipher(owner, "moved"));
    // Without leave to migrate, an old key is not used, and the record stays where it is for the
    // next call. With it the key is returned and a message tells of it.
    EXPECT_EQ(store_.readEncryptKeys({u"DIEGO", u"S1"}, false, keys), rc::noPassword);
    ASSERT_EQ(store_.readEncryptKeys({u"DIEGO", u"S1"}, true, keys), Rc());
    EXPECT_EQ(keys, std::vector<Secret>{Secret("moved")});
    EXPECT_TRUE(process_.messages.shows("KMQ2218"));
}

// A node without keys of its own gets those of the one other node that has some, and keeps them
// behind the first key that it sets itself.
TEST_F(Passwords, theOnlyKeyServesUnderANewName) {
    const KeyOwner before{u"FRIDA", u"S1"}, now{u"FRIEDA", u"S1"};
    std::vector<Secret> keys;
    for (const char* key : {"first", "second"}) ASSERT_EQ(store_.changeEncryptKey(before, Secret(key)), Rc());
    ASSERT_EQ(store_.readEncryptKeys(now, false, keys), Rc());
    EXPECT_EQ(keys, (std::vector<Secret>{Secret("second"), Secret("first")}));
    ASSERT_EQ(store_.changeEncryptKey(now, Secret("third")), Rc());
    ASSERT_EQ(store_.readEncryptKeys(now, false, keys), Rc());
    EXPECT_EQ(keys, (std::vector<Secret>{Secret("third"), Secret("second"), Secret("first")}));
    // FRIDA and FRIEDA both have keys by now, so nothing says whose would fit, and none is given.
    EXPECT_EQ(store_.readEncryptKeys({u"OTHER", u"S1"}, false, keys), rc::noPassword) << "which of two?";
}

TEST_F(Passwords, noKeyIsForgottenWhenAnotherTakesItsPlace) {
    const KeyOwner owner{u"FRIDA", u"S1"};
    // The order holds a key that is set twice running and two that come back after others. Neither
    // case may lose a key or list an earlier one twice.
    for (const char* key : {"first", "second", "second", "third", "first", "third"})
        ASSERT_EQ(store_.changeEncryptKey(owner, Secret(key)), Rc());
    std::vector<Secret> keys;
    ASSERT_EQ(store_.readEncryptKeys(owner, false, keys), Rc());
    // The key set last is the one for new data, even though it had already been replaced once.
    EXPECT_EQ(keys.front(), Secret("third"));
    for (const char* key : {"first", "second"}) EXPECT_EQ(std::ranges::count(keys, Secret(key)), 1) << key;
}

TEST_F(Passwords, loginsOfOtherSystemsHaveAUser) {
    StoredLogin login;
    EXPECT_EQ(pswdFGetOtherPswd(StoredKind::vmManager, u"VCENTER", login), rc::noPassword);
    ASSERT_EQ(pswdFSetOtherPswd(StoredKind::vmManager, u"VCENTER", {u"DOMAIN\\admin", Secret("vm")}), Rc());
    ASSERT_EQ(pswdFGetOtherPswd(StoredKind::vmManager, u"VCENTER", login), Rc());
    EXPECT_EQ(login.userId, u"DOMAIN\\admin");
    EXPECT_EQ(login.password, Secret("vm"));
    // The kind is part of what a login is found by, so the same name under another kind is a
    // different entry.
    EXPECT_EQ(pswdFGetOtherPswd(StoredKind::vmGuest, u"VCENTER", login), rc::noPassword);
    EXPECT_EQ(pswdFDeleteOtherPswd(StoredKind::vmManager, u"VCENTER"), Rc());
    EXPECT_EQ(pswdFDeleteOtherPswd(StoredKind::vmManager, u"VCENTER"), rc::noPassword);
    // Node passwords have calls of their own, and kinds below filer are turned away here.
    EXPECT_EQ(pswdFSetOtherPswd(StoredKind::nodePassword, u"X", login), Rc(4321));
}

TEST_F(Passwords, theLockExcludesOthersAndLeavesNoFile) {
    // Two of the attempts below are meant to fail, and with the usual number of retries each would
    // wait for a long time.
    setTestFlag(TEST_MAXRETRIESLOCK, true, 1);
    {
        PasswordFileLock outer, inner;
        ASSERT_EQ(outer.lock(), Rc());
        ASSERT_EQ(inner.lock(), Rc());  // the same thread
        // The thread is joined at once, so outer and inner still hold the lock while it tries.
        // What counts is the thread, not the PasswordFileLock object.
        std::thread([] {
            PasswordFileLock other;
            EXPECT_EQ(other.lock(), rc::passwordStoreLocked);
        }).join();
        // A second store has its own holder and depth, so the lock doesn't nest although the
        // thread is the same. Only the lock file stands in the way, as it would between processes.
        PasswordFile process(u"C:\\");  // another process
        const Present<PasswordFile> present(process);
        PasswordFileLock other;
        EXPECT_EQ(other.lock(), rc::passwordStoreLocked);
        EXPECT_TRUE(process_.machine.exists("krvpswd.lck"));
    }
    // Both locks have gone with the block, and the last release removes the file. The next lock is
    // again one on store_, as the other store is no longer present.
    EXPECT_FALSE(process_.machine.exists("krvpswd.lck"));
    PasswordFileLock again;
    EXPECT_EQ(again.lock(), Rc());
}

TEST_F(Passwords, generatedOnesFollowTheRules) {
    Secret password, last;
    // The passwords are random, so one sample would prove little. Each round checks the length,
    // letters at both ends, no character twice running, and two or more of each of the four kinds.
    for (int i = 0; i < 200; ++i) {
        ASSERT_EQ(pswdFGenerateComplexPswd(password), Rc());
        const std::string_view text = password.reveal();
        ASSERT_EQ(text.size(), 63u);
        EXPECT_TRUE(std::isalpha(text.front()) && std::isalpha(text.back()));
        EXPECT_EQ(std::ranges::adjacent_find(text), text.end());
        int (*const kinds[])(int) = {std::isupper, std::islower, std::isdigit, std::ispunct};
        for (const auto kind : kinds) EXPECT_GE(std::ranges::count_if(text, kind), 2);
        EXPECT_NE(password, last);
        last = password;
    }
    // A minimum from 8 to 63 is used as the length: 8 gives 8 and 63 gives 63. Outside that range,
    // as with 7 or 64, the length is 63.
    for (const auto& [length, size] : {std::pair(7, 63u), {8, 8u}, {63, 63u}, {64, 63u}}) {
        setTestFlag(TEST_MINPWLENGTH, true, length);
        ASSERT_EQ(pswdFGeneratePswd(password), Rc());
        EXPECT_EQ(password.size(), size);
    }
}

// --- The exchange ---

TEST(AuthenticationExchange, provesBothEnds) {
    for (const std::uint8_t type : {cipher::des56, cipher::aes128})
        for (const char* const known : {"secret", "SECRET", "other", ""}) {
            Rc rc;
            const std::unique_ptr<Crypto> crypto = new_Crypto(type, rc);
            Secret clientKey, serverKey;
            ASSERT_EQ(passwordKey(*crypto, Secret("secret"), CS_ASCII, KeyType::authentication, clientKey),
                      Rc());
            // Without a password serverKey stays empty. The server still has to answer, and the
            // exchange runs to its end before either side says no.
            if (*known) {
                ASSERT_EQ(passwordKey(*crypto, Secret(known), CS_ASCII, KeyType::authentication, serverKey),
                          Rc());
            }
            const bool same = StriCmp(std::string_view(known), "secret") == 0;

            AuthClient client;
            AuthServer server;
            ASSERT_EQ(client.begin(type), Rc());
            std::vector<std::uint8_t> first, second;
            // The client's opening is enciphered under the password and sent as the first message.
            // The second proves the server to the client, the third the client to the server, so
            // serverIsKnown is asked only after client.answer.
            ASSERT_EQ(scPswdCipher(type, Secret("secret"), CS_ASCII, KeyType::authentication,
                                   client.opening().revealBytes(), first),
                      Rc());
            ASSERT_EQ(server.answer(type, serverKey, first, second), Rc());
            const std::vector<std::uint8_t> third = client.answer(second);
            EXPECT_EQ(client.serverIsKnown(), same);
            EXPECT_EQ(server.accepts(third), same);
            // The session keys agree exactly when the passwords do.
            EXPECT_EQ(client.sessionKey() == server.sessionKey(), same);
        }
}

// --- Unattended nodes ---

class Unattended : public Passwords {
protected:
    // The options carry no password and ask for generated ones, so the client depends on the
    // store. The handlers play a server that takes, refuses or takes and then falls silent when a
    // new password arrives.
    Unattended() {
        options_ = peer_.options();
        options_.passwordAccess = PasswordAccess::generate;
        options_.password.clear();
        EXPECT_EQ(store_.setPassword(u"FRIDA", u"PEER", Secret(peer_.password)), Rc());
        peer_.on<verb::VerUpd>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            verb::VerUpd update;
            if (Rc rc = verb.read(update); rc.failed()) return rc;
            Secret fresh;
            const Rc rc = sessionCipher(CipherMode::decrypt, cipher::aes128, client.node.sessionKey(),
                                        update.newVerifier.bytes, fresh);
            if (rc.failed()) return rc;
            // A refusal changes nothing here. The client learns of it from the vote that ends the
            // transaction.
            if (refuses_) return rc::success;
            // The lock is held while meanwhile_ runs, so meanwhile_ must not call atServer, which
            // takes the same mutex.
            const std::lock_guard lock(changing_);
            peer_.password = fresh.reveal();
            peer_.nodeVerdict = 1;
            peer_.signOnResult = 0;
            if (meanwhile_) meanwhile_();
            // The failure comes after the password has changed: the server has the new one, and
            // the client gets no answer.
            return vanishes_ ? rc::refused : rc::success;
        });
        peer_.on<verb::EndTxnEnhanced>([this](TestPeer::Client& client, const ReceivedVerb&) {
            verb::EndTxnEnhanced end;
            // The reason code 6 is what OpenSess returns in the end when the change is refused.
            end.vote = refuses_ ? Vote::abort : Vote::commit;
            end.abortReasonCode = refuses_ ? 6 : 0;
            return send(client.connection, end);
        });
    }

    Secret stored() {
        Secret password;
        EXPECT_EQ(store_.getPassword(u"FRIDA", u"PEER", password), Rc());
        return password;
    }

    // The password as the server has it now.
    Secret atServer() {
        const std::lock_guard lock(changing_);
        return Secret(peer_.password);
    }

    std::mutex changing_;
    TestPeer peer_{Way::tcp};
    clientOptions options_;
    std::atomic<bool> refuses_{false}, vanishes_{false};
    std::function<void()> meanwhile_;  // before the client hears of its new password
};

TEST_F(Unattended, signsOnWithTheStoredPassword) {
    const auto session = peer_.session(options_);
    EXPECT_EQ(OpenSess(*session), Rc());
    EXPECT_TRUE(session->attr.password.empty());  // it is read again when it is needed
}

TEST_F(Unattended, getsANewPasswordBeforeTheOldOneExpires) {
    const Secret old(peer_.password);
    // A verdict of 6 lets the client in but makes it change its password during sign-on. The
    // handler then sets the verdict to 1, so the next session changes nothing.
    peer_.nodeVerdict = 6;  // soon
    const auto session = peer_.session(options_);
    ASSERT_EQ(OpenSess(*session), Rc());
    EXPECT_NE(stored(), old);
    EXPECT_EQ(stored(), atServer());
    EXPECT_EQ(OpenSess(*peer_.session(options_)), Rc());
}

TEST_F(Unattended, replacesAnExpiredPassword) {
    peer_.nodeVerdict = 3;
    const auto session = peer_.session(options_);
    // Only a session that changes the password is let in.
    peer_.on<verb::SignOnEnhanced2>([this](TestPeer::Client& client, const ReceivedVerb&) {
        if (Rc rc = send(client.connection, verb::SignOnEResp()); rc.failed()) return rc;
        verb::SignOnResp answer;
        answer.authentication = 1;
        // While the verdict is 3, a session of any type but nodeUpdate gets result 2. The client
        // has to come back as nodeUpdate, change the password and then sign on as usual.
        answer.resultCode = client.sessionType != sessionType::nodeUpdate && peer_.nodeVerdict == 3 ? 2 : 0;
        return send(client.connection, answer);
    });
    peer_.on<verb::SignOnAuth>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
        verb::SignOnAuth message;
        if (Rc rc = verb.read(message); rc.failed()) return rc;
        // The first message of a client is answered with the server's proof. The second one is the
        // client's own proof, and it decides the result.
        if (client.authMessages++ > 0) {
            verb::AuthResult result;
            result.resultCode = client.node.accepts(message.authMsg) ? 1 : 2;
            return send(client.connection, result);
        }
        Rc rc;
        Secret key;
        const std::unique_ptr<Crypto> crypto = new_Crypto(cipher::aes128, rc);
        rc = passwordKey(*crypto, Secret(peer_.password), CS_ASCII, KeyType::authentication, key);
        std::vector<std::uint8_t> second;
        if (rc.ok()) rc = client.node.answer(cipher::aes128, key, message.authMsg, second);
        verb::SignOnAuth answer;
        answer.authMsg = second;
        return rc.ok() ? send(client.connection, answer) : rc;
    });
    ASSERT_EQ(OpenSess(*session), Rc());
    EXPECT_EQ(stored(), atServer());
}

TEST_F(Unattended, isNeverLockedOutByAChangeThatBreaksOff) {
    const Secret old(peer_.password);
    peer_.nodeVerdict = 6;
    vanishes_ = true;  // the server has the new password, and nobody hears of it
    EXPECT_TRUE(OpenSess(*peer_.session(options_)).failed());
    // The old password stays in its place because the client can't know whether the server took
    // the new one. The new one waits beside it as pending.
    EXPECT_EQ(stored(), old);
    EXPECT_NE(atServer(), old);
    vanishes_ = false;
    // The server no longer takes the old password, so this sign-on succeeds only by the pending
    // one, which then takes the place of the old.
    EXPECT_EQ(OpenSess(*peer_.session(options_)), Rc());
    EXPECT_EQ(stored(), atServer());
}

TEST_F(Unattended, isNeverLockedOutWhenItIsStoppedMeanwhile) {
    const Secret old(peer_.password);
    peer_.nodeVerdict = 6;
    vanishes_ = true;
    std::latch begun(1);
    ManagedThread client;
    // The server's side stops the client just after it has changed the password. It waits for the
    // latch first, so that it doesn't touch client before BeginNamedThread has returned.
    meanwhile_ = [&] {
        begun.wait();
        client.requestStop();
    };
    const auto opens = [&] { return OpenSess(*peer_.session(options_)); };
    ASSERT_EQ(BeginNamedThread(client, u"client", opens), Rc());
    begun.count_down();
    client.join();
    // The stop is reported as such, and the store is left as after a lost answer: old password in
    // place, recovery at the next sign-on.
    EXPECT_EQ(client.result(), rc::abortedByUser);
    EXPECT_EQ(stored(), old);
    vanishes_ = false;
    EXPECT_EQ(opens(), Rc());
    EXPECT_EQ(stored(), atServer());
}

TEST_F(Unattended, keepsThePasswordThatTheServerWantsToKeep) {
    const Secret old(peer_.password);
    peer_.nodeVerdict = 6;
    refuses_ = true;
    EXPECT_EQ(OpenSess(*peer_.session(options_)), Rc(6));
    EXPECT_EQ(stored(), old);
    Secret pending;
    // Here the server has answered, unlike in the two tests before, so the new password is known
    // to be worthless and no pending one may remain.
    EXPECT_EQ(store_.getPending(u"FRIDA", u"PEER", pending), rc::noPassword);
}

TEST_F(Unattended, aWrongStoredPasswordIsAskedForAndReplaced) {
    const Secret old(peer_.password);
    peer_.password = "changed elsewhere";
    EXPECT_TRUE(OpenSess(*peer_.session(options_)).failed());
    EXPECT_EQ(stored(), old);  // nobody knew a better one
    // From here on there is somebody to ask. The first answer is wrong and must not be stored; the
    // second one is right and replaces the stored password.
    TestPrompts people;
    people.passwords = {"mistyped", "changed elsewhere"};
    EXPECT_EQ(OpenSess(*peer_.session(options_)), Rc());
    EXPECT_EQ(people.asked, 2);
    EXPECT_EQ(stored(), Secret("changed elsewhere"));
    EXPECT_EQ(OpenSess(*peer_.session(options_)), Rc());
    // The count stays at 2: the last sign-on took the password from the store.
    EXPECT_EQ(people.asked, 2);
}

TEST_F(Unattended, signsOnWhereAnotherProgramHasRegisteredTheNodeMeanwhile) {
    peer_.registration = 1;
    peer_.on<verb::EndTxnEnhanced>([](TestPeer::Client& client, const ReceivedVerb&) {
        verb::EndTxnEnhanced end;
        end.vote = Vote::abort;
        end.abortReasonCode = abortReason::duplicateObject;
        return send(client.connection, end);
    });
    struct : TestPrompts {
        std::function<void()> meanwhile;
        // Runs between the server's answer that the node is unknown and the client's attempt to
        // register it. That is when the other program gets there first.
        Rc askRegistration(SessionObject&, Registration&) override { return meanwhile(), rc::success; }
    } people;
    people.meanwhile = [&] { peer_.signOnResult = signOnResult::accepted; };
    // Four cases: the session that registers is accepted or still finds the node unknown, each
    // with the right and a wrong password. The failed registration alone must not be taken for an
    // error or for a success; the password decides.
    for (const std::uint8_t toSecond : {signOnResult::accepted, signOnResult::unknownNode})
        for (const std::string& typed : {peer_.password, std::string("other")}) {
            peer_.registrationResult = toSecond;
            peer_.signOnResult = signOnResult::unknownNode;
            const auto session = peer_.session(options_);
            session->attr.password = Secret(typed);
            EXPECT_EQ(OpenSess(*session), typed == peer_.password ? rc::success : rc::authenticationFailure);
            // The mistyped password must not replace the stored one either.
            EXPECT_EQ(stored(), Secret(peer_.password));
        }
}

TEST_F(Unattended, aPasswordThatCannotBeSavedIsToldOf) {
    Logs logs;
    const Present<Logs> present(logs);
    ASSERT_EQ(logs.error.open(u"C:\\error.log", {}), Rc());
    const std::string registry = process_.machine.machine().file("registry");
    // A directory where the registry's file should be keeps the password from being written. The
    // sign-on itself must succeed all the same, with a line in the error log.
    std::filesystem::remove(registry);
    std::filesystem::create_directory(registry);
    TestPrompts people;
    people.passwords = {peer_.password};
    EXPECT_EQ(OpenSess(*peer_.session(options_)), Rc());
    EXPECT_NE(process_.machine.read("error.log").find("password of node FRIDA could not be saved"),
              std::string::npos);
    EXPECT_EQ(logs.error.close(), Rc());
}

// --- People who change their passwords ---

class Attended : public testing::Test {
protected:
    // The old password has to arrive along with the new one, and it is compared with what the
    // server has. So a change that ought to stop at the client fails the test if it gets this far.
    Attended() {
        peer_.on<verb::VerUpd>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            verb::VerUpd update;
            if (Rc rc = verb.read(update); rc.failed()) return rc;
            Secret old, fresh;
            const Secret& key = client.node.sessionKey();
            FirstFailure failure;
            failure.note(
                sessionCipher(CipherMode::decrypt, cipher::aes128, key, update.oldVerifier.bytes, old));
            failure.note(
                sessionCipher(CipherMode::decrypt, cipher::aes128, key, update.newVerifier.bytes, fresh));
            EXPECT_EQ(old, Secret(peer_.password));
            peer_.password = fresh.reveal();
            peer_.signOnResult = 0;
            return failure.result();
        });
    }

    TestProcess process_;
    TestPrompts people_;
    TestPeer peer_;
};

TEST_F(Attended, changeTheirPassword) {
    const auto session = peer_.session();
    ASSERT_EQ(OpenSess(*session), Rc());
    ASSERT_EQ(scChangePassword(*session, Secret("secret"), Secret("Fresh1")), Rc());
    EXPECT_EQ(peer_.password, "Fresh1");
    // The session is usable again after the change and has its general type back, so the caller
    // needn't open it anew.
    EXPECT_TRUE(session->isSignedOn());
    EXPECT_EQ(session->attr.sessionType, sessionType::general);
    EXPECT_EQ(people_.notices.back(), SessionNotice::connecting);
    EXPECT_EQ(std::ranges::count(people_.notices, SessionNotice::passwordChanged), 1);

    // 64 characters are one too many for a new password. The old one given here is wrong as well,
    // so the handler's comparison would report it if the request reached the server.
    EXPECT_EQ(scChangePassword(*session, Secret("old"), Secret(std::string(64, 'x'))), Rc(6));
    EXPECT_EQ(people_.notices.back(), SessionNotice::passwordRejected);
    EXPECT_TRUE(scChangePassword(*session, Secret("wrong"), Secret("new")).failed());
    EXPECT_EQ(peer_.password, "Fresh1");
}

TEST_F(Attended, areWarnedBeforeItExpires) {
    peer_.nodeVerdict = 6;
    const auto session = peer_.session();
    EXPECT_EQ(OpenSess(*session), Rc());
    // The days left are passed on to the person, who decides what to do.
    EXPECT_EQ(people_.daysLeft, 5);
}

TEST_F(Attended, registerTheirNodeWhereAnybodyMay) {
    peer_.registration = 1;
    peer_.signOnResult = 3;  // unknown
    std::atomic<int> registered{0};
    peer_.on<verb::OpenReg>([&](TestPeer::Client&, const ReceivedVerb& verb) {
        verb::OpenReg registration;
        if (Rc rc = verb.read(registration); rc.failed()) return rc;
        // This server has no salted keys switched on, so registration carries the password itself.
        EXPECT_EQ(registration.verifier.secret(), Secret("secret"));
        ++registered;
        peer_.signOnResult = 0;
        return rc::success;
    });
    const auto session = peer_.session();
    EXPECT_EQ(OpenSess(*session), Rc());
    // One registration is enough: the client signs on again by itself, now finds result 0 and ends
    // with a general session.
    EXPECT_EQ(registered, 1);
    EXPECT_EQ(session->attr.sessionType, sessionType::general);
}

// An impostor who answers at a first contact may name the salts of the real server.
TEST_F(Attended, registerByAKeyThatIsOfNoUseElsewhere) {
    peer_.functions.set(verb::saltedKeys);
    peer_.functions.set(verb::ownKeys);
    peer_.registration = 1;
    peer_.on<verb::OpenReg>([this](TestPeer::Client&, const ReceivedVerb& verb) {
        verb::OpenReg registration;
        if (Rc rc = verb.read(registration); rc.failed()) return rc;
        // With ownKeys the server receives a record of salt and key instead of the password, and
        // that is all it can keep.
        peer_.ownKey = OwnKey::fromRecord(registration.verifier.secret());
        peer_.signOnResult = 0;
        return rc::success;
    });
    const auto registerAnew = [this] {
        peer_.ownKey = {};
        peer_.signOnResult = 3;  // unknown
        EXPECT_EQ(OpenSess(*peer_.session()), Rc());
        return peer_.ownKey;
    };
    // The same password is registered twice, once for the real server and once for the impostor.
    const OwnKey real = registerAnew(), impostors = registerAnew();
    ASSERT_FALSE(real.key.empty());
    const auto signOn = [this](const OwnKey& known) {
        peer_.ownKey = known;
        const auto session = peer_.session();
        // Without this the client would ask for the password again instead of returning the
        // failure.
        session->attr.noPasswordRetry = true;
        return OpenSess(*session);
    };
    EXPECT_EQ(signOn(real), Rc());
    // The server names the real salt but knows only the key registered with the impostor. The
    // proofs don't fit, so that key is of no use with another salt.
    EXPECT_EQ(signOn({real.salt, impostors.key}), rc::authenticationFailure);
    peer_.functions.set(verb::ownKeys, false);  // he says that he is older, and names the salt as his own
    // These are the very salt bytes that belong to the impostor's key, now given as the server's
    // common salt. The client's proof must still differ from that key.
    std::ranges::copy(impostors.salt.revealBytes(), peer_.salt.begin());
    EXPECT_EQ(signOn({{}, impostors.key}), rc::authenticationFailure);
}

TEST_F(Attended, decideWhetherAnOlderServerElsewhereLearnsTheirPassword) {
    const auto session = peer_.session();
    session->attr.commMethod = CommMethod::tcpip;
    session->attr.serverAddress = u"192.0.2.1";
    session->attr.password = Secret("secret");
    std::vector<std::uint8_t> proof;
    // The session was never opened, so the client itself refuses. Proof, registration and change
    // of password each reveal something to the server, and each has to check on its own.
    EXPECT_EQ(scPswdEncrypt(*session, KeyType::authentication, {}, proof), rc::serverUnproven);
    EXPECT_EQ(cuOpenReg(*session, Secret("secret"), u""), rc::serverUnproven);
    EXPECT_EQ(cuUpdatePassword(*session, Secret("fresh")), rc::serverUnproven);
}

TEST_F(Passwords, sessionsInsideThisInstallationNeedNone) {
    TestPeer peer;
    Secret local;
    // The peer is given this password, while the options and the store have none for it. OpenSess
    // has to come to the same 64 characters by itself.
    ASSERT_EQ(localServerPassword(local), Rc());
    EXPECT_EQ(local.size(), 64u);
    peer.password = local.reveal();
    clientOptions options = peer.options();
    options.password.clear();
    EXPECT_EQ(OpenSess(*peer.session(options)), Rc());
}

}  // namespace
}  // namespace zar
