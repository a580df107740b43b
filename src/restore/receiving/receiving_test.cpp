#include <algorithm>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <random>

#include "base/answer.h"
#include "base/codes.h"
#include "filedata/backup_stream.h"
#include "filedata/test_objects.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "reduction/digest.h"
#include "restore/codes.h"
#include "restore/receiving/batch_answer.h"
#include "restore/receiving/batches.h"
#include "session/codes.h"
#include "session/conversation/object_requests.h"
#include "session/session.h"
#include "verbs/codes.h"
#include "verbs/test_conversation.h"
#include "wire/dedup_verbs.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// How a sender treats an object's data.
struct Way {
    const char* name;
    bool header = true, markers = false, compressed = false;
    std::uint8_t cipher = 0;
    std::size_t piece = 50000;
    std::uint8_t version = 5;
    bool provesKey = true;
};

class Receiving : public ::testing::Test {
protected:
    using Bytes = std::vector<std::uint8_t>;

    Receiving() {
        line_.peer.on<verb::ObjRtrv>([this](TestPeer::Client& client, const ReceivedVerb&) {
            std::unique_lock lock(answering_);  // whoever has heard enough goes on meanwhile
            const std::vector<Bytes> verbs = sent_;
            const std::uint16_t reason = abortReason_;
            lock.unlock();
            for (const Bytes& verb : verbs) {
                BufferLease buffer = client.connection.getBuffer();
                if (!buffer) return rc::commEnded;
                std::ranges::copy(verb, buffer.room().begin());
                if (const Rc rc = client.connection.sendVerb(std::move(buffer)); rc.failed()) return rc;
            }
            return reason ? TestPeer::endQuery(client, Vote::abort, reason) : TestPeer::endQuery(client);
        });
        spec_.srcFileSpec = specOf(u"C:\\src\\x");
        spec_.destFileSpec = specOf(u"C:\\dst\\x");
        spec_.fileRun = std::make_shared<RestoreRun>(u"C:\\dst");
        machine().write("dst/keep", "");
        shared_.keyRing =
            std::make_shared<keyRingObj>(KeyOwner{u"FRIDA", u"S"}, KeysSaved::no, MayPrompt::yes);
    }

    TestMachine& machine() { return line_.process.machine; }

    template <class Verb>
    void says(const Verb& verb) {
        Bytes bytes(1 << 17);
        ASSERT_EQ(writeVerb(verb, bytes, TextRules()), Rc());
        bytes.resize(VerbView::of(bytes)->size());
        sent_.push_back(std::move(bytes));
    }
    void saysData(ByteView bytes, std::size_t piece) {
        while (!bytes.empty()) {
            verb::Data data;
            data.data = bytes.first(std::min(piece, bytes.size()));
            says(data);
            bytes = bytes.subspan(data.data.size());
        }
    }

    // One part of the stream as a client sends it.
    void saysPart(ByteView stream, const Way& way) {
        Bytes packed(stream.begin(), stream.end());
        if (way.compressed) {
            cmCompressObj compressor;
            Bytes room(2 * stream.size() + 100);
            std::span<std::uint8_t> left(room);
            ByteView nothing;
            ASSERT_EQ(compressor.process(stream, left), CmStatus::needInput);
            ASSERT_EQ(compressor.process(nothing, left), CmStatus::finished);
            room.resize(room.size() - left.size());
            packed = std::move(room);
        }
        std::uint32_t check = 0;
        if (way.cipher) {
            Rc rc;
            const std::unique_ptr<Crypto> cipher = new_Crypto(way.cipher, rc);
            ASSERT_EQ(cipher->encDataInit(CipherMode::encrypt, Secret("right")), Rc());
            Bytes room(packed.size() + 2 * largestCipherBlock);
            std::size_t written = 0;
            ASSERT_EQ(cipher->encData(Piece::last, packed, room, written), Rc());
            check = way.version == 5 ? cipher->getVerifyLen() : Crypto::keyHash(ByteView(packed).first(10));
            room.resize(written);
            packed = std::move(room);
        }
        Bytes front = {way.compressed};
        if (way.header) {
            front.resize(11);
            ByteWriter header(front);
            for (const int byte : {0x80, int{way.version}, int{way.compressed},
                                   way.cipher ? way.provesKey << 7 | way.cipher : 0, 44, 0})
                header.u8(static_cast<std::uint8_t>(byte));
            header.u32(check);
        }
        packed.insert(packed.begin(), front.begin(), front.end());
        saysData(packed, way.piece);
    }

