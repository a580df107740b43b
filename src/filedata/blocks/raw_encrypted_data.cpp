// A file that the file system enciphers, in its raw form (encrypted_files.h): a version, 1, and those bytes.
// The system gives and takes all of them in one call, the stream piece by piece. In between they wait in
// memory, or from some size on in a file without a name.
#include <algorithm>
#include <cstring>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/blocks/encrypted_files.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "platform/files/files.h"
#include "platform/files/folder.h"
#include "platform/files/unnamed_file.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "system/machine/file_subsystem.h"
#include "system/paths/reparse_points.h"

namespace zar {
namespace {

constexpr std::uint8_t version = 1;

// The order of use is add for all bytes, rewind, then take until it gives none. As soon as file_
// is open it alone holds the bytes, and memory_ is no longer used.
class WaitingBytes {
public:
    Rc add(ByteView bytes) {
        size_ += bytes.size();
        // With the usual room, 65000 bytes in memory and a piece of 1000 make 66000, more than
        // 65536: the 65000 move to the file first and the piece is written behind them.
        if (!file_.isOpen() && memory_.size() + bytes.size() <= room()) {
            memory_.insert(memory_.end(), bytes.begin(), bytes.end());
            return {};
        }
        if (!file_.isOpen())
            if (const Rc rc = moveToFile(); rc.failed()) return rc;
        return psFileWrite(file_, bytes);
    }
    Rc rewind() {
        // The file's position stands behind the last byte written; without this, take would find
        // the end at once.
        given_ = 0;
        return file_.isOpen() ? psFileSeekEx(file_, 0) : Rc();
    }
    // None: the end.
    Rc take(std::span<std::uint8_t> room, std::size_t& count) {
        if (file_.isOpen()) return psFileRead(file_, room, count);
        count = std::min(room.size(), memory_.size() - given_);
        // An empty vector may have a null pointer, which memcpy must not get even for no bytes.
        if (count) std::memcpy(room.data(), memory_.data() + given_, count);
        given_ += count;
        return {};
    }
    std::uint64_t size() const { return size_; }

    // Somebody else's file in their place.
    Rc readFrom(const std::u16string& path, std::uint64_t size) {
        // These bytes never pass through add, so the caller has to tell their number.
        size_ = size;
        return psFileOpen(file_, path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING,
                          FILE_FLAG_SEQUENTIAL_SCAN);
    }
    // With the file open from the start, add writes all bytes there, whatever the size.
    Rc keepIn(const std::u16string& path) {
        return psFileOpen(file_, path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE,
                          CREATE_ALWAYS, FILE_FLAG_SEQUENTIAL_SCAN);
    }

private:
    static std::size_t room() {
        constexpr std::size_t usual = 65536, kilobyte = 1024;
        // No room at all: the first piece that is not empty opens the file.
        if (testFlag(TEST_EFSCACHETOFILE)) return 0;
        return testFlag(TEST_EFSCACHESIZE) ? testFlagNumber(TEST_EFSCACHESIZE) * kilobyte : usual;
    }
    Rc moveToFile() {
        const std::u16string directory =
            w32AddLongPathPrefix(getFileSubsystemInfoHandle().temporaryDirectory);
        DWORD error = 0;
        const FolderPtr folder = Folder::open(directory, Folder::Links::trusted, error);
        if (folder) file_ = FileHandle(createUnnamedFile(*folder, GENERIC_READ | GENERIC_WRITE | WRITE_DAC));
        // No folder or no unnamed file: take a named one and delete its name while the handle
        // stays open. If the deletion fails, so does the whole step.
        if (!file_.isOpen()) {
            std::u16string name;
            if (const Rc rc = psCreateTempFile(file_, name); rc.failed()) return rc;
            if (!uc_DeleteFile(name, error)) return TransWin32RC(error, u"RawEfsOpen(): DeleteFile");
        }
        // The exchange leaves memory_ empty, so the bytes are not kept twice once they are
        // written.
        return psFileWrite(file_, std::exchange(memory_, {}));
    }

    std::vector<std::uint8_t> memory_;
    FileHandle file_;
    std::uint64_t size_ = 0;
    std::size_t given_ = 0;
};

// For a backup, beginRead exports everything at once, because the size is not known earlier, and
// read hands it out. For a restore, write only collects, and end makes the file from the complete
// bytes.
class RawEncryptedData : public Mechanism {
public:
    using Mechanism::Mechanism;

