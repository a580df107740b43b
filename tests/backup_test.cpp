// A folder is backed up to a storage server, changed, and backed up again.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <thread>

#include "archive/archive_backup.h"
#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "backup/transactions/commit_loop.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/named_twice.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/backup_walks.h"
#include "backup/walk/changed_objects.h"
#include "backup/walk/folders_read.h"
#include "base/codes.h"
#include "base/text/dates.h"
#include "engine/test_engine.h"
#include "filedata/test_objects.h"
#include "filespace/stored_contents.h"
#include "options/codes.h"
#include "platform/names/path_map.h"
#include "platform/time.h"
#include "platform/volumes/mounts.h"
#include "reduction/lzw.h"
#include "reduction/sealing/sealer.h"
#include "session/conversation/buffer_lease.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/sign_on.h"
#include "storage/test_client.h"
#include "storage/test_clock.h"
#include "storage/test_server.h"
#include "system/paths/operands.h"
#include "verbs/file_space_verbs.h"
#include "verbs/network_attributes.h"

namespace zar {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr const char* optionsFile =
    "COMMMETHOD TSMEM\n"
    "NODENAME TESTNODE\n"
    "COMMRESTARTDURATION 1\n";

class Backup : public testing::Test {
protected:
    // What a run has done, as its statistics say.
    struct Result {
        Rc rc;
        std::uint32_t inspected = 0, sent = 0, expired = 0, failed = 0, updated = 0, rebound = 0;
    };

    struct Failures : QzcStatusOutput {
        explicit Failures(std::vector<Rc>& told) : told(told) {}
        Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg& message) override {
            if (message.msgID == TaskletMsgId::failed)
                told.push_back(static_cast<const QzcTaskletMsgFailed&>(message).failure);
            return rc::success;
        }
        std::vector<Rc>& told;
    };

    explicit Backup(std::string_view moreOptions = {})
        : engine(std::string(optionsFile).append(moreOptions)) {
        session = newSession();
    }
    std::shared_ptr<SessionObject> newSession() {
        const std::shared_ptr<SessionObject> opened = new_SessionObject();
        opened->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*opened, CheckFor::options), Rc()) << engine.shown();
        return opened;
    }

    static Rc requestFor(std::u16string_view operand, RequestType type, baSpec& spec) {
        fileSpec_t fileSpec;
        if (const Rc rc = parseBackOperand(operand, fileSpec); rc.failed()) return rc;
        spec = baInitSpec(fileSpec, type);
        spec.subPath = !fileSpec.hl.empty();
        spec.allNames = fileSpec.ll == u"\\*";
        spec.subdirs = true;
        return {};
    }

    Result backUp(std::u16string_view operand, RequestType type = RequestType::incremental,
                  const std::function<void(baSpec&)>& edit = {}) {
        std::vector<baSpec> one(1);
        if (const Rc rc = requestFor(operand, type, one[0]); rc.failed()) return {rc};
        if (edit) edit(one[0]);
        return backUp(one, resourcesInForce());
    }

    Result backUp(std::vector<baSpec>& requests, std::int32_t resources) {
        Result result;
        Failures failures(told);
        QzcBackupController controller;
        controller.bacSetStatusOutput(&failures, {false, false});
        QzcBackupController::Run run;
        run.session = run.sharedSess = session;
        run.consumersOwnSession = true;
        run.resourceUtil = resources;
        if (result.rc = controller.bacInit(run); result.rc.failed()) return result;
        for (baSpec& spec : requests)
            if (result.rc = controller.bacRequestHandler(spec); result.rc.failed()) return result;
        controller.bacSetAllRequestsIn();
        result.rc = controller.bacWaitTillComplete(false);
        controller.bacGetTaskStatus().readStatistics([&](const QzcStatusBlock& block) {
            const TaskletCounters& total = block.total;
            result.inspected = total.objectsInspected;
            result.sent = total.objectsSent;
            result.expired = total.objectsExpired;
            result.failed = total.objectsFailed;
            result.updated = total.objectsUpdated;
            result.rebound = total.objectsRebound;
        });
        return result;
    }

    // Full paths of what the server has.
    std::multiset<std::string> atServer() {
        StorageTestClient client;
        EXPECT_EQ(client.open(server.commInfo()), Rc());
        std::multiset<std::string> names;
        for (std::uint32_t fileSpace = 1; fileSpace < 4; ++fileSpace)
            for (const FoundObject& object : client.find(fileSpace, u"*", u"*")) {
                std::string name = toUtf8(object.hl + object.ll);
                std::ranges::replace(name, '\\', '/');
                if (object.type == ObjType::directory) name += '/';
                names.insert(name);
            }
        return names;
    }

    // The object's stream as the server gives it back, deciphered and expanded.
    std::vector<std::uint8_t> streamAtServer(std::u16string_view path, std::u16string_view name) {
        StorageTestClient client;
        EXPECT_EQ(client.open(server.commInfo()), Rc());
        const std::vector<FoundObject> found = client.find(1, path, name);
        EXPECT_EQ(found.size(), 1U) << toUtf8(name);
        if (found.size() != 1) return {};

        verb::ObjRtrv question;
        question.repository = Repository::backup;
        const std::vector<std::uint64_t> ids{found[0].id};
        question.versIdList = ids;
        EXPECT_EQ(client.begin(), Rc());
        EXPECT_EQ(send(client.line, question), Rc());
        std::vector<std::vector<std::uint8_t>> parts(1);
        EXPECT_EQ(client.answers([&](const ReceivedVerb& received) {
            verb::ExtData large;
            verb::Data small;
            if (received.is<verb::StreamMarker>() && !parts.back().empty()) parts.emplace_back();
            if (received.read(large).failed() && received.read(small).failed()) return;
            const ByteView data = large.data.empty() ? small.data : large.data;
            parts.back().insert(parts.back().end(), data.begin(), data.end());
        }),
                  0);
        std::vector<std::uint8_t> stream;
        for (const std::vector<std::uint8_t>& part : parts)
            if (!part.empty()) decode(part, stream);
        return stream;
    }

    TestMachine& machine() { return engine.machine(); }
    std::string errorLog() { return machine().read("home/zarerror.log"); }

    TestEngine engine;
    TestStorageServer server;
    std::shared_ptr<SessionObject> session;
    std::vector<Rc> told;  // why objects failed

private:
    void decode(ByteView part, std::vector<std::uint8_t>& stream) const {
        constexpr std::size_t headerSize = 11;
        ASSERT_GE(part.size(), headerSize);
        ASSERT_EQ(part[0], 0x80);
        if (const auto header = SealHeader::read(part)) {
            SealingKey key;
            ASSERT_EQ(SealingKey::of(session->attr.generatedKeyPassword, header->salt, key), Rc());
            SealedKey ofObject;
            ASSERT_EQ(key.ofObject(part.first(SealHeader::size), ofObject), Rc());
            Unsealer unsealer;
            unsealer.begin(ofObject);
            ASSERT_EQ(unsealer.put(part.subspan(SealHeader::size),
                                   [&](ByteView plain) {
                                       stream.insert(stream.end(), plain.begin(), plain.end());
                                       return Rc();
                                   }),
                      Rc());
            ASSERT_EQ(unsealer.finish(), Rc());
            return;
        }
        std::vector<std::uint8_t> data(part.begin() + headerSize, part.end());
        if (part[3] != 0) {
            Rc rc;
            const auto crypto = new_Crypto(part[3], rc);
            ASSERT_EQ(crypto->encDataInit(CipherMode::decrypt, session->attr.generatedKeyPassword), Rc());
            EXPECT_EQ(ByteReader(part.subspan(6)).u32(), crypto->getVerifyLen());
            std::vector<std::uint8_t> clear(data.size() + 2 * largestCipherBlock);
            std::size_t written = 0;
            ASSERT_EQ(crypto->encData(Piece::last, data, clear, written), Rc());
            clear.resize(written);
            data = std::move(clear);
        }
        if (part[2] == 0) {
            stream.insert(stream.end(), data.begin(), data.end());
            return;
        }
        cmExpandObj expander;
        ByteView input = data;
        CmStatus status = CmStatus::outputFull;
        while (status != CmStatus::finished) {
            std::uint8_t area[65536];
            std::span<std::uint8_t> room = area;
            ASSERT_EQ(expander.process(input, room, status), Rc());
            stream.insert(stream.end(), area, area + sizeof area - room.size());
        }
    }
};

