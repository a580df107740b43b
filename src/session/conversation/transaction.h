// Transactions. What a client changes at the server stands between a begin and an
// end with its vote, and counts only when the server votes for it as well.
//
//     Transaction transaction(session);
//     if (Rc rc = transaction.begin(); rc.failed()) return rc;
//     if (Rc rc = send(session, rename); rc.failed()) return rc;  // the server forgets it
//     if (Rc rc = send(session, update); rc.failed()) return rc;
//     return transaction.end();
//
// A query is a transaction that the server ends: see answer_loop.h.
#pragma once

#include <cstdint>

#include "session/codes.h"
#include "session/conversation/verb_party.h"
#include "session/session.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

// What an end of transaction comes to: 0 for a commit, else the reason, and
// rc::serverAborted when there is none. Whatever else a peer votes is no commit.
Rc voteResult(Vote vote, std::uint16_t reason);

struct ServerVote {
    Vote vote = Vote::abort;
    std::uint16_t reason = 0;
    // Only from servers of version 5.1 on.
    Vote deferredVote{};
    std::uint16_t deferredReason = 0;
    std::uint64_t groupLeader = 0;  // that the transaction created

    Rc result() const { return voteResult(vote, reason); }
};

class Transaction {
public:
    explicit Transaction(SessionObject& session) : session_(session) {}
    ~Transaction();  // aborts what was not ended
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;

    Rc begin();
    // With the bytes that are expected to follow.
    Rc begin(std::uint64_t bytes, std::uint8_t filesOnly);
    bool isOpen() const { return open_; }

    // Votes for it. The result is the server's vote; answer() tells more.
    Rc end();
    Rc abort(std::uint16_t reason = 0);
    const ServerVote& answer() const { return answer_; }

private:
    Rc end(Vote vote, std::uint16_t reason);

    SessionObject& session_;
    ServerVote answer_;
    bool open_ = false;
};

// A transaction of one verb.
Rc sendInTransaction(SessionObject& session, const auto& verb, Unicode unicode = Unicode::no) {
    Transaction transaction(session);
    if (Rc rc = transaction.begin(); rc.failed()) return rc;
    if (Rc rc = send(session, verb, unicode); rc.failed()) return rc;
    return transaction.end();
}

// --- The verbs by themselves ---

Rc cuBeginTxn(VerbParty& party);
Rc cuBeginTxnEnhanced(SessionObject& session, std::uint64_t bytes, std::uint8_t filesOnly);
// The result says whether an answer came; the answer is in `answer`.
Rc cuEndTxn(SessionObject& session, Vote vote, std::uint16_t reason, ServerVote& answer);
Rc cuEndTxnEnhanced(SessionObject& session, Vote vote, std::uint16_t reason, ServerVote& answer);
Rc cuGetEndTxn(VerbParty& party, ServerVote& answer);

// Is all safe so far? rc::notConfirmed when the server says no.
Rc cuConfirm(VerbParty& party);

// What a restoring client answers to the server's verbs.
Rc cuConfirmResp(VerbParty& party, ConfirmAnswer answer);
Rc cuConfirmRespNum(VerbParty& party, ConfirmAnswer answer, std::uint16_t nextConfirm);
Rc cuMediaMountResp(VerbParty& party, std::uint8_t answer);
Rc cuEndTxnResp(VerbParty& party, Vote vote, bool confirmAbort);

}  // namespace zar