    Rc beginRead(std::uint64_t& size) override;
    Rc read(std::span<std::uint8_t> room, std::size_t& count) override;
    Rc beginWrite(std::uint64_t size) override;
    Rc write(ByteView bytes) override;
    Rc end() override;

private:
    Rc exportAll();

    WaitingBytes bytes_;
    // Reading: the version byte was given out. Writing: it was taken off.
    bool versionDone_ = false;
    std::uint64_t expected_ = 0;  // writing: bytes that are still to come
};

Rc RawEncryptedData::exportAll() {
    const std::u16string& external = object_.spec.extras->efsTempFile;
    // The export exists already as a file and is read from its beginning, so it needs no rewind.
    if (!external.empty()) return bytes_.readFrom(external, object_.spec.extras->rawEfsSize);
    RawEncryptedFile file;
    Rc rc = file.open(object_.openName, RawEncryptedFile::For::reading);
    if (rc.ok()) rc = file.read([this](ByteView piece) { return bytes_.add(piece); });
    return rc.ok() ? bytes_.rewind() : rc;
}

Rc RawEncryptedData::beginRead(std::uint64_t& size) {
    size = 0;
    const Rc rc = exportAll();
    // One more for the version byte: 1000 exported bytes make a block of 1001.
    if (rc.ok()) size = 1 + bytes_.size();
    return rc;
}

Rc RawEncryptedData::read(std::span<std::uint8_t> room, std::size_t& count) {
    if (versionDone_) return bytes_.take(room, count);
    versionDone_ = true;
    // Needs room for at least one byte. The version goes out alone, and the bytes follow from the
    // next call on.
    room[0] = version;
    count = 1;
    return {};
}

Rc RawEncryptedData::beginWrite(std::uint64_t size) {
    expected_ = size;
    // Refused before any byte is collected, not after the whole block has come.
    if (!(object_.fsType.flags & FILE_SUPPORTS_ENCRYPTION)) {
        traceErrorMsg(TR_FILEOPS, "'%s' can't be restored: its file system does not encipher files.\n",
                      object_.name);
        return rc::encryptionMissing;
    }
    const std::u16string& external = object_.spec.extras->efsTempFile;
    return external.empty() ? Rc() : bytes_.keepIn(external);
}

Rc RawEncryptedData::write(ByteView bytes) {
    if (bytes.empty()) return {};
    // The announced size includes the version byte, so this is done before that byte is taken off.
    expected_ -= bytes.size();
    if (!std::exchange(versionDone_, true)) {
        if (bytes[0] != version) return rc::attributesUnreadable;
        bytes = bytes.subspan(1);
    }
    return bytes_.add(bytes);
}

// Nothing is known of the file before all of it is here: only now the system makes it.
Rc RawEncryptedData::end() {
    // With an external file the bytes stay there, and no object is made from them.
    if (object_.reading() || !object_.spec.extras->efsTempFile.empty()) return {};
    // An incomplete block fails before the object is created. A block of size 0 fails too: nothing
    // is missing from its count, but no version came.
    if (expected_ > 0 || !versionDone_) return rc::writeFailed;
    if (const Rc rc = bytes_.rewind(); rc.failed()) return rc;
    // RawEncryptedFile fetches the bytes through take, whose count of 0 tells it that they are all
    // there.
    return object_.createBy([this](const std::u16string& name) {
        RawEncryptedFile file;
        const Rc rc = file.open(name, RawEncryptedFile::For::making);
        if (rc.failed()) return rc;
        return file.write(
            [this](std::span<std::uint8_t> room, std::size_t& count) { return bytes_.take(room, count); });
    });
}

}  // namespace

std::unique_ptr<Mechanism> newRawEncryptedData(DataHandle& object) {
    // A backup needs an object that is raw encrypted; a restore offers this for all but stream
    // format.
    if (object.reading() ? !object.rawEncrypted() : object.streamFormat) return nullptr;
    if (object.reading() && psFileHasHSMReparseTag(object.openName, object.options->hsmReparseTag))
        return nullptr;
    return std::make_unique<RawEncryptedData>(object);
}

}  // namespace zar
