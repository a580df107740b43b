/*
 * Asks the volume shadow copy service for its writers and their states, and turns the answers into
 * sorted query entries, names of system writers and return codes. gatherWriters fetches the
 * metadata once and keeps it in gathered_, from which queryWriters and VssQuerySystemWriters work,
 * while writerStatus goes back to the service on each call. checkWriterStatus holds the states
 * against state_ and counts only writers found in writers_, which RegisterWriter fills. Both
 * gatherWriters and writerStatus need backupComponents_ to be set and refuse with
 * rc::invalidParameter otherwise.
 */
#include <algorithm>
#include <iterator>
#include <tuple>
#include <unordered_map>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "platform/text/text.h"
#include "platform/volumes/volumes.h"
#include "snapshot/codes.h"
#include "sysstate/codes.h"
#include "system/machine/writer_names.h"
#include "vss/codes.h"
#include "vss/requestor.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

// Lies above the values of VSS_USAGE_TYPE, which end at 4, so the drives sort behind the writers.
constexpr std::uint8_t driveUsage = 9;

// A writer that clmWriterByName does not know keeps its own name.
std::u16string sysObjNameOf(std::u16string_view writer) {
    const SystemWriter* const known = clmWriterByName(writer);
    return std::u16string(known ? known->keyword : writer);
}

// For the two nodes of the system state tree that no writer reports. ancestryLevel counts from 1
// and displayLevel from 0: Bootable, with ancestryLevel 2, is shown at level 1.
vssQueryEntry entryOf(const vssCompInfo& component) {
    vssQueryEntry entry;
    entry.usageType = component.usage;
    entry.writerName = component.writerName;
    entry.componentName = component.componentName;
    entry.componentCaption = component.componentCaption;
    entry.logicalPath = entry.fullPath = component.componentFullPath;
    entry.selectable = entry.topLevel = true;
    entry.displayLevel = static_cast<std::uint8_t>(component.ancestryLevel - 1);
    return entry;
}

// index is the component's place in the writer's full list, skipped components included, because
// for the system state index 0 has a place of its own.
vssQueryEntry entryOf(const IVssExamineWriterMetadata& writer, const VSS_COMPONENTINFO& info,
                      std::size_t index) {
    vssQueryEntry entry;
    entry.usageType = writer.writerName == writerName::msde ? VSS_UT_USERDATA : writer.usage;
    entry.writerName = changeKRVTestWriterName(writer.writerName);
    entry.componentName = info.componentName;
    entry.componentCaption = info.caption;
    // Cuts the caption up to its first backslash, so "host\vm1" becomes "vm1". Without a backslash
    // find gives npos, npos + 1 wraps to 0 and nothing is erased.
    if (writer.writerName == writerName::hyperV)
        entry.componentCaption.erase(0, info.caption.find(u'\\') + 1);
    entry.logicalPath = info.logicalPath;
    entry.selectable = info.selectable;
    entry.displayLevel = 1;
    entry.sysObjName = sysObjNameOf(writer.writerName);
    // Both usages come out as bootable system state, since systemStatePlace returns that for
    // either, and so they sort into one tree. Only a bootable writer takes its level from the
    // place: index 0 normally has level 3 and is shown at 2, later ones at 3. Components of
    // services stay at 1.
    if (writer.usage == VSS_UT_BOOTABLESYSTEMSTATE || writer.usage == VSS_UT_SYSTEMSERVICE) {
        const SystemStatePlace place = systemStatePlace(writer.usage, index, writer.writerName);
        if (writer.usage == VSS_UT_BOOTABLESYSTEMSTATE)
            entry.displayLevel = static_cast<std::uint8_t>(place.level - 1);
        entry.usageType = place.usage;
        entry.logicalPath = place.logicalPath;
        entry.selectable = false;
        entry.topLevel = index == 0;
    }
    // "a\b" and "c" give "a\b\c"; with an empty logical path the name stands alone, without a
    // leading backslash.
    entry.fullPath = entry.logicalPath + (entry.logicalPath.empty() ? u"" : u"\\") + entry.componentName;
    for (const auto* const files : {&info.files, &info.databaseFiles, &info.logFiles})
        entry.files.insert(entry.files.end(), files->begin(), files->end());
    return entry;
}

