// Files whose data a space manager had moved away when they were backed up. The server has the stub, as a
// difference to the data. Here the stub alone comes back where its manager still finds the data; everywhere
// else the file comes back with them.
#pragma once

#include <memory>

#include "restore/receiving/deltas.h"
#include "restore/writing/object_place.h"

namespace zar {

class StubPlace final : public ObjectPlace {
public:
    enum class Stub { goes, staysIfReadable };
    StubPlace(DeltaBases& bases, Stub stub) : bases_(bases), stub_(stub) {}

    Rc open(const restListEntry& entry, OpenMode mode) override;
    Rc write(ByteView bytes) override { return file_->write(bytes); }
    Rc partBegins() override { return file_->partBegins(); }
    Rc close(bool& stands) override;
    bool closesAgain() const override { return file_ && file_->closesAgain(); }

private:
    Rc dcReconstructParvex();

    DeltaBases& bases_;
    const Stub stub_;
    restListEntry entry_;
    const FileHandle* data_ = nullptr;
    bool dataWritten_ = false;
    std::unique_ptr<FilePlace> file_;
};

}  // namespace zar
