#include "base/files/wrapping_file.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "platform/files/files.h"
#include "platform/text/digits.h"
#include "platform/text/text_bytes.h"

namespace zar {
namespace {

std::string readAt(const FileHandle& file, std::uint64_t at, std::size_t length) {
    std::string text(length, '\0');
    std::size_t got = 0;
    if (psFileSeekEx(file, static_cast<std::int64_t>(at)).failed() ||
        psFileReadFull(file, {reinterpret_cast<std::uint8_t*>(text.data()), length}, got).failed())
        got = 0;
    text.resize(got);
    return text;
}

std::uint64_t sizeOf(const FileHandle& file) {
    std::uint64_t size = 0;
    return psFileSeekEx(file, 0, SeekFrom::end, &size).ok() ? size : 0;
}

std::string offsetField(std::uint64_t offset) {
    std::string field = std::to_string(offset);
    field.resize(WrappingFile::offsetWidth, ' ');
    return field;
}

// The first place of the mark in the file from "from" on, or nothing.
std::optional<std::uint64_t> search(const FileHandle& file, std::string_view mark, std::uint64_t from) {
    constexpr std::size_t step = 1 << 16;
    for (std::uint64_t at = from;; at += step) {
        const std::string part = readAt(file, at, step + mark.size() - 1);
        if (const std::size_t found = part.find(mark); found != part.npos) return at + found;
        if (part.size() < step) return std::nullopt;
    }
}

}  // namespace

std::optional<WrappingFile::Header> WrappingFile::readHeader(const FileHandle& file, std::string_view start) {
    const std::string text = readAt(file, 0, 256);
    const std::size_t lineEnd = text.find('\n');
    if (!text.starts_with(start) || lineEnd == text.npos) return std::nullopt;
    Header header{.length = lineEnd + 1};
    const char* const end = text.data() + lineEnd;
    const auto next = std::from_chars(text.data() + start.size(), end, header.next);
    const char* const at = std::find_if(next.ptr, end, [](char c) { return c != ' '; });
    if (next.ec != std::errc() || std::from_chars(at, end, header.maximumSize).ec != std::errc())
        return std::nullopt;
    return header;
}

std::string WrappingFile::header(const Format& format, std::uint64_t next, std::string_view rest) {
    return format.headerStart + offsetField(next) + std::string(rest);
}

Rc WrappingFile::create(FileHandle file, Format format, std::uint64_t maximumSize,
                        std::string_view headerRest) {
    file_ = std::move(file);
    format_ = std::move(format);
    maximumSize_ = maximumSize;
    const std::string first =
        header(format_, format_.headerStart.size() + offsetWidth + headerRest.size(), headerRest);
    start_ = first.find('\n') + 1;
    next_ = first.size();
    return put(0, first + format_.endOfData);
}

Rc WrappingFile::open(FileHandle file, Format format, std::uint64_t maximumSize, std::uint64_t start) {
    file_ = std::move(file);
    format_ = std::move(format);
    maximumSize_ = maximumSize;
    start_ = start;
    refresh();
    const std::uint64_t recorded = next_;
    next_ = findEnd(recorded);
    return next_ == recorded ? Rc() : putOffset();
}

// The mark stands at the recorded place, or a process was killed before it
// recorded the new one: then the mark stands behind the text written last.
std::uint64_t WrappingFile::findEnd(std::uint64_t recorded) {
    const std::string there =
        readAt(file_, recorded, std::max(format_.endOfData.size(), format_.wrapped.size()));
    if (there.empty() || there.starts_with(format_.endOfData)) return recorded;
    const bool wrapped = there.starts_with(format_.wrapped);
    const auto found = search(file_, format_.endOfData, wrapped ? start_ : recorded);
    if (found) return *found;
    return wrapped ? start_ : recorded;
}

void WrappingFile::refresh() {
    const std::string field = readAt(file_, format_.headerStart.size(), offsetWidth);
    const auto recorded = leadingNumber<std::uint64_t>(field);
    next_ = std::clamp(recorded, start_, std::max(start_, sizeOf(file_)));
}

bool WrappingFile::fits(std::size_t length) const {
    return next_ + length + std::max(format_.endOfData.size(), format_.wrapped.size()) <= maximumSize_;
}

Rc WrappingFile::put(std::uint64_t at, std::string_view text) {
    if (const Rc rc = psFileSeekEx(file_, static_cast<std::int64_t>(at)); rc.failed()) return rc;
    return psFileWrite(file_, bytesOf(text));
}

Rc WrappingFile::putOffset() {
    return put(format_.headerStart.size(), offsetField(next_));
}

Rc WrappingFile::goToTop() {
    std::string last = format_.wrapped;
    if (format_.fillWrapped && next_ + last.size() < maximumSize_) {
        last.resize(maximumSize_ - next_, ' ');
        last.back() = '\n';
        if (last.size() > format_.wrapped.size() + 1) last[last.size() - 2] = '*';
    }
    if (const Rc rc = put(next_, last); rc.failed()) return rc;
    SetEndOfFile(file_.get());  // an earlier turn may have ended further down
    next_ = start_;
    return {};
}

Rc WrappingFile::write(std::string_view text) {
    if (!fits(text.size())) {
        if (const Rc rc = goToTop(); rc.failed()) return rc;
        if (!fits(text.size())) {  // longer than the whole file: its beginning
            const std::uint64_t used = next_ + std::max(format_.endOfData.size(), format_.wrapped.size());
            text = text.substr(0, maximumSize_ > used ? maximumSize_ - used : 0);
        }
    }
    std::string whole(text);
    whole += format_.endOfData;
    if (const Rc rc = put(next_, whole); rc.failed()) {
        static_cast<void>(put(next_, format_.endOfData));  // the first failure is the one to report
        return rc;
    }
    next_ += text.size();
    return putOffset();
}

void WrappingFile::skip(std::string_view text) {
    if (readAt(file_, next_, text.size()) == text) next_ += text.size();
}

}  // namespace zar
