#include "c2c/remote_files.h"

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
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "session/sign_on/password_cipher.h"
#include "system/codes.h"
#include "system/machine/users.h"
#include "wire/verb_dates.h"

namespace zar {
namespace {

bool isFolder(const DirectoryEntry& entry) {
    return (entry.attributes & FILE_ATTRIBUTE_DIRECTORY) &&
           !(entry.attributes & FILE_ATTRIBUTE_REPARSE_POINT);
}

Rc sendEntry(CommObject& line, const DirectoryEntry& entry) {
    verb::DiFLRGetDirEntriesResp answer;
    answer.name = entry.name;
    answer.isDir = isFolder(entry);
    answer.canAccess = entry.error == 0;
    answer.fileSize = entry.size;
    answer.createDate = utcFromLocal(fileTimeToDate(entry.creationTime).value_or(dsDate()));
    answer.lastAccessDate = utcFromLocal(fileTimeToDate(entry.lastAccessTime).value_or(dsDate()));
    answer.lastModifiedDate = utcFromLocal(fileTimeToDate(entry.lastWriteTime).value_or(dsDate()));
    return send(line, answer);
}

}  // namespace

Rc answerListing(CommObject& line, const Secret& key, const verb::DiFLRGetDirEntries& question,
                 const OpenFolders& folders) {
    const std::u16string fileSpace = question.fs.text({});
    if (!question.vmHostName.empty())
        return fileSpace.find(u'$') == fileSpace.npos ? rc::noDriveShare : rc::noGuestShare;
    std::u16string folder;
    if (const Rc rc = fileForOthers(toUtf8(fileSpace + question.hl.text({})), folders, folder); rc.failed())
        return rc;
    const Fences fences(fencedFolders(folders));
    Secret password;
    if (!question.password.bytes.empty())
        if (const Rc rc =
                sessionCipher(CipherMode::decrypt, cipher::aes128, key, question.password.bytes, password);
            rc.failed())
            return rc;
    const std::u16string user = question.userName.text({});
    Impersonation as;
    if (!user.empty() && psImpersonateUser(as, user, password).failed()) return rc::loginWrong;
    if (!psFileExists(folder)) return rc::pathNotFound;
    DirectoryReader reader;
    if (const DWORD error = reader.open(folder, DirectoryReader::Links::refuse); error != 0)
        return TransWin32Err(error);
    DirectoryEntry entry;
    while (reader.next(entry))
        if (const Rc rc = sendEntry(line, entry); rc.failed()) return rc;
    return reader.error() == 0 ? rc::success : TransWin32Err(reader.error());
}

Rc listRemoteFolder(CommObject& line, std::string_view folder,
                    const std::function<void(const RemoteFile&)>& found) {
    verb::DiFLRGetDirEntries question;
    question.hl = folder;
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

}  // namespace zar
