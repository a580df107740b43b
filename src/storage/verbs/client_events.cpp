/*
 * Writes a client's event text to the server's log, cut to 500 characters and without control
 * characters, if the event is wanted.
 */
#include "storage/verbs/client_events.h"

#include <string>

#include "base/text/display_names.h"
#include "base/text/format.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "storage/verbs/wanted_events.h"
#include "wire/server_verbs.h"

namespace zar {

Rc noteEvent(ClientSession& session, const ReceivedVerb& verb) {
    verb::EventLog event;
    // An unreadable event is dropped like an unwanted one; neither ends the conversation.
    if (verb.read(event).failed() || !isWantedEvent(event.eventNum)) return {};
    constexpr std::size_t longest = 500;
    const std::string text = withoutControls(toUtf8(event.msgText.text({}).substr(0, longest)));
    session.log(formatText(u"Node '%s': %s\n", session.nodeName, text));
    return {};
}

}  // namespace zar
