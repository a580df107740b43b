// A database that lives as long as one run of one process: always new, in a
// directory of its own that only its owner may enter, and gone with it when the
// object ends. Its name carries the process and the thread, so runs never share one.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "localdb/attrib_record.h"
#include "localdb/cache_object.h"
#include "localdb/codes.h"

namespace zar {

class RunCache : public cacheObject {
public:
    ~RunCache() override;

    // What a count of entries needs on the disk, roughly, and twice that.
    struct SizeEstimate {
        std::uint16_t entrySize = 0;
        std::uint64_t size = 0;
        std::uint64_t doubledSize = 0;
    };
    SizeEstimate estimateSize(std::uint64_t entries) const;

    // Which entries a walk visits: from startKey on, or that one alone when it is
    // given. "report" is told each of them first; a failure of either ends
    // the walk.
    template <class Entry>
    struct Query {
        std::function<Rc(std::u16string_view key, const Entry& entry)> process;
        std::function<Rc(const attrib_t& attrib)> report;  // may be empty
        bool includeInspected = false;
        std::u16string_view startKey;
    };

protected:
    RunCache(std::uint16_t dataSize, std::uint16_t keySize, std::u16string_view name)
        : cacheObject(dataSize, keySize, dbid::inventoryCache), dataSize_(dataSize), name_(name) {}

    // The directory lies below cacheDirLoc, or below the file space when that is
    // empty. Files that ended processes left there are removed.
    Rc begin(std::u16string_view fsName, std::u16string_view cacheDirLoc);
    // The directory goes too, when nobody else has a file in it.
    Rc end(bool remove);

    template <class Entry>
    Rc query(const Query<Entry>& what);

private:
    void removeAbandoned() const;

    const std::uint16_t dataSize_;
    const std::u16string name_;
    std::u16string directory_;
    bool deleteOnClose_ = false;
};

template <class Entry>
Rc RunCache::query(const Query<Entry>& what) {
    // What the caller's functions answer is not the database's failure.
    Rc answer;
    const Rc rc = dbQuery(
        [&](std::u16string_view key, ByteView record) -> Rc {
            if (!what.startKey.empty() && key != what.startKey) return rc::finished;
            Entry entry;
            if (!readRecord(record, entry)) return rc::dbCorrupt;
            if (what.report)
                if (answer = what.report(entry.attributes.attrib); answer.failed()) return answer;
            answer = entry.inspected == 0 || what.includeInspected ? what.process(key, entry) : Rc{};
            return answer;
        },
        what.startKey);
    return answer.failed() && answer != rc::finished ? answer : mapDBResult(rc);
}

}  // namespace zar
