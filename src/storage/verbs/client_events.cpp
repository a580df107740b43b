#include "storage/verbs/client_events.h"

#include <algorithm>
#include <array>

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "wire/server_verbs.h"

namespace zar {
namespace {

constexpr unsigned firstEvent = 14000;
// Files that went back into virtual machines: when it began, what became of how many, and how it ended.
constexpr std::array wanted = {14188u, 14189u, 14190u, 14309u, 14310u, 14311u};

constexpr auto bits = [] {
    std::array<std::uint8_t, 125> vector{};
    for (const unsigned event : wanted)
        vector[(event - firstEvent) / 8] |= static_cast<std::uint8_t>(0x80 >> (event - firstEvent) % 8);
    return vector;
}();

}  // namespace

ByteView wantedEvents() {
    return bits;
}

Rc noteEvent(ClientSession& session, const ReceivedVerb& verb) {
    verb::EventLog event;
    if (verb.read(event).failed() || std::ranges::find(wanted, event.eventNum) == wanted.end()) return {};
    std::u16string text = event.msgText.text({});
    std::ranges::replace_if(
        text, [](char16_t c) { return c < u' '; }, u' ');
    (void)errorLogWrite(formatText(u"Node '%s': %s\n", session.nodeName, text));
    return {};
}

}  // namespace zar
