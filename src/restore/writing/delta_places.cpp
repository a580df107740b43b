// Where a base goes, and an object that is made of one.
#include <memory>
#include <utility>

#include "base/trace/trace.h"
#include "object/stubs.h"
#include "platform/files/unfinished_files.h"
#include "platform/text/text.h"
#include "reduction/codes.h"
#include "reduction/subfile/delta_file.h"
#include "restore/codes.h"
#include "restore/receiving/deltas.h"
#include "restore/writing/object_place.h"
#include "restore/writing/stub_access.h"
#include "restore/writing/stub_place.h"

namespace zar {

// The name is nobody's, so that nothing can be in its way.
class BasePlace final : public ObjectPlace {
public:
    explicit BasePlace(DeltaBases& bases) : bases_(bases) {}

    Rc open(const restListEntry& entry, OpenMode) override {
        id_ = entry.versId;
        fileSpec_t beside = getDestFileSpec(entry);
        beside.ll = u'\\' + toUtf16(unfinishedFileName());
        return fioOpen(beside, &entry.attrib, OpenMode::writeNew, file_, entry.spec->fileRun.get());
    }
    Rc write(ByteView bytes) override { return fioWrite(*file_, bytes); }
    Rc partBegins() override { return fioResetHandleMarkers(*file_); }
    Rc close(bool& stands) override {
        const FileHandle* data = nullptr;
        const Rc rc = fioEndStream(*file_, data);
        stands = rc.ok();
        if (stands) bases_.bases_[id_] = {std::move(file_), data, {}};
        return rc;
    }

private:
    DeltaBases& bases_;
    std::uint64_t id_ = 0;
    fioHandlePtr file_;
};

class DataFromDelta final : public FileDataMaker {
public:
    DataFromDelta(DeltaBases& bases, std::uint64_t id, std::uint64_t most)
        : bases_(bases), id_(id), left_(most) {}

    Rc write(ByteView delta, const Put& put) override {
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
        return [this, &put](ByteView bytes) {
            if (bytes.size() > left_) return rc::moreThanAnnounced;
            left_ -= bytes.size();
            return put(bytes);
        };
    }
    static Rc judge(Rc rc) {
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

std::unique_ptr<ObjectPlace> DeltaBases::placeOf(const restListEntry& entry) {
    if (entry.isBase) return std::make_unique<BasePlace>(*this);
    if (entry.baseId == 0) return nullptr;
    if (psIsParvexStubFile(entry.attrib)) {
        const bool mayStay = psParvexDeltaBaseCheck(entry) == StubComesBack::aloneIfReadable;
        return std::make_unique<StubPlace>(
            *this, mayStay ? StubPlace::Stub::staysIfReadable : StubPlace::Stub::goes);
    }
    return std::make_unique<FilePlace>([this, id = entry.baseId, most = mostInStream(entry.attrib)] {
        return std::make_unique<DataFromDelta>(*this, id, most);
    });
}

}  // namespace zar
