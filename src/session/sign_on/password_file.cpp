#include "session/sign_on/password_file.h"

#include <algorithm>
#include <functional>

#include "base/codes.h"
#include "base/installation_key.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "options/node_name.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"
#include "platform/table.h"
#include "platform/text/text.h"
#include "platform/text/text_bytes.h"
#include "reduction/codes.h"
#include "reduction/digest.h"
#include "session/codes.h"
#include "session/prompts.h"
#include "session/sign_on/password_records.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

constexpr std::u16string_view nodes = ZAR_PRODUCT_KEY u"\\Nodes";
constexpr std::u16string_view oldNodes = ZAR_PRODUCT_KEY u"\\BackupClient\\Nodes";

constexpr std::u16string_view password = u"Password", pending = u"PasswordPending", encrypt = u"Encrypt",
                              encryptOld = u"EncryptOld", encryptHere = u"EncryptHere",
                              keyRecord = u"PasswordKey", userIdValue = u"UserID";
constexpr std::size_t longestUserId = 64;

constexpr char16_t keyFile[] = u"krvpswd.key", newerKeyFile[] = u"krvpswd.new";
constexpr std::u16string_view keyReplaced = u"KeyReplaced";
constexpr DWORD isReplaced = 1;

// The keys before the one for new data, the first of all with 1.
std::u16string earlierKey(std::size_t number) {
    std::u16string name(encryptOld);
    return number == 1 ? name : name + toUtf16(std::to_string(number));
}

std::u16string_view entityName(StoredKind kind) {
    constexpr std::pair<StoredKind, std::u16string_view> names[] = {
        {StoredKind::filer, u"(FILER)"},           {StoredKind::vmManager, u"(VCB)"},
        {StoredKind::snapshotServer, u"(QUENBY)"}, {StoredKind::vmGuest, u"(VMGUEST)"},
        {StoredKind::cloudDirector, u"(VCD)"},     {StoredKind::storageVm, u"(NETAPPSVM)"},
        {StoredKind::domain, u"(DOMAIN)"},         {StoredKind::agent, u"(AGENT)"},
    };
    return valueIn(names, kind, {});
}

// Below a key of the store. Names come from servers too: one with a backslash would
// lead to a place of its own choice, and has none here.
std::u16string placeOf(std::u16string_view base, std::u16string_view node, std::u16string_view server = {}) {
    if (node.empty() || node.find(u'\\') != npos || server.find(u'\\') != npos) return {};
    std::u16string place(base);
    place.append(u"\\").append(node);
    if (!server.empty()) place.append(u"\\").append(server);
    return place;
}

// What can't be read now may be there: nobody takes it for missing, and puts another in its place.
Rc readValue(std::u16string_view place, std::u16string_view name, std::vector<BYTE>& data) {
    RegValueNode value;
    if (place.empty()) return rc::noPassword;
    if (RegGetSingleValue(HKEY_LOCAL_MACHINE, std::u16string(place) + u'\\' + std::u16string(name), value)) {
        data = std::move(value.data);
        return {};
    }
    constexpr DWORD none[] = {ERROR_FILE_NOT_FOUND, ERROR_PATH_NOT_FOUND, ERROR_ACCESS_DENIED, ERROR_BADDB};
    const DWORD error = GetLastError();
    return std::ranges::find(none, error) != std::end(none) ? rc::noPassword : TransWin32Err(error);
}

class Key {
public:
    enum class Missing { leave, make };
    Key(std::u16string_view place, Missing missing) {
        DWORD error = 0;
        const bool open =
            !place.empty() && (missing == Missing::make
                                   ? RegCreatePathEx(HKEY_LOCAL_MACHINE, place, key_, error)
                                   : RegOpenPathEx(HKEY_LOCAL_MACHINE, place, key_, error, KEY_ALL_ACCESS));
        if (!open) key_ = nullptr;
        if (error) ZAR_TRACE(TR_PASSWORD, "Registry key %s: Win32 RC=%d .\n", place, error);
    }
    ~Key() {
        if (key_) RegCloseKey(key_);
    }
    Key(const Key&) = delete;
    Key& operator=(const Key&) = delete;

