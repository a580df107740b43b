// A client of the storage server for its own tests: it speaks the verbs itself,
// so that a test can send exactly what it wants.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "reduction/cipher.h"
#include "reduction/dedup/chunking.h"
#include "reduction/digest.h"
#include "session/sign_on/authentication_exchange.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/salted_key.h"
#include "session/transport/comm_object.h"
#include "system/codes.h"
#include "wire/all_verbs.h"

namespace zar {

inline constexpr std::uint8_t anyName[] = {0x18};  // the pattern "*"

// What find() keeps of one answer. Names are converted and info is copied, so it stays good when
// the next verb is received.
struct FoundObject {
    std::uint64_t id = 0;
    std::u16string hl, ll;
    ObjType type{};
    ObjState state{};
    std::vector<std::uint8_t> info;
    std::uint64_t group = 0;
    bool leader = false;
};

// A chunk's name is its digest together with its length. The length is kept in 32 bits, so content
// has to be shorter than 4 GiB. A failing digest fails the test, but the chunk is returned all the
// same.
inline ChunkId chunkOf(std::string_view content, DigestType type = DigestType::sha256) {
    ChunkId chunk{{}, static_cast<std::uint32_t>(content.size()), type};
    const ByteView bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());
    ChunkHash hash;
    EXPECT_EQ(hash.begin(type), Rc());
    EXPECT_EQ(hash.add(bytes), Rc());
    EXPECT_EQ(hash.end(chunk.digest), Rc());
    return chunk;
}

// The defaults fit the node and password that TestStorageServer registers, so a test only sets
// what it wants to be different.
struct StorageTestUser {
    std::u16string node = u"TESTNODE";
    std::string password = "TestPassword1";
    std::uint8_t sessionType = zar::sessionType::general;
    // What the client claims at sign-on. Each takes effect only if the server has announced its
    // side too.
    bool large = true, aes = true;
    bool administrator = false;
    bool salted = false;  // proves its password as newer clients do
};

// open() comes first: it learns what the server can do, signs on and proves the password. After
// that, begin(), some verbs and end() make a transaction. change(), store(), expire(), find() and
// retrieve() begin their own, so they don't belong between begin() and end(). Many failures on the
// way are reported by EXPECT and don't stop the call.
class StorageTestClient {
public:
    CommObject line;
    // As the server announced them in its answer to Identify. They decide which form of a verb is
    // sent and expected.
    ServerFunctions functions;
    // Stays empty if the server asks for no password. It is set before the server's verdict
    // arrives, so it counts only when open() has succeeded.
    Secret sessionKey;
    std::uint8_t cipherType = 0;
    TextRules unicode = TextRules().with(Unicode::yes);

    // 0, or what the server says of the client: rc::nodeUnknown, rc::authenticationFailure ...
    Rc open(const CommInfo& info, const StorageTestUser& who = {}) {
        if (const Rc rc = line.open(info); rc.failed()) return rc;
        Received<verb::IdentifyResp> identity;
        // Has to come before the sign-on: the answer brings the functions that choose the verbs
        // below, and the salt for authenticate().
        if (const Rc rc = ask(line, verb::Identify(), identity); rc.failed()) return rc;
        functions = identity->funcMap;

        verb::SignOn signOn;
        signOn.platform = std::u16string_view(u"LinuxTest");
        signOn.sessType = who.sessionType;
        signOn.idType = who.administrator ? 1 : 2;
        signOn.id = std::u16string_view(who.node);
        signOn.funcMap.set(ClientFunction::extendedData, who.large);
        signOn.funcMap.set(ClientFunction::aes, who.aes);
        signOn.funcMap.set(verb::usesSaltedKeys, who.salted);
        salt_ = identity->salt;
        if (const Rc rc = send(line, signOn); rc.failed()) return rc;
        Received<verb::SignOnEResp> enhanced;
        // For a node, such a server gets a second sign-on verb and answers it first. That answer
        // must be taken from the line here, or it would be read in place of SignOnResp.
        if (functions.has(ServerFunction::version3) && !who.administrator) {
            const Rc rc = functions.has(ServerFunction::signOnEnhanced2) ? send(line, verb::SignOnEnhanced2())
                                                                         : send(line, verb::SignOnEnhanced());
            if (rc.failed()) return rc;
            if (const Rc answered = receive(line, enhanced); answered.failed()) return answered;
        }
        Received<verb::SignOnResp> answer;
        if (const Rc rc = receive(line, answer); rc.failed()) return rc;
        // Moves the server's refusal into the range of return codes: result 3 becomes 53.
        if (answer->resultCode != 0) return answer->resultCode + 50;
        limit = answer->txnGroupLimit;
        // Set only once the sign-on is accepted, and only if both sides can do it. data() chooses
        // its verb by this.
        line.largeVerbs = who.large && functions.has(ServerFunction::extendedData);
        // Open registration ends here, without any proof of a password.
        return who.sessionType == sessionType::openRegistration ? rc::success
                                                                : authenticate(who, answer->authentication);
    }