// Sorts by usage, then writer number, then path. The number counts as 0 for the bootable system
// state, so that components of different writers mix into one tree by path. false sorts before
// true, hence the negated wholeWriter puts the entry of a whole writer first.
bool compareQueryEntries(const vssQueryEntry& a, const vssQueryEntry& b) {
    const auto place = [](const vssQueryEntry& entry) {
        return std::tuple(entry.usageType,
                          entry.usageType == VSS_UT_BOOTABLESYSTEMSTATE ? 0 : entry.writerSeq,
                          !entry.wholeWriter, std::u16string_view(entry.fullPath));
    };
    return place(a) < place(b);
}

// A component that lies in another one's tree stands below it.
void nest(std::vector<vssQueryEntry>& entries) {
    // The keys are views into the fullPath of the entries, so the vector must not grow or be
    // reordered while this runs. The order of compareQueryEntries is needed too: a path sorts
    // before the longer ones that begin with it, so a holder is in the map before its parts come
    // up.
    std::unordered_map<std::u16string_view, std::uint8_t> levels;  // of one writer's paths
    for (vssQueryEntry& entry : entries) {
        if (entry.usageType != VSS_UT_USERDATA) continue;
        if (entry.wholeWriter) {
            levels.clear();
            continue;
        }
        // Goes up from the nearest parent: for "a\b\c" it tries "a\b", then "a". If only "a" is
        // listed, at level 1, the entry gets level 2, as steps without an entry do not count.
        for (std::u16string_view path = entry.fullPath; path.rfind(u'\\') != npos;) {
            path = path.substr(0, path.rfind(u'\\'));
            if (const auto holder = levels.find(path); holder != levels.end()) {
                // Held at 255, the largest value of the level's type; one more would wrap to 0.
                entry.displayLevel = static_cast<std::uint8_t>(std::min(holder->second + 1, 255));
                break;
            }
        }
        // emplace keeps the first level when the same path comes twice.
        levels.emplace(entry.fullPath, entry.displayLevel);
    }
}

// Lists the fixed drives from C on. number goes on from the last writer, so the drives stay in the
// order of their letters after the sort.
void addDrives(std::vector<vssQueryEntry>& entries, std::uint32_t& number) {
    for (char16_t letter = u'C'; letter <= u'Z'; ++letter) {
        const std::u16string root = std::u16string{letter} + u":\\";
        if (GetDriveTypeW(root.c_str()) != DRIVE_FIXED) continue;
        vssQueryEntry& entry = entries.emplace_back();
        entry.usageType = driveUsage;
        entry.writerName = root;
        entry.componentName = u"*";
        entry.componentCaption = u"logical drive";
        entry.logicalPath = u"none";
        entry.selectable = true;
        entry.writerSeq = ++number;
    }
}

// The enumeration has its failed states at the end, from VSS_WS_FAILED_AT_IDENTIFY on, so one
// comparison covers them.
bool isSound(const VssWriterStatus& one) {
    return one.failure == S_OK && one.state < VSS_WS_FAILED_AT_IDENTIFY;
}

}  // namespace

// True for a writer that is still in a waiting state when it should be past it. The waiting states
// lie side by side in the enumeration, hence the range check. Waiting for the backup to complete
// is normal during backup, restore and after the snapshot: in snapshotTaken
// VSS_WS_WAITING_FOR_THAW gives true, VSS_WS_WAITING_FOR_BACKUP_COMPLETE false.
bool vssStillWaits(VSS_WRITER_STATE writer, RequestorState state) {
    if (writer < VSS_WS_WAITING_FOR_FREEZE || writer > VSS_WS_WAITING_FOR_BACKUP_COMPLETE) return false;
    using enum RequestorState;
    const bool goesOn = state == backup || state == restore || state == snapshotTaken;
    return state != writersExamined && !(goesOn && writer == VSS_WS_WAITING_FOR_BACKUP_COMPLETE);
}

