#include "vserver/codec.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

#include "base/codes.h"
#include "options/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/test_server.h"
#include "session/transport/in_process.h"
#include "vserver/lan_free_codec.h"
#include "vserver/object_set_codec.h"
#include "vserver/sign_on_codec.h"
#include "wire/archive_verbs.h"
#include "wire/backup_verbs.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

// Both ends on one thread: what one sends the other finds waiting.
class VirtualServerCodec : public testing::Test {
protected:
    VirtualServerCodec() : VirtualServerCodec(connectInProcess()) {}
    explicit VirtualServerCodec(TransportPair pair)
        : client_(CommMethod::tsMem, std::move(pair.client)),
          line_(CommMethod::tsMem, std::move(pair.server)),
          session_(line_) {
        EXPECT_EQ(session_.sessInit(), Rc());
        session_.sessSetOpened();
    }

    // What the session has sent.
    std::vector<std::uint8_t> sent() {
        ReceivedVerb verb;
        EXPECT_EQ(session_.flushVerbs(), Rc());
        EXPECT_EQ(client_.receiveVerb(verb), Rc());
        const ByteView bytes = verb.empty() ? ByteView() : verb.view().bytes();
        return {bytes.begin(), bytes.end()};
    }
    // What the client sends, as the session's loop receives it.
    template <class Verb>
    const ReceivedVerb& request(const Verb& verb, Unicode unicode = Unicode::no) {
        EXPECT_EQ(send(client_, verb, unicode), Rc());
        EXPECT_EQ(client_.flushVerbs(), Rc());
        EXPECT_EQ(session_.receiveVerb(request_), Rc());
        return request_;
    }

    TestProcess process_;
    CommObject client_, line_;
    QzcVirtualServerSession session_;
    ReceivedVerb request_;
};

PolicySet policyWith(const char16_t* name, bool backup) {
    PolicySet set;
    MgmtClass& mgmtClass = set.classes.emplace_back();
    mgmtClass.name = name;
    mgmtClass.number = 7;
    if (backup) mgmtClass.backup.emplace().number = 3;
    return set;
}

}  // namespace

TEST_F(VirtualServerCodec, answersHaveTheBytesOfTheProtocol) {
    ASSERT_EQ(vscuSendIdentifyResp(session_), Rc());
    EXPECT_EQ(sent().size(), 75u);
    ASSERT_EQ(vsuSendSignOnEnhancedResp(session_, 0), Rc());
    EXPECT_EQ(sent().size(), 193u);
    ASSERT_EQ(vscuSendAdmCmdResp(session_, u"abc"), Rc());
    EXPECT_EQ(sent(), (std::vector<std::uint8_t>{0, 10, 0xF1, 0xA5, 1, 0, 3, 'a', 'b', 'c'}));
    ASSERT_EQ(vscuSendAdmCmdResp(session_, std::uint16_t{300}), Rc());
    EXPECT_EQ(sent(), (std::vector<std::uint8_t>{0, 11, 0xF1, 0xA5, 255, 1, 44, 0, 0, 0, 0}));
    ASSERT_EQ(vscuSendEndTxnResp(session_, 0), Rc());
    EXPECT_EQ(sent(), (std::vector<std::uint8_t>{0, 6, 0x13, 0xA5, 1, 0}));
}

TEST_F(VirtualServerCodec, eachNameSaysWhetherItIsUnicode) {
    verb::BackQry question;
    const std::uint8_t plain[] = {'a', 0x18, 0x19};
    question.hl = u"\\\u00E4\u65E5\\";
    question.ll.setWire(plain);
    Parsed<verb::BackQry> query;
    const TextRules rules = session_.textRules().with(Unicode::byMarker);
    ASSERT_EQ(query.read(request(question, Unicode::yes), rules), Rc());
    EXPECT_EQ(query.text(query->hl), u"\\\u00E4\u65E5\\");
    EXPECT_EQ(query.text(query->ll), u"a*?");

    Parsed<verb::BackDel> other;
    EXPECT_EQ(other.read(request_, rules), rc::outOfSequence);

    verb::ObjectNoQueryRestore restore;
    restore.objType = ObjType::nqrFilesAndDirs;
    restore.fsName = u"C:";
    const std::u16string longName(65, u'N');
    Parsed<verb::ObjectNoQueryRestore> wanted;
    ASSERT_EQ(vscuGetObjectNoQueryRestoreRequest(session_, request(restore), wanted), Rc());
    EXPECT_EQ(wanted->objType, ObjType::filesAndDirs);
    restore.node = std::u16string_view(longName);
    EXPECT_EQ(vscuGetObjectNoQueryRestoreRequest(session_, request(restore), wanted), rc::outOfSequence);
}

