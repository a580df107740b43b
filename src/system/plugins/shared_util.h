// What the engine does for plug-ins, which are built separately: they get a pointer to this object and
// call its operations by their places. New ones therefore go to the end, and none ever changes.
//
// Texts end with a zero; a null text counts as empty. Where one is copied, the plug-in gives a field that is
// large enough. Narrow text is UTF-8, wide text UTF-16. What is handed out is the plug-in's, which ends it
// by dsFree.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "base/threads/mutex.h"

namespace zar {

struct HdwObject;
struct PiObj;
class pkMutex;

class SharedUtil {
public:
    using Narrow = char;
    using Wide = char16_t;
    using Size = std::size_t;
    enum class WideResult {};
    enum class NarrowResult {};

    virtual ~SharedUtil() = default;

    // --- Texts ---
    virtual Narrow* StrCpy(Narrow* to, const Narrow* from) = 0;
    virtual Narrow* StrCpy(Narrow* to, const Wide* from) = 0;
    virtual Wide* StrCpy(Wide* to, const Narrow* from) = 0;
    virtual Wide* StrCpy(Wide* to, const Wide* from) = 0;
    // Fills so many units: the text, then zeros.
    virtual Narrow* StrnCpy(Narrow* to, const Narrow* from, Size count) = 0;
    virtual Narrow* StrnCpy(Narrow* to, const Wide* from, Size count) = 0;
    virtual Wide* StrnCpy(Wide* to, const Narrow* from, Size count) = 0;
    virtual Wide* StrnCpy(Wide* to, const Wide* from, Size count) = 0;
    virtual Narrow* StrCat(Narrow* to, const Narrow* from) = 0;
    virtual Narrow* StrCat(Narrow* to, const Wide* from) = 0;
    virtual Wide* StrCat(Wide* to, const Narrow* from) = 0;
    virtual Wide* StrCat(Wide* to, const Wide* from) = 0;
    // Null when it is not there.
    virtual const Narrow* StrChr(const Narrow* text, Narrow unit) = 0;
    virtual const Wide* StrChr(const Wide* text, Wide unit) = 0;
    virtual const Narrow* StrrChr(const Narrow* text, Narrow unit) = 0;
    virtual const Wide* StrrChr(const Wide* text, Wide unit) = 0;
    virtual int StrCmp(const Narrow* a, const Narrow* b) = 0;
    virtual int StrCmp(const Narrow* a, const Wide* b) = 0;
    virtual int StrCmp(const Wide* a, const Narrow* b) = 0;
    virtual int StrCmp(const Wide* a, const Wide* b) = 0;
    virtual int StriCmp(const Narrow* a, const Narrow* b) = 0;
    virtual int StriCmp(const Narrow* a, const Wide* b) = 0;
    virtual int StriCmp(const Wide* a, const Narrow* b) = 0;
    virtual int StriCmp(const Wide* a, const Wide* b) = 0;
    virtual int StrnCmp(const Narrow* a, const Narrow* b, Size count) = 0;
    virtual int StrnCmp(const Wide* a, const Narrow* b, Size count) = 0;
    virtual int StrnCmp(const Wide* a, const Wide* b, Size count) = 0;
    virtual const Narrow* StrStr(const Narrow* text, const Narrow* searched) = 0;
    virtual const Wide* StrStr(const Wide* text, const Wide* searched) = 0;
    virtual Wide* StrDup(const Wide* text) = 0;
    virtual Wide* StrDup(WideResult, const Narrow* text) = 0;
    virtual Narrow* StrDup(NarrowResult, const Wide* text) = 0;
    virtual Narrow* StrDup(NarrowResult, const Narrow* text) = 0;
    virtual Size StrLen(const Narrow* text) = 0;  // characters
    virtual Size StrLen(const Wide* text) = 0;
    virtual Size StrByteLen(const Narrow* text) = 0;
    virtual Size StrByteLen(const Wide* text) = 0;
    virtual Narrow* StrUpr(Narrow* text) = 0;
    virtual Wide* StrUpr(Wide* text) = 0;
    virtual Narrow* StrnUpr(Narrow* text, Size count) = 0;  // the first `count` characters
    virtual Wide* StrnUpr(Wide* text, Size count) = 0;
    virtual Narrow* StrLwr(Narrow* text) = 0;
    virtual Wide* StrLwr(Wide* text) = 0;
    // `end`, which may be null, gets the place behind the number.
    virtual std::int32_t StrToL(const Narrow* text, const Narrow** end, int base) = 0;
    virtual std::int32_t StrToL(const Wide* text, const Wide** end, int base) = 0;
    virtual std::uint32_t StrToUL(const Narrow* text, const Narrow** end, int base) = 0;
    virtual std::uint32_t StrToUL(const Wide* text, const Wide** end, int base) = 0;
    virtual std::int64_t StrToI64(const Narrow* text, const Narrow** end, int base) = 0;
    virtual std::int64_t StrToI64(const Wide* text, const Wide** end, int base) = 0;
    virtual std::uint64_t StrToUI64(const Narrow* text, const Narrow** end, int base) = 0;
    virtual std::uint64_t StrToUI64(const Wide* text, const Wide** end, int base) = 0;
    virtual double StrToD(const Narrow* text, const Narrow** end) = 0;
    virtual double StrToD(const Wide* text, const Wide** end) = 0;
    // The next token ends with a zero from then on. Null goes on in the text of the thread's last call.
    virtual Narrow* StrTok(Narrow* text, const Narrow* delimiters) = 0;
    virtual Wide* StrTok(Wide* text, const Wide* delimiters) = 0;