    void saysObject(std::uint64_t id, const Stream& stream, const Way& way, std::uint8_t reason = 0) {
        verb::BeginObjData begin;
        begin.versId = id;
        says(begin);
        const std::size_t metadata = way.markers ? metadataSize(stream) : 0;
        if (way.markers) {
            says(verb::StreamMarker{{}, 1});
            saysPart(ByteView(stream).first(metadata), way);
            says(verb::StreamMarker{{}, 2});
        }
        saysPart(ByteView(stream).subspan(metadata), way);
        verb::EndObjData end;
        end.versId = id;
        end.abortReasonCode = reason;
        says(end);
    }

    // A file of the source, its stream, and its place in the list.
    Stream source(const std::string& name, const std::string& content, bool markers = false) {
        machine().write("src/" + name, content);
        const std::u16string path = u"C:\\src\\" + toUtf16(name);
        restListEntry& entry = entries_.emplace_back();
        entry.spec = &spec_;
        entry.versId = entries_.size();
        entry.attrib = attribOf(path);
        names_.push_back(u"\\" + toUtf16(name));
        entry.fs = u"C:";
        entry.hl = u"\\src";
        entry.destHl = u"\\dst";
        entry.ll = entry.destLl = names_.back();
        entry.hasDestination = true;

        Stream stream;
        fioHandlePtr file;
        EXPECT_EQ(fioOpen(specOf(path), &entry.attrib, OpenMode::read, file), Rc());
        sendMarkerState marker;
        marker.markerProtocol = markers;
        std::vector<std::uint8_t> room(1 << 20);
        std::size_t count = 0;
        while (fioRead(*file, room, count, &marker).ok()) {
            if (marker.dataMarker) dataAt_ = stream.size();
            marker.dataMarker = marker.metadataMarker = false;
            stream.insert(stream.end(), room.begin(), room.begin() + static_cast<std::ptrdiff_t>(count));
        }
        return stream;
    }
    std::size_t metadataSize(const Stream&) const { return dataAt_; }

    // What ended the answer, or became of a single object.
    Rc receive() {
        restoreObj restObj(sessionOf(), RestoreMode::restore, notify_, shared_);
        std::vector<restListEntry*> batch;
        std::vector<std::uint64_t> ids;
        for (restListEntry& entry : entries_) {
            batch.push_back(&entry);
            ids.push_back(entry.versId);
        }
        SessionObject& session = line_.session();
        EXPECT_EQ(cuBeginTxn(session), Rc());
        EXPECT_EQ(cuObjRtrv(session, {.ids = ids}), Rc());
        BatchAnswer answer(restObj, batch);
        const Rc rc = answer.receive();
        failures_ = answer.failures();
        const std::lock_guard lock(answering_);
        sent_.clear();
        return rc.ok() && batch.size() == 1 && !failures_.empty() ? failures_.front().result.rc : rc;
    }
    std::shared_ptr<SessionObject> sessionOf() {
        return {std::shared_ptr<SessionObject>(), &line_.session()};
    }
    void nextRound() {
        entries_.clear();
        names_.clear();
        fs::remove_all(machine().linuxPath("dst"));
        machine().write("dst/keep", "");
    }
    using Objects = std::map<std::uint64_t, std::vector<Bytes>>;
    void sendsWhatIsAskedFor(Objects objects, bool lastFirst = false) {
        line_.peer.on<verb::ObjRtrv>([objects = std::move(objects), lastFirst](
                                         TestPeer::Client& client, const ReceivedVerb& verb) mutable {
            verb::ObjRtrv asked;
            if (const Rc rc = verb.read(asked); rc.failed()) return rc;
            std::vector<std::uint64_t> ids;
            for (std::size_t i = 0; i < asked.versIdList.size(); ++i) ids.push_back(asked.versIdList[i]);
            if (lastFirst) std::ranges::reverse(ids);
            for (const std::uint64_t id : ids)
                for (const Bytes& bytes : objects[id]) {
                    BufferLease buffer = client.connection.getBuffer();
                    if (!buffer) return rc::commEnded;
                    std::ranges::copy(bytes, buffer.room().begin());
                    if (const Rc rc = client.connection.sendVerb(std::move(buffer)); rc.failed()) return rc;
                }
            return TestPeer::endQuery(client);
        });
    }
    std::ptrdiff_t filesInDestination() {
        return std::distance(fs::directory_iterator(machine().linuxPath("dst")), {}) - 1;
    }