TEST_F(VirtualServerCodec, anInsertWithoutAClassGoesToTheServer) {
    verb::BackInsNorm insert;
    insert.mgmtClassName = u"GOLD";
    const ReceivedVerb& named = request(insert);
    const PolicySet gold = policyWith(u"GOLD", true), groupless = policyWith(u"GOLD", false),
                    silver = policyWith(u"SILVER", true);
    const struct {
        const PolicySet* policy;
        bool known;
    } cases[] = {{&gold, true}, {&groupless, false}, {&silver, false}, {nullptr, false}};
    for (const auto& c : cases) {
        InsertBinding binding;
        ASSERT_EQ(vscuReadMCFromVerb(session_, named, c.policy, binding), Rc());
        EXPECT_EQ(binding.known, c.known);
        EXPECT_EQ(binding.mgmtClass, c.known ? 7u : 0u);
        EXPECT_EQ(binding.copyGroup, c.known ? 3u : 0u);
    }
    InsertBinding binding;
    verb::ArchIns archive;
    archive.mgmtClass = 8;
    archive.copyGroup = 9;
    ASSERT_EQ(vscuReadMCFromVerb(session_, request(archive), nullptr, binding), Rc());
    EXPECT_TRUE(binding.known && binding.archive && binding.mgmtClass == 8 && binding.copyGroup == 9);
    ASSERT_EQ(vscuReadMCFromVerb(session_, request(verb::ConfirmResp()), nullptr, binding), Rc());
    EXPECT_FALSE(binding.known);
}

TEST_F(VirtualServerCodec, aRestoreIsSentThroughTheAgent) {
    constexpr std::uint32_t most = std::numeric_limits<std::uint32_t>::max();
    const struct {
        std::uint32_t before;
        bool keep;
        std::uint32_t after;
    } cases[] = {{25600, false, 25600 * 1024}, {25600, true, 25600}, {most / 2, false, most}};
    for (const auto& c : cases) {
        verb::NoQueryRestore restore;
        restore.maxTxnByteLimit = c.before;
        restore.qualifier.hl = u"\\dir\\";
        restore.qualifier.ll = u"*";
        (void)request(restore);
        ASSERT_EQ(vscuInsertRestInfoIntoVerb(session_, request_, {2, u"agnt", c.keep}), Rc());
        verb::NoQueryRestore changed;
        ASSERT_EQ(request_.read(changed), Rc());
        EXPECT_EQ(changed.maxTxnByteLimit, c.after);
        EXPECT_EQ(changed.processLAN, 2);
        EXPECT_EQ(changed.stAgentName.text(TextRules()), u"AGNT");
        EXPECT_EQ(changed.qualifier.hl.text(TextRules()), u"\\dir\\");
        RestartInfo info;
        ASSERT_EQ(vscuReadRestInfoFromVerb(request_, info), Rc());
        EXPECT_EQ(info.processLAN, 2);
    }
}

TEST_F(VirtualServerCodec, whatIsCalledOutOfTurnNeverReachesTheConnection) {
    QzcVirtualServerSession fresh(line_);
    EXPECT_EQ(vscuSendPing(fresh), rc::outOfSequence);
    EXPECT_EQ(fresh.state(), SessState::sTRANSERR);
    EXPECT_EQ(fresh.sessClose(), rc::outOfSequence);
    EXPECT_EQ(fresh.sessInit(), Rc());
    EXPECT_EQ(fresh.sessClose(), Rc());
    EXPECT_TRUE(line_.isOpen());

    EXPECT_EQ(session_.sessAbort(), Rc());
    ReceivedVerb verb;
    EXPECT_EQ(session_.receiveVerb(verb), rc::refused);
    EXPECT_EQ(vscuSendPing(session_), rc::commEnded);  // there is no buffer any more
    EXPECT_EQ(session_.sessClose(), Rc());
    EXPECT_EQ(session_.state(), SessState::sInit);
}

}  // namespace zar
