// A directory that is a name in a distributed file system, a root or a link below one, and the shared
// folders that it leads to:
//
//   0  version: 2      1  size of the rest, u16      3  number of folders n, u32      7  state, u32
//  11  1: the first folder is a root itself         12  the name, 512 bytes
// 524  n times: server, share, comment, 255 bytes each
//
// Numbers are big-endian; texts are UTF-8 and end with a zero. In version 1 the header is u16 and u32,
// little-endian; then comes n, likewise, and for each folder the three texts in 6000 bytes each and 4 more.
#include <algorithm>
#include <string>

#include "base/messages/messages.h"
#include "base/trace/trace_diagnostics.h"
#include "base/win32_rc.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "platform/errors.h"
#include "platform/network/network.h"
#include "platform/text/text.h"
#include "platform/text/unicode.h"
#include "system/machine/dfs_names.h"

namespace zar {
namespace {

constexpr std::uint8_t version = 2;
constexpr std::size_t headerSize = 3, nameSize = 512, textSize = 255;
constexpr std::size_t mostFolders = 42;  // there is room for in older clients
constexpr std::size_t oldTextSize = 6000;
constexpr std::size_t largestBlock = 1 << 20;
constexpr DWORD flavour = 0x300, ofDomain = 0x200;  // bits of the state
constexpr DWORD addVolume = 1;
constexpr DWORD linkExists = 2663, rootExists = 2674, folderExists = 2676;

void putText(ByteWriter& writer, std::u16string_view text, std::size_t size) {
    const std::string bytes = toUtf8(text);
    if (bytes.size() >= size) return writer.fail();
    writer.put(ByteView(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()));
    writer.zeros(size - bytes.size());
}

std::u16string takeText(ByteReader& reader, std::size_t size) {
    const ByteView bytes = reader.take(size);
    return toUtf16(std::string(bytes.begin(), std::ranges::find(bytes, 0)));
}

// What exists already, or has lost what it leads to, is told and no failure.
Rc judge(DWORD error, std::u16string_view entry, const DfsStorage& folder) {
    const auto tell = [](const std::u16string& text) { nlOutputMsg(Severity::W, text + u'\n'); };
    switch (error) {
        case NERR_Success:
            return {};
        case ERROR_ALREADY_EXISTS:
        case rootExists:
            tell(formatText(u"\n  Dfs Root %s exists, metadata not restored  ", entry));
            return {};
        case linkExists:
        case folderExists:
        case ERROR_FILE_EXISTS:
            tell(formatText(u"\n Junction %s exists, metadata not restored  ", entry));
            return {};
        case NERR_NetNameNotFound:
            tell(formatText(
                u"\n Shared resource %s on server %s does not exist, Junction %s can not be restored ",
                folder.share, folder.server, entry));
            return {};
        case NERR_DfsNoSuchVolume:
            tell(formatText(u"\n  DfsRoot does not exist, Junction %s can not be restored ", entry));
            return {};
        default:
            return TransWin32RC(error, u"RestoreDfs(): NetDfsAdd");
    }
}

// Without an answer there is no block.
Rc collect(DataHandle& object, std::vector<std::uint8_t>& block) {
    DfsEntry entry;
    if (NetDfsGetInfo(object.name, {}, {}, entry) != NERR_Success || entry.storages.empty()) return {};
    const std::size_t count = std::min(entry.storages.size(), mostFolders);
    block.resize(headerSize + 9 + nameSize + 3 * textSize * count);
    ByteWriter writer(block);
    writer.u8(version);
    writer.u16(static_cast<std::uint16_t>(block.size() - headerSize));
    writer.u32(static_cast<std::uint32_t>(count));
    writer.u32(entry.state);
    writer.u8(IsMSDfsRoot(entry.storages[0].server, entry.storages[0].share));
    putText(writer, entry.path, nameSize);
    for (std::size_t i = 0; i < count; ++i) {
        putText(writer, entry.storages[i].server, textSize);
        putText(writer, entry.storages[i].share, textSize);
        putText(writer, entry.comment, textSize);
    }
    if (writer.ok()) return {};
    traceErrorMsg(TR_DFS, "The names that '%s' leads to are too long to be backed up.\n", object.name);
    block.clear();
    return {};
}

Rc restore(DataHandle& object, ByteView block) {
    const bool old = block.empty() || block[0] < version;
    ByteReader reader(block, old ? ByteOrder::little : ByteOrder::big);
    reader.skip(old ? 6 : headerSize);
    const std::uint32_t count = reader.u32();
    const DWORD state = old ? 0 : reader.u32();
    const bool isRoot = !old && reader.u8() == 1;
    const std::u16string entry = old ? object.name : takeText(reader, nameSize);
    const std::size_t size = old ? oldTextSize : textSize;
    FirstFailure result;
    for (std::uint32_t i = 0; i < count && reader.ok(); ++i) {
        const std::u16string server = takeText(reader, size), share = takeText(reader, size),
                             comment = takeText(reader, size);
        if (old) reader.skip(4);
        if (!reader.ok()) break;
        const bool root = old ? IsMSDfsRoot(server, share) : isRoot;
        const DWORD error = !root ? NetDfsAdd(entry, server, share, comment, i == 0 ? addVolume : 0)
                            : (state & flavour) == ofDomain
                                ? NetDfsAddFtRoot(server, share, share, comment, 0)
                                : NetDfsAddStdRoot(server, share, comment, 0);
        result.note(judge(error, entry, {0, server, share}));
    }
    return reader.ok() ? result.result() : rc::attributesUnreadable;
}

}  // namespace

std::unique_ptr<Mechanism> newDfsBlock(DataHandle& object) {
    if (object.streamFormat || object.attrib.dep.MSDfsSDBSize == 0) return nullptr;
    return std::make_unique<MetadataBlock>(object, largestBlock, collect, restore);
}

}  // namespace zar
