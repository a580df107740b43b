#include "base/files/log_rebuild.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <chrono>
#include <optional>
#include <thread>
#include <vector>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/messages/messages.h"
#include "base/product.h"
#include "base/text/dates.h"
#include "base/text/national_formats.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

constexpr std::string_view headerStart = "LOGHEADERREC ";
constexpr std::size_t sizeFieldAt = headerStart.size() + WrappingFile::offsetWidth;
constexpr DWORD shared = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;

std::string headerRest(std::uint32_t maximumSize) {
    return formatNarrow("%-10u %-48s%s\n\n", maximumSize, formatNarrow("%s %s", productName, productVersion),
                        buildDate());
}

// Part of a log file, from one line's start to another's.
struct Section {
    std::uint64_t from = 0, to = 0;
    std::uint64_t size() const { return to - from; }
};
using Sections = std::vector<Section>;  // in the order of time

class Lines {
public:
    Lines(const FileHandle& file, Section section) : file_(file), position_(section.from) {
        static_cast<void>(psFileSeekEx(file_, static_cast<std::int64_t>(section.from)));
        unread_ = section.size();
    }

    // The next line with its end, empty at the end of the section; a line of more
    // than 64 KB comes in pieces.
    std::string_view next() {
        std::size_t end = buffer_.find('\n', at_);
        if (end == buffer_.npos && unread_ > 0) {
            buffer_.erase(0, at_);
            at_ = 0;
            const std::size_t had = buffer_.size();
            const std::size_t wanted = static_cast<std::size_t>(std::min<std::uint64_t>(unread_, block));
            buffer_.resize(had + wanted);
            std::size_t got = 0;
            if (psFileReadFull(file_, {reinterpret_cast<std::uint8_t*>(buffer_.data()) + had, wanted}, got)
                    .failed())
                got = 0;
            buffer_.resize(had + got);
            unread_ = got == wanted ? unread_ - got : 0;
            end = buffer_.find('\n');
        }
        const std::size_t length = (end == buffer_.npos ? buffer_.size() : end + 1) - at_;
        const std::string_view line(buffer_.data() + at_, length);
        at_ += length;
        position_ += length;
        return line;
    }
    std::uint64_t position() const { return position_; }  // behind the line that came last

private:
    static constexpr std::size_t block = 1 << 16;

    const FileHandle& file_;
    std::string buffer_;
    std::size_t at_ = 0;
    std::uint64_t unread_ = 0;
    std::uint64_t position_;
};

std::optional<dsDate> dateIn(std::string_view line, const NationalFormats& formats) {
    std::uint32_t year = 0, month = 0, day = 0;
    const char* at = line.data();
    const char* const end = at + line.size();
    for (std::size_t i = 1; i < formats.dateFormat.size(); i += 3) {
        std::uint32_t& field = formats.dateFormat[i] == 'Y'   ? year
                               : formats.dateFormat[i] == 'm' ? month
                                                              : day;
        const auto [next, error] = std::from_chars(at, end, field);
        if (error != std::errc()) return std::nullopt;
        at = next;
        if (i + 3 < formats.dateFormat.size() && (at == end || *at++ != formats.dateSeparator))
            return std::nullopt;
    }
    if (year < 1970 || year > 9999 || month < 1 || month > 12 || day < 1 || day > 31) return std::nullopt;
    return dsDate(static_cast<std::uint16_t>(year), static_cast<std::uint8_t>(month),
                  static_cast<std::uint8_t>(day));
}

// The date that begins an entry: in the current format or, after a change of
// DATEFORMAT, in another one. Where that leaves a choice it is the latest.
std::optional<dsDate> entryDate(std::string_view line) {
    constexpr std::uint32_t formatCount = 7;
    if (line.size() < 10 || line.front() < '0' || line.front() > '9') return std::nullopt;
    if (const auto date = dateIn(line, nationalFormats())) return date;
    std::optional<dsDate> latest;
    for (std::uint32_t code = 1; code <= formatCount; ++code) {
        NationalFormats formats;
        formats.dateCode = code;
        formats.applyDate();
        const auto date = dateIn(line, formats);
        if (date && (!latest || *date > *latest)) latest = date;
    }
    return latest;
}