    // --- Transactions ---
    Rc begin() { return send(line, verb::BeginTxn()); }
    // The server's reason; 0 when it has committed.
    int end(Vote vote = Vote::commit) {
        // Only the enhanced form names a group leader; with the plain one `leader` keeps its old
        // value. In both, -1 means that the line failed and the outcome is unknown.
        if (functions.has(ServerFunction::version6_2)) {
            verb::EndTxnEnhanced end;
            end.vote = vote;
            Received<verb::EndTxnEnhanced> answer;
            if (ask(line, end, answer).failed()) return -1;
            leader = answer->grpLeader;
            return answer->vote == Vote::commit ? 0 : answer->abortReasonCode;
        }
        verb::EndTxn end;
        end.vote = vote;
        Received<verb::EndTxn> answer;
        if (ask(line, end, answer).failed()) return -1;
        return answer->vote == Vote::commit ? 0 : answer->abortReasonCode;
    }
    // A verb in a transaction of its own.
    template <class Verb>
    int change(const Verb& verb) {
        // For verbs that have no answer of their own: end() takes the next verb that arrives as
        // the answer to EndTxn.
        EXPECT_EQ(begin(), Rc());
        EXPECT_EQ(send(line, verb, Unicode::yes), Rc());
        return end();
    }

    // --- File spaces and objects; all names are Unicode ---
    std::uint32_t addFileSpace(std::u16string_view name) {
        // The transaction brings back only a reason, so the new id is asked for by name
        // afterwards.
        verb::FSAdd add;
        add.fsName = name;
        add.fsType = std::u16string_view(u"EXT4");
        add.codePage = unicodeCodePage;
        add.dirDelimiter = '\\';
        EXPECT_EQ(change(add), 0);
        return fileSpace(name);
    }
    // Returns 0 if there is no such file space. If several answers come, the last one counts.
    std::uint32_t fileSpace(std::u16string_view name) {
        EXPECT_EQ(begin(), Rc());
        verb::FSQry question;
        question.fsName = name;
        EXPECT_EQ(send(line, question, Unicode::yes), Rc());
        std::uint32_t id = 0;
        answers([&](const ReceivedVerb& verb) {
            verb::FSQryResp plain;
            verb::FSQryRespEnhanced enhanced;
            verb::FSQryRespEnhanced2 enhanced2;
            // Which form the server answers with depends on its version, so they are tried from
            // the newest down; a read that doesn't fit fails and leads to the next.
            id = verb.read(enhanced2).ok()  ? enhanced2.fsID
                 : verb.read(enhanced).ok() ? enhanced.fsID
                 : verb.read(plain).ok()    ? plain.fsID
                                            : 0;
        });
        return id;
    }