TEST_F(Backup, sendsWhatChanged) {
    for (const char* name : {"a", "b", "c", "d", "sub/e", "sub/f", "sub/deeper/g"})
        machine().write(std::string("data/") + name, std::string("content of ") + name);
    const Result first = backUp(u"C:\\data\\");
    EXPECT_EQ(first.rc, Rc()) << engine.shown();
    EXPECT_EQ(first.sent, 10U);
    EXPECT_EQ(first.failed, 0U);
    EXPECT_EQ(atServer(), (std::multiset<std::string>{"/data/", "/data/a", "/data/b", "/data/c", "/data/d",
                                                      "/data/sub/", "/data/sub/e", "/data/sub/f",
                                                      "/data/sub/deeper/", "/data/sub/deeper/g"}));

    const Result second = backUp(u"C:\\data\\");
    EXPECT_EQ(second.rc, Rc());
    EXPECT_EQ(second.inspected, first.inspected);
    EXPECT_EQ(second.sent + second.expired + second.updated + second.rebound + second.failed, 0U);

    machine().write("data/a", "another content");
    machine().write("data/sub/e", "more");
    fs::permissions(machine().linuxPath("data/b"), fs::perms::owner_read);
    fs::remove(machine().linuxPath("data/c"));
    machine().write("data/new", "");
    machine().write("data/sub/new", "x");
    const auto touched = fs::last_write_time(machine().linuxPath("data"));
    const Result third = backUp(u"C:\\data\\");
    EXPECT_EQ(third.rc, Rc());
    EXPECT_EQ(third.sent, 5U + 2U);  // two directories have other times
    EXPECT_EQ(third.expired, 1U);
    EXPECT_EQ(fs::last_write_time(machine().linuxPath("data")), touched);
    EXPECT_EQ(atServer().count("/data/c"), 0U);
}

TEST_F(Backup, tellsObjectsApart) {
    const std::string names[] = {"a",     "A",           "with space",           "star*",
                                 "what?", "back\\slash", "\xC3\xA4\xE2\x82\xAC", "broken\xFF",
                                 "dot.",  "con:"};
    for (const std::string& name : names) machine().write("data/" + name, name);
    machine().write("data/wasFile", "");
    machine().write("data/wasDirectory/x", "");
    fs::create_directory_symlink("..", machine().linuxPath("data/up"));
    ASSERT_EQ(mkfifo(machine().linuxPath("data/pipe").c_str(), 0600), 0);  // is told, and left out
    const Result first = backUp(u"C:\\data\\");
    EXPECT_EQ(first.rc, Rc());
    EXPECT_EQ(first.sent, std::size(names) + 5);
    EXPECT_EQ(first.failed, 0U) << engine.shown();
    EXPECT_NE(errorLog().find("pipe"), std::string::npos);
    const auto stored = atServer();
    EXPECT_EQ(stored.size(), std::size(names) + 5);
    EXPECT_EQ(std::set<std::string>(stored.begin(), stored.end()).size(), stored.size());
    const Result again = backUp(u"C:\\data\\");
    EXPECT_EQ(again.sent + again.expired + again.updated, 0U);

    fs::remove(machine().linuxPath("data/A"));
    fs::remove(machine().linuxPath("data/wasFile"));
    machine().write("data/wasFile/y", "");
    fs::remove_all(machine().linuxPath("data/wasDirectory"));
    machine().write("data/wasDirectory", "");
    const Result changed = backUp(u"C:\\data\\");
    EXPECT_EQ(changed.rc, Rc());
    EXPECT_EQ(changed.sent, 4U);     // with the directory that holds them
    EXPECT_EQ(changed.expired, 4U);  // "A", a file, a directory and what was in it
    const auto now = atServer();
    EXPECT_EQ(now.count("/data/a"), 1U);
    EXPECT_EQ(now.count("/data/A"), 0U);
    EXPECT_EQ(now.count("/data/wasFile/") + now.count("/data/wasFile/y") + now.count("/data/wasDirectory"),
              3U);
    EXPECT_EQ(now.size(), stored.size() - 1);
}

TEST_F(Backup, leavesTheNeighboursOfASingleFileAlone) {
    for (const char* name : {"data/a", "data/b", "data/sub/c", "data/sub/deeper/d"})
        machine().write(name, "");
    ASSERT_EQ(backUp(u"C:\\data\\").rc, Rc());
    const auto before = atServer();
    const auto alone = [](baSpec& spec) { spec.subdirs = false; };
    fs::remove(machine().linuxPath("data/b"));
    EXPECT_EQ(backUp(u"C:\\data\\a", RequestType::incremental, alone).expired, 0U);
    EXPECT_EQ(atServer(), before);
    EXPECT_EQ(backUp(u"C:\\data\\b", RequestType::incremental, alone).expired, 1U);
    fs::remove_all(machine().linuxPath("data/sub"));
    EXPECT_EQ(backUp(u"C:\\data\\sub", RequestType::incremental, alone).expired, 4U);
    EXPECT_EQ(atServer(), (std::multiset<std::string>{"/data/", "/data/a"}));
}

// Whatever changed, and whatever parts were backed up in between: in the end the server has
// exactly what there is.
TEST_F(Backup, comesToTheTruthInTheEnd) {
    std::mt19937 random(1);
    const auto oneOf = [&](std::size_t count) { return random() % count; };
    const fs::path top = machine().linuxPath("data");
    constexpr const char* names[] = {"a", "A", "b", "b.txt", "c.txt", "a b"};

    const auto someDirectory = [&] {
        fs::path directory = top;
        while (oneOf(2) == 0)
            if (const fs::path below = directory / names[oneOf(std::size(names))];
                fs::is_directory(fs::symlink_status(below)))
                directory = below;
        return directory;
    };
    const auto changeSomething = [&] {
        const fs::path path = someDirectory() / names[oneOf(std::size(names))];
        const fs::file_status status = fs::symlink_status(path);
        const bool isThere = fs::exists(status);
        if (isThere && oneOf(2) == 0) {
            fs::remove_all(path);
        } else if (!isThere && oneOf(5) == 0) {
            fs::create_symlink("a", path);
        } else if (!isThere && oneOf(2) == 0) {
            fs::create_directory(path);
            std::ofstream(path / "b");
        } else if (!isThere || fs::is_regular_file(status)) {
            std::ofstream(path, std::ios::app) << "more";
        }
    };
    const auto backUpSomething = [&] {
        const std::u16string directory = pathMap().toWindows(someDirectory().string());
        constexpr const char16_t* patterns[] = {u"\\", u"\\*", u"\\*.txt", u"\\a*"};
        const auto type = oneOf(4) == 0 ? RequestType::selective : RequestType::incremental;
        const Result result = backUp(directory + patterns[oneOf(std::size(patterns))], type, [&](auto& spec) {
            spec.subdirs = oneOf(3) != 0;
            spec.noFiles = oneOf(3) == 0;
            spec.noDirs = !spec.noFiles && oneOf(2) == 0;
        });
        EXPECT_EQ(result.rc, Rc()) << errorLog();
    };
    const auto there = [&] {
        std::multiset<std::string> found{"/data/"};
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(top))
            found.insert("/data/" + entry.path().lexically_relative(top).string() +
                         (fs::is_directory(entry.symlink_status()) ? "/" : ""));
        return found;
    };

    fs::create_directories(top);
    for (int round = 0; round < 40; ++round) {
        for (int i = 0; i < 8; ++i) changeSomething();
        backUpSomething();
        for (int i = 0; i < 8; ++i) changeSomething();
        ASSERT_EQ(backUp(u"C:\\data\\").rc, Rc()) << errorLog();
        ASSERT_EQ(atServer(), there()) << "round " << round;
        const Result again = backUp(u"C:\\data\\");
        ASSERT_EQ(again.sent + again.expired + again.updated, 0U) << "round " << round;
    }
}

