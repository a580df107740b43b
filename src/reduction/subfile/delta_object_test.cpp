/*
 * Plays backup runs of a client against a map that acts as the server, and checks which files go
 * whole, as bases or as deltas. A run ends when the last holder of the shared object lets go, and
 * the next one makes it anew; this matters because bases count from the following run on. Each
 * delta is applied to the server's content of the base and not to the cache's, so a mismatch
 * between the two shows as a wrong file.
 */
#include "reduction/subfile/delta_object.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <optional>
#include <random>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "platform/files/files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/text/text_bytes.h"
#include "reduction/codes.h"
#include "reduction/subfile/delta_file.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// The same size and seed give the same bytes in every run. Another seed gives bytes with
// practically nothing in common, so that a delta saves nothing.
std::string noise(std::size_t size, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::string text(size, 0);
    for (char& c : text) c = static_cast<char>(random());
    return text;
}

// A client with its cache, and what a server would have of its files.
class SubfileBackup : public testing::Test {
protected:
    void begin() {
        // Letting go writes the list and frees the directory. A SentSubfile still alive would hold
        // the old object, and the run would simply go on.
        deltas_ = nullptr;
        ASSERT_EQ(open(anchor_, deltas_), rc::success);
    }
    Rc open(DeltaAnchor& anchor, std::shared_ptr<dcObj>& deltas) {
        return anchor.dc_NewDcObj({.directory = u"C:\\cache",
                                   .size = cacheSize_,
                                   .askFileSpaces = [this](std::vector<std::uint32_t>& known) -> Rc {
                                       known = fileSpaces_;
                                       return {};
                                   }},
                                  deltas);
    }

    SentSubfilePtr prepare(const std::string& name) {
        return prepareSubfile(
            deltas_, {toUtf16(name), u"C:\\" + toUtf16(name), fs::file_size(machine_.linuxPath(name)), 1},
            why_);
    }

    enum class Sent { whole, asBase, asDelta };
    // Without commit it plays a transaction that failed: a new base is gone when sent is
    // destroyed, an old one stays as it was.
    Sent send(const std::string& name, const std::string& content, bool commit = true) {
        machine_.write(name, content);
        const SentSubfilePtr sent = prepare(name);
        if (!sent) return Sent::whole;
        if (!sent->isDelta()) {
            // Two pieces, because the hash of what is sent may not depend on where it is cut.
            sent->dataSent(bytesOf(content).first(100));
            sent->dataSent(bytesOf(content).subspan(100));
            if (commit) sent->committed();
            if (commit) server_[name] = {content, sent->token()};
            return Sent::asBase;
        }
        // The server has the base, by whose token the delta is known, and a restore makes the file of both.
        const std::string deltaFile = toUtf8(sent->deltaFile().substr(3));
        // The delta has to be read while sent lives, since its destructor removes the file.
        const std::string delta = machine_.read("cache/" + deltaFile.substr(deltaFile.rfind('\\') + 1));
        EXPECT_EQ(delta.size(), sent->deltaSize());
        EXPECT_EQ(sent->token(), server_[name].token);
        machine_.write("base of it", server_[name].content);
        DeltaReader reader;
        FileHandle base;
        EXPECT_EQ(psFileOpen(base, u"C:\\base of it", GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING),
                  rc::success);
        std::string file;
        const auto put = [&file](ByteView bytes) -> Rc {
            file.append(bytes.begin(), bytes.end());
            return {};
        };
        EXPECT_EQ(reader.useBase(base), rc::success);
        EXPECT_EQ(reader.write(bytesOf(delta), put), rc::success);
        EXPECT_EQ(reader.end(put), rc::success);
        EXPECT_TRUE(file == content);
        // server_ keeps its entry: the base remains the one that later deltas refer to.
        if (commit) sent->committed();
        return Sent::asDelta;
    }

    struct Stored {
        std::string content;
        HashValue token{};
    };
    // Members go in reverse order: deltas_ while the anchor that its deleter calls is there, and
    // both before the machine that the list is written to.
    TestMachine machine_;
    DeltaAnchor anchor_;
    std::shared_ptr<dcObj> deltas_;
    std::uint64_t cacheSize_ = 10 << 20;
    std::vector<std::uint32_t> fileSpaces_{1};
    std::map<std::string, Stored> server_;
    Rc why_;
};

