// Where a base goes, and an object that is made of one.
#include <memory>
#include <utility>
#include <vector>

#include "base/trace/trace.h"
#include "filedata/attributes/attribute_setting.h"
#include "object/file_names.h"
#include "object/stubs.h"
#include "platform/files/data_copy.h"
#include "platform/files/files.h"
#include "platform/files/unfinished_files.h"
#include "platform/text/text.h"
#include "platform/volumes/device_control.h"
#include "reduction/codes.h"
#include "reduction/subfile/delta_file.h"
#include "restore/codes.h"
#include "restore/receiving/deltas.h"
#include "restore/writing/object_place.h"
#include "restore/writing/stub_access.h"

namespace zar {

// The name is nobody's, so that nothing can be in its way.
class BasePlace final : public ObjectPlace {
public:
    explicit BasePlace(DeltaBases& bases) : bases_(bases) {}

    Rc open(const restListEntry& entry, OpenMode) override {
        // StubPlace and DataFromDelta find the base by this id, which is the baseId of their own
        // entries.
        id_ = entry.versId;
        // The base lies in the directory of the destination but under an unfinished file's name.
        // The mode that was asked for is ignored, as there is nothing to replace.
        fileSpec_t beside = getDestFileSpec(entry);
        beside.ll = u'\\' + toUtf16(unfinishedFileName());
        return fioOpen(beside, &entry.attrib, OpenMode::writeNew, file_, entry.spec->fileRun.get());
    }
    Rc write(ByteView bytes) override { return fioWrite(*file_, bytes); }
    Rc partBegins() override { return fioResetHandleMarkers(*file_); }
    Rc close(bool& stands) override {
        const FileHandle* data = nullptr;
        // The stream is ended but the file is not closed into a place: it stays open for those who
        // read the base.
        const Rc rc = fioEndStream(*file_, data);
        stands = rc.ok();
        // File and handle are handed over together, and just on success. After that file_ is empty
        // and this place is done.
        if (stands) bases_.bases_[id_] = {std::move(file_), data, {}};
        return rc;
    }

private:
    DeltaBases& bases_;
    std::uint64_t id_ = 0;
    fioHandlePtr file_;
};

// Turns a difference into file data: each piece goes through the reader, which puts out rebuilt
// bytes by way of counted(). The total is limited to what the constructor was given.
class DataFromDelta final : public FileDataMaker {
public:
    DataFromDelta(DeltaBases& bases, std::uint64_t id, std::uint64_t most)
        : bases_(bases), id_(id), left_(most) {}

    Rc write(ByteView delta, const Put& put) override {
        // The base is looked up with the first piece, not when the maker is created. The flag is
        // set before begin() runs, so a failed start is not repeated.
        if (!std::exchange(begun_, true))
            if (const Rc rc = begin(); rc.failed()) return rc;
        return judge(reader_.write(delta, counted(put)));
    }
    Rc end(const Put& put) override { return judge(reader_.end(counted(put))); }

private:
    Rc begin() {
        const FileHandle* base = nullptr;
        const Rc rc = bases_.find(id_, base);
        return rc.ok() ? reader_.useBase(*base) : rc;
    }
    // A few bytes can take a large base a thousand times.
    Put counted(const Put& put) {
        // The check comes before the subtraction because left_ is unsigned. With 100 left, a piece
        // of 60 leaves 40; a following one of 50 is refused and none of it is put. The lambda
        // refers to put and must not outlive the call it is made for.
        return [this, &put](ByteView bytes) {
            if (bytes.size() > left_) return rc::moreThanAnnounced;
            left_ -= bytes.size();
            return put(bytes);
        };
    }
    static Rc judge(Rc rc) {
        // What is wrong with the difference itself becomes one code for the callers. Other
        // failures, such as moreThanAnnounced or those of put, pass unchanged.
        const bool ofDelta = rc == rc::deltaHeaderBad || rc == rc::deltaCutShort || rc == rc::deltaCopyBad;
        if (ofDelta) ZAR_TRACE(TR_DELTA, "The file can't be rebuilt from its base: rc = %d\n", rc);
        return ofDelta ? rc::deltaNotRebuilt : rc;
    }

    DeltaBases& bases_;
    const std::uint64_t id_;
    std::uint64_t left_;  // bytes that it may still make
    DeltaReader reader_;
    bool begun_ = false;
};

// Whatever the stub had as data, the file gets those that were moved away.
class MovedData final : public FileDataMaker {
public:
    MovedData(const FileHandle& data, bool& written) : data_(data), written_(written) {}

