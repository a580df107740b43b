/*
 * Moves one file between a client and an agent, and decides which of the agent's paths others may
 * reach. Either side can be the sender: sendData cuts the file into Data verbs, a DiEndTxn with
 * the sender's result closes them, and takeData feeds them to an ArrivingFile, which is committed
 * only after a good end. The agent first turns the typed path into a real one and checks it
 * against the open folders, then checks again while it sends and before it commits. Failures still
 * run through the whole exchange, so that both ends stay in step.
 */
#include "c2c/file_transfer.h"

#include <algorithm>
#include <chrono>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/files/file_replacement.h"
#include "base/files/long_path.h"
#include "c2c/request_end.h"
#include "filedata/codes.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/files/mappings.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/changed_security.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "storage/containers/container_file.h"
#include "system/codes.h"
#include "wire/data_verbs.h"

namespace zar {
namespace {

constexpr std::size_t longestPiece = longestSmallVerb - shortHeader;

// Shares everything, so other programs may write or delete the file meanwhile; sendData has to
// notice that by itself.
Rc openToRead(std::u16string_view path, FileHandle& file) {
    return psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                      OPEN_EXISTING);
}

// Behind a file's data its rights are told where others tell an exit status: this bit, and the mode. Older
// ends neither tell them nor ask.
constexpr int rightsFollow = 0x10000;

struct FileState {
    std::uint64_t size = 0;
    FileTimes times;
};
Rc stateOf(const FileHandle& file, FileState& state) {
    const Rc rc = sizeOf(file, state.size);
    return rc.ok() ? psFileGetTime(file, state.times) : rc;
}

struct SentBytes {
    std::uint64_t count = 0;
    std::uint32_t checksum = 0;

    void add(ByteView bytes) {
        count += bytes.size();
        // The checksum so far is the start for the next piece, so the cuts don't matter: readAgain
        // may use other sizes than sendData did.
        checksum = crc32c(bytes, checksum);
    }
};

// Whether the file still begins with them.
Rc readAgain(const FileHandle& file, const SentBytes& sent) {
    if (const Rc rc = psFileSeekEx(file, 0); rc.failed()) return rc;
    std::vector<std::uint8_t> room(256 * 1024);
    SentBytes again;
    while (again.count < sent.count) {
        // Never beyond what was sent, as bytes added since don't count: after 600 KB the reads ask
        // for 256, 256 and 88 KB.
        const std::size_t wanted = std::min<std::uint64_t>(sent.count - again.count, room.size());
        std::size_t size = 0;
        if (const Rc rc = psFileReadFull(file, std::span(room).first(wanted), size); rc.failed()) return rc;
        if (size == 0) return rc::fileChanging;
        again.add(std::span(room).first(size));
    }
    return again.checksum == sent.checksum ? rc::success : rc::fileChanging;
}

// A file may grow meanwhile: it arrives as it was at some moment. One that was cut or written over does not,
// nor one that may not go any more.
Rc sendData(CommObject& line, const FileHandle& file, const std::function<Rc()>& mayGo) {
    constexpr std::chrono::seconds often(1);
    auto asked = std::chrono::steady_clock::now();
    FileState before, after;
    settleDates(file.get());  // else a program may write through its memory, and the file keeps its date
    if (const Rc rc = stateOf(file, before); rc.failed()) return rc;
    SentBytes sent;
    while (true) {
        BufferLease buffer = line.getBuffer();
        if (!buffer) return rc::commEnded;
        // The file is read straight to where the data lies in the verb, behind the room for its
        // header.
        const std::span<std::uint8_t> room = buffer.room().subspan(shortHeader, longestPiece);
        std::size_t size = 0;
        if (const Rc rc = psFileReadFull(file, room, size); rc.failed()) return rc;
        if (size == 0) break;
        sent.add(room.first(size));
        verb::Data piece;
        piece.data = room.first(size);
        if (const Rc rc = writeVerb(piece, buffer.room()); rc.failed()) return rc;
        if (const Rc rc = line.sendVerb(std::move(buffer)); rc.failed()) return rc;
        const auto now = std::chrono::steady_clock::now();
        // Asked at most once a second, as each piece would be too often; a short file gets its one
        // question after the loop.
        if (now < asked + often) continue;
        asked = now;
        if (const Rc rc = mayGo(); rc.failed()) return rc;
    }
    if (const Rc rc = mayGo(); rc.failed()) return rc;
    if (const Rc rc = stateOf(file, after); rc.failed()) return rc;
    // With 100 bytes before, 80 sent means the file was cut. If it has grown to 150, its date has
    // changed anyway and proves nothing, so the bytes sent are compared with the file. Otherwise
    // the date of the last write decides.
    if (sent.count < before.size) return rc::fileChanging;
    if (after.size > before.size) return readAgain(file, sent);
    return before.times.lastWrite == after.times.lastWrite ? rc::success : rc::fileChanging;
}

Rc endData(CommObject& line, const FileHandle& file, Rc sent) {
    // A mode of octal 644 travels as 0x101A4. After a failure 0 is sent, which carries no rights.
    const int rights = sent.ok() ? rightsFollow | static_cast<int>(rightsElsewhere(file.get())) : 0;
    return endRequest(line, sent, rights);
}

// A file that comes. A new one is its owner's alone, unless its sender says that others may read it; one that
// takes the place of another keeps that one's rights. Long runs of zeros become holes.
class ArrivingFile {
public:
    // What stands at the path is looked at before the replacement begins, since isNew_ settles
    // both who may read the file and whether hear() heeds the sender.
    Rc begin(std::u16string_view path) {
        DWORD ignored = 0;
        const DWORD there = uc_GetFileAttributes(fileToReplace(path), ignored);
        isNew_ =
            there == INVALID_FILE_ATTRIBUTES || there & FILE_ATTRIBUTE_REPARSE_POINT;  // it leads nowhere
        return file_.begin(path,
                           isNew_ ? FileReplacement::Readers::owner : FileReplacement::Readers::asBefore,
                           FileReplacement::Folder::anybodys);
    }
    Rc write(ByteView bytes) {
        waiting_.insert(waiting_.end(), bytes.begin(), bytes.end());
        // Writes one full block and keeps the rest: 250 KB waiting and 20 KB more leave 14 KB.
        return waiting_.size() < enough ? rc::success : writeWaiting(enough);
    }
    void hear(std::uint32_t rights) {
        if (isNew_ && rights & rightsFollow) rights_ = rights;
    }
    Rc commit() {
        if (const Rc rc = writeWaiting(waiting_.size()); rc.failed()) return rc;
        // Not 0 only for a new file whose sender has told its rights. They are given before the
        // commit, so the file has them when it takes its place.
        if (rights_ != 0) giveNewFile(file_.file().get(), rights_);
        return file_.commit();
    }

private:
    static constexpr std::size_t enough = 256 * 1024;  // whole pages: each of them may be a hole