// The entries of a wrapped log: those below the newest line come first. The
// first of them may be overwritten in part, the last is the mark of the turn.
Sections entriesOf(const FileHandle& file, std::uint64_t size, const LogHeader& header) {
    const std::string wrapped = logFormat().wrapped;
    Section older{size, size};
    Lines lines(file, {header.next, size});
    for (std::string_view line = lines.next(); !line.empty(); line = lines.next()) {
        const bool turn = line.starts_with(wrapped) ||
                          (line.ends_with("*\n") && lines.position() == size && size == header.maximumSize);
        if (turn) {
            older.to = lines.position() - line.size();
            break;
        }
        if (older.from == size && entryDate(line)) older.from = lines.position() - line.size();
    }
    older.from = std::min(older.from, older.to);
    Section newer{std::min(header.length, header.next), header.next};
    if (Lines first(file, newer); first.next() == "\n") newer.from = first.position();  // the header's own
    return {older, newer};
}

// Drops whole lines from the front until the rest has the room.
void keepNewest(const FileHandle& file, Sections& entries, std::uint64_t room) {
    std::uint64_t total = 0;
    for (const Section& section : entries) total += section.size();
    for (Section& section : entries) {
        if (total <= room) return;
        if (section.size() == 0) continue;
        const std::uint64_t excess = std::min(total - room, section.size());
        total -= section.size();
        Lines lines(file,
                    {section.from + excess - 1, section.to});  // the line that ends or lies across there
        lines.next();
        section.from = lines.position();
        total += section.size();
    }
}

// Where the entries begin that the retention keeps. A log without any date is kept whole.
struct Pruned {
    Sections dropped, kept;
};
Pruned prune(const FileHandle& file, const Sections& entries, std::uint32_t retentionDays) {
    Pruned result{{}, entries};
    if (retentionDays == keepAllDays) return result;
    const dsDate today = dateGetCurrent();
    std::uint64_t count = 0;
    bool dated = false;
    Sections dropped;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        Lines lines(file, entries[i]);
        for (std::string_view line = lines.next(); !line.empty(); line = lines.next(), ++count) {
            const auto date = entryDate(line);
            dated = dated || date;
            if (!date || dateDiffDays(today, *date) >= static_cast<std::int32_t>(retentionDays)) continue;
            const std::uint64_t first = lines.position() - line.size();
            dropped.push_back({entries[i].from, first});
            Sections kept(entries.begin() + static_cast<std::ptrdiff_t>(i), entries.end());
            kept.front().from = first;
            ZAR_TRACE(TR_GENERAL, "Log Pruner: %lu lines pruned.", count);
            return {std::move(dropped), std::move(kept)};
        }
        dropped.push_back(entries[i]);
    }
    if (dated) result = {std::move(dropped), {}};
    return result;
}

// Where a whole log is copied, people wait for it.
enum class Progress : bool { silent, told };
void count(std::span<const std::uint8_t> bytes, std::uint64_t& lines) {
    constexpr std::uint64_t seldom = 25'000;
    const std::uint64_t before = lines / seldom;
    lines += static_cast<std::uint64_t>(std::ranges::count(bytes, '\n'));
    if (lines / seldom != before) nlPrintf(1530, static_cast<std::uint32_t>(lines / seldom * seldom));
}

Rc copy(const FileHandle& file, const Sections& sections, Progress progress, auto write) {
    std::uint64_t lines = 0;
    std::vector<std::uint8_t> block(1 << 16);
    for (const Section& section : sections) {
        if (const Rc rc = psFileSeekEx(file, static_cast<std::int64_t>(section.from)); rc.failed()) return rc;
        for (std::uint64_t left = section.size(); left > 0;) {
            const std::span part(block.data(),
                                 static_cast<std::size_t>(std::min<std::uint64_t>(left, block.size())));
            std::size_t got = 0;
            if (const Rc rc = psFileReadFull(file, part, got); rc.failed()) return rc;
            if (got == 0) return rc::ioFailure;  // shorter than a moment ago
            if (const Rc rc = write(std::span<const std::uint8_t>(part.first(got))); rc.failed()) return rc;
            if (progress == Progress::told) count(part.first(got), lines);
            left -= got;
        }
    }
    return {};
}

