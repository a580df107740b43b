#include "base/messages/print.h"

#include <cerrno>

#include "base/files/files.h"
#include "base/text/display_names.h"
#include "base/text/strings.h"
#include "base/trace/trace_console.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/run_time_files.h"
#include "platform/processes/console.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

bool write(std::string_view text, std::FILE* stream) {
    if (stream == stdout) trShowOutput(text);
    const auto all = [&] { return std::fwrite(text.data(), 1, text.size(), stream) == text.size(); };
    return all() && std::fflush(stream) == 0;
}

}  // namespace

bool psFputs(std::string_view text, std::FILE* stream) {
    return stream && write(text, stream);
}

bool psFputws(std::u16string_view text, std::FILE* stream) {
    if (!stream) return false;
    const std::string bytes = toUtf8(text);
    const bool isSeen = stream == stdout || stream == stderr;
    return write(isSeen ? fitForOutput(bytes, "\n\t\r") : bytes, stream);
}

std::string fitForOutput(std::string_view text, std::string_view keep) {
    return withoutControls(text, keep, outputIsTerminal() ? OddBytes::hidden : OddBytes::kept);
}

std::optional<std::string> psFgets(std::FILE* stream) {
    std::string line;
    int c = std::fgetc(stream);
    if (c == EOF) return std::nullopt;
    for (; c != EOF && c != '\n'; c = std::fgetc(stream)) line += static_cast<char>(c);
    if (line.ends_with('\r')) line.pop_back();
    return line;
}

std::optional<std::u16string> psFgetws(std::FILE* stream) {
    const auto line = psFgets(stream);
    return line ? std::optional(toUtf16(*line)) : std::nullopt;
}

int pkVswprintf(std::span<char16_t> buffer, std::u16string_view format, FormatArgs args) {
    std::u16string text;
    appendFormatted(text, format, args);
    return StrCpy(buffer.first(std::min(buffer.size(), longestPrint)), text) ? static_cast<int>(text.size())
                                                                             : -1;
}

StreamPtr pkFopen(std::u16string_view path, std::string_view mode) {
    return StreamPtr(_wfopen(std::u16string(path).c_str(), toUtf16(mode).c_str()));
}

Rc pkFclose(StreamPtr stream) {
    if (!stream) return {};
    const bool failedBefore = std::ferror(stream.get()) != 0;
    errno = 0;
    if (std::fclose(stream.release()) == 0 && !failedBefore) return {};
    return errno == ENOSPC ? rc::diskFull : rc::writeFailed;
}

Rc pkRename(std::u16string_view from, std::u16string_view to) {
    return psFileRename(from, to);
}

Rc pkRemove(std::u16string_view path) {
    if (DeleteFileW(std::u16string(path).c_str())) return {};
    return TransWin32RC(GetLastError(), u"pkRemove(): DeleteFile");
}

Rc pkCopyFile(std::u16string_view source, std::u16string_view target) {
    FileHandle from, to;
    if (psFileOpen(from, source, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING).failed())
        return rc::dbCannotOpen;
    if (psFileOpen(to, target, GENERIC_WRITE, 0, CREATE_ALWAYS).failed()) return rc::dbCannotOpen;
    std::uint8_t part[65536];
    std::size_t size = 0;
    do {
        if (psFileReadFull(from, part, size).failed()) return rc::readFailed;
        if (psFileWrite(to, {part, size}).failed()) return rc::writeFailed;
    } while (size == sizeof(part));
    return to.close().ok() ? rc::success : rc::writeFailed;
}

}  // namespace zar