// The server's files of many directories are asked for ahead: also where it has directories that
// the walk does not come to, and while the line breaks.
TEST_F(Backup, knowsWhatIsInManyDirectories) {
    constexpr int directories = 150;
    const auto nameOf = [](int i) {
        return "data/" + std::to_string(i / 10) + "/" + std::to_string(1000 + i) + "/";
    };
    for (int i = 0; i < directories; ++i)
        for (const char* name : {"a", "b", "c"}) machine().write(nameOf(i) + name, "content");
    ASSERT_EQ(backUp(u"C:\\data\\").failed, 0U);
    const std::size_t all = 1 + directories / 10 + directories * 4;
    ASSERT_EQ(atServer().size(), all);

    for (const int gone : {40, 41, 42, 43, 44, 45, 46, 47, 48, 49, 60, 70, 72, 99})
        fs::remove_all(machine().linuxPath(nameOf(gone)));
    for (const int changed : {0, 39, 50, 61, 100, 149})
        machine().write(nameOf(changed) + "b", "other content");
    machine().write("data/5/new/x", "");
    server.dropLineAt<verb::BackQry>(90);
    const Result second = backUp(u"C:\\data\\");
    EXPECT_EQ(second.rc, Rc()) << engine.shown();
    EXPECT_EQ(second.expired, 14U * 4);
    EXPECT_EQ(atServer().size(), all - 14 * 4 + 2);
    const Result third = backUp(u"C:\\data\\");
    EXPECT_EQ(third.sent + third.expired + third.updated, 0U);
}

// Questions ahead and their answers don't wait for each other, however long the paths are.
TEST_F(Backup, asksAheadForDirectoriesWithLongPaths) {
    std::string path = "data/";
    for (int i = 0; i < 18; ++i) path += std::string(200, 'p') + '/';
    for (int directory = 0; directory < 200; ++directory)
        for (int file = 0; file < 30; ++file)
            machine().write(path + std::to_string(directory) + '/' + std::to_string(file), "");
    ASSERT_EQ(backUp(u"C:\\data\\").failed, 0U);
    const Result again = backUp(u"C:\\data\\");
    EXPECT_EQ(again.sent + again.expired + again.updated, 0U);
}

// Backups of directories or files alone leave nothing behind that later ones would not find.
TEST_F(Backup, ofFilesOrDirectoriesAloneKeepsTheTreeWhole) {
    const auto dirsOnly = [](baSpec& spec) { spec.noFiles = true; };
    const auto filesOnly = [](baSpec& spec) { spec.noDirs = true; };
    machine().write("data/a", "");
    machine().write("data/1/2/b", "");
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::incremental, filesOnly).rc, Rc());
    EXPECT_EQ(atServer(),
              (std::multiset<std::string>{"/data/", "/data/a", "/data/1/", "/data/1/2/", "/data/1/2/b"}));
    fs::remove_all(machine().linuxPath("data/1"));
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::incremental, dirsOnly).expired, 3U);
    EXPECT_EQ(atServer(), (std::multiset<std::string>{"/data/", "/data/a"}));
}

// For tests that meddle between the walk and the sending.
struct Incremental : BackupKind {
    Rc walk(baProducerCtx& ctx, baSpec& spec) override { return baIncremental(ctx, spec); }
};

// Where a file went without its directory, nobody would notice later that both are gone.
TEST_F(Backup, knowsTheDirectoryThatWentBeforeItsTurn) {
    struct Remover : Incremental {
        explicit Remover(std::string path) : path(std::move(path)) {}
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            fs::remove_all(path);
            return tlFlushTxnSpec(ctx, spec);
        }
        const std::string path;
    } remover(machine().linuxPath("data/build"));
    machine().write("data/build/a.o", "x");
    {
        BackupKinds kinds;
        kinds.kinds[RequestType::incremental] = &remover;
        const Present<BackupKinds> present(kinds);
        EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U);  // nothing is missing
        EXPECT_EQ(atServer(), (std::multiset<std::string>{"/data/", "/data/build/"}));
    }
    EXPECT_EQ(backUp(u"C:\\data\\").expired, 1U);
}

// `cp -al` gives every file another name each day.
TEST_F(Backup, sendsAFileOnceForEachOfItsNames) {
    const auto link = [&](const char* from, const char* to) {
        fs::create_hard_link(machine().linuxPath(from), machine().linuxPath(to));
    };
    for (const char* name : {"data/a", "data/single", "data/later/x"}) machine().write(name, name);
    link("data/a", "data/b");
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 6U);

    link("data/a", "data/later/c");
    link("data/single", "data/later/second");
    const Result more = backUp(u"C:\\data\\");
    EXPECT_EQ(more.sent, 2U + 1U);  // with their directory
    EXPECT_EQ(more.updated, 1U);    // it had one name, and now has two
    EXPECT_EQ(backUp(u"C:\\data\\").updated, 0U);

    fs::remove(machine().linuxPath("data/later/second"));
    const Result fewer = backUp(u"C:\\data\\");
    EXPECT_EQ(fewer.sent, 1U);
    EXPECT_EQ(fewer.expired, 1U);
    EXPECT_EQ(fewer.updated, 0U);  // the day before needs to know that it had two
}

// What lies in them has the same sizes and dates, and was not changed itself.
TEST_F(Backup, noticesFoldersThatSwapNames) {
    const auto write = [&](const char* name, const char* content) {
        machine().write(name, content);
        fs::last_write_time(machine().linuxPath(name), fs::file_time_type());
    };
    write("data/new/version", "new");
    write("data/old/version", "old");
    ASSERT_EQ(backUp(u"C:\\data\\").rc, Rc());
    const dsDate backedUp = dateGetCurrent();
    while (dateGetCurrent() == backedUp) std::this_thread::yield();  // versions are dated by seconds
    const auto move = [&](const char* from, const char* to) {
        fs::rename(machine().linuxPath(from), machine().linuxPath(to));
    };
    move("data/new", "data/other");
    move("data/old", "data/new");
    move("data/other", "data/old");
    // New contents hide that a folder was moved: both change it.
    machine().write("data/old/more", "more");
    EXPECT_GE(backUp(u"C:\\data\\").sent, 2U + 1U);
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 0U);
    write("data/new/version", "now");  // what was compared is settled for as long as it is the same
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 1U);
}

// Earlier programs have stored versions without a mark of their file.
TEST_F(Backup, readsNothingAgainForWantOfAMark) {
    struct Unmarked : Incremental {
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            for (TxnItem& item : spec.items) item.attrib.dep.changeMark = 0;
            return tlFlushTxnSpec(ctx, spec);
        }
    } unmarked;
    struct Reader : StoredContents {
        Rc compare(const std::shared_ptr<SessionObject>&, std::span<File> files) override {
            compared += files.size();
            return {};
        }
        std::size_t compared = 0;
    } reader;
    const auto write = [&](const char* name, const char* content) {
        machine().write(name, content);
        fs::last_write_time(machine().linuxPath(name), fs::file_time_type());
    };
    write("data/new/version", "new");
    write("data/old/version", "old");
    write("since/version", "new");
    WrongClock clock;
    {
        BackupKinds kinds;
        kinds.kinds[RequestType::incremental] = &unmarked;
        const Present<BackupKinds> present(kinds);
        clock.ahead = -60 * 60;  // its version is older than its last change
        ASSERT_EQ(backUp(u"C:\\since\\").rc, Rc());
        clock.ahead = 60 * 60;  // theirs are not
        ASSERT_EQ(backUp(u"C:\\data\\").sent, 5U);
    }
    const Present<StoredContents> present(reader);
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 0U);
    EXPECT_EQ(reader.compared, 0U);

    const fs::path data = machine().linuxPath("data");
    fs::rename(data / "new", data / "other");
    fs::rename(data / "old", data / "new");
    fs::rename(data / "other", data / "old");
    ASSERT_EQ(backUp(u"C:\\data\\").rc, Rc());
    EXPECT_EQ(reader.compared, 2U);  // what has taken their place looks the same
    ASSERT_EQ(backUp(u"C:\\since\\").rc, Rc());
    EXPECT_EQ(reader.compared, 3U);
}

// The server has what was read, whenever it was told to keep it.
TEST_F(Backup, noticesFilesThatSwapNamesWhileItRuns) {
    for (const char* name : {"data/one", "data/two"}) {
        machine().write(name, name);
        fs::last_write_time(machine().linuxPath(name), fs::file_time_type());
    }
    const auto path = [&](const char* name) { return machine().linuxPath("data/") + name; };
    std::atomic<int> inserts{0};
    const TestWatch watch(server, [&](const ReceivedVerb& verb, std::uint16_t&) {
        inserts += verb.is<verb::BackInsNormEnhanced>() || verb.is<verb::BackInsEnhanced>();
        if (verb.is<verb::EndTxnEnhanced>() && inserts == 3) {
            ++inserts;  // once
            fs::rename(path("one"), path("other"));
            fs::rename(path("two"), path("one"));
            fs::rename(path("other"), path("two"));
        }
        return StorageServer::Intervention::none;
    });
    session = newSession();
    ASSERT_EQ(backUp(u"C:\\data\\").sent, 3U + 2U);  // its second look finds them
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 1U);
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 0U);
}