    Conversation line_;
    KeyRing keys_;
    Present<KeyRing> keysPresent_{keys_};
    std::mutex answering_;
    std::vector<Bytes> sent_;
    std::uint16_t abortReason_ = 0;
    restoreSpec spec_;
    SharedByRun shared_;
    std::deque<restListEntry> entries_;
    std::deque<std::u16string> names_;
    std::size_t dataAt_ = 0;
    std::vector<ObjectFailure> failures_;

    std::vector<std::pair<RestoreNews, std::uint32_t>> news_;  // without progress
    std::map<RestoreNews, Rc> answers_;
    std::deque<std::string> enteredKeys_;
    restNotifyFunc notify_ = [this](RestoreNews news, restNotifyInfo& info, std::uint32_t value,
                                    std::uint64_t, double, std::uint32_t) {
        if (news != RestoreNews::progress && news != RestoreNews::restoring) news_.emplace_back(news, value);
        if (news == RestoreNews::keyWanted && !enteredKeys_.empty()) {
            *info.enteredKey = Secret(enteredKeys_.front());
            enteredKeys_.pop_front();
        }
        const auto answer = answers_.find(news);
        return answer == answers_.end() ? rc::success : answer->second;
    };
    std::ptrdiff_t count(RestoreNews news) const {
        return std::ranges::count(news_, news, &std::pair<RestoreNews, std::uint32_t>::first);
    }
};

std::string someText(std::size_t size) {
    std::string text;
    for (std::uint32_t i = 0; text.size() < size; ++i) text += std::to_string(i * 2654435761u) + " lines\n";
    text.resize(size);
    return text;
}

TEST_F(Receiving, bringsFilesBackWhateverWayTheyTravelled) {
    const Way ways[] = {
        {.name = "a flag only", .header = false},
        {.name = "a flag, compressed", .header = false, .compressed = true},
        {.name = "plain"},
        {.name = "plain, byte by byte", .piece = 1},
        {.name = "in parts", .markers = true},
        {.name = "compressed", .compressed = true},
        {.name = "compressed in parts", .markers = true, .compressed = true},
        {.name = "enciphered", .cipher = cipher::aes128},
        {.name = "enciphered with DES", .cipher = cipher::des56, .version = 4},
        {.name = "with the key check of old clients", .cipher = cipher::aes128, .version = 4},
        {.name = "everything in pieces",
         .markers = true,
         .compressed = true,
         .cipher = cipher::aes256,
         .piece = 777},
    };
    keys_.add(Secret("wrong"), true);
    keys_.add(Secret("right"), true);
    for (const Way& way : ways) {
        const std::string large = someText(way.piece == 1 ? 500 : 300000);
        saysObject(1, source("large", large, way.markers), way);
        saysObject(2, source("small", "twelve bytes", way.markers), way);
        EXPECT_EQ(receive(), Rc()) << way.name;
        EXPECT_EQ(machine().read("dst/large"), large) << way.name;
        EXPECT_EQ(machine().read("dst/small"), "twelve bytes") << way.name;
        EXPECT_TRUE(entries_[0].restored && entries_[0].ignore && entries_[1].restored) << way.name;
        EXPECT_EQ(attribOf(u"C:\\dst\\large").dep.ftLastWriteTime, entries_[0].attrib.dep.ftLastWriteTime);
        EXPECT_EQ(filesInDestination(), 2) << way.name;
        nextRound();
    }
    EXPECT_EQ(count(RestoreNews::failed), 0);
}

