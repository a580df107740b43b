/*
 * Keeps hives in memory as trees of keys and lets callers walk and change them through handles.
 * OROpenHive or ORCreateHive supplies a tree, the other calls work on it, and no change reaches a
 * file before ORSaveHive writes the whole. Calls that use a key first pass their handle through
 * keyOf, then look up names without regard to case and copy results out through the give helpers.
 * Subkeys must stay sorted by folded name, because the lookup is a binary search; values are
 * searched one by one, and new ones go to the end.
 */
#include "platform/registry/hives/offline_registry.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/handles.h"
#include "platform/registry/hives/hive_file.h"
#include "platform/text/buffers.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/time.h"

namespace zar {
namespace {

// What a handle stands for. It shares ownership of both, so the tree lives until the last handle
// into it is closed, and a deleted key as long as somebody has it open.
class OfflineKey final : public KernelObject {
public:
    OfflineKey(std::shared_ptr<Hive> hive, std::shared_ptr<HiveKey> key)
        : hive(std::move(hive)), key(std::move(key)) {}

    // Lets ORSaveHive write the whole hive from a handle to whichever key.
    const std::shared_ptr<Hive> hive;
    const std::shared_ptr<HiveKey> key;
};

// Null becomes the empty name: as a path it leads to the key itself, as a value name to the
// unnamed value.
std::u16string_view given(const WCHAR* text) {
    return text ? std::u16string_view(text) : std::u16string_view();
}

// Gives the first subkey whose folded name is not less than the wanted one. That is also where a
// new key belongs, so callers must compare names before they take it as found: with Alpha and
// Gamma there, "beta" gives Gamma's place.
auto placeOf(HiveKey& key, std::u16string_view name) {
    return std::ranges::lower_bound(key.keys, folded(name), {},
                                    [](const auto& one) { return folded(one->name); });
}

// Gives the end of the values when there is none of that name.
auto valueOf(HiveKey& key, std::u16string_view name) {
    return std::ranges::find(key.values, folded(name), [](const HiveValue& one) { return folded(one.name); });
}

// Goes down one level for each part of the path. An empty path gives the key it started from, and
// a part that is not there gives null, which also ends the loop.
std::shared_ptr<HiveKey> find(std::shared_ptr<HiveKey> key, std::u16string_view path) {
    while (key && !path.empty()) {
        const std::u16string_view name = takePart(path, u'\\');
        const auto place = placeOf(*key, name);
        const bool isThere = place != key->keys.end() && folded((*place)->name) == folded(name);
        key = isThere ? *place : nullptr;
    }
    return key;
}

// The key behind a handle, for who reads or changes it.
DWORD keyOf(ORHKEY handle, OfflineKey*& key) {
    // The pointer is borrowed from the handle's object, so it must not be used once the handle is
    // closed.
    key = objectOf<OfflineKey>(handle);
    if (!key) return ERROR_INVALID_HANDLE;
    // Another handle may have deleted the key meanwhile, so this is asked anew in each call.
    return key->key->isDeleted ? ERROR_KEY_DELETED : 0;
}

DWORD open(std::shared_ptr<Hive> hive, std::shared_ptr<HiveKey> key, ORHKEY* handle) {
    *handle = openHandle(std::make_shared<OfflineKey>(std::move(hive), std::move(key)));
    // No handle means that there is no room for one more; the key object just made goes away
    // again.
    return *handle ? 0 : ERROR_TOO_MANY_OPEN_FILES;
}

DWORD linuxPathOf(const WCHAR* file, std::string& path) {
    if (!file) return ERROR_INVALID_PARAMETER;
    const LinuxPath found(file);
    path = found.view();
    return found.error();
}

// Tells the full length in size, whether or not the bytes fit. For 10 bytes and a room of 4, size
// becomes 10, nothing is copied and the answer is ERROR_MORE_DATA. A null room only asks for the
// length and succeeds.
DWORD giveBytes(std::span<const BYTE> bytes, void* room, DWORD* size) {
    // Must be read before size is overwritten. Without a room, what the caller left in size does
    // not count.
    const DWORD had = room ? *size : 0;
    *size = static_cast<DWORD>(bytes.size());
    if (!room) return 0;
    if (had < bytes.size()) return ERROR_MORE_DATA;
    // An empty span may have a null pointer, which memcpy must not get even for zero bytes.
    if (!bytes.empty()) std::memcpy(room, bytes.data(), bytes.size());
    return 0;
}

// A null size means that the caller does not want the name, which counts as success.
DWORD giveName(std::u16string_view name, WCHAR* room, DWORD* size) {
    return !size || giveCounted(name, room, *size, ERROR_MORE_DATA) ? 0 : ERROR_MORE_DATA;
}

// The type is given even when the data does not fit. With a null size the data is left out
// altogether.
DWORD giveValue(const HiveValue& value, DWORD* type, void* data, DWORD* size) {
    if (type) *type = value.type;
    return size ? giveBytes(value.data, data, size) : 0;
}

// Sets the time that ORQueryInfoKey and OREnumKey report. A key counts as changed when its values,
// its protection or its list of subkeys change, not when something deeper does.
void change(HiveKey& key) {
    key.written = theClock().wall();
}

// The largest size that a DWORD can tell, one byte less than 4 GiB.
constexpr std::size_t longestHive = 0xFFFFFFFF;

}  // namespace
}  // namespace zar

