// Backup sets: the storage server makes one, and the virtual server reads it when the other is gone.
#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <set>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/ebcdic.h"
#include "filedata/codes.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/sign_on.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "storage/test_client.h"
#include "storage/test_clock.h"
#include "storage/test_server.h"
#include "verbs/tables_of_contents.h"
#include "vserver/sets/set_file.h"
#include "vserver/virtual_server.h"
#include "wire/object_set_verbs.h"
#include "wire/server_verbs.h"

namespace zar {
namespace {

constexpr std::u16string_view fsName = u"\\\\pc1\\c$";

class BackupSets : public testing::Test {
protected:
    BackupSets() {
        clientOptions options;
        options.commMethod = CommMethod::tsMem;
        options.nodeName = TestStorageServer::node;
        options.password = Secret(TestStorageServer::password);
        options.commRestartDuration = 0;
        options.useLargeBuffers = true;
        session_ = new_SessionObject(std::make_shared<OptionSet>(options));
    }

    static fileSpec_t everything() {
        fileSpec_t spec = fmNewFileSpec(fsName, u"\\*", u"\\*");
        spec.space.edit().fsCSType = 1;
        return spec;
    }

    // With a server that has one file.
    void signOnTo(TestStorageServer& server) {
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        ASSERT_EQ(client.store(client.addFileSpace(fsName), u"\\", u"f", std::string(600, 'x')), 0);
        ASSERT_EQ(OpenSess(*session_), Rc());
    }

    void makeSet(std::u16string_view path) {
        TestStorageServer server;
        StorageTestClient client;
        ASSERT_EQ(client.open(server.commInfo()), Rc());
        const std::uint32_t fs = client.addFileSpace(fsName);
        clock_.ahead = 24 * 60 * 60;
        EXPECT_EQ(client.store(fs, u"\\", u"docs", "", ObjType::directory), 0);
        for (const auto& [name, content] : contents_)
            EXPECT_EQ(client.store(fs, u"\\docs\\", name, content), 0);
        clock_.ahead = 0;
        EXPECT_EQ(client.store(fs, u"\\docs\\", u"one", contents_.at(u"one")), 0);  // the newer version

        ASSERT_EQ(OpenSess(*session_), Rc());
        const fileSpec_t spec = everything();
        BackupSetFile set;
        ASSERT_EQ(set.begin(path), Rc());
        ASSERT_EQ(set.add(*session_, {.spec = spec, .objType = ObjType::filespace}), Rc());
        ASSERT_EQ(set.add(*session_, {.spec = spec, .objType = ObjType::directory}), Rc());
        ASSERT_EQ(set.add(*session_, {.spec = spec, .objType = ObjType::file, .lastRequested = 1}), Rc());
        ASSERT_EQ(set.commit(), Rc());
        EXPECT_EQ(set.files(), contents_.size());
        EXPECT_TRUE(set.isWhole());
        CloseSess(*session_);
    }

    // What a restore of everything brings, and how it ends.
    Rc read(SetVolumes volumes, std::map<std::u16string, std::string>& found) {
        const std::shared_ptr<SessionObject> reader = scGetObjectSetSession(*session_);
        if (!reader) return rc::refused;
        const fileSpec_t spec = everything();
        if (const Rc rc = cuObjNoQryRestore(*reader, {.spec = spec}); rc.failed()) return rc;
        const ConfirmPolicy questions = answeringVolumes(*reader, volumes);
        ReceivedVerb verb;
        std::string* content = nullptr;
        while (true) {
            if (const Rc rc = reader->receiveVerb(verb); rc.failed()) return rc;
            Rc answered;
            verb::ObjectInsNorm object;
            verb::ExtData data;
            verb::Data small;
            verb::EndObjectNoQueryRestore end;
            if (verb.read(end).ok()) return Rc(end.abortReasonCode);
            if (verb.read(object).ok() && object.objType == ObjType::filespace)
                content = nullptr;  // goes ahead of its objects, and has no data
            else if (verb.read(object).ok())
                content = &found[object.ll.text(TextRules().with(Unicode::byMarker))];
            else if (verb.read(data).ok())
                content->append(data.data.begin(), data.data.end());
            else if (verb.read(small).ok())
                content->append(small.data.begin(), small.data.end());
            else if (verb.is<verb::EndTxn>())
                answered = cuEndTxnResp(*reader, Vote::commit, false);
            else if (verb.is<verb::Confirm>())
                answered = cuConfirmRespNum(*reader, ConfirmAnswer::yes, 1);
            else
                (void)questions.otherQuestions(verb, answered);
            if (answered.failed()) return answered;
            if (const Rc rc = reader->flushVerbs(); rc.failed()) return rc;
        }
    }

