// Collects the messages of an incremental backup that the server is to log, and
// tells them all at once when the session is free for it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/messages/message_number.h"
#include "base/threads/locked_list.h"

namespace zar {

// Who takes the events: the server session, which locks itself for each.
class EventReceiver {
public:
    virtual ~EventReceiver() = default;
    virtual void logEvent(std::uint8_t flag, MessageNumber message,
                          std::span<const std::u16string> inserts) = 0;
};

// Any thread may add events.
class DEventCollector {
public:
    void addEvent(MessageNumber message, std::u16string_view insert);
    void addEvent3(MessageNumber message, std::u16string_view insert1, std::u16string_view insert2,
                   std::u16string_view insert3);
    // Sends the events in their order and forgets them. One that fails does not
    // keep the others back.
    void replay(EventReceiver& receiver, std::uint8_t flag);

private:
    struct Event {
        MessageNumber message;
        std::vector<std::u16string> inserts;
    };

    QzfgLinkedList<Event> events_;
};

}  // namespace zar
