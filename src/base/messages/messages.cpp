/*
 * Turns a message number and its inserts into text and passes it to the caller, an output, a
 * stream, the event log or a buffer for the server. The shared step is format, which finds the
 * template in the current nlsObj and fills it in; the functions then differ in where the text
 * goes. Those that issue a message also raise the global return code, and most leave it to the
 * severity whether the error log gets the text. The narrow variants convert the result of the wide
 * ones to UTF-8.
 */
#include "base/messages/messages.h"

#include <algorithm>

#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/inserts.h"
#include "base/messages/message_file.h"
#include "base/messages/message_repository.h"
#include "base/messages/print.h"
#include "base/text/bytes.h"
#include "base/text/dates.h"
#include "base/trace/event_log.h"
#include "base/trace/trace.h"
#include "platform/table.h"
#include "platform/text/text.h"

namespace zar {
namespace {

struct Formatted {
    std::shared_ptr<const MessageTemplate> message;  // null when there is no text
    std::u16string text;
};

// An empty text counts as no message, so callers need to test only the pointer. The lookup reports
// its problems, unlike the quiet ones for severity and answers. The shared pointer keeps the
// template valid even if the cache drops it meanwhile.
Formatted format(MessageNumber number, FormatArgs inserts) {
    nlsObj* messages = nlsGetObj();
    Formatted result;
    if (messages) result.message = messages->find(number);
    if (result.message) result.message->append(result.text, inserts);
    if (result.text.empty()) result.message = nullptr;
    return result;
}

// Relies on the order of the enumeration: W, E, S and L come last, so one comparison covers them.
// A severity inserted after W would be logged too.
void logBySeverity(const Formatted& formatted) {
    if (formatted.message && formatted.message->severity >= Severity::W)
        static_cast<void>(errorLogWrite(formatted.text));  // the log counts its own failures
}

// Does not look at the silent setting; callers that respect it test isSilent first. Without a
// current nlsObj the text is dropped.
void print(Severity severity, std::u16string_view text) {
    if (nlsObj* messages = nlsGetObj()) messages->output(severity)(text);
}

bool isSilent() {
    const nlsObj* messages = nlsGetObj();
    return messages && messages->silent();
}

// The class of the server's event record.
constexpr std::pair<Severity, std::uint8_t> severityClasses[] = {
    {Severity::T, 7}, {Severity::I, 2}, {Severity::W, 3}, {Severity::E, 4}, {Severity::S, 5}};

// --- Packed inserts: length and type, then the value ---

enum class ItemType : std::uint16_t { character = 1, shortNumber = 2, number = 3, text = 5 };

// The length counts its own 4 bytes of header: a text of 5 bytes gets length 9 and type 5. The
// largest value is thus 65531 bytes. A failure is kept in the writer and tested once, at the end
// of nlVLogPrintf.
void startItem(ByteWriter& out, ItemType type, std::size_t size) {
    if (size + 4 > 0xFFFF) return out.fail();
    out.u16(static_cast<std::uint16_t>(size + 4));
    out.u16(static_cast<std::uint16_t>(type));
}

// The insert decides the type, except for short numbers: there the template's kind decides, and
// only the low 16 bits are packed.
void packInsert(ByteWriter& out, const FormatArg& insert, MessageTemplate::InsertKind kind) {
    if (insert.isText()) {
        const std::string text =
            insert.kind() == FormatArg::Kind::wide ? toUtf8(insert.wide()) : std::string(insert.narrow());
        startItem(out, ItemType::text, text.size());
        out.put({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
    } else if (insert.kind() == FormatArg::Kind::secret) {
        // The mask has the same size for any secret, so not even the length of the value gets out.
        startItem(out, ItemType::text, 4);
        out.u32(0x2A2A2A2A);  // "****"
    } else if (insert.kind() == FormatArg::Kind::narrowUnit || insert.kind() == FormatArg::Kind::wideUnit) {
        startItem(out, ItemType::character, 1);
        out.u8(static_cast<std::uint8_t>(insert.bits()));
    } else if (kind == MessageTemplate::InsertKind::shortNumber) {
        startItem(out, ItemType::shortNumber, 2);
        out.u16(static_cast<std::uint16_t>(insert.bits()));
    } else if (insert.isNumber()) {
        startItem(out, ItemType::number, 4);
        out.u32(static_cast<std::uint32_t>(insert.bits()));
    }
}

}  // namespace

std::u16string nlVMsgTextW(MessageNumber number, FormatArgs inserts, Severity* severity) {
    Formatted formatted = format(number, inserts);
    if (severity) *severity = formatted.message ? formatted.message->severity : Severity::Z;
    // A member is not moved by a plain return, so std::move saves a copy of the text.
    return std::move(formatted.text);
}

std::string nlVMsgText(MessageNumber number, FormatArgs inserts, Severity* severity) {
    return toUtf8(nlVMsgTextW(number, inserts, severity));
}

// Width and precision count as well, since each takes an argument of its own: "%*d" makes two.
std::size_t nlInsertsOf(MessageNumber number) {
    nlsObj* const messages = nlsGetObj();
    const auto found = messages ? messages->find(number) : nullptr;
    return found ? found->kinds().size() : 0;
}

std::u16string nlVMsgTextLogW(MessageNumber number, FormatArgs inserts) {
    raiseGlobalRC(number);
    Formatted formatted = format(number, inserts);
    logBySeverity(formatted);
    return std::move(formatted.text);
}

std::string nlVMsgTextLog(MessageNumber number, FormatArgs inserts) {
    return toUtf8(nlVMsgTextLogW(number, inserts));
}

// Nothing is raised, logged or shown without a text, because the test comes first. The silent
// setting holds back only the output, not the return code or the log.
void nlVPrintf(MessageNumber number, FormatArgs inserts) {
    const Formatted formatted = format(number, inserts);
    if (!formatted.message) return;
    raiseGlobalRC(number);
    logBySeverity(formatted);
    if (!isSilent()) print(formatted.message->severity, formatted.text);
}

void nlVFprintf(std::FILE* stream, MessageNumber number, FormatArgs inserts) {
    raiseGlobalRC(number);
    const Formatted formatted = format(number, inserts);
    if (!formatted.message) return;
    logBySeverity(formatted);
    // Silence concerns the console only: a stream other than stdout and stderr gets the text in
    // any case.
    if (!isSilent() || (stream != stdout && stream != stderr)) psFputws(formatted.text, stream);
}

void nlOutputMsg(Severity severity, std::u16string_view text) {
    print(severity, text);
}

// Shown even when messages are silent, and logged without a test of severity.
void tellWarning(std::u16string_view text) {
    (void)errorLogWrite(text);
    print(Severity::W, text);
    raiseGlobalRC(somethingLeftOut);
}

// The return code is raised even when event logging is off. True means that logging is on, not
// that an event was written: a message without text is dropped by nlEventLogText.
bool nlVEventLogMsg(MessageNumber number, Severity eventSeverity, bool eventLogging, FormatArgs inserts) {
    raiseGlobalRC(number);
    if (!eventLogging) return false;
    nlEventLogText(eventSeverity, nlVMsgTextLogW(number, inserts), eventLogging);
    return true;
}

void nlEventLogText(Severity eventSeverity, std::u16string_view text, bool eventLogging) {
    if (!eventLogging || text.empty()) return;
    // Severities other than W, E and S become information, L among them.
    const EventSeverity severity = eventSeverity == Severity::W ? EventSeverity::warning
                                   : eventSeverity == Severity::E || eventSeverity == Severity::S
                                       ? EventSeverity::error
                                       : EventSeverity::information;
    psReportEventText(text, severity, EventSource::client);
}

// Fills "room" with the packed inserts and then the bare text, which has no header; textLength and
// insertCount let the reader split them. A number and the text "ok" take 8 + 2 = 10 bytes, with
// textLength 2. The flags alone choose where the message is issued; the silent setting is not
// asked.
std::size_t nlVLogPrintf(MessageEvent& event, std::span<std::uint8_t> room, MessageNumber number,
                         FormatArgs inserts) {
    ZAR_TRACE(TR_EVENT, "Enter: nlLogPrintf, message %u", number.number());
    const Formatted formatted = format(number, inserts);
    if (!formatted.message) return 0;
    const MessageTemplate& message = *formatted.message;
    std::u16string issued = formatted.text;
    if (issued.ends_with(u'\n')) issued.pop_back();  // an event is one line
    const std::string text = toUtf8(issued);

    ByteWriter out(room);
    event.severity = message.severity;
    event.severityClass = valueIn(severityClasses, message.severity, 0);
    event.insertCount = 0;
    if (event.flags & MessageEvent::pack) {
        // The kinds run parallel to the caller's arguments, so one index serves both; the shorter
        // list ends the loop. Widths and precisions are passed over and not counted.
        for (std::size_t i = 0; i < std::min(message.kinds().size(), inserts.size()); ++i) {
            if (message.kinds()[i] == MessageTemplate::InsertKind::star) continue;
            packInsert(out, inserts[i], message.kinds()[i]);
            ++event.insertCount;
        }
    }
    out.put({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
    // Tested before the return code is raised and anything is issued, so that 0 means nobody has
    // seen the message. The severity, class and insert count in the event are already set by then.
    if (!out.ok() || text.size() > 0xFFFF) {
        ZAR_TRACE(TR_EVENT, "nlLogPrintf(): msgSize(%d) greater than avail(%d); returning.", text.size(),
                  room.size());
        return 0;
    }
    event.textLength = static_cast<std::uint16_t>(text.size());
    raiseGlobalRC(number);

    // Added after packing, so the line end is neither in "room" nor in textLength.
    if (event.flags & MessageEvent::lineEnd) issued += u'\n';
    // Writes straight to standard output, past the output set for the severity. With both print
    // and output set, the message goes out twice.
    if (event.flags & MessageEvent::print) {
        if (testFlag(TEST_CLCTIMESTAMP)) {
            const DateTexts now = dateToStrings(dateGetCurrent());
            psFputs(now.date + " " + now.time + " ", stdout);
        }
        psFputws(issued, stdout);
    }
    // Only the flag decides here: without it, even a message of severity E is not logged.
    if (event.flags & MessageEvent::log) static_cast<void>(errorLogWrite(issued));
    if (event.flags & MessageEvent::output) print(message.severity, issued);
    return out.position();
}

}  // namespace zar
