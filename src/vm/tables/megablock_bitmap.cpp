/*
 * Keeps, for each megablock, the job of its newest table, in records laid out as in the file.
 * mark() grows the list without gaps, which take() demands of a file as well, so an index leads
 * straight to its record. take() also brings the older form up to date, and write() puts out only
 * the form with the header.
 */
#include "vm/tables/megablock_bitmap.h"

#include <algorithm>
#include <string_view>

#include "base/trace/trace.h"
#include "platform/little_endian.h"
#include "vm/tables/codes.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

// Compared byte by byte. With any other spelling, existing files would count as having no header,
// and their 11 extra bytes would make them damaged.
constexpr std::string_view header = "VESRION 1.1";
constexpr std::size_t entriesAt = 16, entrySize = 8;
constexpr std::size_t largestFile = std::size_t{64} << 20;  // of more megablocks than a disk can have here

}  // namespace

JobNumber MegablockBitmap::getJobIdForMegablock(Megablock megablock) const {
    // Megablock 1030 is entry 6 of record 1, at byte 64. Beyond the last record no job has written
    // anything.
    const std::size_t record = megablock.value / megablocksPerRecord;
    if (record >= records_.size()) return {};
    return JobNumber(
        littleEndian(&records_[record][entriesAt + megablock.value % megablocksPerRecord * entrySize]));
}

void MegablockBitmap::mark(Megablock megablock, JobNumber job) {
    const std::size_t record = megablock.value / megablocksPerRecord;
    // Marking megablock 2500 in an empty bitmap adds three records, which begin with 0, 1024 and
    // 2048.
    while (records_.size() <= record) {
        const auto first = static_cast<std::uint32_t>(records_.size() * megablocksPerRecord);
        setLittleEndian(records_.emplace_back().data(), first);
    }
    setLittleEndian(&records_[record][entriesAt + megablock.value % megablocksPerRecord * entrySize],
                    job.value);
}

std::vector<ControlFile> MegablockBitmap::controlFiles() const {
    std::vector<ControlFile> files;
    const auto end = static_cast<std::uint32_t>(records_.size() * megablocksPerRecord);
    for (Megablock megablock; megablock.value < end; ++megablock)
        if (const JobNumber job = getJobIdForMegablock(megablock); job != JobNumber())
            files.push_back({job, megablock});
    return files;
}

Rc MegablockBitmap::read(std::u16string_view path, JobNumber owner) {
    records_.clear();
    std::vector<std::uint8_t> bytes;
    const Rc rc = readWholeFile(path, largestFile, bytes);
    return rc.ok() ? take(bytes, owner) : rc;
}

Rc MegablockBitmap::take(ByteView file, JobNumber owner) {
    records_.clear();
    ByteView left = file;
    const bool hasHeader =
        left.size() >= header.size() && std::equal(header.begin(), header.end(), left.begin());
    if (hasHeader) left = left.subspan(header.size());
    // A header without records is a valid, empty bitmap, but an empty file is damaged.
    if (left.size() % sizeof(Record) != 0 || file.empty()) return rc::tablesDamaged;

    std::vector<Record> records(left.size() / sizeof(Record));
    for (std::size_t i = 0; i < records.size(); ++i) {
        std::copy_n(left.begin() + static_cast<std::ptrdiff_t>(i * sizeof(Record)), sizeof(Record),
                    records[i].begin());
        if (littleEndian(records[i].data()) != i * megablocksPerRecord) return rc::tablesDamaged;
    }
    // Only now, when every record has its right first megablock; a refused file leaves the bitmap
    // empty.
    records_ = std::move(records);
    if (!hasHeader)
        for (const ControlFile& marked : controlFiles()) mark(marked.megablock, owner);
    return rc::success;
}

Rc MegablockBitmap::write(std::u16string_view path) const {
    const std::span text(reinterpret_cast<const std::uint8_t*>(header.data()), header.size());
    const std::span all(reinterpret_cast<const std::uint8_t*>(records_.data()),
                        records_.size() * sizeof(Record));
    return writeWholeFile(path, {text, all});
}

Rc GetCtlListFromBitmap(std::u16string_view path, JobNumber owner, std::vector<ControlFile>& list) {
    MegablockBitmap bitmap;
    const Rc rc = bitmap.read(path, owner);
    // Empty after a failure, since read() then leaves no records.
    list = bitmap.controlFiles();
    ZAR_TRACE(TR_VMBACK, "GetCtlListFromBitmap(): %zu control files, rc = %d\n", list.size(), rc);
    return rc;
}

}  // namespace zar
