// The file spaces of one node in the repository, each with a number that is never used again.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "vserver/repository/database.h"

namespace zar {

// As a client has sent it, in a field of a fixed length.
template <std::size_t longest>
struct KeptInfo {
    std::uint16_t infoLength = 0;
    std::array<std::uint8_t, longest> info{};

    // False when there is no room for it.
    bool setInfo(ByteView bytes) {
        if (bytes.size() > info.size()) return false;
        info = {};
        std::ranges::copy(bytes, info.begin());
        infoLength = static_cast<std::uint16_t>(bytes.size());
        return true;
    }
    ByteView infoBytes() const {
        return ByteView(info).first(std::min<std::size_t>(infoLength, info.size()));
    }
};

struct lqDbFSInfo : KeptInfo<518> {
    std::uint32_t fsid = 0;
    std::uint16_t dirDelimiter = 0, codePage = 0;
    std::uint32_t maxPathLength = 0, objectCount = 0;
    dsDate backupStart, backupComplete;
    std::uint64_t occupancy = 0, capacity = 0;
    WideText<33> type;

    void fields(auto&& field) {
        field(fsid, dirDelimiter, codePage, maxPathLength, objectCount, infoLength, backupStart,
              backupComplete, Gap<16>{}, occupancy, capacity, type, info);
    }
    bool isUnicode() const { return codePage == 0x7000; }
};
struct LqFileSpace {
    std::u16string name;
    lqDbFSInfo info;
};

// The entry that leads from a file space's number to its name.
struct NameOfNumber {
    WideText<1284> name;

    void fields(auto&& field) { field(name); }
};

class lqDbFilespaceDatabase final : public LqDatabase {
public:
    static constexpr std::size_t longestName = 1023;  // 1283 would fit here, but not where objects are

    lqDbFilespaceDatabase(std::u16string path, std::u16string node);

    // One that is there stays as it is. Its number either way.
    Rc add(std::u16string_view name, lqDbFSInfo info, std::uint32_t& fsid);
    // One that was known once, by its old number.
    Rc adopt(std::u16string_view name, std::uint32_t fsid, lqDbFSInfo info = {});
    Rc save(std::u16string_view name, const lqDbFSInfo& info);
    // It keeps its number. Objects lie under its name: see lqDbObjectDatabase::renameFileSpace.
    Rc rename(std::u16string_view from, std::u16string_view to);
    Rc remove(std::u16string_view name);
    Rc find(std::u16string_view name, lqDbFSInfo& info);
    Rc nameOf(std::uint32_t fsid, std::u16string& name);
    Rc list(std::vector<LqFileSpace>& fileSpaces);

private:
    Rc recount() override;
};

}  // namespace zar