TEST_F(Receiving, keepsTheOldFileWhenTheNewOneIsNotWhole) {
    shared_.globalData->replaceMode = Replace::yes;
    const Way plain{.name = ""};
    const std::string content = someText(100000);
    for (const char* name : {"cut", "refused", "never", "good"})
        machine().write(std::string("dst/") + name, "old");

    Stream cut = source("cut", content);
    cut.resize(cut.size() / 2);
    saysObject(1, cut, plain);
    saysObject(2, source("refused", content), plain, 4);
    source("never", content);
    saysObject(4, source("good", content), plain);
    EXPECT_EQ(receive(), Rc());

    EXPECT_EQ(machine().read("dst/cut"), "old");
    EXPECT_EQ(machine().read("dst/refused"), "old");
    EXPECT_EQ(machine().read("dst/never"), "old");
    EXPECT_EQ(machine().read("dst/good"), content);
    EXPECT_EQ(filesInDestination(), 4);
    // They are asked for again, one by one.
    EXPECT_FALSE(entries_[0].ignore || entries_[1].ignore || entries_[2].ignore);
    EXPECT_TRUE(entries_[3].restored);

    // The server commits in the middle of the only object.
    entries_.resize(1);
    saysObject(1, cut, plain);
    sent_.pop_back();
    EXPECT_EQ(receive(), rc::writeFailed);
    EXPECT_EQ(failures_.front().entry, &entries_[0]);
    EXPECT_EQ(machine().read("dst/cut"), "old");
}

// The list has left out what was newer when it was made.
TEST_F(Receiving, leavesNewerFilesThatSomebodySavesMeanwhile) {
    shared_.globalData->replaceMode = Replace::yes;
    spec_.restoreIfNewer = true;
    saysObject(1, source("older", "stored"), {.name = ""});
    saysObject(2, source("newer", "stored"), {.name = ""});
    for (const char* name : {"dst/older", "dst/newer"}) machine().write(name, "here");
    const std::string older = machine().linuxPath("dst/older"), newer = machine().linuxPath("dst/newer");
    fs::last_write_time(older, fs::last_write_time(older) - std::chrono::hours(24));
    fs::last_write_time(newer, fs::last_write_time(newer) + std::chrono::hours(24));
    EXPECT_EQ(receive(), Rc());
    EXPECT_EQ(machine().read("dst/older"), "stored");
    EXPECT_EQ(machine().read("dst/newer"), "here");
    ASSERT_EQ(failures_.size(), 1U);
    EXPECT_EQ(failures_.front().result.rc, rc::savedMeanwhile);
    EXPECT_EQ(filesInDestination(), 2);
}

TEST_F(Receiving, refusesDataThatIsNotWhatWasBackedUp) {
    const std::string content = someText(30000);
    for (const bool damaged : {false, true}) {
        const Stream stream = source("file", content, true);
        const ByteView data = ByteView(stream).subspan(dataAt_);
        constexpr std::size_t mainAndBlockHeader = 10;
        verb::BeginObjData begin;
        begin.versId = 1;
        says(begin);
        says(verb::StreamMarker{{}, 1});
        saysPart(ByteView(stream).first(dataAt_), {.name = ""});
        says(verb::StreamMarker{{}, 2});
        saysPart(data.first(mainAndBlockHeader), {.name = ""});
        Bytes file(data.begin() + mainAndBlockHeader, data.end());
        Md5Value md5;
        Digest digest(DigestType::md5);
        ASSERT_EQ(digest.DigestInit(), Rc());
        ASSERT_EQ(digest.DigestData(file), Rc());
        ASSERT_EQ(digest.DigestFinal(md5), Rc());
        if (damaged) file[20000] ^= 1;
        for (std::size_t at = 0; at < file.size(); at += 10000) {
            verb::DistDedupChunk chunk;
            chunk.chunkLength = 10000;
            chunk.SHAvalue = ByteView(file).first(20);
            says(chunk);
            saysData(ByteView(file).subspan(at, 10000), 4000);
        }
        verb::EndDataStream streamEnd;
        streamEnd.MD5Value = md5;
        says(streamEnd);
        says(verb::EndObjData{{}, 1, 0});
        EXPECT_EQ(receive(), damaged ? rc::digestMismatch : rc::success);
        EXPECT_EQ(machine().read("dst/file"), damaged ? "" : content);
        EXPECT_EQ(filesInDestination(), damaged ? 0 : 1);
        nextRound();
    }
}