// A letter goes from "new" to "cur" when it was listed, and "cur" as well.
TEST_F(Backup, findsWhatGetsAnotherNameWhileItRuns) {
    struct Mail : Incremental {
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            const bool hasLetter = std::ranges::any_of(spec.items, [](const TxnItem& item) {
                return item.fileSpec.ll.view().starts_with(u"\\letter");
            });
            if (hasLetter && moves > 0) {
                const fs::path next = folder / "cur" / ("letter" + std::to_string(moves--));
                fs::rename(std::exchange(letter, next), next);
            }
            return tlFlushTxnSpec(ctx, spec);
        }
        fs::path folder, letter;
        int moves = 1;
    } mail;
    mail.folder = machine().linuxPath("data");
    mail.letter = mail.folder / "new/letter";
    machine().write("data/cur/another", "another");
    machine().write("data/new/letter", "a letter");
    BackupKinds kinds;
    kinds.kinds[RequestType::incremental] = &mail;
    const Present<BackupKinds> present(kinds);
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();
    EXPECT_EQ(atServer().count("/data/cur/letter1"), 1U);
    EXPECT_EQ(atServer().count("/data/new/letter"), 0U);

    mail.moves = 100;  // it never rests, and is named
    fs::rename(std::exchange(mail.letter, mail.folder / "new/letter"), mail.folder / "new/letter");
    told.clear();
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 1U);
    EXPECT_EQ(told, std::vector<Rc>{rc::movesOn});
}

// It moves when nobody looks any more, and while the server is asked for its names.
TEST_F(Backup, keepsOneNameOfALetterThatMoves) {
    const fs::path cur = machine().linuxPath("data/cur/letter"),
                   fresh = machine().linuxPath("data/new/letter");
    const auto namesAtServer = [&] {
        const std::multiset<std::string> names = atServer();
        return names.count("/data/cur/letter") + names.count("/data/new/letter");
    };
    machine().write("data/new/another", "another");
    machine().write("data/cur/letter", "a letter");
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();

    struct MovesBack : RequestStep {
        Rc ends(txnConCtx&, funcSpecInfo&, bool) override {
            fs::rename(from, to);
            return {};
        }
        fs::path from, to;
    } movesBack;
    movesBack.from = fresh, movesBack.to = cur;
    fs::rename(cur, fresh);
    {
        BackupKinds kinds;
        kinds.steps.push_back(&movesBack);
        const Present<BackupKinds> present(kinds);
        EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();
        EXPECT_TRUE(fs::exists(cur));
        EXPECT_EQ(namesAtServer(), 1U);
    }

    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();
    fs::rename(cur, fresh);
    struct Mail : Incremental {
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            const Rc rc = tlFlushTxnSpec(ctx, spec);
            if (!moved.exchange(true)) fs::rename(from, to);
            return rc;
        }
        fs::path from, to;
        std::atomic<bool> moved{false};
    } mail;
    mail.from = fresh, mail.to = cur;
    const TestWatch watch(server, [&](const ReceivedVerb& received, std::uint16_t&) {
        const TextRules rules = TextRules().with(Unicode::byMarker);
        verb::BackQryEnhanced3 question;
        const bool asksForAll =
            received.read(question).ok() && question.ll.text(rules).find(u"letter") == std::u16string::npos;
        if (mail.moved && asksForAll && question.hl.text(rules).ends_with(u"new\\") && fs::exists(cur))
            fs::rename(cur, fresh);
        return StorageServer::Intervention::none;
    });
    session = newSession();
    BackupKinds kinds;
    kinds.kinds[RequestType::incremental] = &mail;
    const Present<BackupKinds> present(kinds);
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();
    EXPECT_TRUE(fs::exists(fresh));
    EXPECT_EQ(namesAtServer(), 1U);
}

// Each time after the journal was asked: within a folder that it has named, and to one that it has not.
TEST_F(Backup, followsWhatMovesAfterTheJournalWasAsked) {
    struct Journal : RequestStep {
        bool walks(baProducerCtx& ctx, baSpec& spec, Rc& result) override {
            const std::uint64_t asked = FoldersRead::now();
            const ChangedObject changes[] = {{u"\\data\\new", u"\\letter", false},
                                             {u"\\data\\new", u"\\paper", false},
                                             {u"\\data\\old", u"\\letter", false},
                                             {u"\\data\\old", u"\\paper", false}};
            fs::rename(folder / "new/letter", folder / "new/answered");
            fs::rename(folder / "new/paper", folder / "else/paper");
            std::vector<ChangedObject> later{{u"\\data\\else", u"\\paper", false}};
            result = baIncrementalOf(ctx, spec, changes, {asked, [&] { return std::exchange(later, {}); }});
            return spec.requestDone = true;
        }
        fs::path folder;
    } journal;
    journal.folder = machine().linuxPath("data");
    machine().write("data/else/other", "stays");
    machine().write("data/new/other", "stays");
    machine().write("data/old/letter", "a letter");
    machine().write("data/old/paper", "a paper");
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();
    for (const char* const name : {"letter", "paper"})
        fs::rename(journal.folder / "old" / name, journal.folder / "new" / name);

    Incremental incremental;
    BackupKinds kinds;
    kinds.kinds[RequestType::incremental] = &incremental;
    kinds.steps.push_back(&journal);
    const Present<BackupKinds> present(kinds);
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();
    const std::multiset<std::string> names = atServer();
    EXPECT_EQ(names.count("/data/new/answered") + names.count("/data/else/paper"), 2U);
    EXPECT_EQ(names.count("/data/old/letter") + names.count("/data/old/paper"), 0U);
}

// The journal was asked before, and has named others beside it.
TEST_F(Backup, keepsOneNameOfALetterThatTheJournalDoesNotName) {
    struct Journal : RequestStep {
        bool walks(baProducerCtx& ctx, baSpec& spec, Rc& result) override {
            const ChangedObject changes[] = {{u"\\box", u"\\mail", false},
                                             {u"\\box\\mail\\cur", u"\\other", false},
                                             {u"\\box\\mail\\new", u"\\other", false}};
            result = baIncrementalOf(ctx, spec, changes,
                                     {FoldersRead::now(), [] { return std::vector<ChangedObject>(); }});
            return spec.requestDone = true;
        }
    } journal;
    struct Mail : Incremental {
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            if (!std::exchange(isRead, true)) {
                fs::rename(folder / "new/letter", folder / "cur/letter");
                std::ofstream(folder.parent_path() / "beside") << "nobody has named it";
            }
            return tlFlushTxnSpec(ctx, spec);
        }
        fs::path folder;
        bool isRead = false;
    } mail;
    mail.folder = machine().linuxPath("box/mail");
    for (const char* const name : {"cur/other", "new/other", "new/letter"})
        machine().write(std::string("box/mail/") + name, name);
    EXPECT_EQ(backUp(u"C:\\box\\mail\\").failed, 0U) << errorLog();

    for (const char* const name : {"cur/other", "new/other"})
        machine().write(std::string("box/mail/") + name, "has changed");
    BackupKinds kinds;
    kinds.kinds[RequestType::incremental] = &mail;
    kinds.steps.push_back(&journal);
    const Present<BackupKinds> present(kinds);
    EXPECT_EQ(backUp(u"C:\\box\\mail\\").failed, 0U) << errorLog();
    const std::multiset<std::string> names = atServer();
    EXPECT_EQ(names.count("/box/mail/cur/letter"), 1U);
    EXPECT_EQ(names.count("/box/mail/new/letter"), 0U);
    EXPECT_EQ(names.count("/box/beside"), 0U);
}

