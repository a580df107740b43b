// The two blocks that carry a file space's share (shares.h), one for those of this machine:
//
//   0  version: 3      1  1      2  length of the machine's name      6  of the share's, both in characters
//  10  size of the definition    14  its type in the registry         18  names in UTF-16; the definition
//
// and one for those that a server has told of:
//
//   0  version: 3      1  magic number      5  CRC-32 of the data      9  size of the data      13  of the
//   block
//  17  sizes of server, name, remark, path, password and protection
//  41  type, permissions, most uses, uses, 0        61  data: these texts in UTF-16 with a zero each, if
//                                                      there are any; the protection
//
// Numbers are big-endian, of 4 bytes where nothing else is said. Version 1 of the first begins with two
// words of 2 bytes and is little-endian, and its names begin at 20.
#include <array>
#include <numeric>

#include "base/crc32.h"
#include "base/secret.h"
#include "base/text/utf16_bytes.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/blocks/shares.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "platform/files/object_ref.h"
#include "platform/security/security.h"

namespace zar {
namespace {

constexpr std::uint8_t version = 3;
constexpr std::size_t localHeader = 18, offeredHeader = 61;
constexpr std::uint32_t magic = 0x45645650;
constexpr std::size_t largestBlock = 1 << 20;

// A share belongs to its place: a restore elsewhere leaves it as it is. It names a folder by itself, and who
// may read and write there: a backup that somebody else could have written shares none of this machine.
bool mayReturn(const DataHandle& object, std::u16string_view machine, std::u16string_view share) {
    return !share.empty() && object.spec.space->serverName == machine && object.spec.volume == share &&
           !WithoutSpecialRights::stands();
}

Rc collectLocal(DataHandle& object, std::vector<std::uint8_t>& block) {
    const std::optional<LocalShare> share = GetFileShareInfo(object.spec);
    if (!share) return {};
    const auto size = [](const auto& value) { return static_cast<std::uint32_t>(value.size()); };
    block.resize(localHeader + 2 * (share->machine.size() + share->name.size()) + share->definition.size());
    ByteWriter writer(block);
    writer.u8(version);
    writer.u8(1);
    writer.u32(size(share->machine));
    writer.u32(size(share->name));
    writer.u32(size(share->definition));
    writer.u32(share->type);
    putUtf16(writer, share->machine);
    putUtf16(writer, share->name);
    writer.put(share->definition);
    return {};
}

Rc restoreLocal(DataHandle& object, ByteView block) {
    const bool old = block.empty() || block[0] < 2;
    ByteReader reader(block, old ? ByteOrder::little : ByteOrder::big);
    reader.skip(old ? 4 : 2);
    const std::uint32_t machine = reader.u32(), name = reader.u32(), size = reader.u32();
    LocalShare share;
    share.type = reader.u32();
    share.machine = takeUtf16(reader, machine);
    share.name = takeUtf16(reader, name);
    const ByteView definition = reader.take(size);
    if (!reader.ok()) return rc::attributesUnreadable;
    share.definition.assign(definition.begin(), definition.end());
    if (mayReturn(object, share.machine, share.name)) SetFileShareInfo(share);
    return {};
}

Rc collectOffered(DataHandle& object, std::vector<std::uint8_t>& block) {
    const std::u16string& server = object.spec.space->serverName;
    const std::optional<Share> share = NTShareGetDirLevelShareInfo(object.spec);
    const std::vector<std::uint8_t> data =
        share ? GetDirLevelShareBuffer(server, *share) : std::vector<std::uint8_t>();
    if (data.empty()) return {};
    block.resize(offeredHeader + data.size());
    ByteWriter writer(block);
    writer.u8(version);
    writer.u32(magic);
    writer.u32(clmCalcCRC32(data, 0));
    writer.u32(static_cast<std::uint32_t>(data.size()));
    writer.u32(static_cast<std::uint32_t>(block.size()));
    for (const std::u16string* text : {&server, &share->name, &share->remark, &share->path, &share->password})
        writer.u32(text->empty() ? 0 : static_cast<std::uint32_t>(2 * text->size() + 2));
    writer.u32(static_cast<std::uint32_t>(share->security.size()));
    for (const DWORD number : {share->type, share->permissions, share->maxUses, share->currentUses, DWORD{0}})
        writer.u32(number);
    writer.put(data);
    return {};
}

// False for a block that is damaged in any way.
bool ExtractDirLevelShareSDB(ByteView block, std::u16string& server, Share& share) {
    ByteReader reader(block);
    const bool known = reader.u8() == version && reader.u32() == magic;
    const std::uint32_t crc = reader.u32(), dataSize = reader.u32(), blockSize = reader.u32();
    std::array<std::uint32_t, 6> sizes{};
    for (std::uint32_t& size : sizes) size = reader.u32();
    for (DWORD* number : {&share.type, &share.permissions, &share.maxUses, &share.currentUses})
        *number = reader.u32();
    reader.skip(4);
    const ByteView data = reader.take(dataSize);
    const std::uint64_t sum = std::accumulate(sizes.begin(), sizes.end(), std::uint64_t{0});
    if (!known || !reader.ok() || sum != dataSize || blockSize != dataSize + offeredHeader ||
        clmCalcCRC32(data, 0) != crc || sizes.front() == 0 || sizes.back() == 0)
        return false;
    ByteReader parts(data);
    std::size_t at = 0;
    for (std::u16string* text : {&server, &share.name, &share.remark, &share.path, &share.password}) {
        *text = takeUtf16(parts, sizes[at++] / 2);
        text->resize(std::min(text->size(), text->find(u'\0')));
    }
    const ByteView security = parts.take(sizes.back());
    share.security.assign(security.begin(), security.end());
    return parts.ok() && IsValidSecurityDescriptor(share.security);
}

// Whatever becomes of the share, the files come back.
Rc restoreOffered(DataHandle& object, ByteView block) {
    std::u16string server;
    Share share;
    if (!ExtractDirLevelShareSDB(block, server, share)) {
        traceErrorMsg(TR_FILEOPS, "The share information of '%s' is damaged and was left out.\n",
                      object.name);
        return {};
    }
    if (!mayReturn(object, server, share.name)) return {};
    const std::u16string host = u"\\\\" + server;
    DWORD error = NetShareSetInfo(host, share);
    if (error == NERR_NetNameNotFound) error = NetShareAdd(host, share);
    if (error)
        traceErrorMsg(TR_FILEOPS, "NTDirLevelShareWrite(): Error setting share info, result code = %d .\n",
                      error);
    return {};
}

bool hasShare(const DataHandle& object, bool offered) {
    const auto& sizes = object.attrib.dep.ShrSizes;
    const bool isOffered = sizes.dwMachNameLen == serversShare && sizes.dwShrNameLen == serversShare;
    return sizes.dwShrBuffLen != 0 && isOffered == offered;
}

}  // namespace

std::unique_ptr<Mechanism> newLocalShareBlock(DataHandle& object) {
    if (!hasShare(object, false)) return nullptr;
    return std::make_unique<MetadataBlock>(object, largestBlock, collectLocal, restoreLocal);
}
std::unique_ptr<Mechanism> newOfferedShareBlock(DataHandle& object) {
    if (!hasShare(object, true)) return nullptr;
    return std::make_unique<MetadataBlock>(object, largestBlock, collectOffered, restoreOffered);
}

}  // namespace zar
