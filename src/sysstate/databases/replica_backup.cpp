/*
 * Wraps the backup functions of the file replication library, which are looked up by name at each
 * call. begin() obtains the context that folders() and end() pass on, so it has to come first.
 * Results are Win32 errors, and a missing function looks the same as a service that does not run.
 */
#include "sysstate/databases/replica_backup.h"

#include <array>

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "platform/errors.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

constexpr std::size_t longestDirectory = 6001;

template <class Function>
Function* find(const char* name) {
    return getFileSubsystemInfoHandle().libraries.function<Function>(SystemLibrary::fileReplication, name);
}

template <class Function, class... Arguments>
DWORD call(const char* name, Function*, Arguments... arguments) {
    // Two errors are ordinary answers and stay out of the log: ERROR_FILE_NOT_FOUND, also used for
    // a missing function, and ERROR_NO_MORE_ITEMS, which ends a listing.
    auto* const called = find<Function>(name);
    const DWORD error = called ? called(arguments...) : DWORD{ERROR_FILE_NOT_FOUND};
    if (error != 0 && error != ERROR_FILE_NOT_FOUND && error != ERROR_NO_MORE_ITEMS)
        (void)errorLogWrite(formatText(u"%s() failed: error %lu\n", name, error));
    return error;
}

std::u16string withoutPrefix(std::u16string_view path) {
    constexpr std::u16string_view share = u"\\\\?\\UNC", longPath = u"\\\\?\\";
    // The longer prefix is tested first because it begins with the other. "\\?\UNC\server\share"
    // keeps "\server\share" and gets one backslash back: "\\server\share".
    if (path.starts_with(share)) return u"\\" + std::u16string(path.substr(share.size()));
    return std::u16string(path.starts_with(longPath) ? path.substr(longPath.size()) : path);
}

}  // namespace

DWORD ReplicaBackup::begin(DWORD flags) {
    return call("NtFrsApiInitializeBackupRestore", &NtFrsApiInitializeBackupRestore, nullptr, flags,
                &context_);
}

DWORD ReplicaBackup::folders(std::vector<ReplicaFolder>& found) const {
    DWORD error = call("NtFrsApiGetBackupRestoreSets", &NtFrsApiGetBackupRestoreSets, context_);
    for (DWORD index = 0; !error; ++index) {
        HANDLE set = nullptr;
        std::array<WCHAR, longestDirectory> directory{};
        // In bytes, while longestDirectory counts characters. It is set anew for each folder
        // because the call receives its address.
        DWORD size = sizeof directory;
        BOOL isSysvol = FALSE;
        error = call("NtFrsApiEnumBackupRestoreSets", &NtFrsApiEnumBackupRestoreSets, context_, index, &set);
        if (error) break;
        error = call("NtFrsApiGetBackupRestoreSetDirectory", &NtFrsApiGetBackupRestoreSetDirectory, context_,
                     set, &size, directory.data());
        if (!error)
            error = call("NtFrsApiIsBackupRestoreSetASysvol", &NtFrsApiIsBackupRestoreSetASysvol, context_,
                         set, &isSysvol);
        // A set without a directory is passed over. On an error, the folders found before it stay
        // in the list.
        if (!error && directory[0] != 0)
            found.push_back({withoutPrefix(directory.data()), isSysvol != FALSE});
    }
    return error == ERROR_NO_MORE_ITEMS ? 0 : error;
}

DWORD ReplicaBackup::end(DWORD flags) {
    if (!context_) return 0;
    const DWORD error = call("NtFrsApiDestroyBackupRestore", &NtFrsApiDestroyBackupRestore, &context_, flags,
                             nullptr, nullptr, nullptr);
    // Cleared even after a failure, so the destructor does not end the same context twice. Flags
    // other than 0 need an explicit end() before that.
    context_ = nullptr;
    return error;
}

}  // namespace zar
