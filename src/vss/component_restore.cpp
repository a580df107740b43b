/*
 * Brings one component's backup back, from the server or from a version kept here, with its writer
 * taking part where that is wanted. vssInitRestSpec reads the token through vssReadPlaces and
 * builds the requests, vssPreRestore prepares the writers, vssRunRestore moves the files, and
 * vssPostRestore tells the writers how that ended. The way branches in vssInitRestSpec: a drive
 * comes from an image, a local version from its snapshot, the rest from groups at the server. What
 * token and documents say stays in members for the later calls, and begun_ marks the stretch in
 * which writers wait for their end.
 */
#include "vss/component_restore.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/event_log.h"
#include "base/trace/trace.h"
#include "filedata/directory_scan.h"
#include "filespace/server_corr_table.h"
#include "image/image_restore.h"
#include "object/file_names.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/component_restore.h"
#include "platform/text/text.h"
#include "restore/choosing/group_lists.h"
#include "restore/restore_controller.h"
#include "restore/restore_kind.h"
#include "session/session.h"
#include "snapshot/codes.h"
#include "sysstate/codes.h"
#include "system/machine/system_objects.h"
#include "system/paths/operands.h"
#include "vss/backup_catalogue.h"
#include "vss/codes.h"
#include "vss/component_groups.h"
#include "vss/drive_images.h"
#include "vss/restore_places.h"
#include "vss/setup_checks.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto longestStop = 10min;  // of a writer with much to write before it ends

std::shared_ptr<restoreSpec> requestFor(const SessionObject& session, std::u16string_view fsName,
                                        std::uint32_t fsID, std::uint64_t group) {
    auto request = std::make_shared<restoreSpec>();
    fileSpec_t source;
    source.fs = fsName;
    source.fsID = fsID;
    source.space.edit().fsCSType = 1;
    source.space.edit().bIsFSCaseSensitive = true;
    request->initSpec(session, source, std::nullopt, RestoreFunc::vssComponent);
    request->keepDuplicates = true;
    request->extras.get<GroupRestore>().components = {{.name = std::u16string(fsName), .groups = {group}}};
    return request;
}

// A whole drive goes in as "F:" instead of "F:\"; as a destination it loses directory and name, so
// that just the volume is left. The place is added only if `to` could be parsed.
Rc addPlace(restoreSpec& request, std::u16string_view from, std::u16string_view to) {
    const auto isDrive = [](std::u16string_view name) { return name.size() == 3 && name.ends_with(u":\\"); };
    RestoredPlace place{std::u16string(isDrive(from) ? from.substr(0, 2) : from), {}};
    const Rc rc = parseBackOperand(to, place.to);
    if (isDrive(to)) place.to.hl = place.to.ll = {};
    if (rc.ok()) request.extras.get<GroupRestore>().places.push_back(std::move(place));
    return rc;
}

// "C:\data" for "\\PC1\C$\data", whatever computer that was.
std::u16string localFormOf(const std::u16string& name) {
    // In "\\PC1\C$\data" the mark is at 7, the letter before it becomes "C:", and "\data" follows.
    // A mark below 3 would have no letter after the two backslashes.
    const std::size_t mark = name.find(u'$');
    if (!name.starts_with(u"\\\\") || mark == npos || mark < 3) return name;
    return std::u16string{upperCase(name[mark - 1]), u':'}.append(name, mark + 1);
}

// All that a folder holds is replaced, and a list may lead to one that has nothing to do with the component.
Rc checkIsNew(std::u16string_view folder) {
    if (!psFileExists(folder)) return {};
    fileSpec_t spec;
    bool isEmpty = false;
    Rc rc = parseBackOperand(folder, spec);
    if (rc.ok()) rc = fioIsDirEmpty(spec, isEmpty);
    return rc.ok() && !isEmpty ? rc::alreadyExists : rc;
}

// Virtual machines go offline where the cluster has them. One that it can't take offline is restored, too.
Rc letClusterAgree(const vssCompInfo& component, std::size_t together, ClusterDatabaseRestore& cluster) {
    // The first two cases can stop the restore; for a virtual machine the result is only traced.
    // `cluster` serves later steps: vssPreRestore reads from it whether the restore is
    // authoritative, and vssPostRestore hands it to restartCluster.
    if (StriCmp(component.writerName, writerName::clusterDatabase) == 0)
        return psVerifyClusterForRestore(together, cluster);
    if (StriCmp(component.writerName, u"NTDS") == 0 && systemComponents().directoryServiceOnline())
        return rc::directoryRuns;
    if (component.writerName == writerName::hyperV) {
        const VssObjectNames names = vssBuildHLLLNames({.component = component});
        const Rc rc = psVerifyClusteringStateBeforeVMRestore(names.hl, names.ll);
        ZAR_TRACE(TR_VSS, "the cluster's resources of '%s': rc=%d\n", component.componentCaption, rc);
    }
    return {};
}

}  // namespace

