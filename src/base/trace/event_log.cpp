/*
 * Writes records to the Windows event log. All ways end in psReportEvent, which cleans the texts,
 * picks type and identifier and opens the log for this one record. The two message functions first
 * build their text from the message catalogue and go through reportMessage, which also traces it.
 */
#include "base/trace/event_log.h"

#include <algorithm>
#include <vector>

#include "base/messages/messages.h"
#include "base/text/display_names.h"
#include "base/trace/trace.h"
#include "platform/processes/services.h"
#include "platform/security/accounts.h"
#include "platform/table.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// By the numbers of source and severity.
constexpr const WCHAR* sourceNames[] = {u"VelkClientService", u"KrvJournalService", u"KrvVssPlugin",
                                        u"KrvVssWriter"};
// Indexed by EventSeverity, like identifiers: a new severity needs an entry in both.
constexpr WORD types[] = {EVENTLOG_INFORMATION_TYPE, EVENTLOG_WARNING_TYPE, EVENTLOG_ERROR_TYPE};
constexpr DWORD identifiers[] = {0x40001001, 0x80001002, 0xC0001003};

// Pairs of kind and identifier. A kind that is not listed, such as 0, falls back to the severity's
// identifier.
constexpr std::pair<std::uint16_t, DWORD> identifiersOfKinds[] = {
    {1, 0x40001004}, {3, 0x40001008},  {4, 0x40001009},  {5, 0x40001006},
    {6, 0x40001004}, {50, 0xC0001010}, {51, 0x40001011}, {52, 0x40001012}};

DWORD identifierOf(EventSeverity severity, std::uint16_t kind, std::size_t texts) {
    // Kind 2 is told apart by its number of texts: 16 and 17 have identifiers of their own, any
    // other number takes the last.
    if (kind == 2) return texts == 16 ? 0x40001005 : texts == 17 ? 0x40001006 : 0x40001007;
    return valueIn(identifiersOfKinds, kind, identifiers[static_cast<std::size_t>(severity)]);
}

void reportMessage(const std::u16string& text, EventSeverity severity) {
    if (text.empty()) return;
    ZAR_TRACE(TR_VSS, "%s", text);
    psReportEventText(text, severity, EventSource::vssWriter);
}

}  // namespace

void psReportEvent(std::span<const std::u16string> texts, EventSeverity severity, std::uint16_t kind,
                   EventSource source) {
    // Copies, because the texts are changed below and are const to the caller. The vector has its
    // full size from the start, so the pointers in starts stay valid.
    std::vector<std::u16string> lines(texts.begin(), texts.end());
    std::vector<const WCHAR*> starts;
    for (std::u16string& line : lines) {
        // Before withoutControls, as a line feed is itself a control character.
        std::ranges::replace(line, u'\n', u' ');
        line = toUtf16(withoutControls(toUtf8(line)));
        // Taken after the last change to the line, which could move its characters.
        starts.push_back(line.c_str());
    }
    const HANDLE log = RegisterEventSourceW(nullptr, sourceNames[static_cast<std::size_t>(source)]);
    if (!log) return;
    // Kept in a variable, since ReportEventW reads the bytes through a pointer.
    const std::vector<BYTE> user = tokenUser().bytes();
    ReportEventW(log, types[static_cast<std::size_t>(severity)], 0,
                 identifierOf(severity, kind, texts.size()), user.empty() ? nullptr : user.data(),
                 static_cast<WORD>(starts.size()), 0, starts.data(), nullptr);
    DeregisterEventSource(log);
}

void psReportEventText(std::u16string_view text, EventSeverity severity, EventSource source) {
    const std::u16string texts[] = {std::u16string(text)};
    psReportEvent(texts, severity, 0, source);
}

void psReportEventMsg(const FormatArg& first, const FormatArg& second, const FormatArg& third) {
    const FormatArg inserts[] = {first, second, third};
    reportMessage(nlVMsgTextW(16615, inserts), EventSeverity::information);
}

void psReportEventMsgError(const FormatArg& first, const FormatArg& second, const FormatArg& third,
                           const FormatArg& fourth) {
    const FormatArg inserts[] = {first, second, third, fourth};
    reportMessage(nlVMsgTextW(16616, inserts), EventSeverity::error);
}

}  // namespace zar
