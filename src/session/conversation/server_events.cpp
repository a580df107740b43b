#include "session/conversation/server_events.h"

#include <algorithm>
#include <array>
#include <memory>
#include <span>

#include "base/files/log_file.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/step_news.h"
#include "wire/server_verbs.h"

namespace zar {
namespace {

constexpr std::size_t workSize = 39194, longestEvent = 3512, keptOfTooLong = 200;
constexpr MessageNumber replacement = 14999;
constexpr std::uint8_t onlyCached = eventTo::serverLater & ~eventTo::server;

bool isWanted(SessionObject& session, MessageNumber message) {
    return sessTestFuncMap(session, ServerFunction::version3) &&
           sessTestEventVector(session, message.number());
}

Rc cache(SessionObject& session, const verb::EventLog& event) {
    std::array<std::uint8_t, longestEvent + verb::EventLog::fixedPart> room;
    if (Rc rc = writeVerb(event, room); rc.failed()) return rc;
    session.cacheEvent(event.eventNum, VerbView::of(room)->bytes());
    return {};
}

}  // namespace

Rc cuVLogEvent(std::uint8_t to, SessionObject* session, MessageNumber message, FormatArgs inserts,
               std::string_view about) {
    // What waits is looked through when it is sent: its session may be another thread's now.
    if (!session || (!(to & onlyCached) && !isWanted(*session, message)))
        to &= static_cast<std::uint8_t>(~eventTo::server);
    const auto memory = std::make_unique_for_overwrite<std::uint8_t[]>(workSize);
    const std::span<std::uint8_t> room(memory.get(), workSize);
    MessageEvent event;
    event.flags = MessageEvent::pack;
    if (to & eventTo::output) event.flags |= MessageEvent::output;
    const std::size_t size = nlVLogPrintf(event, room, message, inserts);
    if (size == 0) return rc::messageEmpty;
    const ByteView formatted = ByteView(room).first(size);
    const ByteView text = formatted.last(event.textLength);
    std::string shown(reinterpret_cast<const char*>(text.data()), text.size());
    if (!about.empty() && shown.find(about) == shown.npos) shown.append(" (").append(about).append(")");

    if (size - text.size() + shown.size() > longestEvent) {
        const std::string shortened = shown.substr(0, keptOfTooLong) + "..." +
                                      shown.substr(shown.size() - std::min(shown.size(), keptOfTooLong));
        (void)cuLogEvent(to, session, replacement, shortened);
        return rc::eventTooLong;
    }
    if (to & eventTo::machineLog) {
        if (event.severity >= Severity::W) (void)errorLogWrite(shown);
        nlEventLogText(Severity::I, toUtf16(shown), optGetCurrentOptions()->eventLogging);
    }
    if (!(to & eventTo::server)) return {};

    verb::EventLog log;
    log.eventNum = static_cast<std::uint16_t>(message.number());
    log.severity = event.severityClass;
    log.numInserts = event.insertCount;
    log.inserts = formatted.first(size - text.size());
    log.msgText.setWire({reinterpret_cast<const std::uint8_t*>(shown.data()), shown.size()});
    return to & onlyCached ? cache(*session, log) : send(*session, log);
}

// Those that came while the session was busy.
void SessionObject::sendCachedEvents() {
    std::vector<CachedEvent> events;
    {
        const std::lock_guard lock(eventsMutex_);
        events.swap(events_);
    }
    for (const auto& [message, verb] : events) {
        if (!sessTestEventVector(*this, message)) continue;
        BufferLease buffer = getBuffer();
        if (!buffer || verb.size() > buffer.room().size()) return;
        std::ranges::copy(verb, buffer.room().begin());
        (void)sendVerb(std::move(buffer));
    }
}

}  // namespace zar