Rc vssRunRestore(const std::shared_ptr<SessionObject>& session, const VssRestoreRequests& requests,
                 QzcStatusOutput* output, bool verbose) {
    QzcRestoreController controller;
    if (output) controller.setStatusOutput(output, {.console = verbose});
    QzcRestoreController::Run run;
    run.session = session;
    // The first request decides for the entire run, so requests from snapshots and from the server
    // don't belong in one call.
    run.noServer = !requests.empty() && requests.front()->extras.find<LocalSource>();
    if (const Rc rc = controller.init(run); rc.failed()) return rc;
    controller.getGlobalData().replaceMode = Replace::yes;
    FirstFailure failure;
    for (const std::shared_ptr<restoreSpec>& request : requests)
        failure.note(controller.addRequest(request, LastOfUnit::yes));
    controller.setShutdownMark();
    failure.note(controller.waitTillComplete(output != nullptr));
    // Objects can fail although each step of the run reports success. They are counted here, so
    // that the caller doesn't take such a restore for complete.
    const std::uint32_t failed = controller.getTaskStatus().readStatistics(
        [](const QzcStatusBlock& block) { return block.total.objectsFailed; });
    if (failed > 0) failure.note(rc::ioFailure);
    return failure.result();
}

VssRestore::~VssRestore() {
    // After PreRestore the writers wait for PostRestore. If the owner gives up early, after an
    // error or a cancel, they still get it here.
    if (begun_) static_cast<void>(vssPostRestore(rc::abortedByUser));
}

// The documents are looked up by the outermost group, the first id, and not by the part that is
// meant. vssReadPlaces has called useDocumentsOf for this date before; the files go into the
// requestor's dated directory.
Rc VssRestore::fetchDocuments(const VssRestoreToken& token, std::uint32_t fsID) {
    std::uint64_t group = 0;
    std::u16string directory;
    {
        const SessionLock lock(*session_);
        if (const Rc rc = VssGetXMLGroupId(*session_, fsID, token.ids.front(), group, directory); rc.failed())
            return rc;
    }
    // They were in the folder of their date, whoever has stored them: former releases name that one.
    const std::u16string date = dateToWString(token.date);
    directory = localFormOf(directory);
    if (!directory.ends_with(date)) directory += u'\\' + date;
    const std::u16string here = requestor_.datedStagingDir();
    Rc rc = psFileCreateDir(here.substr(0, here.rfind(u'\\')));
    if (rc.ok()) rc = psCreatePrivateDir(here);
    const auto request = requestFor(*session_, token.fs, fsID, group);
    if (rc.ok()) rc = addPlace(*request, directory, here);
    return rc.ok() ? vssRunRestore(session_, {request}, questions_) : rc;
}

// No two go to the same place.
Rc VssRestore::placeOf(const VssFiledesc& file, const VssTarget& target, std::u16string& to) const {
    // There are three ways to a place: the original one, with links followed; below the target's
    // folder; or through the relocation list, which is asked with path and file name. "C:\a\b.db"
    // with the folder "D:\new" goes to "D:\new\b.db". The last two ways pass the check for taken
    // names at the end; the first returns before it.
    const std::u16string from = file.fullName();
    to = from;
    // Somebody may have moved it to another disk, and left a link.
    if (target.isOriginal()) return to = followTrustedLinks(from), Rc();
    const std::u16string_view name = std::u16string_view(from).substr(from.rfind(u'\\'));
    if (target.relocationList.empty()) {
        to = target.folder;
        to += name;
    } else {
        const Rc rc = getRelocationDirFromRMS(target.relocationList, file.path + u'\\' + file.filespec, to);
        if (rc.failed()) return rc;
        while (to.ends_with(u'\\')) to.pop_back();
        // The names that go along may have that of the file at their end.
        if (!file.isFolder() && !to.ends_with(name)) to += name;
    }
    // Numbers are put behind the name as it was at first, so a third file of one name gets
    // "b.db_3" and not "b.db_2_3". places_ has what this restore has given out, target.taken what
    // the caller brings along.
    const std::u16string wanted = to;
    const auto isTaken = [&](const std::vector<std::u16string>& places) {
        return std::ranges::find(places, to) != places.end();
    };
    for (int number = 2; isTaken(places_) || isTaken(target.taken); ++number)
        to = wanted + formatText(u"_%d", number);
    return {};
}

