/*
 * Hashes a file's change time and number into one mark, and tells whether an open handle fits a
 * given mark. The checks take their facts from the handle, not from a name, and give false when
 * there is no open file behind it.
 */
#include "filedata/attributes/change_mark.h"

#include <algorithm>

#include "object/attributes.h"
#include "platform/files/file_facts.h"
#include "platform/files/open_file.h"

namespace zar {
namespace {

// Each step can be undone, so different values stay different.
std::uint64_t mix(std::uint64_t value) {
    value = (value ^ value >> 32) * 0xD6E8FEB86659FD93;
    value = (value ^ value >> 32) * 0xD6E8FEB86659FD93;
    return value ^ value >> 32;
}

bool isMarkOf(std::uint64_t mark, std::uint64_t changed, std::uint64_t number) {
    mark &= ~justChanged;
    // The second comparison accepts marks that were made without a file number.
    return mark == fioMarkOfChange(changed, number) || mark == fioMarkOfChange(changed, 0);
}

}  // namespace

std::uint64_t fioMarkOfChange(std::uint64_t changeTime, std::uint64_t fileIndex) {
    // Mixing the number first keeps pairs apart that a plain xor would merge, such as 5 with 1 and
    // 4 with 0.
    const std::uint64_t mark = mix(changeTime ^ mix(fileIndex)) >> 16;  // each version has one
    // A hash of 0 comes out as 2 * justChanged.
    return std::max(mark & ~justChanged, 2 * justChanged);
}

bool fioHasMark(HANDLE file, std::uint64_t mark) {
    const OpenFile* const open = openFile(file);
    struct statx facts;
    return open && open->object().status(facts) == 0 &&
           isMarkOf(mark, stepsOf(facts.stx_ctime), facts.stx_ino);
}

bool fioHadMark(HANDLE file, std::uint64_t mark) {
    const DiskFile* const open = objectOf<DiskFile>(file);
    if (!open) return false;
    const timespec& changed = open->openedAs().changed;
    return isMarkOf(mark, stepsOf({changed.tv_sec, static_cast<std::uint32_t>(changed.tv_nsec), 0}),
                    open->openedAs().number);
}

bool fioIsFolderWithMark(HANDLE folder, std::uint64_t mark) {
    const OpenFile* const open = openFile(folder);
    struct statx facts;
    // Uses the creation time, because a folder's change time moves when its entries do.
    return open && open->object().status(facts) == 0 &&
           mark == fioMarkOfChange(stepsOf(facts.stx_btime), facts.stx_ino);
}

bool fioHasSizeAndDate(HANDLE file, std::uint64_t size, std::uint64_t written) {
    const OpenFile* const open = openFile(file);
    struct statx facts;
    return open && open->object().status(facts) == 0 &&
           size == (S_ISREG(facts.stx_mode) ? facts.stx_size : 0) && written == stepsOf(facts.stx_mtime);
}

}  // namespace zar