using namespace zar;

void ORGetVersion(DWORD* major, DWORD* minor) {
    *major = 1;
    *minor = 0;
}

DWORD OROpenHive(const WCHAR* file, ORHKEY* result) {
    std::string path, content;
    if (const DWORD error = linuxPathOf(file, path)) return error;
    struct stat facts;
    // Looks at the size first, so that a file too large is turned away before it is loaded. When
    // stat fails, the read below finds the error to answer.
    if (stat(path.c_str(), &facts) == 0 &&
        (facts.st_size == 0 || static_cast<std::uint64_t>(facts.st_size) > longestHive))
        return ERROR_BADDB;
    if (const DWORD error = readWholeFile(path, content)) return error;
    auto hive = std::make_shared<Hive>();
    const std::span bytes(reinterpret_cast<const BYTE*>(content.data()), content.size());
    if (const DWORD error = readHive(bytes, *hive)) return error;
    return open(hive, hive->top, result);
}

DWORD ORCreateHive(ORHKEY* result) {
    auto hive = std::make_shared<Hive>();
    // Keys made below take over their parent's protection, so the top must have one to hand down.
    hive->top->protection = std::make_shared<const std::vector<BYTE>>(ownerOnlySecurity());
    change(*hive->top);
    return open(hive, hive->top, result);
}

// Closes just this handle. Handles to keys of the hive stay usable, and unsaved changes are lost
// with the last of them.
DWORD ORCloseHive(ORHKEY hive) {
    return ORCloseKey(hive);
}

DWORD ORSaveHive(ORHKEY hive, const WCHAR* file, DWORD major, DWORD minor) {
    OfflineKey* key = nullptr;
    std::string path;
    if (const DWORD error = keyOf(hive, key)) return error;
    // Only the major number is checked; the minor one matters just for 5, below.
    if (major < 5 || major > 10) return ERROR_INVALID_PARAMETER;
    if (const DWORD error = linuxPathOf(file, path)) return error;
    if (access(path.c_str(), F_OK) == 0) return ERROR_ALREADY_EXISTS;
    // 5.0 alone gets the older format; 5.1 and 6.1 both get the newer one.
    const bool isOld = major == 5 && minor == 0;
    const std::vector<BYTE> bytes = writeHive(*key->hive, isOld ? HiveFormat::before51 : HiveFormat::from51);
    // Mode 0600: only the owner may read or write the saved hive.
    return replaceFile(path, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}, 0600);
}

DWORD OROpenKey(ORHKEY above, const WCHAR* path, ORHKEY* result) {
    OfflineKey* from = nullptr;
    if (const DWORD error = keyOf(above, from)) return error;
    // With a null path this gives a second handle to the same key.
    std::shared_ptr<HiveKey> key = find(from->key, given(path));
    return key ? open(from->hive, std::move(key), result) : ERROR_FILE_NOT_FOUND;
}

DWORD ORCloseKey(ORHKEY key) {
    return CloseHandle(key) ? 0 : ERROR_INVALID_HANDLE;
}

