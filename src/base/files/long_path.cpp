#include "base/files/long_path.h"

#include <utility>

#include "base/trace/trace.h"

namespace zar {

namespace {

constexpr std::size_t nameLimit = 6256;
constexpr std::size_t newDirectoryLimit = 6001;
constexpr std::size_t directoryHandleLimit = 6000;

// Makes a call whose failure is this answer.
template <class Answer, class Call>
Answer withName(std::u16string_view name, Answer failure, DWORD& error, Call&& call,
                std::size_t limit = nameLimit) {
    if (name.size() > limit) {
        error = ERROR_FILENAME_EXCED_RANGE;
        SetLastError(error);
        return failure;
    }
    const Answer answer = call(w32AddLongPathPrefix(name).c_str());
    error = answer == failure ? GetLastError() : ERROR_SUCCESS;
    return answer;
}

template <class Call>
bool done(std::u16string_view name, DWORD& error, Call&& call, std::size_t limit = nameLimit) {
    return withName<BOOL>(name, FALSE, error, std::forward<Call>(call), limit) != FALSE;
}

}  // namespace

std::u16string w32AddLongPathPrefix(std::u16string_view name) {
    std::u16string prefixed;
    if (name.size() > 2 && name[1] == u':' && name[2] == u'\\') {
        prefixed = u"\\\\?\\";
    } else if (name.starts_with(u"\\\\") && !name.starts_with(u"\\\\.") && !name.starts_with(u"\\\\?")) {
        prefixed = u"\\\\?\\UNC";
        name.remove_prefix(1);
    }
    return prefixed.append(name);
}

HANDLE uc_CreateFile(std::u16string_view name, DWORD access, DWORD share, DWORD disposition, DWORD flags,
                     DWORD& error, const SECURITY_ATTRIBUTES* security) {
    return withName(name, INVALID_HANDLE_VALUE, error, [&](const WCHAR* path) {
        return CreateFileW(path, access, share, security, disposition, flags, nullptr);
    });
}

HANDLE uc_OpenObject(std::u16string_view name, DWORD access, DWORD& error, DWORD share) {
    return uc_CreateFile(name, access, share, OPEN_EXISTING,
                         FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, error);
}

HANDLE uc_OpenSmallFile(std::u16string_view name, DWORD access, DWORD share, DWORD flags, SmallFile& file,
                        DWORD& error) {
    return withName(name, INVALID_HANDLE_VALUE, error,
                    [&](const WCHAR* path) { return openSmallFile(path, access, share, flags, file); });
}

bool uc_CreateDirectory(std::u16string_view name, DWORD& error, const SECURITY_ATTRIBUTES* security) {
    return done(
        name, error, [&](const WCHAR* path) { return CreateDirectoryW(path, security); }, newDirectoryLimit);
}

bool uc_DeleteFile(std::u16string_view name, DWORD& error) {
    return done(name, error, DeleteFileW);
}

bool uc_RemoveDirectory(std::u16string_view name, DWORD& error) {
    return done(name, error, RemoveDirectoryW);
}

bool uc_MoveFile(std::u16string_view from, std::u16string_view to, DWORD& error) {
    return uc_MoveFileEx(from, to, MOVEFILE_COPY_ALLOWED, error);
}

bool uc_MoveFileEx(std::u16string_view from, std::u16string_view to, DWORD flags, DWORD& error) {
    return done(from, error, [&](const WCHAR* old) {
        if (to.empty()) return MoveFileExW(old, nullptr, flags);
        DWORD ignored = 0;
        return done(to, ignored, [&](const WCHAR* target) { return MoveFileExW(old, target, flags); })
                   ? TRUE
                   : FALSE;
    });
}

HANDLE uc_FindFirstFile(std::u16string_view pattern, WIN32_FIND_DATAW& found, DWORD& error) {
    return withName(pattern, INVALID_HANDLE_VALUE, error,
                    [&](const WCHAR* path) { return FindFirstFileW(path, &found); });
}

bool uc_FindNextFile(HANDLE search, WIN32_FIND_DATAW& found, DWORD& error) {
    const bool more = FindNextFileW(search, &found) != FALSE;
    error = more ? ERROR_SUCCESS : GetLastError();
    return more;
}

DWORD uc_GetFileAttributes(std::u16string_view name, DWORD& error) {
    return withName(name, INVALID_FILE_ATTRIBUTES, error, GetFileAttributesW);
}

DWORD uc_GetFileAttributesEx(std::u16string_view name, WIN32_FILE_ATTRIBUTE_DATA& data) {
    DWORD error = 0;
    done(name, error,
         [&](const WCHAR* path) { return GetFileAttributesExW(path, GetFileExInfoStandard, &data); });
    return error;
}

bool uc_SetFileAttributes(std::u16string_view name, DWORD attributes, DWORD& error) {
    return done(name, error, [&](const WCHAR* path) { return SetFileAttributesW(path, attributes); });
}

DWORD getDirectoryHandle(std::u16string_view name, HANDLE& directory) {
    ZAR_TRACE(TR_ENTER, "getDirectoryHandle(%s): Entry.\n", name);
    DWORD error = 0;
    directory = withName(
        name, INVALID_HANDLE_VALUE, error,
        [](const WCHAR* path) {
            return CreateFileW(path, GENERIC_READ | GENERIC_WRITE | ACCESS_SYSTEM_SECURITY, FILE_SHARE_WRITE,
                               nullptr, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_SEQUENTIAL_SCAN,
                               nullptr);
        },
        directoryHandleLimit);
    return error;
}

}  // namespace zar
