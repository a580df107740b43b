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
    : record_{text.empty() ? std::string() : newName(), std::move(text)} {}

bool BegunRestore::takeOver() {
    return isBegun_ = debt_.takeOver(book, record_.notes + '\n' + record_.text);
}

void BegunRestore::begin() {
    if (std::exchange(isBegun_, true)) return;
    // Without a place for it the files come all the same.
    (void)debt_.begin(book, record_.notes + '\n' + record_.text);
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
        const std::size_t end = record.find('\n');
        if (end != record.npos) all.push_back({record.substr(0, end), record.substr(end + 1)});
        return end == record.npos;
    });
    std::ranges::sort(all, {}, &LeftRestore::begun);
    return all;
}

std::vector<std::string> begunRestores() {
    return debtsOf(book);
}

}  // namespace zar
