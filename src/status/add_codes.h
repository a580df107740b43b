// What a transaction does with an object. The numbers travel in messages and
// statistics; everything else that depends on them stands in one table.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/messages/message_number.h"

namespace zar {

enum class AddCode : std::uint8_t {
    none = 0,
    backupFile = 1,
    backupDirectory = 2,
    backupLink = 4,
    expire = 5,  // the server's copy becomes inactive
    archiveFile = 6,
    deleteArchived = 7,
    rebind = 8,            // to another management class
    updateAttributes = 9,  // of the server's copy
    migrate = 21,
    hsm = 22,
    backupSystemFile = 23,
    archiveMigrated = 24,
    archiveFileAndDelete = 25,  // the local file is removed once the archive is safe
    backupMigrated = 26,
    updateMigrated = 27,
    archiveMigratedAndDelete = 28,
    archiveDirectory = 29,
    backupSpecial = 30,
    archiveLink = 31,
    archiveLinkAndDelete = 32,
    image = 33,
    nas = 34,
    updateArchivedDirectory = 36,
    monitorProcess = 37,
    deleteBackedUp = 38,
    groupware = 40,
    relational = 41,
    virtualMachine = 42,
    databases = 49,  // what a plug-in has counted itself, of all together
};

struct AddCodeRow {
    // The verb that tells the server of the object; `none` for a sender of its own.
    enum class Verb : std::uint8_t {
        none,
        backIns,
        archIns,
        archInsOrBackIns,  // archIns when migrated files go to another server than archives
        backUpd,
        archUpd,
        backDel,
        archDel,
        backRebind,
    };
    enum class Group : std::uint8_t { none, backup, archive };
    // Where the statistics have it once it is committed.
    enum class Count : std::uint8_t {
        none,
        sent,          // with its bytes
        sentAsWhole,   // a volume or machine; its parts may stay uncounted
        sentByOthers,  // they know of its bytes
        expired,
        rebound,
        updated,
        deleted,
        moved,  // deleted, or sent when the local file had to stay
        many,
    };

    AddCode code = AddCode::none;
    Verb verb = Verb::none;
    std::uint8_t objectType = 0;  // in that verb: 1 file, 2 directory
    Group copyGroup = Group::none;
    bool hasData = false;       // its stream counts towards the size of the transaction
    bool compressible = false;  // unless the object is small or excluded
    bool countsBytes = false;   // for the average size of what was committed
    bool deletesLocal = false;
    Count count = Count::none;
    MessageNumber audit = MessageNumber::computed(0);  // the audit log's line
};

// clang-format off
inline constexpr AddCodeRow addCodeRows[] = {
    //                                     verb                              type  copy group                 data   compr. bytes  deletes counts, and the audit log
    {AddCode::none,                     {},                                  0, {},                         false, false, false, false},
    {AddCode::backupFile,               AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::backup,  true,  true,  true,  false, AddCodeRow::Count::sent,         1651},
    {AddCode::backupDirectory,          AddCodeRow::Verb::backIns,           2, AddCodeRow::Group::backup,  true,  true,  true,  false, AddCodeRow::Count::sent,         1651},
    {AddCode::backupLink,               AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::backup,  true,  true,  false, false, AddCodeRow::Count::sent,         1651},
    {AddCode::expire,                   AddCodeRow::Verb::backDel,           0, AddCodeRow::Group::none,    false, false, false, false, AddCodeRow::Count::expired,      1657},
    {AddCode::archiveFile,              AddCodeRow::Verb::archIns,           1, AddCodeRow::Group::archive, true,  true,  true,  false, AddCodeRow::Count::sent,         1652},
    {AddCode::deleteArchived,           AddCodeRow::Verb::archDel,           0, AddCodeRow::Group::none,    false, false, false, false, AddCodeRow::Count::deleted,      1658},
    {AddCode::rebind,                   AddCodeRow::Verb::backRebind,        0, AddCodeRow::Group::backup,  false, false, false, false, AddCodeRow::Count::rebound},
    {AddCode::updateAttributes,         AddCodeRow::Verb::backUpd,           1, AddCodeRow::Group::backup,  false, false, false, false, AddCodeRow::Count::updated,      1653},
    {AddCode::migrate,                  AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::none,    true,  true,  false, false, AddCodeRow::Count::sent},
    {AddCode::hsm,                      {},                                  0, {},                         false, false, false, false},
    {AddCode::backupSystemFile,         AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::backup,  true,  true,  true,  false, AddCodeRow::Count::sent,         1651},
    {AddCode::archiveMigrated,          AddCodeRow::Verb::archInsOrBackIns,  1, AddCodeRow::Group::archive, true,  true,  true,  false, AddCodeRow::Count::sent,         1652},
    {AddCode::archiveFileAndDelete,     AddCodeRow::Verb::archIns,           1, AddCodeRow::Group::archive, true,  true,  true,  true,  AddCodeRow::Count::moved,        1652},
    {AddCode::backupMigrated,           AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::none,    true,  true,  false, false},
    {AddCode::updateMigrated,           AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::none,    true,  true,  false, false, AddCodeRow::Count::updated,      1653},
    {AddCode::archiveMigratedAndDelete, AddCodeRow::Verb::archInsOrBackIns,  1, AddCodeRow::Group::archive, true,  true,  true,  true,  AddCodeRow::Count::moved,        1652},
    {AddCode::archiveDirectory,         AddCodeRow::Verb::archIns,           2, AddCodeRow::Group::archive, true,  true,  true,  false, AddCodeRow::Count::sent,         1652},
    {AddCode::backupSpecial,            AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::backup,  true,  true,  false, false},
    {AddCode::archiveLink,              AddCodeRow::Verb::archIns,           1, AddCodeRow::Group::archive, true,  true,  false, false, AddCodeRow::Count::sent,         1652},
    {AddCode::archiveLinkAndDelete,     AddCodeRow::Verb::archIns,           1, AddCodeRow::Group::archive, true,  true,  false, true,  AddCodeRow::Count::moved,        1652},
    {AddCode::image,                    AddCodeRow::Verb::backIns,           6, AddCodeRow::Group::backup,  true,  true,  false, false, AddCodeRow::Count::sentAsWhole},
    {AddCode::nas,                      {},                                  0, {},                         false, true,  false, false, AddCodeRow::Count::sentByOthers},
    {AddCode::updateArchivedDirectory,  AddCodeRow::Verb::archUpd,           2, AddCodeRow::Group::archive, false, false, false, false},
    {AddCode::monitorProcess,           {},                                  0, {},                         false, true,  false, false, AddCodeRow::Count::sentByOthers},
    {AddCode::deleteBackedUp,           {},                                  0, {},                         false, false, false, false, AddCodeRow::Count::deleted,      1658},
    {AddCode::groupware,                {},                                  0, {},                         false, true,  false, false, AddCodeRow::Count::sentByOthers},
    {AddCode::relational,               {},                                  0, {},                         false, true,  false, false},
    {AddCode::virtualMachine,           {},                                  0, {},                         false, true,  false, false, AddCodeRow::Count::sentAsWhole},
    {AddCode::databases,                {},                                  0, {},                         false, false, false, false, AddCodeRow::Count::many},
};
// clang-format on

// The row of `none` for a number that is no code.
constexpr const AddCodeRow& rowOf(AddCode code) {
    for (const AddCodeRow& row : addCodeRows)
        if (row.code == code) return row;
    return addCodeRows[0];
}

}  // namespace zar
