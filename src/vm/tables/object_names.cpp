#include "vm/tables/object_names.h"

#include <algorithm>

#include "base/text/format.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "vm/mover/server_groups.h"

namespace zar {
namespace {

std::u16string megablockName(Megablock megablock, MegablockNames names, std::u16string_view extension) {
    return formatText(names == MegablockNames::eightDigits ? u"MBLK%08x.%s" : u"MBLK%04x.%s", megablock.value,
                      extension);
}

// Of a text that is a number and nothing else.
std::optional<std::uint32_t> wholeNumber(std::u16string_view text, int base) {
    std::uint32_t value = 0;
    return readNumber(toUtf8(text), value, base) ? std::optional(value) : std::nullopt;
}

template <class Number>
std::optional<Number> typed(std::optional<std::uint32_t> number) {
    return number ? std::optional(Number(*number)) : std::nullopt;
}

}  // namespace

std::u16string diskName(std::uint32_t disk) {
    return formatText(u"Hard Disk %u", disk);
}

std::optional<std::uint32_t> VmGetDiskNumber(std::u16string_view label) {
    const auto skip = [&](std::size_t count) { label.remove_prefix(std::min(count, label.size())); };
    for (int word = 0; word < 2; ++word) {
        skip(label.find_first_not_of(u' '));
        skip(label.find(u' '));
    }
    skip(label.find_first_not_of(u' '));
    return wholeNumber(label.substr(0, label.find(u' ')), 10);
}

std::u16string jobName(JobNumber job) {
    return vmJobLl(job.value);
}

std::optional<JobNumber> vmCommonParseJobNumber(std::u16string_view name) {
    name.remove_prefix(name.rfind(u'\\') + 1);  // all of it where there is none
    return name.starts_with(u"JOB") ? typed<JobNumber>(wholeNumber(name.substr(3), 10)) : std::nullopt;
}

std::u16string dataName(Megablock megablock, MegablockNames names) {
    return megablockName(megablock, names, u"DAT");
}

std::u16string controlName(Megablock megablock, MegablockNames names) {
    return megablockName(megablock, names, u"CTL");
}

std::optional<Megablock> vmCommonParseMblkNumber(std::u16string_view name) {
    const std::size_t at = name.find(u"MBLK");
    if (at == name.npos) return std::nullopt;
    name.remove_prefix(at + 4);
    return typed<Megablock>(wholeNumber(name.substr(0, name.find(u'.')), 16));
}

}  // namespace zar
