// What the server keeps beside a backup of several machines as one (a vApp), and beside its reference to
// each of them. Numbers have their high byte first.
//
//     vApp  0  1  version: 1            machine  0  1  version: 1
//           1  1  length                         1  1  length
//           2  2  where the texts begin: 25      2  2  where the texts begin: 20
//           4  1  type of backup                 4  8  size
//           5  8  total size                    12  8  size of its backup
//          13  4  first text                    20     texts
//          17  4  second text
//          21  2  machines in it
//          23  2  of them backed up
//          25     texts
//
// A text is told by its place among the texts, and its length: 2 + 2.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/bytes.h"
#include "platform/text/text.h"

namespace zar {

struct nfVAppObjInfo_t {
    static constexpr std::size_t header = 25, capacity = 256;
};
struct nfVMRefObjInfo_t {
    static constexpr std::size_t header = 20, capacity = 512;
};

template <class Layout>
class CObjInfo {
public:
    CObjInfo() : bytes_(Layout::header + Layout::capacity), capacity_(Layout::capacity) {
        constexpr std::uint8_t version = 1;
        bytes_[0] = version;
        set(2, std::uint16_t{Layout::header});
        setLength();
    }
    // One that the server has. A record that is cut short, or of another kind, reads as an empty one.
    explicit CObjInfo(ByteView stored) : CObjInfo() {
        if (stored.size() < Layout::header || ByteReader(stored.subspan(2)).u16() != Layout::header) return;
        bytes_.assign(stored.begin(), stored.end());
        capacity_ = used_ = stored.size() - Layout::header;
    }
    virtual ~CObjInfo() = default;

    // To be sent with the object.
    ByteView record() const {
        return ByteView(bytes_).first(
            std::min(Layout::header + std::max<std::size_t>(used_, 1), bytes_.size()));
    }

protected:
    void set(std::size_t at, auto value) {
        ByteWriter writer(std::span<std::uint8_t>(bytes_).subspan(at));
        if constexpr (sizeof value == 1)
            writer.u8(value);
        else if constexpr (sizeof value == 2)
            writer.u16(value);
        else
            writer.u64(value);
    }
    std::uint64_t number(std::size_t at) const { return ByteReader(ByteView(bytes_).subspan(at)).u64(); }
    std::uint8_t byte(std::size_t at) const { return bytes_[at]; }
    std::uint16_t small(std::size_t at) const { return ByteReader(ByteView(bytes_).subspan(at)).u16(); }
    // Empty for one that lies outside.
    std::u16string text(std::size_t reference) const {
        const std::size_t at = Layout::header + small(reference), length = small(reference + 2);
        if (at + length > bytes_.size()) return {};
        return toUtf16({reinterpret_cast<const char*>(bytes_.data()) + at, length});
    }
    // False for a text that finds no room; the record is as it was then.
    bool addText(std::size_t reference, std::u16string_view text) {
        constexpr std::size_t mostLength = 255;  // the record tells its own in one byte
        const std::string narrow = toUtf8(text);
        if (narrow.size() > capacity_ - used_ || Layout::header + used_ + narrow.size() > mostLength)
            return false;
        set(reference, static_cast<std::uint16_t>(used_));
        set(reference + 2, static_cast<std::uint16_t>(narrow.size()));
        std::ranges::copy(narrow, bytes_.begin() + static_cast<std::ptrdiff_t>(Layout::header + used_));
        used_ += narrow.size();
        setLength();
        return true;
    }

private:
    void setLength() {
        bytes_[1] = static_cast<std::uint8_t>(Layout::header + std::max<std::size_t>(used_, 1));
    }

    std::vector<std::uint8_t> bytes_;
    std::size_t used_ = 0, capacity_;
};

class CVAppObjInfo final : public CObjInfo<nfVAppObjInfo_t> {
public:
    using CObjInfo::CObjInfo;
    // 2 when the backups of all machines were full ones, else 3.
    void setBackupType(std::uint8_t type) { set(4, type); }
    void setTotalSize(std::uint64_t size) { set(5, size); }
    bool setFirstText(std::u16string_view text) { return addText(13, text); }
    bool setSecondText(std::u16string_view text) { return addText(17, text); }
    std::uint8_t getBackupType() const { return byte(4); }
    std::uint64_t getTotalSize() const { return number(5); }
    std::u16string getFirstText() const { return text(13); }
    std::uint16_t getVmCount() const { return small(21); }
    std::uint16_t getVmBackedUpCount() const { return small(23); }
    void setVmCount(std::uint16_t count) { set(21, count); }
    void setVmBackedUpCount(std::uint16_t count) { set(23, count); }
};

class CVMRefObjInfo final : public CObjInfo<nfVMRefObjInfo_t> {
public:
    using CObjInfo::CObjInfo;
    std::uint64_t getSize() const { return number(4); }
    std::uint64_t getIncSize() const { return number(12); }
    void setSize(std::uint64_t size) { set(4, size); }
    void setIncSize(std::uint64_t size) { set(12, size); }
};

}  // namespace zar
