// The client API: how the code for virtual machines speaks with the server. It is a library of 51
// functions with records of fixed layout. Ours is part of the program (api_library.h) and stands on the
// sessions that are there; another one of that name may take its place.
//
//     zarApiFunctionTable api;
//     if (!api.load()) return rc::libraryMissing;
//     rc = api.zarBeginTxn(handle);
//
// People use it by way of data_mover.h. Every record begins with its version; numbers of 64 bits stand in
// it as two words, the high one first; texts are UTF-8 and end in a zero.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "base/text/record_texts.h"
#include "platform/processes/libraries.h"
#include "system/codes.h"

namespace zar {

// --- Answers of the functions that are no failures ---
namespace apiRc {
inline constexpr std::int16_t noMatch = 2, noSuchObject = 4, finished = 121, moreData = 2200;
inline constexpr std::int16_t serverAbort = 157, fileSpaceKnown = 2062, checkReason = 2302;
inline constexpr std::int16_t notSupported = 2014;
}  // namespace apiRc

struct ApiNumber {
    std::uint32_t high, low;

    constexpr ApiNumber() : ApiNumber(0) {}
    constexpr ApiNumber(std::uint64_t value)
        : high(static_cast<std::uint32_t>(value >> 32)), low(static_cast<std::uint32_t>(value)) {}
    constexpr operator std::uint64_t() const { return std::uint64_t{high} << 32 | low; }
};
struct ApiDate {
    std::uint16_t year;
    std::uint8_t month, day, hour, minute, second;

