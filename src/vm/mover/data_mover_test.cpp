// The data mover over libraries that answer as tests want: none of it may become a success, or harm.
#include "vm/mover/data_mover.h"
#include "vm/mover/codes.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "base/codes.h"
#include "base/current.h"
#include "filedata/codes.h"
#include "options/codes.h"
#include "system/codes.h"
#include "vm/mover/client_api.h"

namespace zar {
namespace {

// What the library answers, and which functions were called.
struct Answers {
    std::uint16_t level = 4;
    std::int16_t sending = 0, ending = 0, next = apiRc::finished, object = 0;
    std::uint16_t reason = 0, objectLimit = 4000, infoLength = 0;
    std::uint32_t received = 0;
    int setUps = 0, cleanUps = 0, votes = 0, unreadable = 0, endedRestores = 0;
    const char* missing = "";
} answers;

std::int16_t fine() {
    return 0;
}
std::int16_t version(ApiVersion* its) {
    *its = {2, 7, 1, answers.level, 0, {}};
    return 0;
}
std::int16_t setUp(std::uint32_t, const ApiSetUp*) {
    ++answers.setUps;
    return 0;
}
std::int16_t cleanUp(std::uint32_t) {
    ++answers.cleanUps;
    return 0;
}
std::int16_t open(std::uint32_t* handle, const ApiOpen*, ApiOpenResult*) {
    *handle = 1;
    return 0;
}
std::int16_t sessionInfo(std::uint32_t, ApiSessionInfo* info) {
    info->objectLimit = answers.objectLimit;
    std::memset(info->defaultClass, 'C', sizeof info->defaultClass);  // without an end
    return 0;
}
std::int16_t send(std::uint32_t, ApiData*) {
    return answers.sending;
}
std::int16_t vote(const ApiVote*, ApiVoteResult* result) {
    ++answers.votes;
    result->reason = answers.reason;
    return answers.ending;
}
std::int16_t next(std::uint32_t, ApiData* data) {
    if (answers.unreadable > 0) {
        --answers.unreadable;
        return static_cast<std::int16_t>(rc::attributesUnreadable.number());
    }
    if (data->length == sizeof(ApiBackup)) {
        auto& answer = *static_cast<ApiBackup*>(data->bytes);
        std::memset(data->bytes, 'x', sizeof answer);
        answer.infoLength = answers.infoLength;
    } else if (data->length == sizeof(ApiFileSpaceAnswer)) {
        auto& answer = *static_cast<ApiFileSpaceAnswer*>(data->bytes);
        std::memset(data->bytes, 'x', sizeof answer);
        answer.infoLength = answers.infoLength;
    }
    return answers.next;
}
std::int16_t receive(std::uint32_t, ApiData* data) {
    data->done = answers.received;
    return apiRc::moreData;
}
std::int16_t nextObject(std::uint32_t, const ApiNumber*, ApiData*) {
    return answers.object;
}
std::int16_t endRestore(const ApiHandle*, ApiReceived*) {
    ++answers.endedRestores;
    return 0;
}
std::int16_t text(std::uint32_t, std::int16_t, char* room) {
    room[0] = 0;
    return 0;
}

class DataMover : public ::testing::Test {
protected:
    DataMover() {
        answers = {};
        put();
    }
    void put() {
        functions_.clear();
#define ZAR_SLOT(name, ...) add(#name);
        ZAR_API_FUNCTIONS(ZAR_SLOT)
#undef ZAR_SLOT
        library_.reset();
        library_.emplace(zarApiFunctionTable::libraryName, functions_);
    }
    void add(const char* name) {
        const std::string_view is = name;
        if (is == answers.missing) return;
        functions_.push_back(is == "zarQueryApiVersionEx" ? exported(name, version)
                             : is == "zarSetUp"           ? exported(name, setUp)
                             : is == "zarCleanUp"         ? exported(name, cleanUp)
                             : is == "zarInitEx"          ? exported(name, open)
                             : is == "zarQuerySessInfo"   ? exported(name, sessionInfo)
                             : is == "zarSendData"        ? exported(name, send)
                             : is == "zarEndTxnEx"        ? exported(name, vote)
                             : is == "zarGetNextQObj"     ? exported(name, next)
                             : is == "zarGetData"         ? exported(name, receive)
                             : is == "zarGetObj"          ? exported(name, nextObject)
                             : is == "zarEndGetDataEx"    ? exported(name, endRestore)
                             : is == "zarRCMsg"           ? exported(name, text)
                                                          : exported(name, fine));
    }
    Rc use() {
        return vmAPISendData::initDataMoverAPI(u"", u"", u"", u"");
    }
    void begin(vmAPISendData& api) {
        ASSERT_EQ(use(), Rc());
        const Secret none;
        ASSERT_EQ(api.startSession({{}, {}, none, {}, none, {}, {}}), Rc());
    }