// Nothing is missed where it was, and nothing else has changed where it went. The walk waits meanwhile,
// between both: no more transactions are taken.
TEST_F(Backup, findsANewFileThatMovesToWhereItWasBefore) {
    struct Moves : Incremental {
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            if (!std::exchange(isDone, true)) fs::rename(folder / "z/deep/letter", folder / "a/letter");
            return tlFlushTxnSpec(ctx, spec);
        }
        fs::path folder;
        bool isDone = false;
    } moves;
    moves.folder = machine().linuxPath("data");
    machine().write("data/a/other", "stays");
    machine().write("data/z/deep/other", "stays");
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();

    constexpr int folders = 60, files = 10;
    for (int i = 0; i < folders * files; ++i)
        machine().write("data/m/" + std::to_string(i / files) + '/' + std::to_string(i), "new");
    machine().write("data/z/deep/letter", "a letter");
    StorageSettings settings = server.server().settings();
    settings.txnGroupLimit = files;
    server.server().setSettings(settings);
    session = newSession();
    BackupKinds kinds;
    kinds.kinds[RequestType::incremental] = &moves;
    const Present<BackupKinds> present(kinds);
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();
    EXPECT_EQ(atServer().count("/data/a/letter"), 1U);
}

// The second folder has been taken up, but not read, when the first one ends.
TEST_F(Backup, findsWhatMovesBetweenFoldersThatWereNamed) {
    struct Gate : RequestStep {
        bool walks(baProducerCtx&, baSpec& spec, Rc&) override {
            const bool isFirst = spec.fileSpec.hl.view().ends_with(u"first");
            std::unique_lock lock(mutex);
            isTaken = isTaken || !isFirst;
            changed.notify_all();
            changed.wait(lock, [&] { return isFirst ? isTaken : hasEnded; });
            if (!isFirst) fs::rename(folder / "second/letter", folder / "first/letter");
            return false;
        }
        Rc ends(txnConCtx&, funcSpecInfo&, bool) override {
            const std::lock_guard lock(mutex);
            hasEnded = true;
            changed.notify_all();
            return {};
        }
        fs::path folder;
        std::mutex mutex;
        std::condition_variable changed;
        bool isTaken = false, hasEnded = false;
    } gate;
    gate.folder = machine().linuxPath("data");
    machine().write("data/first/other", "stays");
    machine().write("data/second/letter", "a letter");
    std::vector<baSpec> requests(2);
    const NamedTwice twice{std::make_shared<SentNames>(), true};
    for (std::size_t i = 0; i < requests.size(); ++i) {
        const std::u16string_view operand = i == 0 ? u"C:\\data\\first\\" : u"C:\\data\\second\\";
        ASSERT_EQ(requestFor(operand, RequestType::incremental, requests[i]), Rc());
        requests[i].extras.get<NamedTwice>() = twice;
    }
    BackupKinds kinds;
    kinds.steps.push_back(&gate);
    const Present<BackupKinds> present(kinds);
    constexpr std::int32_t twoProducers = 10;
    EXPECT_EQ(backUp(requests, twoProducers).failed, 0U) << errorLog();
    EXPECT_EQ(atServer().count("/data/first/letter"), 1U);
}

// What lay in one of them may be in none when both are read.
TEST_F(Backup, tellsOfFoldersThatAreExchangedWhileItRuns) {
    struct Exchange : Incremental {
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            if (!std::exchange(isDone, true)) {
                fs::rename(folder / "a", folder / "kept");
                fs::rename(folder / "z", folder / "a");
                fs::rename(folder / "kept", folder / "z");
            }
            return tlFlushTxnSpec(ctx, spec);
        }
        fs::path folder;
        bool isDone = false;
    } exchange;
    exchange.folder = machine().linuxPath("data");
    machine().write("data/a/one", "1");
    machine().write("data/z/two", "other");
    machine().write("data/old", "goes");
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U) << errorLog();

    struct LateClock : Clock {  // both were there long before
        std::uint64_t wall() override { return Clock::wall() + stepsPerSecond; }
    } late;
    const Present<Clock> clock(late);
    fs::remove(exchange.folder / "old");
    machine().write("data/new", "comes");
    BackupKinds kinds;
    kinds.kinds[RequestType::incremental] = &exchange;
    const Present<BackupKinds> present(kinds);
    EXPECT_GT(backUp(u"C:\\data\\").failed, 0U);
    EXPECT_EQ(std::ranges::count(told, Rc(rc::movesOn)), std::ssize(told));
    const std::multiset<std::string> names = atServer();
    EXPECT_GE(names.count("/data/a/one") + names.count("/data/z/one"), 1U);
    EXPECT_GE(names.count("/data/a/two") + names.count("/data/z/two"), 1U);
    EXPECT_EQ(names.count("/data/old"), 0U);
}

class BackupOfSecrets : public Backup {
protected:
    BackupOfSecrets() : Backup("ENCRYPTKEY GENERATE\nENCRYPTIONTYPE AES256\nINCLUDE.ENCRYPT *\n") {}
};

// They tell what the server's copy is like, and that stays as it is.
TEST_F(BackupOfSecrets, keepTheirMarksWhenOnlyAttributesChange) {
    machine().write("data/a", std::string(5000, 'x'));
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 2U);
    const auto stored = [&] {
        StorageTestClient client;
        EXPECT_EQ(client.open(server.commInfo()), Rc());
        attrib_t attrib;
        for (const FoundObject& object : client.find(1, u"\\data\\", u"a"))
            EXPECT_EQ(NetToAttrib(object.info, attrib), Rc());
        return attrib;
    };
    const attrib_t before = stored();
    EXPECT_EQ(before.encrAlg, EncrAlg::aes256);
    EXPECT_NE(before.flags & attribFlag::encrypted, 0U);

    fs::create_hard_link(machine().linuxPath("data/a"), machine().linuxPath("elsewhere"));
    EXPECT_EQ(backUp(u"C:\\data\\").updated, 1U);
    const attrib_t after = stored();
    EXPECT_NE(after.dep.hardLinksHash, before.dep.hardLinksHash);
    EXPECT_EQ(after.flags, before.flags);
    EXPECT_EQ(after.encrAlg, before.encrAlg);
}

// A log file is hardly ever what it was when the walk passed.
TEST_F(Backup, sendsWhatChangedSinceTheWalkWithoutAnAbort) {
    struct Writer : Incremental {
        Rc send(txnConCtx& ctx, txnSpec& spec) override {
            for (const fs::path& path : files) std::ofstream(path, std::ios::app) << "another line\n";
            return tlFlushTxnSpec(ctx, spec);
        }
        std::vector<fs::path> files;
    } writer;
    for (int i = 0; i < 40; ++i) {
        const std::string name = "data/log" + std::to_string(i);
        machine().write(name, "first line\n");
        writer.files.emplace_back(machine().linuxPath(name));
    }
    BackupKinds kinds;
    kinds.kinds[RequestType::incremental] = &writer;
    const Present<BackupKinds> present(kinds);
    std::atomic<int> inserts{0};
    const TestWatch watch(server, [&](const ReceivedVerb& verb, std::uint16_t&) {
        inserts += verb.is<verb::BackInsNormEnhanced>() || verb.is<verb::BackInsEnhanced>();
        return StorageServer::Intervention::none;
    });
    const Result result = backUp(u"C:\\data\\");
    EXPECT_EQ(result.rc, Rc());
    EXPECT_EQ(result.sent, 41U) << errorLog();
    EXPECT_EQ(inserts, 41);
}

// Whatever cuts a run off, a file that got another name is there by one of both.
TEST_F(Backup, givesUpWhatIsGoneWhenAllThatIsNewIsStored) {
    constexpr int files = 60;
    for (int i = 0; i < files; ++i) machine().write("data/old/" + std::to_string(i), std::to_string(i));
    ASSERT_EQ(backUp(u"C:\\data\\").sent, files + 2U);
    fs::rename(machine().linuxPath("data/old"), machine().linuxPath("data/new"));
    StorageSettings settings = server.server().settings();
    settings.txnGroupLimit = 8;
    server.server().setSettings(settings);
    session = newSession();

    std::atomic<int> inserts = 0, deletions = 0;
    std::atomic<bool> isLate = false;
    bool isCutOff = true;
    const TestWatch watch(server, [&](const ReceivedVerb& verb, std::uint16_t& reason) {
        deletions += verb.is<verb::BackDel>();
        if (!verb.is<verb::BackInsNormEnhanced>() && !verb.is<verb::BackInsEnhanced>())
            return StorageServer::Intervention::none;
        isLate = isLate || deletions > 0;
        reason = abortReason::notServed;
        return ++inserts > files / 2 && isCutOff ? StorageServer::Intervention::fail
                                                 : StorageServer::Intervention::none;
    });
    EXPECT_TRUE(backUp(u"C:\\data\\").rc.failed());
    EXPECT_EQ(deletions, 0);
    std::multiset<std::string> stored = atServer();
    for (int i = 0; i < files; ++i) EXPECT_EQ(stored.count("/data/old/" + std::to_string(i)), 1U);

    isCutOff = false;
    session = newSession();
    EXPECT_EQ(backUp(u"C:\\data\\").expired, files + 1U) << errorLog();
    EXPECT_FALSE(isLate);
    stored = atServer();
    for (int i = 0; i < files; ++i) EXPECT_EQ(stored.count("/data/new/" + std::to_string(i)), 1U);
    EXPECT_EQ(stored.count("/data/old/"), 0U);
}

