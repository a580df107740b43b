/*
 * Writes a file whose backup is a stub, with the moved data at hand as its delta base. open()
 * finds that data and either strips the marks of a stub, so that a FilePlace takes the data
 * through MovedData, or lets the stub be written as it is. In the second case close() asks the
 * space manager, and a stub it can't read is filled with the data afterwards.
 */
#include "restore/writing/stub_place.h"

#include <vector>

#include "filedata/attributes/attribute_setting.h"
#include "object/file_names.h"
#include "platform/files/data_copy.h"
#include "platform/files/files.h"
#include "platform/volumes/device_control.h"
#include "restore/codes.h"
#include "restore/writing/stub_access.h"

namespace zar {
namespace {

// Whatever the stub had as data, the file gets those that were moved away.
class MovedData final : public FileDataMaker {
public:
    // Both references point into what StubPlace holds. `written` is shared by all makers of one
    // place, so the data goes in once, however many streams end.
    MovedData(const FileHandle& data, bool& written) : data_(data), written_(written) {}

    Rc write(ByteView, const Put&) override { return {}; }
    Rc end(const Put& put) override {
        if (std::exchange(written_, true)) return {};
        std::vector<std::uint8_t> piece(1 << 20);
        Rc rc = psFileSeekEx(data_, 0);
        // `count` starts at 1 to enter the loop; a read of 0 bytes is the end of the data.
        for (std::size_t count = 1; rc.ok() && count > 0;) {
            rc = psFileRead(data_, piece, count);
            if (rc.ok() && count > 0) rc = put(ByteView(piece).first(count));
        }
        return rc;
    }

private:
    const FileHandle& data_;
    bool& written_;
};

}  // namespace

Rc StubPlace::open(const restListEntry& entry, OpenMode mode) {
    const Rc rc = bases_.find(entry.baseId, data_);
    if (rc.failed()) return rc;
    // A copy, since the attributes are changed below and close() needs the entry again.
    entry_ = entry;
    if (stub_ == Stub::staysIfReadable) {
        file_ = std::make_unique<FilePlace>();
    } else {
        entry_.attrib.flags &= ~attribFlag::migrState;
        entry_.attrib.dep.dwFileAttributes &= ~attributesOfStubs;
        file_ =
            std::make_unique<FilePlace>([this] { return std::make_unique<MovedData>(*data_, dataWritten_); });
    }
    return file_->open(entry_, mode);
}

Rc StubPlace::close(bool& stands) {
    // A stub has no data of its own, in whose place they would come.
    if (stub_ == Stub::goes && !dataWritten_)
        if (const Rc rc = file_->plainDataBegins(0); rc.failed()) return rc;
    const Rc rc = file_->close(stands);
    // A file that doesn't stand leaves nothing to repair, and one written with its data needs no
    // check.
    if (!stands || stub_ == Stub::goes) return rc;
    const fileSpec_t spec = getDestFileSpec(entry_);
    SpaceManager* const manager = spaceManagerHere();
    if (manager && manager->psIsStubReadable(fmGetFullName(spec), fmGetRealVolume(spec))) return rc;
    return dcReconstructParvex();
}

// The stub that nobody can read any more gets its data after all.
Rc StubPlace::dcReconstructParvex() {
    const fileSpec_t spec = getDestFileSpec(entry_);
    const std::u16string name = fmGetFullName(spec);
    FileHandle file;
    // With this flag the stub itself is opened, instead of being followed to data nobody can
    // reach.
    Rc rc =
        psFileOpen(file, name, GENERIC_READ | GENERIC_WRITE, 0, OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT);
    if (rc.failed()) return rc;
    DeviceIoControl(file.get(), FSCTL_DELETE_REPARSE_POINT, nullptr, 0, nullptr, 0, nullptr, nullptr);
    LARGE_INTEGER size;
    if (!GetFileSizeEx(data_->get(), &size) ||
        copyFileData(data_->get(), file.get(), static_cast<std::uint64_t>(size.QuadPart),
                     [](std::uint64_t) { return true; }) != 0)
        return rc::deltaNotRebuilt;
    // Filling the file has changed its date, so the backed-up one is set last, before closing. The
    // other two dates are passed as null and stay.
    FILETIME written;
    if (lastWriteOf(entry_.attrib, written).ok()) SetFileTime(file.get(), nullptr, nullptr, &written);
    return file.close();
}

}  // namespace zar
