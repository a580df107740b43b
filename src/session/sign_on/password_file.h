// The password store: what the client must not ask for again. Node passwords and
// encryption keys by node and server, logins of other systems by kind and name. Each is
// enciphered under the installation's own key, which only its owner can read.
//
// The engine holds one (Present<PasswordFile>); without it nothing is stored.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/lock_file.h"
#include "base/secret.h"
#include "base/threads/mutex.h"
#include "reduction/codes.h"
#include "reduction/key_ring.h"

namespace zar {

enum class StoredKind : std::uint8_t {
    nodePassword = 0,
    encryptionKey = 1,
    filer = 3,           // network-attached storage
    vmManager = 4,       // manager of a virtual infrastructure
    snapshotServer = 5,  // server of the snapshot-based backup product
    vmGuest = 8,
    cloudDirector = 9,
    storageVm = 10,  // storage virtual machine of a filer
    domain = 11,
    agent = 12,  // of another client
};

struct StoredLogin {
    std::u16string userId;  // at most 64 characters
    Secret password;        // at most 64 bytes
};

class PasswordFile : public EncryptKeyStore {
public:
    // The installation's key and the lock file lie in this directory, which ends in a backslash.
    explicit PasswordFile(std::u16string directory) : directory_(std::move(directory)) {}

    // Any thread may call. rc::noPassword when there is no such record, or none that this
    // installation can read; -1 when it can't be written. Another code: it can't be read now.

    Rc getPassword(std::u16string_view node, std::u16string_view server, Secret& password);
    Rc setPassword(std::u16string_view node, std::u16string_view server, const Secret& password);
    Rc deletePassword(std::u16string_view node, std::u16string_view server);

    // Whether there is one for any server.
    static bool hasPassword(std::u16string_view node);

    // A new node password that the server does not know yet. It stands beside the old one
    // until the server's answer is known: then it takes its place, or goes. getPending
    // finds one that an interrupted change has left.
    Rc setPending(std::u16string_view node, std::u16string_view server, const Secret& password);
    Rc getPending(std::u16string_view node, std::u16string_view server, Secret& password);
    Rc promotePending(std::u16string_view node, std::u16string_view server);
    Rc dropPending(std::u16string_view node, std::u16string_view server);

    // What is kept of the key by which the password proves itself; it stays when the password goes.
    Rc getKeyRecord(std::u16string_view node, std::u16string_view server, Secret& record);
    Rc setKeyRecord(std::u16string_view node, std::u16string_view server, const Secret& record);

    // A server that has another name than when it was last seen at this address: what is kept under the old
    // one is known under the new one, too.
    void followServer(std::u16string_view node, std::u16string_view server, std::u16string_view address);

    // Keys of the node under every server, those of the named one first.
    Rc readEncryptKeys(const KeyOwner& owner, bool migrate, std::vector<Secret>& keys) override;
    Rc writeEncryptKey(const KeyOwner& owner, const Secret& key) override;
    Rc readServersKey(const KeyOwner& owner, Secret& key) override;
    Rc writeServersKey(const KeyOwner& owner, const Secret& key) override;
    Rc readSalt(SealSalt& salt) override;
    // For what is encrypted from now on. Those before it stay known, for what there is.
    Rc changeEncryptKey(const KeyOwner& owner, const Secret& key);

    // Kinds from filer on; rc::storedKindUnknown for others.
    Rc getLogin(StoredKind kind, std::u16string_view entity, StoredLogin& login);
    Rc setLogin(StoredKind kind, std::u16string_view entity, const StoredLogin& login);
    Rc deleteLogin(StoredKind kind, std::u16string_view entity);

    // A random password for sessions that stay inside this installation.
    Rc localPassword(Secret& password);

private:
    friend class PasswordFileLock;

    // One value below a place in the registry; `name` is whom an old record is enciphered for.
    Rc read(std::u16string_view place, std::u16string_view value, std::u16string_view name, Secret& text);
    Rc write(std::u16string_view place, std::u16string_view value, const Secret& text);
    Rc readOldest(std::u16string_view node, std::u16string_view server, std::u16string_view value,
                  Secret& text, std::u16string& place);
    Rc readKeys(std::u16string_view node, std::u16string_view server, bool migrate,
                std::vector<Secret>& keys);

    // The installation's key. While it is replaced there are two, the newer one first.
    Rc keysNow(std::vector<Secret>& keys) const;
    // Another one, by which all that is kept is sealed anew: who has found the one before, in an old backup
    // of this folder say, opens nothing that is kept from now on.
    Rc replaceKey();
    void resealBelow(const std::u16string& place, const std::vector<Secret>& keys);

    bool take();
    bool takeFile();
    void giveBack();

    const std::u16string directory_;
    std::mutex mutex_;  // guards records
    std::optional<SealSalt> salt_;

    pkMutex lockHolder_;  // the thread that holds the lock file, and guards the next two
    unsigned lockDepth_ = 0;
    psLockFile lockFile_;
};

// Keeps other processes, and other threads of this one, from signing on with a password
// that is just being replaced. Takes nest within a thread.
class PasswordFileLock {
public:
    PasswordFileLock() = default;
    ~PasswordFileLock() { unlock(); }
    PasswordFileLock(const PasswordFileLock&) = delete;
    PasswordFileLock& operator=(const PasswordFileLock&) = delete;

    // rc::passwordStoreLocked when it can't be had for a long time. Nothing to lock without a store.
    Rc lock();
    void unlock();

private:
    PasswordFile* file_ = nullptr;
};

}  // namespace zar