TEST_F(Receiving, asksForKeysUntilOneFits) {
    const Way secret{.name = "", .cipher = cipher::aes128};
    const Way compressed{.name = "", .compressed = true};
    const std::string content = someText(40000);
    struct {
        const char* name;
        std::deque<std::string> entered;
        Rc answer, result;
        int asked;
    } const cases[] = {
        {"nobody knows one", {}, rc::success, rc::encryptionKeyMissing, 1},
        {"a wrong one, then the right one", {"wrong", "right"}, rc::success, {}, 2},
        {"always a wrong one", {"a", "b", "c", "d", "e", "f", "g"}, rc::success, rc::encryptionKeyWrong, 5},
        {"the end", {}, rc::abortedByUser, rc::abortedByUser, 1},
    };
    for (const auto& c : cases) {
        KeyRing empty;
        const Present<KeyRing> present(empty);
        news_.clear();
        enteredKeys_ = c.entered;
        answers_[RestoreNews::keyWanted] = c.answer;
        saysObject(1, source("secret", content), secret);
        EXPECT_EQ(receive(), c.result) << c.name;
        EXPECT_EQ(count(RestoreNews::keyWanted), c.asked) << c.name;
        EXPECT_EQ(machine().read("dst/secret"), c.result.ok() ? content : "") << c.name;
        EXPECT_EQ(filesInDestination(), c.result.ok()) << c.name;
        nextRound();
        if (c.answer == rc::abortedByUser) {
            EXPECT_FALSE(line_.session().isSignedOn());
            continue;
        }
        // The next one is none the worse for it.
        saysObject(1, source("next", content), compressed);
        EXPECT_EQ(receive(), Rc()) << c.name;
        EXPECT_EQ(machine().read("dst/next"), content) << c.name;
        nextRound();
    }
}

TEST_F(Receiving, asksAboutFilesThatDenyIt) {
    const Way plain{.name = ""};
    shared_.globalData->replaceMode = Replace::yes;
    struct {
        const char* name;
        Rc answer;
        bool replaced;
    } const cases[] = {
        {"skip", answer::skip, false},
        {"by force", answer::retry, true},
        {"all by force", answer::yesToAll, true},
    };
    for (const auto& c : cases) {
        machine().write("dst/file", "old");
        ASSERT_TRUE(SetFileAttributesW(u"C:\\dst\\file", FILE_ATTRIBUTE_READONLY));
        answers_[RestoreNews::accessDenied] = c.answer;
        saysObject(1, source("file", "new"), plain);
        saysObject(2, source("other", "other"), plain);
        EXPECT_EQ(receive(), Rc()) << c.name;
        EXPECT_EQ(machine().read("dst/file"), c.replaced ? "new" : "old") << c.name;
        EXPECT_EQ(entries_[0].restored, c.replaced) << c.name;
        EXPECT_TRUE(entries_[0].ignore) << c.name;
        EXPECT_TRUE(entries_[1].restored) << c.name;
        nextRound();
    }
    EXPECT_EQ(shared_.globalData->replaceMode, Replace::all);

    // A directory with something in it where the file should go, and a file where its directory should be.
    answers_.clear();
    fs::create_directories(machine().linuxPath("dst/file/mine"));
    saysObject(1, source("file", "new"), plain);
    saysObject(2, source("other", "other"), plain);
    entries_[1].destHl = u"\\dst\\keep";
    EXPECT_EQ(receive(), Rc());
    EXPECT_TRUE(entries_[0].ignore && entries_[1].ignore);
    EXPECT_FALSE(entries_[0].restored || entries_[1].restored);
    ASSERT_EQ(failures_.size(), 2U);
    EXPECT_EQ(failures_[0].result.rc, rc::folderInTheWay);
}

