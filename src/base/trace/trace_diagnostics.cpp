/*
 * Sends diagnostics to the error log, the trace and the echo stream, and formats memory for the
 * trace. The message functions first build the text, then choose its destinations by severity,
 * message number and the class in TraceAt. The dump functions write raw text and do nothing while
 * no trace is active. The status log either joins the trace that is open or opens a file for
 * itself.
 */
#include "base/trace/trace_diagnostics.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/message_repository.h"
#include "base/messages/print.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::uint32_t firstOfTrace = 10000;  // which have no place on an echo stream

bool wanted(TraceClass traceClass) {
    // ERROR acts as a master switch here: with it on, diagnostics of any class reach the trace.
    return traceOn(TR_ERROR) || traceOn(traceClass);
}

bool isVisible(std::uint8_t byte) {
    return byte >= 33 && byte <= 126;
}

}  // namespace

void traceErrorText(TraceAt at, std::string_view text) {
    const KeepErrors keep;
    if (!testFlag(TEST_DISABLEDIAGLOGMSGS)) {
        const std::string start = nlMsgText(361);
        static_cast<void>(errorLogWrite(start + sourcePrefix(at.where) + std::string(text)));
    }
    if (wanted(at.traceClass)) traceLine(text, at.where);
}

Rc failedStep(TraceClass traceClass, std::string_view operation, std::u16string_view text, Rc rc,
              std::source_location where) {
    std::string_view file = where.file_name();
    // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole name stays.
    file.remove_prefix(file.rfind('/') + 1);
    const std::u16string message = nlMsgTextW(5250, operation, text, rc, file, where.line());
    (void)errorLogWrite(message);
    ZAR_TRACE(traceClass, "%s\n", message);
    // The caller gets its own failure back even if logging failed, so it can return this call
    // directly.
    return rc;
}

Rc trVMsgPrintfIf(TraceAt at, MessageNumber number, FormatArgs inserts) {
    const KeepErrors keep;
    // Raised before the text is looked up, so the number counts even when the text turns out empty
    // and nothing is written.
    raiseGlobalRC(number);
    Severity severity = Severity::Z;
    const std::string text = nlVMsgText(number, inserts, &severity);
    if (text.empty()) return {};
    Rc logged;
    if (severity >= Severity::W) logged = errorLogWrite(text);
    if (wanted(at.traceClass)) traceLine(text, at.where);
    // Number 9999 can still be echoed, 10000 cannot.
    if (std::FILE* echo = trGetEchoStream(); echo && number.number() < firstOfTrace) psFputs(text, echo);
    return logged;
}

void trVMsgPrintf(std::source_location where, MessageNumber number, FormatArgs inserts) {
    const KeepErrors keep;
    if (!trIsActive()) return;
    traceLine(nlVMsgTextLog(number, inserts), where);
}

void trDumpMemory(std::span<const std::uint8_t> memory, std::uint8_t bytesPerLine) {
    if (!trIsActive()) return;
    const KeepErrors keep;
    // A width of 0 would keep the loop below from advancing; it becomes 1, and 255 becomes 254.
    const std::size_t width = std::clamp<std::size_t>(bytesPerLine, 1, 254);
    const auto* const start = static_cast<const void*>(memory.data());
    const auto* const end = static_cast<const void*>(memory.data() + memory.size());
    std::string text = formatNarrow("\nDumping Memory Range %08p - %08p (%d Bytes)\n\n\n\n%08p: ", start, end,
                                    memory.size(), start);
    for (std::size_t at = 0; at < memory.size(); at += width) {
        const auto line = memory.subspan(at, std::min(width, memory.size() - at));
        // The heading already ends with the address of the first line, so only later lines add
        // one.
        if (at != 0)
            text += formatNarrow("\n%08X: ",
                                 static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(line.data())));
        for (const std::uint8_t byte : line) text += formatNarrow("%02X ", byte);
        // Pads a short last line so that its characters stay in their column: 10 bytes at width 16
        // get 3 * 6 + 4 = 22 blanks, a full line gets 4.
        text.append(3 * (width - line.size()) + 4, ' ');
        for (const std::uint8_t byte : line) text += isVisible(byte) ? static_cast<char>(byte) : '.';
        trWriteRaw(text);
        text.clear();
    }
    // For empty memory the loop never ran, and this writes the heading, which is still in the
    // text.
    trWriteRaw(text + "\n\n");
}

void trHexDump(std::span<const std::uint8_t> bytes, HexMode mode) {
    if (bytes.empty() || !trIsActive()) return;
    const KeepErrors keep;
    trWriteRaw(pkHexFormat(bytes, mode));
}

Rc trStartStatusLog(std::u16string_view directory, std::u16string_view name, std::u16string* path) {
    if (directory.empty() || name.empty()) return rc::invalidParameter;
    // An open trace is kept: the directory and name are not used, and the path receives the name
    // of the open file.
    if (trIsOpen()) {
        static_cast<void>(traceSetFlags("STATUSLOG", true));
        if (path) *path = toUtf16(trGetFileName());
        return {};
    }
    const std::u16string file = std::u16string(directory) + u"\\" + std::u16string(name);
    // PREFIX is switched off only if tracing was not enabled before, so a trace already set up
    // keeps its line format.
    static_cast<void>(traceSetFlags(trIsEnabled() ? "STATUSLOG" : "STATUSLOG -PREFIX", true));
    if (const Rc rc = traceOpen(toUtf8(file), false); rc.failed()) return rc;
    if (path) *path = file;
    return {};
}

}  // namespace zar