// The first write to a page gives a file its date, and those that follow give it none until the page is on
// the disk.
TEST_F(Backup, missesNothingThatIsWrittenThroughMemory) {
    machine().write("data/mapped", std::string(4096, '0'));
    const int file = open(machine().linuxPath("data/mapped").c_str(), O_RDWR | O_CLOEXEC);
    void* const page = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    ASSERT_NE(page, MAP_FAILED);
    auto* const first = static_cast<volatile char*>(page);
    *first = '1';
    fdatasync(file);
    struct stat before, after;
    fstat(file, &before);
    for (after = before; after.st_ctim.tv_nsec == before.st_ctim.tv_nsec && *first < '9';
         fstat(file, &after)) {
        std::this_thread::sleep_for(20ms);  // a clock may be coarse
        *first = static_cast<char>(*first + 1);
    }
    const bool givesDates = after.st_ctim.tv_nsec != before.st_ctim.tv_nsec;
    EXPECT_EQ(backUp(u"C:\\data\\").failed, 0U);
    std::this_thread::sleep_for(20ms);
    *first = 'x';
    if (givesDates) {  // a file system in memory gives none
        EXPECT_EQ(backUp(u"C:\\data\\").sent, 1U) << errorLog();
    }
    munmap(page, 4096);
    close(file);
}

// What can't be read may still be there.
TEST_F(Backup, expiresNothingThatItCannotSee) {
    for (const char* name : {"data/disk/x", "data/disk/sub/y", "data/other/z", "data/a"})
        machine().write(name, "content");
    EXPECT_EQ(backUp(u"C:\\").rc, Rc());
    const auto stored = atServer();
    EXPECT_EQ(stored.count("/data/disk/sub/y"), 1U);

    // A disk that was mounted there once.
    machine().machine().mounts().remember(machine().linuxPath("data/disk"));
    fs::remove_all(machine().linuxPath("data/disk/sub"));
    fs::remove(machine().linuxPath("data/a"));
    const Result partly = backUp(u"C:\\data\\");
    EXPECT_EQ(partly.expired, 1U);
    EXPECT_EQ(partly.failed, 1U) << engine.shown();
    EXPECT_EQ(atServer().count("/data/disk/sub/y"), 1U);
    EXPECT_EQ(atServer().count("/data/a"), 0U);

    EXPECT_EQ(backUp(u"C:\\nowhere\\").rc, rc::notFound);

    machine().machine().paths().mapDrive(u'C', machine().folder() + "/gone");
    const Result gone = backUp(u"C:\\", RequestType::incremental, [](baSpec& spec) { spec.fullFs = true; });
    EXPECT_TRUE(gone.rc.failed());
    EXPECT_EQ(gone.expired, 0U);
    machine().machine().paths().mapDrive(u'C', machine().folder() + "/C");
    EXPECT_EQ(atServer().size(), stored.size() - 1);
}

TEST_F(Backup, sendsTheDirectoriesAboveAnOperand) {
    machine().write("data/known", "");
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 2U);
    machine().write("data/1/2/3/4/file", "");
    machine().write("data/1/2/3/4/5/other.txt", "");
    EXPECT_EQ(backUp(u"C:\\data\\1\\2\\3\\4\\").rc, Rc());
    EXPECT_EQ(atServer(), (std::multiset<std::string>{"/data/", "/data/known", "/data/1/", "/data/1/2/",
                                                      "/data/1/2/3/", "/data/1/2/3/4/", "/data/1/2/3/4/file",
                                                      "/data/1/2/3/4/5/", "/data/1/2/3/4/5/other.txt"}));
    // A pattern finds files in directories that the server does not know yet.
    machine().write("data/new/deep/b.txt", "");
    machine().write("data/new/deep/b.doc", "");
    EXPECT_EQ(backUp(u"C:\\data\\*.txt").rc, Rc());
    const auto stored = atServer();
    EXPECT_EQ(
        stored.count("/data/new/") + stored.count("/data/new/deep/") + stored.count("/data/new/deep/b.txt"),
        3U);
    EXPECT_EQ(stored.count("/data/new/deep/b.doc"), 0U);
    EXPECT_EQ(stored.size(), 12U);
}

TEST_F(Backup, goesOnAfterNamesThatAreTooLong) {
    machine().write("data/a", "");
    machine().write("data/z/b", "");
    const std::string deep(250, 'd');
    const int before = open(".", O_RDONLY | O_DIRECTORY);
    ASSERT_EQ(chdir(machine().linuxPath("data").c_str()), 0);
    for (int level = 0; level < 26; ++level) {
        ASSERT_EQ(mkdir(deep.c_str(), 0755), 0);
        ASSERT_EQ(chdir(deep.c_str()), 0);
    }
    ASSERT_EQ(fchdir(before), 0);
    close(before);
    const Result result = backUp(u"C:\\data\\");
    EXPECT_EQ(result.rc, Rc());
    EXPECT_EQ(atServer().count("/data/a") + atServer().count("/data/z/b"), 2U);
    EXPECT_EQ(result.failed, 1U) << errorLog();  // the first directory beyond the limit
    EXPECT_NE(errorLog().find("too long"), std::string::npos);
}

// An older one has room for shorter names. One that is too long is told without asking it.
TEST_F(Backup, leavesOutNamesThatTheServerHasNoRoomFor) {
    server.withoutFunctions({ServerFunction::longLowLevel});
    session = newSession();
    machine().write("data/a", "");
    machine().write("data/" + std::string(250, 'n'), "");
    const Result result = backUp(u"C:\\data\\");
    EXPECT_EQ(result.rc, Rc());
    EXPECT_EQ(result.sent, 2U);
    EXPECT_EQ(told, std::vector<Rc>{rc::nameTooLong}) << errorLog();
    EXPECT_EQ(atServer(), (std::multiset<std::string>{"/data/", "/data/a"}));
}

TEST_F(Backup, splitsTransactions) {
    StorageSettings settings = server.server().settings();
    settings.txnGroupLimit = 40;
    server.server().setSettings(settings);
    session = newSession();
    for (int i = 0; i < 101; ++i) machine().write("data/" + std::to_string(i), "x");
    const int before = server.count<verb::EndTxnEnhanced>();
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 102U);
    EXPECT_GE(server.count<verb::EndTxnEnhanced>() - before, 3);
    EXPECT_EQ(atServer().size(), 102U);
}

TEST_F(Backup, survivesALostLine) {
    for (int i = 0; i < 20; ++i) machine().write("data/" + std::to_string(i), "content");
    server.dropLineAt<verb::BackInsNormEnhanced>(7);
    const Result result = backUp(u"C:\\data\\");
    EXPECT_EQ(result.rc, Rc()) << engine.shown();
    EXPECT_EQ(atServer().size(), 21U);
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 0U);
}

TEST_F(Backup, aLostAnswerStoresNothingTwice) {
    for (int i = 0; i < 20; ++i) machine().write("data/" + std::to_string(i), std::string(i * 3000UL, 'x'));
    server.loseNextVote();
    const Result result = backUp(u"C:\\data\\");
    EXPECT_EQ(result.rc, Rc()) << engine.shown();
    EXPECT_EQ(result.failed, 0U);
    StorageTestClient client;
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    EXPECT_EQ(client.find(1, u"*", u"*", ObjState::any).size(), 21U);
}

TEST_F(Backup, tellsTheServerThatItIsAlive) {
    setTestFlag(TEST_CONFIRMINIT, true, 0);
    machine().write("data/a", "content");
    const Result result = backUp(u"C:\\data\\");
    clearTestFlags();
    EXPECT_EQ(result.rc, Rc());
    EXPECT_EQ(result.sent, 2U);
    EXPECT_EQ(server.count<verb::Confirm>(), 1);
}

