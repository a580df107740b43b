// Remembers which chunks the storage server holds, so that it need not be asked: a local database
// for each server and node, in a file that one process at a time uses. It may be wrong or gone at
// any time; then the server is asked, or refuses, and nothing is lost.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "localdb/cache_object.h"
#include "localdb/record.h"
#include "reduction/dedup/chunking.h"

namespace zar {

class DedupDB {
public:
    // One for all runs of this process: their sessions share what they find out. The names become part of a
    // file name: what could lead elsewhere is refused with rc::invalidParameter. 7903 tells that another
    // process has it. `maxSize` in bytes; 0 for any.
    static Rc open(std::u16string_view directory, std::u16string_view server, std::u16string_view node,
                   std::uint64_t maxSize, std::shared_ptr<DedupDB>& database);

    DedupDB();
    ~DedupDB();

    Rc Initialize(std::u16string_view directory, std::u16string_view server, std::u16string_view node,
                  std::uint64_t maxSize);
    void Close();

    bool QueryEntry(std::u16string_view storagePool, const ChunkId& chunk);
    // A database that can't take it begins anew.
    Rc SetEntry(std::u16string_view storagePool, const ChunkId& chunk);
    struct Record {
        std::uint64_t sequence = 0, addTime = 0;  // in seconds since 1970
        std::uint32_t chunkSize = 0;
        Sha1Value digest{};
        WideText<32> storagePool;

        void fields(auto&& field) { field(sequence, addTime, chunkSize, digest, storagePool, Gap<8>{}); }
    };
    static std::u16string keyOf(std::u16string_view storagePool, const ChunkId& chunk);
    // rc::notFound without one.
    Rc GetEntry(std::u16string_view key, Record& record);
    // A key that is not there counts as deleted.
    Rc DeleteEntry(std::u16string_view key);
    // All of them in the order of their keys. rc::finished from the callback ends it without an error, any
    // other failure with that.
    using Callback = std::function<Rc(std::u16string_view key, const Record& record)>;
    Rc Iterate(const Callback& callback);
    // After the server has refused a chunk that stands here.
    Rc Reset();
    struct Attributes {
        std::uint64_t entries = 0, chunkBytes = 0, fileBytes = 0, maxSize = 0;
        dsDate created, reset;
    };
    Rc GetAttributes(Attributes& attributes);
    // All that it holds, as a text file: a line for each chunk.
    Rc Dump(std::u16string_view path);

    // One that has reached its size begins anew, which message 7902 tells.
    Rc CheckDbSize();

private:
    Rc begin();
    Rc saveControl();

    // In the owner's data of the file; its numbers are big-endian.
    struct Control {
        std::uint8_t bInitialized = 1;
        std::uint32_t uiVersion = 1;
        std::uint64_t MaxDBSize = 0, ulNextItem = 0;
        std::uint16_t KeyLength = 0, RecordLength = 0;
        dsDate created, reset, lastAccess;

        void fields(auto&& field) {
            field(bInitialized, uiVersion, MaxDBSize, ulNextItem, KeyLength, RecordLength, created, reset,
                  lastAccess, Gap<4>{});
        }
    };
    std::mutex mutex_;  // guards the control data; the database guards itself
    Control control_;
    cacheObject database_;
};

}  // namespace zar
