// What the repository's databases have in common: a file that one process works with at a time, a
// copy of it once a day, and room of deleted records given back once a week. Whatever was written
// survives the end of the process at any moment. A damaged file is kept beside the copy that takes
// its place, or the new one where there is no copy.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "localdb/cache_object.h"
#include "vserver/repository/records.h"

namespace zar {

class LqDatabase : public cacheObject {
public:
    static constexpr std::uint16_t longestKey = 2302, recordSize = 2608;

    struct Kind {
        std::uint8_t dbid;
        std::uint32_t type;  // see lqDbControlRecord
        std::u16string_view name;
    };
    LqDatabase(const Kind& kind, std::u16string path, std::u16string node = {});

    // rc::timedOut while another process has the file.
    Rc open(std::chrono::milliseconds wait = std::chrono::seconds(60));
    Rc close();
    const LqCounters& counters() const { return counters_; }
    // Another file took the place of a damaged one since the opening.
    bool wasReplaced() const { return wasReplaced_; }

    // What changes from now on stays for good, or is undone.
    void beginChanges() { before_.emplace(Before{counters_, {}}); }
    void keepChanges() { before_.reset(); }
    Rc undoChanges();

protected:
    // The file is new, or its counters were lost with the process that had it open.
    virtual Rc begin() { return {}; }
    virtual Rc recount() { return {}; }

    template <class Content>
    Rc put(const LqKey& key, LqEntry type, const Content& content) {
        LqRecord<Content> record;
        record.header.type = type;
        record.header.places = key.places;
        record.content = content;
        const Rc rc = remember(key.text);
        return rc.ok() ? dbPut(key.text, record) : rc;
    }
    Rc erase(std::u16string_view key) {
        const Rc rc = remember(key);
        return rc.ok() ? dbDelEntry(key) : rc;
    }
    template <class Content>
    Rc get(std::u16string_view key, Content& content) {
        LqRecord<Content> record;
        const Rc rc = dbGet(key, record);
        if (rc.ok()) content = std::move(record.content);
        return rc;
    }
    using Names = std::vector<std::u16string>;
    // The records whose keys begin so and are not less than `from`, in their order. rc::finished
    // ends the walk.
    Rc walk(std::u16string_view prefix,
            const std::function<Rc(std::u16string_view key, const lqDbRecordHeader& header,
                                   const Names& names, ByteView record)>& take,
            std::u16string_view from = {});

    LqCounters counters_;

private:
    struct Before {
        LqCounters counters;
        // By their keys; nothing where there was none.
        std::map<std::u16string, std::vector<std::uint8_t>, std::less<>> records;
    };

    Rc remember(std::u16string_view key);
    Rc replaceDamaged();
    LqCounters storedCounters() const;
    Rc readControl();
    Rc writeControl();
    void saveCopy();

    const Kind kind_;
    const std::u16string path_, node_;
    lqDbControlRecord control_;
    bool wasReplaced_ = false;
    std::optional<Before> before_;  // while changes may still be undone
};

}  // namespace zar
