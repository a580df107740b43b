#include <algorithm>
#include <cstring>
#include <map>
#include <unordered_set>

#include "platform/errors.h"
#include "platform/registry/hives/hive_file.h"

namespace zar {
namespace {

using namespace hives;

constexpr unsigned deepest = 512;  // keys below each other
constexpr unsigned deepestLists = 4;

class Reader {
public:
    explicit Reader(std::span<const BYTE> file)
        : header_{file.first(pageSize), *this}, bins_(file.subspan(pageSize)), room_(file.size()) {}

    DWORD read(Hive& hive) {
        const bool isWhole = header_.number(4) == header_.number(8);
        if (!isWhole || header_.number(508) != checksum(header_.bytes)) return ERROR_REGISTRY_CORRUPT;
        pieces_ = header_.number(24) > 3;
        bins_ = bins_.first(std::min<std::size_t>(bins_.size(), header_.number(40)));
        std::ranges::copy(header_.bytes.subspan(48, hive.file.size()), hive.file.begin());
        hive.top = readKey(header_.number(36), 0);
        return isDamaged_ ? ERROR_REGISTRY_CORRUPT : 0;
    }

private:
    // A field that does not fit is 0, and the hive is damaged.
    struct Cell {
        std::span<const BYTE> bytes;
        Reader& reader;

        DWORD number(std::size_t at) const { return field<DWORD>(at); }
        WORD word(std::size_t at) const { return field<WORD>(at); }
        std::uint64_t time(std::size_t at) const { return field<std::uint64_t>(at); }
        bool is(const char* tag) const { return bytes.size() >= 2 && std::memcmp(bytes.data(), tag, 2) == 0; }
        std::span<const BYTE> part(std::size_t at, std::size_t size) const {
            if (at <= bytes.size() && size <= bytes.size() - at) return bytes.subspan(at, size);
            reader.isDamaged_ = true;
            return {};
        }

    private:
        template <class Field>
        Field field(std::size_t at) const {
            Field value{};
            if (const auto found = part(at, sizeof value); !found.empty())
                std::memcpy(&value, found.data(), sizeof value);
            return value;
        }
    };

    Cell cellAt(DWORD offset) {
        std::int32_t length = 0;
        const bool fits = offset <= bins_.size() && bins_.size() - offset >= sizeof length;
        if (fits) std::memcpy(&length, bins_.data() + offset, sizeof length);
        const auto size = static_cast<std::size_t>(-std::int64_t{length});
        if (!fits || length >= 0 || size < sizeof length || size > bins_.size() - offset) {
            isDamaged_ = true;
            return {{}, *this};
        }
        return {bins_.subspan(offset + sizeof length, size - sizeof length), *this};
    }

    // Whatever refers to the same bytes again and again, all that is read is no longer than the file.
    bool spend(std::size_t size) {
        if (size > room_) isDamaged_ = true;
        if (!isDamaged_) room_ -= size;
        return !isDamaged_;
    }

    std::u16string text(std::span<const BYTE> bytes, bool isPlain) {
        if (!spend(bytes.size())) return {};
        if (isPlain) return {bytes.begin(), bytes.end()};
        std::u16string found(bytes.size() / 2, 0);
        if (!found.empty()) std::memcpy(found.data(), bytes.data(), 2 * found.size());
        return found;
    }

    std::shared_ptr<HiveKey> readKey(DWORD offset, unsigned depth) {
        const Cell cell = cellAt(offset);
        if (!cell.is("nk") || depth > deepest || !seen_.insert(offset).second) isDamaged_ = true;
        auto key = std::make_shared<HiveKey>();
        if (isDamaged_) return key;
        key->flags = cell.word(2);
        key->written = cell.time(4);
        key->access = cell.number(12);
        key->virtualFlags = cell.word(54);
        key->name = text(cell.part(76, cell.word(72)), key->flags & plainName);
        if (const WORD length = cell.word(74))
            key->className = text(cellAt(cell.number(48)).part(0, length), false);
        if (cell.number(44) != none) key->protection = readProtection(cell.number(44));
        if (const DWORD count = cell.number(36)) {
            const Cell list = cellAt(cell.number(40));
            for (DWORD i = 0; i < count && !isDamaged_; ++i)
                key->values.push_back(readValue(list.number(4 * std::size_t{i})));
        }
        if (cell.number(20)) readList(cell.number(28), *key, depth, 0);
        return key;
    }

