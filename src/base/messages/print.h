// Formatted text to streams, and text streams line by line. Formats and
// arguments are those of base/text/format.h.
#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "base/text/format.h"

namespace zar {

// False when not all of the text reached the stream.
bool psFputs(std::string_view text, std::FILE* stream);
bool psFputws(std::u16string_view text, std::FILE* stream);
// What this process prints, fit for whoever reads it: in a terminal or, out of a pipe, in a mail or a pager.
// Other programs may read it there, so names that are no UTF-8 stay whole.
std::string fitForOutput(std::string_view text, std::string_view keep = "\n\t");
// A line without its line end; nothing at the end of the stream.
std::optional<std::string> psFgets(std::FILE* stream);
std::optional<std::u16string> psFgetws(std::FILE* stream);

template <class... Args>
bool pkFwprintf(std::FILE* stream, std::u16string_view format, const Args&... args) {
    return psFputws(formatText(format, args...), stream);
}
template <class... Args>
bool pkWprintf(std::u16string_view format, const Args&... args) {
    return pkFwprintf(stdout, format, args...);
}

// The most units, terminator included, that go into a caller's buffer.
inline constexpr std::size_t longestPrint = 6767;

// Into a buffer that an interface gave; the text is cut to its size. Answers the
// units written without the terminator, or -1 when the text was cut.
int pkVswprintf(std::span<char16_t> buffer, std::u16string_view format, FormatArgs args);
template <class... Args>
int pkSwprintf(std::span<char16_t> buffer, std::u16string_view format, const Args&... args) {
    const FormatArg list[] = {FormatArg(args)..., FormatArg(0)};
    return pkVswprintf(buffer, format, FormatArgs(list, sizeof...(args)));
}

// --- Files by their Windows paths ---

struct CloseStream {
    void operator()(std::FILE* stream) const { std::fclose(stream); }
};
using StreamPtr = std::unique_ptr<std::FILE, CloseStream>;

// Modes are those of fopen; null when the file does not open.
StreamPtr pkFopen(std::u16string_view path, std::string_view mode);
// What was written and only now fails to reach the file is a failure.
Rc pkFclose(StreamPtr stream);

Rc pkRename(std::u16string_view from, std::u16string_view to);
Rc pkRemove(std::u16string_view path);
// Copies the bytes; a target that exists is replaced. rc::dbCannotOpen when one of the files
// does not open, rc::readFailed, rc::writeFailed.
Rc pkCopyFile(std::u16string_view source, std::u16string_view target);

}  // namespace zar
