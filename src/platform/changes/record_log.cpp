/*
 * Keeps a log of records in which a reader can tell whether the writer got to its end. begin()
 * writes its mark at once, add() gathers records in memory, and commit() writes them with the
 * closing mark. The first commit also renames the new file into place; later ones go on through
 * the same descriptor.
 */
#include "platform/changes/record_log.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <utility>

#include "platform/machine.h"

namespace zar {
namespace {

constexpr std::uint32_t begun = 0xFFFFFFFF, whole = 0;
constexpr std::size_t mostWaiting = 1 << 20;

// In the machine's own byte order, as read() expects it.
void put(std::string& bytes, std::uint32_t number) {
    bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}

}  // namespace

bool RecordLog::read(const std::string& path, const std::function<bool(std::string_view)>& take) {
    std::string content;
    if (readWholeFile(path, content) != 0) return false;
    std::string_view left = content;
    // Starts as begun, so that an empty file isn't taken for whole.
    std::uint32_t length = begun;
    while (left.size() >= sizeof length) {
        std::memcpy(&length, left.data(), sizeof length);
        left.remove_prefix(sizeof length);
        if (length == begun || length == whole) continue;
        if (length > left.size() || !take(left.substr(0, length))) return false;
        left.remove_prefix(length);
    }
    // The last number must be the mark of a commit, with nothing behind it. Records may have been
    // handed over before this turns out false.
    return left.empty() && length == whole;
}

RecordLog::RecordLog(std::string path) : path_(std::move(path)) {
    if (path_.empty()) return;
    file_ = Descriptor(::open((path_ + ".new").c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    if (!file_.open()) giveUp();
}

void RecordLog::begin() {
    if (!keeps()) return;
    put(waiting_, begun);
    write();
}

// A record must not be empty: its length of 0 would be read as a commit.
void RecordLog::add(std::string_view record) {
    if (!keeps()) return;
    put(waiting_, static_cast<std::uint32_t>(record.size()));
    waiting_ += record;
    if (waiting_.size() > mostWaiting) write();
}

void RecordLog::commit() {
    if (!keeps()) return;
    put(waiting_, whole);
    write();
    if (!keeps() || std::exchange(isInPlace_, true)) return;
    if (std::rename((path_ + ".new").c_str(), path_.c_str()) != 0) giveUp();
}

void RecordLog::write() {
    DWORD count = 0;
    const std::span bytes(reinterpret_cast<const BYTE*>(waiting_.data()), waiting_.size());
    if (file_.write(bytes, count))
        size_ += waiting_.size();
    else
        giveUp();
    waiting_.clear();
}

// The older log goes too, since it would pass for whole while lacking what came after it.
void RecordLog::giveUp() {
    file_.close();
    unlink((path_ + ".new").c_str());
    unlink(path_.c_str());
}

}  // namespace zar