    bool set(std::u16string_view name, const void* data, DWORD type, std::size_t size) {
        DWORD error = 0;
        return key_ && setRegValue(key_, name, data, type, static_cast<DWORD>(size), error);
    }
    void remove(std::u16string_view name) {
        DWORD error = 0;
        if (key_) deleteRegValue(key_, name, error);
    }
    std::vector<RegValueNode> values() {
        std::vector<RegValueNode> found;
        if (key_) RegLoadValueNode(key_, found);
        return found;
    }
    std::vector<std::u16string> subkeys() {
        std::vector<std::u16string> names;
        if (key_) RegLoadKeyNode(key_, names);
        return names;
    }

private:
    HKEY key_ = nullptr;
};

void removeValue(std::u16string_view place, std::u16string_view name) {
    Key(place, Key::Missing::leave).remove(name);
}

// A computer with a new name has its key under the one before: the only one that is kept here. Of several
// nobody can tell which is meant.
Rc readOnlyKey(const auto& readKeys, std::vector<Secret>& keys) {
    FirstFailure failure;
    for (const std::u16string& node : Key(nodes, Key::Missing::leave).subkeys())
        for (const std::u16string& server : Key(placeOf(nodes, node), Key::Missing::leave).subkeys()) {
            std::vector<Secret> found;
            failure.note(readKeys(node, server, false, found));
            if (found.empty()) continue;
            const bool isOther = !keys.empty() && keys.front() != found.front();
            keys = std::move(found);
            if (!isOther) continue;
            keys.clear();
            return {};
        }
    return failure.result();
}

// The oldest records are enciphered for node and computer.
std::u16string oldOwner(std::u16string_view node) {
    std::u16string owner(node);
    std::u16string computer = optGetCurrentOptions()->clusterNode ? psGetClusterName() : u"";
    StrUpr(computer);
    return owner.append(u"@").append(computer.empty() ? optComputerName() : computer);
}

}  // namespace

// --- Records ---

Rc PasswordFile::keysNow(std::vector<Secret>& keys) const {
    keys.clear();
    Secret key;
    if (readInstallationKey(directory_ + newerKeyFile, key).ok()) keys.push_back(key);
    const Rc rc = installationKey(directory_ + keyFile, key);
    if (rc.ok()) keys.push_back(std::move(key));
    return rc;
}

// At any moment another process may replace the key: what was tried with the one before is tried again.
Rc PasswordFile::read(std::u16string_view place, std::u16string_view value, std::u16string_view name,
                      Secret& text) {
    const std::u16string path = std::u16string(place).append(u"\\").append(value);
    Rc result;
    for (std::vector<Secret> tried, keys;; tried = keys) {
        std::vector<BYTE> record;
        if (const Rc rc = readValue(place, value, record); rc.failed()) return rc;
        if (const Rc rc = keysNow(keys); rc.failed())
            return rc == rc::accessDenied || rc == rc::readFailed ? rc::noPassword : rc;
        if (keys == tried) return result;
        for (const Secret& key : keys) {
            bool oldFormat = false;
            result = openRecord(key, path, name, record, text, oldFormat);
            if (result.ok() && oldFormat) (void)write(place, value, text);
            if (result.ok()) return result;
        }
    }
}

Rc PasswordFile::write(std::u16string_view place, std::u16string_view value, const Secret& text) {
    if (place.empty() || text.empty() || text.size() > longestPassword) return rc::refused;
    const std::u16string path = std::u16string(place).append(u"\\").append(value);
    std::vector<Secret> keys, used;
    if (keysNow(keys).failed()) return rc::refused;
    while (keys != used) {
        used = keys;
        const std::vector<std::uint8_t> record = sealRecord(used.front(), path, text);
        if (record.empty() ||
            !Key(place, Key::Missing::make).set(value, record.data(), REG_BINARY, record.size()) ||
            keysNow(keys).failed())
            return rc::refused;
    }
    return {};
}

