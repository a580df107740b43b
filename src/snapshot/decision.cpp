#include "snapshot/decision.h"

#include <algorithm>
#include <set>

#include "backup/groups/component_files.h"
#include "backup/request_preparation.h"
#include "backup/walk/earlier_backups.h"
#include "backup/walk/listed_objects.h"
#include "backup/walk/open_databases.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "disks/nas_volumes.h"
#include "filespace/client_corr_table.h"
#include "object/file_names.h"
#include "options/statements/image_options.h"
#include "options/statements/include_exclude.h"
#include "platform/snapshots/snapshot_set.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "snapshot/filer_differences.h"
#include "snapshot/read_places.h"
#include "snapshot/snapshot_control.h"
#include "system/codes.h"
#include "system/paths/operands.h"
#include "system/paths/path_parsing.h"
#include "system/plugins/snapshot_providers.h"

namespace zar {
namespace {

// Sources of options that are somebody's wish; what the interface says counts for every file space.
constexpr std::uint16_t fromInterface = 0x0008, fromAnybody = 0x0FFF;

struct Choice {
    SnapshotProvider provider = SnapshotProvider::none;
    bool isWish = false;
};

// What the options say, for all file spaces or for this one.
Choice chosenBy(const clientOptions& options, const baSpec& spec) {
    const std::uint16_t source = options.setBy[static_cast<std::size_t>(OptionId::snapshotProviderFs)];
    Choice choice{options.snapshotProviderFs, (source & fromAnybody) != 0};
    const std::vector<const ieImageOptions*> own = ownSnapshotOptions(options, spec);
    const auto isGiven = [](const ieImageOptions* one) {
        return one && one->given(OptionId::snapshotProviderFs);
    };
    if (!(source & fromInterface) && std::ranges::all_of(own, isGiven))
        choice = {own.front()->values.snapshotProviderFs, true};
    if (choice.provider == SnapshotProvider::ruru) choice.provider = SnapshotProvider::vss;
    return choice;
}

ClientCorrEntryPtr fileSpaceOf(baSpec& spec) {
    if (!spec.cliCorrTable) spec.cliCorrTable = std::make_shared<ClientCorrTable>();
    fileSpec_t named = spec.fileSpec;
    fmResolveVolume(named);
    ClientCorrEntryPtr entry;
    return spec.cliCorrTable->ctFindOrAddItem(named, entry).ok() ? entry : nullptr;
}

// Without one the request can't run at all.
bool needsSnapshot(const SnapshotRequest& own) {
    return own.requestor || isLocal(own.destination) || own.isLent;
}

// Somebody wants what this machine keeps already.
bool readsVersion(const baSpec& spec) {
    const auto* const differences = spec.extras.find<DifferenceRequest>();
    return differences && !differences->existing.empty();
}

// A drive whose snapshot would be no different from itself needs none.
bool BaIsSnapshotFeatureReady(SnapshotProvider provider, const RunSnapshots& run, baSpec& spec, Rc& reason) {
    ProviderAnswer answer;
    reason = psQuerySnapshotProviderForFeature(SnapshotFeature::openFiles, provider, answer);
    if (reason.failed() || answer.provider != provider) return false;
    if (provider != SnapshotProvider::vss || readsVersion(spec)) return true;
    const std::u16string read = readPlaces(spec);
    const std::vector<std::string> places = linuxPathsOf(read);
    SnapshotSet trial;
    trial.knows(run.programs);
    if (optGetCurrentOptions()->vssUseSystemProvider) trial.withoutHardware();
    if (isLocal(spec.extras.find<SnapshotRequest>()->destination)) trial.keep(newVersion);
    trial.without(unreadPaths(obeysExcludes(spec), read));
    if (places.empty() || trial.add(fmGetRealVolume(spec.fileSpec), places) != 0) return false;
    spec.extras.get<SnapshotRequest>().readsLive = trial.readsLive();
    return true;
}

// Requests that can only run over the differences of a filer's snapshots.
Rc refuseSnapDiff(baSpec& spec, std::u16string_view reason) {
    spec.extras.get<SnapshotRequest>().noDifferences(reason);
    return rc::refused;
}

Rc checkFiler(baSpec& spec, ClientCorrEntry& entry) {
    SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    constexpr std::uint32_t nfs = 2, ntfs = 27;
    const bool remote =
        entry.info.isRemote && (entry.info.fsTypeCode == nfs || entry.info.fsTypeCode == ntfs);
    if (!remote || entry.remoteServer.empty() || entry.remoteVolume.empty()) return {};
    const bool isPart = spec.opType == RequestType::snapDiff && !coversVolume(spec);
    const FilerVolume kind =
        isPart ? FilerVolume::part
        : entry.nasValue != 0 || testFlag(TEST_SNAPDIFFCMODEVOLPREFIX)
            ? FilerVolume::whole
            : scIsNasQtree(entry.info.fsTypeCode == nfs, entry.remoteVolume, entry.exportedPath);
    if (kind == FilerVolume::whole) own.provider = filerProvider;
    if (kind == FilerVolume::whole || isLocal(own.destination)) return {};
    if (kind == FilerVolume::invalid) {
        (void)errorLogWrite(nlMsgTextW(5263, "baHandleSnapshotPreProcess", "scIsNasQtree"));
        return refuseSnapDiff(spec, u"SnapDiff_Not_Supported");
    }
    nlPrintf(2836);
    return refuseSnapDiff(spec, u"SnapDiff_Not_Supported_For_Qtrees");
}

// Of many folders what they have in common: all that is read lies below it.
std::u16string placesOf(std::set<std::u16string> folders) {
    constexpr std::size_t most = 64;
    while (folders.size() > most) {
        std::set<std::u16string> above;
        for (const std::u16string& folder : folders) above.insert(folder.substr(0, folder.rfind(u'\\')));
        folders = std::move(above);
    }
    std::u16string places;
    for (const std::u16string& folder : folders) {
        places += places.empty() ? u"" : u"\n";
        places += folder.size() == 2 ? folder + u'\\' : folder;  // a drive
    }
    return places;
}

// One control record for each volume, whoever asked for it first.
Rc registerVolumes(RunSnapshots& run, baSpec& spec) {
    SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    const pkMutexGuard held(run.manager.lock());
    for (const snapVolEntry& entry : own.volumes) {
        auto record = std::make_shared<SnapControl>();
        if (const Rc rc = BaPrepareSnapshotControl(spec, entry, *record); rc.failed()) return rc;
        if (const SnapControlPtr known = run.manager.find(record->volume.sourceName)) {
            ++known->numInUse;
            const std::uint16_t kept = record->volume.value16;
            if (known->volume.value16 == 0 || (kept != 0 && kept != keptForDifferences))
                known->volume.value16 = kept;
            known->volume.obeysExcludes &= record->volume.obeysExcludes;
            addCommands(known->options.preSnapshotCmd, record->options.preSnapshotCmd);
            addCommands(known->options.postSnapshotCmd, record->options.postSnapshotCmd);
            // No folders: all of it.
            std::u16string& folders = known->volume.auxName;
            if (!folders.empty())
                folders = record->volume.auxName.empty() ? u"" : folders + u"\n" + record->volume.auxName;
            continue;
        }
        record->numInUse = 1;
        run.manager.addSnapshot(std::move(record));
        run.state = SnapRunState::wanted;
    }
    return {};
}

void tellMissing(const baSpec& spec, SnapshotProvider chosen) {
    if (chosen != SnapshotProvider::none && spec.opType == RequestType::incremental)
        nlPrintf(11487, snapshotProviderText(chosen), shownVolumes(readPlaces(spec)));
}

// Each file space of a list is decided on by itself.
Rc preProcessFileList(std::shared_ptr<RunSnapshots> run, baSpec& spec, SessionObject& session) {
    SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    const FileListRequest& request = *spec.extras.find<FileListRequest>();
    for (ListedVolume& volume : BuildSnapListForFileList(*request.list)) {
        baSpec part = spec;
        part.fileSpec = volume.top;
        SnapshotRequest& its = part.extras.get<SnapshotRequest>();
        its = {};
        its.listed = volume.places;
        own.listed += (own.listed.empty() ? u"" : u"\n") + volume.places;
        snapVolEntry& entry = its.volumes.emplace_back();
        entry.volumeName = volume.top.fs.view();
        entry.auxName = std::move(volume.places);
        const bool isAllowed = baAllowSnapshot(*run, part, session);
        if (const auto* const open = part.extras.find<OpenDatabases>())
            spec.extras.get<OpenDatabases>() = *open;
        own.readsLive |= !isAllowed || its.readsLive;
        if (!isAllowed) {
            if (!its.unwantedOf.empty())
                own.unwantedOf += (own.unwantedOf.empty() ? u"" : u"\n") + its.unwantedOf;
            tellMissing(part, its.provider);
            continue;
        }
        own.provider = its.provider;
        own.mustHave |= its.mustHave;
        own.volumes.push_back(std::move(entry));
    }
    if (own.volumes.empty()) return {};
    if (const Rc rc = BaInitSnapshotProvider(run->manager, spec); rc.failed()) return rc;
    if (const Rc rc = registerVolumes(*run, spec); rc.failed()) return rc;
    own.run = std::move(run);
    return {};
}

}  // namespace

std::vector<ListedVolume> BuildSnapListForFileList(FileList& list) {
    std::vector<ListedVolume> volumes;
    std::vector<std::set<std::u16string>> folders;
    std::u16string last;
    while (const auto entry = list.next()) {
        const std::u16string folder = entry->path.substr(0, entry->path.rfind(u'\\'));
        fileSpec_t object;
        if (entry->rc.failed() || folder == last) continue;
        const fileSpec_t* const known = volumes.empty() ? nullptr : &volumes.back().top;
        if (parseNextOperand(entry->path, known, object).failed()) continue;
        last = folder;
        const auto volume = std::ranges::find(volumes, object.fs, [](const auto& one) { return one.top.fs; });
        const auto number = static_cast<std::size_t>(volume - volumes.begin());
        if (volume == volumes.end()) {
            object.hl = object.ll = SharedText();
            volumes.push_back({std::move(object), {}});
            folders.emplace_back();
        }
        folders[number].insert(folder);
    }
    list.rewind();
    for (std::size_t i = 0; i < volumes.size(); ++i) volumes[i].places = placesOf(std::move(folders[i]));
    return volumes;
}

bool readsFiles(const baSpec& spec) {
    constexpr std::uint32_t types[] = {1, 2, 4, 16, 0x100000};
    const bool type = std::ranges::find(types, spec.objType) != std::end(types);
    using enum RequestType;
    return type && isOneOf(spec.opType, incremental, incrByDate, selective, archive, systemObject,
                           imageIncrByDate, groupSelective, groupIncremental, groupList, vssGroup, snapDiff);
}

bool coversVolume(const baSpec& spec) {
    return coversTree(spec) && spec.fileSpec.hl.size() <= 1;
}

std::u16string snapshotProviderText(SnapshotProvider provider) {
    constexpr std::u16string_view names[] = {u"NONE", u"RURU", u"VSS", u"LINUX LVM", u"JFS2", u"NAS"};
    const auto number = static_cast<std::size_t>(provider);
    return std::u16string(number < std::size(names) ? names[number] : u"Unknown");
}

bool baAllowSnapshot(const RunSnapshots& run, baSpec& spec, SessionObject& session) {
    SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    if (spec.fileSpec.systemObject || !readsFiles(spec)) return false;
    Choice choice{own.provider, true};
    if (needsSnapshot(own) && own.provider != filerProvider) choice.provider = SnapshotProvider::vss;
    if (choice.provider == SnapshotProvider::none) choice = chosenBy(*session.options(), spec);
    if (readsVersion(spec)) choice = {SnapshotProvider::vss, true};  // which takes no new snapshot
    // Without a wish a snapshot is taken where one can be had.
    if (!choice.isWish) choice.provider = SnapshotProvider::vss;
    if (!own.given.empty()) {
        if (choice.isWish && choice.provider != SnapshotProvider::none)
            nlPrintf(2225, snapshotProviderText(choice.provider));
        own.provider = SnapshotProvider::none;
        return false;
    }
    own.provider = choice.provider;
    own.mustHave = choice.isWish;
    if (own.provider == SnapshotProvider::none) {
        // What lies in a machine or on another computer is read from one moment already.
        const auto* const group = spec.extras.find<ObjEnumRequest>();
        if (!spec.fileSpec.volAliasInUse && !(group && group->lead)) own.unwantedOf = readPlaces(spec);
        return false;
    }
    if (own.provider != filerProvider)
        spec.extras.get<OpenDatabases>().without(unreadPaths(obeysExcludes(spec)));

    Rc reason;
    if (own.provider != filerProvider && !BaIsSnapshotFeatureReady(own.provider, run, spec, reason)) {
        if (reason == rc::systemTooOld) nlPrintf(3013);
        if (!choice.isWish) own.provider = SnapshotProvider::none;  // nobody misses it
        return false;
    }
    if (!spec.fileSpec.space->origFsName.empty()) return true;
    const ClientCorrEntryPtr entry = fileSpaceOf(spec);
    const bool fits =
        entry && !entry->info.isRemovable && (own.provider == filerProvider || !entry->info.isRemote);
    if (!fits) own.provider = SnapshotProvider::none;
    return fits;
}

Rc baHandleSnapshotPreProcess(std::shared_ptr<RunSnapshots> run, baSpec& spec, SessionObject& session) {
    SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    own.provider = SnapshotProvider::none;
    const bool wantsDifferences = spec.opType == RequestType::snapDiff;
    if (spec.extras.find<FileListRequest>() && !wantsDifferences && !needsSnapshot(own)) {
        return preProcessFileList(std::move(run), spec, session);
    }
    const bool mayStayAtFiler = isLocal(own.destination) && !own.requestor;
    const bool asksFiler = wantsDifferences || mayStayAtFiler || testFlag(TEST_NASOFS);
    const ClientCorrEntryPtr entry = asksFiler ? fileSpaceOf(spec) : nullptr;
    if (entry)
        if (const Rc rc = checkFiler(spec, *entry); rc.failed()) return rc;
    if (wantsDifferences && own.provider != filerProvider) {
        nlPrintf(2831, spec.fileSpec.fs, baFsTypeName(entry ? entry->info.fsTypeCode : 0), "CIFS");
        return refuseSnapDiff(spec, u"SnapDiff_Not_Supported");
    }

    if (!baAllowSnapshot(*run, spec, session)) {
        if (needsSnapshot(own)) return rc::providerMissing;
        tellMissing(spec, std::exchange(own.provider, SnapshotProvider::none));
        return {};
    }
    if (own.provider == filerProvider) run = std::make_shared<RunSnapshots>();  // with a plug-in of its own
    if (const Rc rc = BaInitSnapshotProvider(run->manager, spec); rc.failed()) {
        own.provider = SnapshotProvider::none;
        if (wantsDifferences) own.whyNoDifferences = rc;
        return wantsDifferences ? refuseSnapDiff(spec, reasonOf(rc)) : rc;
    }
    if (own.volumes.empty()) {
        snapVolEntry volume;
        volume.volumeName =
            own.provider == filerProvider ? entry->remoteVolume : std::u16string(spec.fileSpec.fs);
        if (own.provider == filerProvider) volume.fileSpaceName = spec.fileSpec.fs;
        own.volumes.push_back(std::move(volume));
    }
    if (const Rc rc = registerVolumes(*run, spec); rc.failed()) return rc;
    own.run = std::move(run);
    return {};
}

std::string_view baFsTypeName(std::uint32_t type) {
    struct Row {
        std::uint32_t type;
        std::string_view name;
    };
    static constexpr Row rows[] = {
        {0, "OKV Porda file system"},
        {1, "OKV Ostrel"},
        {2, "NFS"},
        {3, "OKV Porda JFS"},
        {4, "AFS"},
        {5, "CDROM"},
        {7, "DFS"},
        {15, "KRV MFS"},
        {20, "FAT"},
        {21, "HPFS"},
        {25, "Mac MFS"},
        {26, "Mac HFS"},
        {27, "NTFS"},
        {28, "NT extended FAT"},
        {29, "Novell NDS"},
        {30, "Windows NT database"},
        {31, "SUN UFS"},
        {32, "Veritas VXFS"},
        {33, "SUN PCFS"},
        {34, "SUN TMPFS"},
        {35, "TRU64Unix OSFUFS"},
        {36, "TRU64Unix OSFADVFS"},
        {37, "Unixware regular"},
        {38, "Unixware VXFS"},
        {39, "SGI Irix regular"},
        {40, "SGI Irix XFS"},
        {41, "Vorrel"},
        {42, "PTX EFS"},
        {43, "UDFS"},
        {44, "OKV Porda JFS2"},
        {45, "NAS"},
        {46, "QFS"},
        {47, "Windows raw logical volume"},
        {48, "KRV virtual file system"},
        {51, "Windows client-side-caching file system"},
        {52, "OKV SAN file system"},
        {53, "Mac HFS+"},
        {54, "Relvex UDB"},
        {55, "Apple XSAN"},
        {56, "Microsoft VSS"},
        {57, "Novell NSS"},
        {58, "Novell UTF8"},
        {59, "Solaris ZFS"},
        {255, "KRV API"},
    };
    const auto row = std::ranges::lower_bound(rows, type, {}, &Row::type);
    return row != std::end(rows) && row->type == type ? row->name : "Unkown file system";
}

}  // namespace zar
