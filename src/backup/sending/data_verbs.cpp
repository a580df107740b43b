#include "backup/sending/data_verbs.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

#include "backup/sending/consumer_dedup.h"
#include "backup/transactions/confirm_settings.h"
#include "base/codes.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "reduction/packing.h"
#include "session/codes.h"
#include "session/conversation/chunks.h"
#include "session/session.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "status/tasklet_status.h"
#include "verbs/backup_inserts.h"
#include "wire/data_verbs.h"
#include "wire/header.h"

namespace zar {
namespace {

using Clock = std::chrono::steady_clock;

std::uint32_t codeFor(const SessionObject& session) {
    return session.attr.largeVerbs ? verb::ExtData::code : verb::Data::code;
}

}  // namespace

Rc DataVerbs::put(ByteView bytes) {
    while (!bytes.empty()) {
        std::span<std::uint8_t> room;
        if (const Rc rc = getRoom(room); rc.failed()) return rc;
        const ByteView some = bytes.first(std::min(bytes.size(), room.size()));
        std::memcpy(room.data(), some.data(), some.size());
        add(some.size());
        bytes = bytes.subspan(some.size());
        if (some.size() == room.size())
            if (const Rc rc = SendVerb(); rc.failed()) return rc;
    }
    return {};
}

SentVerbs::SentVerbs(Way way, std::u16string_view storagePool)
    : DataVerbs(capacityFor(*way.session)),
      way_(std::move(way)),
      storagePool_(storagePool),
      code_(codeFor(*way_.session)),
      headerSize_(verbHeaderSize(code_)) {}

// Then asks the server whether all is well, when it is time for that.
Rc SentVerbs::tell(const Transfer& transfer) {
    const Rc answer = way_.tasklet ? way_.tasklet->ccMsgTimer(transfer) : Rc();
    return answer.ok() ? way_.confirm.confirmWhenDue(*way_.session) : answer;
}

std::size_t SentVerbs::capacityFor(const SessionObject& session) {
    constexpr std::size_t smallest = 4096;
    const std::size_t wanted = std::size_t{session.options()->diskBuffSize} * 1024;
    const std::size_t most =
        (session.attr.largeVerbs ? longestVerb : longestSmallVerb) - verbHeaderSize(codeFor(session));
    const std::size_t fits =
        session.connection().packsData ? std::min<std::size_t>(most, packedBlock / 2) : most;
    return wanted == 0 ? fits : std::clamp(wanted, smallest, fits);
}

Rc SentVerbs::getRoom(std::span<std::uint8_t>& room) {
    if (!buffer_) buffer_ = way_.session->getBuffer();
    if (!buffer_) return rc::commEnded;
    room = buffer_.room().subspan(headerSize_ + filled_, capacity_ - filled_);
    return {};
}

Rc SentVerbs::SendVerb() {
    if (filled_ == 0) return {};
    sentBytes_ += filled_;
    const std::size_t size = headerSize_ + std::exchange(filled_, 0);
    if (!putVerbHeader(buffer_.room(), code_, size)) return rc::systemError;
    const auto start = Clock::now();
    const InstrInterval timed(InstrCategory::dataVerb);
    if (const Rc rc = way_.session->sendVerb(std::move(buffer_)); rc.failed()) return rc;

    const std::chrono::duration<double, std::micro> time = Clock::now() - start;
    return tell(
        {.kind = Transfer::Kind::network, .ofObject = true, .bytes = size, .microseconds = time.count()});
}

Rc SentVerbs::sendMarker(sendMarkerState& marker) {
    return cuSendMarker(*way_.session, marker);
}

Rc SentVerbs::goOn(std::size_t bytesRead) {
    return tell(
        {.kind = Transfer::Kind::fileRead, .bytes = bytesRead, .known = std::exchange(untoldBytes_, 0)});
}

Crew* SentVerbs::helpers() {
    return &way_.crew;
}

Rc SentVerbs::findChunks(std::span<const ChunkId> chunks) {
    found_ = std::exchange(foundBefore_, {});
    while (true) {
        if (const Rc rc = way_.dedup->find(storagePool_, chunks, found_); rc.failed()) return rc;
        const auto other = std::ranges::find(found_, Dedup::Found::underWay);
        if (other == found_.end()) return {};
        const ChunkId& chunk = chunks[static_cast<std::size_t>(other - found_.begin())];
        if (!way_.dedup->waitFor(storagePool_, chunk)) *other = Dedup::Found::no;
        if (const Rc rc = goOn(0); rc.failed()) return rc;
    }
}

bool SentVerbs::wants(std::size_t index) const {
    return found_[index] == Dedup::Found::no || testFlag(TEST_SENDDUPLICATECHUNKS);
}

Rc SentVerbs::sendChunk(std::size_t index, const ChunkId& chunk, bool compressed) {
    const bool wanted = wants(index);
    chunkBytes_ += chunk.size;
    (wanted ? newBytes_ : untoldBytes_) += chunk.size;
    way_.dedup->sent(storagePool_, chunk);
    return cuDistDedupChunk(*way_.session, {chunk.digest, chunk.size, chunk.type == DigestType::sha256},
                            compressed && wanted, wanted, !wanted);
}

Rc SentVerbs::endChunks(ByteView digest) {
    if (untoldBytes_ != 0)
        if (const Rc rc = goOn(0); rc.failed()) return rc;
    return cuSendEndDataStream(*way_.session, digest);
}

}  // namespace zar