// The writer and the request hear where each of its files goes, and the writer what else there is to know.
Rc VssRestore::selectComponent(const vssCompInfo& component, const VssTarget& target, restoreSpec& request) {
    request.extras.get<GroupRestore>().componentClass |= component.sysStateRestoreBits;
    const std::shared_ptr<IVssBackupComponents>& components = requestor_.backupComponents();
    const auto failed = [&](const char16_t* text, HRESULT hr) {
        return vssFailed(
            "vssRequestor::prepareForRestore",
            formatText(text, component.componentName, component.componentLogicalPath, vssHrName(hr)),
            rc::writersNotPrepared);
    };
    GUID writer;
    if (const Rc rc = writerTextToGuid(component.writerId, writer); rc.failed()) return rc;
    const auto type = component.componentType;
    const std::u16string &path = component.componentLogicalPath, &name = component.componentName;
    const bool hasWriter = !(target.flags & VssTarget::flatFiles);
    if (hasWriter) {
        if (const HRESULT hr = components->SetSelectedForRestoreEx(writer, type, path, name, true);
            hr != S_OK)
            return failed(u"SetSelectedForRestore() for component '%s' logical path '%s' returned %s", hr);
        if (const Rc rc = tellWriter(component, writer, target); rc.failed()) return rc;
        (void)requestor_.RegisterWriter(writer, {}, component.writerName, false);
    }
    const bool isKeptHere = component.backupDest == BackupDest::local;
    for (const VssFiledesc& file : component.fileList) {
        std::u16string to;
        if (const Rc rc = placeOf(file, target, to); rc.failed()) return rc;
        // Noted at once, so that placeOf sees for the next file that this place is gone.
        places_.push_back(to);
        if (!target.relocationList.empty() && file.isFolder() && to != file.fullName())
            if (const Rc rc = checkIsNew(to); rc.failed()) return rc;
        // A version here knows the files by where they lay.
        const std::u16string from = isKeptHere && !file.alternate.empty() ? file.alternate : file.fullName();
        if (const Rc rc = addPlace(request, from, to); rc.failed()) return rc;
        if (!hasWriter) continue;
        // Behind a link it is where it was, and nobody need be told that it has moved.
        VssFiledesc known = file;
        if (target.isOriginal()) {
            // For a folder, `to` is the path in full. A file is split at its last backslash:
            // "D:\data\a.db" gives "D:\data" and "a.db". Source and target of AddNewTarget then
            // name the same place.
            const std::size_t last = file.isFolder() ? to.size() : to.rfind(u'\\');
            known.path = to.substr(0, last);
            if (!file.isFolder()) known.filespec = to.substr(last + 1);
        }
        if (const HRESULT hr = components->AddNewTarget(writer, type, path, name, known, to); hr != S_OK)
            return failed(u"AddNewTarget() for component '%s' logical path '%s' returned %s", hr);
    }
    return {};
}