TEST_F(SubfileBackup, sendsOnlyWhatHasChangedSinceABaseThatTheServerHas) {
    // 1024 bytes are the least that is accepted. With a cache of 10 MiB a base is a copy up to
    // 3145728 bytes, so 2000000 gives a copy and 5000000 gives checksums, and both ways of
    // differencing are used.
    for (const std::size_t size : {1024U, 2000000U, 5000000U}) {
        SCOPED_TRACE(size);
        const std::string name = std::to_string(size);
        std::string content = noise(size);
        begin();
        EXPECT_EQ(send(name, content), Sent::asBase);
        EXPECT_EQ(send(name, content), Sent::asBase) << "a run does not rely on its own bases";
        for (int run = 0; run < 3; ++run) {
            begin();
            content[size / 2 + run] ^= 1;
            // The changes add up against the same base. Run 1 is not committed, and must leave the
            // base fit for run 2.
            EXPECT_EQ(send(name, content, run != 1), Sent::asDelta);
        }
        content = noise(size, 2);  // the delta is as large as the file, and the next one would be
        begin();
        // The ratio is noted on commit, so this run still sends the large delta and the next one
        // makes a new base.
        EXPECT_EQ(send(name, content), Sent::asDelta);
        begin();
        EXPECT_EQ(send(name, content), Sent::asBase);
    }
    for (const auto& entry : fs::directory_iterator(machine_.linuxPath("cache")))
        EXPECT_FALSE(entry.path().filename().string().starts_with(".d")) << "a delta stays";
}

TEST_F(SubfileBackup, knowsNoBaseThatTheServerHasNotGot) {
    const std::string content = noise(50000);
    // Nothing is committed here, so a base made by one of these calls is gone again before the
    // next step.
    const auto sentNext = [&] {
        begin();
        return send("file", content, false);
    };
    begin();
    EXPECT_EQ(send("file", content, false), Sent::asBase);
    EXPECT_EQ(sentNext(), Sent::asBase) << "it was not committed";

    // Somebody writes to the file between the copy and the sending.
    begin();
    {
        const SentSubfilePtr sent = prepare("file");
        ASSERT_TRUE(sent && !sent->isDelta());
        EXPECT_EQ(prepare("file"), nullptr) << "it is on its way";
        sent->dataSent(bytesOf(noise(50000, 2)));
        sent->committed();
    }
    EXPECT_EQ(sentNext(), Sent::asBase) << "something else was sent";

    begin();
    EXPECT_EQ(send("file", content), Sent::asBase);
    EXPECT_EQ(sentNext(), Sent::asDelta);
    begin();
    // The object is a temporary and dies at the end of the statement, which removes the base.
    prepare("file")->refused();
    EXPECT_EQ(sentNext(), Sent::asBase) << "the server does not know it";

    EXPECT_EQ(send("file", content), Sent::asBase);
    // prepare puts its files in file space 1, so the next begin deletes this base although it was
    // committed.
    fileSpaces_ = {2};
    EXPECT_EQ(sentNext(), Sent::asBase) << "its file space is gone";
}

TEST_F(SubfileBackup, leavesSomeFilesWhole) {
    begin();
    EXPECT_EQ(send("small", noise(1023)), Sent::whole);
    EXPECT_EQ(why_, rc::subfileTooSmall);
    machine_.write("large", "");
    // One byte more than 2 GiB passes ccShouldDeltaEncode, and it is ccAddFile that refuses it.
    // The size is set without writing the content.
    fs::resize_file(machine_.linuxPath("large"), (std::uint64_t{2} << 30) + 1);
    EXPECT_EQ(prepare("large"), nullptr);
    EXPECT_EQ(why_, rc::subfileTooLarge);

    // One that has grown too much to be compared with a copy gets another base.
    EXPECT_EQ(send("grows", noise(1 << 20)), Sent::asBase);
    begin();
    // The 7 MiB begin with the very bytes of the old base, so it is the size that rules out a
    // delta and not the content.
    EXPECT_EQ(send("grows", noise(1 << 20) + noise(6 << 20, 2)), Sent::asBase);
}

TEST_F(SubfileBackup, forgetsWhatWasNotUsedForLongest) {
    // Five files of 200000 bytes fit into 1048576 bytes, a sixth would make 1200000. Each is below
    // a third of the cache, 349525, and so its base is a copy.
    cacheSize_ = 1 << 20;
    begin();
    for (int i = 0; i < 5; ++i) EXPECT_EQ(send(std::to_string(i), noise(200000)), Sent::asBase);
    EXPECT_EQ(send("5", noise(200000)), Sent::whole);  // the others are for the next run
    begin();
    // This moves 1 to the top, so 0 is the oldest when 6 needs room, and 0 goes.
    EXPECT_EQ(send("1", noise(200000)), Sent::asDelta);
    EXPECT_EQ(send("6", noise(200000)), Sent::asBase);
    begin();
    for (const char* kept : {"1", "2", "3", "4", "6"})
        EXPECT_EQ(send(kept, noise(200000)), Sent::asDelta) << kept;
    // While all are in use there is no room for another.
    std::vector<SentSubfilePtr> inUse;
    begin();
    // The vector keeps the objects alive and with them the marks, so ccReclaim finds nothing that
    // may go.
    for (const char* kept : {"1", "2", "3", "4", "6"}) inUse.push_back(prepare(kept));
    EXPECT_EQ(send("7", noise(200000)), Sent::whole);
    EXPECT_EQ(why_, rc::baseNotEvicted);
}

