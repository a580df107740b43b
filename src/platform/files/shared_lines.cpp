/*
 * Lets several processes append to one file and lets the last of them replace it. Each holds a
 * shared flock from open() on; replace() tries to make it exclusive, which fails while others have
 * the file open. size_ counts the bytes that this object has read or added, so a longer file
 * betrays lines that it has not seen.
 */
#include "platform/files/shared_lines.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/machine.h"

namespace zar {

bool SharedLines::open(const std::string& linuxPath, std::string& lines) {
    path_ = linuxPath;
    struct stat facts = {};
    do {  // it may be replaced before it is locked
        constexpr int flags = O_RDWR | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW;
        file_ = Descriptor(::open(path_.c_str(), flags, 0600));
        if (!file_.open() || flock(file_.number(), LOCK_SH) != 0 || fstat(file_.number(), &facts) != 0)
            return file_.close(), false;
    } while (facts.st_nlink == 0);
    lines.resize(static_cast<std::size_t>(facts.st_size));
    DWORD count = 0;
    std::size_t done = 0;
    // One read may bring less than asked, so it goes on until the length found above is reached or
    // the file ends.
    do {
        const std::uint64_t at = done;
        if (!file_.read({reinterpret_cast<BYTE*>(lines.data()) + done, lines.size() - done}, count, &at))
            return file_.close(), false;
        done += count;
    } while (count > 0 && done < lines.size());
    size_ = done;
    lines.resize(done);
    return true;
}

bool SharedLines::add(std::string_view line) {
    DWORD count = 0;
    const bool isWritten =
        file_.open() && file_.write({reinterpret_cast<const BYTE*>(line.data()), line.size()}, count);
    // Counts what arrived even when the write failed, as part of a line may be in the file.
    size_ += count;
    return isWritten;
}

void SharedLines::beginAnew(std::string_view line) {
    if (file_.open() && ftruncate(file_.number(), 0) == 0) (void)add(line);
}

bool SharedLines::replace(std::string_view lines) {
    // Moved out, so the file is closed on return whether or not it was replaced; add() answers
    // false until open() is called again.
    const Descriptor file = std::move(file_);
    struct stat facts = {};
    return file.open() && flock(file.number(), LOCK_EX | LOCK_NB) == 0 && fstat(file.number(), &facts) == 0 &&
           facts.st_nlink > 0 && static_cast<std::uint64_t>(facts.st_size) == size_ &&
           replaceFile(path_, lines, 0600) == 0;
}

}  // namespace zar