    // Of the object that was inserted last. Without data only its name travels.
    Rc chunk(const ChunkId& name, std::optional<std::string_view> data = {}, bool compressed = false) {
        // sendData tells the server whether a data verb follows. An empty string counts as data
        // here and is sent; only a missing one isn't.
        verb::DistDedupChunk mark;
        if (name.type == DigestType::sha256) mark.version = verb::withSha256;
        mark.chunkLength = name.size;
        mark.SHAvalue = name.digest;
        mark.sendData = data.has_value();
        mark.compressed = compressed;
        const Rc rc = send(line, mark);
        // The parameter hides the method of the same name, hence this->.
        return rc.ok() && data ? this->data(*data) : rc;
    }
    // Needs a begun transaction. Success means only that the verbs were sent; whether the server
    // took the object shows in the reason from end().
    Rc insert(std::uint32_t fs, std::u16string_view hl, std::u16string_view ll, std::string_view content,
              ObjType type = ObjType::file) {
        verb::BackInsEnhanced insert;
        insert.fsID = fs;
        insert.objType = type;
        insert.hl = hl;
        insert.ll = ll;
        insert.mgmtClass = mgmtClass;
        insert.copyGroup = 1;
        // The remaining 27 bytes are zero. find() gives the stored ones back in FoundObject::info.
        const std::uint8_t info[30] = {11, 9, 22};
        insert.objInfo = info;
        insert.recogToken = token;
        if (const Rc rc = send(line, insert, Unicode::yes); rc.failed()) return rc;
        // Empty content sends no data verb at all, as for a directory.
        return content.empty() ? rc::success : data(content);
    }
    Rc data(std::string_view content) {
        verb::ExtData large;
        verb::Data small;
        // Both views show the same bytes and only one verb is sent. Content isn't split, so it has
        // to fit into a single verb.
        large.data = small.data = {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()};
        return line.largeVerbs ? send(line, large) : send(line, small);
    }
    // Works on files only, as the type is fixed. Returns 0 or the server's reason, like end().
    int expire(std::uint32_t fs, std::u16string_view hl, std::u16string_view ll) {
        verb::BackDel gone;
        gone.fsID = fs;
        gone.objType = ObjType::file;
        gone.hl = hl;
        gone.ll = ll;
        return change(gone);
    }
    // One object in a transaction of its own.
    int store(std::uint32_t fs, std::u16string_view hl, std::u16string_view ll, std::string_view content,
              ObjType type = ObjType::file) {
        EXPECT_EQ(begin(), Rc());
        EXPECT_EQ(insert(fs, hl, ll, content, type), Rc());
        return end();
    }

    // The answers up to EndTxn, and its reason.
    int answers(const std::function<void(const ReceivedVerb&)>& take) {
        // The server itself ends a query with EndTxn, so no end() may follow. The same verb object
        // is filled again for each answer: `take` has to copy what it wants to keep. Returns -1 if
        // the line fails before the end.
        ReceivedVerb verb;
        while (true) {
            if (line.receiveVerb(verb).failed()) return -1;
            verb::EndTxn end;
            if (verb.read(end).ok()) return end.vote == Vote::commit ? 0 : end.abortReasonCode;
            take(verb);
        }
    }
    template <class Question>
    std::vector<FoundObject> find(const Question& question) {
        std::vector<FoundObject> found;
        EXPECT_EQ(begin(), Rc());
        EXPECT_EQ(send(line, question, Unicode::yes), Rc());
        reason = answers([&](const ReceivedVerb& received) {
            verb::BackQryRespEnhanced3 answer;
            // ASSERT leaves only the lambda: an answer of another kind fails the test and is
            // skipped, and the remaining ones are still read.
            ASSERT_EQ(received.read(answer), Rc());
            const TextRules rules = TextRules().with(Unicode::byMarker);
            found.push_back({answer.versId,
                             answer.hl.text(rules),
                             answer.ll.text(rules),
                             answer.objType,
                             answer.objState,
                             {answer.objInfo.begin(), answer.objInfo.end()},
                             answer.groupObjId,
                             answer.isGroupLeader != 0});
        });
        return found;
    }
    std::vector<FoundObject> find(std::uint32_t fs, std::u16string_view hl, std::u16string_view ll,
                                  ObjState state = ObjState::active, ObjType type = ObjType::filesAndDirs) {
        verb::BackQryEnhanced3 question;
        question.fsID = fs;
        question.objType = type;
        question.hl = hl;
        question.ll = ll;
        // Put in as raw wire bytes, so that the owner doesn't narrow the search.
        question.owner.setWire(anyName);
        question.objState = state;
        return find(question);
    }

    // Contents in the order of the ids; what the server ended each object with stands in `ends`.
    std::vector<std::string> retrieve(const std::vector<std::uint64_t>& ids) {
        verb::ObjRtrv question;
        question.repository = Repository::backup;
        question.versIdList = ids;
        EXPECT_EQ(begin(), Rc());
        EXPECT_EQ(send(line, question), Rc());
        std::vector<std::string> contents;
        ends.clear();
        reason = answers([&](const ReceivedVerb& received) {
            verb::ExtData large;
            verb::Data small;
            verb::EndObjData end;
            // Opens a new string, to which the data verbs that follow are appended, so it has to
            // come before them. If the first object arrives as "ab" and "cd" and the second has no
            // data, contents are "abcd" and "".
            if (received.is<verb::BeginObjData>() || received.is<verb::BeginObjDataEnhanced>())
                contents.emplace_back();
            else if (received.read(large).ok())
                contents.back().append(large.data.begin(), large.data.end());
            else if (received.read(small).ok())
                contents.back().append(small.data.begin(), small.data.end());
            else if (received.read(end).ok())
                ends.push_back(end.abortReasonCode);
            else
                ++otherVerbs;
        });
        return contents;
    }

