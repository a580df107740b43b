// How clients are to cut their data, and which pieces of it need not come again.
#include <algorithm>
#include <optional>

#include "options/codes.h"
#include "session/session.h"
#include "storage/containers/piece_reader.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/verb_families.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

constexpr std::uint32_t kilobyte = 1024, megabyte = 1024 * kilobyte;

// Small chunks find more and cost more. Of a disk image half as many bytes in a chunk are known
// again when it is twice as long, and a catalogue of 100 GB has a million of the first size.
Rc parameters(ClientSession& session, const verb::DedupParmsQry& question) {
    verb::DedupParmsQryResp answer;
    answer.version = question.version == 1 ? 1 : 2;
    answer.distDedup = 1;
    answer.HashAlgorithms = verb::DedupParmsQryResp::sha1 | verb::DedupParmsQryResp::sha256;
    answer.minFileSize = 256;  // of its stream
    answer.maxDedupTxnSize = std::uint64_t{1} << 42;
    answer.rabinMask = 128 * kilobyte - 1;
    answer.minChunkSize = 64 * kilobyte;
    answer.maxChunkSize = 1 * megabyte;
    answer.tier2FileSizeMB = 1024;
    answer.rabinMaskT2 = 512 * kilobyte - 1;
    answer.minChunkSizeT2 = 128 * kilobyte;
    answer.maxChunkSizeT2 = 2 * megabyte;
    answer.tier3FileSizeMB = 100 * 1024;
    answer.rabinMaskT3 = 2 * megabyte - 1;
    answer.minChunkSizeT3 = 512 * kilobyte;
    answer.maxChunkSizeT3 = 8 * megabyte;
    return sendNow(session.line, answer);
}

// Clients ask about many chunks before they read the first answer: small ones are looked up together.
class ChunkAnswers {
public:
    explicit ChunkAnswers(ClientSession& session) : session_(session) {
        if (session.store.catalogues.borrow(catalogue_).ok()) sql_ = &catalogue_->sql();
    }

    Rc answer(const ReceivedVerb& verb) {
        verb::DedupChunkQry question;
        if (const Rc rc = verb.read(question); rc.failed()) return rc;
        ChunkId chunk{{}, question.chunkLength};
        if (question.version < verb::withSha256) chunk.type = DigestType::sha1;
        if (question.SHAvalue.size() != chunk.digest.size()) return rc::outOfSequence;
        std::ranges::copy(question.SHAvalue, chunk.digest.begin());
        if (chunk.size >= leastNamedAnew)
            moment_.reset();
        else if (sql_ && !moment_ && isNext(verb))
            moment_.emplace(*sql_);
        bool has = false;
        if (sql_)  // if that fails, it is sent once more
            (void)knowsChunk(session_.store.containers, *sql_, session_.node, chunk, has);
        verb::DedupChunkQryResp answer;
        answer.chunkLength = chunk.size;
        answer.SHAvalue = question.SHAvalue;
        answer.found = has;
        return send(session_.line, answer);
    }
    bool isNext(const ReceivedVerb& verb) const { return session_.line.isNext(verb.code()); }

private:
    ClientSession& session_;
    CataloguePool::Lease catalogue_;
    SqlDatabase* sql_ = nullptr;
    std::optional<SqlMoment> moment_;
};

Rc chunk(ClientSession& session, const ReceivedVerb& first) {
    ChunkAnswers answers(session);
    Rc rc = answers.answer(first);
    for (ReceivedVerb next; rc.ok() && answers.isNext(first);) {
        rc = session.line.receiveVerb(next);
        if (rc.ok()) rc = answers.answer(next);
    }
    return rc;
}

Rc mark(ClientSession& session, const ReceivedVerb& verb) {
    verb::DistDedupChunk chunk;
    if (const Rc rc = verb.read(chunk); rc.failed()) return rc;
    const Rc rc = session.changes().data(verb.view());
    if (rc.failed()) session.line.breakOff();
    return rc;
}

constexpr AnswerRow answers[] = {
    answerBy<parameters>(When::always),
    {verb::DedupChunkQry::code, When::always, chunk},
    {verb::DistDedupChunk::code, When::inTransaction, mark},
};

}  // namespace

extern const VerbFamily dedupVerbs{answers};

}  // namespace zar
