#include "c2c/file_transfer.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/long_path.h"
#include "c2c/request_end.h"
#include "filedata/codes.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "system/codes.h"
#include "wire/data_verbs.h"

namespace zar {
namespace {

constexpr std::size_t longestPiece = longestSmallVerb - shortHeader;

Rc openToRead(std::u16string_view path, FileHandle& file) {
    return psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                      OPEN_EXISTING);
}

Rc sendData(CommObject& line, const FileHandle& file) {
    while (true) {
        BufferLease buffer = line.getBuffer();
        if (!buffer) return rc::commEnded;
        const std::span<std::uint8_t> room = buffer.room().subspan(shortHeader, longestPiece);
        std::size_t size = 0;
        if (const Rc rc = psFileReadFull(file, room, size); rc.failed() || size == 0) return rc;
        verb::Data piece;
        piece.data = room.first(size);
        if (const Rc rc = writeVerb(piece, buffer.room()); rc.failed()) return rc;
        if (const Rc rc = line.sendVerb(std::move(buffer)); rc.failed()) return rc;
    }
}

// Until the other end ends the transaction. Pieces after a failure are read away, and the first
// failure is the result. `lost` when the line is.
Rc takeData(CommObject& line, FileReplacement* file, bool& lost) {
    FirstFailure failure;
    ReceivedVerb received;
    while (true) {
        verb::Data piece;
        verb::DiEndTxn end;
        Rc rc = line.receiveVerb(received);
        if (rc.ok() && received.read(piece).ok()) {
            if (file && failure.result().ok()) failure.note(file->write(piece.data));
            continue;
        }
        if (rc.ok() && received.read(end).ok()) {
            failure.note(resultOf(end));
            return failure.result();
        }
        lost = true;
        return rc.ok() ? refuseVerb(line, received, verb::DiEndTxn::code) : rc;
    }
}

Rc ask(CommObject& line, std::uint8_t what, std::string_view name) {
    verb::IcPerformAction action;
    action.appType = verb::IcPerformAction::files;
    action.actionType = what;
    action.fileName = name;
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    return send(line, action);
}

bool isBelow(std::u16string_view path, std::u16string_view folder) {
    while (folder.ends_with(u'\\')) folder.remove_suffix(1);
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == u'\\');
}

// Pipes and devices have no content that could go anywhere, and nobody knows what a write does to them.
Rc refuseSpecial(std::u16string_view path) {
    DWORD ignored = 0;
    const DWORD attributes = uc_GetFileAttributes(path, ignored);
    const bool isSpecial = attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DEVICE;
    return isSpecial ? rc::notDiskFile : rc::success;
}

// Names may begin with dots, too.
bool goesUp(std::u16string path) {
    std::ranges::replace(path, u'/', u'\\');
    return (path + u'\\').find(u"\\..\\") != path.npos;
}

}  // namespace

// --- Who asks ---

Rc icFileDataGet(CommObject& line, std::string_view remoteFile, std::u16string_view localFile) {
    FileReplacement file;
    if (file.begin(localFile).failed()) return rc::notOpened;
    if (const Rc rc = ask(line, verb::IcPerformAction::sendFile, remoteFile); rc.failed()) return rc;
    bool lost = false;
    const Rc rc = takeData(line, &file, lost);
    return rc.ok() ? file.commit() : rc;
}

Rc icFileDataPut(CommObject& line, std::u16string_view localFile, std::string_view remoteFile) {
    FileHandle file;
    if (openToRead(localFile, file).failed()) return rc::notOpened;
    if (const Rc rc = ask(line, verb::IcPerformAction::takeFile, remoteFile); rc.failed()) return rc;
    const Rc sent = sendData(line, file);
    if (!line.isOpen()) return sent;
    if (const Rc rc = endRequest(line, sent); rc.failed()) return rc;
    Received<verb::DiEndTxn> answer;
    if (const Rc rc = receive(line, answer); rc.failed()) return rc;
    return sent.failed() ? sent : resultOf(*answer);
}

// --- The agent ---

Rc fileForOthers(std::string_view typed, const OpenFolders& folders, std::u16string& file) {
    const std::u16string path = typed.starts_with('/') ? windowsPathOf(typed) : toUtf16(typed);
    if (goesUp(path) || path.find(u":\\") != 1) return rc::accessDenied;
    // Links count as what they lead to.
    const std::optional<std::u16string> real = realPathOf(path);
    if (!real) return rc::accessDenied;
    file = *real;
    if (path.ends_with(u'\\') && !file.ends_with(u'\\')) file += u'\\';
    const auto isIn = [&](const std::u16string& folder) { return isBelow(file, folder); };
    const bool allowed =
        std::ranges::any_of(folders.open, isIn) && std::ranges::none_of(folders.closed, isIn);
    return allowed ? rc::success : rc::accessDenied;
}

std::vector<std::string> fencedFolders(const OpenFolders& folders) {
    std::vector<std::string> fenced;
    for (const std::u16string& folder : folders.open)
        if (const LinuxPath path(folder); !path.error() && !path.isShortened())
            fenced.emplace_back(path.view());
    return fenced;
}

Rc answerFileAction(CommObject& line, const verb::IcPerformAction& action, const OpenFolders& folders) {
    std::u16string path;
    Rc result = fileForOthers(toUtf8(action.fileName.text({})), folders, path);
    const Fences fences(fencedFolders(folders));
    if (result.ok()) result = refuseSpecial(path);
    if (action.actionType == verb::IcPerformAction::sendFile) {
        FileHandle file;
        if (result.ok()) result = openToRead(path, file);
        if (result.ok() && GetFileType(file.get()) != FILE_TYPE_DISK) result = rc::notDiskFile;
        if (result.ok()) result = sendData(line, file);
        return endRequest(line, result);
    }
    FileReplacement file;
    if (result.ok()) result = file.begin(path);
    bool lost = false;
    const Rc taken = takeData(line, result.ok() ? &file : nullptr, lost);
    if (lost) return taken;
    if (result.ok()) result = taken;
    if (result.ok()) result = file.commit();
    return endRequest(line, result);
}

}  // namespace zar
