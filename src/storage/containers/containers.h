// The files in which the data of all objects lies, one behind the other: a
// stream is only ever appended, by one writer for each container, and never
// changed. What a transaction has appended counts once the catalogue says so, and
// then it is described in the container itself (description.h). What lies behind
// the last transaction is an unfinished one; the next writer cuts it off.
//
//     ContainerStore::Writer writer;
//     Rc rc = store.borrow(catalogue, writer);
//     writer.begin();
//     rc = writer.append(bytes);          // as often as it takes
//     StoredStream stream = writer.end();
//     rc = writer.sync();                 // now the catalogue may name the stream
//     writer.keep(number, facts);         // without it everything is taken back
#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/bytes.h"
#include "platform/files/file_identity.h"
#include "session/codes.h"
#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/key_vault.h"
#include "storage/containers/block_packing.h"
#include "storage/containers/container_file.h"
#include "storage/containers/room_shares.h"
#include "storage/store_folder.h"

namespace zar {

// The checksum of streams; pass the one so far to go on.
std::uint32_t streamChecksum(ByteView bytes, std::uint32_t before);

struct ContainerOnDisk {
    std::uint32_t id = 0;
    std::uint64_t size = 0;
};

class ContainerStore {
public:
    // Containers grow up to about this size.
    ContainerStore(const StoreFolder& folder, std::uint64_t containerSize, const KeyVault& vault)
        : folder_(folder), size_(containerSize), vault_(vault) {}
    ContainerStore(const ContainerStore&) = delete;
    ContainerStore& operator=(const ContainerStore&) = delete;

    // What lies on the disk, whatever the catalogue says.
    Rc list(std::vector<ContainerOnDisk>& containers) const;
    Rc openToRead(std::uint32_t id, FileHandle& file, ContainerMark& mark) const;
    Rc openToChange(std::uint32_t id, FileHandle& file) const;

    // On the disk. Clients leave the reserve alone: even who removes something needs some room first.
    struct Room {
        std::uint64_t left, reserve, all;
    };
    Room room() const;

    // A container that nobody else writes to while this object lives.
    struct Container {
        std::uint32_t id = 0;
        FileHandle file;
        FileIdentity identity{};
        ContainerMark mark{};
        // From this size on it gets no more: 0 when somebody else has a hand on it, who would read that.
        std::uint64_t full = 0;
        std::uint64_t kept = 0;                // bytes that count
        std::uint64_t reached = 0;             // the furthest that anything was written
        std::uint64_t written = 0;             // in the file
        std::uint64_t leaving = 0;             // of them, on their way to the disk
        std::vector<std::uint8_t> gathered{};  // behind them
        std::atomic<std::uint64_t> unsure{0};  // bytes in the file that may have to go again
        Rc synced{};                           // what the disk said of them
        std::uint64_t end() const { return written + gathered.size(); }
    };
    // rc::fileInUse while somebody has it, rc::notFound when there is none, rc::dbDownlevel when it holds
    // transactions of which the catalogue does not know: they are to be taken in, not to be written over.
    Rc take(ObjectCatalogue& catalogue, std::uint32_t id, std::unique_ptr<Container>& container);

    // One transaction's hold on a container. Nobody else writes to it.
    class Writer {
    public:
        Writer() = default;
        Writer(const Writer&) = delete;
        Writer& operator=(const Writer&) = delete;
        ~Writer() { close(); }

        bool open() const { return container_ != nullptr; }
        void begin();
        Rc append(ByteView bytes);
        StoredStream end();
        // For an object without data: where it is described.
        StoredStream place() const { return {container_->id, container_->end(), 0, 0}; }
        Rc sync();
        void useReserve() { usesReserve_ = true; }
        // Until it is closed. Without one nobody's share counts.
        void writeFor(RoomShares::Taker taker);
        // The catalogue has committed, and counts the description as well. Should that not come
        // to the disk, it is made again later.
        void keep(std::uint64_t number, ByteView facts);
        void close();  // gives the container back

        // Reads what this transaction has written.
        Rc read(std::uint64_t position, std::span<std::uint8_t> room);

    private:
        friend class ContainerStore;
        Rc write(ByteView bytes);
        Rc pour();

