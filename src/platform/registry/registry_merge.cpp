#include "platform/registry/registry_merge.h"

#include <algorithm>

#include "platform/errors.h"

namespace {

using zar::RegKey;

constexpr std::u16string_view namedKeys = u"CurrentControlSet\\Control\\BackupRestore\\KeysNotToRestore";

DWORD put(HKEY key, const RegValueNode& value) {
    DWORD error = 0;
    const auto size = static_cast<DWORD>(value.data.size());
    return setRegValue(key, value.name, value.data.data(), value.type, size, error) ? 0 : error;
}

DWORD copyValue(HKEY live, HKEY restored, std::u16string_view path) {
    const std::size_t slash = std::min(path.rfind(u'\\'), path.size());
    RegValueNode value;
    if (!RegGetSingleValue(live, path, value)) return GetLastError();
    const RegKey to(restored, path.substr(0, slash), KEY_ALL_ACCESS, RegKey::Missing::isMade);
    return to.get() ? put(to.get(), value) : to.error();
}

// Keys that are there stay as they are when only new ones are wanted.
DWORD copyKey(HKEY live, HKEY restored, std::u16string_view path, bool onlyNew) {
    const RegKey from(live, path, KEY_ALL_ACCESS);
    if (!from.get()) return from.error();
    const bool isThere = zar::registryHas(restored, path);
    const RegKey to(restored, path, KEY_ALL_ACCESS, RegKey::Missing::isMade);
    if (!to.get()) return to.error();
    std::vector<RegValueNode> values;
    std::vector<std::u16string> names;
    if (!RegLoadValueNode(from.get(), values) || !RegLoadKeyNode(from.get(), names)) return GetLastError();
    if (!onlyNew || !isThere)
        for (const RegValueNode& value : values)
            if (const DWORD error = put(to.get(), value)) return error;
    for (const std::u16string& name : names)
        if (const DWORD error = copyKey(from.get(), to.get(), name, onlyNew)) return error;
    return 0;
}

DWORD copyBranch(HKEY live, HKEY restored, std::u16string_view path, RegCopyBranch how) {
    const bool hasSource = zar::registryHas(live, path);
    DWORD error = 0;
    const bool deletes =
        how == RegCopyBranch::deleteAndCopyNoSource || (how == RegCopyBranch::deleteAndCopy && hasSource);
    if (deletes && !deleteRegKey(restored, path, error) && error != ERROR_FILE_NOT_FOUND) return error;
    return copyKey(live, restored, path, false);
}

}  // namespace

BOOL RegBuildMergeList(HKEY live, std::vector<RegMergeEntry>& list, DWORD& error) {
    const RegKey key(live, namedKeys, KEY_ALL_ACCESS);
    error = key.error();
    if (error == ERROR_FILE_NOT_FOUND) error = 0;
    if (!key.get()) return error == 0;
    std::vector<RegValueNode> values;
    if (!RegLoadValueNode(key.get(), values)) {
        error = GetLastError();
        return FALSE;
    }
    for (const RegValueNode& value : values)
        for (std::u16string path : value.texts()) {
            // "key\" stands for all that is in it, "key\*" for the keys that are new.
            RegMergeAction action = RegMergeAction::copyValue;
            if (path.ends_with(u'*')) action = RegMergeAction::mergeKeys;
            if (path.ends_with(u'\\')) action = RegMergeAction::copyBranch;
            while (path.ends_with(u'*') || path.ends_with(u'\\')) path.pop_back();
            if (!path.empty()) list.push_back({action, std::move(path)});
        }
    return TRUE;
}

void RegApplyRestoreMerge(HKEY live, HKEY restored, RegCopyBranch branches,
                          std::vector<RegMergeEntry>& list) {
    for (RegMergeEntry& entry : list) {
        switch (entry.action) {
            case RegMergeAction::copyValue:
                entry.function = "copyValue";
                entry.error = copyValue(live, restored, entry.path);
                break;
            case RegMergeAction::copyBranch:
                entry.function = "copyBranch";
                entry.error = copyBranch(live, restored, entry.path, branches);
                break;
            case RegMergeAction::mergeKeys:
                entry.function = "mergeKeys";
                entry.error = copyKey(live, restored, entry.path, true);
                break;
        }
        entry.warning = entry.error == ERROR_FILE_NOT_FOUND;
    }
}
