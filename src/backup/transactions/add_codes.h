// What a transaction does with an object. The numbers travel in messages and
// statistics; everything else that depends on them stands in one table.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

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
    groupware = 40,
    relational = 41,
    virtualMachine = 42,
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

    AddCode code = AddCode::none;
    Verb verb = Verb::none;
    std::uint8_t objectType = 0;  // in that verb: 1 file, 2 directory
    Group copyGroup = Group::none;
    bool hasData = false;       // its stream counts towards the size of the transaction
    bool compressible = false;  // unless the object is small or excluded
    bool countsBytes = false;   // for the average size of what was committed
    bool deletesLocal = false;
};

// clang-format off
inline constexpr AddCodeRow addCodeRows[] = {
    //                                     verb                              type  copy group                 data   compr. bytes  deletes
    {AddCode::none,                     {},                                  0, {},                         false, false, false, false},
    {AddCode::backupFile,               AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::backup,  true,  true,  true,  false},
    {AddCode::backupDirectory,          AddCodeRow::Verb::backIns,           2, AddCodeRow::Group::backup,  true,  true,  true,  false},
    {AddCode::backupLink,               AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::backup,  true,  true,  false, false},
    {AddCode::expire,                   AddCodeRow::Verb::backDel,           0, AddCodeRow::Group::none,    false, false, false, false},
    {AddCode::archiveFile,              AddCodeRow::Verb::archIns,           1, AddCodeRow::Group::archive, true,  true,  true,  false},
    {AddCode::deleteArchived,           AddCodeRow::Verb::archDel,           0, AddCodeRow::Group::none,    false, false, false, false},
    {AddCode::rebind,                   AddCodeRow::Verb::backRebind,        0, AddCodeRow::Group::backup,  false, false, false, false},
    {AddCode::updateAttributes,         AddCodeRow::Verb::backUpd,           1, AddCodeRow::Group::backup,  false, false, false, false},
    {AddCode::migrate,                  AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::none,    true,  true,  false, false},
    {AddCode::hsm,                      {},                                  0, {},                         false, false, false, false},
    {AddCode::backupSystemFile,         AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::backup,  true,  true,  true,  false},
    {AddCode::archiveMigrated,          AddCodeRow::Verb::archInsOrBackIns,  1, AddCodeRow::Group::archive, true,  true,  true,  false},
    {AddCode::archiveFileAndDelete,     AddCodeRow::Verb::archIns,           1, AddCodeRow::Group::archive, true,  true,  true,  true },
    {AddCode::backupMigrated,           AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::none,    true,  true,  false, false},
    {AddCode::updateMigrated,           AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::none,    true,  true,  false, false},
    {AddCode::archiveMigratedAndDelete, AddCodeRow::Verb::archInsOrBackIns,  1, AddCodeRow::Group::archive, true,  true,  true,  true },
    {AddCode::archiveDirectory,         AddCodeRow::Verb::archIns,           2, AddCodeRow::Group::archive, true,  true,  true,  false},
    {AddCode::backupSpecial,            AddCodeRow::Verb::backIns,           1, AddCodeRow::Group::backup,  true,  true,  false, false},
    {AddCode::archiveLink,              AddCodeRow::Verb::archIns,           1, AddCodeRow::Group::archive, true,  true,  false, false},
    {AddCode::archiveLinkAndDelete,     AddCodeRow::Verb::archIns,           1, AddCodeRow::Group::archive, true,  true,  false, true },
    {AddCode::image,                    AddCodeRow::Verb::backIns,           6, AddCodeRow::Group::backup,  true,  true,  false, false},
    {AddCode::nas,                      {},                                  0, {},                         false, true,  false, false},
    {AddCode::updateArchivedDirectory,  AddCodeRow::Verb::archUpd,           2, AddCodeRow::Group::archive, false, false, false, false},
    {AddCode::monitorProcess,           {},                                  0, {},                         false, true,  false, false},
    {AddCode::groupware,                {},                                  0, {},                         false, true,  false, false},
    {AddCode::relational,               {},                                  0, {},                         false, true,  false, false},
    {AddCode::virtualMachine,           {},                                  0, {},                         false, true,  false, false},
};
// clang-format on

// The row of `none` for a number that is no code.
constexpr const AddCodeRow& rowOf(AddCode code) {
    for (const AddCodeRow& row : addCodeRows)
        if (row.code == code) return row;
    return addCodeRows[0];
}

}  // namespace zar
