#include "system/paths/journaled_paths.h"

#include <string>

#include "base/files/file_times.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

// The first object that the pattern names; null with the error when there is none.
bool findObject(std::u16string_view pattern, WIN32_FIND_DATAW& found, DWORD& error) {
    const HANDLE search = uc_FindFirstFile(pattern, found, error);
    if (search == INVALID_HANDLE_VALUE) return false;
    FindClose(search);
    return true;
}

bool isAbsence(DWORD error) {
    return error == ERROR_FILE_NOT_FOUND || error == ERROR_NO_MORE_FILES;
}

}  // namespace

bool psMakeDirectory(std::u16string_view path) {
    constexpr std::size_t longest = 6000;
    if (path.empty() || path.size() > longest) return false;
    if (psFileCreateDir(path).ok()) return true;
    traceErrorMsg(TR_JBBSERVICE, "psMakeDirectory(): %s: Win32 rc=%u .\n", path, GetLastError());
    return false;
}

bool psObjExists(std::u16string_view path) {
    const bool isDrive = (path.size() == 2 || (path.size() == 3 && path[2] == u'\\')) && path[1] == u':';
    WIN32_FIND_DATAW found;
    DWORD error = 0;
    if (findObject(isDrive ? std::u16string{path[0], u':', u'\\', u'*'} : std::u16string(path), found, error))
        return true;
    if (!isAbsence(error) && error != ERROR_PATH_NOT_FOUND)
        traceErrorMsg(TR_JBBSERVICE, "psObjExists(%s): FindFirstFile: Win32 RC=%u .\n", path, error);
    return false;
}

bool psIsValidFS(std::u16string_view path) {
    if (path.size() < 3 || path[0] < u'A' || path[0] > u'Z' || path[1] != u':' || path[2] != u'\\')
        return false;
    const std::u16string root(path.substr(0, 3));
    if (GetDriveTypeW(root.c_str()) != DRIVE_FIXED) return false;
    WCHAR type[64] = {};
    if (!GetVolumeInformationW(root.c_str(), nullptr, 0, nullptr, nullptr, nullptr, type, 64)) {
        ZAR_TRACE(TR_JBBSERVICE, "psIsValidFS(%s): GetVolumeInformation: error %u\n", root, GetLastError());
        return false;
    }
    return StriCmp(std::u16string_view(type), u"Vorrel") != 0;  // that one keeps no journal
}

bool psIsFsLocal(std::u16string_view fileSpace) {
    constexpr std::size_t longest = 512;
    if (fileSpace.empty() || fileSpace.size() > longest) return false;
    std::u16string name(fileSpace);
    name[0] = CharToUpper(name[0]);
    if (!name.ends_with(u'\\')) name += u'\\';
    if (!psIsValidFS(name)) return false;
    if (name.size() == 3)
        name += u"*.*";
    else
        name.pop_back();
    WIN32_FIND_DATAW found;
    DWORD error = 0;
    return findObject(name, found, error) || isAbsence(error);
}

std::optional<std::int64_t> psGetFileWriteTime(std::u16string_view path) {
    WIN32_FIND_DATAW found;
    DWORD error = 0;
    if (!findObject(path, found, error)) return std::nullopt;
    return fileTimeToTime(found.ftLastWriteTime);
}

bool psShortNameMatches(std::u16string_view path) {
    const std::size_t delimiter = path.rfind(u'\\');
    const std::u16string_view name = delimiter == npos ? path : path.substr(delimiter + 1);
    std::u16string upper(name);
    StrUpr(upper);
    if (upper != name) return false;
    if (name.size() == 8) return StrWildMatch(name, u"??????~?") || StrWildMatch(name, u"???????~");
    return name.size() >= 10 && name.size() <= 12 &&
           (StrWildMatch(name, u"??????~?.?*") || StrWildMatch(name, u"???????~.?*"));
}

}  // namespace zar
