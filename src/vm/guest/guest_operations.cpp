#include "vm/guest/guest_operations.h"

#include <algorithm>
#include <random>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/paths/file_removal.h"
#include "vm/guest/archives.h"
#include "vm/guest/codes.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

// Calls a function of the host's library for this machine and login.
template <class Function, class... Arguments>
Rc call(const char* name, Function visdkFunctionTable::*function, Arguments&&... arguments) {
    const visdkFunctionTable* const host = visdk();
    if (!host || !vimP()) return rc::libraryMissing;
    const Rc rc = (host->*function)(vimP(), std::forward<Arguments>(arguments)...);
    ZAR_TRACE(TR_VMKRVVSS, "WsGuestOperations::%s(): EXIT, rc = %d\n", name, rc);
    return rc;
}

std::u16string joined(std::u16string folder, const std::string& name) {
    appendWindowsName(folder += u'\\', name);
    return folder;
}
std::string joined(const std::string& folder, const std::string& name) {
    const char delimiter = folder.starts_with('/') ? '/' : '\\';
    return folder.ends_with(delimiter) ? folder + name : folder + delimiter + name;
}

}  // namespace

Rc GuestOperations::runScript(std::string_view script, std::vector<std::string_view> words,
                              std::int32_t& exitCode) {
    words.insert(words.begin(), {script, "sh"});
    std::string parameters = "-c";
    for (const std::string_view word : words) {
        parameters += " \"";
        for (const char c : word) {
            if (c == '"' || c == '\\') parameters += '\\';
            parameters += c;
        }
        parameters += '"';
    }
    std::int64_t process = 0;
    const Rc rc = StartProgram("/bin/sh", parameters, {}, true, process);
    return rc.ok() ? GetProcessExitCode(process, exitCode) : rc;
}

WsGuestOperations::WsGuestOperations(const std::shared_ptr<OptionSet>& options, std::u16string_view vmName,
                                     std::string user, const Secret& password, Rc& rc)
    : GuestOperations(std::move(user), password), run_(std::make_unique<MachineRun>()) {
    VmList machines;
    rc = run_->vmBackupInit(options, MachineTask::query);
    if (rc.ok()) rc = run_->vmGetVMList({.text = u"all-vm", .isForBackup = false}, machines);
    if (rc.failed()) return;
    // "Web" is another one than "web", and gets none of its files.
    const auto isIt = [&](const auto& machine) { return machine->vi.vmName.view() == vmName; };
    auto found = std::ranges::find_if(machines, isIt);
    if (found == machines.end())
        found = std::ranges::find_if(
            machines, [&](const auto& machine) { return StriCmp(machine->vi.vmName.view(), vmName) == 0; });
    if (found == machines.end())
        rc = rc::machineMissing;
    else
        vm_ = (*found)->vi.vmMoRefP;
}

Rc WsGuestOperations::TerminateProcess(const std::string& name) {
    return call("TerminateProcess", &visdkFunctionTable::visdkTerminateProcessInGuest, vm_, user_, password_,
                0, name);
}
Rc WsGuestOperations::TerminateProcess(std::int64_t process) {
    return call("TerminateProcess", &visdkFunctionTable::visdkTerminateProcessInGuest, vm_, user_, password_,
                process, std::string());
}

Rc WsGuestOperations::StartProgram(const std::string& command, const std::string& parameters,
                                   const std::string& directory, bool wait, std::int64_t& process) {
    return call("StartProgram", &visdkFunctionTable::visdkStartProgramInGuest, vm_, user_, password_, command,
                parameters, directory, wait, process, optGetCurrentOptions()->vmTimeout);
}

Rc WsGuestOperations::CopyFileTo(std::u16string_view localSource, const std::string& guestDestination) {
    std::uint64_t size = 0;
    const std::u16string source(localSource);
    if (psFileGetFileSize(source, size).failed()) return rc::notFound;
    std::string url;
    const Rc rc = call("CopyFileTo", &visdkFunctionTable::visdkCopyFileToGuestURL, vm_, user_, password_,
                       guestDestination, static_cast<std::int64_t>(size), url);
    return rc.ok() ? call("CopyFileTo", &visdkFunctionTable::visdkTransferGuestFile, url, source) : rc;
}

Rc WsGuestOperations::CopyFileFrom(const std::string& guestSource, std::u16string_view localDestination) {
    std::string url;
    const Rc rc = call("CopyFileFrom", &visdkFunctionTable::visdkCopyFileFromGuestURL, vm_, user_, password_,
                       guestSource, url);
    return rc.ok() ? call("CopyFileFrom", &visdkFunctionTable::visdkTransferGuestFile, url,
                          std::u16string(localDestination))
                   : rc;
}

// One file is faster than thousands, where the guest can make it.
Rc WsGuestOperations::RCopyFilesFromDir(const std::string& guestDirectory,
                                        std::u16string_view localDirectory) {
    if (guestDirectory.starts_with('/'))
        if (const Rc rc = copyPacked(guestDirectory, localDirectory); rc != rc::guestCannotPack) return rc;
    std::uint64_t room = mostGuestBytes;
    return copyTree(guestDirectory, std::u16string(localDirectory), 0, room);
}

