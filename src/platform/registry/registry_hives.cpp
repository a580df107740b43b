#include "platform/registry/registry_hives.h"

#include <unistd.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/parts.h"

namespace zar {
namespace {

constexpr std::u16string_view hiveName = u"HIVE";
// What waits for the next start: the key's path, with the file for its old hive, and the new hive itself.
constexpr std::u16string_view waiting = u"HKEY_LOCAL_MACHINE\\REPLACED";

std::unique_ptr<RegistryKey> copyOf(const RegistryKey& key) {
    auto copy = std::make_unique<RegistryKey>();
    copy->name = key.name;
    copy->values = key.values;
    for (const auto& [name, child] : key.keys) copy->keys[name] = copyOf(*child);
    return copy;
}

DWORD writeHive(const RegistryKey& key, const std::string& file) {
    RegistryKey hive;
    std::unique_ptr<RegistryKey> top = copyOf(key);
    top->name = hiveName;
    hive.keys[std::u16string(hiveName)] = std::move(top);
    return replaceFile(file, writeRegistry(hive), 0600);
}

// Under the name that it shall have.
DWORD parseHive(std::string_view text, std::u16string_view name, std::unique_ptr<RegistryKey>& key) {
    RegistryKey hive;
    if (text.empty() || !readRegistry(text, hive)) return ERROR_BADDB;
    const auto top = hive.keys.find(std::u16string(hiveName));
    if (top == hive.keys.end()) return ERROR_BADDB;
    key = std::move(top->second);
    key->name = name;
    return 0;
}

DWORD readHive(const std::string& file, std::u16string_view name, std::unique_ptr<RegistryKey>& key) {
    std::string text;
    const DWORD error = readWholeFile(file, text);
    return error ? error : parseHive(text, name, key);
}

struct Place {
    explicit Place(std::u16string_view path)
        : above(path.substr(0, std::min(path.rfind(u'\\'), path.size()))),
          name(path.substr(std::min(above.size() + 1, path.size()))) {}
    std::u16string_view above, name;
};

DWORD put(RegistryKey& root, std::u16string_view path, std::unique_ptr<RegistryKey> key) {
    const Place place(path);
    RegistryKey* const above = findKey(root, place.above, false);
    if (!above || place.name.empty()) return ERROR_FILE_NOT_FOUND;
    above->keys[registryName(place.name)] = std::move(key);
    return 0;
}

std::string linuxFile(const WCHAR* file, DWORD& error) {
    const LinuxPath path(file ? std::u16string_view(file) : std::u16string_view());
    error = file ? path.error() : ERROR_INVALID_PARAMETER;
    return std::string(path.view());
}

// Files of the hives that this process has loaded, by their keys.
struct Loaded {
    std::mutex mutex;
    std::map<std::u16string, std::string> files;
};
Loaded& loaded() {
    static auto* const instance = new Loaded;
    return *instance;
}

void replaceOne(RegistryKey& root, const RegistryValue& value) {
    const std::string text(value.data.begin(), value.data.end());
    std::string_view read = text;
    const std::string written(takePart(read, '\0'));
    const RegistryKey* const before = findKey(root, value.name, false);
    std::unique_ptr<RegistryKey> hive;
    if (!before || parseHive(read, before->name, hive) || writeHive(*before, written)) return;
    static_cast<void>(put(root, value.name, std::move(hive)));
}

}  // namespace

void replaceRegistryKeys() {
    const auto isWaiting = [](RegistryKey& root) -> DWORD {
        return findKey(root, waiting, false) ? 0 : ERROR_FILE_NOT_FOUND;
    };
    if (lookIntoRegistry(isWaiting)) return;
    static_cast<void>(changeRegistry([](RegistryKey& root) -> DWORD {
        const RegistryKey* const list = findKey(root, waiting, false);
        if (!list) return ERROR_FILE_NOT_FOUND;
        const std::unique_ptr<RegistryKey> all = copyOf(*list);
        const Place place(waiting);
        for (const auto& [name, value] : all->values) replaceOne(root, value);
        if (RegistryKey* const above = findKey(root, place.above, false))
            above->keys.erase(registryName(place.name));
        return 0;
    }));
}

}  // namespace zar

using namespace zar;

LONG RegSaveKeyW(HKEY key, const WCHAR* file, const void*) {
    DWORD error = 0;
    const std::string path = linuxFile(file, error);
    if (error) return static_cast<LONG>(error);
    if (access(path.c_str(), F_OK) == 0) return ERROR_ALREADY_EXISTS;
    const std::u16string name = registryPathOf(key, {});
    return static_cast<LONG>(lookIntoRegistry([&](RegistryKey& root) -> DWORD {
        const RegistryKey* const found = name.empty() ? nullptr : findKey(root, name, false);
        return found ? writeHive(*found, path) : ERROR_FILE_NOT_FOUND;
    }));
}

LONG RegLoadKeyW(HKEY root, const WCHAR* name, const WCHAR* file) {
    DWORD error = 0;
    const std::string path = linuxFile(file, error);
    std::unique_ptr<RegistryKey> hive;
    if (!error) error = readHive(path, name, hive);
    const std::u16string key = registryPathOf(root, name);
    if (!error) error = changeRegistry([&](RegistryKey& top) { return put(top, key, std::move(hive)); });
    if (error) return static_cast<LONG>(error);
    const std::lock_guard lock(loaded().mutex);
    loaded().files[registryName(key)] = path;
    return 0;
}

LONG RegUnLoadKeyW(HKEY root, const WCHAR* name) {
    const std::u16string key = registryPathOf(root, name);
    std::string file;
    {
        const std::lock_guard lock(loaded().mutex);
        const auto found = loaded().files.find(registryName(key));
        if (found == loaded().files.end()) return ERROR_INVALID_PARAMETER;
        file = found->second;
        loaded().files.erase(found);
    }
    return static_cast<LONG>(changeRegistry([&](RegistryKey& top) -> DWORD {
        const Place place(key);
        const RegistryKey* const hive = findKey(top, key, false);
        RegistryKey* const above = findKey(top, place.above, false);
        if (!hive || !above) return ERROR_FILE_NOT_FOUND;
        if (const DWORD error = writeHive(*hive, file)) return error;
        above->keys.erase(registryName(place.name));
        return 0;
    }));
}

LONG RegReplaceKeyW(HKEY root, const WCHAR* name, const WCHAR* newFile, const WCHAR* oldFile) {
    DWORD error = 0, oldError = 0;
    const std::string now = linuxFile(newFile, error), before = linuxFile(oldFile, oldError);
    if (error || oldError) return static_cast<LONG>(error ? error : oldError);
    const std::u16string key = registryPathOf(root, name);
    std::unique_ptr<RegistryKey> hive;
    std::string text;
    error = readWholeFile(now, text);
    if (!error) error = parseHive(text, name, hive);
    if (error) return static_cast<LONG>(error);
    return static_cast<LONG>(changeRegistry([&](RegistryKey& top) -> DWORD {
        if (key.empty() || !findKey(top, key, false)) return ERROR_FILE_NOT_FOUND;
        RegistryValue& value = findKey(top, waiting, true)->values[registryName(key)];
        text.insert(0, before + '\0');
        value = {key, REG_BINARY, {text.begin(), text.end()}};
        return 0;
    }));
}
