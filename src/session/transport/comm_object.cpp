/*
 * Carries verbs between a session and its transport, which either hands over whole buffers or is a
 * stream of bytes. On the way out a verb may be preceded by its CRC, and on a stream small ones
 * are gathered and packed into one block. On the way in a packed block is dealt out verb by verb
 * before the stream is read again. Unless both directions have their own threads, a read from a
 * stream first sends what is gathered. The mutex guards the transport and the buffer pool against
 * an abort from another thread, and an abort during an open is remembered until there is a
 * transport to break off.
 */
#include "session/transport/comm_object.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/hex_text.h"
#include "base/threads/shutdown.h"
#include "base/threads/threads.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "reduction/packing.h"
#include "session/codes.h"
#include "session/conversation/refusals.h"
#include "session/transport/tcp_connect.h"
#include "system/codes.h"
#include "wire/authentication_verbs.h"
#include "wire/backup_verbs.h"
#include "wire/catalogue.h"
#include "wire/data_verbs.h"
#include "wire/restore_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"
#include "wire/verb_dump.h"

namespace zar {
namespace {

// Numbered texts of the trace.
template <class... Args>
void traceMessage(TraceClass traceClass, MessageNumber number, const Args&... inserts) {
    if (traceOn(traceClass)) [[unlikely]]
        traceLine(nlMsgText(number, inserts...));
}

// How a session begins, and what is asked once. Of the many others their senders tell what matters.
bool isSingle(ByteView verb) {
    constexpr std::uint32_t codes[] = {
        verb::Identify::code,     verb::IdentifyResp::code,    verb::SAIdentifyResp::code,
        verb::SignOn::code,       verb::SignOnEnhanced::code,  verb::SignOnEnhanced2::code,
        verb::SignOnResp::code,   verb::SignOnEResp::code,     verb::SignOnAuth::code,
        verb::SignOnAuthEx::code, verb::AuthResult::code,      verb::AuthResultEx::code,
        verb::OpenReg::code,      verb::ObjRtrv::code,         verb::ObjRtrvEnhanced::code,
        verb::ObjectDel::code,    verb::SignOnSimpleAuth::code};
    const auto view = VerbView::of(verb);
    return view && std::ranges::find(codes, view->code()) != std::end(codes);
}

// The hex dump is made from a copy without secrets. Up to 192 bytes are shown whole; of 500 bytes
// only the first and the last 96 appear, unless TR_COMMFULL is on.
void traceVerb(ByteView verb, const char* direction) {
    if (traceOn(TR_VERBDETAIL) || (traceOn(TR_VERBINFO) && isSingle(verb))) [[unlikely]]
        trPrintVerb(verb);
    if (traceOn(TR_COMMDETAIL) || traceOn(TR_COMMFULL)) [[unlikely]] {
        constexpr std::size_t end = 96;
        const std::vector<std::uint8_t> shown = withoutSecrets(verb);
        const std::span<const std::uint8_t> bytes(shown);
        if (traceOn(TR_COMMFULL) || bytes.size() <= 2 * end)
            traceLine(formatNarrow("%s: data:\n%s\n", direction, pkHexFormat(bytes, HexMode::groups)));
        else
            traceLine(formatNarrow("%s: data:\n-> first %d bytes (%d total):\n%s\n<- last %d bytes:\n%s\n",
                                   direction, end, bytes.size(),
                                   pkHexFormat(bytes.first(end), HexMode::groups), end,
                                   pkHexFormat(bytes.last(end), HexMode::groups)));
    }
}

// The log is written only for a refusal that isNewRefusal calls new, but the return code is the
// same either way. The start is filled with zeros, so that fewer than four bytes can be printed as
// well.
Rc refuseHeader(const char* reason, ByteView verb) {
    const std::string kind = formatNarrow("sessRecvVerb(): %s\n", reason);
    if (!isNewRefusal(kind)) return rc::outOfSequence;
    std::array<std::uint8_t, shortHeader> start{};
    std::ranges::copy(verb.first(std::min(verb.size(), start.size())), start.begin());
    (void)errorLogWrite(kind);
    (void)errorLogWrite(formatNarrow("sessRecvVerb(): length=%04x, verb=%02x,magic=%02x\n",
                                     start[0] << 8 | start[1], start[2], start[3]));
    return rc::outOfSequence;
}

}  // namespace

bool isCommFailure(Rc rc) {
    // From names, libraries and virtual machines to TLS.
    const bool ofOthers =
        rc.number() <= rc::spelledOtherwise.number() && rc.number() >= rc::serverSilent.number();
    return rc.number() <= rc::connectionClosed.number() && !ofOthers;
}

CommObject::CommObject(CommMethod method, std::unique_ptr<Transport> accepted) {
    adopt(method, std::move(accepted));
}

CommObject::~CommObject() {
    detach();
}

void CommObject::adopt(CommMethod method, std::unique_ptr<Transport> accepted) {
    method_ = method;
    attach(std::move(accepted));
}

// A transport with buffers of its own brings their pool, so that a borrowed buffer can be given to
// it as it is; a stream gets a new pool. Packing starts switched off, because each connection has
// to agree on it anew.
void CommObject::attach(std::unique_ptr<Transport> transport, std::size_t buffers) {
    BufferTransport* carrier = transport->buffers();
    auto pool = carrier ? carrier->pool() : VerbBufferPool::make(buffers);
    packs = packsData = false;
    readSends_ = true;
    const std::lock_guard lock(mutex_);
    pool_ = std::move(pool);
    transport_ = std::move(transport);
    // An abort during the open found no transport and could only set the flag; it is carried out
    // here, under the same lock.
    if (aborted_) transport_->abort();
}

void CommObject::detach() {
    // Declared before the lock and so destroyed after it: abort and partnerIsGone need not wait
    // while the transport is taken down.
    std::unique_ptr<Transport> closed;  // outside the lock
    const std::lock_guard lock(mutex_);
    closed = std::move(transport_);
    gathered_.clear();
    unpacked_ = {};
    pool_.reset();
    // The object can be opened again, and an abort meant for the old connection must not end the
    // next one.
    opening_ = aborted_ = givenUp_ = false;
}

// The last verb bypasses sendVerb, so no CRC announces it. On a stream it may join the gathered
// ones, which is why sendGathered has to follow. Failures of both are dropped, and the result is
// that of closing the transport.
Rc CommObject::close(BufferLease lastVerb) {
    Rc rc;
    if (transport_) {
        if (const std::optional<VerbView> verb = VerbView::of(lastVerb.room())) {
            traceVerb(verb->bytes(), "commWrite");
            (void)put(std::move(lastVerb), verb->size(), BufferTransport::Urgency::last);
        }
        (void)sendGathered();
        rc = transport_->close();
    }
    detach();
    return rc;
}

void CommObject::abort() {
    const std::lock_guard lock(mutex_);
    // Stays false on a closed object, so that a late abort does not spoil the next open. noBuffer
    // reads it to tell an abort from an ordinary end.
    aborted_ = opening_ || transport_;
    if (!transport_) return;
    transport_->abort();
    pool_->close();
}

bool CommObject::partnerIsGone() {
    const std::lock_guard lock(mutex_);
    return !transport_ || transport_->partnerIsGone();
}

void CommObject::whenSilent(std::chrono::milliseconds limit, StillThere stillThere,
                            std::chrono::minutes patience) {
    using Clock = std::chrono::steady_clock;
    StreamTransport* const stream = transport_ ? transport_->stream() : nullptr;
    if (!stream) return;
    // The stream calls back at least once a second when the limit is longer, so that a shutdown or
    // the end of patience is noticed well before the limit.
    const std::chrono::milliseconds step = std::min(limit, std::chrono::milliseconds(1000));
    const auto goesOn = [this, stream, limit, step, patience, ask = std::move(stillThere),
                         heard = verbs_.load(), since = Clock::now(),
                         asked = Clock::now()](const std::stop_token& aborted) mutable {
        const auto now = Clock::now();
        // Verbs in either direction end the silence. It is already one step old when this runs:
        // with a limit of 60 seconds and a step of 1, the call one second after a verb sets both
        // times back to that verb, and the question comes at 60 seconds, not 61.
        if (const std::uint64_t count = verbs_; std::exchange(heard, count) != count)
            since = asked = now - step;
        const bool ends = shutdownIsWished();
        // Compared in whole minutes, because the default patience, minutes::max(), would overflow
        // if it were converted to the clock's finer unit. With a patience of 5, a silence of 4:59
        // counts as 4 and goes on; 5:00 ends it.
        givenUp_ = std::chrono::floor<std::chrono::minutes>(now - since) >= patience ||
                   (ends && now - since >= limit);
        if (givenUp_) return false;
        if (now - asked < (ends ? std::min<Clock::duration>(limit, endingLimit()) : limit)) return true;
        asked = now;
        // Others reach the server, and this line leads nowhere: the computer has another address now, or a
        // router has forgotten it. The system would try for a quarter of an hour.
        if (stream->unconfirmedFor() >= 2 * limit) return false;
        const bool greets = ask(aborted);
        // Without a shutdown the flag stays false, and the caller gets the transport's own error.
        // During one, failure turns that error into rc::abortedByUser.
        givenUp_ = ends && !greets;
        if (givenUp_) noteSilenceAtEnd();
        return greets;
    };
    stream->whenSilent(step, goesOn);
}

bool serverGreets(const CommInfo& info, std::chrono::milliseconds limit, const std::stop_token& aborted) {
    CommObject probe;
    const std::stop_callback onAbort(aborted, [&] { probe.abort(); });
    // If the stop was requested earlier, the callback has already run on a closed probe, where
    // abort does nothing; hence the question here.
    if (aborted.stop_requested() || probe.open(info).failed()) return false;
    // The probe itself asks nobody: one limit of silence ends it, so probes cannot start further
    // probes.
    probe.whenSilent(limit, [](const std::stop_token&) { return false; });
    Received<verb::IdentifyResp> greeting;
    return ask(probe, verb::Identify(), greeting).ok();
}

BufferLease CommObject::getBuffer() {
    return pool_ ? pool_->borrow() : BufferLease();
}

// Why there was no buffer to be had.
Rc CommObject::noBuffer() {
    if (threadStopRequested()) return rc::abortedByUser;
    const std::lock_guard lock(mutex_);
    return aborted_ ? rc::commAborted : rc::commEnded;
}

// Once the other end was given up, the transport's code tells only how the wait broke off, so the
// reason takes its place. Success is passed on even then.
Rc CommObject::failure(Rc rc) const {
    if (rc.ok() || !givenUp_) return rc;
    return shutdownIsWished() ? rc::abortedByUser : rc::serverSilent;
}

Rc CommObject::put(BufferLease verb, std::size_t size, BufferTransport::Urgency urgency) {
    if (BufferTransport* buffers = transport_->buffers())
        return buffers->give(std::move(verb), size, urgency);
    return write(*transport_->stream(), verb.room().first(size));
}

// The caller has made sure that this is a valid verb, for the view is used unchecked. Nothing is
// gathered while CRCs are sent. With packs on and packsData off, a data verb of 2000 bytes is
// gathered, but one of 3000 goes alone.
Rc CommObject::write(StreamTransport& stream, ByteView verb) {
    // Attributes and small files take a tenth of their room together, and next to no time.
    constexpr std::size_t smallData = 2048;
    const bool isData = isDataVerb(VerbView::of(verb)->code());
    const bool gathers = packs && crc == CrcProtocol::none && verb.size() <= packedBlock &&
                         (packsData || verb.size() <= smallData || !isData);
    // What was gathered earlier goes out first, both when the block would overflow and when this
    // verb travels alone; otherwise verbs would overtake each other.
    if (!gathers || gathered_.size() + verb.size() > packedBlock)
        if (const Rc rc = sendGathered(); rc.failed()) return rc;
    if (!gathers) return stream.write(verb);
    gathered_.insert(gathered_.end(), verb.begin(), verb.end());
    if (isData) gatheredData_ += verb.size();
    return {};
}

Rc CommObject::sendGathered() {
    constexpr std::size_t worthIt = 1024;
    // Only write fills this, and only for streams. Over a buffer transport it is therefore empty,
    // and the return comes before stream() is used.
    if (gathered_.empty()) return {};
    packed_.assign(extendedHeader, 0);
    // If packing gains nothing to send or the header cannot be put, the gathered bytes go out as
    // they are, and the other end reads them as single verbs.
    const bool isSmaller = gathered_.size() >= worthIt && packBlock(gathered_, packed_) != 0 &&
                           putVerbHeader(packed_, verb::PackedVerbs::code, packed_.size());
    const Rc rc = transport_->stream()->write(isSmaller ? packed_ : gathered_);
    // What is packed as one has become smaller alike.
    if (isSmaller) sparedData_ += (gathered_.size() - packed_.size()) * gatheredData_ / gathered_.size();
    gatheredData_ = 0;
    gathered_.clear();
    return rc;
}

// Sends the verb that announces this one and its CRC.
Rc CommObject::protect(BufferLease& verb, const VerbView& view) {
    // The mode dataVerbs leaves all others unannounced. The CRC covers the whole verb with its
    // header, as checkCrc expects, and its verb needs a second buffer while the caller's is still
    // held.
    if (crc == CrcProtocol::dataVerbs && !isDataVerb(view.code())) return {};
    verb::CRC announced;
    {
        const InstrInterval timed(InstrCategory::crc);
        announced.crcValue = utCrc32Update(view.bytes(), 0);
    }
    announced.vbFollowing = view.code();
    ZAR_TRACE(TR_SESSVERB, "Calculated CRC value: %x\n", announced.crcValue);
    if (testFlag(TEST_CRC)) [[unlikely]]
        crcFaults_.spoil(announced, verb.room().first(view.size()));
    BufferLease buffer = getBuffer();
    if (!buffer) return noBuffer();
    if (Rc rc = writeVerb(announced, buffer.room()); rc.failed()) return rc;
    return put(std::move(buffer), verb::CRC::fixedPart, BufferTransport::Urgency::waits);
}

Rc CommObject::sendVerb(BufferLease verb) {
    if (!transport_) return rc::commNotOpen;
    if (!verb) return noBuffer();
    const std::optional<VerbView> view = VerbView::of(verb.room());
    if (!view) return rc::invalidParameter;
    if (crc != CrcProtocol::none)
        if (Rc rc = protect(verb, *view); rc.failed()) return rc;

    // Copied now, because the view looks into the buffer that put takes away, and the traces
    // afterwards still need both.
    const std::size_t size = view->size();
    const std::uint32_t code = view->code();
    ZAR_TRACE(TR_SESSVERB, "%s", nlMsgText(20768, size, code, trVerbName(code)));
    traceVerb(view->bytes(), "commWrite");
    const Rc rc = put(std::move(verb), size, BufferTransport::Urgency::waits);
    verbs_.fetch_add(1, std::memory_order_relaxed);
    if (rc.ok())
        ZAR_TRACE(TR_SESSVERB, "%s", nlMsgText(20770, size, code, trVerbName(code)));
    else
        traceMessage(TR_SESSVERB, 20773, rc);
    return failure(rc);
}

Rc CommObject::flushVerbs() {
    if (!transport_) return rc::commNotOpen;
    StreamTransport* stream = transport_->stream();
    if (!stream) return failure(transport_->buffers()->flush());
    const Rc rc = sendGathered();
    return failure(rc.ok() ? stream->flush() : rc);
}

Rc CommObject::receiveFromStream(StreamTransport& stream, BufferLease& buffer) {
    if (unpacked_.verbs) return takeUnpacked(buffer);
    // The other end may be waiting for just these verbs before it answers, and then both would
    // wait for ever. After goBothWays the sending thread owns gathered_, so the reader keeps away
    // from it.
    if (readSends_)
        if (const Rc rc = sendGathered(); rc.failed()) return rc;
    const InstrInterval timed(InstrCategory::tcpRead);
    buffer = getBuffer();
    if (!buffer) return noBuffer();
    const std::span<std::uint8_t> room = buffer.room();
    if (Rc rc = stream.read(room.first(shortHeader)); rc.failed()) return rc;
    const std::size_t header = verbHeaderSize(room.first<shortHeader>());
    if (header == 0) return refuseHeader("Invalid verb received.", room);
    if (header > shortHeader)
        if (Rc rc = stream.read(room.subspan(shortHeader, header - shortHeader)); rc.failed()) return rc;

    ByteReader fields(room.first(header));
    std::size_t size = fields.u16();
    std::uint32_t code = fields.u8();
    // An extended header carries the real code and size in two 32-bit fields, which replace those
    // of the short one.
    if (header > shortHeader) {
        fields.skip(1);
        code = fields.u32();
        size = fields.u32();
    }
    const bool isPacked = packs && code == verb::PackedVerbs::code;
    // Checked before the rest is read: a size below the header would wrap around in the
    // subtraction, and one too large would not fit the room. A packed block counts as such only
    // once packs is agreed; until then its code is judged like any other.
    if (size < header || !(isPacked ? size <= packedBlock : isAllowedSize(code, size, largeVerbs)))
        return refuseHeader("Verb exceeds allowed length.", room);
    if (const Rc rc = stream.read(room.subspan(header, size - header)); rc.failed() || !isPacked) return rc;
    if (const Rc rc = unpack(room.subspan(header, size - header)); rc.failed()) return rc;
    return takeUnpacked(buffer);
}

Rc CommObject::unpack(ByteView packed) {
    unpacked_ = {getBuffer(), 0, sizeOfExpanded(packed)};
    if (!unpacked_.verbs) return noBuffer();
    const bool isSound =
        unpacked_.end != 0 && expandBlock(packed, unpacked_.verbs.room().first(unpacked_.end));
    return isSound ? rc::success : refuseHeader("Invalid verbs received.", packed);
}

bool CommObject::isNext(std::uint32_t code) const {
    if (!unpacked_.verbs) return false;
    // Looks only at what is left of a packed block. False does not mean that no such verb is on
    // its way, since the stream is not asked.
    const auto next =
        VerbView::of(unpacked_.verbs.room().subspan(unpacked_.at, unpacked_.end - unpacked_.at));
    return next && next->code() == code;
}

// Each is as good as if it had come alone.
Rc CommObject::takeUnpacked(BufferLease& buffer) {
    const std::span<std::uint8_t> rest =
        unpacked_.verbs.room().subspan(unpacked_.at, unpacked_.end - unpacked_.at);
    const std::optional<VerbView> verb = VerbView::of(rest);
    if (!verb || !isAllowedSize(verb->code(), verb->size(), largeVerbs))
        return refuseHeader("Invalid verb received.", rest);
    // The verb stays where it is, as a part of the block's buffer. With verbs of 100 and 60 bytes,
    // at goes from 0 to 100 to 160; there it meets the end, the block is let go, and the next
    // receive reads the stream.
    buffer = unpacked_.verbs.part(unpacked_.at, verb->size());
    unpacked_.at += verb->size();
    if (unpacked_.at == unpacked_.end) unpacked_ = {};
    return {};
}

Rc CommObject::receiveOne(ReceivedVerb& verb) {
    ZAR_TRACE(TR_SESSVERB, "%s\n", nlMsgText(20762));
    BufferLease buffer;
    BufferTransport* buffers = transport_->buffers();
    if (Rc rc = buffers ? buffers->take(buffer) : receiveFromStream(*transport_->stream(), buffer);
        rc.failed()) {
        traceMessage(TR_SESSVERB, 20763, rc);
        return failure(rc);
    }
    verbs_.fetch_add(1, std::memory_order_relaxed);
    const std::span<const std::uint8_t> start = buffer.room();
    if (!verb.hold(buffer)) return refuseHeader("Invalid verb received.", start);
    ZAR_TRACE(TR_SESSVERB, "%s", nlMsgText(20765, verb.view().size(), verb.code(), trVerbName(verb.code())));
    traceVerb(verb.view().bytes(), "commRead");
    return {};
}

Rc CommObject::receiveVerb(ReceivedVerb& verb) {
    verb.clear();
    if (!transport_) return rc::commNotOpen;
    std::optional<verb::CRC> announced;
    while (true) {
        if (Rc rc = receiveOne(verb); rc.failed()) return rc;
        if (!verb.is<verb::CRC>()) [[likely]]
            break;
        verb::CRC next;
        // An announcement has to be followed by its verb, so a second one in a row is refused.
        if (announced || verb.read(next).failed()) return rc::outOfSequence;
        if (next.crcVer == 0) {
            // Version 0 announces the next verb. Any other version switches off the CRCs that this
            // end sends, and the loop goes on to the next verb; the caller gets to see neither.
            announced = next;
        } else if (crc != CrcProtocol::none) {
            crc = CrcProtocol::none;
            traceMessage(TR_SESSVERB, 1871, next.crcVer);
        }
    }
    if (!announced) [[likely]]
        return {};
    return checkCrc(*announced, verb.view());
}

Rc CommObject::checkCrc(const verb::CRC& announced, const VerbView& verb) const {
    // The kind is compared first, since the checksum of a different verb would say nothing about
    // damage on the way.
    if (announced.vbFollowing != verb.code()) {
        if (isNewRefusal("A verb is not the one that was announced.\n"))
            nlPrintf(1867, trVerbName(verb.code()), trVerbName(announced.vbFollowing));
        return rc::unexpected;
    }
    const std::uint32_t found = utCrc32Update(verb.bytes(), 0);
    if (found == announced.crcValue) return {};
    if (isNewRefusal("A verb does not fit its CRC.\n"))
        (void)errorLogWrite(formatNarrow("Server CRC: %x, Client CRC: %x, Verb type: %s\n",
                                         announced.crcValue, found, trVerbName(verb.code())));
    return rc::crcMismatch;
}

std::u16string CommObject::partnerAddress() const {
    return transport_ ? transport_->partnerAddress() : std::u16string();
}
std::u16string CommObject::ownAddress() const {
    return transport_ ? transport_->ownAddress() : std::u16string();
}
std::uint16_t CommObject::partnerPort() const {
    return transport_ ? transport_->partnerPort() : std::uint16_t{0};
}
std::u16string CommObject::sslInformation() const {
    return transport_ ? transport_->sslInformation() : std::u16string();
}

// Only streams measure this. Over buffers or when closed it is zero, so whoever works out a
// throughput has to expect that.
std::chrono::microseconds CommObject::takeSendTime() {
    StreamTransport* stream = transport_ ? transport_->stream() : nullptr;
    return stream ? stream->takeSendTime() : std::chrono::microseconds();
}

}  // namespace zar