    std::vector<LibraryFunction> functions_;
    std::optional<LibraryInPlace> library_;
    LoadedClientApi loaded_;
    Present<LoadedClientApi> present_{loaded_};
};

TEST_F(DataMover, setsTheLibraryUpOnceForAllItsUsers) {
    for (int i = 0; i < 3; ++i) EXPECT_EQ(use(), Rc());
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(answers.cleanUps, 0);
        EXPECT_EQ(vmAPISendData::termDataMoverAPI(), Rc());
    }
    EXPECT_EQ(vmAPISendData::termDataMoverAPI(), Rc());
    EXPECT_EQ(answers.setUps, 1);
    EXPECT_EQ(answers.cleanUps, 1);
    EXPECT_EQ(use(), Rc());  // and begins anew
}

TEST_F(DataMover, refusesLibrariesThatLackSomething) {
    answers.level = 3;
    EXPECT_EQ(use(), rc::apiTooOld);
    answers.level = 4;
    answers.missing = "zarAddPGScan";
    put();
    EXPECT_EQ(use(), rc::libraryMissing);
    answers.missing = "";
    put();
    EXPECT_EQ(use(), Rc());
}

TEST_F(DataMover, endsAnAbortedTransactionOnceAndKeepsTheReason) {
    vmAPISendData api;
    begin(api);
    const std::uint8_t bytes[10]{};
    for (const auto& [ending, reason, result] : {std::tuple(apiRc::checkReason, 11, Rc(11)),
                                                 std::tuple(std::int16_t{0}, 0, Rc(apiRc::serverAbort))}) {
        answers.sending = apiRc::serverAbort;
        answers.ending = ending;
        answers.reason = static_cast<std::uint16_t>(reason);
        answers.votes = 0;
        EXPECT_EQ(api.beginTxn(), Rc());
        EXPECT_EQ(api.sendData(bytes), result);
        EXPECT_EQ(api.termSendData(), result);
        EXPECT_EQ(api.endTxn(), result);
        EXPECT_EQ(answers.votes, 1);
        answers.sending = answers.ending = 0;
        EXPECT_EQ(api.beginTxn(), Rc());
        EXPECT_EQ(api.endTxn(), Rc());
    }
}

TEST_F(DataMover, doesAgainWhatALostLineHasCutOff) {
    constexpr std::int16_t lost = -50;
    vmAPISendData api;
    begin(api);
    int works = 0, reopened = 0;
    const auto work = [&] {
        ++works;
        return Rc();
    };
    answers.ending = lost;
    EXPECT_EQ(api.inTransaction(work), Rc(lost));  // nobody can open it again
    EXPECT_EQ(works, 1);

    api.reopensBy([&] {
        if (++reopened == 2) answers.ending = 0;
        answers.next = apiRc::finished;
        return Rc();
    });
    EXPECT_EQ(api.inTransaction(work), Rc());
    EXPECT_EQ(works, 4);
    answers.next = lost;
    std::vector<vmQueryEntry> found;
    EXPECT_EQ(api.queryAll({.name = {u"\\VMFULL-web", u"\\FULL", u"\\web"}}, found), Rc());
    EXPECT_EQ(reopened, 3);

    answers.ending = lost;  // for good
    api.reopensBy([] { return rc::refused; });
    EXPECT_EQ(api.inTransaction(work), Rc(lost));
}

TEST_F(DataMover, leavesNoRestoreOpenThatHasNoData) {
    vmAPISendData api;
    begin(api);
    answers.object = -50;
    EXPECT_EQ(api.initGetData(1), Rc(-50));
    EXPECT_EQ(answers.endedRestores, 1);
    answers.object = apiRc::moreData;
    EXPECT_EQ(api.initGetData(1), Rc());
    EXPECT_EQ(answers.endedRestores, 1) << "it has only begun";
}

TEST_F(DataMover, survivesOddAnswers) {
    vmAPISendData api;
    begin(api);
    std::uint16_t most = 0;
    for (const auto& [limit, used] : {std::pair(0, 1), {4000, 256}, {65535, 256}}) {
        answers.objectLimit = static_cast<std::uint16_t>(limit);
        EXPECT_EQ(api.getMaxObjPerTxn(most), Rc());
        EXPECT_EQ(most, used);
    }
    std::u16string mgmtClass;
    EXPECT_EQ(api.GetDefaultMCName(mgmtClass), Rc());
    EXPECT_EQ(mgmtClass.size(), 31u);

    const VmObjectName name{u"\\VMFULL-web", u"\\FULL", u"\\web"};
    std::vector<vmQueryEntry> found;
    answers.next = apiRc::moreData;
    answers.infoLength = 65535;
    for (const std::uint8_t type : {apiQuery::backups, apiQuery::fileSpaces})
        EXPECT_EQ(api.queryAll({.type = type, .name = name}, found), rc::unexpected);
    answers.unreadable = 2;
    answers.next = apiRc::finished;
    EXPECT_EQ(api.queryAll({.name = name}, found), Rc()) << "what others have stored hides nothing";
    EXPECT_EQ(answers.unreadable, 0);
    answers.next = -50;
    EXPECT_EQ(api.queryAll({.name = name}, found), Rc(-50));
    EXPECT_TRUE(found.empty());
    answers.next = 0;  // neither an object nor the end
    EXPECT_NE(api.queryAll({.name = name}, found), Rc());

    std::uint8_t room[16];
    std::uint32_t count = 0;
    answers.received = 65535;
    EXPECT_EQ(api.getData(room, count), rc::outOfSequence);
    const VmObjectName tooLong{u"\\VMFULL-web", std::u16string(2000, u'h'), u"\\web"};
    EXPECT_EQ(api.initSendData({.name = tooLong}), rc::nameTooLong);
    EXPECT_EQ(api.openGroup({.step = static_cast<vmAPISendData::GroupStep>(6), .name = name}), rc::refused);
}

}  // namespace
}  // namespace zar