    // --- Memory ---
    virtual void* dsMalloc(std::uint32_t size) = 0;
    virtual void dsFree(void* block) = 0;
    virtual void* dsCalloc(std::uint32_t count, std::uint32_t size) = 0;

    // --- Traces, logs and messages ---
    virtual std::uint32_t initFlags() = 0;  // what stands behind this object is as the engine has it now
    virtual int printErrorAt(const Narrow* file, std::uint32_t line, const Narrow* text) = 0;
    virtual int printErrorAt(const Narrow* file, std::uint32_t line, const Wide* text) = 0;
    // Formats are printf's; a text has the width of its format.
    virtual void tracePrintf(const Narrow* file, std::uint32_t line, const Narrow* format, ...) = 0;
    virtual void tracePrintfW(const Narrow* file, std::uint32_t line, const Wide* format, ...) = 0;
    virtual std::int32_t errorLogWriteW(const Wide* text) = 0;
    virtual std::int32_t errorLogWrite(const Narrow* text) = 0;
    // Inserts are texts of the result's width, numbers of 32 bits and reals.
    virtual std::int32_t nlMsgTextLogW(Wide* out, std::uint32_t message, ...) = 0;
    virtual std::int32_t nlMsgTextLog(Narrow* out, std::uint32_t message, ...) = 0;
    virtual void nlPrintf(std::uint32_t message, ...) = 0;
    virtual void nlFprintf(std::FILE* stream, std::uint32_t message, ...) = 0;

    // --- The system, and other plug-ins ---
    virtual std::int32_t psCmdExecute(const Narrow* command, std::uint32_t wait) = 0;
    virtual std::int32_t psMutexInit(pkMutex** mutex, std::uint32_t reserved) = 0;
    virtual std::int32_t psMutexDestroy(pkMutex* mutex) = 0;
    virtual std::int32_t psMutexLock(pkMutex* mutex) = 0;
    virtual std::int32_t psMutexUnlock(pkMutex* mutex) = 0;
    virtual PiObj* newPluginObject(std::uint8_t type, std::int32_t* rc) = 0;  // of the first one there is
    virtual void delete_PiObj(PiObj* object) = 0;
    virtual void* pkTSD_getSpecificOwn(std::uint32_t key) = 0;  // of base/threads/thread_data.h
    virtual std::uint32_t piIsPluginAvailable(std::uint8_t type) = 0;

    // --- Storage systems that take snapshots in their hardware: copy_services.h ---
    virtual HdwObject* pnew_HdwObject(std::int32_t* rc, std::uint32_t flags) = 0;
    virtual void delete_HdwObject(HdwObject* object) = 0;
    virtual std::int32_t hdwOpen(HdwObject* object) = 0;
    virtual std::int32_t hdwClose(HdwObject* object) = 0;
    virtual std::int32_t hdwStatus(HdwObject* object) = 0;
    virtual std::int32_t hdwPerformAction(HdwObject* object) = 0;

    // Of the first snapshot plug-in with that provider; rc::providerMissing when none has it.
    virtual PiObj* newSnapshotPluginObject(std::int32_t* rc, std::uint8_t provider) = 0;
};

}  // namespace zar