TEST_F(Receiving, theLastOfSeveralForOnePlaceStays) {
    shared_.globalData->replaceMode = Replace::yes;
    const Way plain{.name = ""};
    constexpr int files = 300;
    for (int i = 0; i < files; ++i) {
        const std::string name = "f" + std::to_string(i);
        saysObject(static_cast<std::uint64_t>(i + 1), source(name, name), plain);
        names_.push_back(u"\\place" + toUtf16(std::to_string(i % 7)));
        entries_.back().destLl = names_.back();
    }
    EXPECT_EQ(receive(), Rc());
    for (int i = files - 7; i < files; ++i)
        EXPECT_EQ(machine().read("dst/place" + std::to_string(i % 7)), "f" + std::to_string(i));
    EXPECT_EQ(count(RestoreNews::restored), files);
    EXPECT_EQ(filesInDestination(), 7);
}

TEST_F(Receiving, whatWasWrittenIsNotFetchedAgain) {
    const Way plain{.name = ""};
    constexpr int files = 40;
    for (int i = 0; i < files; ++i)
        saysObject(static_cast<std::uint64_t>(i + 1), source("f" + std::to_string(i), "data"), plain);
    sent_.emplace_back(Bytes{0, 8, 0x11, 0xA5, 1, 2, 3, 4});  // nobody knows such a verb
    EXPECT_TRUE(receive().failed());
    for (const restListEntry& entry : entries_) EXPECT_TRUE(entry.restored && entry.ignore);
    EXPECT_EQ(filesInDestination(), files);
}

TEST_F(Receiving, tellsNothingBadOfWhatStands) {
    saysObject(1, source("a", "1"), {.name = ""});
    saysObject(2, source("b", "2"), {.name = ""});
    abortReason_ = 197;  // that of an object, when there is none left
    restoreObj restObj(sessionOf(), RestoreMode::restore, notify_, shared_);
    for (const restListEntry& entry : entries_) ASSERT_EQ(restObj.list.rpAdd(entry), Rc());
    EXPECT_EQ(rpProcessRestList(restObj, spec_), Rc());
    EXPECT_EQ(count(RestoreNews::restored), 2);
    EXPECT_EQ(count(RestoreNews::failed), 0);
}

TEST_F(Receiving, tellsWhatStaysAwayAndWhy) {
    KeyRing empty;
    const Present<KeyRing> present(empty);
    enteredKeys_ = {"wrong"};
    constexpr std::uint8_t notNow = 14;
    const Way plain{.name = ""};
    Objects objects;
    const auto add = [&](const std::string& name, const Way& way, std::uint8_t reason = 0) {
        const std::uint64_t id = entries_.size() + 1;
        saysObject(id, source(name, name), way, reason);
        objects[id] = std::exchange(sent_, {});
    };
    add("first", plain);
    add("away", plain, notNow);
    add("secret", {.name = "", .cipher = cipher::aes128, .provesKey = false});
    add("last", plain);
    sendsWhatIsAskedFor(std::move(objects));
    restoreObj restObj(sessionOf(), RestoreMode::restore, notify_, shared_);
    for (const restListEntry& entry : entries_) ASSERT_EQ(restObj.list.rpAdd(entry), Rc());
    EXPECT_EQ(rpProcessRestList(restObj, spec_), Rc());
    EXPECT_EQ(count(RestoreNews::restored), 2);
    EXPECT_EQ(count(RestoreNews::dataUnavailable), 1);
    EXPECT_EQ(count(RestoreNews::keyCheckSkipped), 1);
    EXPECT_EQ(count(RestoreNews::failed), 0);
}

