// Where the data of one restored object goes: a file, and whatever else a kind of restore names
// in RestoreKind::placeOf. Its bytes come deciphered and expanded, in pieces of any size.
//
//     rc = place.open(entry, mode);
//     rc = place.write(bytes);
//     rc = place.partBegins();       where the sender put a marker
//     rc = place.close(stands);
//
// One that goes before close leaves nothing of the object, and keeps what was there before.
// After a failure of open the user may have been asked, and it is called again.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "filedata/fio.h"
#include "restore/choosing/restore_list.h"

namespace zar {

class ObjectPlace {
public:
    virtual ~ObjectPlace() = default;

    // rc::alreadyExists, rc::fileInUse and rc::diskFull are asked about, as `mode` is: it says
    // what may become of an object that is there.
    virtual Rc open(const restListEntry& entry, OpenMode mode) = 0;
    virtual Rc write(ByteView bytes) = 0;
    virtual Rc partBegins() { return {}; }
    // The next bytes are so many of the object's own, without a description in front.
    virtual Rc plainDataBegins(std::uint64_t) { return {}; }
    // Ends the object whatever it answers. `stands`: it is there with all its data, even if the
    // result tells that something about it could not be set.
    virtual Rc close(bool& stands) = 0;
    // But for rc::alreadyExists about what only looked unchanged (OpenMode::writeCompared): somebody has put
    // other data there. Close it once more, and it is replaced.
    virtual bool closesAgain() const { return false; }
};

// What may come for an object that has such attributes: who sends more may never end.
std::uint64_t mostInStream(const attrib_t& attrib);

class FilePlace final : public ObjectPlace {
public:
    // Of a file whose data comes in another form.
    using NewMaker = std::function<std::unique_ptr<FileDataMaker>()>;
    explicit FilePlace(NewMaker newMaker = nullptr) : newMaker_(std::move(newMaker)) {}

    Rc open(const restListEntry& entry, OpenMode mode) override;
    Rc write(ByteView bytes) override;
    Rc partBegins() override { return fioResetHandleMarkers(*file_); }
    Rc plainDataBegins(std::uint64_t size) override { return fioStartFileDataBlock(*file_, size); }
    Rc close(bool& stands) override;
    bool closesAgain() const override { return isOther_; }

    // All of an object that is open for reading, in place of write().
    Rc copy(fioHandle& source, const FileCopyNews& copied) { return FileBackupCopy(source, *file_, copied); }

private:
    Rc compare(bool& stands);

    const NewMaker newMaker_;
    const restListEntry* entry_ = nullptr;
    fioHandlePtr file_;
    bool isCompared_ = false, isOther_ = false;  // with what is there
    std::uint64_t left_ = 0;                     // bytes that may still come
};

}  // namespace zar
