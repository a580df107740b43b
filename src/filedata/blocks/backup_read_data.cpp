// Everything that an object holds as one block: a version byte, 1, and then what
// BackupRead gives. Only while the test flag NTBACKUPFORMAT is on, and for objects that
// were stored so.
#include "base/codes.h"
#include "base/files/log_file.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "filedata/stream_finder.h"
#include "platform/files/files.h"
#include "platform/streams/streams.h"
#include "settings/client_options.h"

namespace zar {
namespace {

constexpr std::uint8_t version = 1;

// One object serves one direction, reading or writing. The version byte is handled here, and
// context_ carries the position in the stream from one call to the next.
class BackupReadData : public Mechanism {
public:
    explicit BackupReadData(DataHandle& object)
        : Mechanism(object),
          security_(isNtfsLike(object.fsType.code) && !object.options->skipNtPermissions) {}
    // The context belongs to the call that made it, so it is released by the same one, with the
    // abort argument TRUE. Without any call there is nothing to release.
    ~BackupReadData() override {
        if (!context_) return;
        if (object_.reading())
            BackupRead(nullptr, nullptr, 0, nullptr, TRUE, FALSE, &context_);
        else
            BackupWrite(nullptr, nullptr, 0, nullptr, TRUE, FALSE, &context_);
    }

    // One more than measured, for the version byte: with a stream header of 20 bytes, an unnamed
    // stream of 1000 gives 1020 and a size of 1021.
    Rc beginRead(std::uint64_t& size) override {
        std::uint64_t bytes = 0;
        const Rc rc = measure(bytes);
        size = bytes + 1;
        return rc;
    }

    // The first call gives the version byte alone, so `room` must hold at least one byte. The
    // object's own bytes begin with the second call.
    Rc read(std::span<std::uint8_t> room, std::size_t& count) override {
        if (!versionDone_) {
            room[0] = version;
            count = 1;
            versionDone_ = true;
            return {};
        }
        DWORD done = 0;
        const bool good = BackupRead(object_.file.get(), room.data(), static_cast<DWORD>(room.size()), &done,
                                     FALSE, security_, &context_);
        const DWORD error = good ? ERROR_SUCCESS : GetLastError();
        // Zeros in the place of what is missing could not be taken apart again.
        if (error == ERROR_FILE_INVALID || (good && done == 0)) return rc::fileChanging;
        if (error) return TransWin32RC(error, u"NTBackupRead(): BackupRead", object_.snapshotErrors());
        count = done;
        return {};
    }

    Rc beginWrite(std::uint64_t) override { return object_.create(); }

    // The first piece must not be empty, since its first byte is checked as the version.
    Rc write(ByteView bytes) override {
        if (!versionDone_) {
            if (bytes[0] != version) {
                static_cast<void>(errorLogWrite("NTBackupWrite(): Invalid SDB Header Version Byte."));
                return rc::attributesUnreadable;
            }
            versionDone_ = true;
            bytes = bytes.subspan(1);
        }
        DWORD done = 0;
        // A first piece of just the version byte leaves nothing to write: the call is skipped, and
        // 0 of 0 bytes is a success. Fewer bytes written than given count as a full disk.
        if (bytes.empty() || BackupWrite(object_.file.get(), bytes.data(), static_cast<DWORD>(bytes.size()),
                                         &done, FALSE, security_, &context_))
            return done == bytes.size() ? rc::success : rc::diskFull;
        return TransWin32RC(GetLastError(), u"NTBackupWrite(): BackupWrite");
    }

private:
    // What BackupRead is going to give, by a pass over the headers alone.
    Rc measure(std::uint64_t& bytes) {
        // A context of its own, so that read() still starts at the beginning.
        void* context = nullptr;
        BackupStreamHeader header;
        DWORD done = 0;
        bool good = true;
        while (good) {
            good = BackupRead(object_.file.get(), reinterpret_cast<BYTE*>(&header), sizeof header, &done,
                              FALSE, security_, &context);
            if (!good || done == 0) break;
            std::vector<BYTE> name(header.nameSize);
            // The high half is widened before the shift: 1 and 0 make 4294967296 bytes.
            bytes += sizeof header + name.size() + (std::uint64_t{header.sizeHigh} << 32 | header.sizeLow);
            good =
                BackupRead(object_.file.get(), name.data(), header.nameSize, &done, FALSE, security_,
                           &context) &&
                BackupSeek(object_.file.get(), header.sizeLow, header.sizeHigh, nullptr, nullptr, &context);
        }
        const DWORD error = good ? ERROR_SUCCESS : GetLastError();
        if (context) BackupRead(nullptr, nullptr, 0, nullptr, TRUE, FALSE, &context);
        return error ? TransWin32RC(error, u"NTBackupOpen(): BackupRead", object_.snapshotErrors()) : Rc();
    }

    // The same value goes into measuring and reading; otherwise the announced size would not fit
    // the bytes.
    BOOL security_;
    void* context_ = nullptr;
    bool versionDone_ = false;
};

}  // namespace

std::unique_ptr<Mechanism> newBackupReadData(DataHandle& object) {
    if (!object.streamFormat) return nullptr;
    return std::make_unique<BackupReadData>(object);
}

}  // namespace zar