// Says what the writer needs to know beyond the selection: whether more restores follow, its
// options, and of which selected components this one is a part. Each step runs only if those
// before it went well. A component above with the very same path is no holder and is passed over.
Rc VssRestore::tellWriter(const vssCompInfo& component, const GUID& writer, const VssTarget& target) {
    IVssBackupComponents& components = *requestor_.backupComponents();
    const auto type = component.componentType;
    const std::u16string &path = component.componentLogicalPath, &name = component.componentName;
    const auto check = [&](HRESULT hr, const char16_t* what) {
        if (hr == S_OK) return Rc();
        return vssFailed("vssRequestor::prepareForRestore",
                         formatText(u"%s for component '%s' and logical path '%s' returned %s", what, name,
                                    path, vssHrName(hr)),
                         rc::writersNotPrepared);
    };
    Rc rc;
    // A writer that is told of further restores leaves its data open for them, as SQL Server does
    // for logs to come. With moreFollow it stays so; the last of several sets the mark once more,
    // then takes it back, and so ends with false.
    const bool isLast = (target.flags & VssTarget::lastOfSeveral) != 0;
    if (rc.ok() && (isLast || (target.flags & VssTarget::moreFollow)))
        rc = check(components.SetAdditionalRestores(writer, type, path, name, true),
                   u"SetAdditionalRestores(true)");
    if (rc.ok() && isLast)
        rc = check(components.SetAdditionalRestores(writer, type, path, name, false),
                   u"SetAdditionalRestores(false)");
    if (rc.ok() && !target.restoreOptions.empty())
        rc = check(components.SetRestoreOptions(writer, type, path, name, target.restoreOptions),
                   u"SetRestoreOptions()");
    // It is a part of what comes back with it.
    for (const VssRestoredComponent& above : above_)
        if (rc.ok() && vssHolds(above.component.componentFullPath, component.componentFullPath) &&
            above.component.componentFullPath != component.componentFullPath)
            rc = check(components.AddRestoreSubcomponent(writer, above.component.componentType,
                                                         above.component.componentLogicalPath,
                                                         above.component.componentName, path, name),
                       u"AddRestoreSubcomponent()");
    return rc;
}

// Makes one image request with the volume as its destination. The last id is the backup that was
// chosen; vssFindFiles changes it into the number of the group that has the files, which can be a
// different one.
Rc VssRestore::readFromImage(const VssRestoreToken& token, std::uint32_t fsID, const std::u16string& place,
                             VssRestoreRequests& requests) {
    fileSpec_t source, volume;
    source.fs = token.fs;
    source.fsID = fsID;
    source.space.edit().fsCSType = 1;
    std::uint64_t group = token.ids.back();
    Rc rc = findVolume(place, volume);
    const SessionLock lock(*session_);
    if (rc.ok()) rc = vssFindFiles(*session_, fsID, group);
    if (rc.failed()) return rc;
    places_ = {fmGetRealFullName(volume)};
    const auto request = requests.emplace_back(std::make_shared<restoreSpec>());
    request->initSpec(*session_, source, volume, RestoreFunc::image);
    request->extras.get<GroupedImage>() = {group, component_.componentName};
    return {};
}

// A snapshot shows each drive by itself.
Rc VssRestore::readFromSnapshot(const restoreSpec& request, VssRestoreRequests& requests) {
    // Each place gets a copy of the request with that place alone. The groups are taken out, as
    // the files come from the snapshot, and the excluded files go along by name. LocalSource, set
    // here, is what makes vssRunRestore work without the server. After a failure `requests` may
    // hold some of the copies already.
    for (const RestoredPlace& place : request.extras.find<GroupRestore>()->places) {
        const auto one = requests.emplace_back(std::make_shared<restoreSpec>(request));
        GroupRestore& own = one->extras.get<GroupRestore>();
        own.places = {place};
        own.components.clear();
        for (const VssFiledesc& file : component_.excludeFileList) own.without.push_back(file.fullName());
        Rc rc = parseBackOperand(place.from, one->srcFileSpec);
        one->srcFileSpec.hl = one->srcFileSpec.ll = {};  // whatever lies in the place is meant
        if (rc.ok()) rc = kept_.volumeOf(requestor_, place.from, one->extras.get<LocalSource>().volume);
        if (rc.failed()) return rc;
    }
    return {};
}