    void readList(DWORD offset, HiveKey& key, unsigned depth, unsigned lists) {
        const Cell list = cellAt(offset);
        const bool isOfLists = list.is("ri"), hasHints = list.is("lf") || list.is("lh");
        if (lists > deepestLists || !(isOfLists || hasHints || list.is("li"))) isDamaged_ = true;
        for (std::size_t i = 0; i < list.word(2) && !isDamaged_; ++i) {
            const DWORD next = list.number(4 + i * (hasHints ? 8 : 4));
            if (isOfLists)
                readList(next, key, depth, lists + 1);
            else
                key.keys.push_back(readKey(next, depth + 1));
        }
    }

    HiveValue readValue(DWORD offset) {
        constexpr std::size_t facts = 20;  // also of one without name and data
        const Cell cell = cellAt(offset);
        if (!cell.is("vk") || !spend(facts)) isDamaged_ = true;
        HiveValue value{
            text(cell.part(20, cell.word(2)), cell.word(16) & plainValueName), cell.number(12), {}};
        const DWORD size = cell.number(4) & ~inPlace;
        if (!spend(size)) return value;
        if (cell.number(4) & inPlace) {
            if (size > 4) isDamaged_ = true;
            append(value.data, cell.part(8, std::min<DWORD>(size, 4)));
        } else if (pieces_ && size > longestPiece) {
            readPieces(cellAt(cell.number(8)), size, value.data);
        } else if (size > 0) {
            append(value.data, cellAt(cell.number(8)).part(0, size));
        }
        return value;
    }

    void readPieces(const Cell& pieces, std::size_t size, std::vector<BYTE>& data) {
        if (!pieces.is("db")) isDamaged_ = true;
        const Cell list = cellAt(pieces.number(4));
        for (std::size_t i = 0; data.size() < size && !isDamaged_; ++i)
            append(data, cellAt(list.number(4 * i)).part(0, std::min(longestPiece, size - data.size())));
    }

    HiveKey::Protection readProtection(DWORD offset) {
        HiveKey::Protection& known = protections_[offset];
        if (known) return known;
        const Cell cell = cellAt(offset);
        if (!cell.is("sk") || !spend(cell.number(16))) isDamaged_ = true;
        const auto descriptor = cell.part(20, cell.number(16));
        return known = std::make_shared<const std::vector<BYTE>>(descriptor.begin(), descriptor.end());
    }

    static void append(std::vector<BYTE>& data, std::span<const BYTE> more) {
        data.insert(data.end(), more.begin(), more.end());
    }

    const Cell header_;
    std::span<const BYTE> bins_;
    std::size_t room_;
    bool pieces_ = false;
    bool isDamaged_ = false;
    std::unordered_set<DWORD> seen_;
    std::map<DWORD, HiveKey::Protection> protections_;
};

}  // namespace

DWORD hives::checksum(std::span<const BYTE> header) {
    DWORD sum = 0;
    for (std::size_t at = 0; at < 508; at += sizeof sum) {
        DWORD one;
        std::memcpy(&one, header.data() + at, sizeof one);
        sum ^= one;
    }
    return sum == 0 ? 1 : sum == 0xFFFFFFFF ? 0xFFFFFFFE : sum;
}

DWORD readHive(std::span<const BYTE> file, Hive& hive) {
    if (file.size() < pageSize || std::memcmp(file.data(), "regf", 4) != 0) return ERROR_NOT_REGISTRY_FILE;
    return Reader(file).read(hive);
}

}  // namespace zar
