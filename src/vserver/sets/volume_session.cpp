#include "vserver/sets/volume_session.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/trace/trace.h"
#include "session/codes.h"
#include "vserver/object_set_codec.h"
#include "wire/header.h"
#include "wire/server_verbs.h"

namespace zar {

Rc QzcPvrSession::goToStart() {
    return mounted_ == 1 ? volume_.pvrGoToHomePosition() : mountVolume(1);
}

Rc QzcPvrSession::mountVolume(std::uint8_t number) {
    constexpr std::uint8_t first = 1, next = 2;
    mounted_ = 0;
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
    // Sizes of a tape's and a file's blocks, then how many of each; as this machine orders bytes.
    std::array<std::int32_t, 4> specs{};
    std::memcpy(specs.data(), answer->recSpecs.data(), std::min(answer->recSpecs.size(), sizeof specs));
    request.tapeBlockSize = static_cast<std::size_t>(std::max(specs[0], 0));
    request.buffers = static_cast<std::size_t>(std::max(specs[request.isTape ? 2 : 3], 0));
    if (const Rc rc = volume_.pvrMountVolume(request); rc.failed()) return rc;
    mounted_ = number;
    return {};
}

// With the next volume, where this one has ended.
Rc QzcPvrSession::goOn(Rc rc) {
    return rc == rc::finished ? mountVolume(static_cast<std::uint8_t>(mounted_ + 1)) : rc;
}

Rc QzcPvrSession::readRequestedAmount(std::span<std::uint8_t> room) {
    while (!room.empty()) {
        std::size_t got = 0;
        const Rc rc = volume_.pvrRead(room, got);
        room = room.subspan(got);
        if (const Rc next = goOn(rc); next.failed()) return next;
    }
    return {};
}

Rc QzcPvrSession::skip(std::uint64_t size) {
    while (size > 0) {
        std::uint64_t skipped = 0;
        const Rc rc = volume_.pvrSkip(size, skipped);
        size -= skipped;
        if (const Rc next = goOn(rc); next.failed()) return next;
    }
    return {};
}

Rc QzcPvrSession::read(ReceivedVerb& verb, Data data) {
    constexpr Rc noVerb{49};
    verb.clear();
    BufferLease buffer = client_.getBuffer();
    if (!buffer) return rc::commEnded;
    const std::span<std::uint8_t> room = buffer.room();
    std::optional<verb::CRC> announced;  // of the verb behind it
    while (true) {
        if (const Rc rc = readRequestedAmount(room.first(shortHeader)); rc.failed()) return rc;
        const std::size_t header = verbHeaderSize(room.first<shortHeader>());
        if (header == 0) return noVerb;
        if (const Rc rc = readRequestedAmount(room.subspan(shortHeader, header - shortHeader)); rc.failed())
            return rc;
        const bool isShort = header == shortHeader;
        const std::size_t size = isShort ? ByteReader(room).u16() : ByteReader(room.subspan(8)).u32();
        const std::uint32_t code = isShort ? room[2] : ByteReader(room.subspan(4)).u32();
        if (size < header || size > longestVerb) return noVerb;
        const bool isData = code == verb::Data::code || code == verb::ExtData::code;
        if (!isData || data == Data::wanted) {
            if (const Rc rc = readRequestedAmount(room.subspan(header, size - header)); rc.failed())
                return rc;
            const ByteView whole = room.first(size);
            if (const auto view = VerbView::of(whole); view && view->is<verb::CRC>()) {
                announced = zar::readVerb<verb::CRC>(*view);
                continue;
            }
            isDamaged_ = announced &&
                         (announced->vbFollowing != code || announced->crcValue != utCrc32Update(whole, 0));
            return verb.hold(buffer) ? rc::success : noVerb;
        }
        if (const Rc rc = skip(size - header); rc.failed()) return rc;
        announced.reset();
    }
}

}  // namespace zar
