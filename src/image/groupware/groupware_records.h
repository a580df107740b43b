// The records that plug-ins for groupware servers are called with, by the rules of image_records.h. Names and
// messages are UTF-8 here.
#pragma once

#include <cstddef>
#include <cstdint>

#include "snapshot/plugin_records.h"
#include "system/plugins/plugin_description.h"

namespace zar {

using TqkMessage = char[19597];  // empty, or what the plug-in has to say

// TqkObject::begin() fills the fields it knows and passes the block to startPlugin(). The place of
// each field is fixed, so a text can't grow without moving all that follows.
struct piTqkInitBlock {
    std::uint16_t version[4];  // 1, and 7.1.4 of the interface
    const void* tqkObject;
    const void* services;  // a ClientUtil
    char programDirectory[1280];
    char optionsFile[1280];
    char logDirectory[1280];
    char errorLogName[256];
    char traceFile[1280];
    // In UTF-16, unlike the other texts here: 128 units take 256 bytes, from 5400 up to argument
    // at 5656.
    char16_t traceClasses[128];
    char argument[1280];
    std::uint64_t traceMax;
    const void* arguments;
    char* message;  // 70,870 bytes
    std::uint8_t reserved[1264];
};
// logFile is kept in halves because a 64-bit member would align the record to 8 and round its 4628
// bytes up to 4632.
struct piTqkInitAnswer {
    std::uint32_t reserved1[2], handle, reserved2;
    UnalignedNumber logFile;  // address of a name, when it failed
    std::uint32_t reserved3[1151];
};

// Serves both close and terminate.
struct piTqkHandleIn {
    std::uint32_t version, handle;  // 1
};
// Two bytes of padding follow the version, so result lies at 4. It holds a signed code in an
// unsigned field.
struct piTqkShortAnswer {
    std::uint16_t version;  // 1
    std::uint32_t result;
};
// 8 bytes of numbers and 1288 reserved ones put message at 1296.
struct piTqkOpenIn {
    std::uint32_t version, handle;  // 1
    std::uint8_t reserved[1288];
    char* message;
};
struct piTqkOpenOut {
    std::uint16_t version;  // 1
    std::uint32_t reserved[7];
};

// reserved1 fills 60 to 64, so that the pointer behind it is aligned.
struct piTqkBeginQueryIn {
    std::uint32_t version, handle;  // 2
    std::uint32_t first, second;
    std::uint64_t values[3];
    const char* database;
    std::uint32_t numbers[3], reserved1;
    char* message;
    std::uint64_t reserved2[2];
};
// Serves getNextQObj and endQuery alike.
struct piTqkQueryIn {
    std::uint32_t version, handle;  // 1
    std::uint32_t value;
};
// The pointers are set by the caller before the call, though the record is the one for output.
struct piTqkNextOut {
    std::uint16_t version;  // 2
    void* results[5];
    std::uint64_t reserved;
    void* last;
};

// isLast takes four bytes and holds 0 or 1; padding before database and message aligns the
// pointers.
struct piTqkSendIn {
    std::uint32_t version, handle;  // 1
    std::uint32_t operation;
    const char* database;
    std::uint64_t value;
    std::uint32_t isLast;
    char* message;
};
// Four bytes of padding follow values, which end at 28, so database lies at 32. Unused names are
// null, as is a missing secondName.
struct piTqkRecvIn {
    std::uint32_t version, handle;  // 3
    std::uint32_t operation, values[4];
    const char *database, *secondName;
    std::uint64_t value;
    std::uint32_t subdir;
    char* message;
    HostDate pitDate;
    const char* names[4];
    std::uint32_t numbers[3];
};
struct piTqkRecvOut {
    std::uint32_t version, restored, reserved;  // 1
};

// Valid only during the callback as far as the engine uses it: texts are copied at once. The pairs
// behind the text are made of 32-bit words, which lets beforeDedup lie at 100, no multiple of 8.
struct piTqkCallbackMsg {
    std::uint16_t version;  // from 2 on with what stands behind the text
    std::uint32_t reserved0;
    std::uint32_t direction;  // 1 backup
    std::uint32_t type;
    const void* tqkObject;
    const char* database;
    std::uint32_t inspected, attempted;
    WordPair total, processed, objectSize;
    std::uint32_t rc;
    const char* text;
    std::uint32_t reserved1[2];
    WordPair compressed;
    std::uint32_t reserved2;
    WordPair beforeDedup, afterDedup, lanFree, read, sent, dedupFiles;
};

// clang-format off
#define ZAR_AT(record, field, place) static_assert(offsetof(record, field) == (place))
// These checks stop the build when a changed type, order or packing moves a field that the plug-in
// finds by its offset. They count on pointers of 8 bytes. A new field has to come out of a
// reserved one.
static_assert(sizeof(piTqkInitBlock) == 8224 && sizeof(piTqkInitAnswer) == 4628);
ZAR_AT(piTqkInitBlock, optionsFile, 1304); ZAR_AT(piTqkInitBlock, errorLogName, 3864);
ZAR_AT(piTqkInitBlock, traceFile, 4120); ZAR_AT(piTqkInitBlock, traceClasses, 5400);
ZAR_AT(piTqkInitBlock, argument, 5656); ZAR_AT(piTqkInitBlock, traceMax, 6936); ZAR_AT(piTqkInitBlock, message, 6952);
ZAR_AT(piTqkInitAnswer, handle, 8); ZAR_AT(piTqkInitAnswer, logFile, 16);
static_assert(sizeof(piTqkHandleIn) == 8 && sizeof(piTqkShortAnswer) == 8 && sizeof(piTqkQueryIn) == 12);
static_assert(sizeof(piTqkOpenIn) == 1304 && sizeof(piTqkOpenOut) == 32);
ZAR_AT(piTqkOpenIn, message, 1296);
static_assert(sizeof(piTqkBeginQueryIn) == 88);
ZAR_AT(piTqkBeginQueryIn, values, 16); ZAR_AT(piTqkBeginQueryIn, database, 40);
ZAR_AT(piTqkBeginQueryIn, numbers, 48); ZAR_AT(piTqkBeginQueryIn, message, 64);
ZAR_AT(piTqkNextOut, results, 8); ZAR_AT(piTqkNextOut, last, 56);
ZAR_AT(piTqkSendIn, operation, 8); ZAR_AT(piTqkSendIn, database, 16); ZAR_AT(piTqkSendIn, isLast, 32);
ZAR_AT(piTqkSendIn, message, 40);
static_assert(sizeof(piTqkRecvIn) == 128 && sizeof(piTqkRecvOut) == 12);
ZAR_AT(piTqkRecvIn, database, 32); ZAR_AT(piTqkRecvIn, value, 48); ZAR_AT(piTqkRecvIn, message, 64);
ZAR_AT(piTqkRecvIn, pitDate, 72); ZAR_AT(piTqkRecvIn, names, 80); ZAR_AT(piTqkRecvIn, numbers, 112);
ZAR_AT(piTqkCallbackMsg, direction, 8); ZAR_AT(piTqkCallbackMsg, tqkObject, 16);
ZAR_AT(piTqkCallbackMsg, inspected, 32); ZAR_AT(piTqkCallbackMsg, rc, 64); ZAR_AT(piTqkCallbackMsg, text, 72);
ZAR_AT(piTqkCallbackMsg, compressed, 88); ZAR_AT(piTqkCallbackMsg, beforeDedup, 100);
// The last pair, which ends at 148; it must be read only from version 2 on.
ZAR_AT(piTqkCallbackMsg, dedupFiles, 140);
#undef ZAR_AT
// clang-format on

// The entry points, by their slot in the plug-in's object.
struct piImgCallbackResp;
namespace tqkEntry {
using Callback = void(piTqkCallbackMsg*, piImgCallbackResp*);
// For send and receive, which get the callback as a third argument; the other entries are called
// with the two records alone.
template <class In, class Out>
using Work = std::int16_t(const In*, Out*, Callback*);

// The numbers are places in the plug-in's table, so they can't be reordered or closed up.
inline constexpr std::size_t open = 2, close = 3, beginQuery = 4, endQuery = 5, getNextQObj = 6, send = 7,
                             receive = 8, terminate = 9;
}  // namespace tqkEntry

}  // namespace zar
