/*
 * Sets a DWORD of 1 in the directory's parameters of an offline registry hive, then puts the
 * changed hive in the place of the old one. protectActiveDirectory leads through it: it checks the
 * guest, opens the hive with functions taken from offreg.dll, finds the control set, sets the
 * value and saves. The change lives in the library's memory until ORSaveHive writes it to a new
 * file beside the original, so a failure before the renames leaves the original untouched.
 * ZarOffRegDataValue::open loads the functions and must come first, since the other methods call
 * through them.
 */
#include "sysstate/offline_hive.h"

#include <algorithm>
#include <array>

#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "system/machine/system_libraries.h"
#include "system/paths/file_removal.h"
#include "system/paths/renaming.h"

namespace zar {
namespace {

// Used when the hive's default control set cannot be read or has no such key. If this key is
// missing as well, setData fails with the library's error.
constexpr std::u16string_view fallbackKey = u"ControlSet002\\services\\NTDS\\Parameters";
constexpr std::u16string_view restoredFromCopy = u"Database Restored From Backup Copy";

// The guests that can be domain controllers in need of the mark, with the version of their system.
struct Guest {
    std::u16string_view name;
    // ORSaveHive writes the hive for this version of Windows; 6 and 1 are Windows 7 and Server
    // 2008 R2.
    DWORD major, minor;
};
constexpr Guest guests[] = {
    {u"winLonghornGuest", 6, 0},
    {u"winLonghorn64Guest", 6, 0},
    {u"windows7Server64Guest", 6, 1},
};

// Case does not matter, so WINDOWS7SERVER64GUEST finds the third entry. The pointer leads into the
// constant array and stays valid; null means that the guest gets no mark.
const Guest* findGuest(std::u16string_view name) {
    const auto* const found =
        std::ranges::find_if(guests, [&](const Guest& one) { return StriCmp(one.name, name) == 0; });
    return found == std::end(guests) ? nullptr : found;
}

// True for success.
bool check(const char* function, DWORD error) {
    // A failure goes only to the trace here. The callers choose the message that the user gets.
    if (error == 0) return true;
    const std::u16string text = psGetErrorText(error);
    ZAR_TRACE(TR_SYSTEMOBJECT, "\n%s(): returned Win32 RC %lu. \n Error desription: %s\n", function, error,
              text.empty() ? u"Unable to obtain error description" : text);
    return false;
}

// The general message comes first, then a closer one where the error has its own. Other errors add
// their number to the trace only.
void tellWhyNotOpened(DWORD error, std::u16string_view hive) {
    nlPrintf(7571);
    switch (error) {
        case ERROR_FILE_NOT_FOUND:
            return nlPrintf(7572);
        case ERROR_NOT_REGISTRY_FILE:
            return nlPrintf(7573);
        case ERROR_ACCESS_DENIED:
            return nlPrintf(7574);
        case ERROR_BADDB:
            return nlPrintf(7575);
        default:
            ZAR_TRACE(TR_SYSTEMOBJECT, "Error obtaining a handle to the Hive: Windows error: %d, %ws", error,
                      hive);
    }
}

}  // namespace

OfflineRegistry::~OfflineRegistry() {
    if (library_) FreeLibrary(library_);
}

bool OfflineRegistry::LoadOffRegApi() {
    // All of these must be found or loading fails, though only seven are taken below.
    constexpr const char* names[] = {
        "ORGetVersion",  "OROpenHive",       "ORCreateHive",     "ORCloseHive",       "ORSaveHive",
        "OROpenKey",     "ORCloseKey",       "ORCreateKey",      "ORDeleteKey",       "ORQueryInfoKey",
        "OREnumKey",     "ORGetKeySecurity", "ORSetKeySecurity", "ORGetVirtualFlags", "ORSetVirtualFlags",
        "ORDeleteValue", "ORGetValue",       "ORSetValue",       "OREnumValue"};
    if (DynaLoadLibrary(u"offreg.dll", library_).failed()) return false;
    std::array<FARPROC, std::size(names)> functions{};
    for (std::size_t i = 0; i < functions.size(); ++i)
        if (DynaLoadFunction(library_, names[i], functions[i]).failed()) return false;
    const auto take = [&](auto& function, std::string_view name) {
        // A name's index here is also its function's index: OROpenHive is 1 in both arrays. A name
        // that is not in the list would lead past the end, so whatever is taken below must stand
        // above.
        const auto at = std::ranges::find(names, name) - std::begin(names);
        function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(
            functions[static_cast<std::size_t>(at)]);
    };
    take(OROpenHive, "OROpenHive");
    take(ORCloseHive, "ORCloseHive");
    take(ORSaveHive, "ORSaveHive");
    take(OROpenKey, "OROpenKey");
    take(ORCloseKey, "ORCloseKey");
    take(ORGetValue, "ORGetValue");
    take(ORSetValue, "ORSetValue");
    return true;
}

// This body runs before registry_ is destroyed, so the library is still loaded for ORCloseHive.
// hive_ is null when open was not called or has failed, and then there is nothing to close.
ZarOffRegDataValue::~ZarOffRegDataValue() {
    if (hive_ && !check("ORCloseHive", registry_.ORCloseHive(hive_))) nlPrintf(7577);
}

bool ZarOffRegDataValue::open() {
    if (!registry_.LoadOffRegApi()) {
        nlPrintf(7570);
        return false;
    }
    const DWORD error = registry_.OROpenHive(hivePath_.c_str(), &hive_);
    if (check("OROpenHive", error)) return true;
    // Keeps the destructor from closing a hive that was not opened.
    hive_ = nullptr;
    tellWhyNotOpened(error, hivePath_);
    return false;
}

// The caller has to close the key that it gets. With null, error holds the library's code, which
// setData passes on.
ORHKEY ZarOffRegDataValue::openKey(const std::u16string& path, DWORD& error) {
    ORHKEY key = nullptr;
    error = registry_.OROpenKey(hive_, path.c_str(), &key);
    if (check("OROpenKey", error)) return key;
    if (error == ERROR_KEY_DELETED) nlPrintf(7581, error);
    return nullptr;
}

// Any failure to open the key counts as absence, not just a missing one.
bool ZarOffRegDataValue::keyExists(std::u16string_view path) {
    DWORD error = 0;
    const ORHKEY key = openKey(std::u16string(path), error);
    if (key && !check("ORCloseKey", registry_.ORCloseKey(key))) nlPrintf(7576);
    return key != nullptr;
}

bool ZarOffRegDataValue::getDefaultControlSet() {
    DWORD number = 0, size = sizeof number;
    const DWORD error = registry_.ORGetValue(hive_, u"Select", u"Default", nullptr, &number, &size);
    if (!check("ORGetValue", error)) {
        nlPrintf(7580, error);
        return false;
    }
    // A Default of 1 gives ControlSet001\services\NTDS\Parameters. path_ changes before the key is
    // looked for, so after a false return it may name a key that is not there, and the caller has
    // to set it anew.
    path_ = formatText(u"ControlSet00%d\\services\\NTDS\\Parameters", number);
    if (keyExists(path_)) return true;
    ZAR_TRACE(TR_SYSTEMOBJECT, "%ws: getDefaultControlSet Failed. The Key %ws does not exist.", hivePath_,
              path_);
    return false;
}

// Changes the hive in memory; only Save makes that lasting. A missing type or empty data is
// refused with a nonzero code before the key is opened. Trouble with closing the key is told but
// does not change the result, which stays that of ORSetValue.
DWORD ZarOffRegDataValue::setData(DWORD type, std::span<const std::uint8_t> data) {
    if (type == 0 || data.empty()) {
        nlPrintf(7568);
        return ERROR_FILE_NOT_FOUND;
    }
    DWORD error = 0;
    const ORHKEY key = openKey(path_, error);
    if (!key) return error;
    error = registry_.ORSetValue(key, valueName_.c_str(), type, data.data(), static_cast<DWORD>(data.size()));
    if (!check("ORSetValue", error)) {
        ZAR_TRACE(TR_SYSTEMOBJECT, "%s could not be set\n", toString());
        nlPrintf(7578);
    }
    if (!check("ORCloseKey", registry_.ORCloseKey(key))) nlPrintf(7576);
    return error;
}

bool ZarOffRegDataValue::Save(std::u16string_view file, std::u16string_view guest) {
    const Guest* const system = findGuest(guest);
    if (!system) return false;
    const std::u16string path(file);
    // ORSaveHive does not write over an existing file, so the caller has to clear the way first.
    if (check("ORSaveHive", registry_.ORSaveHive(hive_, path.c_str(), system->major, system->minor)))
        return true;
    nlPrintf(7579);
    return false;
}

bool protectActiveDirectory(std::u16string_view hive, std::u16string_view guest) {
    // Asked first, so that the hive of another guest is not even opened.
    if (!findGuest(guest)) {
        ZAR_TRACE(TR_SYSTEMOBJECT, "No registry modifications for the guest '%s'.", guest);
        return false;
    }
    // For C:\system these are C:\system.KRVNEW, the hive being written, and C:\system.KRVREG, the
    // old one. All lie in one folder, so renaming is enough to exchange them.
    const std::u16string path(hive), beside = path + u".KRVNEW", saved = path + u".KRVREG";
    if (!psFileExists(path)) {
        nlPrintf(7572);
        return false;
    }
    ZarOffRegDataValue value(path, fallbackKey, restoredFromCopy);
    if (!value.open()) return false;
    if (!value.getDefaultControlSet()) {
        ZAR_TRACE(TR_SYSTEMOBJECT, "Could not find Default Control Set - Falling back to ControlSet002.");
        value.setControlSetPath(fallbackKey);
    }
    // The data of a REG_DWORD has its low byte first, so this is the number 1.
    constexpr std::uint8_t yes[] = {1, 0, 0, 0};
    if (value.setData(REG_DWORD, yes) != 0) return false;

    // The new hive is whole before the old one moves.
    if (psFileRemove(beside).failed() || !value.Save(beside, guest)) return false;
    // The old hive steps aside, over a copy that an earlier run may have kept, and the new one
    // takes its name. Between the two renames no file has the hive's name, so when the second
    // fails, the old one is moved back.
    Rc rc = psFileRenameEx(path, saved, ExistingTarget::replace);
    if (rc.ok()) {
        rc = psFileRenameEx(beside, path, ExistingTarget::replace);
        if (rc.failed()) (void)psFileRenameEx(saved, path, ExistingTarget::replace);
    }
    if (rc.ok()) return true;
    ZAR_TRACE(TR_SYSTEMOBJECT,
              "Current Hive file %ws Could not be saved. Exiting without Registry Modifications.", path);
    (void)psFileRemove(beside);
    return false;
}

}  // namespace zar
