#include "localdb/node_replication_table.h"

#include <mutex>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/trace/trace_diagnostics.h"
#include "localdb/cache_object.h"
#include "localdb/codes.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar::NodeReplicationTable {
namespace {

constexpr std::uint16_t keySize = 575;
constexpr std::uint16_t recordSize = 680;

struct Record {
    NarrowText<65> server;
    NarrowText<67> node;
    DataType dataType = DataType::backup;
    NarrowText<520> fileSpace;
    std::uint64_t sequence = 0;
    dsDate lastUpdate;

    void fields(auto&& field) { field(server, node, dataType, fileSpace, sequence, lastUpdate, Gap<9>{}); }
};

// In the owner's data of the file; its numbers are big-endian.
struct Control {
    std::uint8_t initialized = 1;
    std::uint32_t uiVersion = 1;
    std::uint64_t ulMaxDBSize = 0;
    std::uint64_t ulNextItem = 0;
    std::uint16_t keyLength = keySize;
    std::uint16_t recordLength = recordSize;
    dsDate creationTime, resetTime;
    std::uint32_t reserved = 0;

    void fields(auto&& field) {
        field(initialized, uiVersion, ulMaxDBSize, ulNextItem, keyLength, recordLength, creationTime,
              resetTime, reserved);
    }
};
constexpr std::size_t controlSize = 43;

std::u16string keyOf(DataType dataType, std::u16string_view fileSpace, std::u16string_view server,
                     std::u16string_view node) {
    return formatText(u"%s::%s::%d::%s", server, node, static_cast<std::int32_t>(dataType), fileSpace);
}

// The open table. Threads of this process take turns here, others at its lock file.
class Table : public cacheObject {
public:
    Table() : cacheObject(recordSize, keySize, dbid::replicationTable), turn_(turns) {}

    bool open() {
        const Options options = optGetCurrentOptions();
        std::u16string path = options->nrTablePath;
        if (path.empty()) return false;
        if (psFileCreateDir(path).failed())
            ZAR_TRACE(TR_CACHEDB, "NodeReplicationTable: error creating table path '%s'.\n", path);
        if (path.back() != u'\\') path += u'\\';
        path += u"krvnrtable.DB";
        Rc rc = dbOpen(path, {.renewDamaged = true,
                              .lock = true,
                              .lockRetries = 20,
                              .lockRetryDelay = std::chrono::milliseconds(100)});
        if (rc == rc::dbLocked || rc == rc::dbLockFileFailed) {
            nlPrintf(2124);
        } else if (rc.failed() && rc != rc::noMemory && rc != rc::accessDenied) {
            // Whatever it is, no date would ever be stored in it again.
            traceErrorMsg(TR_CACHEDB, "NodeReplicationTable: '%s' begins anew, rc=%d.\n", path, rc);
            rc = dbOpen(path, {.createNew = true, .lock = true});
        }
        if (rc.failed()) return false;

        const std::uint64_t limit = std::uint64_t{options->nrTableSize} << 20;
        if (!readRecord(dbGetUserCtrlData(), control_, ByteOrder::big)) return false;
        if (control_.creationTime.isZero()) {
            control_ = {};
            control_.creationTime = control_.resetTime = dateGetCurrent();
        } else if (limit != 0 && limit != control_.ulMaxDBSize && limit < dbGetSize()) {
            if (dbRestart(true).failed()) return false;
            control_.ulNextItem = 0;
            control_.resetTime = dateGetCurrent();
        }
        control_.initialized = 1;
        control_.ulMaxDBSize = limit;
        return writeControl();
    }

    bool store(const std::u16string& key, Record record) {
        Record known;
        const Rc rc = dbGet(key, known);
        if (rc.ok()) {
            if (record.lastUpdate <= known.lastUpdate) return true;
            record.sequence = known.sequence;
            return dbPut(key, record).ok();
        }
        if (rc != rc::notFound) return false;
        if (control_.ulMaxDBSize != 0 && dbGetSize() >= control_.ulMaxDBSize) {
            ZAR_TRACE(TR_CACHEDB, "NodeReplicationTable: the table has reached its maximum size\n");
            return false;
        }
        record.sequence = control_.ulNextItem++;
        return dbPut(key, record).ok() && writeControl();
    }