class BackupWithStatements : public Backup {
protected:
    BackupWithStatements() : Backup("EXCLUDE *.tmp\nEXCLUDE.DIR cache\n") {}
};

TEST_F(BackupWithStatements, leavesOutWhatIsExcluded) {
    machine().write("data/a", "");
    machine().write("data/b.tmp", "");
    machine().write("data/cache/c", "");
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 2U);
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::selective).sent, 2U);
    const Result excluded = backUp(u"C:\\data\\cache\\");
    EXPECT_EQ(excluded.sent + excluded.failed, 0U);
    // Who names such a file learns why it is not sent.
    told.clear();
    EXPECT_EQ(backUp(u"C:\\data\\b.tmp", RequestType::selective).sent, 1U);  // its directory
    EXPECT_EQ(told, (std::vector<Rc>{rc::excludedFromBackup}));
    // What is excluded from now on is expired.
    fs::rename(machine().linuxPath("data/a"), machine().linuxPath("data/a.tmp"));
    EXPECT_EQ(backUp(u"C:\\data\\").expired, 1U);
}

// By date and selective: the server is not asked what it has.
TEST_F(Backup, runsWithoutAComparison) {
    machine().write("data/old", "");
    machine().write("data/new", "");
    const auto year = std::chrono::hours(24 * 365);
    fs::last_write_time(machine().linuxPath("data/old"), fs::file_time_type::clock::now() - 10 * year);
    fs::last_write_time(machine().linuxPath("data"), fs::file_time_type::clock::now() - 10 * year);
    const auto since = [](baSpec& spec) { spec.dateSince = dsDate(2020, 1, 1); };
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::incrByDate, since).sent, 2U);  // and its directory
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::selective).sent, 3U);
    EXPECT_EQ(backUp(u"C:\\data\\o*", RequestType::selective).sent, 2U);
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::relational).rc, rc::notOffered);
}

// A backup that was broken off has sent less than it began with.
TEST_F(Backup, byDateCountsFromTheLastOneThatWasCompleted) {
    const auto wholeDrive = [](baSpec& spec) { spec.fullFs = true; };
    const std::string folder = machine().linuxPath("data");
    const auto longAgo = fs::file_time_type::clock::now() - 24h;
    machine().write("data/a", "");
    for (const std::string& old : {folder + "/a", folder}) fs::last_write_time(old, longAgo);
    ASSERT_EQ(backUp(u"C:\\", RequestType::incremental, wholeDrive).rc, Rc());
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::incrByDate).sent, 0U);

    const auto begins = [&](const dsDate& date) {
        EXPECT_EQ(
            cuFSUpdEnhanced(*session, {.fsID = 1, .actions = fsUpdate::backupStarts, .dateTimeStamp = date}),
            Rc());
    };
    machine().write("data/b", "");
    fs::last_write_time(folder, longAgo);
    // Just after the last one began, so that it may have come too late for that.
    begins(dateFromTime(dateToTime(dateGetCurrent()) - 3600));
    fs::last_write_time(folder + "/b", fs::file_time_type::clock::now() - 1h);
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::incrByDate).sent, 1U);

    fs::last_write_time(folder + "/b", fs::file_time_type::clock::now() + 2h);
    begins(dsDate(2100, 1, 1));
    EXPECT_EQ(backUp(u"C:\\data\\", RequestType::incrByDate).sent, 1U);
}

TEST_F(Backup, rebindsWhatBelongsToAnotherClassNow) {
    machine().write("data/a", "");
    machine().write("data/b", "");
    ASSERT_EQ(backUp(u"C:\\data\\").sent, 3U);
    StorageSettings settings = server.server().settings();
    MgmtClass other = settings.policy.classes.front();
    other.name = u"OTHER";
    other.number = 2;
    settings.policy.classes.push_back(other);
    settings.policy.defaultClassName = other.name;
    settings.policy.defaultClassNumber = other.number;
    settings.policy.defaultClass = other;
    server.server().setSettings(settings);
    session = newSession();
    const Result result = backUp(u"C:\\data\\");
    EXPECT_GE(result.rebound, 2U);
    EXPECT_EQ(result.sent + result.updated, 0U);
}

class BackupWithClass : public Backup {
protected:
    BackupWithClass() : Backup("INCLUDE *.doc LONGER\n") {}
};

// The sessions that send know the classes by the numbers of the one that walks.
TEST_F(BackupWithClass, bindsFilesOnce) {
    StorageSettings settings = server.server().settings();
    MgmtClass longer = settings.policy.classes.front();
    longer.name = u"LONGER";
    longer.number = 7;
    settings.policy.classes.push_back(longer);
    server.server().setSettings(settings);
    session = newSession();
    for (const char* name : {"data/a.doc", "data/b", "data/sub/c.doc"}) machine().write(name, "text");
    EXPECT_EQ(backUp(u"C:\\data\\").sent, 5U);
    const Result again = backUp(u"C:\\data\\");
    EXPECT_EQ(again.sent + again.rebound + again.updated, 0U);
}

// All that is on a drive, but for what changes while it is read.
class BackupOfAll : public Backup {
protected:
    explicit BackupOfAll(const char* options = "")
        : Backup(std::string("EXCLUDE.DIR C:\\storage\nEXCLUDE.DIR C:\\home\nEXCLUDE.DIR C:\\Temp\n")
                     .append(options)) {}
};

TEST_F(BackupOfAll, tellsOfWhatMachineAFileSpaceIs) {
    std::u16string machineType;
    const TestWatch watch(server, [&](const ReceivedVerb& verb, std::uint16_t&) {
        verb::FSUpdEnhanced update;
        if (verb.read(update).ok() && (update.actionVector & fsUpdate::entity))
            machineType = update.entityType.text(TextRules().with(Unicode::byMarker));
        return StorageServer::Intervention::none;
    });
    machine().write("a", "");
    const Result ended = backUp(u"C:\\", RequestType::incremental, [](baSpec& spec) { spec.fullFs = true; });
    EXPECT_EQ(ended.rc, Rc());
    EXPECT_EQ(ended.failed, 0U) << errorLog() << engine.shown();
    EXPECT_EQ(machineType, session->attr.firstPlatform);
}

// Whole file spaces, with each of the ways to hold what the server has.
class BackupOfDrive : public BackupOfAll, public testing::WithParamInterface<const char*> {
protected:
    BackupOfDrive() : BackupOfAll(GetParam()) {}

    Result backUpDrive() {
        return backUp(u"C:\\", RequestType::incremental, [](baSpec& spec) {
            spec.fullFs = spec.procRoot = true;
            spec.subPath = false;
        });
    }
};

TEST_P(BackupOfDrive, findsWhatIsGone) {
    for (const char* name :
         {"a", "b", "one/c", "one/two/d", "one/two/e", "gone/f", "gone/deeper/g", "mounted/h", "mounted/i/j"})
        machine().write(name, name);
    const Result first = backUpDrive();
    EXPECT_EQ(first.rc, Rc()) << errorLog();
    EXPECT_EQ(first.sent, 9U + 6U + 1U);  // with directories and root
    const Result second = backUpDrive();
    EXPECT_EQ(second.sent + second.expired + second.updated + second.rebound + second.failed, 0U)
        << errorLog();

    fs::remove_all(machine().linuxPath("gone"));
    fs::remove_all(machine().linuxPath("one/two/d"));
    fs::remove_all(machine().linuxPath("mounted/i"));
    machine().machine().mounts().remember(machine().linuxPath("mounted"));
    const Result third = backUpDrive();
    EXPECT_EQ(third.expired, 4U + 1U) << errorLog();
    EXPECT_EQ(third.failed, 1U) << errorLog();
    const auto stored = atServer();
    EXPECT_EQ(stored.count("/mounted/i/j") + stored.count("/mounted/h") + stored.count("/one/two/e"), 3U);
    EXPECT_EQ(stored.size(), 16U - 5U);
}

std::string inventoryName(const testing::TestParamInfo<const char*>& info) {
    const char* const names[] = {"byDirectory", "atOnce", "onDisk"};
    return names[info.index];
}
INSTANTIATE_TEST_SUITE_P(
    , BackupOfDrive,
    testing::Values("", "INCLUDE.FS C: MEMORYEFFICIENTBACKUP=NO\n",
                    "MEMORYEFFICIENTBACKUP DISKCACHEMETHOD\nDISKCACHELOCATION C:\\home\n"),
    inventoryName);

