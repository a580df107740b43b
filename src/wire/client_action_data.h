// What IcPerformAction brings in `actionTypeData`, and the lists in the answers of agents:
//
//     verb::InitHWData login;
//     ...
//     Rc rc = writeActionData(login, room, length);
//     action.actionTypeData = room.first(length);
//
// A struct shows its members in the order in which they travel:
//
//     field.version();                        in front of all but one; only version 1 is known
//     field("hwType", hwType);                a number, high byte first
//     field("name", name, 6000);              a text of at most so many characters, its length in front
//     field("userName", userName);            bytes as they are, their length in front
//     field.memory("dbLog", flag, path);      as a record of the sender's memory
//     field.entries("volumes", volumes, 8);   up to the end; a writer leaves 8 bytes free behind them
//     field.counted("partitions", numbers);   how many the sender has in front
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <string>
#include <vector>

#include "base/named_fields.h"
#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"

namespace zar {
namespace verb {

struct SnapshotPair {
    std::u16string sourceName;
    std::uint64_t sourceSize = 0;  // bytes
    std::u16string targetName;
    std::uint64_t targetSize = 0;
    std::u16string sourceSerial, targetSerial;

    void fields(auto&& field) {
        field("sourceName", sourceName, 6000);
        field("sourceSize", sourceSize);
        field("targetName", targetName, 6000);
        field("targetSize", targetSize);
        field("sourceSerial", sourceSerial, 6000);
        field("targetSerial", targetSerial, 6000);
    }
    friend bool operator==(const SnapshotPair&, const SnapshotPair&) = default;
};

struct InitSnapshotData {
    static constexpr const char* kind = "InitSnapshotData";

    std::uint8_t snapProvider = 0;
    std::uint32_t snapType = 0;
    std::vector<SnapshotPair> pairs;

    void fields(auto&& field) {
        field.version();
        ZAR_EACH(field, snapProvider, snapType);
        field.entries("pairs", pairs);
    }
    friend bool operator==(const InitSnapshotData&, const InitSnapshotData&) = default;
};

// Starts, stops or cancels the snapshot that IcPerformActionInitSnapResp named.
struct SnapshotHandleData {
    static constexpr const char* kind = "SnapshotHandleData";

    std::uint32_t snapHandle = 0;

    void fields(auto&& field) {
        field.version();
        field("snapHandle", snapHandle);
    }
    friend bool operator==(const SnapshotHandleData&, const SnapshotHandleData&) = default;
};

// How the agent signs on to storage hardware.
struct InitHWData {
    static constexpr const char* kind = "InitHWData";

    std::uint16_t hwType = 0;
    std::string userName;
    Secret password;
    std::u16string serverName1, serverName2, serverHome, javaHome, csPortNum;
    std::uint32_t csTimeOut = 0, csCopyRate = 0;

    void fields(auto&& field) {
        field.version();
        ZAR_EACH(field, hwType, userName, password);
        field("serverName1", serverName1, 6000);
        field("serverName2", serverName2, 6000);
        field("serverHome", serverHome, 6000);
        field("javaHome", javaHome, 6000);
        field("csPortNum", csPortNum, 6000);
        ZAR_EACH(field, csTimeOut, csCopyRate);
    }
    friend bool operator==(const InitHWData&, const InitHWData&) = default;
};

// Partitions of a database.
struct AppData {
    static constexpr const char* kind = "AppData";

    std::vector<std::uint32_t> partitions;

    void fields(auto&& field) {
        field.version();
        field.counted("partitions", partitions);
    }
    friend bool operator==(const AppData&, const AppData&) = default;
};

struct ChangedVolume {
    std::u16string group, name;

    void fields(auto&& field) {
        field("group", group, 1023);
        field("name", name, 1023);
    }
    friend bool operator==(const ChangedVolume&, const ChangedVolume&) = default;
};

// `chgLvNames` and `chgPvNames`; `lvChgList` and `pvChgList` tell how many there are.
struct ChangedVolumes {
    static constexpr const char* kind = "ChangedVolumes";

    std::vector<ChangedVolume> volumes;

    void fields(auto&& field) {
        field.version();
        field.entries("volumes", volumes, 8);
    }
    friend bool operator==(const ChangedVolumes&, const ChangedVolumes&) = default;
};

struct DbLogPath {
    std::uint32_t isLogOverlapped = 0;
    std::u16string path;

    void fields(auto&& field) { field.memory("path", isLogOverlapped, path); }
    friend bool operator==(const DbLogPath&, const DbLogPath&) = default;
};

// `dbLogPath`; `dbLogList` tells how many there are.
struct DbLogPaths {
    static constexpr const char* kind = "DbLogPaths";

    std::vector<DbLogPath> paths;

    void fields(auto&& field) {
        field.version();
        field.entries("paths", paths, 8);
    }
    friend bool operator==(const DbLogPaths&, const DbLogPaths&) = default;
};

struct SourceLun {
    std::u16string name;

    void fields(auto&& field) { field("name", name, 199); }
    friend bool operator==(const SourceLun&, const SourceLun&) = default;
};

// `srcLunList`
struct SourceLuns {
    static constexpr const char* kind = "SourceLuns";

    std::vector<SourceLun> luns;

    void fields(auto&& field) { field.entries("luns", luns); }
    friend bool operator==(const SourceLuns&, const SourceLuns&) = default;
};

struct DbPartition {
    std::uint32_t number = 0;
    std::u16string host;

    void fields(auto&& field) {
        field("number", number);
        field("host", host, 255);
    }
    friend bool operator==(const DbPartition&, const DbPartition&) = default;
};

// `dbPartitionList`; `totalDbPartitions` tells how many there are.
struct DbPartitions {
    static constexpr const char* kind = "DbPartitions";

    std::vector<DbPartition> partitions;

    void fields(auto&& field) {
        field.version();
        field.entries("partitions", partitions);
    }
    friend bool operator==(const DbPartitions&, const DbPartitions&) = default;
};

struct AppFileSystem {
    std::uint64_t size = 0;  // bytes
    std::u16string name;

    void fields(auto&& field) {
        field("size", size);
        field("name", name, 6000);
    }
    friend bool operator==(const AppFileSystem&, const AppFileSystem&) = default;
};

// `appFsList`; `numRawLV` and `numFS` tell how many there are.
struct AppFileSystems {
    static constexpr const char* kind = "AppFileSystems";

    std::vector<AppFileSystem> fileSystems;

    void fields(auto&& field) {
        field.version();
        field.entries("fileSystems", fileSystems);
    }
    friend bool operator==(const AppFileSystems&, const AppFileSystems&) = default;
};

}  // namespace verb

// Writes all of it and sets `length`; nothing is cut. rc::nameTooLong for a text or name,
// rc::invalidParameter for too little room.
//
// With `next` it writes the entries from there on that fit as a whole; `next` is then the first one for
// another buffer, or their number. rc::invalidParameter when not even one fits.
template <class Data>
Rc writeActionData(const Data& data, std::span<std::uint8_t> room, std::size_t& length,
                   std::size_t* next = nullptr);

inline constexpr std::size_t entriesToTheEnd = std::numeric_limits<std::size_t>::max();

// `entries` is their number where another field tells it. rc::unexpected for another version and
// for bytes that do not hold what they claim; whole entries in front of the damage are then in the
// list.
template <class Data>
Rc readActionData(ByteView bytes, Data& data, std::size_t entries = entriesToTheEnd);

}  // namespace zar
