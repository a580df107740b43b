// What a restore that the server works through brings, whatever happens meanwhile and whatever the clock
// says.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "platform/text/text.h"
#include "storage/catalogue/catalogue.h"
#include "storage/test_clock.h"
#include "storage/test_store.h"
#include "storage/verbs/streamed_restores.h"

namespace zar {
namespace {

class Moments : public ServedStore {
protected:
    static constexpr std::uint8_t goesOn = 1;

    verb::NoQueryRestoreEnh request() const {
        verb::NoQueryRestoreEnh request;
        request.fsID = fs;
        request.objType = ObjType::file;
        request.owner.setWire(anyName);
        request.qualifier.hl.setWire(anyName);
        request.qualifier.ll.setWire(anyName);
        return request;
    }
    // It has begun, and its client is gone.
    dsDate interrupted() {
        StorageTestClient other;
        EXPECT_EQ(other.open(server.commInfo()), Rc());
        EXPECT_EQ(send(other.line, request()), Rc());
        EXPECT_EQ(other.line.flushVerbs(), Rc());
        Received<verb::RestoreObjectInfo> info;
        EXPECT_EQ(receive(other.line, info), Rc());
        return info->timeStamp;
    }
    // The contents by names; "missing" for what is only named.
    std::map<std::string, std::string> restored(const dsDate& begun = {}) {
        verb::NoQueryRestoreEnh question = request();
        question.timeStamp = begun;
        question.restart = begun.isZero() ? 0 : goesOn;
        question.maxTxnByteLimit = begun.isZero() ? 4096 : 0;  // or it would take the other one's place
        EXPECT_EQ(send(client.line, question), Rc());
        EXPECT_EQ(client.line.flushVerbs(), Rc());
        std::map<std::string, std::string> found;
        std::string* last = nullptr;
        for (ReceivedVerb verb; client.line.receiveVerb(verb).ok();) {
            verb::BackInsNormEnhanced object;
            verb::EndObjData end;
            verb::EndNoQueryRestore over;
            if (verb.read(object).ok())
                last = &found[toUtf8(object.ll.text(TextRules().with(Unicode::byMarker)))];
            else if (verb.read(end).ok() && end.abortReasonCode != 0)
                *last = "missing";
            else if (verb.is<verb::Data>() || verb.is<verb::ExtData>())
                last->append(verb.view().body().begin(), verb.view().body().end());
            if (verb.is<verb::EndTxn>()) {
                EXPECT_EQ(send(client.line, verb::EndTxnResp()), Rc());
                EXPECT_EQ(client.line.flushVerbs(), Rc());
            }
            if (verb.read(over).ok()) {
                reason = over.abortReasonCode;
                break;
            }
        }
        return found;
    }
    void changeCatalogue(const char* statement) {
        ObjectCatalogue catalogue;
        ASSERT_EQ(catalogue.open(std::u16string(TestStorageServer::directory) + u"\\catalogue.db"), Rc());
        ASSERT_EQ(catalogue.sql().run(statement), Rc());
    }
    // What is to be done to an image that was made when the next version was to get the number `from`, to
    // bring it to that of `to`.
    std::vector<std::string> since(std::uint64_t from, std::uint64_t to, std::uint8_t action) {
        verb::PITReconQry question;
        question.fsID = fs;
        question.objType = ObjType::file;
        question.action = action;
        question.fromNumber = from;
        question.toNumber = to;
        EXPECT_EQ(client.begin(), Rc());
        EXPECT_EQ(send(client.line, question), Rc());
        std::vector<std::string> names;
        client.answers([&](const ReceivedVerb& verb) {
            verb::PITReconQryRespEnh answer;
            EXPECT_EQ(verb.read(answer), Rc());
            number = answer.objId;
            names.push_back(toUtf8(answer.ll.text(TextRules().with(Unicode::byMarker))));
        });
        return names;
    }
    std::uint64_t nextNumber() {
        (void)since(0, 0, reconcileAction::number);
        return number;
    }
    using Contents = std::map<std::string, std::string>;
    int reason = 0;
    std::uint64_t number = 0;  // that the last answer had
};

TEST_F(Moments, areKeptWhateverIsStoredAndDeletedMeanwhile) {
    server.server().setSettings(settingsWith(process.machine, "CLASS LAST 1 0 0 0 DEFAULT\n"));
    ASSERT_EQ(client.open(server.commInfo()), Rc());
    for (const std::u16string_view name : {u"changed", u"expired", u"deleted", u"same"})
        ASSERT_EQ(client.store(fs, u"\\", name, "old"), 0);
    const dsDate first = interrupted();
    ASSERT_EQ(client.store(fs, u"\\", u"changed", "new"), 0);
    ASSERT_EQ(client.store(fs, u"\\", u"later", "new"), 0);
    ASSERT_EQ(client.expire(fs, u"\\", u"expired"), 0);
    verb::ObjectDel remove;
    remove.versId = client.find(fs, u"\\", u"deleted").at(0).id;
    ASSERT_EQ(client.change(remove), 0);

    // One that begins now sees nothing of all that.
    const Contents now = {{"changed", "new"}, {"later", "new"}, {"same", "old"}};
    EXPECT_EQ(restored(), now);
    EXPECT_EQ(restored(first),
              Contents({{"changed", "old"}, {"expired", "old"}, {"deleted", "missing"}, {"same", "old"}}));

    verb::FSDel empty;
    empty.fsID = fs;
    empty.repository = Repository::backup;
    ASSERT_EQ(client.change(empty), 0);
    EXPECT_EQ(restored(first), Contents());
    EXPECT_NE(reason, 0) << "what is gone was left out without a word";
}

TEST_F(Moments, areSoManyForEachNode) {
    ObjectCatalogue catalogue;
    ASSERT_EQ(catalogue.open(std::u16string(TestStorageServer::directory) + u"\\catalogue.db"), Rc());
    constexpr std::int64_t greedy = 100, other = 101;
    StreamedRestores restores;
    const Seconds first = restores.begin(catalogue, other, fs, {}, 1)->started;
    Seconds last = 0;
    for (std::uint8_t i = 0; i < 250; ++i) last = restores.begin(catalogue, greedy, fs, {&i, 1}, 1)->started;
    std::vector<StreamedRestores::Interrupted> kept;
    ASSERT_EQ(restores.list(catalogue, greedy, kept), Rc());
    EXPECT_EQ(kept.size(), 100u);
    EXPECT_EQ(std::ranges::count(kept, last, &StreamedRestores::Interrupted::started), 1);
    EXPECT_NE(restores.find(catalogue, other, first), nullptr);
}

TEST_F(Moments, leaveDatesAlone) {
    ASSERT_EQ(client.store(fs, u"\\", u"a", "first"), 0);
    for (int i = 0; i < 30; ++i) {
        ASSERT_EQ(client.store(fs, u"\\", formatText(u"%d", i), "x"), 0);
        (void)interrupted();
    }
    ASSERT_EQ(client.store(fs, u"\\", u"a", "second"), 0);
    const Seconds now = secondsNow();
    ObjectCatalogue catalogue;
    ASSERT_EQ(catalogue.open(std::u16string(TestStorageServer::directory) + u"\\catalogue.db"), Rc());
    Rc rc;
    EXPECT_LE(catalogue.sql().value(rc, "SELECT max(max(inserted), max(ended)) FROM versions"), now);
}

TEST_F(Moments, bringTheNewestAlsoWithTheClockBehind) {
    ASSERT_EQ(client.store(fs, u"\\", u"a", "old"), 0);
    ASSERT_EQ(client.store(fs, u"\\", u"gone", "old"), 0);
    ASSERT_EQ(client.store(fs, u"\\", u"a", "new"), 0);
    ASSERT_EQ(client.expire(fs, u"\\", u"gone"), 0);
    changeCatalogue("UPDATE versions SET inserted = inserted + 9000000, ended = ended + 9000000");
    EXPECT_EQ(restored(), Contents({{"a", "new"}}));
}

TEST_F(Moments, tellWhatCameAfterAnImageWithAnyClock) {
    WrongClock clock;
    for (const std::int64_t hours : {0, -2, 2, -9000, 9000}) {
        SCOPED_TRACE(hours);
        clock.ahead = 0;
        for (const std::u16string_view name : {u"back", u"changed", u"gone", u"same"})
            ASSERT_EQ(client.store(fs, u"\\", name, "old"), 0);
        const std::uint64_t image = nextNumber();
        clock.ahead = hours * 3600;
        ASSERT_EQ(client.store(fs, u"\\", u"changed", "new"), 0);
        verb::BackUpd confirm;
        confirm.fsID = fs;
        confirm.objType = ObjType::file;
        confirm.hl = std::u16string_view(u"\\");
        confirm.ll = std::u16string_view(u"back");
        ASSERT_EQ(client.change(confirm), 0);
        ASSERT_EQ(client.expire(fs, u"\\", u"gone"), 0);
        const std::uint64_t now = nextNumber();
        using Names = std::vector<std::string>;
        EXPECT_EQ(since(image, now, reconcileAction::restore), (Names{"back", "changed"}));
        EXPECT_EQ(since(image, now, reconcileAction::remove), Names{"gone"});
    }
}

// Somebody has written such rows into the catalogue.
TEST_F(Moments, bringTheOthersWhereAnObjectFitsIntoNoVerb) {
    for (const std::u16string_view name : {u"a", u"long", u"owner", u"z"})
        ASSERT_EQ(client.store(fs, u"\\", name, "x"), 0);
    ASSERT_EQ(client.store(fs, u"\\deep\\", u"below", "x"), 0);
    changeCatalogue(
        "UPDATE versions SET name = name || hex(zeroblob(35000)) WHERE shortName = CAST('long' AS BLOB)");
    changeCatalogue("UPDATE versions SET owner = zeroblob(70000) WHERE shortName = CAST('owner' AS BLOB)");
    changeCatalogue(
        "UPDATE directories SET path = CAST(path || hex(zeroblob(35000)) AS BLOB) WHERE length(path) > 12");
    const Contents found = restored();
    EXPECT_EQ(found.size(), 5u);
    EXPECT_TRUE(found.contains("z"));
    EXPECT_EQ(reason, 0);

    // Questions name each of them, the damaged ones without attributes.
    verb::BackQryEnhanced3 question;
    question.fsID = fs;
    question.objType = ObjType::file;
    question.objState = ObjState::active;
    question.hl.setWire(anyName);
    question.ll.setWire(anyName);
    ASSERT_EQ(client.begin(), Rc());
    ASSERT_EQ(send(client.line, question), Rc());
    int damaged = 0, all = 0;
    client.answers([&](const ReceivedVerb& verb) {
        verb::BackQryRespEnhanced3 answer;
        EXPECT_EQ(verb.read(answer), Rc());
        damaged += answer.objInfo.empty();
        ++all;
    });
    EXPECT_EQ(all, 5);
    EXPECT_EQ(damaged, 3);
}

}  // namespace
}  // namespace zar
