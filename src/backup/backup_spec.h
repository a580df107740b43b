// baSpec describes one unit of backup work: a folder, an image, a system object,
// a virtual machine. The program that embeds the engine fills one for each
// operand and hands it to the controller, which works with a copy:
//
//     baSpec spec = baInitSpec(fmNewFileSpec(u"\\\\host\\c$", u"\\home\\anna", u"\\*"),
//                              RequestType::incremental);
//     spec.subPath = spec.allNames = spec.subdirs = true;
//     if (Rc rc = controller.bacRequestHandler(spec); rc.failed()) return rc;
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/extras.h"
#include "base/rc.h"
#include "base/text/ds_date.h"
#include "object/attributes.h"
#include "object/file_spec.h"

namespace zar {

class ClientCorrTable;  // of the file spaces, src/filespace/
class FsStatistics;     // src/localdb/
class QzcBackupController;
class ServerCorrTable;  // src/filespace/

enum class RequestType : std::uint32_t {
    incremental = 0,
    incrByDate = 1,
    selective = 2,
    image = 3,
    archive = 4,
    systemObject = 7,  // sent as one object
    imageIncrByDate = 10,
    systemObjectFiles = 18,
    nasDifferential = 23,
    nas = 24,
    monitorProcess = 26,
    imageOffline = 28,
    groupSelective = 31,
    groupIncremental = 32,
    groupList = 33,
    groupware = 34,
    relational = 35,
    vssGroup = 36,
    snapDiff = 44,
    vmFull = 45,
    vmIncremental = 46,
    vmForeverFull = 47,
    vmForeverIncremental = 48,
    vssImage = 49,
    vmScan = 50,
    vAppFull = 51,
    vAppIncremental = 52,
    hyperVFull = 53,
    hyperVIncremental = 54,
};

template <class... Types>
constexpr bool isOneOf(RequestType type, Types... types) {
    return ((type == types) || ...);
}

enum class InventoryMode : std::uint8_t { wholeFileSpace = 1, perDirectory = 2 };

struct baSpec {
    fileSpec_t fileSpec;  // file space, path and name pattern of the operand
    RequestType opType = RequestType::incremental;
    std::uint32_t objType = 1;  // 1 ordinary files, else a system object's bit

    // What of the operand is wanted
    bool subPath = false;   // it lies below the root: its directories may be excluded, and are sent first
    bool allNames = false;  // every name in its directory
    bool subdirs = false;
    bool procRoot = false;  // the root of the file space as well
    bool noFiles = false, noDirs = false;
    bool fullFs = false;  // the whole file space
    bool noBaseDir = false;
    bool mayBeMissing = false;  // it belongs to another operand: only if it is there
    bool absolute = false;      // every object counts as changed
    dsDate dateSince;           // of a request by date
    InventoryMode inventoryMode = InventoryMode::perDirectory;
    bool solveSparse = true;  // missing parent directories are sent too

    // Options as they were when the record was made
    bool compression = false, compressAlways = false, resetArchAttr = false;
    bool diskCacheMethod = false;
    std::u16string diskCacheLoc;

    // The change journal
    bool journaled = true;  // may be used; cleared when it can't

    // Found out by the request's preparation
    bool isIntegral = true;  // the file space is the one that the server knows
    Rc integrityRc;
    bool requestDone = false;    // a walk or sender did its work
    bool fsUpdateStart = false;  // set from fullFs: the server is told when it begins and ends
    bool fsUpdateEnd = false;    // its end only when nothing failed
    std::shared_ptr<ServerCorrTable> srvCorrTable;
    std::shared_ptr<ClientCorrTable> cliCorrTable;
    std::shared_ptr<FsStatistics> fsStats;

    Extras extras;  // what one room alone understands of the request

    // Set by the controller, whose copy lives from the queue to the request's end. Who prepares it
    // writes into it until its first transaction is on its way; then several threads read it.
    QzcBackupController* controller = nullptr;
    std::uint32_t specId = 0;
    std::shared_ptr<const void> openRequest;  // the run goes on while one of these lives
};

// With the options in force.
baSpec baInitSpec(fileSpec_t fileSpec, RequestType opType);

}  // namespace zar