// Opens the path and makes the keys that are missing on the way. The class and the protection
// given go only to the last key, and only when it is new; a key that exists keeps its own. The
// options are not used.
DWORD ORCreateKey(ORHKEY above, const WCHAR* path, const WCHAR* className, DWORD, SecurityBytes protection,
                  ORHKEY* result, DWORD* disposition) {
    constexpr DWORD created = 1, opened = 2;
    OfflineKey* from = nullptr;
    if (const DWORD error = keyOf(above, from)) return error;
    std::shared_ptr<HiveKey> key = from->key;
    DWORD done = opened;
    for (std::u16string_view rest = given(path); !rest.empty();) {
        const std::u16string_view name = takePart(rest, u'\\');
        // Keys made for the parts before an empty one stay in the tree.
        if (name.empty()) return ERROR_INVALID_PARAMETER;
        // The name holds no backslash, so this looks one level down only.
        std::shared_ptr<HiveKey> next = find(key, name);
        if (!next) {
            next = std::make_shared<HiveKey>();
            next->name = name;
            // Shares the parent's descriptor instead of copying it. The vector is const, and
            // ORSetKeySecurity puts a new one in its place, so a later change to the parent does
            // not reach this key.
            next->protection = key->protection;
            if (rest.empty()) {
                next->className = given(className);
                if (!protection.empty())
                    next->protection =
                        std::make_shared<const std::vector<BYTE>>(protection.begin(), protection.end());
            }
            change(*next);
            change(*key);
            // Inserting at the lower bound keeps the order that placeOf searches by.
            key->keys.insert(placeOf(*key, name), next);
            // Once one key is new, those below it are new as well, so this tells truly whether the
            // last one was made.
            done = created;
        }
        key = std::move(next);
    }
    if (disposition) *disposition = done;
    return open(from->hive, std::move(key), result);
}

DWORD ORDeleteKey(ORHKEY above, const WCHAR* path) {
    OfflineKey* from = nullptr;
    if (const DWORD error = keyOf(above, from)) return error;
    const std::u16string_view whole = given(path);
    // "A\\B\\C" splits into the parent "A\\B" and the key C. Without a backslash the parent is the
    // handle's own key.
    const std::size_t slash = whole.rfind(u'\\');
    const std::shared_ptr<HiveKey> parent =
        find(from->key, slash == whole.npos ? std::u16string_view() : whole.substr(0, slash));
    const std::shared_ptr<HiveKey> key = find(from->key, whole);
    if (!key) return ERROR_FILE_NOT_FOUND;
    // An empty path names the handle's own key, whose parent cannot be reached from here.
    if (key == from->key) return ERROR_INVALID_PARAMETER;
    if (!key->keys.empty()) return ERROR_KEY_HAS_CHILDREN;
    // Tells the handles that still hold the key. No keys are left below it, so one mark is enough.
    key->isDeleted = true;
    std::erase(parent->keys, key);
    change(*parent);
    return 0;
}

// Name and class lengths count UTF-16 units without an ending zero; the value and protection sizes
// count bytes.
DWORD ORQueryInfoKey(ORHKEY handle, WCHAR* className, DWORD* classSize, ORKeyInfo* info) {
    OfflineKey* found = nullptr;
    if (const DWORD error = keyOf(handle, found)) return error;
    const HiveKey& key = *found->key;
    const auto size = [](const auto& container) { return static_cast<DWORD>(container.size()); };
    ORKeyInfo facts{.keys = size(key.keys), .values = size(key.values), .written = fileTime(key.written)};
    for (const auto& child : key.keys) {
        facts.longestKey = std::max(facts.longestKey, size(child->name));
        facts.longestClass = std::max(facts.longestClass, size(child->className));
    }
    for (const HiveValue& value : key.values) {
        facts.longestValueName = std::max(facts.longestValueName, size(value.name));
        facts.longestValue = std::max(facts.longestValue, size(value.data));
    }
    if (key.protection) facts.protection = size(*key.protection);
    // Filled before the class name is copied, so the facts arrive even when that answers
    // ERROR_MORE_DATA.
    if (info) *info = facts;
    return giveName(key.className, className, classSize);
}

DWORD OREnumKey(ORHKEY handle, DWORD index, WCHAR* name, DWORD* size, WCHAR* className, DWORD* classSize,
                FILETIME* written) {
    OfflineKey* key = nullptr;
    if (const DWORD error = keyOf(handle, key)) return error;
    // The index follows the sorted order and shifts with every key made or deleted: once key 0 is
    // gone, the former key 1 answers to 0. To delete while listing, go from the last to the first.
    if (index >= key->key->keys.size()) return ERROR_NO_MORE_ITEMS;
    const HiveKey& one = *key->key->keys[index];
    if (written) *written = fileTime(one.written);
    const DWORD error = giveName(one.name, name, size);
    // When the name does not fit, the class is not given and its size stays as it was.
    return error ? error : giveName(one.className, className, classSize);
}