// A server that has the difference to an earlier version, and sends what it is asked for in any order.
TEST_F(Receiving, makesAFileOfItsBaseAndWhatHasChanged) {
    const std::string before = someText(5000), now = before.substr(0, 1000) + "changed" + before.substr(1007);
    const auto add = [](std::string_view text) { return static_cast<char>(text.size()) + std::string(text); };
    // 16-bit offset, 13 bits of length
    const auto copy = [](unsigned offset, unsigned length) {
        return std::string{static_cast<char>(0xA0 | (length & 31)), static_cast<char>(offset >> 8),
                           static_cast<char>(offset), static_cast<char>(length >> 5)};
    };
    const std::string head = "\xC5\x01", end(1, '\0'),
                      good = head + copy(0, 1000) + add("changed") + copy(1007, 3993);
    std::string large = head;
    for (int i = 0; i < 4000; ++i) large += copy(0, 5000);
    const struct {
        const char* name;
        std::string delta;
        bool deltaFirst = false, baseIsWhole = true;
        bool comesBack = false;
    } cases[] = {
        {.name = "base first", .delta = good + end, .comesBack = true},
        {.name = "delta first", .delta = good + end, .deltaFirst = true, .comesBack = true},
        {.name = "half a base", .delta = good + end, .baseIsWhole = false},
        {.name = "no end", .delta = good},
        {.name = "beyond the base", .delta = head + copy(1007, 3994) + end},
        {.name = "nothing to copy", .delta = head + copy(0, 0) + end},
        {.name = "something else", .delta = "plain text"},
        {.name = "more than there is", .delta = large + end},
    };
    shared_.globalData->replaceMode = Replace::yes;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        news_.clear();
        machine().write("dst/file", "old");
        Objects objects;
        constexpr std::uint64_t baseId = 7, deltaId = 8;
        Stream base = source("file", before, true);
        if (!c.baseIsWhole) base.resize(base.size() / 2);
        saysObject(baseId, base, {.name = "", .markers = true});
        objects[baseId] = std::exchange(sent_, {});
        entries_.clear();

        Stream stream = source("file", now, true);
        stream.resize(dataAt_ + 2);  // version and type of the block with the data
        for (int byte = 7; byte >= 0; --byte)
            stream.push_back(static_cast<std::uint8_t>(c.delta.size() >> 8 * byte));
        stream.insert(stream.end(), c.delta.begin(), c.delta.end());
        saysObject(deltaId, stream, {.name = "", .markers = true});
        objects[deltaId] = std::exchange(sent_, {});
        entries_.front().versId = deltaId;
        entries_.front().baseId = baseId;

        sendsWhatIsAskedFor(objects, c.deltaFirst);
        restoreObj restObj(sessionOf(), RestoreMode::restore, notify_, shared_);
        ASSERT_EQ(restObj.list.rpAdd(entries_.front()), Rc());
        static_cast<void>(rpProcessRestList(restObj, spec_));
        EXPECT_EQ(machine().read("dst/file"), c.comesBack ? now : "old");
        EXPECT_EQ(count(RestoreNews::restored), c.comesBack ? 1 : 0);
        EXPECT_EQ(count(RestoreNews::failed), c.comesBack ? 0 : 1);
        EXPECT_EQ(filesInDestination(), 1);
        nextRound();
    }
}

// A space manager had moved its data away before it was backed up, and here is none that finds them.
TEST_F(Receiving, fillsAStubWithTheDataThatTheServerHas) {
    const std::string content = someText(5000);
    shared_.globalData->replaceMode = Replace::yes;
    for (const std::string leftInStub : {"", "some bytes"}) {
        constexpr std::uint64_t dataId = 7, stubId = 8;
        Objects objects;
        saysObject(dataId, source("file", content, true), {.name = "", .markers = true});
        objects[dataId] = std::exchange(sent_, {});
        entries_.clear();
        dataAt_ = 0;
        const Stream stub = source("file", leftInStub, true);
        if (dataAt_ == 0) dataAt_ = stub.size();
        saysObject(stubId, stub, {.name = "", .markers = true});
        objects[stubId] = std::exchange(sent_, {});
        restListEntry& entry = entries_.front();
        entry.versId = stubId;
        entry.baseId = dataId;
        entry.attrib.fileSize = content.size();
        entry.attrib.flags |= attribFlag::migrated;
        entry.attrib.dep.dwFileAttributes |=
            FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_OFFLINE | FILE_ATTRIBUTE_SPARSE_FILE;
        sendsWhatIsAskedFor(objects);
        restoreObj restObj(sessionOf(), RestoreMode::restore, notify_, shared_);
        ASSERT_EQ(restObj.list.rpAdd(entry), Rc());
        EXPECT_EQ(rpProcessRestList(restObj, spec_), Rc());
        EXPECT_EQ(machine().read("dst/file"), content);
        nextRound();
    }
}

