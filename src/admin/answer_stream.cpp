#include "admin/answer_stream.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "admin/output.h"
#include "admin/sign_on.h"
#include "base/ebcdic.h"
#include "base/text/bytes.h"
#include "options/codes.h"
#include "session/conversation/admin_commands.h"
#include "session/session.h"

namespace zar {

bool AnswerStream::read(std::span<std::uint8_t> room) {
    while (rc_.ok() && !room.empty()) {
        if (state_.responseAt == state_.responsePiece.size()) {
            state_.responseAt = 0;
            if (const Rc rc = cuGetAdmCmdResp(*state_.session, state_.responsePiece); rc.failed()) fail(rc);
            continue;
        }
        const std::size_t size = std::min(room.size(), state_.responsePiece.size() - state_.responseAt);
        std::memcpy(room.data(), state_.responsePiece.data() + state_.responseAt, size);
        state_.responseAt += size;
        room = room.subspan(size);
    }
    return rc_.ok();
}

std::string AnswerStream::text(std::size_t size, std::size_t most) {
    std::string text;
    std::uint8_t bytes[512];
    while (size > 0) {
        const auto part = std::span(bytes).first(std::min(size, sizeof bytes));
        if (!read(part)) return {};
        size -= part.size();
        text.append(reinterpret_cast<const char*>(bytes), std::min(part.size(), most - text.size()));
    }
    cvtEbcdicToAscii(state_.session->attr.serverCharSet,
                     {reinterpret_cast<std::uint8_t*>(text.data()), text.size()});
    return text;
}

ServerEvent AnswerStream::event() {
    constexpr std::size_t fixedPart = 51, descriptors = 15, mostData = 8433;
    std::array<std::uint8_t, fixedPart> fixed{};
    if (!read(fixed)) return {};
    ByteReader fields(fixed);
    fields.skip(4);
    const std::uint32_t session = fields.u32();
    fields.skip(descriptors - 8);
    struct Place {
        std::size_t at = 0, size = 0;
    };
    std::array<Place, 9> places;
    std::size_t all = 0;
    for (Place& place : places) {
        place.at = fields.u16();
        place.size = fields.u16();
        all += place.size;
    }
    if (all > mostData) {
        refuse();
        return {};
    }
    const std::string data = text(all);
    const auto field = [&](const Place& place, std::size_t most) {
        const bool inside = place.at <= data.size() && place.size <= data.size() - place.at;
        return inside ? data.substr(place.at, std::min(place.size, most)) : std::string();
    };
    return {session, field(places[1], 64), field(places[8], 1608)};
}

void AnswerStream::refuse() {
    state_.session->breakOff();
    if (rc_.ok()) fail(rc::outOfSequence);
}

void AnswerStream::fail(Rc rc) {
    rc_ = rc;
    if (state_.stopped && state_.follows()) return;
    raiseRc(state_, rc);
    admRcMessage(state_, rc);
    admMsg(state_, 8001, Output::console, rc);
    admMsg(state_, 8064, Output::console);
    if (state_.mode == AdminMode::interactive) {
        signOnAgain(state_);
    } else {
        admSignOff(state_);
        state_.ends = true;
    }
}

}  // namespace zar