    Rc write(ByteView, const Put&) override { return {}; }
    Rc end(const Put& put) override {
        // The flag belongs to StubPlace and is shared by all makers of one file, so the data are
        // put once however many makers there are.
        if (std::exchange(written_, true)) return {};
        std::vector<std::uint8_t> piece(1 << 20);
        // The handle is shared with other users of the base, so its position may be anywhere.
        Rc rc = psFileSeekEx(data_, 0);
        // The count starts at 1 just to enter the loop; a read of 0 bytes ends it. Data of 2.5 MiB
        // come as 1, 1 and 0.5 MiB, then 0.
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

// Files whose data a space manager had moved away when they were backed up. The server has the stub, as a
// difference to the data. Here the stub alone comes back where its manager still finds the data; everywhere
// else the file comes back with them.
class StubPlace final : public ObjectPlace {
public:
    enum class Stub { goes, staysIfReadable };
    StubPlace(DeltaBases& bases, Stub stub) : bases_(bases), stub_(stub) {}

    Rc open(const restListEntry& entry, OpenMode mode) override {
        // The base has to be there before the stub is opened, in either mode: the data come from
        // it if the stub goes, and also if the stub turns out to be unreadable.
        const Rc rc = bases_.find(entry.baseId, data_);
        if (rc.failed()) return rc;
        // A copy, because the flags may be changed below and close() needs the entry again.
        entry_ = entry;
        if (stub_ == Stub::staysIfReadable) {
            file_ = std::make_unique<FilePlace>();
        } else {
            // The file gets data of its own, so it must not be created with the marks of a stub.
            entry_.attrib.flags &= ~attribFlag::migrState;
            entry_.attrib.dep.dwFileAttributes &= ~attributesOfStubs;
            file_ = std::make_unique<FilePlace>(
                [this] { return std::make_unique<MovedData>(*data_, dataWritten_); });
        }
        return file_->open(entry_, mode);
    }

    Rc write(ByteView bytes) override { return file_->write(bytes); }
    Rc partBegins() override { return file_->partBegins(); }

    Rc close(bool& stands) override {
        // A stub has no data of its own, in whose place they would come.
        if (stub_ == Stub::goes && !dataWritten_)
            if (const Rc rc = file_->plainDataBegins(0); rc.failed()) return rc;
        const Rc rc = file_->close(stands);
        if (!stands || stub_ == Stub::goes) return rc;
        const fileSpec_t spec = getDestFileSpec(entry_);
        SpaceManager* const manager = spaceManagerHere();
        // The manager can be asked only now that the stub stands under its final name. Without a
        // manager, or if it can't read the stub, the data are copied in.
        if (manager && manager->psIsStubReadable(fmGetFullName(spec), fmGetRealVolume(spec))) return rc;
        return dcReconstructParvex();
    }

    bool closesAgain() const override { return file_ && file_->closesAgain(); }

private:
    // The stub that nobody can read any more gets its data after all.
    Rc dcReconstructParvex() {
        const fileSpec_t spec = getDestFileSpec(entry_);
        const std::u16string name = fmGetFullName(spec);
        FileHandle file;
        // The flag opens the stub itself instead of following its reparse point, and sharing is 0,
        // so nobody else can open the file meanwhile.
        Rc rc = psFileOpen(file, name, GENERIC_READ | GENERIC_WRITE, 0, OPEN_EXISTING,
                           FILE_FLAG_OPEN_REPARSE_POINT);
        if (rc.failed()) return rc;
        DeviceIoControl(file.get(), FSCTL_DELETE_REPARSE_POINT, nullptr, 0, nullptr, 0, nullptr, nullptr);
        LARGE_INTEGER size;
        if (!GetFileSizeEx(data_->get(), &size) ||
            copyFileData(data_->get(), file.get(), static_cast<std::uint64_t>(size.QuadPart),
                         [](std::uint64_t) { return true; }) != 0)
            return rc::deltaNotRebuilt;
        // Writing the data has changed the date, so it is set after the copy. A later run compares
        // it in hasItsDate(). A failure here does not fail the restore.
        FILETIME written;
        if (lastWriteOf(entry_.attrib, written).ok()) SetFileTime(file.get(), nullptr, nullptr, &written);
        return file.close();
    }

    DeltaBases& bases_;
    const Stub stub_;
    restListEntry entry_;
    const FileHandle* data_ = nullptr;
    bool dataWritten_ = false;
    std::unique_ptr<FilePlace> file_;
};

// Gives nullptr for an entry that is neither a base nor made of one; the caller has to find
// another place for it.
std::unique_ptr<ObjectPlace> DeltaBases::placeOf(const restListEntry& entry) {
    if (entry.isBase) return std::make_unique<BasePlace>(*this);
    if (entry.baseId == 0) return nullptr;
    if (psIsParvexStubFile(entry.attrib)) {
        const bool mayStay = psParvexDeltaBaseCheck(entry) == StubComesBack::aloneIfReadable;
        return std::make_unique<StubPlace>(
            *this, mayStay ? StubPlace::Stub::staysIfReadable : StubPlace::Stub::goes);
    }
    // The id and the limit are copied, as the maker is created later, when the entry may be gone.
    // The bases are referred to and must outlive the place.
    return std::make_unique<FilePlace>([this, id = entry.baseId, most = mostInStream(entry.attrib)] {
        return std::make_unique<DataFromDelta>(*this, id, most);
    });
}

}  // namespace zar