// After one success, later calls copy the list from gathered_ and do not ask the service again. A
// failure leaves both gathered_ and writers as they were, so the next call starts over.
Rc VssRequestor::gatherWriters(std::vector<WriterMetadataPtr>& writers) {
    constexpr std::string_view own = "VssRequestor::gatherWriters";
    const auto failed = [&](const char16_t* text, HRESULT hr) {
        return vssFailed(own, formatText(text, vssHrName(hr)), rc::writersNotAsked);
    };
    if (!backupComponents_) return rc::invalidParameter;
    if (!gathered_) {
        VssAsyncPtr async;
        // The gathering is asynchronous: S_OK tells that it has begun, and QueryStatus how it
        // ended. The count can be asked for only after that.
        if (const HRESULT hr = backupComponents_->GatherWriterMetadata(async); hr != S_OK)
            return failed(u"GatherWriterMetadata() returned %s", hr);
        if (QueryStatus(async, own).failed()) return rc::writersNotAsked;
        std::uint32_t count = 0;
        if (const HRESULT hr = backupComponents_->GetWriterMetadataCount(count); hr < 0)
            return failed(u"GatherWriterMetadataCount() returned %s", hr);
        // Collected aside and moved at the end, so that a failure halfway leaves no partial list
        // in gathered_.
        std::vector<WriterMetadataPtr> all(count);
        for (std::uint32_t i = 0; i < count; ++i)
            if (const HRESULT hr = backupComponents_->GetWriterMetadata(i, all[i]); hr != S_OK)
                return failed(u"GetWriterMetadata() returned %s", hr);
        gathered_ = std::move(all);
    }
    writers = *gathered_;
    return {};
}

// An empty writerName asks for all writers; otherwise "SystemState" and "Bootable" are valid names
// as well. New entries are appended, but sorting, nesting and request strings cover the whole
// vector, so entries passed in take part too.
Rc VssRequestor::queryWriters(std::vector<vssQueryEntry>& entries, std::u16string_view writerName,
                              bool ignoreExcludeOptions) {
    std::vector<WriterMetadataPtr> writers;
    if (const Rc rc = gatherWriters(writers); rc.failed()) return rc;
    const auto isWanted = [&](std::u16string_view name) {
        return writerName.empty() || StriCmp(name, writerName) == 0;
    };
    std::uint32_t number = 0;
    for (const WriterMetadataPtr& writer : writers) {
        // It says something else of itself.
        const bool isDatabases = writer->writerName == writerName::msde;
        const auto usage = isDatabases ? VSS_UT_USERDATA : writer->usage;
        WriterQuestion question{.pass = WriterPass::gathering,
                                .writer = writer->writerName,
                                .usage = usage,
                                .backupType = backupType_,
                                .ignoreExcludeOptions = ignoreExcludeOptions};
        // question has no component yet, so this judges the writer as a whole. The loop below sets
        // the component and asks again for each one.
        if (!isWanted(writer->writerName) || writer->components.empty() || bSkipVssWriter(question)) continue;
        // An entry that stands for all of the writer's components. Its number is one below the
        // number they share: if this is the first writer listed, it gets 1 and its components 2,
        // which puts it before them for nest. The msde writer has no such entry.
        if (usage == VSS_UT_USERDATA && !isDatabases) {
            vssQueryEntry& whole = entries.emplace_back();
            whole.usageType = VSS_UT_USERDATA;
            whole.writerName = changeKRVTestWriterName(writer->writerName);
            whole.componentName = u"*";
            whole.componentCaption = u"VSS Writer";
            whole.wholeWriter = true;
            whole.writerSeq = ++number;
        }
        ++number;
        for (std::size_t i = 0; i < writer->components.size(); ++i) {
            question.component = &writer->components[i];
            if (bSkipVssWriter(question) ||
                bSkipVssWritersComponent(question.pass, backupType_, writer->writerName,
                                         writer->components[i]))
                continue;
            entries.push_back(entryOf(*writer, writer->components[i], i));
            entries.back().writerSeq = number;
        }
    }
    // Their place comes from the sort, not from being added here: "Top\SystemState" is the
    // beginning of every path in that tree and so goes ahead of them.
    if (isWanted(u"SystemState")) entries.push_back(entryOf(CreateSystemStateComponent()));
    if (isWanted(u"Bootable")) {
        entries.push_back(entryOf(CreateBootableSystemComponent()));
        entries.back().sysObjName = u"BOOTABLE";
    }
    if (testFlag(TEST_VSSLOCALVOLUMES)) addDrives(entries, number);
    // Entries that compare equal keep the order in which they were added. nest depends on this
    // sort and must follow it.
    std::ranges::stable_sort(entries, compareQueryEntries);
    nest(entries);
    // A drive gives "9|C:\|*|none". ComponentRequest::read takes such a text apart again.
    for (vssQueryEntry& entry : entries)
        entry.requestString = ComponentRequest{
            static_cast<VSS_USAGE_TYPE>(entry.usageType),
            entry.writerName,
            entry.componentName,
            entry.logicalPath,
            {}}.text();
    return {};
}