    TestProcess process_;
    VirtualServerHost virtualServer_;
    WrongClock clock_;
    std::shared_ptr<SessionObject> session_;
    const std::map<std::u16string, std::string> contents_ = {{u"one", "first"},
                                                             {u"two", std::string(700000, 'x')},
                                                             {u"n\u00e4me", "with a letter"},
                                                             {u"empty", ""}};
};

}  // namespace

TEST_F(BackupSets, haveNoMoreVolumesThanCanBeAskedFor) {
    TestStorageServer server;
    signOnTo(server);
    const fileSpec_t spec = everything();
    BackupSetFile set;
    ASSERT_EQ(set.begin(u"C:\\small", 2), Rc());
    ASSERT_EQ(set.add(*session_, {.spec = spec, .objType = ObjType::file, .lastRequested = 1}), Rc());
    EXPECT_EQ(set.commit(), rc::limitReached);
    EXPECT_FALSE(isBackupSet(u"C:\\small"));
    CloseSess(*session_);
}

// Wherever its last verbs are cut.
TEST_F(BackupSets, takeTheFilesOfAnOlderOneAway) {
    TestStorageServer server;
    signOnTo(server);
    const fileSpec_t spec = everything();
    const auto make = [&](std::uint64_t volumeSize) {
        BackupSetFile set;
        EXPECT_EQ(set.begin(u"C:\\set", volumeSize), Rc());
        EXPECT_EQ(set.takeAll(*session_, std::span(&spec, 1)), Rc());
        EXPECT_EQ(set.commit(), Rc());
        return set.bytes();
    };
    const std::uint64_t size = make(0);
    for (const std::uint64_t rest : {1, 20, 50, 100, 150, 200, 250, 300}) {
        make(size - rest);
        EXPECT_TRUE(psFileExists(u"C:\\set.2")) << rest;
        make(0);
        EXPECT_FALSE(psFileExists(u"C:\\set.2")) << rest;
    }
    CloseSess(*session_);
}

// Killed between any two volumes on their way into place.
TEST_F(BackupSets, areTheOlderOneOrTheNewerOne) {
    TestStorageServer server;
    signOnTo(server);
    const fileSpec_t spec = everything();
    const auto make = [&](std::u16string_view path, std::uint64_t volumeSize) {
        BackupSetFile set;
        EXPECT_EQ(set.begin(path, volumeSize), Rc());
        EXPECT_EQ(set.takeAll(*session_, std::span(&spec, 1)), Rc());
        EXPECT_EQ(set.commit(), Rc());
        return set.bytes();
    };
    const std::uint64_t third = make(u"C:\\set", 0) / 3 + 1;
    make(u"C:\\older", third);
    clock_.ahead = 60;
    make(u"C:\\newer", third);
    const auto fileOf = [&](const std::string& name) { return process_.machine.linuxPath(name); };
    const auto volume = [](const std::string& set, int number) {
        return number == 1 ? set : set + '.' + std::to_string(number);
    };
    const auto copy = [&](const std::string& from, const std::string& to) {
        std::filesystem::copy_file(fileOf(from), fileOf(to),
                                   std::filesystem::copy_options::overwrite_existing);
    };
    for (int placed = 0; placed < 3; ++placed) {
        for (int number = 1; number <= 3; ++number) {
            const bool isPlaced = number > 3 - placed;
            copy(volume(isPlaced ? "newer" : "older", number), volume("set", number));
            if (!isPlaced) copy(volume("newer", number), volume("set", number) + ".unfinished");
        }
        EXPECT_EQ(BackupSetFile::settle(u"C:\\set"), Rc());
        for (int number = 1; number <= 3; ++number) {
            EXPECT_EQ(process_.machine.read(volume("set", number)),
                      process_.machine.read(volume(placed == 0 ? "older" : "newer", number)))
                << placed << " placed, volume " << number;
            EXPECT_FALSE(std::filesystem::exists(fileOf(volume("set", number) + ".unfinished")));
        }
        make(u"C:\\set", third);
    }
    process_.machine.write("notes.unfinished", "somebody's");
    EXPECT_EQ(BackupSetFile::settle(u"C:\\notes"), Rc());
    EXPECT_EQ(process_.machine.read("notes.unfinished"), "somebody's");
    CloseSess(*session_);
}

TEST_F(BackupSets, areReadWithoutTheServerThatMadeThem) {
    makeSet(u"C:\\one.set");
    std::map<std::u16string, std::string> found, wanted = contents_;
    wanted[u"docs"];
    ASSERT_EQ(read({.name = u"C:\\one.set"}, found), Rc());
    EXPECT_EQ(found, wanted);

    found.clear();
    ASSERT_EQ(session_->optionSet->change([](clientOptions& options) {
        options.useLargeBuffers = false;
        return rc::success;
    }),
              Rc());
    ASSERT_EQ(read({.name = u"C:\\one.set"}, found), Rc());
    EXPECT_EQ(found, wanted);

    ServerCorrTable table;
    table.ctSetVolumes({.name = u"C:\\one.set"});
    const std::shared_ptr<SessionObject> reader = scGetObjectSetSession(*session_);
    ASSERT_TRUE(reader);
    ASSERT_EQ(table.ctGetTable(*reader), Rc());
    ASSERT_TRUE(table.ctFindCorrItem(fsName));
    EXPECT_EQ(table.ctGetCount(), 1u);

    SetVolumes volumes{.name = u"C:\\one.set"};
    ASSERT_EQ(cuFSObjSetQry(*reader, {.fsName = u"*", .unicode = Unicode::yes}), Rc());
    {
        AnswerLoop answers(*reader, answeringVolumes(*reader, volumes));
        FileSpaceRecord record;
        for (const std::u16string_view name : {std::u16string_view(), fsName}) {
            ASSERT_EQ(cuGetFSQryResp(answers, *reader, record), Rc());
            EXPECT_EQ(record.fsName, name);
        }
        EXPECT_EQ(cuGetFSQryResp(answers, *reader, record), rc::finished);
    }

    std::vector<ArchiveDescription> descriptions;
    EXPECT_EQ(hlQryUniqueObjDescr(*reader, {}, 0, volumes, descriptions), Rc());
    EXPECT_EQ(descriptions.size(), 1u);
}

// Sets of other servers have a table behind their objects.
TEST_F(BackupSets, stillNameWhatCanNotBeReadAnyMore) {
    makeSet(u"C:\\one.set");
    std::ifstream file(LinuxPath(u"C:\\one.set").c_str(), std::ios::binary);
    std::string bytes{std::istreambuf_iterator<char>(file), {}}, table;
    const auto append = [&](const auto& verb) {
        std::array<std::uint8_t, 4096> room{};
        ASSERT_EQ(writeVerb(verb, room), Rc());
        const ByteView written = VerbView::of(room)->bytes();
        table.append(written.begin(), written.end());
    };
    std::size_t damage = 0, end = 0;
    for (std::size_t at = 0; at < bytes.size();) {
        const std::span all(reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size());
        const VerbView view = *VerbView::of(all.subspan(at));
        verb::ObjectSetTOC entry;
        if (const auto object = readVerb<verb::ObjectInsNorm>(view)) {
            entry.fsName.setWire(object->fsName.wire());
            entry.hl.setWire(object->hl.wire());
            entry.ll.setWire(object->ll.wire());
            entry.dirDelim = object->dirDelim;
            entry.objType = object->objType;
            entry.objId = object->objId;
            std::array<std::uint8_t, 4096> room{};
            ASSERT_EQ(writeVerb(entry, room), Rc());
            append(verb::CRC{{}, 0, utCrc32Update(VerbView::of(room)->bytes(), 0), verb::ObjectSetTOC::code});
            append(entry);
            if (object->ll.text(TextRules().with(Unicode::byMarker)) == u"two") damage = at + 100;
        }
        if (view.is<verb::ObjectSetTOCIndex>()) end = at - verb::CRC::fixedPart;
        at += view.size();
    }
    ASSERT_TRUE(damage != 0 && end != 0);

    const auto contents = [&](Rc ending) {
        std::ofstream(LinuxPath(u"C:\\read.set").c_str(), std::ios::binary) << bytes;
        std::set<std::u16string> names;
        SetVolumes volumes{.name = u"C:\\read.set"};
        const std::shared_ptr<SessionObject> reader = scGetObjectSetSession(*session_);
        const fileSpec_t spec = everything();
        EXPECT_EQ(cuObjectSetContentsQuery(*reader, {.spec = spec}), Rc());
        AnswerLoop answers(*reader, answeringVolumes(*reader, volumes));
        TocEntry entry;
        Rc rc;
        while ((rc = cuGetObjectSetTocResp(answers, *reader, entry)).ok() || rc == rc::attributesUnreadable)
            EXPECT_TRUE(names.insert(entry.object.hl + entry.object.ll).second) << toUtf8(entry.object.ll);
        EXPECT_EQ(rc, ending);
        return names;
    };
    const std::set<std::u16string> whole = contents(rc::finished);
    EXPECT_EQ(whole.size(), contents_.size() + 1);
    bytes[damage] ^= 1;
    EXPECT_EQ(contents(rc::crcMismatch).size(), whole.size() - 1) << "and it is told";
    bytes.insert(end, table);
    EXPECT_EQ(contents(rc::crcMismatch), whole);
    bytes[damage] ^= 1;
    EXPECT_EQ(contents(rc::finished), whole);
}

TEST_F(BackupSets, hideNamesThatACallerCanNotRead) {
    makeSet(u"C:\\one.set");
    constexpr std::streamoff version = 12;
    std::fstream(LinuxPath(u"C:\\one.set").c_str(), std::ios::binary | std::ios::in | std::ios::out)
            .seekp(version)
        << '\2';  // such a set says of each name how it is written
    for (const Unicode unicode : {Unicode::yes, Unicode::no}) {
        SetVolumes volumes{.name = u"C:\\one.set"};
        const std::shared_ptr<SessionObject> reader = scGetObjectSetSession(*session_);
        ASSERT_EQ(cuFSObjSetQry(*reader, {.fsName = u"*", .unicode = unicode}), Rc());
        AnswerLoop answers(*reader, answeringVolumes(*reader, volumes));
        FileSpaceRecord record;
        ASSERT_EQ(cuGetFSQryResp(answers, *reader, record), Rc());
        EXPECT_EQ(cuGetFSQryResp(answers, *reader, record), unicode == Unicode::yes ? Rc() : Rc(2));
        while (cuGetFSQryResp(answers, *reader, record).ok()) continue;
    }
}

// Wherever it was cut; and what is no set, or only a part of one, is never taken for a whole one.
TEST_F(BackupSets, goOnInAnotherFile) {
    makeSet(u"C:\\whole.set");
    std::ifstream file(LinuxPath(u"C:\\whole.set").c_str(), std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    std::map<std::u16string, std::string> whole;
    ASSERT_EQ(read({.name = u"C:\\whole.set"}, whole), Rc());
    for (const std::size_t cut : {std::size_t{2}, std::size_t{50}, std::size_t{2001}, bytes.size() - 300}) {
        std::ofstream(LinuxPath(u"C:\\1").c_str(), std::ios::binary) << bytes.substr(0, cut);
        std::ofstream(LinuxPath(u"C:\\2").c_str(), std::ios::binary) << bytes.substr(cut);
        std::map<std::u16string, std::string> found;
        int asked = 0;
        const auto next = [&](VolumeOrder, SetVolumes& volumes) {
            ++asked;
            volumes.name = u"C:\\2";
            return rc::success;
        };
        EXPECT_EQ(read({.name = u"C:\\1", .next = next}, found), Rc()) << cut;
        EXPECT_EQ(found, whole) << cut;
        EXPECT_EQ(asked, 1) << cut;
        EXPECT_TRUE(read({.name = u"C:\\1"}, found).failed()) << cut;
    }
    std::ofstream(LinuxPath(u"C:\\text").c_str()) << "This is a letter, and no backup set.\n";
    EXPECT_EQ(read({.name = u"C:\\text"}, whole), Rc(253));
}

// --- Tapes ---

namespace {

std::string blockOnTape(const std::string& bytes) {
    const auto size = static_cast<std::uint32_t>(bytes.size());
    const std::string length(reinterpret_cast<const char*>(&size), sizeof size);
    return length + bytes + std::string(size % 2, '\0') + length;
}

void writeTape(std::u16string_view path, std::initializer_list<const char*> labels, const std::string& data,
               std::size_t blockSize) {
    const std::string mark(4, '\0');
    std::ofstream tape(LinuxPath(path).c_str(), std::ios::binary);
    for (const char* const name : labels) {
        std::vector<std::uint8_t> label(80, ' ');
        std::ranges::copy(std::string_view(name), label.begin());
        cvtAsciiToEbcdic(CS_EBCDIC, label);
        tape << blockOnTape({label.begin(), label.end()});
    }
    tape << mark;
    for (std::size_t at = 0; at < data.size(); at += blockSize)
        tape << blockOnTape(data.substr(at, blockSize));
    tape << mark << mark;
}

}  // namespace

TEST_F(BackupSets, lieOnTapes) {
    constexpr Rc volumeFailed{43};
    makeSet(u"C:\\whole.set");
    std::ifstream file(LinuxPath(u"C:\\whole.set").c_str(), std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    std::map<std::u16string, std::string> whole;
    ASSERT_EQ(read({.name = u"C:\\whole.set"}, whole), Rc());
    struct {
        std::initializer_list<const char*> labels;
        std::size_t blockSize;
        Rc result;
    } const tapes[] = {
        {{"VOL1", "HDR1", "HDR20262144", "UHL1"}, 262'144, {}},
        {{"VOL1", "HDR1", "HDR2"}, 32'767, {}},
        {{"VOL1", "HDR1", "HDR2", "EOF1"}, 32'768, volumeFailed},
        {{"VOL1", "HDR2"}, 32'768, volumeFailed},
        {{}, 32'768, volumeFailed},
        {{"VOL1", "HDR1", "HDR2"}, 262'145, volumeFailed},  // no room for such blocks
    };
    for (const auto& [labels, blockSize, result] : tapes) {
        writeTape(u"C:\\tape", labels, bytes, blockSize);
        std::map<std::u16string, std::string> found;
        EXPECT_EQ(read({.name = u"C:\\tape", .media = SetVolumes::Media::tape}, found), result)
            << labels.size() << " labels, blocks of " << blockSize;
        if (result.ok()) {
            EXPECT_EQ(found, whole);
        }
    }
    EXPECT_TRUE(process_.messages.shows("KMQ9850E"));
    std::map<std::u16string, std::string> found;
    EXPECT_EQ(read({.name = u"C:\\away", .media = SetVolumes::Media::tape}, found), volumeFailed);

    // It goes on on another one.
    writeTape(u"C:\\tape", {"VOL1", "HDR1", "HDR2"}, bytes.substr(0, 300'001), 10'000);
    writeTape(u"C:\\tape2", {"VOL1", "HDR1", "HDR2"}, bytes.substr(300'001), 10'000);
    const auto next = [&](VolumeOrder, SetVolumes& volumes) {
        volumes.name = u"C:\\tape2";
        return rc::success;
    };
    EXPECT_EQ(read({.name = u"C:\\tape", .media = SetVolumes::Media::tape, .next = next}, found), Rc());
    EXPECT_EQ(found, whole);
}

}  // namespace zar
