// The block that lists the names of a file that has several:
//
//   0  version: 3      1  size of the block      5  names: length in characters, UTF-16      end mark
//
// Numbers are 32 bits, big-endian; UTF-16 is little-endian. The file's own name comes
// first, as a drive path, the others as paths below the root of their volume. Old blocks
// (versions 0 to 2) have a header of 4 bytes, without a size.
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/utf16_bytes.h"
#include "base/trace/trace_flags.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"

namespace zar {
namespace {

constexpr std::uint8_t version = 3;
constexpr std::uint32_t endMark = 0xDEADBEEF;
constexpr std::size_t headerSize = 5;
constexpr std::size_t largestBlock = 8 << 20;
constexpr std::size_t longestName = 6255;

Rc collect(DataHandle& object, std::vector<std::uint8_t>& block) {
    const std::vector<std::u16string>& names = object.spec.extras->hardLinkNames;
    std::size_t size = headerSize + 4;
    std::size_t count = 0;
    for (; count < names.size(); ++count) {
        const std::size_t more = 4 + 2 * names[count].size();
        if (size + more > largestBlock) break;  // the first names suffice to find each other
        size += more;
    }
    block.resize(size);
    ByteWriter writer(block);
    writer.u8(version);
    writer.u32(static_cast<std::uint32_t>(size));
    for (std::size_t i = 0; i < count; ++i) {
        writer.u32(static_cast<std::uint32_t>(names[i].size()));
        putUtf16(writer, names[i]);
    }
    writer.u32(endMark);
    return {};
}

Rc restore(DataHandle& object, ByteView block) {
    ByteReader reader(block);
    const bool old = !block.empty() && block[0] < version;
    reader.skip(old ? 4 : 1);
    if (!old && reader.u32() != block.size()) {
        static_cast<void>(nlMsgTextLog(5250, "HardLinksWrite",
                                       "Internal error, buffer size differs from bytes to write", rc::refused,
                                       __FILE__, __LINE__));
        if (!testFlag(TEST_CONTINUERESTORE)) return rc::refused;
    }
    std::vector<std::u16string> names;
    while (const std::uint32_t length = reader.u32()) {
        if (length == endMark) break;
        if (length > longestName) return rc::attributesUnreadable;
        names.push_back(takeUtf16(reader, length));
    }
    if (!reader.ok()) return rc::attributesUnreadable;
    object.hardLinkNames = std::move(names);
    return {};
}

}  // namespace

std::unique_ptr<Mechanism> newHardLinkBlock(DataHandle& object) {
    if (object.reading() && object.spec.extras->hardLinkNames.size() < 2) return nullptr;
    return std::make_unique<MetadataBlock>(object, largestBlock, collect, restore);
}

}  // namespace zar
