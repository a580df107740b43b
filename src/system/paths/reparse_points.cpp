#include "system/paths/reparse_points.h"

#include <algorithm>
#include <array>

#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/text/bytes.h"
#include "base/trace/trace_diagnostics.h"
#include "base/win32_rc.h"
#include "platform/files/links.h"
#include "platform/volumes/device_control.h"

namespace zar {
namespace {

constexpr std::uint32_t placeholder = 0x80000015;
constexpr std::uint32_t singleInstance = 0x80000007;
constexpr std::uint32_t deduplicated = 0x80000013;
constexpr std::uint32_t parvex = 0x13;  // our own storage management

// Registered by products that leave stubs; in order.
constexpr std::array<std::uint32_t, 41> hsmTags = {
    0x9,  0xA,  0xB,  0xC,  0xE,  0xF,  0x10, 0x11, 0x12, 0x13,       0x14,       0x15,       0x16,      0x18,
    0x19, 0x1A, 0x1B, 0x1C, 0x1D, 0x1E, 0x1F, 0x20, 0x21, 0x22,       0x23,       0x24,       0x26,      0x27,
    0x28, 0x29, 0x2A, 0x2B, 0x2C, 0x2D, 0x2E, 0x30, 0x31, 0x2000000D, 0x20000017, 0x2000002F, 0x40000020};
static_assert(std::is_sorted(hsmTags.begin(), hsmTags.end()));

// An object's reparse data; the object itself is opened, not what it stands for.
DWORD readData(const FileHandle& object, std::vector<std::uint8_t>& data) {
    constexpr DWORD most = 32768;
    data.resize(most);
    DWORD size = 0;
    const bool read =
        DeviceIoControl(object.get(), FSCTL_GET_REPARSE_POINT, nullptr, 0, data.data(), most, &size, nullptr);
    data.resize(read ? size : 0);
    return read ? ERROR_SUCCESS : GetLastError();
}

std::uint32_t tagOf(std::span<const std::uint8_t> data) {
    return ByteReader(data, ByteOrder::little).u32();
}

// The tag of an object by its name; 0 when it has none or can't be found.
std::uint32_t tagOfFile(std::u16string_view name) {
    WIN32_FIND_DATAW found;
    DWORD error = 0;
    const HANDLE search = uc_FindFirstFile(name, found, error);
    if (search == INVALID_HANDLE_VALUE) {
        ZAR_TRACE(TR_FILEOPS, "no reparse tag of %s: error %u\n", name, error);
        return 0;
    }
    FindClose(search);
    return found.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT ? found.dwReserved0 : 0;
}

}  // namespace

Rc GetReparsePoint(std::u16string_view name, ReparsePoint& point) {
    point = {};
    DWORD error = 0;
    const FileHandle object(uc_OpenObject(name, FILE_READ_ATTRIBUTES, error));
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) return {};
    if (error) return TransWin32RC(error, u"GetReparsePoint(): CreateFile");
    error = readData(object, point.data);
    if (error) {
        ZAR_TRACE(TR_FILEOPS, "GetReparsePoint(%s): error %u\n", name, error);
        return TransWin32Err(error);
    }
    point.tag = tagOf(point.data);
    point.isLink = point.tag == IO_REPARSE_TAG_MOUNT_POINT || point.tag == IO_REPARSE_TAG_SYMLINK;
    point.isPlaceholder = point.tag == placeholder;
    ZAR_TRACE(TR_FILEOPS, "GetReparsePoint(%s): tag %.8x, %d bytes\n", name, point.tag, point.data.size());
    if (traceOn(TR_FILEOPS)) trHexDump(point.data, HexMode::groups);
    return {};
}

Rc GetReparsePointTarget(std::u16string_view link, std::u16string& target) {
    DWORD error = 0;
    const FileHandle object(uc_OpenObject(link, GENERIC_READ, error));
    if (error) return TransWin32RC(error, u"GetReparsePointTarget(): CreateFile");
    std::vector<std::uint8_t> data;
    if (error = readData(object, data); error) {
        ZAR_TRACE(TR_FILEOPS, "GetReparsePointTarget(%s): error %u\n", link, error);
        return TransWin32Err(error);
    }
    const Rc rc = junctionTarget(data, target);
    ZAR_TRACE(TR_FILEOPS, "GetReparsePointTarget(): Link: '%s' Target: '%s', rc = %d\n", link, target, rc);
    return rc;
}

Rc junctionTarget(std::span<const std::uint8_t> data, std::u16string& target) {
    // tag u32, length u16, 0 u16; offset and length in bytes of the target and of its
    // printable form, u16 each; the texts. The target begins with "\??\".
    constexpr std::size_t textStart = 16;
    constexpr std::size_t prefix = 4;
    if (tagOf(data) != IO_REPARSE_TAG_MOUNT_POINT) return {};
    ByteReader reader(data, ByteOrder::little);
    reader.skip(8);
    const std::size_t offset = reader.u16();
    const std::size_t length = reader.u16();
    ByteReader text(reader.part(textStart + offset, length), ByteOrder::little);
    if (!reader.ok() || length % 2 != 0 || length < prefix * 2) return rc::readFailed;
    text.skip(prefix * 2);
    target.clear();
    while (text.left()) target += static_cast<char16_t>(text.u16());
    return {};
}

bool isHSMReparseTag(std::uint32_t tag, std::uint32_t extraTag) {
    if (tag == 0) return false;
    const bool given =
        testFlag(TEST_HSMREPARSETAG) && tag == static_cast<std::uint32_t>(testFlagNumber(TEST_HSMREPARSETAG));
    const bool answer = tag == extraTag || given || std::ranges::binary_search(hsmTags, tag);
    ZAR_TRACE(TR_FILEOPS, "reparse tag %.8x is %s HSM tag.\n", tag, answer ? "an" : "no");
    return answer;
}

bool psCheckReparseTag(const ReparsePoint& point, std::uint32_t extraTag) {
    return isHSMReparseTag(point.tag, extraTag);
}
bool psFileHasHSMReparseTag(std::u16string_view name, std::uint32_t extraTag) {
    return isHSMReparseTag(tagOfFile(name), extraTag);
}
bool psIsSISReparseTag(const ReparsePoint& point) {
    return point.tag == singleInstance;
}
bool HasFileParvexReparseTag(std::u16string_view name) {
    return tagOfFile(name) == parvex;
}
bool HasFileWinDedupReparseTag(std::u16string_view name) {
    return tagOfFile(name) == deduplicated;
}

bool psAttribHasHSMReparseTag(std::uint32_t fileAttributes, std::uint32_t tag, std::uint32_t extraTag) {
    return fileAttributes & FILE_ATTRIBUTE_REPARSE_POINT && isHSMReparseTag(tag, extraTag);
}
bool psAttribHasParvexReparseTag(std::uint32_t fileAttributes, std::uint32_t tag) {
    return fileAttributes & FILE_ATTRIBUTE_REPARSE_POINT && tag == parvex;
}

}  // namespace zar