    static ApiDate of(const dsDate& date) {
        return {date.year(), date.month, date.day, date.hour, date.minute, date.second};
    }
    dsDate date() const { return {year, month, day, hour, minute, second}; }
};

// Null for a text that is not given.
inline std::u16string textAt(const char* text) {
    return text ? toUtf16(std::string_view(text)) : std::u16string();
}

// --- Process and session ---

struct ApiVersion {
    std::uint16_t recordVersion, version, release, level, subLevel;
    std::uint8_t reserved[6];
};
inline constexpr std::uint32_t lowestApiVersion = 71400;  // 7.1.4.0

struct ApiSetUp {
    std::uint16_t recordVersion = 4;
    char apiDirectory[1280], optionsFile[1280], logDirectory[1280];
    char** arguments;
    char logName[260];
    std::uint32_t reserved;
};
static_assert(sizeof(ApiSetUp) == 4120 && offsetof(ApiSetUp, arguments) == 3848 &&
              offsetof(ApiSetUp, reserved) == 4116);

// Texts that are not given are null.
struct ApiOpen {
    std::uint16_t recordVersion = 5;
    const ApiVersion* version;
    const char *node, *owner, *password, *userName, *userPassword, *application, *optionsFile, *options;
    char delimiter;
    std::uint32_t unicode;
    std::uint8_t reserved[40];
};
static_assert(sizeof(ApiOpen) == 128 && offsetof(ApiOpen, options) == 72 && offsetof(ApiOpen, unicode) == 84);
struct ApiOpenResult {
    std::uint8_t reserved[216];
};

struct ApiSessionInfo {
    std::uint16_t recordVersion = 6;
    std::uint8_t reserved1[146];
    std::uint16_t objectLimit;  // in a transaction
    std::uint8_t reserved2[1482];
    char defaultClass[31];
    std::uint8_t reserved3[89];
    std::uint32_t deduplication;  // 1: this session may
    std::uint8_t reserved4[272];
};
static_assert(sizeof(ApiSessionInfo) == 2028 && offsetof(ApiSessionInfo, objectLimit) == 148 &&
              offsetof(ApiSessionInfo, defaultClass) == 1632 &&
              offsetof(ApiSessionInfo, deduplication) == 1752);

// --- Objects ---

namespace apiType {
inline constexpr std::uint8_t file = 1, directory = 2, any = 254;
}
struct ApiObjectName {
    char fs[1025], hl[1025], ll[257];
    std::uint8_t type;
};
static_assert(sizeof(ApiObjectName) == 2308);

struct ApiBinding {
    std::uint16_t recordVersion = 1;
    char mgmtClass[31];
    std::uint8_t reserved[75];
};
static_assert(sizeof(ApiBinding) == 108);

struct ApiAttributes {
    std::uint16_t recordVersion = 3;
    char owner[65];
    ApiNumber size;  // about
    std::uint32_t notCompressed;
    std::uint16_t infoLength;
    const std::uint8_t* info;
    const char* mgmtClass;
    std::uint8_t reserved[8];
};
static_assert(sizeof(ApiAttributes) == 112 && offsetof(ApiAttributes, size) == 68 &&
              offsetof(ApiAttributes, info) == 88);
inline constexpr std::size_t mostObjectInfo = 255;

struct ApiData {
    std::uint16_t recordVersion;
    std::uint32_t length, done;
    void* bytes;
    std::uint32_t compressed;
};
static_assert(sizeof(ApiData) == 32 && offsetof(ApiData, bytes) == 16);

struct ApiHandle {
    std::uint16_t recordVersion;
    std::uint32_t handle;
};
struct ApiSent {
    std::uint16_t recordVersion = 3;
    ApiNumber bytes;
    std::uint32_t isCompressed;
    ApiNumber compressed, lanFree;
    std::uint8_t encryption;
    std::uint32_t isDeduplicated;
    ApiNumber deduplicated;
};
static_assert(sizeof(ApiSent) == 48 && offsetof(ApiSent, deduplicated) == 40);

struct ApiVote {
    std::uint16_t recordVersion;
    std::uint32_t handle;
    std::uint8_t vote;
};
struct ApiVoteResult {
    std::uint16_t recordVersion = 1, reason;
    ApiNumber leader;
};
struct ApiDeletion {
    std::uint16_t recordVersion;
    ApiNumber id;
};
namespace apiUpdate {
inline constexpr std::uint32_t attributes = 2, mgmtClass = 4;
}

// --- Groups ---

namespace apiGroup {
inline constexpr std::uint8_t open = 2, close = 3, add = 4, assign = 5, remove = 6;
inline constexpr std::uint8_t leader = 1, member = 2;  // what the object is
}  // namespace apiGroup
struct ApiGroup {
    std::uint16_t recordVersion = 1;
    std::uint32_t handle;
    std::uint8_t type, action, memberType;
    ApiNumber leader;
    const char* tag;
    const ApiObjectName* name;
    std::uint16_t listVersion;
    std::uint32_t count;
    const ApiNumber* members;
    const void* parts;
};
static_assert(sizeof(ApiGroup) == 64 && offsetof(ApiGroup, tag) == 24 && offsetof(ApiGroup, members) == 48);
struct ApiResult {
    std::uint16_t recordVersion;
};

// --- File spaces ---

struct ApiFileSpaceAttributes {
    char drive;
    std::uint16_t infoLength;
    std::uint8_t info[500];
};
struct ApiFileSpace {
    std::uint16_t recordVersion = 1;
    const char *name, *type;
    std::uint64_t capacity, occupancy;
    ApiFileSpaceAttributes attributes;
};
static_assert(offsetof(ApiFileSpace, attributes) == 40);
namespace apiFsUpdate {
inline constexpr std::uint32_t info = 0x04, backupStarts = 0x08, backupCompleted = 0x10, firstSize = 0x20,
                               secondSize = 0x40, entity = 0x100000, protectSize = 0x200000, text = 0x400000;
}
struct ApiFileSpaceUpdate {
    std::uint16_t recordVersion = 3;
    std::uint8_t reserved[14];
    ApiNumber firstSize, secondSize;
    ApiFileSpaceAttributes attributes;
    const char *entityName, *entityType, *parentName;
    std::uint32_t entityInfo;
    ApiNumber protectSize;
    const char* text;
};
static_assert(sizeof(ApiFileSpaceUpdate) == 584 && offsetof(ApiFileSpaceUpdate, entityName) == 536 &&
              offsetof(ApiFileSpaceUpdate, text) == 576);

struct ApiPlatform {
    std::uint32_t recordVersion = 1, handle;
    char node[65], vcName[256], dcName[257];
    std::uint16_t value1;
    char platform[256], details[256], machineGuid[65], applications[257];
    std::uint16_t value2;
    char message[256];
    ApiDate modified;
};
static_assert(sizeof(ApiPlatform) == 1688 && offsetof(ApiPlatform, modified) == 1680);

// --- Questions, and what they bring ---

namespace apiQuery {
inline constexpr std::uint8_t backups = 1, fileSpaces = 3, mgmtClass = 4, groupMembers = 9, openGroups = 10,
                              peers = 13, none = 255;
}
struct ApiBackupQuery {
    std::uint16_t recordVersion;
    const ApiObjectName* name;
    const char* owner;
    std::uint8_t state;
    ApiDate pitDate;
};
static_assert(offsetof(ApiBackupQuery, pitDate) == 26);
struct ApiGroupQuery {
    std::uint16_t recordVersion;
    std::uint8_t groupType;
    const char *fs, *owner;
    ApiNumber leader;
    std::uint8_t type;
    std::uint32_t flag1, flag2;
};
static_assert(offsetof(ApiGroupQuery, flag2) == 40);
struct ApiNameQuery {  // file spaces, peers
    std::uint16_t recordVersion;
    const char* name;
};
struct ApiClassQuery {
    std::uint16_t recordVersion;
    const char* name;
    std::uint32_t detail;
};

struct ApiBackup {
    std::uint16_t recordVersion = 7;
    char fs[1025], hl[1025], ll[257];
    std::uint8_t type;
    std::uint32_t copyGroup;
    char mgmtClass[31], owner[65];
    ApiNumber id;
    std::uint8_t reserved1[8], mediaClass, state;
    ApiDate inserted, expires;
    std::uint16_t infoLength;
    std::uint8_t info[256];
    std::uint32_t restoreOrder[5];
    ApiNumber size, leader;
    std::uint8_t reserved2[280];
    std::uint32_t fsID;
    std::uint8_t compression;
    std::uint32_t isLeader, isOpenGroup;
    std::uint8_t reserved3[20], encryption;
    std::uint32_t isDeduplicated;
};
static_assert(sizeof(ApiBackup) == 3064 && offsetof(ApiBackup, id) == 2412 &&
              offsetof(ApiBackup, infoLength) == 2446 && offsetof(ApiBackup, restoreOrder) == 2704 &&
              offsetof(ApiBackup, fsID) == 3020 && offsetof(ApiBackup, isDeduplicated) == 3060);
struct ApiFileSpaceAnswer {
    std::uint16_t recordVersion = 4;
    char name[1025], type[51];
    std::uint16_t infoLength;
    std::uint8_t info[500], reserved[92];
};
static_assert(sizeof(ApiFileSpaceAnswer) == 1672 && offsetof(ApiFileSpaceAnswer, infoLength) == 1078);
struct ApiClassAnswer {
    std::uint16_t recordVersion = 4;
    char name[31];
    std::uint8_t reserved1[83], deduplicates, reserved2[263];
    char copyGroup[31];
    std::uint8_t reserved3[57];
};
static_assert(sizeof(ApiClassAnswer) == 468 && offsetof(ApiClassAnswer, deduplicates) == 116 &&
              offsetof(ApiClassAnswer, copyGroup) == 380);
struct ApiPeer {
    std::uint16_t recordVersion = 1;
    char target[65], peer[65], hlAddress[65], llAddress[65];
};
static_assert(sizeof(ApiPeer) == 262);

// --- Data on its way back ---

struct ApiPart {
    std::uint16_t recordVersion;
    ApiNumber offset, length;
};
static_assert(sizeof(ApiPart) == 20);
struct ApiGetList {
    std::uint16_t recordVersion;  // 3 with parts
    std::uint32_t count;
    const ApiNumber* ids;
    const ApiPart* parts;
};
inline constexpr std::uint16_t mostParts = 1300;  // of one request
struct ApiReceived {
    std::uint16_t recordVersion = 1;
    ApiNumber lanFree;
};

// --- The functions, by the place that each has in the table ---

using ApiUncalled = std::int16_t();  // by nobody here

// clang-format off
#define ZAR_API_FUNCTIONS(X) \
    X(zarInit, ApiUncalled) \
    X(zarTerminate, std::int16_t(std::uint32_t handle)) \
    X(zarBeginGetData, std::int16_t(std::uint32_t handle, std::uint32_t mountWait, std::uint32_t type, const ApiGetList*)) \
    X(zarBeginQuery, std::int16_t(std::uint32_t handle, std::uint32_t type, const void* query)) \
    X(zarBeginTxn, std::int16_t(std::uint32_t handle)) \
    X(zarBindMC, std::int16_t(std::uint32_t handle, const ApiObjectName*, std::uint32_t sendType, ApiBinding*)) \
    X(zarChangePW, ApiUncalled) \
    X(zarDeleteObj, std::int16_t(std::uint32_t handle, std::uint32_t type, const ApiDeletion*)) \
    X(zarDeleteFS, ApiUncalled) X(zarEndGetData, ApiUncalled) \
    X(zarEndGetObj, std::int16_t(std::uint32_t handle)) \
    X(zarEndQuery, std::int16_t(std::uint32_t handle)) \
    X(zarEndSendObj, ApiUncalled) X(zarEndTxn, ApiUncalled) \
    X(zarGetData, std::int16_t(std::uint32_t handle, ApiData*)) \
    X(zarGetNextQObj, std::int16_t(std::uint32_t handle, ApiData*)) \
    X(zarGetObj, std::int16_t(std::uint32_t handle, const ApiNumber* id, ApiData*)) \
    X(zarQueryApiVersion, ApiUncalled) \
    X(zarQuerySessInfo, std::int16_t(std::uint32_t handle, ApiSessionInfo*)) \
    X(zarRegisterFS, std::int16_t(std::uint32_t handle, const ApiFileSpace*)) \
    X(zarRCMsg, std::int16_t(std::uint32_t handle, std::int16_t code, char* text)) \
    X(zarSendData, std::int16_t(std::uint32_t handle, ApiData*)) \
    X(zarSendObj, std::int16_t(std::uint32_t handle, std::uint32_t type, void* buffer, const ApiObjectName*, const ApiAttributes*, ApiData*)) \
    X(zarUpdateFS, std::int16_t(std::uint32_t handle, const char* name, const ApiFileSpaceUpdate*, std::uint32_t flags)) \
    X(zarQueryCliOptions, ApiUncalled) X(zarQuerySessOptions, ApiUncalled) X(zarLogEvent, ApiUncalled) \
    X(zarUpdateObj, std::int16_t(std::uint32_t handle, std::uint32_t type, void* buffer, const ApiObjectName*, const ApiAttributes*, std::uint32_t flags)) \
    X(zarSetAccess, ApiUncalled) X(zarQueryAccess, ApiUncalled) X(zarDeleteAccess, ApiUncalled) \
    X(zarSetUp, std::int16_t(std::uint32_t multithread, const ApiSetUp*)) \
    X(zarCleanUp, std::int16_t(std::uint32_t multithread)) \
    X(zarInitEx, std::int16_t(std::uint32_t* handle, const ApiOpen*, ApiOpenResult*)) \
    X(zarLogEventEx, ApiUncalled) \
    X(zarQueryApiVersionEx, std::int16_t(ApiVersion*)) \
    X(zarRenameObj, ApiUncalled) \
    X(zarEndSendObjEx, std::int16_t(const ApiHandle*, ApiSent*)) \
    X(zarGroupHandler, std::int16_t(const ApiGroup*, ApiResult*)) \
    X(zarEndTxnEx, std::int16_t(const ApiVote*, ApiVoteResult*)) \
    X(zarEndGetDataEx, std::int16_t(const ApiHandle*, ApiReceived*)) \
    X(zarRetentionEvent, ApiUncalled) X(zarRequestBuffer, ApiUncalled) X(zarSendBufferData, ApiUncalled) \
    X(zarGetBufferData, ApiUncalled) X(zarReleaseBuffer, ApiUncalled) X(zarUpdateObjEx, ApiUncalled) \
    X(zarLogMessage, ApiUncalled) X(zarAddPGScan, ApiUncalled) X(zarUpdPGScan, ApiUncalled) \
    X(zarAddPlatRel, std::int16_t(const ApiPlatform*, ApiResult*))
// clang-format on

inline constexpr std::size_t mostMessageText = 1024;  // that zarRCMsg writes

struct ApiFunctions {
#define ZAR_SLOT(name, ...) std::add_pointer_t<__VA_ARGS__> name = nullptr;
    ZAR_API_FUNCTIONS(ZAR_SLOT)
#undef ZAR_SLOT
};

// The functions of a library that was loaded.
class zarApiFunctionTable : public ApiFunctions {
public:
    static constexpr std::u16string_view libraryName = u"duvuze64.dll";

    zarApiFunctionTable() = default;
    ~zarApiFunctionTable() {
        if (module_) FreeLibrary(module_);
    }
    zarApiFunctionTable(const zarApiFunctionTable&) = delete;
    zarApiFunctionTable& operator=(const zarApiFunctionTable&) = delete;

    bool load();  // false unless all are there

private:
    HMODULE module_ = nullptr;
};

// The client API as this process uses it: loaded and set up by its first user, given back by the last.
// The engine holds one.
class LoadedClientApi {
public:
    ~LoadedClientApi();

    // rc::libraryMissing, rc::apiTooOld, or why it can't be set up.
    Rc use(const ApiSetUp& setUp);
    void endUse();
    // Null while nobody uses it. Good for who does.
    const ApiFunctions* functions() const { return table_.get(); }

private:
    Rc load(const ApiSetUp& setUp);
    void clear();

    std::mutex mutex_;
    std::unique_ptr<zarApiFunctionTable> table_;
    std::uint32_t users_ = 0;
};

}  // namespace zar
