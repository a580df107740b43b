// Which bases the subfile cache holds, by the names of their files, in the order in which they
// were used last. When there is no room for another one, those go that nobody has used for longest, but
// none that this run has made or used: of more files than there is room for, all would be gone before the
// next run could use them.
//
// Beside the list each base has two files, named by its key as 8 hexadecimal digits:
//
//   .base     see base_content.h
//   .meta     "Qelt", hash of the .base (32 bytes), epoch, length of the file's name (4 bytes
//             each), the name in UTF-16 with a zero behind it
//
// They tell whether the list is right about them: it is written at the end of a run, and a run
// may be killed. Whatever else lies in the directory is left alone.
//
// One thread at a time uses an object, and one process the directory.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/lock_file.h"
#include "base/rc.h"
#include "localdb/record.h"
#include "reduction/subfile/subfile_hash.h"

namespace zar {

struct CachedBase {
    enum class Type : std::uint8_t {
        none = 0,         // it is being made
        CC_CACHED_FILE,   // a copy
        CC_BLOCKED_FILE,  // checksums
    };

    // --- As it is stored ---
    std::uint32_t key = 0, next = 0, previous = 0;
    std::uint32_t ratio = 0;  // the bits of a float: size of the last delta in relation to the file
    std::uint32_t fsID = 0;
    Type type = Type::none;
    std::uint32_t dirty = 0, epoch = 0;
    std::uint64_t baseSize = 0, fileBytes = 0;
    std::uint16_t nameLength = 0;
    std::uint32_t stillInUse = 0;  // when the list was written

    void fields(auto&& field) {
        field(key, next, previous, ratio, fsID, type, Gap<3>{}, dirty, epoch, baseSize, fileBytes, nameLength,
              Gap<2>{}, stillInUse);
    }

    // --- While it is here ---
    std::u16string name;
    bool inUse = false;  // a version of its file is on the way to the server: it may not go
    bool ofThisRun = false;
    bool hasFiles = false;  // or some of them
    std::list<std::uint32_t>::iterator used;
};

class ClientCache {
public:
    // What is missing or damaged begins anew. rc::cacheDirectoryNotMade when there is no such directory and
    // none can be made, rc::subfileCacheInUse while another process uses it.
    Rc open(std::u16string_view directory, std::uint64_t size);
    bool isOpen() const { return !entries_.empty(); }
    // The list as it is now belongs to the next epoch.
    Rc ccDbSave();

    // Grows with every run: a run does not rely on bases that it has made itself.
    std::uint32_t epoch() const { return header_.epoch; }
    std::uint64_t size() const { return header_.cacheSize; }

    // Each name has two places. False when others have both.
    bool ccFindKey(std::u16string_view name, std::uint32_t& key) const;
    CachedBase* ccGetEntry(std::uint32_t key) { return entries_[key].get(); }  // null: a free place
    CachedBase& ccNewEntry(std::uint32_t key, std::u16string_view name, std::uint32_t fsID);
    void ccRemoveEntry(std::uint32_t key);  // with its files
    void ccLruMoveToTop(std::uint32_t key);
    // Of file spaces that the server has not got any more.
    void ccDeleteEntries(const std::function<bool(std::uint32_t fsID)>& isKnown);

    // Others go for it. rc::baseNotEvicted when they are too few.
    Rc ccReclaim(std::uint64_t bytes);
    // The base was made, and gets its second file. It takes room from now on.
    Rc ccUpdateMetaFile(CachedBase& base, CachedBase::Type type, std::uint64_t size, const HashValue& hash);
    // rc::baseInconsistent when the base is not what it was. It is read for that.
    Rc ccCheckMetaFile(const CachedBase& base, HashValue& hash) const;

    // Line by line, for people: the cache, and the bases in the order of their use, or one of them.
    using Print = std::function<void(const std::u16string& line)>;
    void describe(const Print& print) const;
    void describe(const CachedBase& base, const Print& print) const;

    enum class File { base, meta };
    std::u16string ccCacheFileName(std::uint32_t key, File file) const;
    std::u16string ccTempDeltaName();

private:
    struct Header {
        std::uint16_t version = 882;
        std::uint32_t records = 0, places = 0;
        std::uint64_t cacheSize = 0, bytesUsed = 0;
        std::uint32_t epoch = 0, top = 0, bottom = 0;

        void fields(auto&& field) {
            field(version, Gap<2>{}, records, places, Gap<4>{}, cacheSize, bytesUsed, epoch, top, bottom,
                  Gap<4>{});
        }
    };

    Rc ccDbLoad();
    bool takeRecord(ByteReader& list);
    void begin(std::uint32_t places);
    void removeStrays() const;
    std::u16string path(std::u16string_view name) const { return directory_ + u'\\' + std::u16string(name); }

    std::u16string directory_;
    psLockFile lock_;
    Header header_;
    std::vector<std::unique_ptr<CachedBase>> entries_;
    std::list<std::uint32_t> used_;  // keys, the last used first
    std::uint32_t deltas_ = 0;
};

}  // namespace zar
