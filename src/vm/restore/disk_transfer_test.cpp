/*
 * Runs restoreDisk against a made-up client library whose functions answer from one global
 * `server`, and a disk that is a buffer in memory. Each object is filled with its own number, so a
 * byte that is missing or misplaced shows up in expectWhole. The fixture puts the library in place
 * and lays out the objects; a test then sets what goes wrong, calls restore() and looks at the
 * disk. A second restore in one test needs a new server and a new disk, since sessions and
 * closings are counted up.
 */
#include "vm/restore/disk_transfer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <map>
#include <new>
#include <optional>
#include <set>

#include "base/codes.h"
#include "base/current.h"
#include "base/threads/thread_manager.h"
#include "session/session.h"
#include "vm/model/disk_reader.h"
#include "vm/mover/client_api.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

constexpr std::int16_t lost = -50;
constexpr std::uint32_t first = 1;  // the handle of the session that the restore has
// 640 KiB are two and a half pieces of the usual 256 KiB, so an object takes several requests for
// bytes and a session can fail in the middle of one.
constexpr std::uint64_t objectSize = 640 << 10, objectCount = 12;

// A server whose objects are full of their number. In each of its sessions one request is under way.
struct Server {
    std::mutex mutex;
    std::condition_variable changed;
    std::uint32_t sessions = 0, most = 3;
    std::map<std::uint32_t, std::pair<std::uint64_t, std::uint64_t>> requests;  // object, bytes left
    std::set<std::uint32_t> asking;  // the sessions that have asked for bytes
    bool helpersLost = false;        // in the middle of an object
    bool helpersLackMemory = false;  // likewise
    std::uint64_t missing = 0;       // an object
};
// Global because the library's functions are plain function pointers and can carry no state. It is
// renewed for each test.
std::optional<Server> server;

// The answer of the functions in which the tests have no interest.
std::int16_t fine() {
    return 0;
}
std::int16_t version(ApiVersion* its) {
    *its = {2, 7, 1, 4, 0, {}};
    return 0;
}
std::int16_t open(std::uint32_t* handle, const ApiOpen*, ApiOpenResult*) {
    const std::lock_guard lock(server->mutex);
    // Sessions are not counted down, so `most` limits how many are opened in the whole restore,
    // not at one time.
    if (server->sessions == server->most) return 1;
    *handle = ++server->sessions;
    return 0;
}
std::int16_t beginGet(std::uint32_t handle, std::uint32_t, std::uint32_t, const ApiGetList* list) {
    const std::lock_guard lock(server->mutex);
    // The first part is enough: the fixture's objects have one extent each.
    server->requests[handle] = {std::uint64_t{list->ids[0]}, std::uint64_t{list->parts[0].length}};
    return 0;
}
std::int16_t getObject(std::uint32_t, const ApiNumber* id, ApiData*) {
    // Numbers of objects begin at 1, so the default of 0 is missing nowhere.
    return std::uint64_t{*id} == server->missing ? apiRc::finished : apiRc::moreData;
}
// Nobody gets anything until all sessions have asked, so each has its part.
std::int16_t get(std::uint32_t handle, ApiData* data) {
    // A session that asks again is in the set already, so after the first round nobody waits here.
    // If fewer than `most` sessions ever asked, the others would wait without end.
    std::unique_lock lock(server->mutex);
    server->asking.insert(handle);
    server->changed.notify_all();
    server->changed.wait(lock, [] { return server->asking.size() == server->most; });
    auto& [id, left] = server->requests[handle];
    // Less than the whole is left only after a first answer, so a helper fails when part of its
    // object has been delivered.
    if (handle != first && server->helpersLost && left < objectSize) return lost;
    if (handle != first && server->helpersLackMemory && left < objectSize) throw std::bad_alloc();
    // The last bytes come together with `finished`, so a caller that looked at the result first
    // would lose them.
    data->done = static_cast<std::uint32_t>(std::min<std::uint64_t>(data->length, left));
    std::memset(data->bytes, static_cast<int>(id), data->done);
    left -= data->done;
    return left ? apiRc::moreData : apiRc::finished;
}
std::int16_t text(std::uint32_t, std::int16_t, char* room) {
    room[0] = 0;
    return 0;
}

class Disk final : public DiskPlace {
public:
    Rc write(std::uint64_t sector, std::span<const std::uint8_t> piece) override {
        // Full at the piece that begins exactly at this byte. The default is no multiple of a
        // sector and so is met by none.
        if (sector * diskSectorSize == fullAt) return rc::diskFull;
        std::ranges::copy(piece, bytes.begin() + static_cast<std::ptrdiff_t>(sector * diskSectorSize));
        return {};
    }
    Rc close() override {
        // Counted so that restore() can tell one closing from none or two.
        ++closed;
        return {};
    }

    std::vector<std::uint8_t> bytes = std::vector<std::uint8_t>(objectSize * objectCount);
    std::uint64_t fullAt = ~std::uint64_t{0};
    int closed = 0;
};

