/*
 * Queues messages with their inserts, copied so that the caller's texts may go, until replay hands
 * them to a receiver.
 */
#include "base/trace/event_collector.h"

namespace zar {

void DEventCollector::addEvent(MessageNumber message, std::u16string_view insert) {
    events_.addTail({message, {std::u16string(insert)}});
}

void DEventCollector::addEvent3(MessageNumber message, std::u16string_view insert1,
                                std::u16string_view insert2, std::u16string_view insert3) {
    events_.addTail({message, {std::u16string(insert1), std::u16string(insert2), std::u16string(insert3)}});
}

void DEventCollector::replay(EventReceiver& receiver, std::uint8_t flag) {
    // Held until removeAll is through, so that nobody who needs this mutex adds an event that
    // would be removed unsent.
    const pkMutexGuard hold(events_.mutex());
    for (QzfgLinkedListIterator event(events_); !event.isDone(); event.next())
        if (event->message.number() != 0) receiver.logEvent(flag, event->message, event->inserts);
    events_.removeAll();
}

}  // namespace zar
