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
    std::u16string_view name;
    Known known = Known::everywhere;
    bool retryable = false;
};
constexpr HrRow hrRows[] = {
    {0x00000001, u"S_FALSE", Known::toComServices},
    {0x80004001, u"E_NOTIMPL", Known::toComServices},
    {0x8000FFFF, u"E_UNEXPECTED", Known::everywhere, true},
    {0x80010119, u"RPC_E_TOO_LATE"},
    {0x8001011A, u"RPC_E_NO_GOOD_SECURITY_PACKAGES"},
    {0x80070005, u"E_ACCESSDENIED"},
    {0x8007000E, u"E_OUTOFMEMORY"},
    {0x80070057, u"E_INVALIDARG"},
    {0x00042309, u"VSS_S_ASYNC_PENDING"},
    {0x0004230A, u"VSS_S_ASYNC_FINISHED"},
    {0x0004230B, u"VSS_S_ASYNC_CANCELLED"},
    {0x00042321, u"VSS_S_SOME_SNAPSHOTS_NOT_IMPORTED", Known::toComServices},
    {0x80042301, u"VSS_E_BAD_STATE"},
    {0x80042303, u"VSS_E_PROVIDER_ALREADY_REGISTERED"},
    {0x80042304, u"VSS_E_PROVIDER_NOT_REGISTERED"},
    {0x80042306, u"VSS_E_PROVIDER_VETO", Known::everywhere, true},
    {0x80042307, u"VSS_E_PROVIDER_IN_USE", Known::everywhere, true},
    {0x80042308, u"VSS_E_OBJECT_NOT_FOUND"},
    {0x8004230C, u"VSS_E_VOLUME_NOT_SUPPORTED"},
    {0x8004230D, u"VSS_E_OBJECT_ALREADY_EXISTS"},
    {0x8004230E, u"VSS_E_VOLUME_NOT_SUPPORTED_BY_PROVIDER"},
    {0x8004230F, u"VSS_E_UNEXPECTED_PROVIDER_ERROR", Known::everywhere, true},
    {0x80042310, u"VSS_E_CORRUPT_XML_DOCUMENT"},
    {0x80042311, u"VSS_E_INVALID_XML_DOCUMENT"},
    {0x80042312, u"VSS_E_MAXIMUM_NUMBER_OF_VOLUMES_REACHED", Known::everywhere, true},
    {0x80042313, u"VSS_E_FLUSH_WRITES_TIMEOUT", Known::everywhere, true},
    {0x80042314, u"VSS_E_HOLD_WRITES_TIMEOUT", Known::everywhere, true},
    {0x80042315, u"VSS_E_UNEXPECTED_WRITER_ERROR"},
    {0x80042316, u"VSS_E_SNAPSHOT_SET_IN_PROGRESS", Known::everywhere, true},
    {0x80042317, u"VSS_E_MAXIMUM_NUMBER_OF_SNAPSHOTS_REACHED", Known::everywhere, true},
    {0x80042318, u"VSS_E_WRITER_INFRASTRUCTURE"},
    {0x80042319, u"VSS_E_WRITER_NOT_RESPONDING", Known::everywhere, true},
    {0x8004231A, u"VSS_E_WRITER_ALREADY_SUBSCRIBED"},
    {0x8004231B, u"VSS_E_UNSUPPORTED_CONTEXT", Known::toComServices},
    {0x8004231D, u"VSS_E_VOLUME_IN_USE", Known::toComServices, true},
    {0x8004231F, u"VSS_E_INSUFFICIENT_STORAGE"},
    {0x80042320, u"VSS_E_NO_SNAPSHOTS_IMPORTED", Known::toComServices},
    {0x80042321, u"VSS_E_SOME_SNAPSHOTS_NOT_IMPORTED", Known::toComServices},
    {0x8004232F, u"VSS_E_NOT_SUPPORTED", Known::toComServices},
    {0x800423F0, u"VSS_E_WRITERERROR_INCONSISTENTSNAPSHOT"},
    {0x800423F1, u"VSS_E_WRITERERROR_OUTOFRESOURCES", Known::everywhere, true},
    {0x800423F2, u"VSS_E_WRITERERROR_TIMEOUT", Known::everywhere, true},
    {0x800423F3, u"VSS_E_WRITERERROR_RETRYABLE", Known::everywhere, true},
    {0x800423F4, u"VSS_E_WRITERERROR_NONRETRYABLE"},
};

const HrRow* rowOf(HRESULT hr) {
    const auto row = std::ranges::find(hrRows, static_cast<std::uint32_t>(hr), &HrRow::code);
    return row == std::end(hrRows) ? nullptr : row;
}

std::u16string nameOf(HRESULT hr, bool comServices) {
    if (hr == S_OK) return u"no error";
    const HrRow* const row = rowOf(hr);
    if (row && (comServices || row->known == Known::everywhere)) return std::u16string(row->name);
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
    (void)errorLogWrite(formatText(again ? u"%s: %s failed with hr=%s" : u"%s: %s() failed with hr=%s",
                                   caller, operation, vssHrName(hr)));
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
