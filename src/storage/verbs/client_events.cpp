#include "storage/verbs/client_events.h"

#include <algorithm>

#include "base/files/log_file.h"
#include "base/text/format.h"
#include "session/session.h"
#include "storage/verbs/wanted_events.h"
#include "wire/server_verbs.h"

namespace zar {

Rc noteEvent(ClientSession& session, const ReceivedVerb& verb) {
    verb::EventLog event;
    if (verb.read(event).failed() || !isWantedEvent(event.eventNum)) return {};
    std::u16string text = event.msgText.text({});
    std::ranges::replace_if(
        text, [](char16_t c) { return c < u' '; }, u' ');
    (void)errorLogWrite(formatText(u"Node '%s': %s\n", session.nodeName, text));
    return {};
}

}  // namespace zar