class DiskTransfer : public ::testing::Test {
protected:
    DiskTransfer() {
        server.emplace();
// Goes through the list of the library's functions, so each of them gets an entry in the table,
// with its own answer or with fine().
#define ZAR_SLOT(name, ...) add(#name);
        ZAR_API_FUNCTIONS(ZAR_SLOT)
#undef ZAR_SLOT
        library_.emplace(zarApiFunctionTable::libraryName, functions_);
        // Object i + 1 takes 1280 sectors from i * 1280 on: the third one lies at 2560. The
        // extents touch but do not overlap, as restoreDisk demands.
        for (std::uint64_t i = 0; i < objectCount; ++i)
            objects_.push_back({i + 1, {}, {{i * objectSize / 512, objectSize / 512, 0}}});
    }
    void add(std::string_view name) {
        functions_.push_back(name == "zarQueryApiVersionEx" ? exported(name.data(), version)
                             : name == "zarInitEx"          ? exported(name.data(), open)
                             : name == "zarBeginGetData"    ? exported(name.data(), beginGet)
                             : name == "zarGetObj"          ? exported(name.data(), getObject)
                             : name == "zarGetData"         ? exported(name.data(), get)
                             : name == "zarRCMsg"           ? exported(name.data(), text)
                                                            : exported(name.data(), fine));
    }
    // One whole restore. The disk must have been closed once when it returns, whether it went well
    // or not.
    Rc restore() {
        EXPECT_EQ(vmAPISendData::initDataMoverAPI(u"", u"", u"", u""), Rc());
        vmAPISendData api;
        const Secret none;
        // Opened before restoreDisk opens others, so this session gets handle 1, which get()
        // spares from the helpers' troubles.
        EXPECT_EQ(api.startSession({{}, {}, none, {}, none, {}, {}}), Rc());
        // So high that the server's `most` and the transfer's own limit decide.
        session_->attr.maxMountPoints = 999;
        const DiskProgress progress = [this](std::uint64_t bytes, double) {
            // Added on the writer's thread without a lock; the tests read it only after
            // restoreDisk has waited for the writer.
            told_ += bytes;
            return Rc();
        };
        std::uint64_t lanFree = 0;
        const Rc rc = restoreDisk(api, session_, objects_, disk_, progress, lanFree);
        EXPECT_EQ(disk_.closed, 1);
        return rc;
    }
    void expectWhole() const {
        for (std::uint64_t i = 0; i < objectCount; ++i)
            EXPECT_TRUE(std::ranges::all_of(std::span(disk_.bytes).subspan(i * objectSize, objectSize),
                                            [&](std::uint8_t byte) { return byte == i + 1; }))
                << "object " << i + 1;
    }

    thrdMgr threads_;
    Present<thrdMgr> threadsPresent_{threads_};
    std::vector<LibraryFunction> functions_;
    std::optional<LibraryInPlace> library_;
    LoadedClientApi loaded_;
    Present<LoadedClientApi> present_{loaded_};
    std::shared_ptr<SessionObject> session_ =
        std::make_shared<SessionObject>(std::make_shared<OptionSet>(), Counted::no);
    std::vector<DataObject> objects_;
    Disk disk_;
    std::uint64_t told_ = 0;
};

TEST_F(DiskTransfer, isSharedByAsManySessionsAsTheServerHas) {
    for (const std::uint32_t most : {3, 2, 1}) {
        server.emplace();
        server->most = most;
        disk_ = {};
        told_ = 0;
        EXPECT_EQ(restore(), Rc());
        expectWhole();
        // Exactly the size of the disk, so no piece was written twice.
        EXPECT_EQ(told_, objectSize * objectCount);
        // Each session that the server allowed has asked for data, so none stood idle.
        EXPECT_EQ(server->asking.size(), most);
    }
}

TEST_F(DiskTransfer, isWholeWhenOthersLoseTheirLine) {
    // The bytes that were told are not compared here: what a helper had written before its failure
    // is written once more.
    server->helpersLost = true;
    EXPECT_EQ(restore(), Rc());
    expectWhole();
}

TEST_F(DiskTransfer, isWholeWhenOthersHaveNoMemory) {
    // The exception is thrown below the bringer and must come out as a failure that gives the
    // object back, not as the end of the thread.
    server->helpersLackMemory = true;
    EXPECT_EQ(restore(), Rc());
    expectWhole();
}

TEST_F(DiskTransfer, endsWithWhatIsWrong) {
    // The last object, so that three sessions have asked for bytes before one finds it missing.
    // Were it the first, its session would end without asking and the others would wait in get().
    server->missing = objectCount;
    EXPECT_EQ(restore(), rc::backupIncomplete);
    server.emplace();
    disk_ = {};
    // The start of the sixth object, where a piece is sure to begin.
    disk_.fullAt = 5 * objectSize;
    EXPECT_EQ(restore(), rc::diskFull);
}

}  // namespace
}  // namespace zar
