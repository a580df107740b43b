/*
 * Finds the directory a file is relocated to, saves or restores the firmware's boot entries, and
 * marks the restored system volume as authoritative in the registry. The relocation list is read
 * from left to right, and the first pattern that matches the file decides. The registry part first
 * finds out which replication service is in charge and then writes the value for that one. The
 * three entry points share no state and can be called in any order.
 */
#include "vss/restore_places.h"

#include <optional>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "options/statements/patterns.h"
#include "platform/machine_state.h"
#include "platform/registry/registry.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "vss/codes.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

// Accepts one to nine decimal digits and nothing else, no sign or blank. Nine digits end at
// 999999999, so the sum cannot overflow even 32 bits.
std::optional<std::size_t> numberIn(std::u16string_view text) {
    if (text.empty() || text.size() > 9 || StrSpn(text, u"0123456789") != text.size()) return std::nullopt;
    std::size_t number = 0;
    for (const char16_t digit : text) number = number * 10 + static_cast<std::size_t>(digit - u'0');
    return number;
}

// The last names of a path, with the backslash before them.
std::u16string_view tailOf(std::u16string_view path, std::size_t names) {
    // A trailing "\*" is no name of its own and must not be counted as one.
    if (path.ends_with(u"\\*")) path.remove_suffix(2);
    std::size_t at = path.size();
    // Each round moves back to the previous backslash. For "C:\data\x\a.txt" and 2 names it stops
    // before "a.txt", then before "x", and the result is "\x\a.txt". Zero names give an empty
    // tail, and so does asking for more names than the path has.
    for (; names > 0 && at > 1; --names) {
        at = path.rfind(u'\\', at - 1);
        if (at == npos || at == 0) return {};
    }
    return path.substr(at);
}

Rc putValue(const char16_t* path, std::u16string_view name, DWORD type, const void* data, DWORD size,
            RegKey::Missing missing) {
    const RegKey key(HKEY_LOCAL_MACHINE, path, KEY_WRITE, missing);
    // Starts with the error from opening the key, so the message below has a number even when no
    // value could be attempted.
    DWORD error = key.error();
    if (key.get() && setRegValue(key.get(), name, data, type, size, error)) return {};
    return vssFailed(
        "setAuthSysvolFrsDfsRegSettings",
        formatText(key.get() ? u"RegSetValueEx() returned '%d'" : u"RegOpenKeyEx() returned '%d'", error),
        rc::systemError);
}

}  // namespace

// Takes "1^pattern^D:\new\=2" apart: the version must be 1, then come pairs of pattern and
// destination. If the pattern fits "C:\data\x\a.txt", the mark is found behind "D:\new", two names
// are taken along, and the directory becomes "D:\new\x\a.txt". The directory is written only on
// success.
Rc getRelocationDirFromRMS(std::u16string_view list, std::u16string_view file, std::u16string& directory) {
    const auto failed = [](std::u16string_view text, Rc rc) {
        return vssFailed("getRelocationDirFromRMS", text, rc);
    };
    if (list.empty() || file.empty())
        return failed(u"rmsSpec or fileSpec are empty or NULL", rc::placesUnusable);
    const auto field = [&] { return StrTok(list, u"^"); };
    const std::optional<std::u16string_view> versionText = field();
    const auto version = versionText ? numberIn(*versionText) : std::nullopt;
    if (!version) return failed(u"Invalid RMS Spec - expected version number", rc::placesUnusable);
    if (*version != 1)
        return failed(formatText(u"Invalid RMSspec version number '%u'", *version), rc::placesOfOtherVersion);
    // Entries are checked only as they are reached: a malformed one before the match fails the
    // call, one behind it goes unnoticed.
    while (const auto pattern = field()) {
        const std::optional<std::u16string_view> destination = field();
        if (!destination) return failed(u"StrTok returned NULL, expected Alternate Path", rc::placesUnusable);
        const std::size_t mark = destination->find(u"\\=");
        std::optional<std::size_t> names;
        // Just one character behind the mark is read, so 0 to 9 names can be asked for. A mark
        // with nothing behind it is an error, unlike a destination without any mark.
        if (mark != npos && !(names = numberIn(destination->substr(mark + 2, 1))))
            return failed(u"Invalid RMS Spec - expected a number", rc::placesUnusable);
        mxCompiledPattern compiled;
        if (const Rc rc = mxCompile(*pattern, compiled); rc.failed())
            return failed(u"mxCompile() returned error", rc);
        if (!mxMatch(compiled, file, matchCase())) continue;
        // Without a mark this is npos, and substr() then takes the whole destination.
        directory = destination->substr(0, mark);
        if (names) directory += tailOf(file, *names);
        return {};
    }
    return failed(u"No match found in RMS List", rc::placeNotListed);
}

Rc BCDImportExport(std::u16string_view file, BootConfiguration what, std::string& said) {
    const Rc rc = TransWin32Err(firmwareEntries(
        file, what == BootConfiguration::save ? FirmwareEntries::save : FirmwareEntries::restore, said));
    if (rc.failed()) ZAR_TRACE(TR_VSS, "BCDImportExport(): failed: %s\n", said);
    return rc;
}

Rc setAuthSysvolFrsDfsRegSettings() {
    constexpr std::u16string_view migrating =
        u"SYSTEM\\CurrentControlSet\\Services\\DFSR\\Parameters\\SysVols\\Migrating Sysvols";
    constexpr DWORD replicatedByDfs = 3, authoritative = 0xD4;
    const bool wanted = optGetCurrentOptions()->frsPrimaryRestore;
    DWORD error = 0, state = 0, type = 0, size = sizeof state;
    const RegKey key(HKEY_LOCAL_MACHINE, migrating);
    // A missing key leaves the state at 0 and leads on to the NtFrs value. A key that is there
    // without a readable state ends the call successfully with nothing written.
    if (key.get() && !getRegValue(key.get(), u"Local State", &state, type, size, error)) return {};
    if (!wanted) return {};
    if (state == replicatedByDfs)
        return putValue(u"System\\CurrentControlSet\\Services\\DFSR\\Restore", u"SYSVOL", REG_SZ, u"D4", 4,
                        RegKey::Missing::isMade);
    return putValue(
        u"System\\CurrentControlSet\\Services\\NtFrs\\Parameters\\Backup/Restore\\Process At Startup",
        u"BurFlags", REG_DWORD, &authoritative, sizeof authoritative, RegKey::Missing::stays);
}

}  // namespace zar
