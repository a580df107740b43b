// What Macintosh clients keep beside a file on a server: a named stream for each kind, restored from old
// backups. No backup of this client has such blocks, for its named streams are a block of their own.
//
//   0  length of this header      2  version      4  magic number      8  length of the stream
//  12  the kind                  14  the stream's name in UTF-16, which ends with a zero; then the data
#include <algorithm>
#include <string_view>

#include "filedata/blocks/mechanism.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "platform/files/files.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

constexpr std::u16string_view names[] = {u"AFP_AFPInfo", u"AFP_Info", u"AFP_Resource", u"AFP_DeskTop",
                                         u"AFP_IndIndex"};

class MacintoshStreamBlock : public Mechanism {
public:
    MacintoshStreamBlock(DataHandle& object, std::u16string_view name) : Mechanism(object), name_(name) {}

    Rc beginRead(std::uint64_t& size) override {
        size = 0;
        return {};
    }
    Rc read(std::span<std::uint8_t>, std::size_t& count) override {
        count = 0;
        return {};
    }
    Rc beginWrite(std::uint64_t) override {
        headerSize_ = headerLeft_ = 0;
        if (const Rc rc = object_.create(); rc.failed()) return rc;
        return openNamedStream(object_, name_, GENERIC_WRITE, CREATE_ALWAYS, stream_);
    }
    Rc write(ByteView bytes) override {
        if (headerSize_ == 0 && !bytes.empty()) {
            headerSize_ = headerLeft_ = bytes[0];
            if (headerSize_ == 0 || headerSize_ > 16 + 2 * name_.size()) return rc::attributesUnreadable;
        }
        const std::size_t ofHeader = std::min(headerLeft_, bytes.size());
        headerLeft_ -= ofHeader;
        return psFileWrite(stream_, bytes.subspan(ofHeader));
    }
    Rc end() override { return stream_.isOpen() ? stream_.close() : Rc(); }

private:
    const std::u16string_view name_;
    FileHandle stream_;
    std::size_t headerSize_ = 0, headerLeft_ = 0;
};

}  // namespace

template <MacintoshStream stream>
std::unique_ptr<Mechanism> newMacintoshStream(DataHandle& object) {
    const bool taken = !object.reading() && !object.streamFormat && !object.isRoot &&
                       (object.fsType.flags & FILE_NAMED_STREAMS) != 0;
    return taken ? std::make_unique<MacintoshStreamBlock>(object, names[static_cast<std::size_t>(stream)])
                 : nullptr;
}

template std::unique_ptr<Mechanism> newMacintoshStream<MacintoshStream::afpInfo>(DataHandle&);
template std::unique_ptr<Mechanism> newMacintoshStream<MacintoshStream::info>(DataHandle&);
template std::unique_ptr<Mechanism> newMacintoshStream<MacintoshStream::resource>(DataHandle&);
template std::unique_ptr<Mechanism> newMacintoshStream<MacintoshStream::deskTop>(DataHandle&);
template std::unique_ptr<Mechanism> newMacintoshStream<MacintoshStream::indIndex>(DataHandle&);

}  // namespace zar
