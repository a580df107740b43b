#include <algorithm>
#include <cstring>
#include <map>

#include "platform/errors.h"
#include "platform/registry/hives/hive_file.h"
#include "platform/text/text.h"
#include "platform/time.h"

namespace zar {
namespace {

using namespace hives;

constexpr WORD topKey = 0x0C;  // of a key's flags: the hive begins here, and nobody deletes it
constexpr std::size_t longestList = 500;

void put(std::vector<BYTE>& bytes, std::size_t at, auto field) {
    std::memcpy(bytes.data() + at, &field, sizeof field);
}

void append(std::vector<BYTE>& bytes, const auto& text) {
    const auto* first = reinterpret_cast<const BYTE*>(text.data());
    bytes.insert(bytes.end(), first, first + text.size() * sizeof *text.data());
}

void appendNumber(std::vector<BYTE>& bytes, DWORD number) {
    bytes.resize(bytes.size() + sizeof number);
    put(bytes, bytes.size() - sizeof number, number);
}

std::vector<BYTE> tagged(const char* tag, std::size_t size) {
    std::vector<BYTE> cell(size);
    std::memcpy(cell.data(), tag, 2);
    return cell;
}

// True when a byte for each character was enough.
bool appendName(std::vector<BYTE>& cell, const std::u16string& name) {
    const bool isPlain = std::ranges::all_of(name, [](char16_t unit) { return unit < 0x100; });
    if (isPlain)
        cell.insert(cell.end(), name.begin(), name.end());
    else
        append(cell, name);
    return isPlain;
}

// By which a reader finds a key in a list before it has looked at its name.
DWORD hashOf(const std::u16string& name) {
    DWORD hash = 0;
    for (const char16_t unit : name) hash = hash * 37 + upperCase(unit);
    return hash;
}
DWORD beginningOf(const std::u16string& name) {
    DWORD hint = 0;
    for (std::size_t i = 0; i < std::min<std::size_t>(name.size(), 4) && name[i] < 0x100; ++i)
        hint |= DWORD{name[i]} << (8 * i);
    return hint;
}

class Writer {
public:
    explicit Writer(HiveFormat format) : format_(format) {}

    std::vector<BYTE> write(const Hive& hive) {
        const DWORD top = writeKey(*hive.top, 0);
        joinProtections();
        closeBin();

        std::vector<BYTE> file(pageSize);
        std::memcpy(file.data(), "regf", 4);
        put(file, 4, DWORD{1});  // equal numbers: nothing is left in a log
        put(file, 8, DWORD{1});
        put(file, 12, theClock().wall());
        put(file, 20, DWORD{1});
        put(file, 24, static_cast<DWORD>(format_));
        put(file, 32, DWORD{1});
        put(file, 36, top);
        put(file, 40, static_cast<DWORD>(bins_.size()));
        put(file, 44, DWORD{1});
        std::ranges::copy(hive.file, file.begin() + 48);
        put(file, 508, checksum(file));
        append(file, bins_);
        return file;
    }

private:
    // The content has a place; it may still change there.
    DWORD add(const std::vector<BYTE>& content) {
        const std::size_t size = (content.size() + sizeof(DWORD) + 7) / 8 * 8;
        if (bins_.size() - used_ < size) beginBin(size);
        const std::size_t at = used_;
        put(bins_, at, -static_cast<std::int32_t>(size));
        std::ranges::copy(content, bins_.begin() + static_cast<std::ptrdiff_t>(at + sizeof(DWORD)));
        used_ += size;
        return static_cast<DWORD>(at);
    }
    void change(DWORD cell, std::size_t at, DWORD number) { put(bins_, cell + sizeof(DWORD) + at, number); }

    void beginBin(std::size_t size) {
        closeBin();
        const std::size_t start = bins_.size(),
                          length = (size + binHead + pageSize - 1) / pageSize * pageSize;
        bins_.resize(start + length);
        std::memcpy(bins_.data() + start, "hbin", 4);
        put(bins_, start + 4, static_cast<DWORD>(start));
        put(bins_, start + 8, static_cast<DWORD>(length));
        used_ = start + binHead;
    }
    void closeBin() {
        if (used_ < bins_.size()) put(bins_, used_, static_cast<std::int32_t>(bins_.size() - used_));
        used_ = bins_.size();
    }

    DWORD writeKey(const HiveKey& key, DWORD above) {
        std::vector<BYTE> cell = tagged("nk", 76);
        const bool isPlain = appendName(cell, key.name);
        const auto flags = static_cast<WORD>((key.flags & ~plainName) | (isPlain ? plainName : 0));
        put(cell, 2, static_cast<WORD>(above == 0 ? flags | topKey : flags));
        put(cell, 4, key.written);
        put(cell, 12, key.access);
        put(cell, 16, above);
        put(cell, 20, static_cast<DWORD>(key.keys.size()));
        put(cell, 28, none);
        put(cell, 32, none);
        put(cell, 36, static_cast<DWORD>(key.values.size()));
        put(cell, 40, key.values.empty() ? none : writeValues(key.values));
        put(cell, 44, key.protection ? writeProtection(key.protection) : none);
        put(cell, 48, none);
        if (!key.className.empty()) {
            std::vector<BYTE> name;
            append(name, key.className);
            put(cell, 48, add(name));
            put(cell, 74, static_cast<WORD>(name.size()));
        }
        putLongest(cell, key);
        put(cell, 72, static_cast<WORD>(cell.size() - 76));
        const DWORD at = add(cell);
        if (!key.keys.empty()) change(at, 28, writeKeys(key, at));
        return at;
    }