    std::uint32_t mgmtClass = 1;      // of the objects that it stores
    std::vector<std::uint8_t> token;  // by which differences and their base belong together
    // The server's limit for a transaction, from the sign-on. Nothing here enforces it; a test
    // that sends more finds out what the server does.
    std::uint16_t limit = 0;
    std::uint64_t leader = 0;
    // How the last find() or retrieve() ended: 0 for a commit, -1 for a broken line, otherwise the
    // server's reason.
    int reason = 0;
    std::vector<int> ends;
    // Adds up over all retrievals, whereas `ends` starts afresh with each.
    int otherVerbs = 0;  // that retrievals brought beside the data

private:
    verb::KeySalt salt_{};

    // Three messages prove the password: our opening encrypted with the password's key, the
    // server's reply, and our answer to it. The verdict follows. If `required` is 0, only the
    // verdict is awaited.
    Rc authenticate(const StorageTestUser& who, std::uint8_t required) {
        // Chooses the verbs for the whole exchange, verdict included. say() and hear() must get
        // the same value, or one side would wait for a verb that the other doesn't send.
        const bool twoParts =
            functions.has(ServerFunction::version3_5) &&
            (who.sessionType == sessionType::general || who.sessionType == sessionType::scheduled);
        if (required != 0) {
            // One missing function on either side is enough to fall back to DES.
            const bool aes =
                who.aes && functions.has(ServerFunction::aes) && functions.has(ServerFunction::version6_3);
            cipherType = aes ? cipher::aes128 : cipher::des56;
            AuthClient exchange;
            if (const Rc rc = exchange.begin(cipherType); rc.failed()) return rc;
            std::vector<std::uint8_t> first, third;
            Rc rc;
            const std::unique_ptr<Crypto> crypto = new_Crypto(cipherType, rc);
            Secret key, out;
            rc = passwordKey(*crypto, Secret(who.password), CS_ASCII, KeyType::authentication, key);
            // If no salted key is wanted or it can't be made, the plain one stays. rc still holds
            // the result of passwordKey(), which is looked at below.
            if (SaltedKey salted; who.salted && makeSaltedKey(key, salt_, who.node, salted).ok())
                key = salted.key;
            if (rc.ok())
                rc = crypto->cipherData(CipherMode::encrypt, key.revealBytes(),
                                        exchange.opening().revealBytes(), out);
            first.assign(out.revealBytes().begin(), out.revealBytes().end());
            if (rc.failed()) return rc;
            std::vector<std::uint8_t> second;
            if (rc = say(first, twoParts); rc.failed()) return rc;
            if (rc = hear(second, twoParts); rc.failed()) return rc;
            third = exchange.answer(second);
            // With no answer to give, zeros of the same length as the session key go out, so that
            // the server still gets its third message and speaks the verdict itself.
            if (third.empty()) third.assign(exchange.sessionKey().size(), 0);
            if (rc = say(third, twoParts); rc.failed()) return rc;
            sessionKey = exchange.sessionKey();
        }
        Received<verb::AuthResult> one;
        Received<verb::AuthResultEx> two;
        const Rc rc = twoParts ? receive(line, two) : receive(line, one);
        if (rc.failed()) return rc;
        // Here 1 means accepted, unlike the sign-on's result code, where it is 0. Any other value
        // becomes the same failure.
        return (twoParts ? two->resultCodeNode : one->resultCode) == 1 ? rc::success
                                                                       : rc::authenticationFailure;
    }
    Rc say(ByteView message, bool twoParts) {
        verb::SignOnAuth one;
        verb::SignOnAuthEx two;
        one.authMsg = two.authMsgNode = message;
        return twoParts ? send(line, two) : send(line, one);
    }
    Rc hear(std::vector<std::uint8_t>& message, bool twoParts) {
        Received<verb::SignOnAuth> one;
        Received<verb::SignOnAuthEx> two;
        const Rc rc = twoParts ? receive(line, two) : receive(line, one);
        if (rc.failed()) return rc;
        const ByteView bytes = twoParts ? two->authMsgNode : one->authMsg;
        // The view points into the verbs received above, which end with this method, so the bytes
        // are copied out.
        message.assign(bytes.begin(), bytes.end());
        return {};
    }
};

}  // namespace zar