Rc PasswordFile::replaceKey() {
    Secret newer;
    std::vector<Secret> keys;
    Rc rc = installationKey(directory_ + newerKeyFile, newer);
    if (rc.ok()) rc = keysNow(keys);
    if (rc.failed()) return rc;
    resealBelow(std::u16string(nodes), keys);
    const std::u16string from = directory_ + newerKeyFile, to = directory_ + keyFile;
    const bool isDone = MoveFileExW(from.c_str(), to.c_str(), MOVEFILE_REPLACE_EXISTING);
    if (!isDone && psFileExists(from)) return rc::refused;  // unless another process has done it
    Key(nodes, Key::Missing::make).set(keyReplaced, &isReplaced, REG_DWORD, sizeof isReplaced);
    return {};
}

void PasswordFile::resealBelow(const std::u16string& place, const std::vector<Secret>& keys) {
    Key here(place, Key::Missing::leave);
    for (const RegValueNode& value : here.values()) {
        const std::u16string path = place + u"\\" + value.name;
        Secret text;
        bool oldFormat = false;
        for (const Secret& key : keys) {
            if (openRecord(key, path, {}, value.data, text, oldFormat).failed() || oldFormat) continue;
            const std::vector<std::uint8_t> record = sealRecord(keys.front(), path, text);
            if (key != keys.front()) here.set(value.name, record.data(), REG_BINARY, record.size());
            break;
        }
    }
    for (const std::u16string& name : here.subkeys()) resealBelow(place + u"\\" + name, keys);
}

// Finds a record of the oldest kind, and where it stands.
Rc PasswordFile::readOldest(std::u16string_view node, std::u16string_view server, std::u16string_view value,
                            Secret& text, std::u16string& place) {
    std::vector<BYTE> record;
    for (const std::u16string_view below : {server, std::u16string_view()}) {
        place = placeOf(oldNodes, node, below);
        if (const Rc rc = readValue(place, value, record); rc != rc::noPassword)
            return rc.ok() ? openOldCipher(oldOwner(node), record, text) : rc;
    }
    ZAR_TRACE(TR_PASSWORD, "Registry record not found\n");
    return rc::noPassword;
}

// --- Node passwords ---

Rc PasswordFile::getPassword(std::u16string_view node, std::u16string_view server, Secret& text) {
    const std::lock_guard lock(mutex_);
    for (const std::u16string_view below : {server, std::u16string_view()})
        if (Rc rc = read(placeOf(nodes, node, below), password, node, text); rc != rc::noPassword) return rc;
    std::u16string oldPlace;
    if (Rc rc = readOldest(node, server, password, text, oldPlace); rc.failed()) return rc;
    if (write(placeOf(nodes, node, server), password, text).ok()) removeValue(oldPlace, password);
    return {};
}

bool PasswordFile::hasPassword(std::u16string_view node) {
    return std::ranges::any_of(std::array{nodes, oldNodes}, [&](std::u16string_view base) {
        std::vector<std::u16string> servers = Key(placeOf(base, node), Key::Missing::leave).subkeys();
        servers.emplace_back();
        return std::ranges::any_of(servers, [&](const std::u16string& server) {
            std::vector<BYTE> record;
            return readValue(placeOf(base, node, server), password, record).ok();
        });
    });
}

Rc PasswordFile::setPassword(std::u16string_view node, std::u16string_view server, const Secret& text) {
    const std::lock_guard lock(mutex_);
    return write(placeOf(nodes, node, server), password, text);
}

