// What people and logs read of shadow copies: results, states and kinds by their names, and how a
// failed step is told.
#pragma once

#include <source_location>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "platform/snapshots/shadow_copies.h"

namespace zar {

// Logs and traces that a step failed, and answers its code. An operation is called as it stands in
// the code: "VssRequestor::queryWriters".
Rc vssFailed(std::string_view operation, std::u16string_view text, Rc rc,
             std::source_location where = std::source_location::current());

std::u16string vssHrName(HRESULT hr);     // "VSS_E_BAD_STATE"; 0 is "no error"
std::u16string vssComHrName(HRESULT hr);  // knows a few more
// Logs a call that did not answer S_OK. 0, rc::writersBusy, or else rc::writersFailedForGood.
Rc vssLogFailedHR(HRESULT hr, std::string_view caller, std::string_view operation);
void vssLogTraceHR(std::string_view callName, HRESULT hr);

std::u16string vssBackupTypeName(std::uint32_t type);
std::u16string vssUsageTypeName(std::uint32_t usage);
std::u16string vssSourceTypeName(std::uint32_t source);
std::u16string vssRestoreMethodName(std::uint32_t method);
std::u16string vssWriterRestoreName(std::uint32_t when);
std::u16string vssComponentTypeName(std::uint32_t type);
std::u16string vssWriterStateName(std::uint32_t state);
std::u16string_view vssWhenItFailed(std::uint32_t state);  // "before the snapshot", for people
std::u16string vssFileRestoreStatusName(std::uint32_t status);
std::u16string vssRestoreTargetName(std::uint32_t target);
bool vssIsWriterWaiting(std::uint32_t state);

// "{b5946137-7b9f-4925-af80-51abd60b20d5}", and back: rc::invalidParameter for another text.
std::u16string writerGuidToText(const GUID& id);
Rc writerTextToGuid(std::u16string_view text, GUID& id);

}  // namespace zar
