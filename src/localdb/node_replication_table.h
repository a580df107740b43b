// The table that remembers, for each server, node, kind of data and file space,
// when this client last stored something there. Work against a replica of the
// server compares the replica's dates with it.
//
// The table is one small file in the directory of the option NRTABLEPATH, shared
// by all processes of the installation: each call opens it under its lock and
// closes it again. NRTABLESIZE (megabytes, 0 none) limits it.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/text/ds_date.h"

namespace zar::NodeReplicationTable {

enum class DataType : std::uint32_t {
    backup = 0x10000,
    archive = 0x20000,
    spaceManaged = 0x40000,
    all = 0x80000,  // storing a date for it forgets the dates of the three
};

// A date that is not later than the one that is there changes nothing. False
// when a name is empty or too long, or the table is full or can't be opened.
bool setLastStoreDate(DataType dataType, std::u16string_view fileSpace, std::u16string_view serverName,
                      std::u16string_view nodeName, const dsDate& storeDate);

// False, and no date, when none is known.
bool getLastStoreDate(DataType dataType, std::u16string_view serverName, std::u16string_view nodeName,
                      std::u16string_view fileSpace, dsDate& date);

// Writes the table as text into a new file.
bool dump(std::u16string_view reportFileName);

}  // namespace zar::NodeReplicationTable
