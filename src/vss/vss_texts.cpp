#include "vss/vss_texts.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/text/text.h"
#include "snapshot/codes.h"
#include "vss/codes.h"

namespace zar {
namespace {

enum class Known { everywhere, toComServices };
struct HrRow {
    std::uint32_t code;
    std::u16string_view text;
    Known known = Known::everywhere;
    bool retryable = false;
};
constexpr HrRow hrRows[] = {
    {0x00000001, u"nothing was done", Known::toComServices},
    {0x80004001, u"not supported", Known::toComServices},
    {0x8000FFFF, u"an unexpected failure", Known::everywhere, true},
    {0x80010119, u"it is too late for that"},
    {0x8001011A, u"no way to sign on"},
    {0x80070005, u"access denied"},
    {0x8007000E, u"out of memory"},
    {0x80070057, u"an invalid argument"},
    {0x00042309, u"still at work"},
    {0x0004230A, u"finished"},
    {0x0004230B, u"cancelled"},
    {0x00042321, u"some snapshots were not taken in", Known::toComServices},
    {0x80042301, u"not at this point of a backup"},
    {0x80042303, u"the snapshot provider is known already"},
    {0x80042304, u"the snapshot provider is not known"},
    {0x80042306, u"the snapshot provider refuses", Known::everywhere, true},
    {0x80042307, u"the snapshot provider is in use", Known::everywhere, true},
    {0x80042308, u"there is no such thing"},
    {0x8004230C, u"no snapshot of this volume is possible"},
    {0x8004230D, u"it is there already"},
    {0x8004230E, u"the snapshot provider can't do this volume"},
    {0x8004230F, u"the snapshot provider failed", Known::everywhere, true},
    {0x80042310, u"a damaged document"},
    {0x80042311, u"an invalid document"},
    {0x80042312, u"too many volumes", Known::everywhere, true},
    {0x80042313, u"writing what was open took too long", Known::everywhere, true},
    {0x80042314, u"writers were held for too long", Known::everywhere, true},
    {0x80042315, u"a writer failed unexpectedly"},
    {0x80042316, u"another snapshot is being made", Known::everywhere, true},
    {0x80042317, u"too many snapshots", Known::everywhere, true},
    {0x80042318, u"the writers can't be reached"},
    {0x80042319, u"a writer does not answer", Known::everywhere, true},
    {0x8004231A, u"the writer is known already"},
    {0x8004231B, u"no snapshots of this kind", Known::toComServices},
    {0x8004231D, u"the volume is in use", Known::toComServices, true},
    {0x8004231F, u"no room for the snapshot"},
    {0x80042320, u"no snapshot was taken in", Known::toComServices},
    {0x80042321, u"some snapshots were not taken in", Known::toComServices},
    {0x8004232F, u"not supported", Known::toComServices},
    {0x800423F0, u"the snapshot lacks a part of what belongs together"},
    {0x800423F1, u"the writer lacks memory or room", Known::everywhere, true},
    {0x800423F2, u"the writer took too long", Known::everywhere, true},
    {0x800423F3, u"the writer failed, but may not the next time", Known::everywhere, true},
    {0x800423F4, u"the writer failed"},
};

const HrRow* rowOf(HRESULT hr) {
    const auto row = std::ranges::find(hrRows, static_cast<std::uint32_t>(hr), &HrRow::code);
    return row == std::end(hrRows) ? nullptr : row;
}

std::u16string nameOf(HRESULT hr, bool comServices) {
    if (hr == S_OK) return u"no error";
    const HrRow* const row = rowOf(hr);
    if (row && (comServices || row->known == Known::everywhere)) return std::u16string(row->text);
    return formatText(u"unknown error %d(dec) %#8.8x", hr, static_cast<std::uint32_t>(hr));
}

// The first name stands for 1. An empty one has none.
std::u16string oneOf(std::initializer_list<std::u16string_view> names, std::uint32_t value) {
    const std::u16string_view name = value >= 1 && value <= names.size() ? names.begin()[value - 1] : u"";
    if (!name.empty()) return std::u16string(name);
    return formatText(u"Unknown '%d'", value);
}

}  // namespace

Rc vssFailed(std::string_view operation, std::u16string_view text, Rc rc, std::source_location where) {
    return failedStep(TR_VSS, operation, text, rc, where);
}

std::u16string vssHrName(HRESULT hr) {
    return nameOf(hr, false);
}
std::u16string vssComHrName(HRESULT hr) {
    return nameOf(hr, true);
}

Rc vssLogFailedHR(HRESULT hr, std::string_view caller, std::string_view operation) {
    if (hr == S_OK) return {};
    const HrRow* const row = rowOf(hr);
    const bool again = row && row->retryable;
    (void)errorLogWrite(formatText(u"%s: %s: %s", caller, operation, vssHrName(hr)));
    if (again) ZAR_TRACE(TR_VSS, "it's retryable error\n");
    return again ? rc::writersBusy : rc::writersFailedForGood;
}

void vssLogTraceHR(std::string_view callName, HRESULT hr) {
    static_cast<void>(vssFailed("vssLogTraceHR",
                                formatText(u"VSS[%s] failed with error '%s' hr=0X%08X", callName,
                                           vssComHrName(hr), static_cast<std::uint32_t>(hr)),
                                -1));
}

std::u16string vssBackupTypeName(std::uint32_t type) {
    return type == 0 ? u"Undefined"
                     : oneOf({u"Full", u"Incremental", u"Differential", u"Log", u"Copy", u"Other"}, type);
}
std::u16string vssUsageTypeName(std::uint32_t usage) {
    return oneOf({u"BootableSystemState", u"SystemService", u"UserData", u"Other"}, usage);
}
std::u16string vssSourceTypeName(std::uint32_t source) {
    return oneOf({u"TransactionDb", u"NonTransactionDb", u"Other"}, source);
}
std::u16string vssRestoreMethodName(std::uint32_t method) {
    return oneOf({u"RestoreIfNotThere", u"RestoreIfCanReplace", u"StopRestoreStart",
                  u"RestoreToAlternateLocation", u"RestoreAtReboot", u"", u"Custom"},
                 method);
}
std::u16string vssWriterRestoreName(std::uint32_t when) {
    return oneOf({u"RestoreNever", u"RestoreIfReplaceFails", u"RestoreAlways"}, when);
}
std::u16string vssComponentTypeName(std::uint32_t type) {
    return oneOf({u"Database", u"FileGroup"}, type);
}
std::u16string vssWriterStateName(std::uint32_t state) {
    static constexpr std::u16string_view names[] = {u"STABLE",
                                                    u"WAITING_FOR_FREEZE",
                                                    u"WAITING_FOR_THAW",
                                                    u"WAITING_FOR_POST_SNAPSHOT",
                                                    u"WAITING_FOR_BACKUP_COMPLETE",
                                                    u"FAILED_AT_IDENTIFY",
                                                    u"FAILED_AT_PREPARE_BACKUP",
                                                    u"FAILED_AT_PREPARE_SNAPSHOT",
                                                    u"FAILED_AT_FREEZE",
                                                    u"FAILED_AT_THAW",
                                                    u"FAILED_AT_POST_SNAPSHOT",
                                                    u"FAILED_AT_BACKUP_COMPLETE",
                                                    u"FAILED_AT_PRE_RESTORE",
                                                    u"FAILED_AT_POST_RESTORE",
                                                    u"FAILED_AT_BACKUPSHUTDOWN"};
    if (state < 1 || state > std::size(names)) return formatText(u"Unknown '%#8.8x'", state);
    return u"VSS_WS_" + std::u16string(names[state - 1]);
}
std::u16string_view vssWhenItFailed(std::uint32_t state) {
    static constexpr std::u16string_view texts[] = {u"when it was asked what it has",
                                                    u"before the backup",
                                                    u"before the snapshot",
                                                    u"before the snapshot",
                                                    u"after the snapshot",
                                                    u"after the snapshot",
                                                    u"after its files had been backed up",
                                                    u"before the restore",
                                                    u"after the restore",
                                                    u"at the end of the backup"};
    constexpr std::uint32_t first = 6;
    return state < first || state - first >= std::size(texts) ? u"at its work" : texts[state - first];
}
std::u16string vssFileRestoreStatusName(std::uint32_t status) {
    return status == 1 ? u"None" : status == 2 ? u"All" : status == 3 ? u"Failed" : u"Undefined";
}
std::u16string vssRestoreTargetName(std::uint32_t target) {
    return target == 1 ? u"Original" : target == 2 ? u"Alternate" : target == 3 ? u"Directed" : u"Undefined";
}
bool vssIsWriterWaiting(std::uint32_t state) {
    return state >= 2 && state <= 5;
}

std::u16string writerGuidToText(const GUID& id) {
    return u'{' + toUtf16(textOf(id)) + u'}';
}

Rc writerTextToGuid(std::u16string_view text, GUID& id) {
    return readGuid(toUtf8(text), id) ? rc::success : rc::invalidParameter;
}

}  // namespace zar
