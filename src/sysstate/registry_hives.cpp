#include "sysstate/registry_hives.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry_hives.h"
#include "platform/registry/registry_merge.h"
#include "sysstate/codes.h"
#include "system/paths/directory_listing.h"
#include "system/paths/file_removal.h"

namespace zar {
namespace {

constexpr std::u16string_view hiveList = u"SYSTEM\\CurrentControlSet\\Control\\hivelist";
constexpr std::u16string_view ofMachine = u"\\REGISTRY\\MACHINE\\", ofUsers = u"\\REGISTRY\\USER\\";
constexpr std::u16string_view system = u"SYSTEM", software = u"SOFTWARE", loaded = u"TMP_SYSTEM";
// Passwords and keys of backups, by node. An earlier key does not open what was encrypted since.
constexpr std::u16string_view passwords =
    std::u16string_view(ZAR_PRODUCT_KEY u"\\Nodes").substr(software.size() + 1);

Rc fail(Rc rc, const std::u16string& text) {
    (void)errorLogWrite(text);
    return rc;
}

// Their names with the files that they have: "\REGISTRY\MACHINE\SYSTEM" and "\config\system".
std::vector<RegValueNode> loadedHives() {
    std::vector<RegValueNode> hives;
    const RegKey list(HKEY_LOCAL_MACHINE, hiveList);
    if (list.get()) RegLoadValueNode(list.get(), hives);
    std::erase_if(hives, [](const RegValueNode& hive) { return hive.text().empty(); });
    const auto add = [&](std::u16string_view key, std::u16string_view file) {
        RegValueNode& hive = hives.emplace_back();
        hive.name = std::u16string(ofMachine) + std::u16string(key);
        hive.type = REG_SZ;
        for (const char16_t unit : std::u16string(file) + u'\0')
            hive.data.insert(hive.data.end(), {static_cast<BYTE>(unit), static_cast<BYTE>(unit >> 8)});
    };
    if (hives.empty()) {  // a registry from before that list
        add(u"SOFTWARE", u"\\config\\software");
        add(u"SYSTEM", u"\\config\\system");
    }
    return hives;
}

Rc backupRegistryKey(const RegistryHive& hive, const std::u16string& file) {
    if (const Rc rc = psFileRemove(file); rc.failed()) return rc;
    const RegKey key(hive.root, hive.key);
    const DWORD error = key.get() ? static_cast<DWORD>(RegSaveKeyW(key.get(), file.c_str())) : key.error();
    return error == 0 ? Rc() : rc::hivesNotSaved;
}

// Carries into a restored hive what the running machine must keep.
Rc MergeRegistryKey(const RegistryHive& hive, const std::u16string& file) {
    const bool isSoftware = StriCmp(hive.key, software) == 0;
    if (hive.root != HKEY_LOCAL_MACHINE || (!isSoftware && StriCmp(hive.key, system) != 0)) return {};
    const std::u16string name(loaded);
    if (const LONG error = RegLoadKeyW(HKEY_LOCAL_MACHINE, name.c_str(), file.c_str()))
        return fail(rc::hivesNotActivated,
                    formatText(u"MergeRegistryKey: error %d from RegLoadKey()\n", error));
    Rc rc;
    {
        const RegKey live(HKEY_LOCAL_MACHINE, hive.key, KEY_ALL_ACCESS),
            restored(HKEY_LOCAL_MACHINE, loaded, KEY_ALL_ACCESS);
        std::vector<RegMergeEntry> list;
        DWORD error = live.error() ? live.error() : restored.error();
        if (error == 0 && isSoftware) {
            list = {{.action = RegMergeAction::copyBranch, .path = std::u16string(passwords)}};
            RegApplyRestoreMerge(live.get(), restored.get(), RegCopyBranch::copyAndReplace, list);
            if (list.front().error && !list.front().warning) rc = TransWin32Err(list.front().error);
        } else if (error == 0 && RegBuildMergeList(live.get(), list, error)) {
            constexpr std::u16string_view renames =
                u"CurrentControlSet\\Control\\Session Manager\\PendingFileRenameOperations";
            const auto isIt = [&](const RegMergeEntry& entry) { return StriCmp(entry.path, renames) == 0; };
            const auto first = std::ranges::find_if(list, isIt);
            const std::u16string second = std::u16string(renames) + u'2';
            if (first != list.end() && std::ranges::find(list, second, &RegMergeEntry::path) == list.end())
                list.insert(first + 1, RegMergeEntry{.action = first->action, .path = second});
            const auto how = testFlag(TEST_REGMERGEACTION)
                                 ? static_cast<RegCopyBranch>(testFlagNumber(TEST_REGMERGEACTION))
                                 : RegCopyBranch::deleteAndCopy;
            RegApplyRestoreMerge(live.get(), restored.get(), how, list);
            for (const RegMergeEntry& entry : list)
                if (entry.error && !entry.warning)
                    (void)errorLogWrite(nlMsgTextW(5250, "MergeRegistryKey",
                                                   formatText(u"%s() failed. key: %s, error: %d",
                                                              entry.function, entry.path, entry.error),
                                                   TransWin32Err(entry.error), __FILE__, __LINE__));
        } else {
            rc = fail(rc::hivesNotActivated,
                      formatText(u"MergeRegistryKey(): RegBuildMergeList() failed. rc=%d\n", error));
        }
    }
    if (const LONG error = RegUnLoadKeyW(HKEY_LOCAL_MACHINE, name.c_str()))
        rc = fail(rc::hivesNotActivated,
                  formatText(u"MergeRegistryKey: error %d from RegUnLoadKeyEx()\n", error));
    return rc;
}

// A machine runs without these until it needs them.
bool isLoadedLater(const RegistryHive& hive) {
    constexpr std::u16string_view names[] = {u"COMPONENTS", u"DRIVERS", u"BBI"};
    return hive.root == HKEY_LOCAL_MACHINE &&
           std::ranges::any_of(names, [&](std::u16string_view one) { return StriCmp(hive.key, one) == 0; });
}

// 0 also for a key that is not there: none comes into being.
DWORD replaceRegistryKey(const RegistryHive& hive, const std::u16string& file,
                         const std::u16string& saveFile) {
    if (testFlag(TEST_MERGEONLY)) return 0;
    if (!psFileExists(file)) return ERROR_FILE_NOT_FOUND;
    if (psFileRemove(saveFile).failed()) return ERROR_ACCESS_DENIED;
    if (isLoadedLater(hive) && !RegKey(hive.root, hive.key).get())
        if (const LONG error = RegLoadKeyW(hive.root, hive.key.c_str(), file.c_str()))
            return static_cast<DWORD>(error);
    if (const RegKey key(hive.root, hive.key); !key.get()) {
        ZAR_TRACE(TR_SYSTEMOBJECT,
                  "Registry key '%s' was not replaced because it doesn't exist; this is normal.\n", hive.key);
        return key.error() == ERROR_FILE_NOT_FOUND ? 0 : key.error();
    }
    return static_cast<DWORD>(RegReplaceKeyW(hive.root, hive.key.c_str(), file.c_str(), saveFile.c_str()));
}

}  // namespace

Rc regKeyFromStagingPath(std::u16string_view path, RegistryHive& hive) {
    const auto take = [&](std::u16string_view front, HKEY root) {
        if (StrniCmp(path, front, front.size()) != 0 || path.size() <= front.size()) return false;
        const std::u16string_view rest = path.substr(front.size());
        hive = {root, std::u16string(rest.substr(0, rest.find(u'\\')))};
        return rest.size() > hive.key.size() && !hive.key.empty();
    };
    return take(ofMachine, HKEY_LOCAL_MACHINE) || take(ofUsers, HKEY_USERS) ? Rc() : rc::invalidParameter;
}

Rc regBackupWin2kReg(std::u16string_view directory) {
    for (const RegValueNode& one : loadedHives()) {
        const std::u16string path = one.name + one.text(), file = std::u16string(directory) + path;
        RegistryHive hive;
        Rc rc = regKeyFromStagingPath(path, hive);
        if (rc.ok()) rc = psFileCreateDir(file.substr(0, file.rfind(u'\\')));
        if (rc.ok()) rc = backupRegistryKey(hive, file);
        if (rc.ok()) continue;
        return fail(rc, nlMsgTextW(5250, "ProcessRegistryEntry",
                                   formatText(u"Backup of the registry hive '%s' failed.", path), rc,
                                   __FILE__, __LINE__));
    }
    return {};
}

Rc regActivateWin2kReg(std::u16string_view directory, std::u16string_view saveDirectory) {
    std::vector<FoundEntry> files;
    if (const Rc rc = psFileEnumEntries(files, directory, u"*", Subdirectories::yes, EntryKinds::files);
        rc.failed())
        return rc;
    Rc result;
    for (const auto& [file, isFile] : files) {
        const std::u16string path = file.substr(directory.size()),
                             saved = std::u16string(saveDirectory) + path;
        RegistryHive hive;
        if (const Rc rc = regKeyFromStagingPath(path, hive); rc.failed()) return rc;
        if (psFileCreateDir(saved.substr(0, saved.rfind(u'\\'))).failed()) return rc::hivesNotActivated;
        if (const Rc rc = MergeRegistryKey(hive, file); rc.failed()) return rc;
        if (hive.root == HKEY_LOCAL_MACHINE && StriCmp(hive.key, u"CLUSTER") == 0) continue;
        if (const DWORD error = replaceRegistryKey(hive, file, saved))
            result =
                fail(rc::hivesNotActivated,
                     formatText(u"Error replacing registry key: %s, Windows rc = %d\n", hive.key, error));
    }
    return result;
}

Rc RegActivateRegistryFile(std::u16string_view name, std::u16string saveFile) {
    constexpr std::u16string_view known[] = {u"SOFTWARE", u"SYSTEM",     u"SAM",     u"SECURITY",
                                             u"DEFAULT",  u"COMPONENTS", u"DRIVERS", u"BBI"};
    const std::u16string file(name);
    if (saveFile.empty()) saveFile = file + u".sav";
    std::u16string_view key = name.substr(std::min(name.rfind(u'\\') + 1, name.size()));
    if (key.size() > 4 && key[key.size() - 4] == u'.') key.remove_suffix(4);
    const auto isIt = [&](std::u16string_view one) { return StriCmp(one, key) == 0; };
    if (!psFileExists(file))
        return fail(rc::refused,
                    formatText(u"parseRegistryFile(): fioFileExists(%s): rc=%d\n", file, rc::notFound));
    if (std::ranges::none_of(known, isIt))
        return fail(rc::refused, formatText(u"parseRegistryFile(): Unknown Registry Key '%s'\n", key));
    const RegistryHive hive = isIt(u"DEFAULT") ? RegistryHive{HKEY_USERS, u".DEFAULT"}
                                               : RegistryHive{HKEY_LOCAL_MACHINE, std::u16string(key)};
    if (const Rc rc = MergeRegistryKey(hive, file); rc.failed()) return rc;
    const DWORD error = replaceRegistryKey(hive, file, saveFile);
    if (error == 0) return {};
    return fail(TransWin32Err(error),
                formatText(u"RegActivateRegistryFile(): replaceRegistryKey(): rc=%d\n", error));
}

Rc activateHives(std::u16string_view directory, std::u16string_view saveDirectory,
                 const std::vector<std::u16string>& keys) {
    std::vector<FoundEntry> files;
    if (const Rc rc = psFileEnumEntries(files, directory, u"*", Subdirectories::yes, EntryKinds::files);
        rc.failed())
        return rc;
    FirstFailure failure;
    for (const std::u16string& key : keys) {
        const auto found = std::ranges::find_if(files, [&](const FoundEntry& entry) {
            const std::u16string_view name =
                std::u16string_view(entry.path).substr(entry.path.rfind(u'\\') + 1);
            return StriCmp(name, key) == 0;
        });
        if (found == files.end()) {
            failure.note(rc::notFound);
            continue;
        }
        const std::u16string saved = std::u16string(saveDirectory) + found->path.substr(directory.size());
        const Rc rc = psFileCreateDir(saved.substr(0, saved.rfind(u'\\')));
        failure.note(rc.ok() ? RegActivateRegistryFile(found->path, saved) : rc);
    }
    return failure.result();
}

}  // namespace zar