// Appends to found. For excludedFiles it takes the excluded files of every writer, with no
// selection; for the rest, names of writers with components. A usage that is neither excludedFiles
// nor bootableState means the system services.
Rc VssQuerySystemWriters(VssRequestor& requestor, VssQueryUsage usage, std::vector<std::u16string>& found) {
    std::vector<WriterMetadataPtr> writers;
    if (const Rc rc = requestor.gatherWriters(writers); rc.failed()) return rc;
    const VSS_USAGE_TYPE wanted =
        usage == VssQueryUsage::bootableState ? VSS_UT_BOOTABLESYSTEMSTATE : VSS_UT_SYSTEMSERVICE;
    for (const WriterMetadataPtr& writer : writers) {
        if (usage == VssQueryUsage::excludedFiles) {
            std::ranges::transform(writer->excludeFiles, std::back_inserter(found), &VssFiledesc::fullName);
            continue;
        }
        const WriterQuestion question{
            .pass = WriterPass::excludes, .writer = writer->writerName, .usage = writer->usage};
        // In the excludes pass bSkipVssWriter does not apply the filter of the test flag, so
        // vssIsFilteredOut has to be asked separately.
        if (writer->usage == wanted && !writer->components.empty() && !bSkipVssWriter(question) &&
            !vssIsFilteredOut(writer->writerName, writer->usage))
            found.push_back(sysObjNameOf(writer->writerName));
    }
    return {};
}

// If GetWriterStatus fails partway, found already has its full size and the elements after that
// one are not filled in. Look at the return code before relying on the list.
Rc VssRequestor::writerStatus(std::vector<VssWriterStatus>& found) {
    if (!backupComponents_) return rc::invalidParameter;
    VssAsyncPtr async;
    std::uint32_t count = 0;
    if (backupComponents_->GatherWriterStatus(async) != S_OK ||
        QueryStatus(async, "GatherWriterStatus()").failed() ||
        backupComponents_->GetWriterStatusCount(count) != S_OK)
        return rc::writersNotAsked;
    found.resize(count);
    for (std::uint32_t i = 0; i < count; ++i)
        if (backupComponents_->GetWriterStatus(i, found[i]) != S_OK) return rc::writersNotAsked;
    return {};
}

// An empty list means that no writer is in trouble only if the return code is ok as well.
Rc VssRequestor::writersInTrouble(std::vector<VssWriterStatus>& found) {
    const Rc rc = writerStatus(found);
    std::erase_if(found, isSound);
    return rc;
}

// Looks by instance and, during a restore, also by name. A match by name takes over the new ids,
// so that the next search finds it by instance. Gives nullptr for a writer that was not
// registered.
VssRequestor::RegisteredWriter* VssRequestor::findWriter(const VssWriterStatus& status) {
    auto known = std::ranges::find(writers_, status.instanceId, &RegisteredWriter::instanceId);
    if (known == writers_.end() && state_ == RequestorState::restore) {
        // Who was started again for the restore is another instance.
        known = std::ranges::find_if(
            writers_, [&](const RegisteredWriter& one) { return StriCmp(one.name, status.writerName) == 0; });
        if (known != writers_.end()) {
            known->writerId = status.writerId;
            known->instanceId = status.instanceId;
        }
    }
    return known == writers_.end() ? nullptr : &*known;
}

