// The records that snapshot plug-ins are called with. They are separately built libraries: every
// field has its fixed place, text is UTF-16 with a zero at its end. A record is zeroed before use and
// wiped after it, for some hold passwords.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/secret.h"
#include "base/text/record_texts.h"

namespace zar {

template <class Record>
struct Wiped : Record {
    Wiped() : Record{} {}
    ~Wiped() { wipe(static_cast<Record*>(this), sizeof(Record)); }
    Wiped(const Wiped&) = delete;
    Wiped& operator=(const Wiped&) = delete;
};

struct SnapInitRecord {
    std::uint16_t version;  // 1
    const void* services;   // of the engine, for plug-ins: system/plugins/shared_util.h
    const void* input;      // what this kind of plug-in wants to know: an HWSnapProvider_t, or null
};
struct SnapInitAnswer {
    std::uint16_t version;
    std::uint16_t plugin[3];
    std::uint8_t more[4620];
};

struct SnapVolumeRecord {
    std::uint16_t kind;
    SnapVolumeRecord* next;
    const char16_t* sourceName;
    const char16_t* volumeName;
    const char16_t* origSourceName;
    const char16_t* auxName;
    std::uint64_t auxValue;
    const char16_t* targetName;
    const char16_t* origTargetName;
    std::uint64_t cacheSize;
    std::uint32_t value32;
    std::uint16_t value16;
    const char16_t* snapshotName;
    const char16_t* snapshotId;
    const char16_t* vmpVolumeName;
    std::uint8_t providerType;
    std::uint16_t obeysExcludes, value16c;
    std::uint64_t snapshotTime;
};

struct SnapOptionsRecord {
    std::uint16_t version;  // 2
    std::uint32_t cacheSize;
    const char16_t* cacheLocation;
    const char16_t* preSnapshotCmd;
    const char16_t* postSnapshotCmd;
    std::uint32_t fsIdleWait, fsIdleWaitMin, fsIdleWaitMinSet, fsIdleRetries;
    std::uint32_t snapshotType;
    void* backupRequestor;
    std::uint32_t systemProviderOnly;
};

// Of a started snapshot; also a command before or after it.
struct SnapInformation {
    std::uint16_t version;  // 2
    std::uint32_t commandResult;
    std::uint32_t post;
    std::uint16_t mark;  // 1
    char16_t volumeName[2305];
    char16_t snapshotName[2305];
    char16_t snapshotAttr[2305];
    char16_t providerId[2306];
};

struct SnapErrorInfo {
    std::uint32_t reserved;
    std::uint32_t code;
    char16_t text[7088];
};

struct SnapPolling {
    std::uint16_t version;  // 1
    std::uint32_t status;   // 0: ask again
    std::uint32_t code;
};

struct SnapActionRecord {
    std::uint16_t version;  // 1
    std::uint32_t action;
    void* request;
};
struct SnapResultRecord {
    std::uint64_t reserved;
    void* response;
};

// What a filer's plug-in is asked to do besides snapshots, by the number of the action: 0 a first base
// snapshot, 1 the differences since one, 6 a new base.
struct SnapDiffRequest {
    std::uint16_t filerHandle;
    const char16_t* mountPoint;
    const char16_t* volume;
    const char16_t* baseSnapshot;
    const char16_t* existingBaseName;
    const char16_t* diffSnapshotName;
    std::uint64_t baseSnapCreateTime;
    std::uint32_t createDiffSnapshot, baseCreatedByClient, useExistingBase;
    const char16_t* dbPath;
    std::uint32_t keepDbOpen, deleteDb;
    std::uint16_t driveLetter;
    std::uint32_t dontUseDb, filterAsciiNames, genFileList, fileAccessProtocol;
    const char16_t* fileListName;
};
struct SnapDiffResponse {
    std::uint8_t snapshotType;  // 0 base, 1 difference, 2 none
    const char16_t* snapshotName;
    std::uint64_t snapshotTime;
    void* changeList;  // a SnapdiffDB, made with new and open in dbPath: the engine's from now on
    std::uint64_t value;
    std::uint32_t usingOlderSnapAsBase, olderSnapNotFound;
};
// 4 finds the volume behind the share of a name, 5 sets it. All of them are texts in UTF-8.
inline constexpr std::size_t filerVolumeSize = 6001;  // of the answer to 4

// 3: a connection.
struct FilerConnectRequest {
    const char16_t* filerName;
    const char16_t* userName;
    const char16_t* password;
    const char16_t* svmName;
    const char16_t* svmFilerName;
    std::uint32_t connection;
};
struct FilerConnectResponse {
    std::uint16_t filerHandle;
    std::uint32_t versionMajor, versionMinor, versionMicro;
    std::uint32_t interfaceMajor, interfaceMinor;
    std::uint32_t fileAccessProtocol;
    const char16_t* address;
    std::uint32_t isVirtual, hasInfiniteVolume;
    std::uint64_t reserved;
};

// How a storage system or filer is reached.
struct HWSnapProvider_t {
    std::uint16_t kind;  // 8: a filer
    char16_t user[256];
    char16_t password[256];
    char16_t server[6001];
    char16_t serverCopy[6001];
    char16_t secondCopy[6001];
    char16_t empty[6001];
    char16_t svmName[6001];       // storage virtual machine; empty when the filer is asked itself
    char16_t svmFilerName[6001];  // the filer that hosts it
    char16_t alsoEmpty[6001];
    char16_t port[6001];
    std::uint32_t firstWait, secondWait;  // 30, 50
    std::uint32_t connection;
};

static_assert(sizeof(SnapInitRecord) == 24 && sizeof(SnapInitAnswer) == 4628);
static_assert(sizeof(SnapOptionsRecord) == 72 && offsetof(SnapOptionsRecord, backupRequestor) == 56);
static_assert(sizeof(SnapInformation) == 18456 && offsetof(SnapInformation, providerId) == 13844);
static_assert(sizeof(SnapErrorInfo) == 14184 && sizeof(SnapPolling) == 12);
static_assert(sizeof(SnapActionRecord) == 16 && sizeof(SnapResultRecord) == 16);
static_assert(sizeof(SnapDiffRequest) == 120 && offsetof(SnapDiffRequest, fileListName) == 112);
static_assert(sizeof(SnapDiffResponse) == 48 && sizeof(FilerConnectRequest) == 48);
static_assert(sizeof(FilerConnectResponse) == 56 && offsetof(FilerConnectResponse, isVirtual) == 40);
static_assert(sizeof(HWSnapProvider_t) == 97056 && offsetof(HWSnapProvider_t, server) == 1026 &&
              offsetof(HWSnapProvider_t, svmFilerName) == 61036 &&
              offsetof(HWSnapProvider_t, firstWait) == 97044);

// The entry points, by their slot in the plug-in's object. All answer a plug-in code.
namespace snapEntry {
using Handle = std::uint32_t;
using Initialize = std::int16_t(SnapVolumeRecord*, SnapOptionsRecord*, std::uint32_t phase, Handle* out,
                                Handle set);
using InitializeSet = std::int16_t(char16_t* name, SnapOptionsRecord*, std::uint32_t phase, Handle* set);
using OfHandle = std::int16_t(Handle);
using WithInformation = std::int16_t(Handle, SnapInformation*);
using End = std::int16_t(Handle, std::uint32_t failed);
using Poll = std::int16_t(Handle, SnapPolling*);
using GetError = std::int16_t(Handle, SnapErrorInfo*);
using Cancel = std::int16_t(Handle, std::uint32_t type);
using Action = std::int16_t(Handle, SnapActionRecord*, SnapResultRecord*);

inline constexpr std::size_t initialize = 2, initializeSet = 3, terminate = 4, start = 5, end = 6, poll = 8,
                             postStart = 9, preStart = 10, getError = 11, cancel = 12, action = 13;
}  // namespace snapEntry

}  // namespace zar