// Learns all that the token says, without needing a target. token_ is set only after everything
// has succeeded, so the same text is read once, and after a failure it is read anew. isFlat_
// decides here whether the writers take part, which is why vssInitRestSpec sets it before the
// call.
Rc VssRestore::vssReadPlaces(std::u16string_view text) {
    if (!token_.empty() && token_ == text) return {};
    VssRestoreToken& token = backup_;
    if (const Rc rc = vssParseQueryTokenString(text, token); rc.failed()) return rc;
    // The parser lets a token without ids pass, but front() and back() are used on them later.
    if (token.ids.empty()) return rc::invalidParameter;
    // Emptied first, because vssParseFSName leaves a caption or name that is already there.
    component_ = {};
    if (const Rc rc = vssParseCompGroupName(token.fs, token.hl, token.ll, component_); rc.failed()) return rc;
    // What the file-system writer has at the server comes back as an image of a drive; a version
    // of it kept here is read from its snapshot like the others.
    isDrive_ = component_.writerName == writerName::fileSystem && component_.backupDest != BackupDest::local;
    ServerCorrTable table;
    {
        const SessionLock lock(*session_);
        if (const Rc rc = table.ctGetTable(*session_); rc.failed()) return rc;
    }
    const ServerCorrEntryPtr fileSpace = table.ctFindCorrItem(token.fs);
    if (!fileSpace)
        return vssFailed("vssInitRestSpec", formatText(u"ctFindItem() failed for filespace '%s'", token.fs),
                         rc::notFound);
    fsID_ = fileSpace->fsID;
    formerPlaces_ = {vssPlaceOfDrive(component_.componentName)};
    if (isDrive_) return token_ = text, Rc();

    above_.clear();
    if (const Rc rc = VssGetRestCompList(*session_, fsID_, token, above_); rc.failed()) return rc;
    // The last entry is the component that was meant; the rest stay in above_ and are selected
    // along with it.
    component_ = std::move(above_.back().component);
    above_.pop_back();

    const std::u16string date = dateToWString(token.date);
    Rc rc = requestor_.useDocumentsOf(*session_, token.date);
    const bool hasDocuments = rc.ok() && psFileExists(requestor_.getBackupDocPath()) &&
                              psFileExists(requestor_.getWriterDocPath(component_.writerName));
    if (rc.ok() && !hasDocuments) rc = fetchDocuments(token, fileSpace->fsID);
    if (rc.ok())
        rc = requestor_.initializeForRestore(
            date, isFlat_ ? VssRequestor::Writers::getFilesOnly : VssRequestor::Writers::takePart);
    if (rc.ok()) rc = requestor_.readComponent(component_);
    for (VssRestoredComponent& one : above_)
        if (rc.ok()) rc = requestor_.readComponent(one.component);
    if (rc.failed())
        return vssFailed("vssInitRestSpec", formatText(u"InitializeVss() returned '%d'", rc), rc);
    formerPlaces_.clear();
    const bool isKeptHere = component_.backupDest == BackupDest::local;
    for (const VssFiledesc& file : component_.fileList) {
        std::u16string& place = formerPlaces_.emplace_back(isKeptHere ? file.placeToRead() : file.fullName());
        if (place.ends_with(u'\\')) place.pop_back();  // a drive
    }
    token_ = text;
    return {};
}

// A backup at the server counts as kept without a look. A version here needs each of its places in
// the snapshot: "C:\data\a.db" is looked for as "\data\a.db" below the snapshot's volume, with the
// two characters of the drive cut off. vssReadPlaces has to fill formerPlaces_ first.
bool VssRestore::isStillKept() {
    return component_.backupDest != BackupDest::local ||
           std::ranges::all_of(formerPlaces_, [&](const std::u16string& place) {
               std::u16string volume;
               return kept_.volumeOf(requestor_, place, volume).ok() &&
                      psFileExists(volume + place.substr(2));
           });
}

// Calls vssReadPlaces itself, so nobody need do that before. What it leaves behind steers the
// later calls: isFlat_, inPlace_ and isDrive_ for vssPreRestore, places_ for needsStart.
Rc VssRestore::vssInitRestSpec(std::u16string_view text, const VssTarget& wanted,
                               VssRestoreRequests& requests) {
    VssTarget target = wanted;
    isFlat_ = (target.flags & VssTarget::flatFiles) != 0;
    if (const Rc rc = vssReadPlaces(text); rc.failed()) return rc;
    // A drive that is in use can't be emptied first: its files come back into it.
    if (!isDrive_ && component_.writerName == writerName::fileSystem) {
        isFlat_ = true;
        target.flags |= VssTarget::flatFiles;
    }
    if (isDrive_) {
        const std::u16string& drive = target.folder.empty() ? formerPlaces_.front() : target.folder;
        const Rc rc = refuseSystemVolume(drive);
        return rc.ok() ? readFromImage(backup_, fsID_, drive, requests) : rc;
    }
    vssLogComponentEvent(target.folder.empty() ? ComponentEvent::restore : ComponentEvent::flatRestore,
                         {component_.writerName, component_.componentName, component_.componentCaption,
                          component_.backupDest == BackupDest::local ? u"local" : u"KRV", u"", u""});
    requestor_.setLongestWait(longestStop);
    inPlace_ = target.isOriginal();
    std::uint64_t group = backup_.ids.back();
    // The caller can choose the copy at the server although the token names the one here. The
    // destination has to change before selectComponent, which decides by it under which names the
    // files lie.
    if (component_.backupDest == BackupDest::local && (target.flags & VssTarget::serverData)) {
        if (const Rc rc = findAtServer(group); rc.failed()) return rc;
        component_.backupDest = BackupDest::server;
    }
    const auto request = requestFor(*session_, backup_.fs, fsID_, group);
    // Those above come first, so their files have their places when the component itself is
    // placed. Each adds its own group to the one request.
    for (const VssRestoredComponent& one : above_) {
        if (const Rc rc = selectComponent(one.component, target, *request); rc.failed()) return rc;
        request->extras.get<GroupRestore>().components.push_back({.name = backup_.fs, .groups = {one.group}});
    }
    if (const Rc rc = selectComponent(component_, target, *request); rc.failed()) return rc;
    if (component_.backupDest == BackupDest::local) return readFromSnapshot(*request, requests);
    requests = {request};
    return {};
}