// It would fill the disk, and keep whoever passes over the rest.
TEST_F(Receiving, nobodyWaitsForTheEndOfASmallFile) {
    line_.peer.on<verb::ObjRtrv>([](TestPeer::Client& client, const ReceivedVerb&) {
        Bytes bytes(50000);
        ByteWriter front(bytes);
        front.u8(0);
        front.u8(streamVersion);
        front.u8(static_cast<std::uint8_t>(BlockType::fileData));
        front.u64(std::uint64_t{1} << 50);
        verb::BeginObjData begin;
        begin.versId = 1;
        Rc rc = send(client.connection, begin);
        verb::Data data;
        data.data = bytes;
        while (rc.ok()) {
            rc = send(client.connection, data);
            std::ranges::fill(bytes, 'x');
        }
        return rc;
    });
    for (const bool isAlone : {true, false}) {
        source("endless", "small");
        if (!isAlone) source("other", "small");  // then it is kept in memory at first
        news_.clear();
        EXPECT_EQ(receive(), rc::moreThanAnnounced);
        ASSERT_EQ(failures_.size(), 1u);
        EXPECT_EQ(failures_.front().result.rc, isAlone ? rc::moreThanAnnounced : answer::retry);
        EXPECT_EQ(count(RestoreNews::failed), isAlone ? 0 : 1) << "who has the failures tells of them";
        EXPECT_EQ(filesInDestination(), 0);
        nextRound();
        ASSERT_EQ(checkSession(line_.session()), Rc());
    }
}

TEST_F(Receiving, withstandsAnyVerbs) {
    std::mt19937 random(7);
    const std::string content = someText(20000);
    keys_.add(Secret("right"), true);
#ifdef __SANITIZE_THREAD__
    constexpr int rounds = 50;  // each is slow here, and damaged bytes are the address sanitizer's matter
#else
    constexpr int rounds = 400;
#endif
    for (int round = 0; round < rounds; ++round) {
        const Way way{.name = "",
                      .markers = random() % 2 == 0,
                      .compressed = random() % 2 == 0,
                      .cipher = random() % 2 ? cipher::aes128 : std::uint8_t{0},
                      .piece = 3000};
        saysObject(1, source("a", content, way.markers), way);
        saysObject(2, source("b", content, way.markers), way);
        for (int damages = 0; damages < 3; ++damages) {
            const std::size_t at = random() % sent_.size();
            Bytes& verb = sent_[at];
            const std::size_t header = VerbView::of(verb)->headerSize();
            switch (random() % 4) {
                case 0:
                    sent_.erase(sent_.begin() + static_cast<std::ptrdiff_t>(at));
                    break;
                case 1:
                    std::swap(verb, sent_[random() % sent_.size()]);
                    break;
                case 2: {  // shorter
                    const std::uint32_t code = VerbView::of(verb)->code();
                    verb.resize(header + random() % (verb.size() - header + 1));
                    ASSERT_TRUE(putVerbHeader(verb, code, verb.size()));
                    break;
                }
                default:
                    if (verb.size() > header)
                        verb[header + random() % (verb.size() - header)] ^= 1 << random() % 8;
            }
        }
        (void)receive();
        for (const restListEntry& entry : entries_)
            EXPECT_TRUE(entry.restored || !machine().exists("dst" + toUtf8(entry.ll).replace(0, 1, "/")));
        EXPECT_EQ(filesInDestination(), entries_[0].restored + entries_[1].restored);
        nextRound();
        if (!line_.session().isSignedOn()) {
            ASSERT_EQ(checkSession(line_.session()), Rc());
        }
    }
}

}  // namespace
}  // namespace zar
