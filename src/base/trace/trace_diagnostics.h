// Diagnostics that go to the error log and to the trace at once, numbered
// messages in the trace, and dumps of memory.
//
//     traceErrorMsg(TR_SESSION, "sessOpen: no buffer for %u bytes\n", size);
//     trMsgPrintfIf(TR_SESSION, 20142, rc);
#pragma once

#include <cstdint>
#include <source_location>
#include <span>
#include <string>
#include <string_view>

#include "base/messages/messages.h"
#include "base/text/hex_text.h"
#include "base/trace/trace.h"

namespace zar {

// A trace class and the place in the source that names it.
struct TraceAt {
    TraceAt(TraceClass traceClass_, std::source_location where_ = std::source_location::current())
        : traceClass(traceClass_), where(where_) {}
    TraceClass traceClass;
    std::source_location where;
};

// An internal error: to the error log always (unless the test flag
// DISABLEDIAGLOGMSGS is set), to the trace when ERROR or the class is on.
void traceErrorText(TraceAt at, std::string_view text);
template <class... Args>
void traceErrorMsg(TraceAt at, std::string_view format, const Args&... args) {
    const KeepErrors keep;
    traceErrorText(at, formatNarrow(format, args...));
}

// A step that failed, for those who look for the reason: logs and traces it with the place in the code, and
// answers `rc`. An operation is called as it stands in the code: "psSetClusterMaintMode".
Rc failedStep(TraceClass traceClass, std::string_view operation, std::u16string_view text, Rc rc,
              std::source_location where = std::source_location::current());

// Issues a message to the trace instead of the console: it raises the return
// code and is logged by its severity. The trace gets it when ERROR or the class is on. Answers the error
// log's failure.
Rc trVMsgPrintfIf(TraceAt at, MessageNumber number, FormatArgs inserts);
template <class... Args>
Rc trMsgPrintfIf(TraceAt at, MessageNumber number, const Args&... inserts) {
    const KeepErrors keep;
    return trVMsgPrintfIf(at, number, Inserts<Args...>(inserts...));
}

// For what people have no use for: one test where the class is off.
template <class... Args>
void traceMsg(TraceAt at, MessageNumber number, const Args&... inserts) {
    if (traceOn(at.traceClass)) [[unlikely]]
        (void)trMsgPrintfIf(at, number, inserts...);
}

// The same for a trace that is active, whatever classes are on.
void trVMsgPrintf(std::source_location where, MessageNumber number, FormatArgs inserts);

// Memory as hexadecimal bytes and characters, 1 to 254 bytes a line. Never
// hand it what holds a secret.
void trDumpMemory(std::span<const std::uint8_t> memory, std::uint8_t bytesPerLine = 16);

// Bytes as base/text/hex_text.h shows them.
void trHexDump(std::span<const std::uint8_t> bytes, HexMode mode);

// A trace of class STATUSLOG in a file of its own, or in the trace that is
// open already. "path" receives where it goes.
Rc trStartStatusLog(std::u16string_view directory, std::u16string_view name, std::u16string* path = nullptr);

}  // namespace zar
