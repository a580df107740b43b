// Lists of typed values, in which a cluster tells what a disk or resource is:
//
//     4 syntax   4 length   the data, filled up to a multiple of 4
//
// A list of properties has their number in front; each is a name, a value and an end mark of 4 zeros.
#pragma once

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

namespace zar {

namespace valueSyntax {
inline constexpr DWORD endMark = 0;
inline constexpr DWORD binary = 0x00010001;
inline constexpr DWORD number = 0x00010002;
inline constexpr DWORD text = 0x00010003;
inline constexpr DWORD expandableText = 0x00010004;
inline constexpr DWORD texts = 0x00010005;
inline constexpr DWORD largeNumber = 0x00010006;
inline constexpr DWORD signedNumber = 0x00010007;
inline constexpr DWORD expandedText = 0x00010008;
inline constexpr DWORD securityDescriptor = 0x00010009;
inline constexpr DWORD fileTime = 0x0001000C;
inline constexpr DWORD name = 0x00040003;
inline constexpr DWORD diskSignature = 0x00050002;
inline constexpr DWORD scsiAddress = 0x00060002;
inline constexpr DWORD diskNumber = 0x00070002;
inline constexpr DWORD partition = 0x00080001;
inline constexpr DWORD diskGuid = 0x000B0003;
inline constexpr DWORD diskSize = 0x000C0006;
inline constexpr DWORD partitionEx = 0x000D0001;
}  // namespace valueSyntax

struct DiskPartition {
    static constexpr DWORD usable = 4;

    DWORD flags;
    WCHAR deviceName[260];
    WCHAR volumeLabel[260];
    DWORD serialNumber, maximumComponentLength, fileSystemFlags;
    WCHAR fileSystem[32];
};
static_assert(sizeof(DiskPartition) == 1120);

struct DiskPartitionEx : DiskPartition {
    DWORD64 totalSize, freeSize;
    DWORD deviceNumber, partitionNumber;
    BYTE volumeGuid[16];
};
static_assert(sizeof(DiskPartitionEx) == 1160);

struct ListedValue {
    DWORD syntax = valueSyntax::endMark;
    std::span<const BYTE> data;

    DWORD number() const {
        DWORD value = 0;
        if (data.size() >= sizeof value) std::memcpy(&value, data.data(), sizeof value);
        return value;
    }
    std::u16string text() const {  // without what follows its first terminator
        std::u16string units(data.size() / 2, u'\0');
        if (!units.empty()) std::memcpy(units.data(), data.data(), units.size() * 2);
        return units.substr(0, units.find(u'\0'));
    }
};

// Nothing at the end of the list, and for a value that reaches beyond it.
class ValueReader {
public:
    explicit ValueReader(std::span<const BYTE> list) : rest_(list) {}

    std::optional<DWORD> count() {
        if (rest_.size() < 4) return std::nullopt;
        const DWORD value = ListedValue{0, rest_.first(4)}.number();
        rest_ = rest_.subspan(4);
        return value;
    }
    std::optional<ListedValue> next() {
        const std::optional<DWORD> syntax = count();
        if (!syntax || *syntax == valueSyntax::endMark) return std::nullopt;
        const std::optional<DWORD> length = count();
        if (!length || *length > rest_.size()) return std::nullopt;
        const ListedValue value{*syntax, rest_.first(*length)};
        rest_ = rest_.subspan(std::min<std::size_t>((std::size_t{*length} + 3) / 4 * 4, rest_.size()));
        return value;
    }

private:
    std::span<const BYTE> rest_;
};

class ValueWriter {
public:
    void addNumber(DWORD value) { append(&value, sizeof value); }
    void add(DWORD syntax, const void* data, std::size_t size) {
        addNumber(syntax);
        addNumber(static_cast<DWORD>(size));
        append(data, size);
        bytes_.resize((bytes_.size() + 3) / 4 * 4);
    }
    void add(DWORD syntax, std::u16string_view text) {  // with its terminator
        const std::u16string copy(text);
        add(syntax, copy.c_str(), copy.size() * 2 + 2);
    }
    void end() { addNumber(valueSyntax::endMark); }
    const std::vector<BYTE>& bytes() const { return bytes_; }

private:
    void append(const void* data, std::size_t size) {
        const auto* const from = static_cast<const BYTE*>(data);
        bytes_.insert(bytes_.end(), from, from + size);
    }
    std::vector<BYTE> bytes_;
};

}  // namespace zar