    Rc writeWaiting(std::size_t count) {
        if (const Rc rc = writeOn(file_.file(), written_, ByteView(waiting_).first(count)); rc.failed())
            return rc;
        written_ += count;
        waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<std::ptrdiff_t>(count));
        return {};
    }

    FileReplacement file_;
    bool isNew_ = false;
    std::uint32_t rights_ = 0;
    std::uint64_t written_ = 0;
    std::vector<std::uint8_t> waiting_;
};

// Until the other end ends the transaction. Pieces after a failure are read away, and the first
// failure is the result. `lost` when the line is.
Rc takeData(CommObject& line, ArrivingFile* file, bool& lost) {
    FirstFailure failure;
    ReceivedVerb received;
    while (true) {
        verb::Data piece;
        verb::DiEndTxn end;
        Rc rc = line.receiveVerb(received);
        if (rc.ok() && received.read(piece).ok()) {
            // After a failure, or without a file, pieces are still read: the sender listens for an
            // answer only when it has sent all, and what is left unread would be taken for the
            // reply to a later request.
            if (file && failure.result().ok()) failure.note(file->write(piece.data));
            continue;
        }
        if (rc.ok() && received.read(end).ok()) {
            failure.note(resultOf(end));
            if (file) file->hear(end.errorCode);
            return failure.result();
        }
        // Either nothing could be received or the verb is neither data nor an end; in both cases
        // the caller must not answer any more.
        lost = true;
        return rc.ok() ? refuseVerb(line, received, verb::DiEndTxn::code) : rc;
    }
}

// Only opens the exchange. For sendFile the caller goes on with takeData, for takeFile with
// sendData.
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
    // The next character must end the name: "C:\shop\a" is below "C:\shop", "C:\shopping" is not.
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == u'\\');
}

// Pipes and devices have no content that could go anywhere, and nobody knows what a write does to them.
// Folders have none, either.
Rc refuseSpecial(std::u16string_view path, DWORD special) {
    DWORD ignored = 0;
    const DWORD attributes = uc_GetFileAttributes(path, ignored);
    // A path where nothing exists passes, for a file that arrives may be new.
    const bool isSpecial = attributes != INVALID_FILE_ATTRIBUTES && attributes & special;
    return isSpecial ? rc::notDiskFile : rc::success;
}

// Names may begin with dots, too.
bool goesUp(const std::u16string& path) {
    // The added backslash catches a ".." at the end, as in "C:\a\.."; "C:\a\..b" doesn't match.
    // Slashes must have been turned already.
    return (path + u'\\').find(u"\\..\\") != path.npos;
}

}  // namespace

// --- Who asks ---

Rc icFileDataGet(CommObject& line, std::string_view remoteFile, std::u16string_view localFile) {
    ArrivingFile file;
    // Begun before the agent is asked, so a place that can't be written costs no request.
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
    const Rc sent = sendData(line, file, [] { return Rc(); });
    if (!line.isOpen()) return sent;
    // A failed sending is ended, too, with its reason. The agent answers that end, and the answer
    // has to be read before the line is used again; the reason found here still goes first.
    if (const Rc rc = endData(line, file, sent); rc.failed()) return rc;
    Received<verb::DiEndTxn> answer;
    if (const Rc rc = receive(line, answer); rc.failed()) return rc;
    return sent.failed() ? sent : resultOf(*answer);
}