Rc PasswordFile::deletePassword(std::u16string_view node, std::u16string_view server) {
    const std::lock_guard lock(mutex_);
    for (const std::u16string& place :
         {placeOf(nodes, node, server), placeOf(oldNodes, node, server), placeOf(oldNodes, node)})
        removeValue(place, password);
    return {};
}

// --- A change that is under way ---

Rc PasswordFile::setPending(std::u16string_view node, std::u16string_view server, const Secret& text) {
    const std::lock_guard lock(mutex_);
    return write(placeOf(nodes, node, server), pending, text);
}

Rc PasswordFile::getPending(std::u16string_view node, std::u16string_view server, Secret& text) {
    const std::lock_guard lock(mutex_);
    return read(placeOf(nodes, node, server), pending, node, text);
}

Rc PasswordFile::promotePending(std::u16string_view node, std::u16string_view server) {
    const std::lock_guard lock(mutex_);
    const std::u16string place = placeOf(nodes, node, server);
    Secret text;
    if (Rc rc = read(place, pending, node, text); rc.failed()) return rc;
    if (Rc rc = write(place, password, text); rc.failed()) return rc;
    removeValue(place, pending);
    return {};
}

Rc PasswordFile::dropPending(std::u16string_view node, std::u16string_view server) {
    const std::lock_guard lock(mutex_);
    removeValue(placeOf(nodes, node, server), pending);
    return {};
}

// --- Keys of passwords ---

Rc PasswordFile::getKeyRecord(std::u16string_view node, std::u16string_view server, Secret& record) {
    const std::lock_guard lock(mutex_);
    return read(placeOf(nodes, node, server), keyRecord, node, record);
}

Rc PasswordFile::setKeyRecord(std::u16string_view node, std::u16string_view server, const Secret& record) {
    const std::lock_guard lock(mutex_);
    return write(placeOf(nodes, node, server), keyRecord, record);
}

void PasswordFile::followServer(std::u16string_view node, std::u16string_view server,
                                std::u16string_view address) {
    const std::lock_guard lock(mutex_);
    const std::u16string now = placeOf(nodes, node, server);
    Secret text, here, there;
    if (read(now, password, node, text) != rc::noPassword) return;
    if (read(placeOf(nodes, node, address), keyRecord, node, here).failed()) return;
    for (const std::u16string& name : Key(placeOf(nodes, node), Key::Missing::leave).subkeys()) {
        const std::u16string before = placeOf(nodes, node, name);
        if (read(before, password, node, text).failed() || read(before, keyRecord, node, there).failed() ||
            !(there == here))
            continue;
        (void)write(now, password, text);
        (void)write(now, keyRecord, here);
        for (const std::u16string_view key : {encrypt, encryptHere})
            if (read(now, key, node, text) == rc::noPassword && read(before, key, node, text).ok())
                (void)write(now, key, text);
        return;
    }
}

// --- Encryption keys ---

// None is no failure.
Rc PasswordFile::readKeys(std::u16string_view node, std::u16string_view server, bool migrate,
                          std::vector<Secret>& keys) {
    const std::u16string place = placeOf(nodes, node, server);
    Secret key;
    Rc rc = read(place, encrypt, node, key);
    if (rc == rc::noPassword) rc = read(placeOf(nodes, node), encrypt, node, key);
    const bool found = rc.ok();
    for (std::size_t number = 1; rc.ok(); ++number) {
        keys.push_back(key);
        rc = read(place, earlierKey(number), node, key);
    }
    if (found || rc != rc::noPassword) return rc == rc::noPassword ? Rc() : rc;

    std::u16string oldPlace;
    if (rc = readOldest(node, server, encrypt, key, oldPlace); rc.failed())
        return rc == rc::noPassword ? Rc() : rc;
    if (write(place, encryptOld, key).failed() || !migrate) return {};
    if (write(place, encrypt, key).failed()) return {};
    nlPrintf(2218, node, server);
    removeValue(oldPlace, encrypt);
    keys.push_back(key);
    return {};
}

