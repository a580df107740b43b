// One object on its way to the server, whose bytes its owner brings: they are packed as those of files are,
// by another thread while more of them come. Small ones go at their end.
//
//     ObjectUpload upload(session, tools);
//     upload.begin({.size = size, .dedup = true});
//     rc = upload.put(bytes); ...
//     rc = upload.end(sent);
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "backup/sending/consumer_dedup.h"
#include "backup/sending/object_source.h"
#include "backup/sending/packing_tools.h"
#include "backup/transactions/confirm_settings.h"
#include "base/rc.h"
#include "base/text/bytes.h"
#include "base/threads/crew.h"
#include "base/threads/thread_manager.h"

namespace zar {

class SessionObject;

// Bytes that one thread has and another takes, without a copy between them.
class BytePipe final : public ObjectSource {
public:
    void begin();
    // For later. False when it is too much for that.
    bool keep(ByteView bytes);
    // Waits until all are taken. What the other side ended with, when it has.
    Rc lend(ByteView bytes);
    void end();          // nothing more comes
    void giveUp(Rc rc);  // nobody takes any more

    Rc open(const TxnItem&) override { return {}; }
    Rc read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) override;
    Rc close(const TxnItem&, bool&) override { return {}; }

private:
    std::size_t take(std::span<std::uint8_t> room);

    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::uint8_t> kept_;
    ByteView left_;  // to be taken
    bool atEnd_ = false, headerTaken_ = false;
    Rc rc_;
};

class ObjectUpload {
public:
    // `dedup`: null when data goes whole. All of them outlive it.
    ObjectUpload(std::shared_ptr<SessionObject> session, ConsumerDedup* dedup)
        : session_(std::move(session)), confirm_(*session_), dedup_(dedup) {}
    ~ObjectUpload();

    void beginTransaction() { confirm_.startTransaction(); }

    struct What {
        std::uint64_t size = 0;
        bool inChunks = false, compress = false;
    };
    // The server has been told of the object.
    void begin(const What& what);
    bool isOpen() const { return open_; }
    Rc put(ByteView bytes);
    struct Sent {
        std::uint64_t bytes = 0;     // of the object
        std::uint64_t newBytes = 0;  // of them in chunks that the server did not have
        std::uint64_t travelled = 0;
    };
    Rc end(Sent& sent);

private:
    Rc pack();
    Rc startPacker();

    const std::shared_ptr<SessionObject> session_;
    dsConfirmSettings confirm_;
    ConsumerDedup* const dedup_;
    PackingTools tools_;
    BytePipe pipe_;
    What what_;
    Sent sent_;
    Rc result_;
    bool open_ = false;
    Crew readers_{u"machine data reader", 3};
    ManagedThread packer_;
    bool packing_ = false;  // there is one
};

}  // namespace zar