    // So that readers can make room for the longest of each kind at once.
    static void putLongest(std::vector<BYTE>& cell, const HiveKey& key) {
        std::size_t name = 0, className = 0, valueName = 0, data = 0;
        for (const auto& child : key.keys) {
            name = std::max(name, 2 * child->name.size());
            className = std::max(className, 2 * child->className.size());
        }
        for (const HiveValue& value : key.values) {
            valueName = std::max(valueName, 2 * value.name.size());
            data = std::max(data, value.data.size());
        }
        put(cell, 52, static_cast<WORD>(name));
        put(cell, 54, key.virtualFlags);
        put(cell, 56, static_cast<DWORD>(className));
        put(cell, 60, static_cast<DWORD>(valueName));
        put(cell, 64, static_cast<DWORD>(data));
    }

    DWORD writeKeys(const HiveKey& key, DWORD above) {
        std::vector<DWORD> lists;
        for (std::size_t first = 0; first < key.keys.size(); first += longestList) {
            const std::size_t count = std::min(longestList, key.keys.size() - first);
            std::vector<BYTE> list = tagged(format_ == HiveFormat::from51 ? "lh" : "lf", 4);
            put(list, 2, static_cast<WORD>(count));
            for (std::size_t i = first; i < first + count; ++i) {
                appendNumber(list, writeKey(*key.keys[i], above));
                const std::u16string& name = key.keys[i]->name;
                appendNumber(list, format_ == HiveFormat::from51 ? hashOf(name) : beginningOf(name));
            }
            lists.push_back(add(list));
        }
        if (lists.size() == 1) return lists.front();
        std::vector<BYTE> all = tagged("ri", 4);
        put(all, 2, static_cast<WORD>(lists.size()));
        append(all, lists);
        return add(all);
    }

    DWORD writeValues(const std::vector<HiveValue>& values) {
        std::vector<BYTE> list;
        for (const HiveValue& value : values) {
            std::vector<BYTE> cell = tagged("vk", 20);
            const bool isPlain = appendName(cell, value.name);
            const auto size = static_cast<DWORD>(value.data.size());
            put(cell, 2, static_cast<WORD>(cell.size() - 20));
            put(cell, 4, size > 4 ? size : size | inPlace);
            if (size > 4)
                put(cell, 8, writeData(value.data));
            else
                std::ranges::copy(value.data, cell.begin() + 8);
            put(cell, 12, value.type);
            put(cell, 16, isPlain ? plainValueName : WORD{0});
            appendNumber(list, add(cell));
        }
        return add(list);
    }

    DWORD writeData(const std::vector<BYTE>& data) {
        if (format_ == HiveFormat::before51 || data.size() <= longestPiece) return add(data);
        std::vector<DWORD> pieces;
        for (std::size_t at = 0; at < data.size(); at += longestPiece) {
            const auto first = data.begin() + static_cast<std::ptrdiff_t>(at);
            const std::size_t size = std::min(longestPiece, data.size() - at);
            pieces.push_back(add({first, first + static_cast<std::ptrdiff_t>(size)}));
        }
        std::vector<BYTE> list, cell = tagged("db", 8);
        append(list, pieces);
        put(cell, 2, static_cast<WORD>(pieces.size()));
        put(cell, 4, add(list));
        return add(cell);
    }

    // Keys share it; the cell counts them.
    DWORD writeProtection(const HiveKey::Protection& protection) {
        Shared& shared = protections_[protection.get()];
        if (shared.users++ == 0) {
            std::vector<BYTE> cell = tagged("sk", 20);
            put(cell, 16, static_cast<DWORD>(protection->size()));
            append(cell, *protection);
            shared.cell = add(cell);
        }
        return shared.cell;
    }
    // They are a ring, too.
    void joinProtections() {
        if (protections_.empty()) return;
        DWORD before = protections_.rbegin()->second.cell;
        for (const auto& [protection, shared] : protections_) {
            change(before, 4, shared.cell);
            change(shared.cell, 8, before);
            change(shared.cell, 12, shared.users);
            before = shared.cell;
        }
    }

    struct Shared {
        DWORD cell = 0;
        DWORD users = 0;
    };

    const HiveFormat format_;
    std::vector<BYTE> bins_;
    std::size_t used_ = 0;
    std::map<const void*, Shared> protections_;
};

}  // namespace

std::vector<BYTE> writeHive(const Hive& hive, HiveFormat format) {
    return Writer(format).write(hive);
}

}  // namespace zar