DWORD ORGetKeySecurity(ORHKEY handle, BYTE* descriptor, DWORD* size) {
    OfflineKey* key = nullptr;
    if (const DWORD error = keyOf(handle, key)) return error;
    const HiveKey::Protection& protection = key->key->protection;
    // A key without protection gives zero bytes and success.
    return giveBytes(protection ? SecurityBytes(*protection) : SecurityBytes(), descriptor, size);
}

DWORD ORSetKeySecurity(ORHKEY handle, SecurityBytes descriptor) {
    OfflineKey* key = nullptr;
    if (const DWORD error = keyOf(handle, key)) return error;
    if (!IsValidSecurityDescriptor(descriptor)) return ERROR_INVALID_SECURITY_DESCR;
    // Keys below may share the old descriptor, so it is replaced and not changed.
    key->key->protection = std::make_shared<const std::vector<BYTE>>(descriptor.begin(), descriptor.end());
    change(*key->key);
    return 0;
}

DWORD ORGetVirtualFlags(ORHKEY handle, DWORD* flags) {
    OfflineKey* key = nullptr;
    if (const DWORD error = keyOf(handle, key)) return error;
    *flags = key->key->virtualFlags;
    return 0;
}

DWORD ORSetVirtualFlags(ORHKEY handle, DWORD flags) {
    OfflineKey* key = nullptr;
    if (const DWORD error = keyOf(handle, key)) return error;
    // Keeps the low 16 bits: 0x10002 is stored as 2. The time of writing stays as it is.
    key->key->virtualFlags = static_cast<WORD>(flags);
    return 0;
}

DWORD ORDeleteValue(ORHKEY handle, const WCHAR* name) {
    OfflineKey* key = nullptr;
    if (const DWORD error = keyOf(handle, key)) return error;
    const auto value = valueOf(*key->key, given(name));
    if (value == key->key->values.end()) return ERROR_FILE_NOT_FOUND;
    // Later values move up by one, which shifts the indexes that OREnumValue takes.
    key->key->values.erase(value);
    change(*key->key);
    return 0;
}

DWORD ORGetValue(ORHKEY handle, const WCHAR* path, const WCHAR* name, DWORD* type, void* data, DWORD* size) {
    OfflineKey* from = nullptr;
    if (const DWORD error = keyOf(handle, from)) return error;
    // The path is looked up from the handle's key; null reads a value of that key itself.
    const std::shared_ptr<HiveKey> key = find(from->key, given(path));
    if (!key) return ERROR_FILE_NOT_FOUND;
    const auto value = valueOf(*key, given(name));
    return value == key->values.end() ? ERROR_FILE_NOT_FOUND : giveValue(*value, type, data, size);
}

DWORD ORSetValue(ORHKEY handle, const WCHAR* name, DWORD type, const BYTE* data, DWORD size) {
    OfflineKey* found = nullptr;
    if (const DWORD error = keyOf(handle, found)) return error;
    HiveKey& key = *found->key;
    auto value = valueOf(key, given(name));
    // A new value goes to the end; insert may move the others, so its result replaces the old
    // iterator. A value that exists keeps the spelling of its name and gets a new type and data.
    if (value == key.values.end()) value = key.values.insert(value, {std::u16string(given(name)), 0, {}});
    value->type = type;
    value->data.assign(data, data + size);
    change(key);
    return 0;
}

DWORD OREnumValue(ORHKEY handle, DWORD index, WCHAR* name, DWORD* nameSize, DWORD* type, BYTE* data,
                  DWORD* size) {
    OfflineKey* key = nullptr;
    if (const DWORD error = keyOf(handle, key)) return error;
    if (index >= key->key->values.size()) return ERROR_NO_MORE_ITEMS;
    const HiveValue& value = key->key->values[index];
    // The name goes first: when it does not fit, neither type nor data is given.
    const DWORD error = giveName(value.name, name, nameSize);
    return error ? error : giveValue(value, type, data, size);
}