Rc PasswordFile::readEncryptKeys(const KeyOwner& owner, bool migrate, std::vector<Secret>& keys) {
    const std::lock_guard lock(mutex_);
    std::vector<std::u16string> servers{owner.server};
    for (const std::u16string_view base : {oldNodes, nodes})
        for (std::u16string& server : Key(placeOf(base, owner.node), Key::Missing::leave).subkeys())
            if (std::ranges::none_of(servers, [&](const auto& known) { return StriCmp(known, server) == 0; }))
                servers.push_back(std::move(server));
    keys.clear();
    FirstFailure failure;
    for (const std::u16string& server : servers) failure.note(readKeys(owner.node, server, migrate, keys));
    if (keys.empty() && failure.result().ok())
        failure.note(readOnlyKey(std::bind_front(&PasswordFile::readKeys, this), keys));
    ZAR_TRACE(TR_PASSWORD, "found %d encryption keys\n", keys.size());
    // Earlier versions have kept them by a key that may lie readable in older backups.
    std::vector<BYTE> mark;
    if (!keys.empty() && readValue(nodes, keyReplaced, mark) == rc::noPassword) (void)replaceKey();
    return keys.empty() && failure.result().ok() ? Rc(rc::noPassword) : failure.result();
}

Rc PasswordFile::writeEncryptKey(const KeyOwner& owner, const Secret& key) {
    const std::lock_guard lock(mutex_);
    if (const Rc rc = replaceKey(); rc.failed()) return rc;
    return write(placeOf(nodes, owner.node, owner.server), encrypt, key);
}

Rc PasswordFile::readServersKey(const KeyOwner& owner, Secret& key) {
    const std::lock_guard lock(mutex_);
    return read(placeOf(nodes, owner.node, owner.server), encryptHere, owner.node, key);
}

Rc PasswordFile::writeServersKey(const KeyOwner& owner, const Secret& key) {
    const std::lock_guard lock(mutex_);
    if (const Rc rc = replaceKey(); rc.failed()) return rc;
    return write(placeOf(nodes, owner.node, owner.server), encryptHere, key);
}

Rc PasswordFile::readSalt(SealSalt& salt) {
    const std::lock_guard lock(mutex_);
    if (!salt_) {
        Secret bytes;
        if (const Rc rc = installationKey(directory_ + u"krvlocal.key", bytes); rc.failed()) return rc;
        Sha256Value value;
        const Rc rc =
            Digest(DigestType::sha256).of({bytesOf("salt of sealed data"), bytes.revealBytes()}, value);
        if (rc.failed()) return rc;
        std::copy_n(value.begin(), salt_.emplace().salt.size(), salt_->salt.begin());
    }
    salt = *salt_;
    return {};
}

Rc PasswordFile::changeEncryptKey(const KeyOwner& owner, const Secret& key) {
    const std::lock_guard lock(mutex_);
    if (const Rc rc = replaceKey(); rc.failed()) return rc;
    const std::u16string place = placeOf(nodes, owner.node, owner.server);
    std::vector<Secret> before;
    if (const Rc rc = readKeys(owner.node, owner.server, false, before); rc.failed()) return rc;
    if (before.empty()) {
        const Rc rc = readOnlyKey(std::bind_front(&PasswordFile::readKeys, this), before);
        if (rc.failed()) return rc;
        for (std::size_t number = 1; number <= before.size(); ++number)
            if (const Rc written = write(place, earlierKey(number), before[number - 1]); written.failed())
                return written;
    } else if (std::find(before.begin() + 1, before.end(), before.front()) == before.end() &&
               before.front() != key) {
        if (const Rc rc = write(place, earlierKey(before.size()), before.front()); rc.failed()) return rc;
    }
    return write(place, encrypt, key);
}

// --- Logins of other systems ---

