#include "snapshot/noted_copy.h"

#include <chrono>
#include <cstdlib>
#include <utility>

#include "object/file_names.h"
#include "platform/files/restore_notes.h"
#include "platform/processes/process.h"
#include "restore/codes.h"
#include "restore/restore_spec.h"

namespace zar {
namespace {

// Begins with the moment, in nanoseconds since 1970, should it be killed before there are notes.
std::string newName() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::to_string(std::chrono::nanoseconds(now).count()) + '-' +
           std::to_string(GetCurrentProcessId()) + ".copy";
}

}  // namespace

NotedCopy::NotedCopy(std::string text, std::string notes)
    : text_(std::move(text)),
      notes_(notes.empty() ? newName() : notes),
      goesOn_(!notes.empty()),
      isLeft_(goesOn_) {}

Rc NotedCopy::begin(std::span<restoreSpec* const> requests) {
    isLeft_ = true;
    // Without a place for it the files come all the same.
    if (!goesOn_) (void)debt_.begin(notedCopies, notes_ + '\n' + text_);
    // Of several names that were typed each has its own folders: one set of notes knows them all.
    const std::uint64_t begun = goesOn_ ? std::strtoull(notes_.c_str(), nullptr, 10) : 0;
    const auto notes = std::make_shared<RestoreNotes>(notes_, begun);
    for (restoreSpec* const request : requests)
        if (request->fileRun) request->fileRun->notes = notes;
    const restoreSpec& first = *requests.front();
    const fileSpec_t& place = first.destFileSpec ? *first.destFileSpec : first.srcFileSpec;
    return notes->isSameDisk(fmGetPathName(place)) ? rc::success : rc::onOtherDisk;
}

void NotedCopy::end() {
    isLeft_ = false;
    debt_.end();
    RestoreNotes::remove(notes_);
}

void payNotedCopies(const std::function<bool(const std::string& text, const std::string& notes)>& pay) {
    payDebts(notedCopies, [&](const std::string& all) {
        const std::size_t end = all.find('\n');
        if (end == all.npos) return true;
        const std::string notes = all.substr(0, end);
        if (!pay(all.substr(end + 1), notes)) return false;
        if (!notes.empty()) RestoreNotes::remove(notes);
        return true;
    });
}

}  // namespace zar
