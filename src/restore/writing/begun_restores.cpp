#include "restore/writing/begun_restores.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <utility>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "object/file_names.h"
#include "platform/files/restore_notes.h"
#include "platform/machine.h"
#include "platform/processes/process.h"
#include "platform/snapshots/texts.h"
#include "reduction/digest.h"
#include "restore/codes.h"
#include "session/codes.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::string_view book = "copies";
constexpr std::uint64_t second = 1'000'000'000;

// Begins with the moment, should the notes be lost.
std::string newName() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::to_string(std::chrono::nanoseconds(now).count()) + '-' +
           std::to_string(GetCurrentProcessId()) + ".copy";
}

std::string digestOf(ByteView options) {
    Sha256Value value;
    std::string digest;
    if (options.empty() || digestOf(DigestType::sha256, options, value).failed()) return digest;
    for (const std::uint8_t byte : value) digest += formatNarrow("%2.2x", byte);
    return digest;
}

// Without what the server was asked for, which is added later.
std::string_view asBegun(std::string_view text) {
    const std::size_t end = text.find("\nasked ");
    return end == text.npos ? text : text.substr(0, end + 1);
}

std::string digestOf(std::string_view text) {
    return digestOf(ByteView(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
}

// The first line has the name of its notes, and proves the text; an earlier release's proves nothing.
LeftRestore readRecord(const std::string& record) {
    const std::size_t end = std::min(record.find('\n'), record.size());
    const std::string first = record.substr(0, end), text = record.substr(std::min(end + 1, record.size()));
    const std::size_t blank = first.find(' ');
    const TextPart told = readText(text, {}).front();
    const bool isSound = blank == first.npos ? !(told.get("line") + told.get("source")).empty()
                                             : first.substr(blank + 1) == digestOf(asBegun(text));
    return isSound ? LeftRestore{first.substr(0, blank), text, record} : LeftRestore{{}, {}, record};
}

bool isInterrupted(Rc result) {
    constexpr Rc others[] = {rc::abortedByUser,      rc::diskFull,    rc::quotaExceeded,
                             rc::fileSystemUnusable, rc::onOtherDisk, rc::noMemory};
    return isCommFailure(result) || std::ranges::find(others, result) != std::end(others);
}

}  // namespace

std::uint64_t LeftRestore::begun() const {
    const std::uint64_t begun = std::strtoull(notes.c_str(), nullptr, 10);
    return begun < 100 * second ? begun * second : begun;  // an earlier release's have the server's seconds
}

BegunRestore::BegunRestore(std::string text)
    : record_{text.empty() ? std::string() : newName(), std::move(text), {}} {}

bool BegunRestore::takeOver() {
    return isBegun_ = debt_.takeOver(book, record_.record);
}

bool BegunRestore::begin() {
    if (isBegun_) return true;
    isBegun_ = debt_.begin(book, record_.notes + ' ' + digestOf(record_.text) + '\n' + record_.text) == 0;
    if (!isBegun_) record_.notes.clear();  // nobody will ask for them
    return isBegun_;
}

Rc BegunRestore::giveNotes(restoreSpec& request) {
    if (!request.fileRun || request.fileRun->notes) return {};
    const std::lock_guard lock(mutex_);
    const bool isFirst = !notes_;  // of several names that were typed each has its own folders
    if (record_.notes.empty() && request.restart)
        record_.notes = std::to_string(dateToTime(request.restart->restStartTime));
    if (isFirst) notes_ = std::make_shared<RestoreNotes>(record_.notes, goesOn_ ? record_.begun() : 0);
    request.fileRun->notes = notes_;
    const fileSpec_t& place = request.destFileSpec ? *request.destFileSpec : request.srcFileSpec;
    return !isFirst || notes_->isSameDisk(fmGetPathName(place)) ? rc::success : rc::onOtherDisk;
}

void BegunRestore::asksServer(ByteView options) {
    const std::lock_guard lock(mutex_);
    isAtServer_ = true;
    if (wasAskedFor(record_.text, options)) return;
    TextPart asked;
    asked.set("asked", digestOf(options));
    record_.text += asked.text();
    debt_.add(asked.text());
}

void BegunRestore::end(Rc result) {
    isLeft_ = isBegun_ && isInterrupted(result);
    if (isLeft_ || isAtServer_ || !isBegun_) return;
    debt_.end();
    if (!record_.notes.empty()) RestoreNotes::remove(record_.notes);
}

bool wasAskedFor(const std::string& text, ByteView options) {
    const std::string digest = digestOf(options);
    const std::vector<std::string> asked = readText(text, {}).front().all("asked");
    if (std::ranges::find(asked, digest) != asked.end()) return true;
    std::string before;  // an earlier release has noted it so
    const Machine* const machine = current<Machine>();
    return machine && readWholeFile(machine->file("interrupted/asked-" + digest), before) == 0 &&
           before == text;
}

std::vector<LeftRestore> leftRestores() {
    std::vector<LeftRestore> all;
    payDebts(book, [&](const std::string& record) {
        all.push_back(readRecord(record));
        return false;
    });
    std::ranges::sort(all, {}, &LeftRestore::begun);
    return all;
}

std::vector<LeftRestore> begunRestores() {
    std::vector<LeftRestore> all;
    for (const std::string& record : debtsOf(book)) all.push_back(readRecord(record));
    return all;
}

}  // namespace zar
