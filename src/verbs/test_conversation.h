// A signed-on session, and a server that keeps the verbs it gets and answers questions as the
// test has laid out.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <initializer_list>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "base/text/format.h"
#include "base/trace/trace_flags.h"
#include "session/codes.h"
#include "session/session_check.h"
#include "session/sign_on/sign_on.h"
#include "session/test_peer.h"
#include "wire/archive_verbs.h"
#include "wire/backup_verbs.h"
#include "wire/data_verbs.h"
#include "wire/filespace_verbs.h"
#include "wire/object_set_verbs.h"
#include "wire/query_verbs.h"
#include "wire/remote_op_verbs.h"
#include "wire/restore_verbs.h"

namespace zar {

// Digits of a verb's bytes, with spaces between its fields.
inline std::string hex(std::string_view fields) {
    std::string digits;
    for (const char c : fields)
        if (c != ' ') digits += c;
    return digits;
}

inline std::string wire(const TextValue& text) {
    const ByteView bytes = text.wire();
    return {bytes.begin(), bytes.end()};
}

class Conversation {
public:
    Conversation() {
        using namespace verb;
        keep<BackIns, BackInsEnhanced, BackInsNorm, BackInsNormEnhanced, BackDel, BackUpd, BackRebind,
             BackRename, BackRenameEnhanced, GroupHandler, StreamMarker, EndDataStream, FSAdd, FSDel, FSUpd,
             FSUpdEx, FSUpdEnhanced, NoQueryRestore, NoQueryRestoreEnh, ObjectNoQueryRestore, ArchIns,
             ArchInsNorm, ArchDel, ArchUpd, ArchRename, ObjectSignal, GetVolumeInfoResp, ImageObjRtrv,
             RemoteRefNDMPBck, RemoteRefNDMPRst, RemoteDataRef>();
        answer<BackActiveQry, BackQry, BackQryEnhanced3, BackQryGroups, PITReconQry, FSQry, FSQryEnhanced,
               RestoreQry, CancelRestore, ArchQry, ArchDescQry, ObjectDescQry, ObjectSetQuery,
               ObjectSetContentsQuery, FSObjectSetQry, ObjectSetforFSQuery, QryAuthNodes, QryRemoteFS,
               RemoteOpQry, RemoteOpCancel>();
        answerAlone<LoadToc, RemoteOpInit, RemoteOpEndDef, RemoteOpProgress>();
        session_ = peer.session();
        EXPECT_EQ(OpenSess(*session_), Rc());
        EXPECT_EQ(checkSession(*session_, CheckFor::options), Rc());
        peer.forget();
    }
    ~Conversation() {
        session_.reset();
        clearTestFlags();
    }

    TestProcess process;

    SessionObject& session() { return *session_; }
    void serverHas(std::initializer_list<ServerFunction> functions) {
        session_->attr.serverFunctions = functions;
    }

    // --- What the next question is answered with, before the end of the transaction ---

    using Bytes = std::vector<std::uint8_t>;
    std::vector<Bytes> answers;
    Vote vote = Vote::commit;
    std::uint16_t reason = 0;

    template <class Verb>
    void says(const Verb& verb) {
        Bytes& bytes = answers.emplace_back(1 << 17);
        EXPECT_EQ(writeVerb(verb, bytes, TextRules().with(Unicode::yes)), Rc());
        bytes.resize(VerbView::of(bytes)->bytes().size());
    }

    // --- What came ---

    // The last verb, which is of this kind. Its texts last until the next one comes.
    template <class Verb>
    Verb got() {
        settle();
        std::optional<Verb> verb;
        if (!last_.empty()) verb = readVerb<Verb>(*VerbView::of(last_));
        EXPECT_TRUE(verb) << "another verb came";
        return verb.value_or(Verb());
    }
    std::size_t size() {
        settle();
        return last_.size();
    }
    // The last verb as it came, in hexadecimal digits.
    std::string bytes() {
        settle();
        std::string text;
        for (const std::uint8_t byte : last_) text += formatNarrow("%02X", byte);
        return text;
    }
    // What a question looks like; its answer is only the end.
    template <class Question>
    std::string asked(Question question) {
        EXPECT_EQ(question(), Rc());
        AnswerLoop answers(session());
        EXPECT_EQ(answers.next(), rc::finished);
        return bytes();
    }
    // How many came since this was last asked.
    int count() {
        settle();
        return std::exchange(count_, 0);
    }

private:
    // A ping comes back when everything before it was read.
    void settle() {
        Received<verb::Ping> answer;
        EXPECT_EQ(ask(*session_, verb::Ping(), answer), Rc());
    }
    void remember(const ReceivedVerb& verb) {
        const ByteView bytes = verb.view().bytes();
        last_.assign(bytes.begin(), bytes.end());
        ++count_;
    }

    template <class... Verbs>
    void keep() {
        (peer.on<Verbs>([this](TestPeer::Client&, const ReceivedVerb& verb) {
            remember(verb);
            return Rc();
        }),
         ...);
    }
    Rc sendAnswers(TestPeer::Client& client, std::size_t most) {
        while (!answers.empty() && most-- > 0) {
            BufferLease buffer = client.connection.getBuffer();
            if (!buffer) return rc::commEnded;
            std::memcpy(buffer.room().data(), answers.front().data(), answers.front().size());
            answers.erase(answers.begin());
            if (Rc rc = client.connection.sendVerb(std::move(buffer)); rc.failed()) return rc;
        }
        return {};
    }
    template <class... Questions>
    void answer() {
        (peer.on<Questions>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            remember(verb);
            if (Rc rc = sendAnswers(client, answers.size()); rc.failed()) return rc;
            return TestPeer::endQuery(client, std::exchange(vote, Vote::commit), std::exchange(reason, 0));
        }),
         ...);
    }
    // These have one answer and no end.
    template <class... Questions>
    void answerAlone() {
        (peer.on<Questions>([this](TestPeer::Client& client, const ReceivedVerb& verb) {
            remember(verb);
            return sendAnswers(client, 1);
        }),
         ...);
    }

    // The test looks at these only while the server waits for a verb.
    Bytes last_;
    int count_ = 0;
    std::shared_ptr<SessionObject> session_;

public:
    TestPeer peer;  // ends before what it writes to
};

}  // namespace zar
