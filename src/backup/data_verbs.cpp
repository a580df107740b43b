/*
 * Fills the session's send buffer with one object's data and sends it verb by verb. A caller takes
 * free room with getRoom, writes there, books the bytes with add and lets SendVerb close the verb.
 * The lease on the buffer is taken when room is first wanted and handed over with each send.
 */
#include "backup/data_verbs.h"

#include <algorithm>
#include <chrono>

#include "base/trace.h"
#include "wire/data_verbs.h"
#include "wire/header.h"

namespace zar {

using Clock = std::chrono::steady_clock;

DataVerbs::DataVerbs(const SendContext& context)
    : context_(context),
      code_(context.session->attr.largeVerbs ? verb::ExtData::code : verb::Data::code),
      headerSize_(verbHeaderSize(code_)) {
    constexpr std::size_t smallest = 4096;
    const std::size_t wanted = std::size_t{context.session->options()->diskBuffSize} * 1024;
    const std::size_t most =
        (context.session->attr.largeVerbs ? longestVerb : longestSmallVerb) - headerSize_;
    // A DISKBUFFSIZE of 1 is 1024 bytes and is raised to 4096; 0 takes what the longest verb
    // leaves beside its header.
    capacity_ = wanted == 0 ? most : std::clamp(wanted, smallest, most);
}

Rc DataVerbs::getRoom(std::span<std::uint8_t>& room) {
    if (!buffer_) buffer_ = context_.session->getBuffer();
    if (!buffer_) return rc::commEnded;
    room = buffer_.room().subspan(headerSize_ + filled_, capacity_ - filled_);
    return {};
}

Rc DataVerbs::SendVerb() {
    if (filled_ == 0) return {};
    // Emptied before anything can fail: a second call after an error finds nothing to send.
    const std::size_t size = headerSize_ + std::exchange(filled_, 0);
    if (!putVerbHeader(buffer_.room(), code_, size)) return rc::systemError;
    const auto start = Clock::now();
    if (const Rc rc = context_.session->sendVerb(std::move(buffer_)); rc.failed()) return rc;

    const std::chrono::duration<double, std::micro> time = Clock::now() - start;
    const Rc answer = context_.tasklet.ccMsgTimer(
        {.kind = Transfer::Kind::network, .ofObject = true, .bytes = size, .microseconds = time.count()});
    if (answer != rc::proceed) return answer;
    return context_.confirm.confirmWhenDue(*context_.session);
}

}  // namespace zar
