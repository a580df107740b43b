// Numbered messages: what the engine says to people. A call names the message
// and gives its inserts; text, severity and language stand in the repository
// (messages/english.txt and its translations).
//
//     nlPrintf(1398, logName, errorNumber, errorText);
//     const std::u16string label = nlMsgTextW(11143);
//
// The first insert of a call is the first of the text, whatever its place in a
// translation. Narrow and wide texts, numbers and Rc pass as they are; a Secret
// shows "****". A message that cannot be found gives no text and does nothing.
// Any thread may call.
#pragma once

#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>

#include "base/messages/message_number.h"
#include "base/text/format.h"

namespace zar {

// Severities by the letter that closes a message's id. K, E and S make the
// process return code 12, W makes it 8; W, E, S and L go to the error log.
enum class Severity : std::uint8_t { Z, T, R, K, I, W, E, S, L };
inline constexpr std::size_t severityCount = 9;

// --- A text to use elsewhere: nothing is logged, no return code raised ---

std::string nlVMsgText(MessageNumber number, FormatArgs inserts, Severity* severity = nullptr);
std::u16string nlVMsgTextW(MessageNumber number, FormatArgs inserts, Severity* severity = nullptr);

// --- Issuing: raises the process return code; severity W and above is logged ---

// The text for the caller to show.
std::string nlVMsgTextLog(MessageNumber number, FormatArgs inserts);
std::u16string nlVMsgTextLogW(MessageNumber number, FormatArgs inserts);

// To the output of the message's severity: the console, unless a program sets another.
void nlVPrintf(MessageNumber number, FormatArgs inserts);
void nlVFprintf(std::FILE* stream, MessageNumber number, FormatArgs inserts);

// To the system's event log, when the EVENTLOGGING option says so; "eventSeverity"
// decides the kind of event. False when event logging is off.
bool nlVEventLogMsg(MessageNumber number, Severity eventSeverity, bool eventLogging, FormatArgs inserts);
void nlEventLogText(Severity eventSeverity, std::u16string_view text, bool eventLogging);

// A ready text to the output of a severity.
void nlOutputMsg(Severity severity, std::u16string_view text);
// A warning that has no number of its own: people see it and find it in the error log, and the exit status
// is 4 at least.
void tellWarning(std::u16string_view text);

// The inserts of a call as the functions above take them.
template <class... Args>
class Inserts {
public:
    explicit Inserts(const Args&... args) : list_{FormatArg(args)...} {}
    operator FormatArgs() const { return {list_, sizeof...(Args)}; }

private:
    const FormatArg list_[sizeof...(Args)];
};
template <>
class Inserts<> {
public:
    operator FormatArgs() const { return {}; }
};

template <class... Args>
std::string nlMsgText(MessageNumber number, const Args&... inserts) {
    return nlVMsgText(number, Inserts<Args...>(inserts...));
}
template <class... Args>
std::u16string nlMsgTextW(MessageNumber number, const Args&... inserts) {
    return nlVMsgTextW(number, Inserts<Args...>(inserts...));
}
template <class... Args>
std::string nlMsgTextLog(MessageNumber number, const Args&... inserts) {
    return nlVMsgTextLog(number, Inserts<Args...>(inserts...));
}
template <class... Args>
std::u16string nlMsgTextLogW(MessageNumber number, const Args&... inserts) {
    return nlVMsgTextLogW(number, Inserts<Args...>(inserts...));
}
template <class... Args>
void nlPrintf(MessageNumber number, const Args&... inserts) {
    nlVPrintf(number, Inserts<Args...>(inserts...));
}
template <class... Args>
void nlFprintf(std::FILE* stream, MessageNumber number, const Args&... inserts) {
    nlVFprintf(stream, number, Inserts<Args...>(inserts...));
}
template <class... Args>
bool nlEventLogMsg(MessageNumber number, Severity eventSeverity, bool eventLogging, const Args&... inserts) {
    return nlVEventLogMsg(number, eventSeverity, eventLogging, Inserts<Args...>(inserts...));
}

// --- A message on its way to the server: packed inserts, then the text ---

struct MessageEvent {
    enum Flag : std::uint8_t {
        lineEnd = 1,  // close the issued text with a line end
        print = 2,    // on standard output
        log = 4,      // to the error log, whatever the severity
        pack = 8,     // put the inserts before the text
        output = 32,  // to the output of its severity
    };
    std::uint8_t flags = 0;

    // Filled by nlLogPrintf.
    std::uint16_t textLength = 0;    // bytes
    Severity severity = Severity::Z;
    std::uint8_t severityClass = 0;  // of the server's event record
    std::uint8_t insertCount = 0;
};

// Answers the bytes placed in "room"; 0 when they do not fit or there is no
// such message, and then nothing was issued.
std::size_t nlVLogPrintf(MessageEvent& event, std::span<std::uint8_t> room, MessageNumber number,
                         FormatArgs inserts);
template <class... Args>
std::size_t nlLogPrintf(MessageEvent& event, std::span<std::uint8_t> room, MessageNumber number,
                        const Args&... inserts) {
    return nlVLogPrintf(event, room, number, Inserts<Args...>(inserts...));
}

}  // namespace zar
