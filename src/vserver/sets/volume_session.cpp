#include "vserver/sets/volume_session.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "base/codes.h"
#include "base/crc32.h"
#include "session/codes.h"
#include "vserver/codes.h"
#include "vserver/object_set_codec.h"
#include "wire/header.h"
#include "wire/server_verbs.h"

namespace zar {

namespace {

// The header of a checksum: so begins what stands before each verb.
constexpr std::array<std::uint8_t, extendedHeader> checksumHeader = {
    0, 0, extendedVerb, verbMagic, 0, 3, 0, 0, 0, 0, 0, verb::CRC::fixedPart};
static_assert(verb::CRC::code == 0x30000);

std::size_t findChecksum(ByteView bytes) {
    return static_cast<std::size_t>(std::ranges::search(bytes, checksumHeader).begin() - bytes.begin());
}

// Whether these bytes end with sound verbs, and with the last one as well: no verb goes on behind them.
bool endsWithVerbs(ByteView bytes) {
    for (std::size_t at = findChecksum(bytes); at < bytes.size(); at = findChecksum(bytes)) {
        ByteView rest = bytes.subspan(at);
        while (const auto first = VerbView::of(rest)) {
            const auto checksum = readVerb<verb::CRC>(*first);
            const auto next = checksum ? VerbView::of(rest.subspan(first->size())) : std::nullopt;
            if (!next || checksum->crcValue != utCrc32Update(next->bytes(), 0)) break;
            rest = rest.subspan(first->size() + next->size());
            if (rest.empty()) return true;
        }
        bytes = bytes.subspan(at + 1);
    }
    return false;
}

}  // namespace

Rc QzcPvrSession::goToStart() {
    again_.clear();
    position_ = 0;
    hasChecksums_ = false;
    isFirst_ = true;
    return mounted_ == 1 ? volume_.pvrGoToHomePosition() : mountVolume(1);
}

Rc QzcPvrSession::mountVolume(std::uint8_t number) {
    constexpr std::uint8_t first = 1, next = 2;
    mounted_ = 0;
    const KeptSets* const kept = client_.keptSets;
    if (number > 1 && kept) return rc::volumeUnreadable;  // such a set lies in one file
    if (number > 1) {
        bool confirmed = false;
        if (const Rc rc = vscuSendConfirmRequest(client_); rc.failed()) return rc;
        if (const Rc rc = vscuGetConfirmNumResponse(client_, confirmed); rc.failed()) return rc;
        if (!confirmed) return rc::abortedByUser;
    }
    Parsed<verb::GetVolumeInfoResp> answer;
    VolumeType type{};
    if (const Rc rc = vscuSendGetVolumeInfoRequest(client_, number == 1 ? first : next, number); rc.failed())
        return rc;
    if (const Rc rc = vscuGetGetVolumeInfoResp(client_, answer, type); rc.failed()) return rc;
    pvrOpenRequest request{.name = answer.text(answer->volumeName), .isTape = type == VolumeType::tape};
    if (kept) {
        request = {.name = kept->fileOf(request.name)};
    } else {
        // Sizes of a tape's and a file's blocks, then how many of each; as this machine orders bytes.
        std::array<std::int32_t, 4> specs{};
        std::memcpy(specs.data(), answer->recSpecs.data(), std::min(answer->recSpecs.size(), sizeof specs));
        request.tapeBlockSize = static_cast<std::size_t>(std::max(specs[0], 0));
        request.buffers = static_cast<std::size_t>(std::max(specs[request.isTape ? 2 : 3], 0));
    }
    if (const Rc rc = volume_.pvrMountVolume(request); rc.failed()) return rc;
    mounted_ = number;
    position_ = 0;
    return {};
}

// With the next volume, where this one has ended.
Rc QzcPvrSession::goOn(Rc rc) {
    return rc == rc::finished ? mountVolume(static_cast<std::uint8_t>(mounted_ + 1)) : rc;
}

// At the end of the volume rc::finished, with what there was.
Rc QzcPvrSession::readSome(std::span<std::uint8_t> room, std::size_t& got) {
    const std::size_t known = std::min(room.size(), again_.size());
    std::copy_n(again_.begin(), known, room.begin());
    again_.erase(again_.begin(), again_.begin() + static_cast<std::ptrdiff_t>(known));
    got = known;
    if (known == room.size()) return {};
    const Rc rc = volume_.pvrRead(room.subspan(known), got);
    position_ += got;
    got += known;
    return rc;
}

// Of one verb, which may go on in the next volume; 49 when it would go on behind the last one.
Rc QzcPvrSession::readRequestedAmount(std::span<std::uint8_t> room, std::size_t& have, std::size_t wanted) {
    while (have < wanted) {
        std::size_t got = 0;
        const Rc rc = readSome(room.subspan(have, wanted - have), got);
        have += got;
        if (rc == rc::finished && hasChecksums_ && endsWithVerbs(room.first(have))) return rc::outOfSequence;
        if (rc == rc::finished) split_ = have;
        if (const Rc next = goOn(rc); next.failed()) return next;
    }
    return {};
}

// `isBehindEnd`: the volume ends before, and nothing was skipped.
Rc QzcPvrSession::skip(std::uint64_t size, bool& isBehindEnd) {
    const std::size_t known = static_cast<std::size_t>(std::min<std::uint64_t>(size, again_.size()));
    const std::uint64_t start = position_ - again_.size();
    std::uint64_t skipped = 0;
    const Rc rc = volume_.pvrSkip(size - known, skipped);
    again_.erase(again_.begin(), again_.begin() + static_cast<std::ptrdiff_t>(known));
    position_ += skipped;
    isBehindEnd = rc == rc::finished;
    if (!isBehindEnd) return rc;
    again_.clear();
    position_ = start;
    const Rc home = volume_.pvrGoToHomePosition();
    return home.ok() ? volume_.pvrSkip(start, skipped) : home;
}

// Or the end of the volume: then the header of the verb before was right. Without checksums any verb will do.
bool QzcPvrSession::isVerbNext() {
    std::array<std::uint8_t, extendedHeader> next{};
    std::size_t got = 0;
    const Rc rc = readSome(next, got);
    again_.insert(again_.begin(), next.begin(), next.begin() + static_cast<std::ptrdiff_t>(got));
    if (got == 0) return rc == rc::finished;
    if (hasChecksums_) return rc.ok() && next == checksumHeader;
    const std::size_t header = verbHeaderSize(std::span(next).first<shortHeader>());
    const std::size_t size =
        header == shortHeader ? ByteReader(next).u16() : ByteReader(std::span(next).subspan(8)).u32();
    return header != 0 && got >= header && size >= header && size <= longestVerb;
}

// Behind the first of these bytes.
Rc QzcPvrSession::findNextVerb(ByteView passed) {
    hasGap_ = true;
    again_.insert(again_.begin(), passed.begin() + 1, passed.end());
    std::vector<std::uint8_t> bytes = std::exchange(again_, {});
    while (true) {
        const std::size_t at = findChecksum(bytes);
        const std::size_t kept = std::min(bytes.size(), checksumHeader.size() - 1);
        bytes.erase(bytes.begin(), at < bytes.size() ? bytes.begin() + static_cast<std::ptrdiff_t>(at)
                                                     : bytes.end() - static_cast<std::ptrdiff_t>(kept));
        if (bytes.size() > kept) {
            again_ = std::move(bytes);
            return {};
        }
        std::size_t got = 0;
        bytes.resize(kept + longestSmallVerb);
        const Rc rc = readSome(std::span(bytes).subspan(kept), got);
        bytes.resize(kept + got);
        if (got > 0) continue;
        if (const Rc next = goOn(rc); next.failed()) return next;
    }
}

// 49 for what is none.
Rc QzcPvrSession::readHeader(std::span<std::uint8_t> room, std::size_t& have, std::size_t& size,
                             std::uint32_t& code) {
    if (const Rc rc = readRequestedAmount(room, have, shortHeader); rc.failed()) return rc;
    const std::size_t header = verbHeaderSize(room.first<shortHeader>());
    if (header == 0) return rc::outOfSequence;
    if (const Rc rc = readRequestedAmount(room, have, header); rc.failed()) return rc;
    const bool isShort = header == shortHeader;
    size = isShort ? ByteReader(room).u16() : ByteReader(room.subspan(8)).u32();
    code = isShort ? room[2] : ByteReader(room.subspan(4)).u32();
    return size < header || size > longestVerb ? rc::outOfSequence : rc::success;
}

Rc QzcPvrSession::read(ReceivedVerb& verb, Data data) {
    verb.clear();
    hasGap_ = false;
    BufferLease buffer = client_.getBuffer();
    if (!buffer) return rc::commEnded;
    const std::span<std::uint8_t> room = buffer.room();
    announced_.reset();
    std::size_t have = 0;
    bool isAskedAgain = false;
    while (true) {
        const std::uint8_t volume = mounted_;
        const std::optional<Announced> announced = announced_;
        bool isMeant = false;
        Rc rc = readNext(room, have, data, isMeant);
        if (rc.ok() && isMeant) {
            isFirst_ = false;
            return verb.hold(buffer) ? rc::success : rc::outOfSequence;
        }
        if (rc.ok()) {
            have = 0;
            continue;
        }
        if (rc != rc::outOfSequence || isFirst_) return rc;
        // What does not go on with the verb may be another volume. The same one again is damaged.
        if (mounted_ != volume && !std::exchange(isAskedAgain, true)) {
            again_.clear();
            if (rc = mountVolume(mounted_); rc.failed()) return rc;
            have = split_;
            announced_ = announced;
            continue;
        }
        if (rc = findNextVerb(room.first(have)); rc.failed()) return rc;
        announced_.reset();
        have = 0;
    }
}

// One verb, which is for the caller unless it is a checksum or data that he skips.
Rc QzcPvrSession::readNext(std::span<std::uint8_t> room, std::size_t& have, Data data, bool& isMeant) {
    std::size_t size = 0;
    std::uint32_t code = 0;
    const std::uint8_t volume = mounted_;
    const bool hasBegun = have > 0;  // in the volume before
    if (const Rc rc = readHeader(room, have, size, code); rc.failed()) return rc;
    if (code == verb::CRC::code) {
        if (const Rc rc = readRequestedAmount(room, have, size); rc.failed()) return rc;
        const auto view = VerbView::of(room.first(have));
        const auto checksum = view ? zar::readVerb<verb::CRC>(*view) : std::nullopt;
        if (!checksum) return rc::outOfSequence;
        announced_ = Announced{checksum->vbFollowing, checksum->crcValue};
        hasChecksums_ = true;
        return {};
    }
    const std::optional<Announced> announced = std::exchange(announced_, std::nullopt);
    if (hasChecksums_ && (!announced || announced->code != code)) return rc::outOfSequence;
    const bool isSkipped = data == Data::skipped && (code == verb::Data::code || code == verb::ExtData::code);
    if (isSkipped) {
        bool isBehindEnd = false;
        if (const Rc rc = skip(size - have, isBehindEnd); rc.failed() || !isBehindEnd) return rc;
    }
    if (const Rc rc = readRequestedAmount(room, have, size); rc.failed()) return rc;
    isDamaged_ = announced && announced->checksum != utCrc32Update(room.first(have), 0);
    isMeant = !isSkipped;
    // One that goes on in the next volume may have been joined with another set's.
    const bool isSure = !isDamaged_ && (hasChecksums_ || (!hasBegun && mounted_ == volume));
    return isSure || isVerbNext() ? rc::success : rc::outOfSequence;
}

}  // namespace zar