Rc appendTo(const std::u16string& name, const FileHandle& file, const Sections& sections,
            Progress progress = Progress::silent) {
    FileHandle target;
    if (const Rc rc = psFileOpen(target, name, FILE_APPEND_DATA | WRITE_DAC, shared, OPEN_ALWAYS);
        rc.failed())
        return rc;
    FirstFailure failure;
    failure.note(copy(file, sections, progress, [&](auto bytes) { return psFileWrite(target, bytes); }));
    failure.note(psFileSync(target));
    failure.note(target.close());
    return failure.result();
}

std::u16string pruneFileOf(const std::u16string& log, const std::u16string& pruneFile) {
    return log.substr(0, log.rfind(u'\\') + 1) + pruneFile.substr(pruneFile.rfind(u'\\') + 1);
}

Rc replaceLog(const std::u16string& name, const FileHandle& old, const Sections& entries,
              std::uint32_t maximumSize, Progress progress = Progress::silent) {
    FileReplacement fresh;
    if (const Rc rc = fresh.begin(name); rc.failed()) return rc;
    if (maximumSize != 0) {
        const std::string rest = headerRest(maximumSize);
        std::uint64_t next = sizeFieldAt + rest.size();
        for (const Section& section : entries) next += section.size();
        static_cast<void>(
            fresh.write(WrappingFile::header(logFormat(), next, rest)));  // commit tells failures
    }
    if (const Rc rc = copy(old, entries, progress, [&](auto bytes) { return fresh.write(bytes); });
        rc.failed())
        return rc;
    if (maximumSize != 0) static_cast<void>(fresh.write(logFormat().endOfData));
    return fresh.commit();
}

Rc beginWrapping(const std::u16string& name, const FileHandle& old, std::uint64_t size,
                 const LogSettings& settings) {
    if (size > 0) {
        nlPrintf(1528, typedPathOf(name));
        const Rc rc = appendTo(pruneFileOf(name, settings.pruneFile), old, {{0, size}}, Progress::told);
        if (rc.failed()) return rc;
    }
    return replaceLog(name, old, {}, settings.maximumSize);
}

Rc resize(const std::u16string& name, const FileHandle& old, std::uint64_t size, const LogHeader& header,
          std::uint32_t maximumSize) {
    if (maximumSize == header.maximumSize) return {};
    if (maximumSize > header.maximumSize || size <= maximumSize) {
        const std::string field = formatNarrow("%-10u", maximumSize);
        if (const Rc rc = psFileSeekEx(old, sizeFieldAt); rc.failed()) return rc;
        return psFileWrite(old, {reinterpret_cast<const std::uint8_t*>(field.data()), field.size()});
    }
    Sections entries = entriesOf(old, size, header);
    const WrappingFile::Format format = logFormat();
    const std::uint64_t used =
        sizeFieldAt + headerRest(maximumSize).size() + format.endOfData.size() + format.wrapped.size();
    keepNewest(old, entries, maximumSize > used ? maximumSize - used : 0);
    return replaceLog(name, old, entries, maximumSize);
}

// A log that does not wrap, any more or as before.
Rc removeOld(const std::u16string& name, const FileHandle& old, std::uint64_t size,
             const std::optional<LogHeader>& header, const LogSettings& settings) {
    if (header) nlPrintf(1529, typedPathOf(name));
    Pruned pruned =
        prune(old, header ? entriesOf(old, size, *header) : Sections{{0, size}}, settings.retentionDays);
    std::uint64_t dropped = 0;
    for (const Section& section : pruned.dropped) dropped += section.size();
    const bool isTooLong = settings.limit != 0 && size > settings.limit;
    if (dropped == 0 && !header && !isTooLong) return {};
    if (dropped != 0 && settings.savePruned) {
        const Rc rc = appendTo(pruneFileOf(name, settings.pruneFile), old, pruned.dropped);
        if (rc.failed()) return rc;
    }
    if (isTooLong) keepNewest(old, pruned.kept, settings.limit / 2);
    return replaceLog(name, old, pruned.kept, 0, header ? Progress::told : Progress::silent);
}

}  // namespace

