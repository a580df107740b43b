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

}  // namespace

ComparedFiles::ComparedFiles(SessionObject& session)
    : clock_(session), server_(session.attr.serverName + u'\n' + session.attr.names.node() + u'\n') {}

// Of a version from the future nobody can tell what was changed since: a clock was ahead when it was made.
std::uint64_t ComparedFiles::soon() {
    constexpr std::int64_t minute = 60;
    return fromUnixSeconds(dateToTime(dateGetCurrent()) + minute);
}

ComparedFiles::~ComparedFiles() {
    const std::string file = bookFile();
    if (noted_.empty() || file.empty()) return;
    const Descriptor lock = lockOf(file);
    Book all = read();
    for (const auto& [key, changed] : noted_) all[key] = changed;
    std::string text;
    text.reserve(all.size() * 2 * sizeof(std::uint64_t));
    for (const auto& [key, changed] : all)
        for (const std::uint64_t number : {key, changed})
            text.append(reinterpret_cast<const char*>(&number), sizeof number);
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
        book.emplace(pair[0], pair[1]);
    }
    return book;
}

std::uint64_t ComparedFiles::keyOf(std::u16string_view path, const dsDate& backedUp) const {
    return shortDigestOf(std::to_string(dateToTime(backedUp)) + '\n' +
                         toUtf8(server_ + std::u16string(path)));
}

bool ComparedFiles::isInDoubt(std::uint64_t changeTime, const dsDate& backedUp) {
    if (backedUp.isZero()) return false;
    if (backedUp != lastDate_) {
        lastDate_ = backedUp;
        lastMoment_ = fromUnixSeconds(dateToTime(clock_.toOurClock(backedUp)));
    }
    return changeTime >= lastMoment_ || lastMoment_ > soon_;
}

bool ComparedFiles::isSettled(std::u16string_view path, std::uint64_t changeTime, const dsDate& backedUp) {
    if (!isRead_) known_ = read();
    isRead_ = true;
    const auto known = known_.find(keyOf(path, backedUp));
    return known != known_.end() && known->second == changeTime;
}

void ComparedFiles::note(std::u16string_view path, std::uint64_t changeTime, const dsDate& backedUp) {
    noted_[keyOf(path, backedUp)] = changeTime;
}

}  // namespace zar
