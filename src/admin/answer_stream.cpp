#include "admin/answer_stream.h"

#include <algorithm>
#include <cstring>

#include "admin/output.h"
#include "admin/sign_on.h"
#include "base/ebcdic.h"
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
    signOnAgain(state_);
}

}  // namespace zar
