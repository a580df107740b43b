// How the objects of a machine's backup are stored: their management classes, and whether they are compressed
// or deduplicated; the machine's description; and the counts of what was sent.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "base/rc.h"
#include "vm/mover/backup_context.h"
#include "vm/mover/local_file_object.h"

namespace zar {

// From INCLUDE.VM, VMMC or the policy; that of control files from VMCTLMC. rc::classUnusable and
// rc::classWithoutGroup for a class that does not exist or holds no backups; who watches has been told.
Rc VmSetDATAndCTLMgmtClasses(vmBackupData_t& backup);

// Not 0: the data goes uncompressed although COMPRESSION is on. Only together with DEDUPLICATION, and where
// the class wants that, data is compressed: else its parts could not be read by themselves.
Rc VmIsCompressionEnabled(vmBackupData_t& backup);

// The descriptor, and the variables of the firmware behind it.
Rc VmSendOVF(vmBackupData_t& backup);

Rc VmSendViaFileAndUpdateFinalStats(vmBackupData_t& backup, const LocalFileObject& object,
                                    std::uint64_t& bytesSent);
void VmUpdateFinalStats(vmBackupData_t& backup, const vmAPISendData::Sent& sent);
void VmResetFinalStats(vmBackupData_t& backup);

// A server that has lost what a machine's chunks rest on gets them again: as often as the test flag
// VMBACKUP_DEDUP_RETRIES says, or once; the last time without deduplication. Answers rc::dedupRefused only
// when that did not help.
Rc VmDespiteLostChunks(vmBackupData_t& backup, const std::function<Rc()>& attempt);

}  // namespace zar