    const Control& control() const { return control_; }

private:
    bool writeControl() {
        std::uint8_t bytes[controlSize];
        return writeRecord(control_, bytes, ByteOrder::big) && dbSetUserCtrlData(bytes).ok();
    }

    static inline std::mutex turns;
    const std::lock_guard<std::mutex> turn_;
    Control control_;
};

std::string textOf(const Record& record) {
    return formatNarrow(
        "\n-------------------------------------------\n   Key ServerName   : %s\n"
        "   Key NodeName     : %s\n   Key Data Type    : %d\n   Key File Space   : %s\n"
        "   Sequence         : %llu\n   Last Update Time : %s\n"
        "-------------------------------------------\n",
        record.server.text, record.node.text, static_cast<std::int32_t>(record.dataType),
        record.fileSpace.text, record.sequence, dateToString(record.lastUpdate));
}

}  // namespace

bool setLastStoreDate(DataType dataType, std::u16string_view fileSpace, std::u16string_view serverName,
                      std::u16string_view nodeName, const dsDate& storeDate) {
    if (fileSpace.empty() || serverName.empty() || nodeName.empty()) return false;
    Table table;
    if (!table.open()) return false;
    bool done = true;
    if (dataType == DataType::all) {
        for (const DataType each : {DataType::backup, DataType::archive, DataType::spaceManaged})
            static_cast<void>(table.dbDelEntry(keyOf(each, fileSpace, serverName, nodeName)).ok());
    } else {
        done =
            table.store(keyOf(dataType, fileSpace, serverName, nodeName), {.server = {toUtf8(serverName)},
                                                                           .node = {toUtf8(nodeName)},
                                                                           .dataType = dataType,
                                                                           .fileSpace = {toUtf8(fileSpace)},
                                                                           .lastUpdate = storeDate});
    }
    return table.dbClose().ok() && done;
}

bool getLastStoreDate(DataType dataType, std::u16string_view serverName, std::u16string_view nodeName,
                      std::u16string_view fileSpace, dsDate& date) {
    if (fileSpace.empty() || serverName.empty() || nodeName.empty()) return false;
    date = dsDate();
    Table table;
    if (!table.open()) return false;
    Record record;
    const bool found = table.dbGet(keyOf(dataType, fileSpace, serverName, nodeName), record).ok();
    if (found) date = record.lastUpdate;
    return table.dbClose().ok() && found;
}

bool dump(std::u16string_view reportFileName) {
    Table table;
    if (!table.open()) return false;
    std::uint32_t count = 0;
    std::string records;
    const Rc rc = table.dbQuery([&](std::u16string_view, ByteView bytes) -> Rc {
        Record record;
        if (!readRecord(bytes, record)) return rc::dbCorrupt;
        ++count;
        records += textOf(record);
        return {};
    });
    const Control& control = table.control();
    std::string text = formatNarrow(
        "NodeReplicationTable control record -----------------------------\n"
        "   uiVersion  %d\n   ulNextItem %llu\n   reserved   %d\n",
        control.uiVersion, control.ulNextItem, control.reserved);
    text += formatNarrow(
        "\n-------------------------------------------\n   PathFileName     : %s\n"
        "   bInitialized     : %s\n   KeyLength        : %d\n   RecordLength     : %d\n"
        "   RecordCount      : %d\n   MaxDBSize        : %llu\n   Creation Time    : %s\n"
        "   Reset Time       : %s\n-------------------------------------------\n",
        table.dbGetFileName(), control.initialized == 1 ? "true" : "false", control.keyLength,
        control.recordLength, count, control.ulMaxDBSize, dateToString(control.creationTime),
        dateToString(control.resetTime));
    text += "NodeReplicationTable Record records -----------------------------\n" + records +
            "NodeReplicationTable end -----------------------------\n";
    return table.dbClose().ok() && rc.ok() && replaceFile(reportFileName, text).ok();
}

}  // namespace zar::NodeReplicationTable
