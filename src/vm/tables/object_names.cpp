/*
 * Builds the names of disks, jobs and megablock objects, and reads the numbers back out of them.
 * The parsers return nothing for a text that does not fit, and JobObjects::add relies on that to
 * refuse foreign names. What it accepts goes into one list, which sorted() puts in order and
 * hasTablesForAllData() searches for data newer than its table.
 */
#include "vm/tables/object_names.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "base/text/format.h"
#include "base/trace/trace.h"
#include "localdb/codes.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "vm/mover/server_groups.h"
#include "vm/tables/codes.h"

namespace zar {
namespace {

std::u16string megablockName(Megablock megablock, MegablockNames names, std::u16string_view extension) {
    // The digits are a minimum width: megablock 42 gives MBLK002a or MBLK0000002a, and 0x12345
    // takes five digits even in the short form.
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

auto place(const JobObject& object) {
    return std::tuple(object.kind != JobObject::Kind::bitmap, object.megablock, object.kind, object.job);
}

}  // namespace

std::u16string diskName(std::uint32_t disk) {
    return formatText(u"Hard Disk %u", disk);
}

// Skips two words, whatever they are, and reads the third: "Hard Disk 12" gives 12. The bound in
// skip() also covers a search that finds nothing, which uses up the rest of the label.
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
    // Takes the last part of a path, so \A\JOB12 gives job 12. The digits are decimal, unlike
    // those of a megablock.
    return name.starts_with(u"JOB") ? typed<JobNumber>(wholeNumber(name.substr(3), 10)) : std::nullopt;
}

std::u16string dataName(Megablock megablock, MegablockNames names) {
    return megablockName(megablock, names, u"DAT");
}

std::u16string controlName(Megablock megablock, MegablockNames names) {
    return megablockName(megablock, names, u"CTL");
}

// Reads hexadecimal digits up to the first dot after MBLK, so names of both widths work:
// MBLK002a.DAT gives 42.
std::optional<Megablock> vmCommonParseMblkNumber(std::u16string_view name) {
    const std::size_t at = name.find(u"MBLK");
    if (at == name.npos) return std::nullopt;
    name.remove_prefix(at + 4);
    return typed<Megablock>(wholeNumber(name.substr(0, name.find(u'.')), 16));
}

Rc JobObjects::add(std::u16string_view highLevel, std::u16string_view lowLevel, std::uint64_t id) {
    const auto job = vmCommonParseJobNumber(highLevel);
    JobObject object{JobObject::Kind::bitmap, {}, job.value_or(JobNumber()), id};
    const bool isBitmap = lowLevel.ends_with(bitmapName);
    const auto megablock = isBitmap ? std::optional(Megablock()) : vmCommonParseMblkNumber(lowLevel);
    const bool isData = lowLevel.ends_with(u".DAT");
    // Until this check a missing job is only a default number in `object`; nothing is added to the
    // list when a part is missing.
    if (!job || !megablock || (!isData && !lowLevel.ends_with(u".CTL"))) {
        ZAR_TRACE(TR_VMBACK, "JobObjects: %s%s (%llu) has no job or megablock\n", highLevel, lowLevel, id);
        return rc::pathNotFound;
    }
    object.megablock = *megablock;
    // A bitmap may end in .DAT too, so its kind is left alone here.
    if (!isBitmap) object.kind = isData ? JobObject::Kind::data : JobObject::Kind::control;
    objects_.push_back(object);
    return rc::success;
}

const std::vector<JobObject>& JobObjects::sorted() {
    const auto before = [](const JobObject& a, const JobObject& b) { return place(a) < place(b); };
    // Repeated calls cost one pass as long as the order still holds.
    if (!std::is_sorted(objects_.begin(), objects_.end(), before))
        std::sort(objects_.begin(), objects_.end(), before);
    return objects_;
}

bool JobObjects::hasTablesForAllData() const {
    std::map<Megablock, JobNumber> newest;
    for (const JobObject& object : objects_)
        if (object.kind == JobObject::Kind::control) {
            // The first table of a megablock makes the entry, and later ones only raise it, so the
            // order of the objects does not matter.
            JobNumber& job = newest.try_emplace(object.megablock, object.job).first->second;
            job = std::max(job, object.job);
        }
    return std::ranges::all_of(objects_, [&](const JobObject& object) {
        if (object.kind != JobObject::Kind::data) return true;
        const auto table = newest.find(object.megablock);
        // Data whose megablock has no table at all fails as well, while a table without data is no
        // obstacle.
        return table != newest.end() && table->second >= object.job;
    });
}

}  // namespace zar
