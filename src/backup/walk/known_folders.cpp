#include "backup/walk/known_folders.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>

#include "base/files/long_path.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/open_names.h"
#include "object/file_names.h"
#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/files/folder.h"
#include "platform/machine.h"
#include "platform/names/volume_names.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "reduction/digest.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

std::string bookFile() {
    const Machine* const machine = current<Machine>();
    return machine ? machine->file("known-folders") : std::string();
}

std::uint64_t inSeconds(std::int64_t count) {
    return theClock().wall() + static_cast<std::uint64_t>(count) * stepsPerSecond;
}

// Versions of the last minute may be dated later, when a clock was put right.
std::uint64_t soon() {
    return inSeconds(60);
}

// Stands for all folders that the book does not name.
constexpr std::uint64_t anyOther = 0;

std::uint64_t keyOf(const fileSpec_t& folder) {
    return shortDigestOf(toUtf8(fmGetRealPathName(folder)));
}

// A full disk may have left part of a line, with the next one behind it.
bool readLine(std::string_view line, std::uint64_t& key, KnownFolders::Folder& folder) {
    constexpr std::size_t keyLength = 16;
    if (line.find(' ') != keyLength) return false;
    const char* at = line.data();
    const char* const end = at + line.size();
    for (std::uint64_t* const number : {&key, &folder.number, &folder.came}) {
        const auto [rest, error] = std::from_chars(at, end, *number, 16);
        if (error != std::errc() || (rest != end && *rest != ' ')) return false;
        at = rest == end ? end : rest + 1;
    }
    return at == end;
}
std::string lineOf(std::uint64_t key, const KnownFolders::Folder& folder) {
    return formatNarrow("%016llx %llx %llx\n", key, folder.number, folder.came);
}

// Without a note of an earlier day: who moves a folder changes it, but not its contents, which have a date of
// their own.
std::uint64_t movedByItsDates(std::uint64_t changed, std::uint64_t written) {
    return changed > written ? changed : 0;
}
std::uint64_t movedByItsDates(const Folder* open, const std::u16string& name) {
    if (open) return movedByItsDates(stepsOf(open->facts().stx_ctime), stepsOf(open->facts().stx_mtime));
    DirectoryEntry entry;
    return readEntry(name, entry) == 0 ? movedByItsDates(steps(entry.changeTime), steps(entry.lastWriteTime))
                                       : 0;
}

}  // namespace

std::uint64_t KnownFolders::cameAt(const fileSpec_t& place) {
    const std::u16string_view path = place.hl;
    if (!levels_.empty() && path == path_) return levels_.back().came;
    const char16_t delimiter = place.space->dirDelimiter;
    const auto isOnTheWay = [&](std::size_t end) {
        return path.starts_with(std::u16string_view(path_).substr(0, end)) &&
               (end == 0 || end == path.size() || path[end] == delimiter);
    };
    while (!levels_.empty() && !isOnTheWay(levels_.back().end)) levels_.pop_back();
    path_ = path;
    fileSpec_t folder = place;
    folder.ll = SharedText();
    while (levels_.empty() || levels_.back().end < path.size()) {
        Level level;
        if (!levels_.empty()) {
            level = levels_.back();
            level.end = std::min(path.find(delimiter, level.end + 1), path.size());
        }
        folder.hl = path.substr(0, level.end);
        level.came = std::max(level.came, lookAt(folder));
        levels_.push_back(level);
    }
    return levels_.back().came;
}

std::uint64_t KnownFolders::lookAt(const fileSpec_t& folder) {
    const fileSpec_t read = fmResolved(folder);
    const std::u16string name = w32AddLongPathPrefix(fmGetPathName(read));
    const zar::Folder* const held = fioHeldFolder(read);
    const std::uint64_t number = held ? directoryNumberOf(*held) : directoryNumberOf(name);
    if (number == 0) return movedByItsDates(held, name);
    open();
    const std::uint64_t key = keyOf(folder);
    const auto known = known_.find(key);
    if (known != known_.end() && known->second.number == number) return known->second.came;
    Folder seen{number, soon()};
    if (known == known_.end()) {
        const auto others = known_.find(anyOther);
        seen.came = std::max(movedByItsDates(held, name), others == known_.end() ? 0 : others->second.came);
    }
    note(key, seen);
    return seen.came;
}

void KnownFolders::forget(const fileSpec_t& place) {
    open();
    fileSpec_t folder = place;
    folder.hl = place.hl.str().append(place.ll.view());
    folder.ll = SharedText();
    const std::uint64_t key = keyOf(folder);
    if (known_.contains(key)) note(key, {0, inSeconds(0)});
}

// --- The book ---

void KnownFolders::note(std::uint64_t key, const Folder& folder) {
    known_[key] = folder;
    ++lines_;
    if (file_.add(lineOf(key, folder))) return;
    ZAR_TRACE(TR_INCR, "KnownFolders: %s has no room\n", bookFile());
    beginAnew();  // it would go on telling what was there before
}

void KnownFolders::beginAnew() {
    file_.beginAnew(lineOf(anyOther, {1, soon()}));
}

void KnownFolders::doubtAll() {
    KnownFolders all;
    all.open();
    all.beginAnew();
}

void KnownFolders::open() {
    if (isOpen_) return;
    isOpen_ = true;
    std::string text;
    if (bookFile().empty() || !file_.open(bookFile(), text)) return;
    for (std::string_view rest = text; !rest.empty(); ++lines_) {
        const std::string_view line = takePart(rest, '\n');
        std::uint64_t key = 0;
        Folder folder;
        if (readLine(line, key, folder)) known_[key] = folder;
    }
}

// Folders that went are of interest until the server knows for sure that they did.
KnownFolders::~KnownFolders() {
    constexpr std::size_t few = 10'000;
    if (lines_ < few) return;
    const auto isHere = [](const auto& entry) { return entry.second.number != 0; };
    if (lines_ < 2 * static_cast<std::size_t>(std::ranges::count_if(known_, isHere))) return;
    constexpr std::int64_t month = 30 * 24 * 3600;
    const std::uint64_t longAgo = inSeconds(-month);
    std::string lines;
    for (const auto& [key, folder] : known_)
        if (folder.number != 0 || folder.came > longAgo) lines += lineOf(key, folder);
    (void)file_.replace(lines);
}

}  // namespace zar
