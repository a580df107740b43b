// Messages that the server, or this machine's logs, want to hear of.
//
//     cuLogEvent(eventTo::server, &session, 14048);
#pragma once

#include <cstdint>

#include "base/messages/messages.h"
#include "base/rc.h"

namespace zar {

class SessionObject;

// Who gets it; bits.
namespace eventTo {
inline constexpr std::uint8_t newLine = 1;     // behind what goes to people: each text has a line of its own
inline constexpr std::uint8_t output = 2;      // people at the console
inline constexpr std::uint8_t machineLog = 4;  // warnings and errors to the error log, too
inline constexpr std::uint8_t server = 8;
inline constexpr std::uint8_t serverLater = 24;  // with the session's next flush of events
}  // namespace eventTo

// Servers are told only what they asked for, and only through a session: whoever sends holds it.
// rc::messageEmpty for an unknown message, rc::eventTooLong for one that was too long and was cut. `about`: a
// path that is put behind a text which doesn't name it.
Rc cuVLogEvent(std::uint8_t to, SessionObject* session, MessageNumber message, FormatArgs inserts,
               std::string_view about = {});
template <class... Args>
Rc cuLogEvent(std::uint8_t to, SessionObject* session, MessageNumber message, const Args&... inserts) {
    return cuVLogEvent(to, session, message, Inserts<Args...>(inserts...));
}

}  // namespace zar
