// What HyperVApi changes at the host, how it waits for that, and the state of the last backup.
#include <algorithm>
#include <iterator>
#include <thread>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "vm/described/codes.h"
#include "vm/described/folder_host.h"
#include "vm/described/hyperv_api.h"

namespace zar {
namespace {

constexpr std::uint32_t jobStarted = 4096;

// State 7 is the one that finish() accepts as success, but the others here end the wait as well.
// Any other state keeps WaitForJob() waiting.
bool isFinished(std::uint32_t jobState) {
    return (jobState >= 7 && jobState <= 10) || jobState == 32768;
}

// Settings whose type cannot be read count as no recovery snapshot.
bool isRecovery(const ManagementObject& settings) {
    std::u16string type;
    return WMIProperty::GetProperty(settings, u"VirtualSystemType", type).ok() &&
           StriCmp(type, recoveryType) == 0;
}

}  // namespace

// Serves both a method's ReturnValue and a job's ErrorCode. 32775 gives rc::wrongMachineState; a
// code without a row, such as 2, gives rc::refused. 4096 has no row either, so finish() must sort
// it out before it asks here.
Rc HyperVApi::TranslateJobErrorCode(std::uint32_t code) {
    constexpr struct {
        std::uint32_t code;
        Rc rc;
    } rows[] = {
        {0, rc::success},
        {1, rc::notOffered},
        {3, rc::timedOut},
        {4, rc::invalidParameter},
        {32769, rc::managementRefused},
        {32770, rc::notOffered},
        {32771, rc::unmappedError},
        {32772, rc::timedOut},
        {32773, rc::invalidParameter},
        {32774, rc::managementBusy},
        {32775, rc::wrongMachineState},
        {32776, rc::wrongDataType},
        {32777, rc::managementAway},
        {32778, rc::noMemory},
        {32779, rc::dbCannotOpen},
    };
    const auto* const row = std::ranges::find(rows, code, [](const auto& each) { return each.code; });
    return row == std::end(rows) ? rc::refused : row->rc;
}

// Success says only that the job is over, not that it went well; finish() looks at that. An answer
// without a job path gives rc::jobRunsOn at once.
Rc HyperVApi::WaitForJob(const ManagementObject& answer) {
    std::u16string path;
    if (WMIProperty::GetProperty(answer, u"Job", path).failed()) return rc::jobRunsOn;
    // The object is fetched anew for each look, because JobState in one fetched earlier does not
    // move on. A failed read counts as not finished, so it costs another pause and does not end
    // the wait.
    const auto ends = [&] {
        ManagementRef job;
        std::uint32_t state = 0;
        return GetObject(path, job).ok() && WMIProperty::GetProperty(*job, u"JobState", state).ok() &&
               isFinished(state);
    };
    const auto pause = [&](std::chrono::milliseconds time) {
        if (sleep)
            sleep(time);
        else
            std::this_thread::sleep_for(time);
    };
    if (ends()) return {};
    auto time = waits.first;
    // The pauses grow first: with a first one of 100 ms, a factor of 2 and three growing ones they
    // would be 100, 200 and 400 ms.
    for (std::uint32_t i = 0; i < waits.growing; ++i, time *= waits.factor) {
        pause(time);
        if (ends()) return {};
    }
    // After them come even pauses. An interval of zero leaves this phase out, which would
    // otherwise ask again and again without a rest.
    for (std::uint32_t i = 0; i < waits.polls && waits.interval.count(); ++i) {
        pause(waits.interval);
        if (ends()) return {};
    }
    ZAR_TRACE(TR_WMI, "the job %s runs on\n", path);
    return rc::jobRunsOn;
}

// What a method answers, or the job that it has begun. A job that somebody has ended has failed.
Rc HyperVApi::finish(std::string_view what, const ManagementObject& answer) {
    constexpr std::uint32_t completed = 7;
    std::uint32_t code = 0, state = 0;
    if (const Rc rc = WMIProperty::GetProperty(answer, u"ReturnValue", code); rc.failed()) return rc;
    // Without a job the answer is final: 0 is success, 32774 is rc::managementBusy.
    if (code != jobStarted) return TranslateJobErrorCode(code);
    if (const Rc rc = WaitForJob(answer); rc.failed()) return rc;
    std::u16string path;
    ManagementRef job;
    if (const Rc rc = WMIProperty::GetProperty(answer, u"Job", path); rc.failed()) return rc;
    if (const Rc rc = GetObject(path, job); rc.failed()) return rc;
    if (const Rc rc = WMIProperty::GetProperty(*job, u"ErrorCode", code); rc.failed()) return rc;
    if (const Rc rc = WMIProperty::GetProperty(*job, u"JobState", state); rc.failed()) return rc;
    Rc rc = TranslateJobErrorCode(code);
    // The error code goes first, as it says more. State 10 with error 32778 gives rc::noMemory;
    // state 8 with error 0 would look like success without this check and gives rc::refused.
    if (rc.ok() && state != completed) rc = rc::refused;
    if (rc.failed()) {
        ZAR_TRACE(TR_WMI, "%s ended with state %u, error %u\n", what, state, code);
        static_cast<void>(TraceErrorObjectsOfJob(path));
    }
    return rc;
}

// Asks the job for its errors, which come as XML texts, and cuts the first Message value out of
// each by plain text search. If the method or its answer fails, the list is empty.
std::vector<std::u16string> HyperVApi::TraceErrorObjectsOfJob(std::u16string_view jobPath) {
    constexpr std::u16string_view begin = u"<PROPERTY NAME=\"Message\" TYPE=\"string\"><VALUE>",
                                  end = u"</VALUE>";
    std::vector<std::u16string> texts, messages;
    ManagementObject out;
    if (ExecuteMethod(jobPath, u"GetErrorEx", {}, out).failed() ||
        WMIProperty::GetProperty(out, u"Errors", texts).failed())
        return {};
    for (const std::u16string& text : texts) {
        ZAR_TRACE(TR_WMI, "Error object says: \n%s\n", text);
        const std::size_t from = text.find(begin);
        if (from == text.npos) continue;
        const std::size_t to = text.find(end, from + begin.size());
        // The opening text is 46 characters long: found at 100, with the closing tag at 160, it
        // leaves the 14 characters from 146 on as the message.
        if (to != text.npos) messages.push_back(text.substr(from + begin.size(), to - from - begin.size()));
    }
    return messages;
}

// Hands the settings object to the first management service under the given parameter name and
// waits in finish() for the job, if one starts.
Rc HyperVApi::changeSettings(const ManagementRef& settings, std::u16string_view method,
                             std::u16string_view parameter) {
    std::vector<ManagementRef> services;
    if (const Rc rc = EnumerateObjectsOfClass(u"Msvm_VirtualSystemManagementService", services); rc.failed())
        return rc;
    if (services.empty()) return rc::managedObjectMissing;
    ManagementObject in, out;
    in.properties[std::u16string(parameter)] = settings;
    const Rc rc = ExecuteMethod(services.front()->path, method, in, out);
    return rc.ok() ? finish(toUtf8(method), out) : rc;
}

Rc HyperVApi::ModifyVirtualMachine(const WMIVM& machine) {
    if (machine.WMISystemPath.empty() || machine.WMISettingsPath.empty()) return rc::invalidParameter;
    if (hostVersion == HyperVHost::beforeServer2012) return rc::cannotTrackChanges;
    ManagementRef settings;
    if (GetObject(machine.WMISettingsPath, settings).failed()) return rc::machineNotListed;
    std::u16string name;
    std::uint16_t incremental = 0;
    // A failed read leaves the empty name or 0, which are then compared like real values.
    static_cast<void>(WMIProperty::GetProperty(*settings, u"ElementName", name));
    static_cast<void>(WMIProperty::GetProperty(*settings, u"IncrementalBackupEnabled", incremental));
    if (name == machine.vssCaption && (incremental != 0) == machine.IncrementalOn) return {};
    FirstFailure failure;
    failure.note(WMIProperty::PutProperty(*settings, u"ElementName", machine.vssCaption));
    failure.note(WMIProperty::PutProperty(*settings, u"IncrementalBackupEnabled",
                                          std::uint64_t{machine.IncrementalOn}));
    return failure.result().ok() ? changeSettings(settings) : failure.result();
}

Rc HyperVApi::powerOnVM(const WMIVM& machine, std::uint16_t requestedState) {
    constexpr std::uint16_t on = 2;
    if (machine.WMISystemPath.empty()) return rc::invalidParameter;
    // A planned machine is not asked to start, and that counts as success. Other states are
    // requested for it as for any machine.
    if (requestedState == on &&
        machine.WMISystemPath.find(u"Msvm_PlannedComputerSystem") != std::u16string::npos)
        return {};
    ManagementObject in, out;
    in.properties[u"RequestedState"] = std::uint64_t{requestedState};
    const Rc rc = ExecuteMethod(machine.WMISystemPath, u"RequestStateChange", in, out);
    return rc.ok() ? finish("RequestStateChange", out) : rc;
}

// Falls back on the machine's current settings if there is no recovery snapshot. GetBackupDisks()
// recognises that case by comparing the paths.
Rc HyperVApi::GetMostRecentRecoverySnapshot(const WMIVM& machine, ManagementRef& snapshot) {
    std::vector<ManagementRef> all;
    if (const Rc rc = AssociationQuery(machine.WMISystemPath, u"Msvm_SnapshotOfVirtualSystem",
                                       u"Msvm_VirtualSystemSettingData", all);
        rc.failed())
        return rc;
    dsDate newest;
    snapshot.reset();
    for (const ManagementRef& each : all) {
        std::u16string text;
        dsDate time;
        // Snapshots without a readable time are passed over; of two with the same time the first
        // stays.
        if (isRecovery(*each) && WMIProperty::GetProperty(*each, u"CreationTime", text).ok() &&
            psConvertUTCTimeStringToGMT(text, time).ok() && time > newest) {
            newest = time;
            snapshot = each;
        }
    }
    return snapshot ? rc::success : GetObject(machine.WMISettingsPath, snapshot);
}

bool HyperVApi::IsRecoverySnapshotCurrentSettings(const WMIVM& machine, const ManagementObject& snapshot) {
    return !machine.WMISettingsPath.empty() && StriCmp(snapshot.path, machine.WMISettingsPath) == 0;
}

// Follows Parent from the current settings upwards in search of a recovery snapshot. True if the
// line ends, cannot be read or runs for 1000 steps without one; false if the machine has no
// recovery snapshot at all or its snapshots cannot be listed.
bool HyperVApi::IsCurrentSettingsOffBackupBranch(const WMIVM& machine) {
    std::vector<ManagementRef> snapshots;
    if (AssociationQuery(machine.WMISystemPath, u"Msvm_SnapshotOfVirtualSystem", {}, snapshots).failed() ||
        std::ranges::none_of(snapshots, [](const ManagementRef& each) { return isRecovery(*each); }))
        return false;
    constexpr int mostAncestors = 1000;  // a line that comes back to itself ends, too
    std::u16string path = machine.WMISettingsPath;
    for (int i = 0; i < mostAncestors && !path.empty(); ++i) {
        ManagementRef settings;
        if (GetObject(path, settings).failed()) return true;
        if (isRecovery(*settings)) return false;
        // Cleared first, so that a missing Parent ends the loop and does not fetch the same
        // settings again.
        path.clear();
        static_cast<void>(WMIProperty::GetProperty(*settings, u"Parent", path));
    }
    return true;
}

}  // namespace zar
