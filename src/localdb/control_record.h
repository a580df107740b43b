// The first record of a database file: its format and state, where its tree
// begins, and an area that belongs to the layer above.
#pragma once

#include <cstdint>
#include <vector>

#include "localdb/db_disk.h"
#include "localdb/format.h"

namespace zar {

class ControlRecord {
public:
    static constexpr std::size_t largest = 4136;

    dbformat::ControlHeader header;
    std::vector<std::uint8_t> ownerArea = std::vector<std::uint8_t>(dbformat::ownerAreaSize);
    // False for files of older writers, which have no checks in their nodes either.
    bool checked = true;

    std::size_t size() const {
        return dbformat::controlHeaderSize + ownerArea.size() + dbformat::controlCheckSize;
    }

    // Reads the header and sizes the owner's area by its version. rc::finished
    // when the file is shorter, dbDownlevel for a version that is not known.
    Rc readHeader(DbFile& file);
    // Reads the rest. The header then is known to be sound, and the owner's
    // area too unless ownerAreaDamaged says otherwise; else dbCorrupt.
    Rc readRest(DbFile& file, bool* ownerAreaDamaged = nullptr);

    std::vector<std::uint8_t> bytes() const;
    Rc write(DbFile& file) const { return file.write(0, bytes()); }
};

// Changes nothing but the state.
Rc writeDbState(DbFile& file, DbState state);

}  // namespace zar