WrappingFile::Format logFormat() {
    const auto text = [](MessageNumber number, std::string_view withoutMessages) {
        const std::string found = nlMsgText(number);
        return found.empty() ? std::string(withoutMessages) : found;
    };
    return {.headerStart = std::string(headerStart),
            .endOfData = text(11143, "END OF DATA") + "\n",
            .wrapped = text(11144, "CONTINUED AT BEGINNING OF FILE"),
            .fillWrapped = true};
}

std::optional<LogHeader> readLogHeader(const FileHandle& file) {
    return WrappingFile::readHeader(file, headerStart);
}

// Whoever may read a log can hold its lock for ever. After a while this process does without, as it does on
// file systems that have no locks. Who shortens it has the lock until the disk has all, which may take long.
LogLock::LogLock(HANDLE file) : file_(file) {
    static std::atomic<bool> isHeldForEver{false};
    constexpr std::chrono::milliseconds longestPause{10};
    std::chrono::milliseconds left{isHeldForEver ? 0 : 60'000}, pause{1};
    const auto take = [&] {
        OVERLAPPED place{0, 0x7FFFFFFF};  // behind all that a log can hold
        constexpr DWORD how = LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY;
        return LockFileEx(file_, how, 0, 1, 0, &place) || GetLastError() != ERROR_LOCK_VIOLATION;
    };
    // Only pauses count: the whole machine may stand still, and with it who has the lock.
    while (!take()) {
        if (left <= pause) {
            isHeldForEver = true;
            break;
        }
        std::this_thread::sleep_for(pause);
        left -= pause;
        pause = std::min(pause * 2, longestPause);
    }
    GetFileInformationByHandleEx(file_, FileStandardInfo, &facts_, sizeof facts_);
}

LogLock::~LogLock() {
    UnlockFile(file_, 0, 0x7FFFFFFF, 1, 0);
}

Rc rebuildLog(const std::u16string& name, const LogSettings& settings) {
    FileHandle file;
    std::optional<LogLock> lock;
    do {
        lock.reset();
        if (const Rc rc =
                psFileOpen(file, name, GENERIC_READ | GENERIC_WRITE | WRITE_DAC, shared, OPEN_ALWAYS);
            rc.failed())
            return rc;
        lock.emplace(file.get());
    } while (lock->isReplaced());
    const std::uint64_t size = lock->size();
    if (settings.unicode) {
        constexpr std::uint8_t byteOrderMark[] = {0xFF, 0xFE};
        return size == 0 ? psFileWrite(file, byteOrderMark) : Rc();
    }
    auto header = readLogHeader(file);
    if (header) {
        // Finds the newest line also where the process that wrote it was killed.
        FileHandle again;
        WrappingFile log;
        if (const Rc rc = psFileOpen(again, name, GENERIC_READ | GENERIC_WRITE, shared, OPEN_EXISTING);
            rc.failed())
            return rc;
        if (const Rc rc = log.open(std::move(again), logFormat(), header->maximumSize, header->length);
            rc.failed())
            return rc;
        header->next = log.next();
    }
    const Rc rc = settings.maximumSize == 0 ? removeOld(name, file, size, header, settings)
                  : header                  ? resize(name, file, size, *header, settings.maximumSize)
                                            : beginWrapping(name, file, size, settings);
    // The log as it was serves as well: a full disk must not end logging.
    if (rc.failed()) {
        const std::uint32_t error = GetLastError();
        const bool isPruned = settings.maximumSize == 0 && !header;
        if (isPruned)
            nlPrintf(2036, typedPathOf(name), error, psGetErrorText(error));
        else
            nlPrintf(1521, typedPathOf(name), error, psGetErrorText(error));
    }
    return {};
}

}  // namespace zar
