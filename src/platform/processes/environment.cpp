/*
 * Translates between the Linux environment of the process and the variables that Windows programs
 * expect. A look-up finds the Linux spelling of the name, turns paths in the value into Windows
 * paths, PATH item by item, and falls back on computed values where nothing is set. Setting a
 * variable goes the other way. The mutex is released before the fallback, because USERPROFILE
 * looks up HOME through the same function and the mutex can't be locked twice by one thread.
 */
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <string>

#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/system_info.h"
#include "platform/text/buffers.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// The C library's environment belongs to nobody: all access from here takes turns.
std::mutex& environmentMutex() {
    static std::mutex mutex;
    return mutex;
}

bool equalIgnoringCase(std::u16string_view a, std::u16string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char16_t x, char16_t y) { return upperCase(x) == upperCase(y); });
}

// The name under which Linux knows the variable: spelled so, or else in any case.
std::string linuxNameOf(std::u16string_view name) {
    // The caller holds the environment mutex, as a change by another thread could pull the entries
    // away during the scan. If only PATH is set, "Path" answers "PATH". A name found in no
    // spelling comes back as given, and a new variable is created under it.
    std::string exact = toUtf8(name);
    if (getenv(exact.c_str())) return exact;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view text = *entry;
        const std::string_view other = text.substr(0, text.find('='));
        if (other.size() == exact.size() && equalIgnoringCase(toUtf16(other), name))
            return std::string(other);
    }
    return exact;
}

// A list of directories between its two forms.
template <class To, class From, class Change>
To changeList(From list, typename From::value_type from, typename To::value_type to, Change change) {
    To result;
    // The end of the list counts as a place to begin, so empty items survive: "/a:" gives "/a" and
    // then, at 3, an empty one. "/a:/b" gives its second item from 3 to 5, and 6 ends the loop.
    for (std::size_t at = 0; at <= list.size();) {
        const std::size_t end = std::min(list.find(from, at), list.size());
        if (at > 0) result += to;
        result += change(list.substr(at, end - at));
        at = end + 1;
    }
    return result;
}

std::u16string toWindowsValue(std::string_view value) {
    // Only what begins with a slash can be a path; a path without a Windows form is handed on as
    // plain text.
    if (!value.starts_with('/')) return toUtf16(value);
    const std::u16string path = windowsPathOf(value);
    return path.empty() ? toUtf16(value) : path;
}

std::string toLinuxValue(std::u16string_view value) {
    // "C:\x" is taken for a path, but "C:" and "C:x" are not, and stay as they are. So does a path
    // that LinuxPath refuses.
    const bool drive = value.size() > 2 && value[1] == u':' && value[2] == u'\\';
    if (!drive) return toUtf8(value);
    const LinuxPath path(value);
    return path.error() ? toUtf8(value) : std::string(path.view());
}

// What Windows sets for every process.
std::optional<std::u16string> systemVariable(std::u16string_view name) {
    const auto is = [=](std::u16string_view other) { return equalIgnoringCase(name, other); };
    if (is(u"TEMP") || is(u"TMP")) {
        std::u16string directory = temporaryDirectory();
        // This needs a directory that is not empty, as there must be a last character to take off.
        directory.pop_back();
        return directory;
    }
    if (is(u"SYSTEMDRIVE")) return u"C:";
    if (is(u"SYSTEMROOT") || is(u"WINDIR")) return u"C:\\Windows";
    if (is(u"ALLUSERSPROFILE") || is(u"PROGRAMDATA")) return u"C:\\ProgramData";
    if (is(u"COMSPEC")) return windowsPathOf("/bin/sh");
    if (is(u"USERPROFILE")) return environmentVariable(u"HOME");
    if (is(u"COMPUTERNAME")) return computerName();
    if (is(u"USERNAME")) {
        const auto account = accountBySid(tokenUser());
        if (account) return account->name;
    }
    return std::nullopt;
}

}  // namespace

std::optional<std::u16string> environmentVariable(std::u16string_view name) {
    {
        const std::lock_guard lock(environmentMutex());
        const std::string linuxName = linuxNameOf(name);
        if (const char* value = getenv(linuxName.c_str())) {
            // The Linux name is compared, so a request for "Path" gets the list changed as well.
            // The value is converted under the lock because getenv's pointer is good only until
            // the variable changes.
            if (linuxName != "PATH") return toWindowsValue(value);
            return changeList<std::u16string>(std::string_view(value), ':', u';', toWindowsValue);
        }
    }
    return systemVariable(name);
}

std::u16string expandEnvironment(std::u16string_view text) {
    std::u16string result;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = std::min(text.find(u'%', at), text.size());
        result += text.substr(at, start - at);
        const std::size_t end = start < text.size() ? text.find(u'%', start + 1) : std::u16string_view::npos;
        // This ends the work in two cases: no sign is left and the rest is empty, or a sign has no
        // partner and is copied with all that follows it.
        if (end == std::u16string_view::npos) return result += text.substr(start);
        const auto value = environmentVariable(text.substr(start + 1, end - start - 1));
        if (value) {
            result += *value;
            at = end + 1;
        } else {  // the second sign may begin a name of its own
            // With no variable x, "50%x%HOME%" first gives "50%x". The search then goes on at the
            // second sign, so HOME is still expanded.
            result += text.substr(start, end - start);
            at = end;
        }
    }
    return result;
}

}  // namespace zar

DWORD GetEnvironmentVariableW(const WCHAR* name, WCHAR* buffer, DWORD size) {
    const auto value = zar::environmentVariable(name);
    if (!value) {
        SetLastError(ERROR_ENVVAR_NOT_FOUND);
        return 0;
    }
    SetLastError(ERROR_SUCCESS);  // an empty value answers 0 as well
    return zar::giveText(*value, buffer, size);
}

BOOL SetEnvironmentVariableW(const WCHAR* name, const WCHAR* value) {
    const std::lock_guard lock(zar::environmentMutex());
    // An existing variable keeps its spelling; otherwise setting "Path" would put a second
    // variable beside PATH.
    const std::string linuxName = zar::linuxNameOf(name);
    // Null removes the variable, and removing one that isn't there succeeds too.
    if (!value) return unsetenv(linuxName.c_str()) == 0 ? TRUE : zar::failWith(ERROR_INVALID_PARAMETER);
    const std::string text = linuxName == "PATH" ? zar::changeList<std::string>(std::u16string_view(value),
                                                                                u';', ':', zar::toLinuxValue)
                                                 : zar::toLinuxValue(value);
    return setenv(linuxName.c_str(), text.c_str(), 1) == 0 ? TRUE : zar::failWith(ERROR_INVALID_PARAMETER);
}

DWORD ExpandEnvironmentStringsW(const WCHAR* text, WCHAR* buffer, DWORD size) {
    const std::u16string result = zar::expandEnvironment(text);
    zar::giveText(result, buffer, size);
    // The size needed with the closing zero, whether or not the text fitted: "C:" answers 3.
    return static_cast<DWORD>(result.size()) + 1;
}
