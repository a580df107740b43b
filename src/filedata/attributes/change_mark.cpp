#include "filedata/attributes/change_mark.h"

#include <algorithm>

#include "object/attributes.h"
#include "platform/files/file_facts.h"
#include "platform/files/open_file.h"

namespace zar {
namespace {

std::uint64_t mix(std::uint64_t value) {
    value = (value ^ value >> 32) * 0xD6E8FEB86659FD93;
    value = (value ^ value >> 32) * 0xD6E8FEB86659FD93;
    return value ^ value >> 32;
}

}  // namespace

std::uint64_t fioMarkOfChange(std::uint64_t changeTime, std::uint64_t fileIndex) {
    const std::uint64_t mark = mix(changeTime ^ mix(fileIndex)) >> 16;  // each version has one
    return std::max(mark & ~justChanged, 2 * justChanged);
}

bool fioHasMark(HANDLE file, std::uint64_t mark) {
    const OpenFile* const open = openFile(file);
    struct statx facts;
    if (!open || open->object().status(facts) != 0) return false;
    const std::uint64_t changed = stepsOf(facts.stx_ctime);
    mark &= ~justChanged;
    return mark == fioMarkOfChange(changed, facts.stx_ino) || mark == fioMarkOfChange(changed, 0);
}

}  // namespace zar
