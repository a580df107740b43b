#include "platform/system_info.h"

#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <thread>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/processes/libraries.h"
#include "platform/text/buffers.h"
#include "platform/text/text.h"
#include "platform/this_computer.h"

namespace zar {
namespace {

constexpr std::u16string_view systemDirectory = u"C:\\Windows\\System32";

// The last version for which all the engine's questions about generations agree.
constexpr DWORD majorVersion = 6;
constexpr DWORD minorVersion = 3;
constexpr DWORD build = 9600;

// "en_GB.UTF-8" and its likes, with the numbers and names that Windows gives them.
struct Language {
    std::string_view locale;
    DWORD number;
    std::u16string_view name;
};
constexpr Language languages[] = {
    {"en_GB", 0x0809, u"en-GB"}, {"en", 0x0409, u"en-US"},    {"de_AT", 0x0C07, u"de-AT"},
    {"de_CH", 0x0807, u"de-CH"}, {"de", 0x0407, u"de-DE"},    {"es", 0x0C0A, u"es-ES"},
    {"fr", 0x040C, u"fr-FR"},    {"it", 0x0410, u"it-IT"},    {"ja", 0x0411, u"ja-JP"},
    {"ko", 0x0412, u"ko-KR"},    {"pt_PT", 0x0816, u"pt-PT"}, {"pt", 0x0416, u"pt-BR"},
    {"zh_TW", 0x0404, u"zh-TW"}, {"zh_HK", 0x0C04, u"zh-HK"}, {"zh", 0x0804, u"zh-CN"},
};

const Language& userLanguage() {
    std::string_view locale;
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* value = std::getenv(variable); value && *value && locale.empty()) locale = value;
    const auto* const found =
        std::find_if(std::begin(languages), std::end(languages), [=](const Language& row) {
            const std::size_t size = row.locale.size();  // "en" is not meant by "eng", but by "en_US"
            return locale.starts_with(row.locale) &&
                   (locale.size() == size || !std::isalpha(static_cast<unsigned char>(locale[size])));
        });
    return found == std::end(languages) ? languages[1] : *found;
}

bool exists(std::u16string_view path) {
    const LinuxPath name(path);
    return name.error() == 0 && access(name.c_str(), F_OK) == 0;
}

}  // namespace

std::u16string computerName() {
    if (const Machine* machine = current<Machine>()) return machine->computerName();
    std::u16string name = toUtf16(systemName());
    name.resize(std::min({name.size(), name.find(u'.'), std::size_t{15}}));
    upperCase(name);
    return name;
}

std::u16string temporaryDirectory() {
    std::u16string directory;
    for (const char* variable : {"TMPDIR", "TEMP", "TMP"})
        if (const char* value = std::getenv(variable); value && *value && directory.empty())
            directory = windowsPathOf(value);
    if (directory.empty()) directory = windowsPathOf("/tmp");
    if (directory.empty()) {  // no drive holds it
        directory = u"C:\\Temp";
        mkdir(LinuxPath(directory).c_str(), 0700);
    }
    if (directory.back() != u'\\') directory += u'\\';
    return directory;
}

std::u16string programFile() {
    char path[PATH_MAX];
    const ssize_t size = readlink("/proc/self/exe", path, sizeof path);
    if (size <= 0) return {};
    const std::string_view program(path, static_cast<std::size_t>(size));
    std::u16string name = windowsPathOf(program);
    Machine* machine = current<Machine>();
    if (!name.empty() || !machine) return name;
    // No drive holds the program: its directory gets a name of its own.
    constexpr std::u16string_view volume = u"\\\\?\\GLOBALROOT\\Device\\Program";
    const std::size_t slash = program.rfind('/');
    machine->paths().mapVolume(volume, std::string(program.substr(0, slash)));
    name = std::u16string(volume) + u"\\";
    appendWindowsName(name, program.substr(slash + 1));
    return name;
}

}  // namespace zar

using zar::giveText;

BOOL GetComputerNameW(WCHAR* buffer, DWORD* size) {
    return zar::giveCounted(zar::computerName(), buffer, *size, ERROR_BUFFER_OVERFLOW);
}

