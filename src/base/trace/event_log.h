// Records in the system's event log.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/text/format.h"

namespace zar {

enum class EventSource : std::uint16_t { client = 0, journalService = 1, vssPlugin = 2, vssWriter = 3 };
enum class EventSeverity : std::uint16_t { information = 0, warning = 1, error = 2 };

// The kind chooses the event's identifier; 0 takes that of the severity. A text
// keeps to one line: line ends become blanks. What cannot be recorded is lost
// without notice.
void psReportEvent(std::span<const std::u16string> texts, EventSeverity severity, std::uint16_t kind,
                   EventSource source);
void psReportEventText(std::u16string_view text, EventSeverity severity, EventSource source);

// Messages of the VSS writer, 16615 with three inserts and 16616 with four.
void psReportEventMsg(const FormatArg& first, const FormatArg& second, const FormatArg& third);
void psReportEventMsgError(const FormatArg& first, const FormatArg& second, const FormatArg& third,
                           const FormatArg& fourth);

}  // namespace zar