        ContainerStore* store_ = nullptr;
        std::unique_ptr<Container> container_;
        StoredStream stream_;  // the last one
        bool usesReserve_ = false;
        std::optional<RoomShares::Taker> taker_;
        std::uint64_t counted_ = 0;  // so far its share has been asked for
    };
    Rc borrow(ObjectCatalogue& catalogue, Writer& writer);

    // Where several transactions find the disk full, the one that has written most gives way, and
    // the others try again with the room that comes back.
    class TriesForRoom {
    public:
        TriesForRoom(ContainerStore& store, const Writer& writer)
            : store_(store), writer_(writer), returns_(store.returns_) {}
        // After a try that found no room: waits while there is hope. False when there is none.
        bool again();

    private:
        ContainerStore& store_;
        const Writer& writer_;
        std::uint64_t returns_;  // before the last try
    };
    // Of this container; for other failures see take.
    Rc borrow(ObjectCatalogue& catalogue, std::uint32_t id, Writer& writer);

    // A stream, read from its start to its end. What the server has packed comes as it was sent; with `plain`
    // 0 it is read as it lies.
    class Reader {
    public:
        // rc::notFound when the container is gone. Whoever knows that he will go on with the streams close
        // behind this one says how many bytes those have: small ones are read together.
        Rc open(const ContainerStore& store, const StoredStream& stream, std::uint64_t bytesBehind = 0);
        static constexpr std::size_t windowSize = 128 * 1024;
        static constexpr std::uint64_t worthReadingOver = 16 * 1024;  // of what lies between two
        std::uint64_t left() const { return stream_.sent() - done_; }
        // All of the room. A container that ends too early is damaged: rc::crcMismatch.
        Rc read(std::span<std::uint8_t> room);
        // At the end: whether these were the bytes that had been stored.
        bool sound() const { return left() == 0 && (stream_.hasDigest || crc_ == stream_.crc); }
        // All that is left, as much at a time as the room takes. rc::crcMismatch when it is not what had been
        // stored.
        Rc readAll(std::span<std::uint8_t> room, auto&& take) {
            while (left() > 0) {
                const auto some =
                    room.first(static_cast<std::size_t>(std::min<std::uint64_t>(left(), room.size())));
                if (const Rc rc = read(some); rc.failed()) return rc;
                if (const Rc rc = take(ByteView(some)); rc.failed()) return rc;
            }
            return sound() ? rc::success : rc::crcMismatch;
        }

    private:
        Rc fetch(std::uint64_t position, std::span<std::uint8_t> room);
        Rc readBlocks(std::span<std::uint8_t> room);
        Rc readBlock(std::span<std::uint8_t> room);

        FileHandle file_;  // kept while streams come from the same container
        std::uint32_t container_ = 0;
        std::vector<std::uint8_t> window_;               // a part of the container
        std::uint64_t windowStart_ = 0, windowEnd_ = 0;  // what it holds
        StoredStream stream_;
        std::uint64_t behind_ = 0;
        std::uint64_t done_ = 0;
        std::uint32_t crc_ = 0;

        BlockPlaces places_;  // of a packed stream
        std::vector<std::uint8_t> table_, packed_, expanded_;
        std::size_t block_ = 0, taken_ = 0;  // the next one; what was taken of `expanded_`
    };

    std::u16string pathOf(std::uint32_t container) const;  // for people
    // Once the catalogue does not know it any more.
    Rc remove(std::unique_ptr<Container> container);
    // Files of containers that were removed, whose server was killed meanwhile.
    Rc removeLeftovers(ObjectCatalogue& catalogue);
    // Ends writing.
    void close();

private:
    void lend(Writer& writer);
    // Somebody may have moved or deleted it: what is written then is found by nobody.
    bool isInPlace(const Container& container) const;
    std::unique_ptr<Container> takeFree(std::uint32_t id);  // 0: any
    void giveBack(std::unique_ptr<Container> container);
    Rc open(std::uint32_t id, DWORD disposition, Container& container) const;
    Rc make(ObjectCatalogue& catalogue, std::unique_ptr<Container>& container) const;

    std::u16string nameOf(std::uint32_t container) const;
    std::u16string directory() const { return folder_.nameOf(u"data"); }

    const StoreFolder& folder_;
    const std::uint64_t size_;
    const KeyVault& vault_;
    RoomShares shares_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<Container>> free_;
    std::vector<const Container*> lent_;
    std::atomic<std::uint64_t> returns_{0};  // of room that a transaction had taken in vain
    std::condition_variable ended_;
};

}  // namespace zar