BOOL GetComputerNameExW(COMPUTER_NAME_FORMAT format, WCHAR* buffer, DWORD* size) {
    std::string host = zar::systemName();
    const std::size_t dot = std::min(host.find('.'), host.size());
    std::u16string name;
    switch (format) {
        case ComputerNameNetBIOS:
        case ComputerNamePhysicalNetBIOS:
            name = zar::computerName();
            break;
        case ComputerNameDnsHostname:
        case ComputerNamePhysicalDnsHostname:
            name = zar::toUtf16(host.substr(0, dot));
            break;
        case ComputerNameDnsDomain:
        case ComputerNamePhysicalDnsDomain:
            name = dot < host.size() ? zar::toUtf16(host.substr(dot + 1)) : std::u16string();
            break;
        case ComputerNameDnsFullyQualified:
        case ComputerNamePhysicalDnsFullyQualified:
            name = zar::toUtf16(host);
            break;
        default:
            return zar::failWith(ERROR_INVALID_PARAMETER);
    }
    return zar::giveCounted(name, buffer, *size, ERROR_MORE_DATA);
}

DWORD GetVersion() {
    return zar::build << 16 | zar::minorVersion << 8 | zar::majorVersion;
}

BOOL GetVersionExW(OSVERSIONINFOEXW* info) {
    *info = {};
    info->dwMajorVersion = zar::majorVersion;
    info->dwMinorVersion = zar::minorVersion;
    info->dwBuildNumber = zar::build;
    info->dwPlatformId = 2;
    info->wProductType = VER_NT_SERVER;
    return TRUE;
}

BOOL IsWow64Process(HANDLE, BOOL* wow64) {
    *wow64 = FALSE;
    return TRUE;
}

void GetSystemInfo(SYSTEM_INFO* info) {
#if defined(__x86_64__)
    info->wProcessorArchitecture = PROCESSOR_ARCHITECTURE_AMD64;
#elif defined(__aarch64__)
    info->wProcessorArchitecture = PROCESSOR_ARCHITECTURE_ARM64;
#else
    info->wProcessorArchitecture = PROCESSOR_ARCHITECTURE_INTEL;
#endif
    info->dwPageSize = static_cast<DWORD>(sysconf(_SC_PAGESIZE));
    info->dwNumberOfProcessors = std::max(1u, std::thread::hardware_concurrency());
    info->dwAllocationGranularity = 65536;
}

UINT GetSystemDirectoryW(WCHAR* buffer, UINT size) {
    return giveText(zar::systemDirectory, buffer, size);
}

DWORD GetTempPathW(DWORD size, WCHAR* buffer) {
    return giveText(zar::temporaryDirectory(), buffer, size);
}

DWORD SearchPathW(const WCHAR* path, const WCHAR* file, const WCHAR* extension, DWORD size, WCHAR* buffer,
                  WCHAR** filePart) {
    std::u16string name = file;
    if (extension && name.find(u'.') == std::u16string::npos) name += extension;
    std::u16string places;
    if (path) {
        places = path;
    } else {
        const std::u16string program = zar::programFile();
        places = program.substr(0, std::min(program.rfind(u'\\'), program.size())) + u";" +
                 std::u16string(zar::systemDirectory) + u";" + zar::windowsPathOf(".") + u";" +
                 zar::environmentVariable(u"PATH").value_or(u"");
    }
    for (std::size_t at = 0; at <= places.size();) {
        const std::size_t end = std::min(places.find(u';', at), places.size());
        std::u16string found = places.substr(at, end - at);
        at = end + 1;
        if (found.empty()) continue;
        const bool builtIn = found == zar::systemDirectory && zar::isBuiltIn(name);
        if (found.back() != u'\\') found += u'\\';
        const std::size_t start = found.size();
        found += name;
        if (!builtIn && !zar::exists(found)) continue;
        const DWORD length = giveText(found, buffer, size);
        if (filePart && length < size) *filePart = buffer + start;
        return length;
    }
    SetLastError(ERROR_FILE_NOT_FOUND);
    return 0;
}

DWORD GetThreadLocale() {
    return zar::userLanguage().number;
}

DWORD GetUserDefaultUILanguage() {
    return zar::userLanguage().number;
}

int GetUserDefaultLocaleName(WCHAR* buffer, int size) {
    const std::u16string_view name = zar::userLanguage().name;
    if (size <= static_cast<int>(name.size())) return zar::failWith(ERROR_INSUFFICIENT_BUFFER);
    return static_cast<int>(giveText(name, buffer, static_cast<DWORD>(size))) + 1;
}
