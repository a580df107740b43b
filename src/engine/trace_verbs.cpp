/*
 * Carries a question about tracing to another process over two named pipes and brings the answer
 * back. askForTrace opens the engine's pipe, creates its own for the answers, signs on, and sends
 * one command after the sign-on was answered without an error. Each verb is read in two steps,
 * first the header, then as many bytes as it announces.
 */
#include "engine/trace_verbs.h"

#include "base/codes.h"
#include "base/text/format.h"
#include "platform/errors.h"
#include "platform/network/pipes.h"

namespace zar {

std::u16string tracePipeName(TracePipe pipe, std::uint32_t process) {
    return formatText(u"\\\\.\\pipe\\KrvTraceTarget%s_%u", pipe == TracePipe::in ? "In" : "Out", process);
}

ByteView traceParty() {
    return traceBytes("Linux");
}

std::optional<VerbView> receiveTraceVerb(PipeTransport& pipe, std::vector<std::uint8_t>& room) {
    room.resize(extendedHeader);
    if (pipe.read(room).failed()) return std::nullopt;
    if (verbHeaderSize(std::span(room).first<4>()) != extendedHeader) return std::nullopt;
    ByteReader header(room);
    header.skip(8);
    const std::uint32_t size = header.u32();
    // The lower bound keeps the subspan below inside the room, the upper one limits what a header
    // can make us allocate. A verb of just a header passes and has nothing more to read.
    if (size < extendedHeader || size > longestVerb) return std::nullopt;
    room.resize(size);
    if (pipe.read(std::span(room).subspan(extendedHeader)).failed()) return std::nullopt;
    return VerbView::of(room);
}

// Here the first two bytes tell the length of the header.
Rc sendTraceBytes(PipeTransport& pipe, std::span<std::uint8_t> verb) {
    verb[1] = extendedHeader;
    return pipe.write(verb);
}

namespace {

using namespace std::chrono_literals;

// Holds for each wait by itself, so a whole request can take longer than this.
constexpr auto patience = 10s;

template <class Verb>
Rc sendCommand(PipeTransport& pipe, std::string_view items) {
    Verb verb;
    verb.items = traceBytes(items);
    return sendTraceVerb(pipe, verb);
}

template <class Verb>
bool receive(PipeTransport& pipe, TraceReply& reply) {
    std::vector<std::uint8_t> room;
    const auto view = receiveTraceVerb(pipe, room);
    const auto verb = view ? readVerb<Verb>(*view) : std::nullopt;
    // The message is a view into `room`, so its text is copied before the room goes. Without a
    // verb `reply` stays as it was.
    if (verb) reply = {verb->result, std::string(traceText(verb->message))};
    return verb.has_value();
}

}  // namespace

Rc askForTrace(std::uint32_t process, TraceRequest request, std::span<const std::string> items,
               TraceReply& reply) {
    const std::u16string in = tracePipeName(TracePipe::in, process);
    const auto milliseconds = static_cast<DWORD>(std::chrono::milliseconds(patience).count());
    if (!WaitNamedPipeW(in.c_str(), milliseconds))
        return GetLastError() == ERROR_SEM_TIMEOUT ? rc::timedOut : rc::notFound;
    // Who has the one pipe is alone with the other.
    PipeTransport commands, answers;
    if (commands.open(in, true).failed()) return rc::notFound;
    // Must exist before the sign-on goes out, as the engine answers there.
    if (const Rc rc = answers.create(tracePipeName(TracePipe::out, process)); rc.failed()) return rc;
    answers.whenSilent(patience, noLonger);
    commands.limitWrites(patience);

    verb::ClientTraceSignOn signOn;
    // A named string, because the sign-on keeps just a view of it until it is sent.
    const std::string type = std::string(traceText(traceParty())) + '\0';
    signOn.party.type = traceBytes(type);
    if (sendTraceVerb(commands, signOn).failed() || answers.accept(patience).failed() ||
        !receive<verb::ClientTraceSignOnResp>(answers, reply))
        return rc::timedOut;
    // A refusal is an answer, too: the call succeeds and `reply` tells the reason.
    if (reply.level == TraceLevel::error) return {};

    std::string list;
    // "ON" becomes "-ON", a zero and the closing zero; no items give an empty list without any
    // zero.
    for (const std::string& item : items) list += '-' + item + '\0';
    if (!list.empty()) list += '\0';
    const Rc sent = request == TraceRequest::enable ? sendCommand<verb::ClientTraceEnableCmd>(commands, list)
                    : request == TraceRequest::query
                        ? sendCommand<verb::ClientTraceQueryCmd>(commands, list)
                        : sendCommand<verb::ClientTraceDisableCmd>(commands, list);
    return sent.ok() && receive<verb::ClientTraceCmdResp>(answers, reply) ? rc::success : rc::timedOut;
}

}  // namespace zar
