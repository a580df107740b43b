// The block that tells what an object stands for, a symbolic link above all:
//
//   0  version: 3      1  length of the data, big-endian      3  the data
//
// Old blocks begin with two little-endian numbers of 16 bits, version (0 or 1) and length.
#include <string>

#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "object/stubs.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/streams/reparse.h"
#include "platform/volumes/device_control.h"
#include "system/paths/reparse_points.h"

namespace zar {
namespace {

constexpr std::uint8_t version = 3;
constexpr std::size_t headerSize = 3;
constexpr std::size_t largestData = 0xFFFF;
constexpr std::uint32_t deduplicated = 0x80000013;  // its data travels in full

Rc collect(DataHandle& object, std::vector<std::uint8_t>& block) {
    std::vector<std::uint8_t> data(largestData);
    DWORD size = 0;
    if (!DeviceIoControl(object.file.get(), FSCTL_GET_REPARSE_POINT, nullptr, 0, data.data(),
                         static_cast<DWORD>(data.size()), &size, nullptr)) {
        const DWORD error = GetLastError();
        // Something else took the link's place.
        return error == ERROR_NOT_A_REPARSE_POINT ? rc::fileChanging
                                                  : TransWin32RC(error, u"NTReparseRead(): DeviceIoControl");
    }
    block.resize(headerSize + size);
    ByteWriter writer(block);
    writer.u8(version);
    writer.u16(static_cast<std::uint16_t>(size));
    writer.put({data.data(), size});
    return {};
}

// What other systems hang on files and folders: the object comes back without it, and keeps its data.
bool isOrdinaryHere(const DataHandle& object, ByteView data) {
    ReparsePoint point;
    point.tag = ByteReader(data, ByteOrder::little).u32();
    std::string target;
    if (point.tag == IO_REPARSE_TAG_SYMLINK || psIsParvexStubFile(object.attrib) || isWhiteoutBlock(data) ||
        linkTextOf(data, target) == 0)
        return false;
    if (point.tag == deduplicated)
        ZAR_TRACE(TR_SDB, "NTReparseWrite(%s): File is a Windows deduplication reparse point.\n",
                  object.name);
    else if (psIsSISReparseTag(point))
        static_cast<void>(nlMsgTextLogW(1686, object.name));
    else
        static_cast<void>(nlMsgTextLogW(24640, object.name, point.tag));
    return true;
}

Rc restore(DataHandle& object, ByteView block) {
    const bool old = !block.empty() && block[0] < 2;
    ByteReader reader(block, old ? ByteOrder::little : ByteOrder::big);
    reader.skip(old ? 2 : 1);
    const ByteView data = reader.take(reader.u16());
    if (!reader.ok()) return rc::attributesUnreadable;
    if (data.size() < 4) return rc::attributesUnreadable;
    if (isOrdinaryHere(object, data))
        object.attrib.dep.dwFileAttributes &= ~FILE_ATTRIBUTE_REPARSE_POINT;
    else
        object.reparseData.assign(data.begin(), data.end());
    return {};
}

}  // namespace

std::unique_ptr<Mechanism> newReparseBlock(DataHandle& object) {
    if (object.streamFormat || !object.has(FILE_ATTRIBUTE_REPARSE_POINT)) return nullptr;
    return std::make_unique<MetadataBlock>(object, 4 + largestData, collect, restore);
}

}  // namespace zar