TEST_F(SubfileBackup, goesOnAfterDamageAndKills) {
    const std::string content = noise(50000), list = "cache/.client_cache_db";
    const auto edit = [&](const std::function<void(std::string&)>& change) {
        std::string bytes = machine_.read(list);
        change(bytes);
        machine_.write(list, bytes);
    };
    // The edits follow the list's header: version at byte 0, records at 4, places at 8. The first
    // case is the control: the stray files alone must not cost the base.
    const struct {
        const char* what;
        std::function<void()> happens;
        Sent next;
    } cases[] = {
        {"nothing", [] {}, Sent::asDelta},
        {"no list", [&] { fs::remove(machine_.linuxPath(list)); }, Sent::asBase},
        {"an empty list", [&] { machine_.write(list, ""); }, Sent::asBase},
        {"zeros", [&] { edit([](std::string& bytes) { bytes.assign(bytes.size(), 0); }); }, Sent::asBase},
        {"another version", [&] { edit([](std::string& bytes) { bytes[0] = 1; }); }, Sent::asBase},
        {"cut", [&] { edit([](std::string& bytes) { bytes.pop_back(); }); }, Sent::asBase},
        {"many records", [&] { edit([](std::string& bytes) { bytes.replace(4, 4, 4, '\xFF'); }); },
         Sent::asBase},
        {"one place", [&] { edit([](std::string& bytes) {
                                bytes.replace(8, 4, {1, 0, 0, 0});
                            }); },
         Sent::asBase},
        {"a damaged base",
         [&] {
             for (const auto& entry : fs::directory_iterator(machine_.linuxPath("cache")))
                 if (entry.path().extension() == ".base") fs::resize_file(entry.path(), 100);
         },
         Sent::asBase},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The object has to go before the directory is deleted; if it went later, it would write
        // its old list there.
        deltas_ = nullptr;
        fs::remove_all(machine_.linuxPath("cache"));
        begin();
        EXPECT_EQ(send("file", content), Sent::asBase);
        deltas_ = nullptr;
        c.happens();
        // The first two have names of the cache's own kind but no entry, so they are cleared away
        // on opening. The other two only resemble such names and must stay.
        for (const char* stray :
             {"cache/00000FFF.base", "cache/.d00000000", "cache/mine.base", "cache/00000FFF"})
            machine_.write(stray, "stray");
        begin();
        EXPECT_EQ(send("file", content), c.next);
        EXPECT_FALSE(machine_.exists("cache/00000FFF.base") || machine_.exists("cache/.d00000000"));
        EXPECT_EQ(machine_.read("cache/mine.base") + machine_.read("cache/00000FFF"), "straystray");
        begin();
        EXPECT_EQ(send("file", content), Sent::asDelta) << "it does not work again";
    }

    // A run that was killed has made a newer base, of which the list knows nothing.
    deltas_ = nullptr;
    // This list knows the older base, whose last delta was of unchanged content and so has a small
    // ratio. When it is put back below, the ratio is no reason against a delta; the newer files
    // beside it are.
    const std::string before = machine_.read(list);
    begin();
    EXPECT_EQ(send("file", noise(50000, 9)), Sent::asDelta);
    begin();
    EXPECT_EQ(send("file", noise(50000, 9)), Sent::asBase);
    deltas_ = nullptr;
    machine_.write(list, before);
    begin();
    EXPECT_EQ(send("file", noise(50000, 9)), Sent::asBase);
}

TEST_F(SubfileBackup, isForOneProcessAndItsOwner) {
    begin();
    DeltaAnchor other;
    std::shared_ptr<dcObj> second, third;
    // A second anchor plays the other process: the directory is refused to it although both are in
    // this one.
    EXPECT_EQ(open(other, second), rc::subfileCacheInUse);
    EXPECT_EQ(open(anchor_, third), rc::success);
    EXPECT_EQ(third.get(), deltas_.get());
    EXPECT_EQ(send("file", noise(5000)), Sent::asBase);
    for (const auto& entry : fs::recursive_directory_iterator(machine_.linuxPath("cache")))
        EXPECT_TRUE(entry.path().extension() != ".base" ||
                    (entry.status().permissions() & fs::perms(077)) == fs::perms());
    deltas_ = third = nullptr;
    EXPECT_EQ(open(other, second), rc::success);
    // While this anchor has an object, dc_NewDcObj would hand that out and never try the new
    // directory. As opening fails first, askFileSpaces may be left empty below.
    second = nullptr;
    machine_.write("not a folder", "");
    EXPECT_EQ(other.dc_NewDcObj({.directory = u"C:\\not a folder\\cache"}, second),
              rc::cacheDirectoryNotMade);
}

}  // namespace
}  // namespace zar
