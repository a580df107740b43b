// What a running engine and somebody who asks about its trace say to each other. The engine listens on
// one named pipe; the other one brings its answers, and belongs to whoever asks.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/text/dates.h"
#include "session/transport/pipe_transport.h"
#include "wire/codes.h"
#include "wire/verb_reader.h"
#include "wire/verb_writer.h"

namespace zar {

enum class TraceLevel : std::uint8_t { success = 0, warning = 8, error = 12 };

// Who speaks, in both sign-ons.
struct TraceParty {
    std::uint8_t charSet = 21;
    dsDate time = dateGetCurrent();
    ByteView type;
    std::uint16_t version = 7, release = 1, level = 4, subLevel = 0;
    std::array<std::uint8_t, 16> functions{};

    void fields(auto& field) {
        ZAR_EACH(field, charSet, time, type, version, release, level, subLevel, functions);
    }
};

namespace verb {

struct ClientTraceSignOn : Verb<0x60400, 50> {
    std::uint16_t verbVersion = 1;
    TraceParty party;  // its type ends with a zero

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        party.fields(field);
    }
};

struct ClientTraceSignOnResp : Verb<0x60500, 55, 1> {
    std::uint16_t verbVersion = 1;
    TraceLevel result = TraceLevel::success;
    ByteView message;
    TraceParty party;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, result);
        field.later("message", message);
        party.fields(field);
        field.place();
    }
};

// Each item is a text that ends with a zero and begins with a letter that means nothing; an empty
// text ends them.
template <std::uint32_t id>
struct ClientTraceCommand : Verb<id, 50> {
    std::uint16_t verbVersion = 1;
    ByteView items;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, items);
        field.reserved(32);
    }
};
using ClientTraceEnableCmd = ClientTraceCommand<0x60000>;
using ClientTraceDisableCmd = ClientTraceCommand<0x60100>;
using ClientTraceQueryCmd = ClientTraceCommand<0x60200>;

// As long as a verb can be, whatever it says.
struct ClientTraceCmdResp : Verb<0x60300, 64> {
    std::uint16_t verbVersion = 1;
    TraceLevel result = TraceLevel::success;
    ByteView message;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, result);
        field.reserved(13);
        field("message", message);
        field.reserved(32);
    }
};

// Ends the listener, which answers nothing.
struct ClientTraceShutdown : Verb<0x60600, 46> {
    std::uint16_t verbVersion = 1;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.reserved(32);
    }
};

}  // namespace verb

enum class TracePipe { in, out };  // as the engine sees them
// For PipeTransport::whenSilent: who said nothing for so long is given up.
inline bool noLonger(const std::stop_token&) {
    return false;
}

std::u16string tracePipeName(TracePipe pipe, std::uint32_t process);

// "Linux", as both sign-ons tell it.
ByteView traceParty();

// A text as a verb carries it, and back.
inline ByteView traceBytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
inline std::string_view traceText(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The next whole verb, in the caller's room; nothing for what is none.
std::optional<VerbView> receiveTraceVerb(PipeTransport& pipe, std::vector<std::uint8_t>& room);

Rc sendTraceBytes(PipeTransport& pipe, std::span<std::uint8_t> verb);
template <class Verb>
Rc sendTraceVerb(PipeTransport& pipe, const Verb& verb) {
    std::vector<std::uint8_t> room(longestVerb);
    if (const Rc rc = writeVerb(verb, room); rc.failed()) return rc;
    if constexpr (Verb::code == verb::ClientTraceCmdResp::code)
        (void)putVerbHeader(room, Verb::code, room.size());
    else
        room.resize(VerbView::of(room)->size());
    return sendTraceBytes(pipe, room);
}

// --- Asking another process about its trace ---

struct TraceReply {
    TraceLevel level = TraceLevel::success;
    std::string text;
};

// `items` as the command takes them: "TRACEFILE=C:\\trace.txt", or "ON" for a query. rc::notFound when no
// process of that number listens to this user, rc::timedOut when it does not answer.
enum class TraceRequest { enable, disable, query };
Rc askForTrace(std::uint32_t process, TraceRequest request, std::span<const std::string> items,
               TraceReply& reply);

}  // namespace zar