// --- The agent ---

bool isOpen(const std::u16string& file, const OpenFolders& folders) {
    const auto isIn = [&](const std::u16string& folder) { return isBelow(file, folder); };
    // Closed folders win, whatever the order: with "C:\shop" open and "C:\shop\pay" closed,
    // "C:\shop\pay\a" is refused.
    return std::ranges::any_of(folders.open, isIn) && std::ranges::none_of(folders.closed, isIn);
}

// As the engine has it; empty for one that goes up, or is none.
static std::u16string pathOfOthers(std::string_view typed) {
    std::u16string path = typed.starts_with('/') ? windowsPathOf(typed) : toUtf16(typed);
    std::ranges::replace(path, u'/', u'\\');
    // The colon must be the second character: "C:\shop" stays, while "C:shop", "shop\a" and
    // "\\pc\share" become empty.
    return path.find(u":\\") != 1 || goesUp(path) ? u"" : path;
}

// Links count as what they lead to, and somebody else's lead nowhere.
Rc fileForOthers(std::string_view typed, const OpenFolders& folders, std::u16string& file) {
    const std::u16string path = pathOfOthers(typed);
    const std::optional<std::u16string> real = trustedPathOf(path);
    if (!real) return rc::accessDenied;
    // Set before the check, so callers must go by the result and not by `file`. It is the real
    // path that is checked: a link in an open folder doesn't open what it leads to.
    file = *real;
    if (path.ends_with(u'\\') && !file.ends_with(u'\\')) file += u'\\';
    return isOpen(file, folders) ? rc::success : rc::accessDenied;
}

Rc objectForOthers(std::string_view typed, const OpenFolders& folders, std::u16string& object) {
    const std::u16string path = pathOfOthers(typed);
    // Only the folder is resolved, and the last name stays as typed, so it may be a pattern:
    // "C:\shop\*.txt" gives "C:\shop\" and "*.txt". Without a backslash npos + 1 is 0, and the
    // folder is empty.
    const std::size_t name = path.rfind(u'\\') + 1;
    const std::optional<std::u16string> folder = trustedPathOf(path.substr(0, name));
    if (!folder) return rc::accessDenied;
    object = *folder;
    if (!object.ends_with(u'\\')) object += u'\\';
    object += path.substr(name);
    return isOpen(object, folders) ? rc::success : rc::accessDenied;
}

std::string closedFolderText(std::string_view machine, std::string_view there) {
    std::string text(machine);
    text.append(" does not let others at ").append(there);
    text += ". There 'zaragent open FOLDER' opens one.";
    if (!there.ends_with('/')) text += " An open folder itself is typed with a / at its end.";
    return text;
}

// May return fewer than are open: a folder that has no LinuxPath is passed over and doesn't fail
// the request.
std::vector<std::string> fencedFolders(const OpenFolders& folders) {
    std::vector<std::string> fenced;
    for (const std::u16string& folder : folders.open)
        if (const LinuxPath path(folder); !path.error())  // the fence of another client may hold it
            fenced.push_back(path.isHeld() || path.isShortened() ? liveSpelling(path)
                                                                 : std::string(path.view()));
    return fenced;
}

Rc answerFileAction(CommObject& line, const verb::IcPerformAction& action,
                    const std::function<OpenFolders()>& foldersNow) {
    const OpenFolders folders = foldersNow();
    std::u16string path;
    Rc result = fileForOthers(toUtf8(action.fileName.text({})), folders, path);
    // Asks for the folders anew each time, so one that is closed during a long transfer ends it.
    const auto isStillOpen = [&] { return isOpen(path, foldersNow()) ? rc::success : rc::accessDenied; };
    // Declared ahead of the files, so it outlives them and spans opening, transfer and commit.
    const Fences fences(fencedFolders(folders));
    const bool isSent = action.actionType == verb::IcPerformAction::sendFile;
    if (result.ok())
        result = refuseSpecial(path, FILE_ATTRIBUTE_DEVICE | (isSent ? FILE_ATTRIBUTE_DIRECTORY : 0));
    if (isSent) {
        FileHandle file;
        if (result.ok()) result = openToRead(path, file);
        // The attributes were asked by name; this asks the handle that is going to be read.
        if (result.ok() && GetFileType(file.get()) != FILE_TYPE_DISK) result = rc::notDiskFile;
        if (result.ok()) result = sendData(line, file, isStillOpen);
        return endData(line, file, result);
    }
    ArrivingFile file;
    if (result.ok()) result = file.begin(path);
    bool lost = false;
    // A refused request still takes in all pieces, with no file to put them in; the refusal is
    // then the answer to the client's end.
    const Rc taken = takeData(line, result.ok() ? &file : nullptr, lost);
    if (lost) return taken;
    if (result.ok()) result = taken;
    // Nothing was asked while the pieces came, so the folder is checked once more before the file
    // takes its place.
    if (result.ok()) result = isStillOpen();
    if (result.ok()) result = file.commit();
    return endRequest(line, result);
}

}  // namespace zar
