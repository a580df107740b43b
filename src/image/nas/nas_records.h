// The records that plug-ins for file servers are called with, by the rules of image_records.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "snapshot/plugin_records.h"
#include "system/plugins/plugin_description.h"

namespace zar {

using NasToken = std::uint8_t[32];  // its length, and as many bytes

// Three paths of 1280 characters, 2 bytes each, start at 8, 2568 and 5128; errorLogName follows at
// 7688 and the pointer at 8200, without padding.
struct piNasInitBlock {
    std::uint16_t version[4];  // 1, and 7.1.4 of the interface
    char16_t programDirectory[1280];
    char16_t optionsFile[1280];
    char16_t logDirectory[1280];
    char16_t errorLogName[256];
    const void* arguments;
};
struct piNasInitAnswer {
    std::uint64_t reserved[2];
};

// Enough for close, getQueryResp and endQuery. NasObject fills it by position, as {1, handle_}, so
// the order of the fields counts there, too.
struct piNasHandleIn {
    std::uint16_t version;  // 1
    std::uint32_t handle;
};
// For entries whose return code says it all; NasObject reads nothing from it.
struct piNasShortAnswer {
    std::uint32_t reserved[4];
};

// --- Signing on ---

struct piNasOpenIn {
    std::uint16_t version;  // 1
    // nasOpen leaves owner and password unset and uses the admin pair. Nothing here is wider than
    // 2 bytes, so there is no padding: 2 + 5 * 130 = 652, where application starts.
    char16_t nasNode[65], owner[65], password[65];
    char16_t admin[65], adminPassword[65];
    // 34 characters here, 17 in piNasSignOnAsAdminIn. So options starts at 720 here and at 686
    // there, and neither record can stand in for the other.
    char16_t application[34];
    char16_t options[1025];
};
struct piNasOpenOut {
    std::uint32_t reserved, handle, more;
};

struct piNasSignOnAsAdminIn {
    std::uint16_t version;  // 1
    char16_t nasNode[65], owner[65], password[65];
    char16_t admin[65], adminPassword[65];
    char16_t application[17];
    char16_t options[1025];
};
// Read after passwordExpired as well as after success, so authority and handle count in both
// cases.
struct piNasSignOnAsAdminOut {
    std::uint32_t reserved, handle;
    std::uint16_t authority, more;
};

// 72 bytes, aligned to 8 because of the length. It suits only records whose secrets start at a
// multiple of 8.
struct NasSecretIn {
    std::uint8_t bytes[64];
    std::uint64_t length;
};
// Input of signOnAuthEx and of soAuthResult. version and handle fill 8 bytes, so the challenges
// start at 8 and 80.
struct piNasSignOnAuthExIn {
    std::uint32_t version, handle;  // 1
    NasSecretIn challengeA, challengeB;
    std::uint32_t firstOnly, reserved;
};
// The answers cannot be NasSecretIn: answerC starts at 2, right after the version, and 6 bytes of
// padding lead to lengthC at 72. That is why copyAnswer takes bytes and length apart.
struct piNasSignOnAuthExOut {
    std::uint16_t version;
    std::uint8_t answerC[64];
    std::uint64_t lengthC;
    std::uint8_t answerD[64];
    std::uint64_t lengthD;
};
#pragma pack(push, 2)
// Needs the packing to 2, which puts node at 2 and user at 14, 22 bytes in all. With the usual
// alignment they would be at 4 and 16, and the record would have 24.
struct piNasSoAuthResultOut {
    std::uint16_t version;
    struct {
        std::uint16_t code, days;
        std::uint32_t value;
        std::uint16_t kind;
        std::uint8_t flag;
    } node;
    struct {
        std::uint32_t value;
        std::uint16_t kind;
        std::uint8_t flag;
    } user;
};
#pragma pack(pop)

struct piNasBeginVerifierUpdateIn {
    std::uint32_t version, handle;  // 1
    char16_t admin[65];
    std::uint8_t authentication;
};
struct piNasVerifierUpdateIn {
    std::uint32_t version, handle;  // 1
    NasSecretIn verifierE, verifierF;
};

// --- Upkeep ---

struct piNasDeleteIn {
    std::uint16_t version;  // 1
    std::uint32_t handle;
    // 2308 characters, where the query and image records have 1025: a name that fits here may be
    // too long for them.
    char16_t fsName[2308];
    std::uint32_t deleteType;
    std::uint8_t repository;
    WordPair objectId;
};
struct piNasLoadTocIn {
    std::uint16_t version;  // 1
    std::uint32_t handle;
    std::uint8_t action;
    // Starts at 16, with 7 bytes of padding after action.
    std::uint64_t objectId;
    std::uint32_t token, value;
};
struct piNasLoadTocOut {
    std::uint16_t version;
    std::uint32_t token;
    // One byte of padding follows, as after percentComplete, because a 16-bit field comes next.
    std::uint8_t status;
    std::uint16_t abortReason;
    std::uint8_t percentComplete;
    std::uint16_t askAgainAfter;
};

// --- Questions ---

struct piNasQueryIn {
    std::uint16_t version;  // 1
    std::uint32_t handle, kind;
    // begin puts optionName here and source into fsName, hl and ll. For nasGetNasInfo, name and
    // nasNode stay empty.
    char16_t name[1025];
    char16_t nasNode[65];
    char16_t fsName[1025], hl[1025], ll[257];
    // Six bytes shorter than objectInfo in nasQueryResp; objectType follows at once, at 7316.
    std::uint8_t objectInfo[510];
    std::uint8_t objectType, state, zero;
    std::uint8_t reserved[129];
    // Takes 7 bytes, so one byte of padding leads to value at 7456.
    HostDate pitDate;
    std::uint32_t value;
};
struct piNasQueryOut {
    std::uint16_t version, reserved[2];
};

// One answer of getQueryResp. It has 9728 bytes and nasMakeNasList copies it for each entry, so a
// list of 1000 needs more than 9 MB.
struct nasQueryResp {
    std::uint16_t version;  // 2
    std::uint32_t reserved1, kind;
    char16_t fsName[1025], hl[1025], ll[257];
    std::uint8_t reserved2, state;
    std::uint8_t reserved3[200];
    // Lies at 4828, which is no multiple of 8; a std::uint64_t would move to 4832 and shift what
    // follows.
    WordPair objectId;
    std::uint8_t reserved4[530];
    std::uint16_t objectInfoLength;
    std::uint8_t objectInfo[516];
    WordPair sizeEstimate;
    std::uint8_t reserved5[522];
    char16_t fsType[33];
    WordPair occupancy, capacity;
    std::uint8_t reserved6[1024];
    HostDate lastFullBackup;
    std::uint8_t reserved7[17];
    char16_t qualifiedName[1092];
};

// --- Images ---

struct piNasSendIn {
    std::uint16_t version;  // 1
    std::uint32_t handle, reserved1;
    char16_t fsName[1025], hl[1025], ll[257];
    // One character more than fsType in nasQueryResp, so copying by the size of this array would
    // read past that one.
    char16_t fsType[34];
    std::uint8_t reserved2[130];
    std::uint32_t operation;
    std::uint8_t reserved3[64];
    // At 4892 and 4900, neither a multiple of 8, so plain 64-bit numbers would bring in padding.
    UnalignedNumber occupancy, capacity;
    std::uint8_t reserved4[12];
    char16_t nasNode[65];
    std::uint16_t firstValue, secondValue;
    std::uint8_t reserved5[16];
};
struct piNasSendOut {
    std::uint32_t version, processId;
    // Its 7 bytes and reserved1 fill the places 8 to 15, so the token starts at 16.
    HostDate startTime;
    std::uint8_t reserved1;
    NasToken token;
    std::uint8_t reserved2, moverType, operationType;
    // Up to ll this record is laid out like piNasGetOut. There destFsName follows at 4666, here
    // size at 4668, so code for one must not read the other beyond that.
    char16_t fsName[1025], hl[1025], ll[258];
    WordPair size;
    char16_t node[65], admin[65];
    std::uint8_t state, result, reserved3[4], third;
};

struct piNasGetIn {
    std::uint16_t version;  // 1
    std::uint32_t handle;
    // The destination is one string here, while piNasGetOut gives it in three parts.
    char16_t fsName[1025], destination[1025];
    std::uint16_t drives[2];  // 'X', 'X'
    std::uint32_t reserved1;
    WordPair objectId;
    // Has room for the whole objectInfo of an answer, unlike piNasQueryIn.
    std::uint8_t objectInfo[516];
    std::uint64_t callbackData, reserved2;
    std::uint32_t one1;
    std::uint8_t one2;
    std::uint64_t nasObject;
    std::uint32_t bufferSize;
    // Follows bufferSize directly, at 4676. Aligned to 8 it would start at 4680 and push nasNode
    // from 4692 to 4696.
    UnalignedNumber sizeEstimate;
    std::uint32_t reserved3[2];
    char16_t nasNode[65];
    // nasNode ends at 4822, so 2 bytes of padding come before the pointer.
    const void* fileList;
};
struct piNasGetOut {
    std::uint32_t version, processId;
    HostDate startTime;
    std::uint8_t reserved1;
    NasToken token;
    std::uint8_t reserved2, moverType, operationType;
    char16_t fsName[1025], hl[1025], ll[257];
    char16_t destFsName[1025], destHl[1025], destLl[257];
    WordPair size;
    char16_t node[65], admin[65];
    std::uint8_t state, result, reserved3[4], third;
};

// What a Callback, the third argument of the get entry, receives. After direction come 4 bytes of
// padding, so that value starts at 48.
struct piNasCallbackMsg {
    std::uint64_t reserved1;
    WordPair processed;
    std::uint32_t type, reserved2[5];
    std::uint32_t direction;  // 0 backup
    std::uint64_t value;
    WordPair size;
    std::uint64_t nasObject;
};

// clang-format off
#define ZAR_AT(record, field, place) static_assert(offsetof(record, field) == (place))
// Plug-ins find fields by their place, so a changed width or order has to stop the build. In
// nasQueryResp, for example, fsName starts at 12 and takes 2 * 1025 bytes, so hl must be at 2062.
static_assert(sizeof(piNasInitBlock) == 8208);
ZAR_AT(piNasInitBlock, optionsFile, 2568); ZAR_AT(piNasInitBlock, logDirectory, 5128);
ZAR_AT(piNasInitBlock, errorLogName, 7688); ZAR_AT(piNasInitBlock, arguments, 8200);
static_assert(sizeof(piNasOpenIn) == 2770 && sizeof(piNasOpenOut) == 12);
ZAR_AT(piNasOpenIn, owner, 132); ZAR_AT(piNasOpenIn, password, 262); ZAR_AT(piNasOpenIn, admin, 392);
ZAR_AT(piNasOpenIn, adminPassword, 522); ZAR_AT(piNasOpenIn, application, 652); ZAR_AT(piNasOpenIn, options, 720);
static_assert(sizeof(piNasSignOnAsAdminIn) == 2736 && sizeof(piNasSignOnAsAdminOut) == 12);
ZAR_AT(piNasSignOnAsAdminIn, adminPassword, 522); ZAR_AT(piNasSignOnAsAdminIn, options, 686);
static_assert(sizeof(piNasSignOnAuthExIn) == 160 && sizeof(piNasSignOnAuthExOut) == 152);
ZAR_AT(piNasSignOnAuthExIn, challengeB, 80); ZAR_AT(piNasSignOnAuthExIn, firstOnly, 152);
ZAR_AT(piNasSignOnAuthExOut, lengthC, 72); ZAR_AT(piNasSignOnAuthExOut, answerD, 80);
static_assert(sizeof(piNasSoAuthResultOut) == 22);
ZAR_AT(piNasSoAuthResultOut, node.value, 6); ZAR_AT(piNasSoAuthResultOut, node.flag, 12);
ZAR_AT(piNasSoAuthResultOut, user.value, 14); ZAR_AT(piNasSoAuthResultOut, user.flag, 20);
static_assert(sizeof(piNasBeginVerifierUpdateIn) == 140 && sizeof(piNasVerifierUpdateIn) == 152);
ZAR_AT(piNasBeginVerifierUpdateIn, authentication, 138); ZAR_AT(piNasVerifierUpdateIn, verifierF, 80);
static_assert(sizeof(piNasDeleteIn) == 4640 && sizeof(piNasLoadTocIn) == 32 && sizeof(piNasLoadTocOut) == 16);
ZAR_AT(piNasDeleteIn, deleteType, 4624); ZAR_AT(piNasDeleteIn, objectId, 4632);
ZAR_AT(piNasLoadTocIn, token, 24); ZAR_AT(piNasLoadTocOut, abortReason, 10);
ZAR_AT(piNasLoadTocOut, percentComplete, 12); ZAR_AT(piNasLoadTocOut, askAgainAfter, 14);
// Fields that are not listed are held by their neighbours alone: state and zero could change
// places without an error here, so their order has to be kept by hand.
static_assert(sizeof(piNasQueryIn) == 7460 && sizeof(piNasQueryOut) == 6);
ZAR_AT(piNasQueryIn, name, 12); ZAR_AT(piNasQueryIn, nasNode, 2062); ZAR_AT(piNasQueryIn, fsName, 2192);
ZAR_AT(piNasQueryIn, hl, 4242); ZAR_AT(piNasQueryIn, ll, 6292); ZAR_AT(piNasQueryIn, objectInfo, 6806);
ZAR_AT(piNasQueryIn, objectType, 7316); ZAR_AT(piNasQueryIn, pitDate, 7448); ZAR_AT(piNasQueryIn, value, 7456);
static_assert(sizeof(nasQueryResp) == 9728);
ZAR_AT(nasQueryResp, kind, 8); ZAR_AT(nasQueryResp, hl, 2062); ZAR_AT(nasQueryResp, ll, 4112);
ZAR_AT(nasQueryResp, state, 4627); ZAR_AT(nasQueryResp, objectId, 4828);
ZAR_AT(nasQueryResp, objectInfoLength, 5366); ZAR_AT(nasQueryResp, sizeEstimate, 5884);
ZAR_AT(nasQueryResp, fsType, 6414); ZAR_AT(nasQueryResp, occupancy, 6480); ZAR_AT(nasQueryResp, capacity, 6488);
ZAR_AT(nasQueryResp, lastFullBackup, 7520); ZAR_AT(nasQueryResp, qualifiedName, 7544);
static_assert(sizeof(piNasSendIn) == 5072 && sizeof(piNasSendOut) == 4944);
ZAR_AT(piNasSendIn, fsName, 12); ZAR_AT(piNasSendIn, hl, 2062); ZAR_AT(piNasSendIn, ll, 4112);
ZAR_AT(piNasSendIn, fsType, 4626); ZAR_AT(piNasSendIn, operation, 4824); ZAR_AT(piNasSendIn, occupancy, 4892);
ZAR_AT(piNasSendIn, capacity, 4900); ZAR_AT(piNasSendIn, nasNode, 4920); ZAR_AT(piNasSendIn, firstValue, 5050);
ZAR_AT(piNasSendOut, startTime, 8); ZAR_AT(piNasSendOut, moverType, 49); ZAR_AT(piNasSendOut, fsName, 52);
ZAR_AT(piNasSendOut, size, 4668); ZAR_AT(piNasSendOut, node, 4676); ZAR_AT(piNasSendOut, state, 4936);
ZAR_AT(piNasSendOut, third, 4942);
static_assert(sizeof(piNasGetIn) == 4832 && sizeof(piNasGetOut) == 9556);
ZAR_AT(piNasGetIn, destination, 2058); ZAR_AT(piNasGetIn, drives, 4108); ZAR_AT(piNasGetIn, objectId, 4116);
ZAR_AT(piNasGetIn, objectInfo, 4124); ZAR_AT(piNasGetIn, callbackData, 4640); ZAR_AT(piNasGetIn, one1, 4656);
ZAR_AT(piNasGetIn, nasObject, 4664); ZAR_AT(piNasGetIn, sizeEstimate, 4676); ZAR_AT(piNasGetIn, nasNode, 4692);
ZAR_AT(piNasGetIn, fileList, 4824);
ZAR_AT(piNasGetOut, destFsName, 4666); ZAR_AT(piNasGetOut, destLl, 8766); ZAR_AT(piNasGetOut, size, 9280);
ZAR_AT(piNasGetOut, node, 9288); ZAR_AT(piNasGetOut, state, 9548); ZAR_AT(piNasGetOut, third, 9554);
static_assert(sizeof(piNasCallbackMsg) == 72);
ZAR_AT(piNasCallbackMsg, type, 16); ZAR_AT(piNasCallbackMsg, direction, 40); ZAR_AT(piNasCallbackMsg, value, 48);
ZAR_AT(piNasCallbackMsg, nasObject, 64);
#undef ZAR_AT
// clang-format on

// The entry points, by their slot in the plug-in's object.
struct piImgCallbackResp;
namespace nasEntry {
using Callback = void(piNasCallbackMsg*, piImgCallbackResp*);
using Get = std::int16_t(const piNasGetIn*, piNasGetOut*, Callback*);

// NasObject::call looks the function up by this number and returns functionMissing if there is
// none. The number is not tied to the records: ask derives the signature from its arguments, so
// each caller must pair them correctly. signOnAuthEx and soAuthResult, for instance, share their
// input but not their answer.
inline constexpr std::size_t beginQuery = 2, close = 3, endQuery = 4, get = 5, getQueryResp = 6, open = 7,
                             send = 8, signOnAsAdmin = 9, signOnAuthEx = 10, soAuthResult = 11,
                             beginVerifierUpdate = 12, verifierUpdate = 13, erase = 14, loadToc = 15;
}  // namespace nasEntry

}  // namespace zar
