/*
 * Reads and writes the first record of a database file and guards it with one check for the header
 * and one for the owner's area. readHeader has to come before readRest, because it sizes the area
 * and so decides where the checks are found.
 */
#include "localdb/control_record.h"

#include "localdb/codes.h"

namespace zar {

using namespace dbformat;

namespace {

// Two checks of 16 bits. The state is in neither: it is written alone.
std::uint16_t checkOfHeader(ControlHeader header) {
    header.dbState = DbState::closed;
    std::uint8_t bytes[controlHeaderSize];
    if (!writeRecord(header, bytes)) return 0;
    // 0 would say that the file has no checks.
    return static_cast<std::uint16_t>(check(0, bytes) | 1);
}

std::uint16_t checkOfOwnerArea(ByteView area) {
    return static_cast<std::uint16_t>(check(0, area));
}

}  // namespace

Rc ControlRecord::readHeader(DbFile& file) {
    std::uint8_t bytes[controlHeaderSize];
    if (const Rc rc = file.read(0, bytes); rc.failed()) return rc;
    if (!readRecord(bytes, header)) return rc::dbCorrupt;
    if (header.versionMajor != 2 || (header.versionMinor != 3 && header.versionMinor != 2))
        return rc::dbDownlevel;
    ownerArea.assign(header.versionMinor == 3 ? ownerAreaSize : ownerAreaSizeV22, 0);
    return {};
}

Rc ControlRecord::readRest(DbFile& file, bool* ownerAreaDamaged) {
    if (const Rc rc = file.read(controlHeaderSize, ownerArea); rc.failed()) return rc;
    std::uint8_t bytes[controlCheckSize];
    if (const Rc rc = file.read(controlHeaderSize + ownerArea.size(), bytes); rc.failed()) return rc;
    ByteReader in(bytes, ByteOrder::little);
    const std::uint16_t headerCheck = in.u16(), areaCheck = in.u16();
    checked = headerCheck != 0;
    // A header check of 0 marks a file without checks; a nonzero area check beside it is a
    // contradiction.
    if (!checked) return areaCheck == 0 ? Rc{} : rc::dbCorrupt;
    const bool damaged = areaCheck != checkOfOwnerArea(ownerArea);
    if (ownerAreaDamaged != nullptr) *ownerAreaDamaged = damaged;
    // Damage in the owner's area is fatal unless the caller asked to be told about it.
    if (headerCheck != checkOfHeader(header) || (damaged && ownerAreaDamaged == nullptr))
        return rc::dbCorrupt;
    return {};
}

std::vector<std::uint8_t> ControlRecord::bytes() const {
    // size() counts the checks even when there are none, so the last four bytes then stay zero and
    // read back as unchecked.
    std::vector<std::uint8_t> bytes(size());
    ByteWriter out(bytes, ByteOrder::little);
    // fields() is not const because reading uses it too; the writer leaves the header as it is.
    const_cast<ControlHeader&>(header).fields(RecordWriter(out));
    out.put(ownerArea);
    if (checked) {
        out.u16(checkOfHeader(header));
        out.u16(checkOfOwnerArea(ownerArea));
    }
    return bytes;
}

Rc writeDbState(DbFile& file, DbState state) {
    std::uint8_t bytes[4];
    ByteWriter(bytes, ByteOrder::little).u32(static_cast<std::uint32_t>(state));
    return file.write(stateOffset, bytes);
}

}  // namespace zar
