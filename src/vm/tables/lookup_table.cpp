/*
 * Keeps a megablock's table as the very bytes of its file, and reads and changes the entries in
 * place. A new table has no block assigned; read() and take() replace it with a file's content
 * after checks, set() changes single blocks, and write() stores it. Signatures are carried along
 * from read() to write() until beginNewJob() drops them.
 */
#include "vm/tables/lookup_table.h"

#include <algorithm>
#include <utility>

#include "platform/little_endian.h"
#include "vm/tables/codes.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

constexpr std::size_t megablockAt = 8, entriesAt = 20, entrySize = 9;

std::u16string signaturesOf(std::u16string_view table) {
    return std::u16string(table.substr(0, table.rfind(u'.'))) + u".SIG";
}

}  // namespace

// The size is rounded up to 512: 100 blocks need 920 bytes and get 1024. The vector starts as
// zeros and clear() fills only the entries, so header and padding stay zero.
LookupTable::LookupTable(Megablock megablock, const DiskGeometry& geometry)
    : megablock_(megablock),
      geometry_(geometry),
      bytes_((entriesAt + entrySize * geometry.blocksPerMegablock + 511) / 512 * 512) {
    setLittleEndian(&bytes_[megablockAt], megablock.value);
    clear();
}

// `block` must be less than blocksPerMegablock; it is not checked here.
std::optional<BlockPlace> LookupTable::at(std::uint32_t block) const {
    const std::uint8_t* entry = &bytes_[entriesAt + entrySize * block];
    const BlockPlace place{littleEndian(entry), JobNumber(littleEndian(entry + 4))};
    return place.job == JobNumber(0xFFFFFFFF) ? std::nullopt : std::optional(place);
}

std::uint64_t LookupTable::covered(std::uint64_t capacity) const {
    std::uint64_t bytes = 0;
    for (std::uint32_t block = 0; block < geometry_.blocksPerMegablock; ++block)
        if (at(block)) bytes += geometry_.lengthOf(geometry_.firstBlock(megablock_) + Block(block), capacity);
    return bytes;
}

void LookupTable::set(std::uint32_t block, const BlockPlace& place) {
    std::uint8_t* entry = &bytes_[entriesAt + entrySize * block];
    setLittleEndian(entry, place.sector);
    setLittleEndian(entry + 4, place.job.value);
    entry[8] = 0;
}

void LookupTable::clear() {
    std::fill_n(bytes_.begin() + entriesAt, entrySize * geometry_.blocksPerMegablock, std::uint8_t{0xFF});
}

// The entries stay, so that the new job only sets the blocks it sends.
void LookupTable::beginNewJob() {
    for (const std::size_t field : {0, 4, 12}) setLittleEndian(&bytes_[field], 0);
    signatures_.clear();
}

Rc LookupTable::read(std::u16string_view path) {
    std::vector<std::uint8_t> file;
    if (const Rc rc = readWholeFile(path, bytes_.size(), file); rc.failed()) return rc;
    const std::size_t size = 4 * std::size_t{geometry_.blocksPerMegablock} + 12;
    // Signatures are optional: a file that fails to read or has another size counts as none, and
    // the table is still read.
    if (readWholeFile(signaturesOf(path), size, signatures_).failed() || signatures_.size() != size)
        signatures_.clear();
    return take(std::move(file));
}

Rc LookupTable::take(std::vector<std::uint8_t> file) {
    if (file.size() != bytes_.size() || littleEndian(&file[megablockAt]) != megablock_.value)
        return rc::tablesDamaged;
    bytes_ = std::move(file);
    // at() reads from bytes_, so the file has to be in place before its entries are checked. After
    // a failure in this loop the object holds the refused table.
    for (std::uint32_t block = 0; block < geometry_.blocksPerMegablock; ++block)
        if (const auto place = at(block))
            if (place->job == JobNumber() || place->sector >= geometry_.sectorsPerMegablock())
                return rc::tablesDamaged;
    return rc::success;
}

Rc LookupTable::write(std::u16string_view path) const {
    const Rc rc = writeWholeFile(path, {bytes_});
    return rc.failed() || signatures_.empty() ? rc : writeWholeFile(signaturesOf(path), {signatures_});
}

}  // namespace zar
