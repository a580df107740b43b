#include "platform/registry/registry.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <mutex>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/processes/handles.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry_file.h"
#include "platform/registry/registry_hives.h"
#include "platform/system_info.h"

namespace zar {
namespace {

// What a file is told by: every writer puts a new one in place of the old.
struct Stamp {
    ino_t file = 0;
    off_t size = 0;
    std::int64_t written = 0;
    friend bool operator==(const Stamp&, const Stamp&) = default;
};

// The registry of the current machine as this process last saw it. Without a machine
// it lives in memory.
class Store {
public:
    // Shows the newest state to a function that answers a Win32 error.
    DWORD read(auto look) {
        const std::lock_guard lock(mutex_);
        const DWORD error = refresh();
        return error ? error : look(*root_);
    }

    // Lets a function change the newest state and brings that to disk. Other processes
    // wait meanwhile. On an error nothing has changed.
    DWORD write(auto change) {
        const std::lock_guard lock(mutex_);
        const Machine* machine = current<Machine>();
        Descriptor others;
        if (machine) {
            others = lockOf(machine->file("registry"));
            if (!others.open()) return errorFromErrno(errno);
            if (tidiedBy_ != getpid()) removeHalfWritten(*machine);
            tidiedBy_ = getpid();
        }
        DWORD error = refresh();
        if (!error) error = change(*root_);
        // Somebody may yet make out what it had.
        if (!error && machine && isDamaged_) (void)rename(path_.c_str(), (path_ + "-damaged").c_str());
        if (!error && machine) error = replaceFile(path_, writeRegistry(*root_), 0600);
        if (error || stampOfFile(stamp_)) loaded_ = false;
        return error;
    }

    // Of this machine, if this process has ever found it so.
    std::string damagedFile() {
        const std::lock_guard lock(mutex_);
        return damagedFile_;
    }

private:
    DWORD refresh() {
        const Machine* machine = current<Machine>();
        const std::string path = machine ? machine->file("registry") : std::string();
        if (path != path_) {
            path_ = path;
            loaded_ = false;
            tidiedBy_ = 0;
        }
        Stamp stamp;
        if (const DWORD error = stampOfFile(stamp)) return error;
        if (loaded_ && stamp == stamp_) return 0;
        auto root = std::make_unique<RegistryKey>();
        isDamaged_ = false;
        if (stamp == Stamp()) {
            install(*root, directoryOfMachine());
        } else {
            std::string text;
            if (const DWORD error = readWholeFile(path_, text)) return error;
            isDamaged_ = !readRegistry(text, *root);
            if (isDamaged_) damagedFile_ = path_;
            // What stands before the damage counts. Without the rest programs run, and can bring it back.
            if (isDamaged_) install(*root, directoryOfMachine());
            followMachine(*root);
        }
        root_ = std::move(root);
        stamp_ = stamp;
        loaded_ = true;
        return 0;
    }

