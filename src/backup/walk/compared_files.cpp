#include "backup/walk/compared_files.h"

#include <cstring>

#include "base/current.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "reduction/digest.h"
#include "session/session.h"

namespace zar {
namespace {

std::string bookFile() {
    const Machine* const machine = current<Machine>();
    return machine ? machine->file("compared-files") : std::string();
}

// Stands between what was asked for earlier and recently, with the date.
constexpr std::uint64_t endOfEarlier = 0;

}  // namespace

ComparedFiles::ComparedFiles(const SessionObject& session)
    : server_(session.attr.serverName + u'\n' + session.attr.names.node() + u'\n') {}

ComparedFiles::~ComparedFiles() {
    const std::string file = bookFile();
    if (noted_.empty() || file.empty()) return;
    const Descriptor lock = lockOf(file);
    Book all = read();
    for (const auto& [key, changed] : noted_) {
        all.recent[key] = changed;
        all.earlier.erase(key);
    }
    constexpr std::uint64_t months = 60 * 24 * 3600 * stepsPerSecond;
    const std::uint64_t now = theClock().wall();
    if (all.since + months < now) all = {.earlier = std::move(all.recent), .recent = {}, .since = now};
    std::string text;
    text.reserve((all.earlier.size() + all.recent.size() + 1) * 2 * sizeof(std::uint64_t));
    const auto add = [&text](std::uint64_t key, std::uint64_t changed) {
        for (const std::uint64_t number : {key, changed})
            text.append(reinterpret_cast<const char*>(&number), sizeof number);
    };
    for (const auto& [key, changed] : all.earlier) add(key, changed);
    add(endOfEarlier, all.since);
    for (const auto& [key, changed] : all.recent) add(key, changed);
    if (const DWORD error = replaceFile(file, text, 0600))
        ZAR_TRACE(TR_INCR, "'%s' was not written: error %u\n", file, error);
}

ComparedFiles::Book ComparedFiles::read() {
    Book book;
    std::string text;
    if (readWholeFile(bookFile(), text) != 0) return book;
    std::uint64_t pair[2];
    for (std::size_t at = 0; at + sizeof pair <= text.size(); at += sizeof pair) {
        std::memcpy(pair, text.data() + at, sizeof pair);
        if (pair[0] == endOfEarlier)
            book = {.earlier = std::move(book.recent), .recent = {}, .since = pair[1]};
        else
            book.recent.emplace(pair[0], pair[1]);
    }
    return book;
}

std::uint64_t ComparedFiles::keyOf(std::u16string_view path, const dsDate& backedUp) const {
    return shortDigestOf(std::to_string(dateToTime(backedUp)) + '\n' +
                         toUtf8(server_ + std::u16string(path)));
}

const ComparedFiles::Book& ComparedFiles::known() {
    if (!known_) known_ = read();
    return *known_;
}

bool ComparedFiles::isSettled(std::u16string_view path, std::uint64_t state, const dsDate& backedUp) {
    const std::uint64_t key = keyOf(path, backedUp);
    const auto isIn = [&](const Files& files) {
        const auto known = files.find(key);
        return known != files.end() && known->second == state;
    };
    if (isIn(known().recent)) return true;
    const bool isSettled = isIn(known().earlier);
    if (isSettled) noted_[key] = state;  // so that it stays
    return isSettled;
}

bool ComparedFiles::isNew(std::u16string_view path, const dsDate& backedUp) {
    const std::uint64_t key = keyOf(path, backedUp);
    return !known().recent.contains(key) && !known().earlier.contains(key);
}

void ComparedFiles::note(std::u16string_view path, std::uint64_t state, const dsDate& backedUp) {
    noted_[keyOf(path, backedUp)] = state;
}

}  // namespace zar
