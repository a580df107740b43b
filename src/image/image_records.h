// The records that image plug-ins are called with. They are separately built libraries: every field has
// its fixed place, text is UTF-16 with a zero at its end, and what is not named here stays 0.
#pragma once

#include <cstddef>
#include <cstdint>

#include "restore/image_record.h"
#include "snapshot/plugin_records.h"
#include "system/plugins/plugin_description.h"

namespace zar {

// Holds the plain structures that pass between the client and an image plug-in, and the slot
// numbers of the plug-in's entry points. A call pairs a filled-in request record with an answer
// record; backup and restore also hand over a callback, which gets a message and fills in a
// response. The answer to opening carries a handle, and the later requests have a field for it.
// The asserts near the end tie sizes and many field offsets down, so that a changed type, length
// or order stops the build instead of shifting what the plug-in reads.
struct piImgInitBlock {
    std::uint16_t version[4];  // 1, and 7.1.4 of the interface
    char16_t programDirectory[1280];
    char16_t optionsFile[1280];
    char16_t logDirectory[1280];
    char16_t errorLogName[256];
    const void* arguments;
    std::uint8_t trace[4];  // APPL, IMAGE, IMAGETHREAD, IMAGE_DETAIL
    const void* services;   // a ClientUtil
};
struct piImgInitAnswer {
    std::uint64_t reserved[2];
};

// Each of the five names takes 65 units, 130 bytes, so with the two bytes of `version` they begin
// at 2, 132, 262, 392 and 522, and `application` at 652. Each has room for 64 units and the
// closing zero.
struct piImgOpenIn {
    std::uint16_t version;  // 1
    char16_t node[65], owner[65], password[65];
    char16_t user[65], userPassword[65];
    char16_t application[34];
    char16_t options[1024];
    std::uint32_t reserved, function23;
};
struct piImgOpenOut {
    std::uint32_t reserved, handle, more;
};

// Two bytes of padding follow `version`, because `handle` needs a multiple of four. Packing this
// record would move the handle from 4 to 2.
struct piImgHandleIn {
    std::uint16_t version;  // 1
    std::uint32_t handle;
};
// The inherited fields come first, so this is the 8 bytes of piImgHandleIn followed by 16 reserved
// ones, 24 in all.
struct piImgNextIn : piImgHandleIn {
    std::uint32_t reserved[4];
};
struct piImgShortAnswer {
    std::uint16_t version, reserved[2];
};

struct piImgQueryIn {
    std::uint16_t version;  // 3
    std::uint32_t handle, kind;
    char16_t fsName[2307];
    std::uint8_t objectInfo[255];
    std::uint8_t objectType;  // 6
    std::uint8_t state;
    char16_t owner[65];
    // HostDate takes seven bytes and needs no alignment: 5014 + 7 + 2567 is 7588, where
    // `origFsName` has to begin.
    HostDate pitDate;
    std::uint8_t reserved[2567];
    char16_t origFsName[1025];
    char16_t secondName[1025];
    std::uint32_t objectSet, fsID;
};

struct piImgQueryDiskIn {
    std::uint32_t version, handle;
    // Of the two cursors only the second has a counterpart in piImgQueryDiskOut.
    std::uint64_t firstCursor, secondCursor;
    char16_t fsName[1028];
};
struct piImgDisk {
    // Narrow text, where the names in the requests are char16_t. 64 and 128 bytes put `value` at
    // 192.
    char name[64], kind[128];
    std::uint32_t value;
};
struct piImgQueryDiskOut {
    std::uint64_t reserved;
    // The answer refers to the disk's record instead of containing it, and the client may only
    // read through the pointer.
    const piImgDisk* disk;
    std::uint64_t secondCursor;
};

struct piImgSendIn {
    std::uint16_t version;  // 5
    std::uint32_t handle, reserved1, reserved2, firstValue, secondValue;
    char16_t fsName[1025], hl[1025];
    std::uint16_t drive;
    char16_t reserved3[65], fromNode[65];
    std::uint8_t objectType;  // 6
    std::uint32_t isRaw;
    WordPair firstLater;       // the number that belongs to `snapshotValue`
    // This byte, the next one and `reserved4` fill the 248 bytes from 4400 up to `imageName` at
    // 4648. A new field taken out of the reserve has to shorten it by just as much.
    char folderDrive;          // the letter that the folder in `secondName` is counted from; 0: the first one
    std::uint8_t driveFolder;  // how much of its name that letter stands for
    std::uint8_t reserved4[246];
    char16_t imageName[62];
    std::uint32_t bufferSize;
    std::uint64_t callbackData;
    std::uint32_t reserved5;
    // Two bytes at 4788, then two of padding, as `imageObject` must stand at a multiple of eight,
    // 4792.
    std::uint16_t one;
    std::uint64_t imageObject;
    std::uint32_t reserved6;
    std::uint32_t provider;
    std::uint32_t isStatic;
    std::uint32_t gapSize, cacheSize;
    std::uint32_t preCmdBlocked;
    char16_t preCmd[1280];
    std::uint32_t postCmdBlocked;
    char16_t postCmd[1280];
    char16_t cacheLocation[1026];
    std::uint32_t idleRetries, idleWait, idleWaitMin, idleWaitMinGiven;
    std::uint32_t signalsByCondition, buildsVolumeTable, skipsBadSectors;
    std::uint32_t snapshotFlags[2];
    char16_t origFsName[1025], secondName[1025];
    WordPair snapshotValue;
    std::uint32_t hasSnapshotVolume;
    char16_t snapshotVolume[1026];
    std::uint32_t snapshotVolumeValue;
    std::uint32_t dedupDisabled;
    std::uint32_t remountInterval, remountAttempts;
};
struct piImgSendOut {
    // Keeps `count` at 196. The answer to a restore, piImgGetOut, consists of a reserve of this
    // same length and nothing more.
    std::uint8_t reserved[196];
    WordPair count;  // bytes of the object
};

struct piImgGetIn {
    std::uint16_t version;  // 4
    std::uint32_t handle;
    char16_t fsName[1025], destination[1025];
    // Only the address is stored, so the text must stay alive and unmoved during the call. The
    // pointer's alignment leaves four unused bytes after `destination`, which ends at 4108.
    const char16_t* file;  // to restore into, in place of a volume
    char16_t fromNode[65];
    std::uint16_t sourceDrive, destinationDrive;
    std::uint32_t reserved1;
    // Stands at 4260, which is no multiple of eight. WordPair gets by with four, while a plain
    // 64-bit integer would slide to 4264 and push everything behind it.
    WordPair objectId;
    std::uint8_t objectInfo[260], reserved2[2560];
    std::uint64_t callbackData, reserved3;
    std::uint32_t one1;
    std::uint16_t one2;
    std::uint64_t imageObject;
    std::uint32_t bufferSize;
    // Begins at 7124, again no multiple of eight, hence the type that is read and written through
    // value() and set().
    UnalignedNumber firstSize;
    std::uint32_t restoreKind, reserved4[6];
    std::uint32_t value, buildsVolumeTable, secondValue, objectsToFile;
    std::uint32_t skipsBlocks, skippedBlocks;
    char16_t origFsName[1025], secondName[1025];
    std::uint32_t objectSet, fsID, isClusterNode;
    // Ends at 11298, but the size is 11304, because the record is rounded up to the alignment of
    // its 8-byte fields.
    std::uint16_t objectInfoLength;
};
struct piImgGetOut {
    std::uint8_t reserved[196];
};

struct piImgRemoteOperation {
    std::uint32_t processId;
    // Seven bytes from 4 to 11; padding then carries `value` to 16.
    HostDate startTime;
    std::uint64_t value;
    // 2 + 22 bytes fill the space from 24 to 48, where `size` begins.
    std::uint8_t moverType, operationType, reserved[22];
    WordPair size;
    std::uint64_t nodeName, adminName;
    std::uint8_t state, result;
};

struct piImgCallbackMsg {
    std::uint64_t reserved1;
    std::uint64_t processed;
    std::uint64_t read, sent, lanFree;  // since the last message
    std::uint32_t type;
    std::uint64_t value;  // or the address of a remote operation
    std::uint64_t reserved2;
    // Four bytes of padding follow, so that `reserved3` stands at 72.
    std::uint32_t direction;  // 0 backup
    std::uint64_t reserved3;
    std::uint64_t objectSize;  // of the start event
    std::uint64_t imageObject;
    // The two halves share the four bytes at 96, and `hasDedup` follows at 100 without a gap.
    std::int16_t rc, message;
    std::uint32_t hasDedup;
    std::uint64_t dedup[5];
};
// As in the requests, two bytes of padding put `action` at 4.
struct piImgCallbackResp {
    std::uint16_t version;  // 1
    std::uint32_t action;   // 0 go on, 1 abort
};
using piImgCallback = void(piImgCallbackMsg*, piImgCallbackResp*);

// clang-format off
#define ZAR_AT(record, field, place) static_assert(offsetof(record, field) == (place))
// These numbers hold only where a pointer has eight bytes: `arguments` at 8200 and `services` at
// 8216 give 8224. With pointers of four bytes `trace` would already stand at 8204.
static_assert(sizeof(piImgInitBlock) == 8224);
ZAR_AT(piImgInitBlock, optionsFile, 2568); ZAR_AT(piImgInitBlock, logDirectory, 5128);
ZAR_AT(piImgInitBlock, errorLogName, 7688); ZAR_AT(piImgInitBlock, arguments, 8200);
ZAR_AT(piImgInitBlock, trace, 8208); ZAR_AT(piImgInitBlock, services, 8216);
static_assert(sizeof(piImgOpenIn) == 2776 && sizeof(piImgOpenOut) == 12);
ZAR_AT(piImgOpenIn, owner, 132); ZAR_AT(piImgOpenIn, password, 262); ZAR_AT(piImgOpenIn, user, 392);
ZAR_AT(piImgOpenIn, userPassword, 522); ZAR_AT(piImgOpenIn, application, 652);
ZAR_AT(piImgOpenIn, options, 720); ZAR_AT(piImgOpenIn, function23, 2772);
static_assert(sizeof(piImgHandleIn) == 8 && sizeof(piImgNextIn) == 24 && sizeof(piImgShortAnswer) == 6);
static_assert(sizeof(piImgQueryIn) == 11696);
ZAR_AT(piImgQueryIn, objectInfo, 4626); ZAR_AT(piImgQueryIn, state, 4882); ZAR_AT(piImgQueryIn, owner, 4884);
ZAR_AT(piImgQueryIn, pitDate, 5014); ZAR_AT(piImgQueryIn, origFsName, 7588);
ZAR_AT(piImgQueryIn, secondName, 9638); ZAR_AT(piImgQueryIn, objectSet, 11688);
static_assert(sizeof(piImgQueryDiskIn) == 2080 && sizeof(piImgQueryDiskOut) == 24);
ZAR_AT(piImgQueryDiskIn, fsName, 24); ZAR_AT(piImgDisk, kind, 64); ZAR_AT(piImgDisk, value, 192);
static_assert(sizeof(piImgSendIn) == 18216 && sizeof(piImgSendOut) == 204);
ZAR_AT(piImgSendIn, fsName, 24); ZAR_AT(piImgSendIn, hl, 2074); ZAR_AT(piImgSendIn, drive, 4124);
ZAR_AT(piImgSendIn, fromNode, 4256); ZAR_AT(piImgSendIn, objectType, 4386); ZAR_AT(piImgSendIn, isRaw, 4388);
ZAR_AT(piImgSendIn, firstLater, 4392);
ZAR_AT(piImgSendIn, imageName, 4648); ZAR_AT(piImgSendIn, bufferSize, 4772);
ZAR_AT(piImgSendIn, callbackData, 4776); ZAR_AT(piImgSendIn, one, 4788);
ZAR_AT(piImgSendIn, imageObject, 4792); ZAR_AT(piImgSendIn, provider, 4804);
ZAR_AT(piImgSendIn, gapSize, 4812); ZAR_AT(piImgSendIn, preCmd, 4824); ZAR_AT(piImgSendIn, postCmd, 7388);
ZAR_AT(piImgSendIn, cacheLocation, 9948); ZAR_AT(piImgSendIn, idleRetries, 12000);
ZAR_AT(piImgSendIn, snapshotFlags, 12028); ZAR_AT(piImgSendIn, origFsName, 12036);
ZAR_AT(piImgSendIn, secondName, 14086); ZAR_AT(piImgSendIn, snapshotValue, 16136);
ZAR_AT(piImgSendIn, snapshotVolume, 16148); ZAR_AT(piImgSendIn, snapshotVolumeValue, 18200);
ZAR_AT(piImgSendIn, remountAttempts, 18212); ZAR_AT(piImgSendOut, count, 196);
static_assert(sizeof(piImgGetIn) == 11304 && sizeof(piImgGetOut) == 196);
ZAR_AT(piImgGetIn, destination, 2058); ZAR_AT(piImgGetIn, file, 4112); ZAR_AT(piImgGetIn, fromNode, 4120);
ZAR_AT(piImgGetIn, sourceDrive, 4250); ZAR_AT(piImgGetIn, objectId, 4260);
ZAR_AT(piImgGetIn, objectInfo, 4268); ZAR_AT(piImgGetIn, callbackData, 7088); ZAR_AT(piImgGetIn, one1, 7104);
ZAR_AT(piImgGetIn, imageObject, 7112); ZAR_AT(piImgGetIn, bufferSize, 7120);
ZAR_AT(piImgGetIn, firstSize, 7124); ZAR_AT(piImgGetIn, restoreKind, 7132); ZAR_AT(piImgGetIn, value, 7160);
ZAR_AT(piImgGetIn, skippedBlocks, 7180); ZAR_AT(piImgGetIn, origFsName, 7184);
ZAR_AT(piImgGetIn, secondName, 9234); ZAR_AT(piImgGetIn, objectSet, 11284);
ZAR_AT(piImgGetIn, isClusterNode, 11292); ZAR_AT(piImgGetIn, objectInfoLength, 11296);
ZAR_AT(piImgRemoteOperation, startTime, 4); ZAR_AT(piImgRemoteOperation, value, 16);
ZAR_AT(piImgRemoteOperation, moverType, 24); ZAR_AT(piImgRemoteOperation, size, 48);
ZAR_AT(piImgRemoteOperation, nodeName, 56);
ZAR_AT(piImgRemoteOperation, state, 72);
ZAR_AT(piImgCallbackMsg, processed, 8); ZAR_AT(piImgCallbackMsg, read, 16); ZAR_AT(piImgCallbackMsg, type, 40);
ZAR_AT(piImgCallbackMsg, value, 48); ZAR_AT(piImgCallbackMsg, direction, 64);
ZAR_AT(piImgCallbackMsg, objectSize, 80); ZAR_AT(piImgCallbackMsg, imageObject, 88);
ZAR_AT(piImgCallbackMsg, rc, 96); ZAR_AT(piImgCallbackMsg, hasDedup, 100); ZAR_AT(piImgCallbackMsg, dedup, 104);
ZAR_AT(piImgCallbackResp, action, 4);
#undef ZAR_AT
// clang-format on

// The entry points, by their slot in the plug-in's object.
namespace imageEntry {
using Send = std::int16_t(const piImgSendIn*, piImgSendOut*, piImgCallback*);
using Get = std::int16_t(const piImgGetIn*, piImgGetOut*, piImgCallback*);

// Each number picks a function that has a signature of its own, so a slot must be called through
// the matching type, such as Send with `send`.
inline constexpr std::size_t beginQuery = 2, close = 3, endQuery = 4, get = 5, getQueryResp = 6, open = 7,
                             send = 8, queryDisk = 9;
// Neither is 0, so code that takes every other number than 0 for a failure has to look for these
// two first.
inline constexpr std::int16_t hasResponse = 4123, noMore = 4122;
}  // namespace imageEntry

}  // namespace zar