    // Empty where there is none. One that can't be looked at now is no new one: that would take its place,
    // with all its passwords and keys.
    DWORD stampOfFile(Stamp& stamp) const {
        struct stat facts;
        stamp = {};
        if (path_.empty()) return 0;
        if (stat(path_.c_str(), &facts) != 0)
            return errno == ENOENT || errno == ENOTDIR || errno == EACCES ? 0 : errorFromErrno(errno);
        stamp = {facts.st_ino, facts.st_size, facts.st_mtim.tv_sec * 1'000'000'000 + facts.st_mtim.tv_nsec};
        return 0;
    }

    // Files that a killed process was writing beside the registry. Only the holder of the
    // lock writes one.
    static void removeHalfWritten(const Machine& machine) {
        constexpr std::string_view start = "registry.";
        std::error_code error;
        for (const std::string& name : namesIn(machine.directory(), error))
            if (name.starts_with(start) && name.size() == start.size() + 6)
                unlink((machine.directory() + '/' + name).c_str());
    }

    static std::u16string directoryOfMachine() {
        const Machine* machine = current<Machine>();
        std::u16string directory = machine ? pathMap().toWindows(machine->directory()) : std::u16string();
        if (directory.empty()) directory = u"C:\\ProgramData\\VELK";
        if (directory.back() == u'\\') directory.pop_back();
        return directory;
    }

    static std::vector<BYTE> bytesOf(const std::u16string& text) {
        std::vector<BYTE> bytes;
        for (const char16_t unit : text + u'\0') {
            bytes.push_back(static_cast<BYTE>(unit));
            bytes.push_back(static_cast<BYTE>(unit >> 8));
        }
        return bytes;
    }

    static constexpr std::u16string_view productKey =
        u"HKEY_LOCAL_MACHINE\\" ZAR_PRODUCT_KEY u"\\BackupClient";
    static constexpr std::u16string_view hiveListKey =
        u"HKEY_LOCAL_MACHINE\\SYSTEM\\CurrentControlSet\\Control\\hivelist";
    static constexpr std::u16string_view notToBackupKey =
        u"HKEY_LOCAL_MACHINE\\SYSTEM\\CurrentControlSet\\Control\\BackupRestore\\FilesNotToBackup";

    static std::u16string workingFilesIn(const std::u16string& directory) {
        // What changes while a backup runs. Named streams travel with the files that have them.
        std::u16string working;
        for (const char16_t* name :
             {u"\\*.log", u"\\*.lock", u"\\*.krvDB", u"\\streams\\* /s", u"\\velk.sys\\* /s"})
            working += directory + name + u'\0';
        return working;
    }

    // What installing the product would have written.
    static void install(RegistryKey& root, const std::u16string& directory) {
        const auto put = [&](std::u16string_view key, std::u16string_view name, DWORD type,
                             const std::u16string& text) {
            findKey(root, key, true)->values[registryName(name)] = {std::u16string(name), type,
                                                                    bytesOf(text)};
        };
        put(productKey, u"Path", REG_SZ, directory);
        put(hiveListKey, u"\\REGISTRY\\MACHINE\\SOFTWARE", REG_SZ, u"\\config\\software");
        put(hiveListKey, u"\\REGISTRY\\MACHINE\\SYSTEM", REG_SZ, u"\\config\\system");
        put(notToBackupKey, u"Working files", REG_MULTI_SZ, workingFilesIn(directory));
    }

    // The machine's directory may have moved with all that is in it. What somebody else has
    // written there stays.
    static void followMachine(RegistryKey& root) {
        const auto find = [&](std::u16string_view key, std::u16string_view name) -> const RegistryValue* {
            const RegistryKey* const found = findKey(root, key, false);
            if (!found) return nullptr;
            const auto value = found->values.find(registryName(name));
            return value == found->values.end() ? nullptr : &value->second;
        };
        const RegistryValue* const path = find(productKey, u"Path");
        const RegistryValue* const working = find(notToBackupKey, u"Working files");
        if (!path || !working) return;
        std::u16string before;
        for (std::size_t i = 0; i + 3 < path->data.size(); i += 2)
            before += static_cast<char16_t>(path->data[i] | path->data[i + 1] << 8);
        const std::u16string now = directoryOfMachine();
        if (before != now && working->data == bytesOf(workingFilesIn(before))) install(root, now);
    }

    std::mutex mutex_;
    std::string path_;
    Stamp stamp_;
    bool loaded_ = false, isDamaged_ = false;
    std::string damagedFile_;
    pid_t tidiedBy_ = 0;  // the process that looked for half-written files; not one that it forked
    std::unique_ptr<RegistryKey> root_;
};

Store& store() {
    static auto* const instance = new Store;
    return *instance;
}

// An open key is its path: whatever happens to the file, it means the key of that name.
class OpenKey : public KernelObject {
public:
    explicit OpenKey(std::u16string path) : path(std::move(path)) {}
    const std::u16string path;
};

constexpr std::u16string_view rootNames[] = {u"HKEY_CLASSES_ROOT", u"HKEY_CURRENT_USER",
                                             u"HKEY_LOCAL_MACHINE", u"HKEY_USERS"};

// Empty for a handle that is no key.
std::u16string pathOf(HKEY key) {
    const std::uintptr_t root = reinterpret_cast<std::uintptr_t>(key) - 0x80000000;
    if (root < std::size(rootNames)) return std::u16string(rootNames[root]);
    const auto* open = objectOf<OpenKey>(key);
    return open ? open->path : std::u16string();
}

std::u16string join(HKEY root, std::u16string_view path) {
    std::u16string whole = pathOf(root);
    while (path.ends_with(u'\\')) path.remove_suffix(1);
    if (!whole.empty() && !path.empty()) whole.append(u"\\").append(path);
    return whole;
}

// Calls a function with the key, and answers 2 when it is missing.
auto withKey(const std::u16string& path, auto act) {
    return [&path, act](RegistryKey& root) -> DWORD {
        RegistryKey* key = path.empty() ? nullptr : findKey(root, path, false);
        return key ? act(*key) : path.empty() ? ERROR_INVALID_HANDLE : ERROR_FILE_NOT_FOUND;
    };
}

DWORD withValue(HKEY key, std::u16string_view name, auto act) {
    return store().read(withKey(pathOf(key), [&](RegistryKey& found) -> DWORD {
        const auto value = found.values.find(registryName(name));
        return value == found.values.end() ? ERROR_FILE_NOT_FOUND : act(value->second);
    }));
}

DWORD readValue(HKEY key, std::u16string_view name, void* buffer, DWORD* type, DWORD& size) {
    return withValue(key, name, [&](const RegistryValue& value) -> DWORD {
        const auto needed = static_cast<DWORD>(value.data.size());
        const bool fits = size >= needed;
        if (type) *type = value.type;
        size = needed;
        if (!buffer) return 0;
        if (!fits) return ERROR_MORE_DATA;
        std::copy(value.data.begin(), value.data.end(), static_cast<BYTE*>(buffer));
        return 0;
    });
}

DWORD writeValue(HKEY key, std::u16string_view name, const void* data, DWORD type, DWORD size) {
    const auto* bytes = static_cast<const BYTE*>(data);
    return store().write(withKey(pathOf(key), [&](RegistryKey& found) -> DWORD {
        RegistryValue& value = found.values[registryName(name)];
        if (value.name.empty()) value.name = name;
        value.type = type;
        value.data.assign(bytes, bytes + size);
        return 0;
    }));
}

DWORD removeValue(HKEY key, std::u16string_view name) {
    return store().write(withKey(pathOf(key), [&](RegistryKey& found) -> DWORD {
        return found.values.erase(registryName(name)) ? 0 : ERROR_FILE_NOT_FOUND;
    }));
}

DWORD openKey(HKEY root, std::u16string_view path, bool make, HKEY& key) {
    const std::u16string whole = join(root, path);
    const auto find = [&](RegistryKey& top) -> DWORD {
        if (whole.empty()) return ERROR_INVALID_HANDLE;
        return findKey(top, whole, make) ? 0 : ERROR_FILE_NOT_FOUND;
    };
    DWORD error = store().read([&](RegistryKey& top) -> DWORD {
        if (whole.empty()) return ERROR_INVALID_HANDLE;
        // The roots are always there.
        return findKey(top, whole, whole.find(u'\\') == std::u16string::npos) ? 0 : ERROR_FILE_NOT_FOUND;
    });
    if (error == ERROR_FILE_NOT_FOUND && make) error = store().write(find);
    if (error) return error;
    key = openHandle(std::make_shared<OpenKey>(whole));
    return key ? 0 : GetLastError();
}

BOOL answer(DWORD result, DWORD& error) {
    error = result;
    if (result) SetLastError(result);
    return result == 0;
}

std::u16string_view viewOf(const WCHAR* text) {
    return text ? std::u16string_view(text) : std::u16string_view();
}

}  // namespace

std::optional<std::u16string> registryText(HKEY root, std::u16string_view path, std::u16string_view name) {
    RegValueNode node;
    const bool found = RegGetSingleValue(root, std::u16string(path) + u"\\" + std::u16string(name), node);
    if (!found || (node.type != REG_SZ && node.type != REG_EXPAND_SZ)) return std::nullopt;
    return node.text();
}

std::string damagedRegistry() {
    return store().damagedFile();
}

DWORD lookIntoRegistry(const std::function<DWORD(RegistryKey&)>& look) {
    return store().read(look);
}
DWORD changeRegistry(const std::function<DWORD(RegistryKey&)>& change) {
    return store().write(change);
}
std::u16string registryPathOf(HKEY root, std::u16string_view path) {
    return join(root, path);
}

}  // namespace zar

using zar::answer;

BOOL RegOpenPathEx(HKEY root, std::u16string_view path, HKEY& key, DWORD& error, DWORD) {
    return answer(zar::openKey(root, path, false, key), error);
}

BOOL RegCreatePathEx(HKEY root, std::u16string_view path, HKEY& key, DWORD& error, DWORD) {
    return answer(zar::openKey(root, path, true, key), error);
}

BOOL connectRegistry(const WCHAR* computer, HKEY root, HKEY& connected, DWORD& error) {
    std::u16string_view name = zar::viewOf(computer);
    while (name.starts_with(u'\\')) name.remove_prefix(1);
    if (!name.empty() && zar::registryName(name) != zar::computerName())
        return answer(ERROR_BAD_NETPATH, error);
    return answer(zar::openKey(root, {}, false, connected), error);
}

BOOL getRegValue(HKEY key, std::u16string_view name, void* buffer, DWORD& type, DWORD& size, DWORD& error) {
    return answer(zar::readValue(key, name, buffer, &type, size), error);
}

BOOL setRegValue(HKEY key, std::u16string_view name, const void* data, DWORD type, DWORD size, DWORD& error) {
    return answer(zar::writeValue(key, name, data, type, size), error);
}

BOOL deleteRegValue(HKEY key, std::u16string_view name, DWORD& error) {
    return answer(zar::removeValue(key, name), error);
}

BOOL deleteRegKey(HKEY root, std::u16string_view path, DWORD& error) {
    const std::u16string whole = zar::join(root, path);
    const std::size_t slash = std::min(whole.rfind(u'\\'), whole.size());
    if (slash == whole.size()) return answer(ERROR_ACCESS_DENIED, error);  // a root stays
    const std::u16string parent = whole.substr(0, slash);
    return answer(zar::store().write(zar::withKey(parent,
                                                  [&](zar::RegistryKey& key) -> DWORD {
                                                      const auto name =
                                                          zar::registryName(whole.substr(slash + 1));
                                                      return key.keys.erase(name) ? 0 : ERROR_FILE_NOT_FOUND;
                                                  })),
                  error);
}

std::u16string RegValueNode::text() const {
    std::vector<std::u16string> all = texts();
    return all.empty() ? std::u16string() : std::move(all.front());
}

std::vector<std::u16string> RegValueNode::texts() const {
    std::vector<std::u16string> result;
    std::u16string text;
    for (std::size_t i = 0; i + 1 < data.size(); i += 2) {
        const auto unit = static_cast<char16_t>(data[i] | data[i + 1] << 8);
        if (unit) {
            text += unit;
            continue;
        }
        if (text.empty() && type == REG_MULTI_SZ) return result;
        result.push_back(std::move(text));
        text.clear();
    }
    if (!text.empty()) result.push_back(std::move(text));
    return result;
}

BOOL RegGetSingleValue(HKEY root, std::u16string_view path, RegValueNode& node) {
    const std::size_t slash = std::min(path.rfind(u'\\'), path.size());
    HKEY key;
    DWORD error;
    if (!RegOpenPathEx(root, path.substr(0, slash), key, error)) return FALSE;
    const DWORD result = zar::withValue(key, path.substr(std::min(slash + 1, path.size())),
                                        [&](const zar::RegistryValue& value) -> DWORD {
                                            node = {value.name, value.type, value.data};
                                            return 0;
                                        });
    CloseHandle(key);
    return answer(result, error);
}

BOOL RegLoadValueNode(HKEY key, std::vector<RegValueNode>& values) {
    values.clear();
    DWORD error;
    return answer(
        zar::store().read(zar::withKey(zar::pathOf(key),
                                       [&](zar::RegistryKey& found) -> DWORD {
                                           for (const auto& [name, value] : found.values)
                                               values.push_back({value.name, value.type, value.data});
                                           return 0;
                                       })),
        error);
}

BOOL RegLoadKeyNode(HKEY key, std::vector<std::u16string>& names) {
    names.clear();
    DWORD error;
    return answer(zar::store().read(zar::withKey(zar::pathOf(key),
                                                 [&](zar::RegistryKey& found) -> DWORD {
                                                     for (const auto& [name, child] : found.keys)
                                                         names.push_back(child->name);
                                                     return 0;
                                                 })),
                  error);
}

LONG RegOpenKeyExW(HKEY root, const WCHAR* path, DWORD, DWORD, HKEY* key) {
    return static_cast<LONG>(zar::openKey(root, zar::viewOf(path), false, *key));
}

LONG RegQueryValueExW(HKEY key, const WCHAR* name, DWORD*, DWORD* type, BYTE* data, DWORD* size) {
    DWORD none = 0;
    return static_cast<LONG>(zar::readValue(key, zar::viewOf(name), data, type, size ? *size : none));
}

LONG RegSetValueExW(HKEY key, const WCHAR* name, DWORD, DWORD type, const BYTE* data, DWORD size) {
    return static_cast<LONG>(zar::writeValue(key, zar::viewOf(name), data, type, size));
}

LONG RegCloseKey(HKEY key) {
    const bool root = reinterpret_cast<std::uintptr_t>(key) >= 0x80000000;
    return root || CloseHandle(key) ? 0 : ERROR_INVALID_HANDLE;
}