// Does nothing once the state is writersExamined, and refuses in state query. In between, it turns
// the states of the registered writers into one return code and a message for each that waits or
// has failed.
Rc VssRequestor::checkWriterStatus() {
    if (state_ == RequestorState::writersExamined) return {};
    if (state_ == RequestorState::query)
        return vssFailed("VssRequestor::checkWriterStatus",
                         formatText(u"Unexpected state '%d' encountered", static_cast<int>(state_)),
                         rc::refused);
    std::vector<VssWriterStatus> all;
    FirstFailure first;
    first.note(writerStatus(all));
    for (const VssWriterStatus& one : all) {
        // Waiting counts only for a writer without a failure code; one that has a code is judged
        // by that.
        const bool waits = one.failure == S_OK && vssStillWaits(one.state, state_);
        // findWriter comes last because it can change the ids in writers_: it runs only for
        // writers that wait or are not sound. Trouble of an unregistered writer is passed over.
        if ((!waits && isSound(one)) || !findWriter(one)) continue;
        // It tries again by itself before the snapshot.
        if (one.failure == VSS_E_WRITERERROR_RETRYABLE && state_ == RequestorState::backup) continue;
        // For a writer that only waits, the || stops before vssLogFailedHR, so nothing is logged
        // as a failure.
        const bool again = waits || vssLogFailedHR(one.failure, "checkWriterStatus",
                                                   toUtf8(one.writerName)) == rc::writersBusy;
        if (again)
            nlPrintf(5268, one.writerName);
        else
            nlPrintf(5269, one.writerName, vssWhenItFailed(one.state));
        // During a restore a non-retryable error of the NTDS writer has its own return code, which
        // goes before busy and failed.
        const bool isDirectory = state_ == RequestorState::restore && StriCmp(one.writerName, u"NTDS") == 0 &&
                                 one.failure == VSS_E_WRITERERROR_NONRETRYABLE;
        first.note(isDirectory ? rc::directoryRuns : again ? rc::writersBusy : rc::writersFailed);
    }
    // Only a check without any trouble after the snapshot moves the state on; from then on further
    // calls return at once.
    if (first.result().ok() && state_ == RequestorState::snapshotTaken)
        state_ = RequestorState::writersExamined;
    return first.result();
}

// An ok result does not mean that the writer was found: if none matches, state stays
// VSS_WS_UNKNOWN and the call still succeeds.
Rc VssRequestor::GatherWriterStatus(std::string_view label, WriterStatusOf which, std::u16string_view name,
                                    VSS_WRITER_STATE& state) {
    state = VSS_WS_UNKNOWN;
    std::vector<VssWriterStatus> all;
    if (const Rc rc = writerStatus(all); rc.failed()) {
        (void)errorLogWrite(formatText(u"%s: GetWriterStatusCount() returns %d\n", label, rc));
        return rc;
    }
    // For bootableState name is ignored and any writer of the system group fits. Otherwise name
    // must equal the keyword of a known writer, or the own name of an unknown one, case included.
    const auto isMeant = [&](const VssWriterStatus& one) {
        const SystemWriter* const known = clmWriterByName(one.writerName);
        if (which == WriterStatusOf::bootableState) return known && known->group == WriterGroup::system;
        return (known ? std::u16string_view(known->keyword) : std::u16string_view(one.writerName)) == name;
    };
    // Only the first match is looked at, even if several writers fit.
    const auto its = std::ranges::find_if(all, isMeant);
    if (its == all.end()) return {};
    state = its->state;
    // The failure code alone decides the result; the state is handed to the caller without being
    // judged.
    if (its->failure == S_OK) return {};
    const Rc rc = vssLogFailedHR(its->failure, label, "GatherWriterStatus(...pHrResultFailure )");
    (void)errorLogWrite(formatText(
        u"%s: GetWriterStatus() returns %s failure for writer '%s'. Writer error code: [0x%08lx], rc=%d\n",
        label, vssWriterStateName(its->state), its->writerName, static_cast<std::uint32_t>(its->failure),
        rc));
    return rc;
}

// Registers a writer once: a repeated call returns ok and saves no XML. Writers are told apart by
// instance, or by name if the instance id is empty.
Rc VssRequestor::RegisterWriter(const GUID& writerId, const GUID& instanceId, std::u16string_view name,
                                bool saveXml) {
    const auto isKnown = [&](const RegisteredWriter& one) {
        return instanceId == GUID{} ? StriCmp(one.name, name) == 0 : one.instanceId == instanceId;
    };
    if (std::ranges::any_of(writers_, isKnown)) return {};
    // Added before saving, because SaveWriterXML works on the entry in writers_.
    RegisteredWriter& writer = writers_.emplace_back(writerId, instanceId, std::u16string(name), u"");
    const Rc rc = saveXml ? SaveWriterXML(writer) : Rc();
    if (rc.ok()) return {};
    return vssFailed("VssRequestor::RegisterWriter", formatText(u"SaveWriterXML failed with '%d'", rc), rc);
}

}  // namespace zar