Rc PasswordFile::getLogin(StoredKind kind, std::u16string_view entity, StoredLogin& login) {
    if (entityName(kind).empty()) return rc::storedKindUnknown;
    const std::lock_guard lock(mutex_);
    const std::u16string place = entity.empty() ? u"" : placeOf(nodes, entityName(kind), entity);
    const auto userId = place.empty() ? std::nullopt : registryText(HKEY_LOCAL_MACHINE, place, userIdValue);
    if (!userId || userId->size() > longestUserId) return rc::noPassword;
    if (Rc rc = read(place, password, entity, login.password); rc.failed()) return rc;
    login.userId = *userId;
    return {};
}

Rc PasswordFile::setLogin(StoredKind kind, std::u16string_view entity, const StoredLogin& login) {
    if (entityName(kind).empty()) return rc::storedKindUnknown;
    if (login.userId.size() > longestUserId) return rc::refused;
    const std::lock_guard lock(mutex_);
    const std::u16string place = entity.empty() ? u"" : placeOf(nodes, entityName(kind), entity);
    if (Rc rc = write(place, password, login.password); rc.failed()) return rc;
    Key key(place, Key::Missing::make);
    const std::size_t size = (login.userId.size() + 1) * sizeof(char16_t);
    return key.set(userIdValue, login.userId.c_str(), REG_SZ, size) ? rc::success : rc::refused;
}

Rc PasswordFile::deleteLogin(StoredKind kind, std::u16string_view entity) {
    if (entityName(kind).empty()) return rc::storedKindUnknown;
    const std::lock_guard lock(mutex_);
    const std::u16string place = entity.empty() ? u"" : placeOf(nodes, entityName(kind), entity);
    DWORD error = 0;
    const bool removed = !place.empty() && deleteRegKey(HKEY_LOCAL_MACHINE, place, error);
    return removed ? rc::success : rc::noPassword;
}

// --- This installation's own secret ---

Rc PasswordFile::localPassword(Secret& text) {
    Secret bytes;
    if (Rc rc = installationKey(directory_ + u"krvlocal.key", bytes); rc.failed()) return rc;
    std::string digits = BytesToHexStr(bytes.revealBytes());
    text = Secret(digits);
    wipe(digits.data(), digits.size());
    return {};
}

// --- The lock ---

Rc PasswordFileLock::lock() {
    using namespace std::chrono_literals;
    PasswordFile* file = current<PasswordFile>();
    if (!file || file_) return {};
    int tries = testFlag(TEST_MAXRETRIESLOCK) ? testFlagNumber(TEST_MAXRETRIESLOCK) : 1500;
    for (; !file->take(); --tries) {
        if (tries <= 0) {
            ZAR_TRACE(TR_PASSWORD, "failed to lock the password file.\n");
            return rc::passwordStoreLocked;
        }
        if (Rc rc = psThreadDelay(100ms); rc.failed()) return rc;
    }
    file_ = file;
    return {};
}

void PasswordFileLock::unlock() {
    if (file_) file_->giveBack();
    file_ = nullptr;
}

bool PasswordFile::take() {
    if (!lockHolder_.try_lock()) return false;
    if (lockDepth_ > 0 || takeFile()) {
        ++lockDepth_;
        return true;
    }
    lockHolder_.unlock();
    return false;
}

// The one who had the lock before removes its file: what was locked must still be there.
bool PasswordFile::takeFile() {
    const std::u16string path = directory_ + u"krvpswd.lck";
    if (lockFile_.open(path).ok() && lockFile_.lock(psLockFile::Wait::no).ok() && lockFile_.isAt(path))
        return true;
    lockFile_.close();
    return false;
}

void PasswordFile::giveBack() {
    if (--lockDepth_ == 0) {
        DeleteFileW((directory_ + u"krvpswd.lck").c_str());
        lockFile_.close();
    }
    lockHolder_.unlock();
}

}  // namespace zar
