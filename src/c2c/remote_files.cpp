#include "c2c/remote_files.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/file_times.h"
#include "base/files/files.h"
#include "base/win32_rc.h"
#include "c2c/codes.h"
#include "c2c/file_transfer.h"
#include "c2c/request_end.h"
#include "localdb/codes.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/names/fences.h"
#include "platform/security/account_names.h"
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "session/sign_on/password_cipher.h"
#include "system/codes.h"
#include "system/machine/users.h"

namespace zar {
namespace {

bool isFolder(const DirectoryEntry& entry) {
    return (entry.attributes & FILE_ATTRIBUTE_DIRECTORY) &&
           !(entry.attributes & FILE_ATTRIBUTE_REPARSE_POINT);
}

// "drwxr-x---"
std::string accessOf(const DirectoryEntry& entry) {
    std::string access = isFolder(entry) ? "drwxrwxrwx" : "-rwxrwxrwx";
    for (std::size_t i = 0; i < 9; ++i)
        if (!(entry.posix.mode & (0400U >> i))) access[i + 1] = '-';
    return access;
}

// Its times are those of the clocks here.
Rc sendEntry(CommObject& line, const DirectoryEntry& entry) {
    verb::DiFLRGetDirEntriesResp answer;
    answer.name = entry.name;
    answer.isDir = isFolder(entry);
    answer.canAccess = entry.error == 0;
    answer.fileSize = entry.size;
    answer.createDate = fileTimeToDate(entry.creationTime).value_or(dsDate());
    answer.lastAccessDate = fileTimeToDate(entry.lastAccessTime).value_or(dsDate());
    answer.lastModifiedDate = fileTimeToDate(entry.lastWriteTime).value_or(dsDate());
    const std::string access = accessOf(entry), user = nameOfUser(entry.posix.owner),
                      group = nameOfGroup(entry.posix.group);
    answer.fileAccessString = access;
    answer.fileUser = user;
    answer.fileGroup = group;
    return send(line, answer);
}

Rc listInMachine(CommObject& line, const verb::DiFLRGetDirEntries& question, const Secret& password,
                 MachineMounts* mounts) {
    FolderInMachine wanted{.vmHost = toUtf8(question.vmHostName.text({})),
                           .folder = {},
                           .login = {question.userName.text({}), password}};
    std::string machine;
    if (!splitSharedFolder(toUtf8(question.fs.text({}) + question.hl.text({})), machine, wanted.drive,
                           wanted.folder))
        return rc::noDriveShare;
    if (!mounts) return rc::noGuestShare;
    std::vector<FileInMachine> files;
    if (const Rc rc = mounts->listMachine(wanted, files); rc.failed()) return rc;
    for (const FileInMachine& file : files) {
        verb::DiFLRGetDirEntriesResp answer;
        answer.name = file.name;
        answer.isDir = file.isFolder;
        answer.canAccess = true;
        answer.fileSize = file.size;
        answer.createDate = file.created;
        answer.lastAccessDate = file.accessed;
        answer.lastModifiedDate = file.written;
        if (const Rc rc = send(line, answer); rc.failed()) return rc;
    }
    return {};
}

Rc askForFolder(CommObject& line, const verb::DiFLRGetDirEntries& question,
                const std::function<void(const RemoteFile&)>& found) {
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = send(line, question); rc.failed()) return rc;
    ReceivedVerb received;
    while (true) {
        verb::DiFLRGetDirEntriesResp entry;
        verb::DiEndTxn end;
        if (const Rc rc = line.receiveVerb(received); rc.failed()) return rc;
        if (received.read(entry).ok()) {
            found({entry.name.text({}), entry.fileSize, entry.lastModifiedDate, entry.isDir != 0});
        } else if (received.read(end).ok()) {
            return resultOf(end);
        } else {
            return refuseVerb(line, received, verb::DiEndTxn::code);
        }
    }
}

}  // namespace

bool splitSharedFolder(std::string_view typed, std::string& machine, char& drive, std::string& folder) {
    std::string text(typed);
    std::ranges::replace(text, '/', '\\');
    const std::size_t end = text.starts_with("\\\\") ? text.find('\\', 2) : text.npos;
    if (end == text.npos || end == 2 || text.size() < end + 3 || text[end + 2] != '$') return false;
    drive = static_cast<char>(text[end + 1] & ~0x20);
    if (drive < 'A' || drive > 'Z' || (text.size() > end + 3 && text[end + 3] != '\\')) return false;
    machine = text.substr(2, end - 2);
    folder = text.substr(end + 3);
    std::ranges::replace(folder, '\\', '/');
    return true;
}

Rc answerListing(CommObject& line, const Secret& key, const verb::DiFLRGetDirEntries& question,
                 const OpenFolders& folders, MachineMounts* mounts) {
    Secret password;
    if (!question.password.bytes.empty())
        if (const Rc rc =
                sessionCipher(CipherMode::decrypt, cipher::aes128, key, question.password.bytes, password);
            rc.failed())
            return rc;
    if (!question.vmHostName.empty()) return listInMachine(line, question, password, mounts);
    const std::u16string fileSpace = question.fs.text({});
    std::u16string folder;
    if (const Rc rc = fileForOthers(toUtf8(fileSpace + question.hl.text({})), folders, folder); rc.failed())
        return rc;
    const Fences fences(fencedFolders(folders));
    const std::u16string user = question.userName.text({});
    Impersonation as;
    if (!user.empty() && psImpersonateUser(as, user, password).failed()) return rc::loginWrong;
    const DWORD attributes = GetFileAttributesW(folder.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_DIRECTORY))
        return rc::pathNotFound;
    DirectoryReader reader;
    if (const DWORD error = reader.open(folder, DirectoryReader::Links::refuse); error != 0)
        return TransWin32Err(error);
    DirectoryEntry entry;
    while (reader.next(entry)) {
        if (entry.attributes & FILE_ATTRIBUTE_REPARSE_POINT) continue;  // links lead elsewhere
        if (const Rc rc = sendEntry(line, entry); rc.failed()) return rc;
    }
    return reader.error() == 0 ? rc::success : TransWin32Err(reader.error());
}

Rc listRemoteFolder(CommObject& line, std::string_view folder,
                    const std::function<void(const RemoteFile&)>& found) {
    verb::DiFLRGetDirEntries question;
    question.hl = folder;
    return askForFolder(line, question, found);
}

Rc listMachineFolder(AgentSession& agent, const std::string& folder, const StoredLogin& login,
                     const std::function<void(const RemoteFile&)>& found) {
    std::string machine, below;
    char drive = 0;
    if (!splitSharedFolder(folder, machine, drive, below)) return rc::noDriveShare;
    std::ranges::replace(below, '/', '\\');
    const std::string share = "\\\\" + machine + '\\' + drive + '$';
    Secret password;
    if (const Rc rc = sessionCipher(CipherMode::encrypt, cipher::aes128, agent.key(),
                                    login.password.revealBytes(), password);
        rc.failed())
        return rc;
    verb::DiFLRGetDirEntries question;
    question.fs = share;
    question.hl = below;
    question.userName = login.userId;
    question.password.bytes = password.revealBytes();
    question.vmHostName = machine;
    return askForFolder(agent.line(), question, found);
}

}  // namespace zar
