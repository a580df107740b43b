// Where an option acts: in which commands, and on which ways. A column of the option table; help, refusals
// and what travels to other machines come out of it.
#pragma once

#include <cstdint>
#include <string_view>

#include "settings/option_values.h"

namespace zar {

// Commands as far as options tell them apart: bits that rows of the table of commands have, too.
using CommandSet = std::uint64_t;

namespace optionIn {
// clang-format off
inline constexpr CommandSet
    others = 1ULL << 0,  // none of them has an option of its own
    incremental = 1ULL << 1, selective = 1ULL << 2, archive = 1ULL << 3, backupLocal = 1ULL << 4,
    backupImage = 1ULL << 5, backupWriter = 1ULL << 6, backupSystemState = 1ULL << 7, backupVm = 1ULL << 8,
    backupVapp = 1ULL << 9, scanVm = 1ULL << 10, makeBackupset = 1ULL << 11,

    restore = 1ULL << 12, retrieve = 1ULL << 13, restoreBackupset = 1ULL << 14, restartRestore = 1ULL << 15,
    restoreImage = 1ULL << 16, restoreWriter = 1ULL << 17, restoreSystemState = 1ULL << 18,
    restoreAdObjects = 1ULL << 19, restoreVm = 1ULL << 20, restoreVapp = 1ULL << 21,

    queryBackup = 1ULL << 22, queryArchive = 1ULL << 23, queryImage = 1ULL << 24, queryLocal = 1ULL << 25,
    queryVm = 1ULL << 26, queryVmBackup = 1ULL << 27, queryVapp = 1ULL << 28, queryWriterBackup = 1ULL << 29,
    queryFileSpace = 1ULL << 30, querySystemState = 1ULL << 31, queryAdObjects = 1ULL << 32,
    queryCluster = 1ULL << 33, queryPlugins = 1ULL << 34, queryCache = 1ULL << 35,
    queryOptions = 1ULL << 36,  // and "query inclexcl": they show what all do

    check = 1ULL << 37, checkVm = 1ULL << 38, deleteBackup = 1ULL << 39, deleteArchive = 1ULL << 40,
    deleteImage = 1ULL << 41, deleteFileSpace = 1ULL << 42, deleteVm = 1ULL << 43,
    deleteWriterBackup = 1ULL << 44, expire = 1ULL << 45,
    holdArchive = 1ULL << 46,  // and release, and activate

    exposeLocal = 1ULL << 47, exposeVm = 1ULL << 48, unexpose = 1ULL << 49, grant = 1ULL << 50,
    grantVm = 1ULL << 51, setPassword = 1ULL << 52, deleteLocal = 1ULL << 53,
    backupGroup = 1ULL << 57;  // of files: all that is named, and nothing is left out
// clang-format on
inline constexpr CommandSet nowhere = 0, everywhere = ~CommandSet{0};

inline constexpr CommandSet files = incremental | selective;
inline constexpr CommandSet machines = backupVm | backupVapp | scanVm;
inline constexpr CommandSet travels =
    files | backupGroup | archive | backupImage | backupWriter | backupSystemState | machines;
inline constexpr CommandSet sends = travels | backupLocal;            // a version stays where its files are
inline constexpr CommandSet chosen = files | backupImage | machines;  // by EXCLUDE; an archive has its own
inline constexpr CommandSet restores = restore | retrieve | restoreBackupset;
inline constexpr CommandSet brings =
    restores | restartRestore | restoreImage | restoreWriter | restoreSystemState;
inline constexpr CommandSet restoreMachines = restoreVm | restoreVapp;
inline constexpr CommandSet seenMachines =
    queryVm | queryVmBackup | queryVapp | checkVm | exposeVm | unexpose | grantVm;
inline constexpr CommandSet ofMachines = machines | restoreMachines | seenMachines;
inline constexpr CommandSet stored =
    queryBackup | queryArchive | deleteBackup | deleteArchive | expire | holdArchive;
inline constexpr CommandSet named =
    files | archive | restore | retrieve | stored;  // files, or a list of them
inline constexpr CommandSet between = restoreImage | restore | retrieve | queryBackup | queryImage |
                                      queryArchive | deleteArchive | deleteBackup | deleteImage;
inline constexpr CommandSet dated = restoreMachines | restoreImage | restoreWriter | restoreSystemState |
                                    restoreAdObjects | queryAdObjects | restore | queryBackup | queryImage |
                                    queryLocal | queryVmBackup | queryWriterBackup | checkVm | exposeVm |
                                    deleteBackup | deleteImage | deleteWriterBackup;
inline constexpr CommandSet asks = archive | restoreSystemState | restoreAdObjects | deleteArchive |
                                   deleteBackup | deleteFileSpace | deleteImage | deleteVm |
                                   deleteWriterBackup | deleteLocal | expire;
}  // namespace optionIn

// Ways on which a command can do its work beside the usual one. An option that does not name one is refused
// there.
namespace optionBy {
inline constexpr std::uint8_t agent = 0x01;  // -agent: the other machine is told of it, or this end heeds it
inline constexpr std::uint8_t version = 0x02;  // -local: out of a version that this machine keeps
inline constexpr std::uint8_t offload = 0x04;  // OFFLOADNODENAME: another machine reads the files
inline constexpr std::uint8_t reader = 0x08;  // ... and is told of it, for it says how they are read and sent
}  // namespace optionBy

struct OptionUse {
    CommandSet acts = optionIn::everywhere;  // an option of zar.opt has an effect there
    std::string_view why{};                  // there is none elsewhere, and what does it
    std::uint8_t ways = 0;
    CommandSet own = optionIn::nowhere;  // these commands read it by themselves
    bool isIdle = false;                 // accepted, because files of other systems have it, and does nothing
    OptionId with = {}, without = {};    // of a command: it does nothing without the one, or beside the other
};

}  // namespace zar
