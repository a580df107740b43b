#include "base/trace/event_log.h"

#include <algorithm>
#include <vector>

#include "base/messages/messages.h"
#include "base/text/display_names.h"
#include "base/trace/trace.h"
#include "platform/processes/services.h"
#include "platform/security/accounts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

const WCHAR* sourceName(EventSource source) {
    switch (source) {
        case EventSource::journalService:
            return u"KrvJournalService";
        case EventSource::vssPlugin:
            return u"KrvVssPlugin";
        case EventSource::vssWriter:
            return u"KrvVssWriter";
        case EventSource::client:
            break;
    }
    return u"VelkClientService";
}

WORD typeOf(EventSeverity severity) {
    switch (severity) {
        case EventSeverity::information:
            return EVENTLOG_INFORMATION_TYPE;
        case EventSeverity::warning:
            return EVENTLOG_WARNING_TYPE;
        case EventSeverity::error:
            break;
    }
    return EVENTLOG_ERROR_TYPE;
}

DWORD identifierOf(EventSeverity severity, std::uint16_t kind, std::size_t texts) {
    switch (kind) {
        case 1:
        case 6:
            return 0x40001004;
        case 2:
            return texts == 16 ? 0x40001005 : texts == 17 ? 0x40001006 : 0x40001007;
        case 3:
            return 0x40001008;
        case 4:
            return 0x40001009;
        case 5:
            return 0x40001006;
        case 50:
            return 0xC0001010;
        case 51:
            return 0x40001011;
        case 52:
            return 0x40001012;
        default:
            break;
    }
    switch (severity) {
        case EventSeverity::information:
            return 0x40001001;
        case EventSeverity::warning:
            return 0x80001002;
        case EventSeverity::error:
            break;
    }
    return 0xC0001003;
}

void reportMessage(const std::u16string& text, EventSeverity severity) {
    if (text.empty()) return;
    ZAR_TRACE(TR_VSS, "%s", text);
    psReportEventText(text, severity, EventSource::vssWriter);
}

}  // namespace

void psReportEvent(std::span<const std::u16string> texts, EventSeverity severity, std::uint16_t kind,
                   EventSource source) {
    std::vector<std::u16string> lines(texts.begin(), texts.end());
    std::vector<const WCHAR*> starts;
    for (std::u16string& line : lines) {
        std::ranges::replace(line, u'\n', u' ');
        line = toUtf16(withoutControls(toUtf8(line)));
        starts.push_back(line.c_str());
    }
    const HANDLE log = RegisterEventSourceW(nullptr, sourceName(source));
    if (!log) return;
    const std::vector<BYTE> user = tokenUser().bytes();
    ReportEventW(log, typeOf(severity), 0, identifierOf(severity, kind, texts.size()),
                 user.empty() ? nullptr : user.data(), static_cast<WORD>(starts.size()), 0, starts.data(),
                 nullptr);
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