// A file that grows whenever it is read.
TEST_F(Backup, copesWithAGrowingFile) {
    struct {
        std::uint8_t serialization;
        bool stored;
    } const cases[] = {{1, false}, {2, false}, {3, true}, {4, true}};
    machine().write("data/steady", "x");
    for (const auto& c : cases) {
        SCOPED_TRACE(int{c.serialization});
        StorageSettings settings = server.server().settings();
        for (MgmtClass& mgmtClass : settings.policy.classes)
            mgmtClass.backup->serialization = c.serialization;
        settings.policy.defaultClass->backup->serialization = c.serialization;
        server.server().setSettings(settings);
        const std::string name = "data/log" + std::to_string(c.serialization);
        // More than all buffers between them hold: the server gets the first verbs while the client still
        // reads.
        constexpr std::size_t largestVerb = 1 << 20;
        machine().write(name, std::string((VerbBufferPool::standardSize + 3) * largestVerb, 'x'));
        server.server().setWatch(
            [path = machine().linuxPath(name)](const ReceivedVerb& verb, std::uint16_t&) {
                if (verb.is<verb::Data>()) std::ofstream(path, std::ios::app) << "another line\n";
                return StorageServer::Intervention::none;
            });
        session = newSession();
        const Result result = backUp(u"C:\\data\\");
        EXPECT_EQ(result.rc, Rc());
        EXPECT_EQ(result.failed, c.stored ? 0U : 1U) << errorLog();
        EXPECT_EQ(atServer().count("/" + name), c.stored ? 1U : 0U);
        fs::remove(machine().linuxPath(name));
    }
    EXPECT_EQ(atServer().count("/data/steady"), 1U);
    EXPECT_EQ(errorLog().find("partly old"), std::string::npos);
}

// Who archives files to get rid of them loses nothing that is not in the archive.
TEST_F(Backup, removesArchivedFilesThatHaveNotChanged) {
    for (const char* name : {"data/done", "data/sub/done too", "data/changed", "data/anew", "data/refused"})
        machine().write(name, "archived");
    for (const char* name : {"data/its second name", "data/sub/its third"})
        fs::create_hard_link(machine().linuxPath("data/done"), machine().linuxPath(name));
    const auto archive = [&](std::u16string_view operand) {
        return backUp(operand, RequestType::archive, [](baSpec& spec) {
            spec.extras.get<ArchiveRequest>().description = u"away";
            spec.extras.get<ArchiveRequest>().deleteFiles = true;
        });
    };
    server.voteAbort(11, 10);
    EXPECT_NE(archive(u"C:\\data\\refused").failed, 0U);
    EXPECT_TRUE(machine().exists("data/refused"));

    server.voteAbort(0, 0);
    server.server().setWatch(
        [path = machine().linuxPath("data/changed")](const ReceivedVerb& verb, std::uint16_t&) {
            if (!verb.is<verb::EndTxnEnhanced>()) return StorageServer::Intervention::none;
            std::ofstream(path, std::ios::app) << " and written to";
            const std::string other = fs::path(path).replace_filename("anew");
            const fs::file_time_type date = fs::last_write_time(other);
            std::ofstream(other + "er") << "new data";  // of the same size
            fs::last_write_time(other + "er", date);
            fs::rename(other + "er", other);
            return StorageServer::Intervention::none;
        });
    session = newSession();
    EXPECT_EQ(archive(u"C:\\data\\").rc, Rc());
    for (const char* name : {"data/done", "data/sub/done too", "data/its second name", "data/sub/its third"})
        EXPECT_FALSE(machine().exists(name)) << name;
    EXPECT_EQ(machine().read("data/anew"), "new data");
    EXPECT_TRUE(machine().read("data/changed").starts_with("archived and written to"));
    EXPECT_NE(errorLog().find("data/changed"), std::string::npos) << errorLog();
}

// A database is written to in its middle.
TEST_F(Backup, tellsOfAFileThatIsNeverTheSame) {
    machine().write("data/db", std::string(6000000, 'x'));
    std::fstream database(machine().linuxPath("data/db"));
    std::atomic<int> inserts{0};
    fs::file_time_type time = fs::last_write_time(machine().linuxPath("data/db"));
    const TestWatch watch(server, [&](const ReceivedVerb& verb, std::uint16_t&) {
        inserts += verb.is<verb::BackInsNormEnhanced>() || verb.is<verb::BackInsEnhanced>();
        if (verb.is<verb::Data>()) {
            database.seekp(0) << "written " << inserts << std::flush;
            fs::last_write_time(machine().linuxPath("data/db"), time += 1s);  // its clock may be coarse
        }
        return StorageServer::Intervention::none;
    });
    const Result result = backUp(u"C:\\data\\");
    EXPECT_EQ(result.rc, Rc());
    EXPECT_EQ(result.failed, 0U) << errorLog();
    EXPECT_GT(inserts, 3);  // it might have been left alone for a while
    EXPECT_EQ(atServer().count("/data/db"), 1U);
    EXPECT_NE(errorLog().find("partly old"), std::string::npos);
}

// --- Data ---

struct DataCase {
    const char* name;
    const char* options;
    bool largeVerbs;
};

class BackupData : public Backup, public testing::WithParamInterface<DataCase> {
protected:
    BackupData()
        : Backup(
              std::string(GetParam().options).append(GetParam().largeVerbs ? "LARGECOMMBUFFERS YES\n" : "")) {
        if (!GetParam().largeVerbs) {
            server.withoutFunctions({ServerFunction::extendedData, ServerFunction::streamMarkers});
            session = newSession();
        }
    }
};

TEST_P(BackupData, comesBackUnchanged) {
    const std::size_t sizes[] = {0, 1, 15, 16, 17, 1024, 32767, 32768, 32769, 300000, 2500000};
    std::mt19937 random(7);
    std::map<std::string, std::string> files;
    for (const std::size_t size : sizes)
        for (const bool compressible : {true, false}) {
            std::string content(size, ' ');
            for (std::size_t i = 0; i < size; ++i)
                content[i] = static_cast<char>(compressible ? "some text "[i % 10] + i / 5000 % 3 : random());
            files[(compressible ? "t" : "r") + std::to_string(size)] = content;
        }
    for (const auto& [name, content] : files) machine().write("data/" + name, content);
    const Result result = backUp(u"C:\\data\\");
    ASSERT_EQ(result.rc, Rc()) << engine.shown();
    ASSERT_EQ(result.sent, files.size() + 1) << errorLog();

    for (const auto& [name, content] : files) {
        SCOPED_TRACE(name);
        const std::u16string windows = pathMap().toWindows(machine().linuxPath("data/" + name));
        const std::vector<std::uint8_t> stream = streamAtServer(u"\\data\\", toUtf16(name));
        const std::u16string target = u"C:\\back\\" + toUtf16(name);
        if (!stream.empty()) {
            EXPECT_EQ(writeStream(target, attribOf(windows), stream), Rc());
        }
        EXPECT_TRUE(machine().read("back/" + name) == content);
    }
}

INSTANTIATE_TEST_SUITE_P(
    , BackupData,
    testing::Values(
        DataCase{"plain", "", true}, DataCase{"smallVerbs", "DISKBUFFSIZE 1023\n", false},
        DataCase{"smallBuffer", "DISKBUFFSIZE 16\n", true},
        DataCase{"compressed", "COMPRESSION YES\nDISKBUFFSIZE 32\n", true},
        DataCase{"compressedIfSmaller", "COMPRESSION YES\nCOMPRESSALWAYS NO\nDISKBUFFSIZE 64\n", true},
        DataCase{"sealed", "ENCRYPTKEY GENERATE\nINCLUDE.ENCRYPT *\nDISKBUFFSIZE 32\n", true},
        DataCase{"enciphered",
                 "ENCRYPTKEY GENERATE\nENCRYPTIONTYPE AES128\nINCLUDE.ENCRYPT *\nDISKBUFFSIZE 32\n", true},
        DataCase{"compressedAndEnciphered",
                 "ENCRYPTKEY GENERATE\nENCRYPTIONTYPE AES256\nINCLUDE.ENCRYPT *\nCOMPRESSION YES\n"
                 "COMPRESSALWAYS NO\nDISKBUFFSIZE 32\n",
                 true},
        DataCase{"compressedSmallVerbs", "COMPRESSION YES\n", false}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace zar