// Of the same moment, where both places got it.
Rc VssRestore::findAtServer(std::uint64_t& group) {
    // Inactive versions are asked for, too, as the one here need not be the newest. File space,
    // full path and time must all agree; a backup of another moment is no substitute. `group`
    // changes only when one is found.
    std::vector<VssStoredBackup> all;
    const SessionLock lock(*session_);
    if (const Rc rc = vssQueryBackup(*session_, {.writer = component_.writerName, .inactive = true}, all);
        rc.failed())
        return rc;
    const auto its = std::ranges::find_if(all, [&](const VssStoredBackup& one) {
        return one.component.backupDest == BackupDest::server && one.fsName == backup_.fs &&
               one.component.componentFullPath == component_.componentFullPath &&
               one.component.backupTime == backup_.date;
    });
    if (its == all.end()) return rc::notFound;
    group = its->id;
    return {};
}

// Who is in trouble could not take what comes back.
Rc VssRestore::restoreInitialize() {
    const Rc rc = requestor_.checkWriterStatus();
    if (rc.ok()) return rc;
    (void)errorLogWrite(nlMsgTextW(5275));
    return vssFailed("vssPreRestore", formatText(u"restoreInitialize() returned '%d'", rc),
                     rc == rc::directoryRuns ? rc : rc::writersNotPrepared);
}

// Returns success once the writers are ready to have their files replaced. Restores of files
// alone, of drives and, with the test flag, those to another place ask no writer. begun_ then
// stays false, and vssPostRestore has no writer to end.
Rc VssRestore::vssPreRestore() {
    VssAsyncPtr async;
    if (isFlat_) return {};   // files alone
    if (isDrive_) return {};  // who uses the volume is told by the image's restore
    if (testFlag(TEST_VSSNOWRITER) && !inPlace_) return {};
    if (inPlace_) {
        Rc rc = letClusterAgree(component_, together_, cluster_);
        if (rc.ok()) rc = restoreInitialize();
        if (rc.failed()) return rc;
    }
    // letClusterAgree has had cluster_ before this, and the mark has to be set ahead of
    // PreRestore, in which the writers act on it.
    if (GUID writer; cluster_.authoritative && writerTextToGuid(component_.writerId, writer).ok())
        if (const HRESULT hr = requestor_.backupComponents()->SetAuthoritativeRestore(
                writer, component_.componentType, component_.componentLogicalPath, component_.componentName,
                true);
            hr != S_OK)
            return vssFailed("vssRequestor::prepareForRestore",
                             formatText(u"SetAuthoritativeRestore() returned %s", vssHrName(hr)),
                             rc::writersNotPrepared);
    psReportEventText(nlMsgTextW(16360), EventSeverity::information, EventSource::vssPlugin);
    if (const HRESULT hr = requestor_.backupComponents()->PreRestore(async); hr != S_OK)
        return vssFailed("vssRequestor::vssPreRestore",
                         formatText(u"PreRestore() returned %s", vssHrName(hr)), rc::writersNotPrepared);
    // Set before the wait: the writers have been called by now, so PostRestore is due even if the
    // wait fails or is cancelled.
    begun_ = true;
    {
        // cancel() may have come before there was anything to cancel. Under the lock either it
        // finds waited_, or this finds isCancelled_. The wait itself is outside the lock, or
        // cancel() would stand still until it is over.
        const std::lock_guard lock(waitMutex_);
        waited_ = async;
        if (isCancelled_) (void)async->Cancel();
    }
    const Rc waited = requestor_.QueryStatus(async, "vssPreRestore");
    {
        const std::lock_guard lock(waitMutex_);
        waited_ = nullptr;
        if (isCancelled_) return rc::abortedByUser;
    }
    psReportEventText(nlMsgTextW(16361), EventSeverity::information, EventSource::vssPlugin);
    if (waited.ok()) return {};
    (void)errorLogWrite(nlMsgTextW(5276));
    // The code of the wait is too general for the caller. The status itself tells a passing
    // trouble, which becomes writersBusy or busy, from the rest.
    HRESULT status = S_OK;
    static_cast<void>(async->QueryStatus(status));
    return status == VSS_E_WRITERERROR_RETRYABLE ? rc::writersBusy
           : status == VSS_E_REVERT_IN_PROGRESS  ? rc::busy
                                                 : rc::writersNotPrepared;
}

