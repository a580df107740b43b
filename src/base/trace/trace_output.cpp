/*
 * Sends trace text to the one destination that open picks from the name: a standard stream, a
 * console callback, a file that grows, or a wrapping file that may be one of several numbered
 * segments. The choice is kept in kind_, and write and close branch on it, so text that comes
 * before open or after close is dropped and counts as success. Text for files goes through
 * fileText first, while streams and consoles get it unchanged. In a segmented trace write asks for
 * room before each text and calls nextSegment when there is none, which goes back to segment 1
 * after the last.
 */
#include "base/trace/trace_output.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "base/codes.h"
#include "base/product.h"
#include "platform/files/files.h"
#include "platform/text/text_bytes.h"

namespace zar {
namespace {

constexpr std::string_view headerStart = "KRV Trace   ";
constexpr std::string_view closedText = "\nEND OF DATA - close\n\n";
constexpr std::string_view newTraceText = "BEGINNING NEW TRACE\n\n";

// Trace files end their lines with CR LF.
std::string fileText(std::string_view text) {
    // The text must come with bare line feeds, since each one gets a return, even one that has it
    // already. The reserve leaves room for eight returns; more of them make the string grow.
    std::string result;
    result.reserve(text.size() + 8);
    for (const char c : text) {
        if (c == '\n') result += '\r';
        result += c;
    }
    return result;
}

// The maximum fills ten columns, enough for the largest 32-bit number, so continueWrapping can
// later write another one over it without moving what follows.
std::string headerRest(std::uint32_t maximum) {
    return fileText(
        formatNarrow("%-10u %s %s  Build date: %s\n\n", maximum, productName, productVersion, buildDate()));
}

}  // namespace

void TraceSizes::setMaximum(std::uint32_t megabytes) {
    given = true;
    maximum = megabytes;
    // The split depends on both numbers, so it is worked out again here. A maximum of 2500 without
    // a segment size becomes segments of 1000, 1000 and 500; one of 1000 stays a single file.
    if (segment != 0 || megabytes > largestFile) setSegment(segment != 0 ? segment : largestFile);
}

void TraceSizes::setSegment(std::uint32_t megabytes) {
    given = true;
    segment = segmentCount = lastSegment = 0;
    if (megabytes == 0) return;
    if (maximum == 0) {
        segment = lastSegment = megabytes;
        segmentCount = unbounded;
    } else {
        segment = std::min(megabytes, maximum);
        // Rounds up without a sum that could overflow; the maximum is not 0 here. With 10 and 4
        // this gives 9 / 4 + 1 = 3 segments, the last of 10 % 4 = 2 megabytes.
        segmentCount = (maximum - 1) / segment + 1;
        lastSegment = maximum % segment == 0 ? segment : maximum % segment;
    }
}

std::uint64_t TraceSizes::bytesOf(std::uint32_t segmentNumber) const {
    const std::uint64_t megabytes = !segmented()                    ? (maximum != 0 ? maximum : segment)
                                    : segmentNumber == segmentCount ? lastSegment
                                                                    : segment;
    // The product needs the 64 bits: 4096 megabytes are already 2^32 bytes.
    return megabytes * 1048576;
}

// The text for the wrap names the segment that follows segment_, with 1 after the last: of three
// segments, 1 names 2 and 3 names 1. So it has to be asked for before segment_ moves on.
WrappingFile::Format TraceOutput::format() const {
    const std::string wrapped =
        sizes_.segmented()
            ? formatNarrow("\nContinued at beginning of segment %u\n\n", segment_ % sizes_.segmentCount + 1)
            : "\nContinued at beginning of file\n\n";
    return {std::string(headerStart), fileText("\nEND OF DATA\n\n"), fileText(wrapped)};
}

Rc TraceOutput::open(const std::u16string& name, const TraceSizes& sizes, const TraceConsoleCallback& console,
                     Links links) {
    sizes_ = sizes;
    links_ = links;
    segment_ = 1;
    // The base name stays without a number, because each segment's name is built from it anew.
    baseName_ = currentName_ = name;
    if (name == u"STDOUT" || name == u"STDERR") {
        stream_ = name == u"STDOUT" ? stdout : stderr;
        kind_ = Kind::stream;
        return {};
    }
    if (name == u"CONSOLE") {
        if (!console || !console(TraceConsole::start, {})) return rc::traceNotOpened;
        console_ = console;
        kind_ = Kind::console;
        return {};
    }
    const Rc rc = sizes_.wraps() ? openWrapping() : openPlain();
    return rc.ok() ? rc : rc::traceNotOpened;
}

// A link that comes after the look opens as itself, so that nothing gets behind it. What a trace tells is for
// who makes it alone.
Rc TraceOutput::openFile(FileHandle& file, DWORD access, DWORD share, DWORD disposition) const {
    access |= WRITE_DAC;
    if (links_ == Links::follow) return psFileOpen(file, currentName_, access, share, disposition);
    const DWORD attributes = GetFileAttributesW(currentName_.c_str());
    // A missing file gives INVALID_FILE_ATTRIBUTES, which has this bit set too, so that value is
    // ruled out first. Otherwise a new trace could not be created.
    if (attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_REPARSE_POINT)
        return rc::accessDenied;
    return psFileOpen(file, currentName_, access, share, disposition, FILE_FLAG_OPEN_REPARSE_POINT);
}

Rc TraceOutput::openPlain() {
    // With the append right alone each write lands at the end of the file, and OPEN_ALWAYS keeps
    // the traces that are there.
    Rc rc = openFile(plain_, FILE_APPEND_DATA, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_ALWAYS);
    if (rc.failed()) return rc;
    // Has to be set before the call below, since write drops text while the kind is none.
    kind_ = Kind::plain;
    return write(formatNarrow("%s%s %s \nBuild Date: %s\n%s", headerStart, productName, productVersion,
                              buildDate(), newTraceText));
}

// Takes up the wrapping trace of an earlier run, unless it was a larger one.
bool TraceOutput::continueWrapping() {
    // On false, openWrapping creates the file from nothing and the old trace is lost. Segmented
    // traces are not continued; they start again at segment 1.
    FileHandle file;
    if (sizes_.segmented() || !psFileExists(currentName_) ||
        openFile(file, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING).failed())
        return false;
    const auto header = WrappingFile::readHeader(file, headerStart);
    std::uint64_t length = 0;
    if (!header || header->maximumSize > sizes_.maximum ||
        psFileSeekEx(file, 0, SeekFrom::end, &length).failed() || length > sizes_.bytesOf(segment_))
        return false;
    const std::string maximum = formatNarrow("%-10u", sizes_.maximum);
    if (psFileSeekEx(file, headerStart.size() + WrappingFile::offsetWidth).failed() ||
        psFileWrite(file, bytesOf(maximum)).failed() ||
        wrapping_.open(std::move(file), format(), sizes_.bytesOf(segment_), header->length).failed())
        return false;
    // Moves behind the closing mark of the earlier run, which the new text would otherwise
    // overwrite.
    wrapping_.skip(fileText(closedText));
    return true;
}

Rc TraceOutput::openWrapping() {
    if (sizes_.segmented()) currentName_ = baseName_ + formatText(u".%u", segment_);
    if (!continueWrapping()) {
        FileHandle file;
        Rc rc = openFile(file, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, CREATE_ALWAYS);
        if (rc.ok())
            rc = wrapping_.create(std::move(file), format(), sizes_.bytesOf(segment_),
                                  headerRest(sizes_.maximum));
        if (rc.failed()) return rc;
    }
    kind_ = Kind::wrapping;
    return wrapping_.write(fileText(newTraceText));
}

Rc TraceOutput::nextSegment() {
    const std::uint32_t left = segment_;
    // The old segment gets its last words while segment_ still has its number, then it is closed,
    // and only then does the count go on. CREATE_ALWAYS below empties a segment that is reached
    // for the second time.
    if (const Rc rc = wrapping_.finish(format().wrapped); rc.failed()) return rc;
    if (const Rc rc = wrapping_.close(); rc.failed()) return rc;

    segment_ = segment_ % sizes_.segmentCount + 1;
    currentName_ = baseName_ + formatText(u".%u", segment_);
    FileHandle file;
    Rc rc = openFile(file, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, CREATE_ALWAYS);
    if (rc.ok())
        rc =
            wrapping_.create(std::move(file), format(), sizes_.bytesOf(segment_), headerRest(sizes_.maximum));
    if (rc.failed()) return rc;
    return wrapping_.write(fileText(formatNarrow("Continued from end of segment %u\n\n", left)));
}

Rc TraceOutput::write(std::string_view text) {
    switch (kind_) {
        case Kind::none:
            return {};
        case Kind::stream:
            return std::fwrite(text.data(), 1, text.size(), stream_) == text.size() &&
                           std::fflush(stream_) == 0
                       ? rc::success
                       : rc::ioFailure;
        case Kind::console:
            console_(TraceConsole::text, text);  // a console that was closed stops nothing
            return {};
        case Kind::plain:
            return psFileWrite(plain_, bytesOf(fileText(text)));
        case Kind::wrapping: {
            // Converted before the question for room, because the returns count: "a\nb\n" takes
            // six bytes in the file, not four.
            const std::string line = fileText(text);
            if (sizes_.segmented() && !wrapping_.fits(line.size()))
                if (const Rc rc = nextSegment(); rc.failed()) return rc;
            return wrapping_.write(line);
        }
    }
    return {};
}

Rc TraceOutput::close() {
    FirstFailure failure;
    if (kind_ == Kind::console) console_(TraceConsole::stop, {});
    if (kind_ == Kind::plain) failure.note(plain_.close());
    if (kind_ == Kind::wrapping) {
        // Both results are noted instead of returned at once, so the file is closed even when its
        // end could not be written.
        failure.note(wrapping_.finish(fileText(closedText)));
        failure.note(wrapping_.close());
    }
    kind_ = Kind::none;
    // The stream belongs to the process and stays open. The pointer must go, because
    // isStandardError looks at it whatever the kind is.
    stream_ = nullptr;
    console_ = {};
    currentName_.clear();
    return failure.result();
}

}  // namespace zar
