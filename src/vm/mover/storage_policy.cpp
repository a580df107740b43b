#include "vm/mover/storage_policy.h"

#include <algorithm>
#include <chrono>

#include "backup/codes.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "base/trace/trace_flags.h"
#include "options/codes.h"
#include "options/policy/policy_object.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_matching.h"
#include "platform/text/letters.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/mover/codes.h"
#include "vm/mover/job_services.h"

namespace zar {
namespace {

// Who watches is told why not.
Rc checkClass(vmBackupData_t& backup, const PolicySetPtr& policy, const std::u16string& name,
              std::u16string_view source) {
    const MgmtClass* const found = psqGetMCByName(policy.get(), name);
    if (found && found->backup) return {};
    ZAR_TRACE(TR_VMBACK, "VmSetDATAndCTLMgmtClasses: %s '%s'.\n",
              found ? "No backup CG found for MC" : "there is no MC", name);
    if (const Rc rc = vmPostStatusMessage(backup, VmMessageKind::error, 9388, name, source); rc.failed())
        return rc;
    return found && source != u"INCLUDE.VM" ? rc::classWithoutGroup : rc::classUnusable;
}

// How it is called while it is sent.
fileSpec_t itemOf(const vmBackupData_t& backup) {
    return fmNewFileSpec(std::u16string_view(backup.fsName), u"", nlMsgTextW(7889));
}

Rc sendDocument(vmBackupData_t& backup, const VmObjectName& name, ByteView document,
                vmAPISendData::Sent& sent) {
    vmAPISendData& api = backup.api;
    const VmObjectName group{backup.fsName, name.hl, u'\\' + backup.vmName};
    return api.inTransaction([&] {
        Rc rc = api.openGroup({.step = vmAPISendData::GroupStep::add,
                               .name = group,
                               .kind = VmObjectKind::file,
                               .leader = backup.backupLeader()});
        if (rc.ok())
            rc = api.initSendData({.name = name, .mgmtClass = backup.dataMgmtClass, .size = document.size()});
        if (rc.failed()) return rc;
        rc = api.sendData(document);
        const Rc ended = api.termSendData(&sent);
        return rc.ok() ? ended : rc;
    });
}

}  // namespace

Rc VmSetDATAndCTLMgmtClasses(vmBackupData_t& backup) {
    const Options options = backup.session->options();
    const PolicySetPtr policy = backup.session->policy->psqGetPolicySet();
    if (!policy) return rc::systemError;
    backup.dataMgmtClass = folded(policy->defaultClassName);
    std::u16string_view source;
    const std::shared_ptr<const ieListAnchor> statements = backup.session->policy->rules()->statements;
    const ieEntry* const included = mxFindOptionEntry(*statements, u"\\\\\\\\" + backup.vmName, IeKind::vm,
                                                      MatchCase::ignore, IeMode::include);
    if (!backup.groupMgmtClass.empty()) {
        backup.dataMgmtClass = backup.groupMgmtClass;
        source = u"VAPPMC";
    } else if (included && !included->details().mgmtClass.empty()) {
        backup.dataMgmtClass = folded(included->details().mgmtClass);
        source = u"INCLUDE.VM";
    } else if (!options->vmMc.empty()) {
        backup.dataMgmtClass = folded(options->vmMc);
        source = u"VMMC";
    }
    if (const Rc rc = checkClass(backup, policy, backup.dataMgmtClass, source); rc.failed()) return rc;
    backup.ctlMgmtClass = options->vmCtlMc.empty() ? backup.dataMgmtClass : folded(options->vmCtlMc);
    if (!options->vmCtlMc.empty())
        if (const Rc rc = checkClass(backup, policy, backup.ctlMgmtClass, u"VMCTLMC"); rc.failed())
            return rc == rc::classUnusable ? rc::classWithoutGroup : rc;
    if (options->dirMc.empty() || psqGetMCByName(policy.get(), folded(options->dirMc))) return {};
    ZAR_TRACE(TR_VMBACK,
              "VmSetDATAndCTLMgmtClasses: The management class '%s' assigned to directories does not "
              "exist.\n",
              options->dirMc);
    return rc::dirClassUnknown;
}

Rc VmIsCompressionEnabled(vmBackupData_t& backup) {
    const Options options = backup.session->options();
    const bool isForControl =
        options->deduplication && (options->vmSkipCtlCompression ||
                                   backup.api.checkDeduplicationForCtl(backup.ctlMgmtClass, false).ok());
    if (!isForControl)
        ZAR_TRACE(TR_VMBACK,
                  "VmIsCompressionEnabled Compression specified, but won't be enabled for the Virtual "
                  "Machine Control files backup.\n");
    if (!options->compression) return {};
    return options->deduplication ? backup.api.checkDeduplicationForData(backup.dataMgmtClass) : rc::refused;
}

// --- Description ---

Rc VmSendOVF(vmBackupData_t& backup) {
    using Clock = std::chrono::steady_clock;
    std::vector<std::uint8_t> document;
    if (const Rc rc = backup.host.ovfPutConfiguration(document); rc.failed() || document.empty())
        return failedStep(TR_VMBACK, "VmSendOVF", u"ovfPutConfiguration failed", rc.ok() ? rc::refused : rc);
    const VmObjectName name{backup.fsName, backup.snapshot.hl(), u'\\' + backup.vmName + u".ovf"};
    const fileSpec_t item = itemOf(backup);
    if (const Rc rc = backup.host.objectBegins(item, document.size()); rc.failed()) return rc;
    const Clock::time_point begin = Clock::now();
    vmAPISendData::Sent sent;
    if (const Rc rc = sendDocument(backup, name, document, sent); rc.failed()) return rc;
    VmUpdateFinalStats(backup, sent);
    const std::chrono::duration<double> time = Clock::now() - begin;
    if (const Rc rc = backup.host.objectGoesOn(document.size(), time.count()); rc.failed()) return rc;

    std::uint64_t size = 0;
    if (const Rc rc = backup.host.VmSendNvram(backup, size); rc.failed())
        ZAR_TRACE(TR_VMBACK, "vmSendOVF(): Error returned from VmSendNvram. continue anyway. rc  = %d\n", rc);
    else if (size != 0)
        if (const Rc told = backup.host.objectGoesOn(size, 0); told.failed()) return told;
    return backup.host.objectIsDone(item);
}

// --- Counts ---

Rc VmSendViaFileAndUpdateFinalStats(vmBackupData_t& backup, const LocalFileObject& object,
                                    std::uint64_t& bytesSent) {
    vmAPISendData::Sent sent;
    const Rc rc = vmSendViaFile(backup.api, object, sent);
    VmUpdateFinalStats(backup, sent);
    bytesSent = sent.bytes;
    return rc;
}

void VmUpdateFinalStats(vmBackupData_t& backup, const vmAPISendData::Sent& sent) {
    const std::lock_guard lock(backup.statsMutex);
    VmFinalStats& stats = backup.stats;
    stats.processed += sent.bytes;
    stats.lanFree += sent.lanFreeBytes;
    if (!sent.deduplicated) {
        stats.transferred += sent.bytes;
        return;
    }
    stats.dedupUsed = true;
    stats.dedupExamined += sent.bytes;
    stats.afterDedup += sent.dedupBytes;
    stats.afterCompression += sent.compressedBytes;
    stats.transferred += sent.compressed ? sent.compressedBytes : sent.dedupBytes;
}

void VmResetFinalStats(vmBackupData_t& backup) {
    const std::lock_guard lock(backup.statsMutex);
    backup.stats = {};
}

Rc VmDespiteLostChunks(vmBackupData_t& backup, const std::function<Rc()>& attempt) {
    const std::int32_t limit =
        testFlag(TEST_VMBACKUP_DEDUP_RETRIES) ? testFlagNumber(TEST_VMBACKUP_DEDUP_RETRIES) : 1;
    backup.losesChunkForTest = testFlag(TEST_VMBACKUP_FORCE_INVALID_CHUNK_REF);
    Rc rc = attempt();
    for (std::int32_t tries = 1; rc == rc::dedupRefused && tries <= limit; ++tries) {
        const bool isLast = tries == limit;
        VmResetFinalStats(backup);
        if (isLast) {
            (void)backup.api.endSession();
            backup.sessionOptions = u"-DEDUPLICATION=NO";  // of all that are opened from now on
            rc = VmStartAPISession(backup.session, backup.api,
                                   {.disableDedup = true, .application = backup.application()});
            if (rc.failed()) return rc;
        }
        rc = vmPostStatusMessage(backup, VmMessageKind::warning,
                                 isLast ? MessageNumber(9389) : MessageNumber(9390), backup.vmName, tries);
        if (rc.ok()) rc = attempt();
    }
    return rc;
}

}  // namespace zar