// The other's components go into this one's PreRestore and PostRestore. It has to come before
// vssPreRestore, which hands together_ on to the cluster's check.
Rc VssRestore::join(VssRestore& other) {
    const HRESULT hr = requestor_.backupComponents()->AddRestoresOf(*other.requestor_.backupComponents());
    if (hr == S_OK) ++together_;
    return hr == S_OK ? Rc() : rc::writersNotPrepared;
}

bool VssRestore::belongsTogether() const {
    return !isDrive_ && restoresTogether(toUtf8(component_.writerName));
}

void VssRestore::cancel() {
    const std::lock_guard lock(waitMutex_);
    isCancelled_ = true;
    if (waited_) (void)waited_->Cancel();
}

bool VssRestore::needsStart() const {
    std::vector<std::string> places;
    for (const std::u16string& place : places_) places.emplace_back(LinuxPath(place).view());
    return !isDrive_ && isProgramMissing(toUtf8(component_.writerName), places);
}

// `data` is how the files fared. PostRestore is called even when they failed, because the writers
// wait for it, and a failure of the data outranks one of the writers in the result. A second call
// finds begun_ false and hands `data` back without calling the writers again.
Rc VssRestore::vssPostRestore(Rc data) {
    after_ = data.ok() ? After::restored : After::asBefore;
    if (isDrive_ && data.failed() && data != rc::abortedByUser) nlPrintf(7709, component_.componentName);
    if (!std::exchange(begun_, false)) return data;
    if (data.ok()) requestor_.keepPendingRenames();
    GUID writer;
    // selectComponent has converted the same id before, so the result needs no look.
    static_cast<void>(writerTextToGuid(component_.writerId, writer));
    const std::shared_ptr<IVssBackupComponents>& components = requestor_.backupComponents();
    static_cast<void>(
        components->SetFileRestoreStatus(writer, component_.componentType, component_.componentLogicalPath,
                                         component_.componentName, data.ok() ? VSS_RS_ALL : VSS_RS_NONE));
    psReportEventText(nlMsgTextW(16362), EventSeverity::information, EventSource::vssPlugin);
    VssAsyncPtr async;
    const HRESULT begun = components->PostRestore(async);
    if (begun != S_OK)
        static_cast<void>(vssFailed("vssRequestor::terminateRestore",
                                    formatText(u"PostRestore() returned %s", vssHrName(begun)),
                                    rc::writersNotEnded));
    // Two things must go well: the call is accepted, and the wait for the writers succeeds. Only
    // then does the requestor's state become restored.
    const bool ended = begun == S_OK && requestor_.QueryStatus(async, "terminateRestore").ok();
    if (begun == S_OK && !ended) (void)errorLogWrite(nlMsgTextW(5277));
    if (ended) requestor_.setState(RequestorState::restored);
    HRESULT status = S_OK;
    if (!ended && async) static_cast<void>(async->QueryStatus(status));
    // `status` stays S_OK when the writers ended properly. VSS_E_BAD_STATE is asked first, so that
    // a half-finished state shows even if the data failed, too. With good data, other failures of
    // the writers than these two still count as restored; the returned code then says
    // writersNotEnded.
    after_ = status == VSS_E_BAD_STATE                                    ? After::halfThere
             : data.failed() || status == VSS_E_UNEXPECTED_PROVIDER_ERROR ? After::asBefore
                                                                          : After::restored;
    if (data.ok()) restartCluster(cluster_);
    if (data.ok() && ended && testFlag(TEST_ENW2K8AUTHRESTORE)) return setAuthSysvolFrsDfsRegSettings();
    return data.ok() && !ended ? rc::writersNotEnded : data;
}

}  // namespace zar
