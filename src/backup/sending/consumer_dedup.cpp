/*
 * Decides whether the data of a session is deduplicated, and connects what that needs.
 * ConsumerDedup::of() checks the options and what the server allows, takes the chunk sizes from
 * the session's attributes and opens a session of its own for questions; a null result means that
 * data is sent whole. The database and the switch that turns deduplication off belong to the run
 * and are shared under its mutex. aborted() is where a failed transaction acts on both.
 */
#include "backup/sending/consumer_dedup.h"

#include "backup/codes.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "session/conversation/chunks.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "wire/dedup_verbs.h"

namespace zar {
namespace {

ChunkSizes sizesOf(const DedupTier& tier) {
    return {tier.rabinMask, tier.minChunkSize, tier.maxChunkSize};
}

ChunkTiers tiersOf(const SessionAttributes& attr) {
    constexpr unsigned megabyte = 20;
    ChunkTiers tiers{sizesOf(attr.dedupTier1), sizesOf(attr.dedupTier2), sizesOf(attr.dedupTier3)};
    // The server gives these limits in megabytes, and 0 leaves the default. Widened before the
    // shift, as 4096 already makes 2 to the power of 32, which 32 bits can't hold.
    if (attr.dedupTier2FileSize != 0) tiers.tier2From = std::uint64_t{attr.dedupTier2FileSize} << megabyte;
    if (attr.dedupTier3FileSize != 0) tiers.tier3From = std::uint64_t{attr.dedupTier3FileSize} << megabyte;
    if (!(attr.dedupParameter & verb::DedupParmsQryResp::sha256)) tiers.digest = DigestType::sha1;
    // Without a limit for the second tier there is just one: files of all sizes are cut like the
    // first, even if a third limit was given.
    if (attr.dedupTier2FileSize == 0) tiers.tier2 = tiers.tier3 = tiers.tier1;
    return tiers;
}

ChunkName nameOf(const ChunkId& chunk) {
    return {chunk.digest, chunk.size, chunk.type == DigestType::sha256};
}

// Many questions are on their way before the first answer is read.
Rc askServer(SessionObject& session, std::u16string_view storagePool, std::span<const ChunkId> chunks,
             std::vector<bool>& found) {
    // At most this many questions are unanswered at a time. For 1000 chunks, 512 are asked and 256
    // answers read, then questions go on up to 768, and so on, so the server has work while
    // answers are read.
    constexpr std::size_t underWay = 512;
    const InstrInterval timed(InstrCategory::queryServerDedup);
    const InstrInterval asApi(InstrCategory::apiQueryServerDedup);
    const SessionLock lock(session);
    for (std::size_t asked = 0, answered = 0; answered < chunks.size();) {
        for (; asked < std::min(answered + underWay, chunks.size()); ++asked)
            if (const Rc rc = cuDedupChunkQry(session, nameOf(chunks[asked]), storagePool); rc.failed())
                return rc;
        for (const std::size_t half = std::min(answered + underWay / 2, chunks.size()); answered < half;
             ++answered) {
            bool has = false;
            if (const Rc rc = cuGetDedupChunkQryResp(session, nameOf(chunks[answered]), has); rc.failed())
                return rc;
            // Answers are matched to questions by their order alone, and found must already be as
            // long as chunks.
            found[answered] = has;
        }
    }
    return {};
}

}  // namespace

std::shared_ptr<DedupDB> openDedupDatabase(const SessionObject& session) {
    const Options options = session.options();
    // A server in this process answers faster than a file.
    if (!options->enableDedupCache || session.connection().inProcess()) return nullptr;
    constexpr unsigned megabyte = 20;
    std::shared_ptr<DedupDB> database;
    const std::u16string& directory =
        options->dedupCachePath.empty() ? options->configDir : options->dedupCachePath;
    // Each pair of server and node has its own database. One that can't be opened is no error: the
    // caller goes on without it.
    const Rc rc = DedupDB::open(directory, session.attr.serverName, session.attr.names.node(),
                                std::uint64_t{options->dedupCacheSize} << megabyte, database);
    if (rc.ok()) return database;
    ZAR_TRACE(TR_DEDUP, "The deduplication database can't be used; rc=%d\n", rc);
    return nullptr;
}

// The function given to the engine holds a share of the questions session and so keeps it alive.
// The run is only referred to and has to outlive this object.
ConsumerDedup::ConsumerDedup(RunDedup& run, const ChunkTiers& chunkTiers,
                             std::shared_ptr<SessionObject> questions)
    : tiers(chunkTiers),
      run_(run),
      engine_(run.underWay, run.database,
              [questions = std::move(questions)](std::u16string_view storagePool,
                                                 std::span<const ChunkId> chunks, std::vector<bool>& found) {
                  return askServer(*questions, storagePool, chunks, found);
              }) {}

std::unique_ptr<ConsumerDedup> ConsumerDedup::of(RunDedup& run, SessionObject& session,
                                                 const OpenSession& openQuestions) {
    if (!session.options()->deduplication || session.attr.dedupAllowed == 0 ||
        !sessTestFuncMap(session, ServerFunction::version6_2))
        return nullptr;
    const ChunkTiers tiers = tiersOf(session.attr);
    if (!tiers.sound()) {
        ZAR_TRACE(TR_DEDUP, "Nobody could cut chunks as the server wants them: data is sent whole.\n");
        return nullptr;
    }
    // Opened before the run's mutex is taken, so that other threads of the run don't wait for it.
    std::shared_ptr<SessionObject> questions = openQuestions();
    if (!questions) return nullptr;
    const std::lock_guard lock(run.mutex);
    if (run.off) return nullptr;
    // Only the first to come here opens the database; if that fails, nobody tries again during the
    // run.
    if (!std::exchange(run.opened, true)) run.database = openDedupDatabase(session);
    return std::unique_ptr<ConsumerDedup>(new ConsumerDedup(run, tiers, std::move(questions)));
}

void ConsumerDedup::aborted(std::uint16_t reason) {
    engine_.clearTxnChunkList();
    // Two reasons end deduplication for the whole run, while a refusal only empties the database,
    // whose entries may no longer match the server. After other reasons, just the transaction's
    // list of chunks is dropped.
    const bool ends = reason == rc::dedupInconsistent || reason == rc::dedupOff;
    if (!ends && reason != rc::dedupRefused) return;
    const std::lock_guard lock(run_.mutex);
    if (run_.database) (void)run_.database->Reset();
    // Nothing here turns it on again, and of() returns null from now on.
    run_.off |= ends;
}

}  // namespace zar
