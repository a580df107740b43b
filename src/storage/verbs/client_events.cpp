#include "storage/verbs/client_events.h"

#include <algorithm>

#include "base/text/format.h"
#include "session/session.h"
#include "storage/verbs/wanted_events.h"
#include "wire/server_verbs.h"

namespace zar {

Rc noteEvent(ClientSession& session, const ReceivedVerb& verb) {
    verb::EventLog event;
    if (verb.read(event).failed() || !isWantedEvent(event.eventNum)) return {};
    constexpr std::size_t longest = 500;
    std::u16string text = event.msgText.text({}).substr(0, longest);
    std::ranges::replace_if(
        text, [](char16_t c) { return c < u' '; }, u' ');
    session.log(formatText(u"Node '%s': %s\n", session.nodeName, text));
    return {};
}

}  // namespace zar