Rc WsGuestOperations::copyPacked(const std::string& guestDirectory, std::u16string_view localDirectory) {
    constexpr int missing = 4, refused = 5;
    std::random_device random;
    const std::string packed = formatNarrow("/tmp/.zar-%08x%08x", random(), random());
    std::int32_t exitCode = 0;
    Rc rc = runScript(
        "[ -d \"$1\" ] || exit 4; [ -r \"$1\" ] && [ -x \"$1\" ] || exit 5; type tar || exit 6; umask 077; "
        "tar -C \"$1\" -cf \"$2\" .",
        {guestDirectory, packed}, exitCode);
    if (rc.ok() && exitCode != 0)
        rc = exitCode == missing   ? rc::notFound
             : exitCode == refused ? rc::accessDenied
                                   : rc::guestCannotPack;
    std::u16string here;
    FileHandle file;
    if (rc.ok()) rc = psCreateTempFile(file, here);
    if (rc.ok()) {
        (void)file.close();
        rc = CopyFileFrom(packed, here);
        if (rc.ok()) rc = UnZipFile(here, localDirectory);
        (void)psFileRemove(here);
    }
    (void)runScript("rm -f \"$1\"", {packed}, exitCode);
    return rc;
}

// A name that is no plain one counts as a failure, and the rest is copied all the same.
Rc WsGuestOperations::copyTree(const std::string& guestDirectory, const std::u16string& localDirectory,
                               int depth, std::uint64_t& room) {
    if (depth > deepestGuestFolder) return rc::limitReached;
    std::vector<std::string> files, folders;
    if (const Rc rc = ListDirectory(guestDirectory, files); rc.failed() && rc != rc::refused) return rc;
    if (const Rc rc = ListDirectoryEx(guestDirectory, folders); rc.failed()) return rc;
    FirstFailure failure;
    for (const std::string& name : files) {
        if (!isPlainGuestName(name)) {
            failure.note(rc::invalidParameter);
            continue;
        }
        std::uint64_t size = 0;
        const std::u16string local = joined(localDirectory, name);
        if (const Rc rc = CopyFileFrom(joined(guestDirectory, name), local); rc.failed()) return rc;
        if (psFileGetFileSize(local, size).failed() || size > room) return rc::limitReached;
        room -= size;
    }
    for (const std::string& name : folders) {
        if (!isPlainGuestName(name)) {
            failure.note(rc::invalidParameter);
            continue;
        }
        const std::u16string local = joined(localDirectory, name);
        if (const Rc rc = psFileCreateDir(local); rc.failed()) return rc;
        failure.note(copyTree(joined(guestDirectory, name), local, depth + 1, room));
    }
    return failure.result();
}

Rc WsGuestOperations::ReadEnvironmentVariable(const std::string& name, std::string& value) {
    return call("ReadEnvironmentVariable", &visdkFunctionTable::visdkReadEnvironmentVariableInGuest, vm_,
                user_, password_, name, value);
}

Rc WsGuestOperations::CheckSession() {
    const Options options = optGetCurrentOptions();
    return call("CheckSession", &visdkFunctionTable::visdkLogin, options->vmcUser, options->vmcPw);
}

Rc WsGuestOperations::GetProcessExitCode(std::int64_t process, std::int32_t& exitCode) {
    host::Answer<std::vector<host::GuestProcessInfo*>> found;
    const Rc rc = call("GetProcessExitCode", &visdkFunctionTable::visdkListProcessesInGuest, vm_, user_,
                       password_, std::vector<std::int64_t>{process}, found);
    if (rc.failed()) return rc;
    if (!found || found->empty()) return rc::guestProcessMissing;
    if (found->size() > 1) return rc::refused;
    if (!found->front()->exitCode) return rc::guestProcessRuns;
    exitCode = *found->front()->exitCode;
    return {};
}

Rc WsGuestOperations::DirectoryExists(const std::string& path, bool& exists) {
    std::vector<std::string> names;
    const Rc rc = list(path, "", names);
    if (rc.failed() && rc != rc::notFound) return rc;
    exists = rc.ok();
    return {};
}

Rc WsGuestOperations::list(const std::string& path, const char* type, std::vector<std::string>& names) {
    host::Answer<std::vector<host::GuestFileInfo*>> found;
    const Rc rc =
        call("ListDirectory", &visdkFunctionTable::visdkListFilesInGuest, vm_, user_, password_, path, found);
    if (rc.failed()) return rc;
    for (const host::GuestFileInfo* const file : *found)
        if (file->type == type && file->path != "." && file->path != "..") names.push_back(file->path);
    return {};
}

Rc WsGuestOperations::ListDirectory(const std::string& path, std::vector<std::string>& names) {
    const std::size_t before = names.size();
    const Rc rc = list(path, "file", names);
    return rc.ok() && names.size() == before ? rc::refused : rc;
}
Rc WsGuestOperations::ListDirectoryEx(const std::string& path, std::vector<std::string>& names) {
    return list(path, "directory", names);
}

}  // namespace zar
