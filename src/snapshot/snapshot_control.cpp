#include "snapshot/snapshot_control.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <span>

#include "backup/groups/component_files.h"
#include "backup/request_preparation.h"
#include "backup/walk/earlier_backups.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/directory_scan.h"
#include "filespace/client_corr_table.h"
#include "object/file_names.h"
#include "options/policy/policy_binding.h"
#include "options/statements/image_options.h"
#include "options/statements/include_exclude.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/volumes.h"
#include "session/sign_on/password_utilities.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "snapshot/codes.h"
#include "snapshot/read_places.h"
#include "system/codes.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

constexpr std::uint32_t setsOfVolumes = 0x2000;
constexpr std::uint32_t defaultCacheSize = 1;  // percent

struct ProviderRow {
    SnapshotProvider provider;
    PiSnapProviderInfo criteria;
    std::uint32_t missing;  // the message
};
constexpr ProviderRow providers[] = {
    {SnapshotProvider::ruru, {1, 2, 1, 8, 0}, 3009},
    {SnapshotProvider::vss, {1, 2, 3, 0x2008, 0}, 5254},
    {SnapshotProvider::jfs2, {1, 1, 6, 1, 0}, 9054},
    {filerProvider, {1, 3, 4, 1, 0}, 1772},
};

Rc connectionOf(baSpec& spec, HWSnapProvider_t& connection) {
    const ClientCorrEntryPtr entry =
        spec.cliCorrTable ? spec.cliCorrTable->ctFindItem(spec.fileSpec.fs) : nullptr;
    if (!entry || entry->remoteServer.empty()) return rc::refused;
    connection.kind = 8;
    if (const auto* const wanted = spec.extras.find<WantedSnapshots>())
        connection.connection = wanted->enciphered;
    connection.firstWait = 30;
    connection.secondWait = 50;
    for (auto* const field : {&connection.server, &connection.serverCopy, &connection.secondCopy})
        if (!putText(*field, entry->remoteServer)) return rc::invalidParameter;
    FilerLogin login;
    if (const Rc rc = BaGetFilerUidPwd(entry->remoteServer, spec, login); rc.failed()) return rc;
    if (!putText(connection.user, login.userId) || !putText(connection.password, login.password) ||
        !putText(connection.svmName, login.svmName) || !putText(connection.svmFilerName, login.svmFilerName))
        return rc::invalidParameter;
    FileSpaceFacts& space = spec.fileSpec.space.edit();
    space.snapDiff.svmName = login.svmName;
    space.snapDiff.svmFilerName = login.svmFilerName;
    if (space.serverName.empty()) space.serverName = entry->remoteServer;
    return {};
}

// As control records name who takes a snapshot.
std::uint8_t providerTypeOf(SnapshotProvider provider) {
    return provider == SnapshotProvider::ruru       ? 1
           : provider == SnapshotProvider::linuxLvm ? 2
           : provider == SnapshotProvider::vss      ? 3
           : provider == filerProvider              ? 4
           : provider == SnapshotProvider::jfs2     ? 6
                                                    : 13;
}

}  // namespace

static SnapshotOptions snapshotOptionsWith(const clientOptions& options, const ieImageOptions* own) {
    const auto from = [&](OptionId id) -> const clientOptions& {
        return own && own->given(id) ? own->values : options;
    };
    SnapshotOptions wanted;
    wanted.cacheSize = static_cast<std::uint32_t>(from(OptionId::snapshotCacheSize).snapshotCacheSize);
    wanted.cacheLocation = from(OptionId::snapshotCacheLocation).snapshotCacheLocation;
    const clientOptions& before = from(OptionId::preSnapshotCmd);
    const clientOptions& after = from(OptionId::postSnapshotCmd);
    if (!before.preSnapshotCleared) wanted.preSnapshotCmd = before.preSnapshotCmd;
    if (!after.postSnapshotCleared) wanted.postSnapshotCmd = after.postSnapshotCmd;
    const SnapshotFsIdleWait& idle = from(OptionId::snapshotFsIdleWait).snapshotFsIdleWait;
    wanted.fsIdleWait = idle.wait;
    wanted.fsIdleWaitMin = idle.minimum;
    wanted.fsIdleWaitMinSet = idle.minimumGiven;
    wanted.fsIdleRetries = from(OptionId::snapshotFsIdleRetries).snapshotFsIdleRetries;
    wanted.useSystemProvider = options.vssUseSystemProvider;
    return wanted;
}

std::vector<const ieImageOptions*> ownSnapshotOptions(const clientOptions& options, const baSpec& spec) {
    const auto* const request = spec.extras.find<SnapshotRequest>();
    if (!request || request->listed.empty()) return {includeFsOptions(options, spec.fileSpec)};
    std::vector<const ieImageOptions*> found;
    std::u16string_view folders = request->listed;
    while (const auto folder = StrTok(folders, u"\n")) {
        const ieImageOptions* const own = includeFsOptions(options, *folder);
        if (std::ranges::find(found, own) == found.end()) found.push_back(own);
    }
    return found;
}

void addCommands(std::u16string& commands, const std::u16string& others) {
    std::u16string_view rest = others;
    while (const auto one = StrTok(rest, u"\n")) {
        std::u16string_view known = commands;
        bool isNew = true;
        while (const auto before = StrTok(known, u"\n")) isNew &= *before != *one;
        if (isNew) commands.append(commands.empty() ? u"" : u"\n").append(*one);
    }
}

SnapshotOptions snapshotOptionsFor(const clientOptions& options, const baSpec& spec) {
    std::vector<const ieImageOptions*> own = ownSnapshotOptions(options, spec);
    SnapshotOptions wanted = snapshotOptionsWith(options, own.front());
    // File systems that lie in what is backed up bring their commands along.
    if (options.inclExcl && coversTree(spec))
        for (const std::string& folder : linuxPathsOf(readPlaces(spec)))
            for (const MountedFileSystem& mount : mountsOf(""))
                if (mount.directory != folder && isBelow(mount.directory, folder))
                    own.push_back(includeFsOptions(options, pathMap().toWindows(mount.directory)));
    for (const ieImageOptions* const other : std::span(own).subspan(1)) {
        const SnapshotOptions its = snapshotOptionsWith(options, other);
        addCommands(wanted.preSnapshotCmd, its.preSnapshotCmd);
        addCommands(wanted.postSnapshotCmd, its.postSnapshotCmd);
    }
    return wanted;
}

FilerLogin::~FilerLogin() {
    wipe(password.data(), password.size() * sizeof(char16_t));
}

Rc BaGetFilerUidPwd(std::u16string_view filer, baSpec& spec, FilerLogin& login) {
    std::u16string machine(filer);
    upperCase(machine);
    StoredLogin host, stored;
    const bool virtualMachine = pswdFGetOtherPswd(StoredKind::storageVm, machine, host).ok();
    const std::u16string entity = virtualMachine ? host.userId : std::u16string(filer);
    const bool found = pswdFGetOtherPswd(StoredKind::filer, entity, stored).ok() && !stored.userId.empty() &&
                       !stored.password.empty();
    if (!found) {
        virtualMachine ? nlPrintf(2876, entity, filer) : nlPrintf(2837, filer);
        spec.extras.get<SnapshotRequest>().noDifferences(u"SnapDiff_No_Password_Found");
        return rc::refused;
    }
    login.userId = stored.userId;
    login.password = toUtf16(stored.password.reveal());
    if (virtualMachine) {
        login.svmName = entity;
        login.svmFilerName = filer;
    }
    return {};
}

Rc BaInitSnapshotProvider(QzcPISnapshot& manager, baSpec& spec) {
    const SnapshotRequest& own = spec.extras.get<SnapshotRequest>();
    const auto row = std::ranges::find(providers, own.provider, &ProviderRow::provider);
    if (row == std::end(providers)) return rc::providerMissing;
    const pkMutexGuard held(manager.lock());
    if (manager.isInitialized()) return {};

    Wiped<HWSnapProvider_t> connection;
    const bool filer = own.provider == filerProvider;
    if (filer)
        if (const Rc rc = connectionOf(spec, connection); rc.failed()) return rc;
    std::vector<std::uint16_t> found;
    const Rc asked = manager.queryForPIType(PluginType::snapshot, &row->criteria, found);
    if (asked.failed() && asked != rc::pluginMissing) return asked;
    if (found.empty()) {
        nlPrintf(MessageNumber::computed(row->missing));
        return rc::providerMissing;
    }
    if (const Rc rc = manager.setPIType(found.front(), filer ? &connection : nullptr); rc.failed()) {
        if (rc == rc::filerLoginRefused || rc == rc::filerLoginWithoutRights)
            nlPrintf(2839, "Authorization failed", textIn(connection.server), textIn(connection.user));
        if (rc == rc::pluginMissing) nlPrintf(1772);
        return rc;
    }
    manager.setSnapshotSet(row->criteria.funcMap >= setsOfVolumes);
    return {};
}

Rc psHandleMountPoint(std::u16string_view path, krvSnapVolumeList_t& node) {
    node.vmpVolumeName.clear();
    if (!fioGetAttribByName(path)) return {};
    WCHAR volume[128];
    if (GetVolumeNameForVolumeMountPointW((std::u16string(path) + u'\\').c_str(), volume, std::size(volume)))
        node.vmpVolumeName = volume;
    else if (const DWORD error = GetLastError(); error != ERROR_NOT_A_REPARSE_POINT)  // but a plain link
        return TransWin32Err(error);
    return {};
}

Rc BaPrepareSnapshotVolumeInfo(const snapVolEntry& entry, SnapshotProvider provider,
                               krvSnapVolumeList_t& node) {
    node.kind = 1;
    node.auxName = entry.auxName;
    if (provider == filerProvider) {
        node.sourceName = entry.fileSpaceName;
        node.volumeName = entry.volumeName;
        return {};
    }
    LocalName local;
    if (const Rc rc = psGetNonUncName(entry.volumeName, local); rc.failed()) return rc;
    node.sourceName = node.volumeName = local.path;
    return psHandleMountPoint(local.path, node);
}

Rc BaPrepareSnapshotControl(const baSpec& spec, const snapVolEntry& entry, SnapControl& record) {
    const SnapshotRequest& own = *spec.extras.find<SnapshotRequest>();
    if (const Rc rc = BaPrepareSnapshotVolumeInfo(entry, own.provider, record.volume); rc.failed()) return rc;
    record.providerType = providerTypeOf(own.provider);
    if (own.provider != filerProvider && record.volume.auxName.empty())
        record.volume.auxName = readPlaces(spec);
    const auto* const differences = spec.extras.find<DifferenceRequest>();
    record.volume.value16 = isLocal(own.destination) ? keptAsVersion : differences ? keptForDifferences : 0;
    if (differences) record.volume.snapshotName = toUtf16(differences->existing);
    record.volume.obeysExcludes = obeysExcludes(spec);
    const Options options = optGetCurrentOptions();
    record.options = snapshotOptionsFor(*options, spec);
    constexpr std::uint8_t hardware = 4, jfs2 = 6;
    if (record.providerType == hardware || record.providerType == jfs2) record.options.snapshotType = 1;
    record.options.backupRequestor = own.requestor ? own.requestor->backupComponents() : nullptr;
    record.volume.targetName = record.options.cacheLocation;
    record.volume.cacheSize = record.options.cacheSize ? record.options.cacheSize : defaultCacheSize;
    return {};
}

// A command before the snapshot may change the rules. What stays as a version stays whole.
bool obeysExcludes(const baSpec& spec) {
    const SnapshotRequest* const own = spec.extras.find<SnapshotRequest>();
    using enum RequestType;
    return isOneOf(spec.opType, incremental, incrByDate, selective) && !own->requestor &&
           !isLocal(own->destination) &&
           snapshotOptionsFor(*optGetCurrentOptions(), spec).preSnapshotCmd.empty();
}

std::function<bool(const std::string&)> unreadPaths(bool obeysExcludes, std::u16string_view places,
                                                    OperationKind kind) {
    struct Place {
        std::string path;
        bool isAlone;  // without the folders in it
    };
    std::vector<Place> read;
    for (std::string& path : linuxPathsOf(places))
        read.push_back({std::move(path), StrTok(places, u"\n")->ends_with(ofFolderAlone)});
    const bool areSomeAlone = std::ranges::any_of(read, &Place::isAlone);
    if (!obeysExcludes && !areSomeAlone) return nullptr;

    BindRules rules;
    if (obeysExcludes) rules.statements = statementsOf(*optGetCurrentOptions());
    return [obeysExcludes, areSomeAlone, kind, rules = std::move(rules),
            read = std::move(read)](const std::string& path) {
        std::error_code error;
        const bool isFolder = std::filesystem::is_directory(path, error);
        const auto isReached = [&](const Place& place) {
            if (isBelow(place.path, path)) return true;
            return isBelow(path, place.path) &&
                   (!place.isAlone || (!isFolder && path.rfind('/') == place.path.size()));
        };
        if (areSomeAlone && std::ranges::none_of(read, isReached)) return true;
        if (!obeysExcludes) return false;
        const std::u16string name = pathMap().toWindows(path);
        // What was saved as a whole within the last day, unless somebody names it.
        ExcludeCache* const saved = read.empty() ? nullptr : current<ExcludeCache>();
        const auto isNamed = [&](const Place& place) { return isBelow(place.path, path); };
        if (saved && std::ranges::none_of(read, isNamed) && saved->contains(name)) return true;
        const auto statement = isFolder && kind != OperationKind::archive
                                   ? pbStatementExcludingDir(rules, name)
                                   : pbStatementExcluding(rules, name, kind);
        return statement.has_value();
    };
}

std::u16string readFolder(const baSpec& spec) {
    std::u16string folder = fmGetRealVolume(spec.fileSpec);
    if (spec.fileSpec.hl.size() > 1) folder += spec.fileSpec.hl.view();
    if (folder.size() == 2) folder += u'\\';
    return folder;
}

std::u16string readPlaces(const baSpec& spec) {
    const auto* const own = spec.extras.find<SnapshotRequest>();
    if (own && own->volumes.size() == 1 && !own->volumes.front().auxName.empty())
        return own->volumes.front().auxName;
    const auto* const request = spec.extras.find<ObjEnumRequest>();
    if (!request) {
        using enum RequestType;
        const bool isAlone = !spec.subdirs &&
                             isOneOf(spec.opType, incremental, incrByDate, selective, archive) &&
                             !(own && (own->requestor || isLocal(own->destination)));
        std::u16string folder = readFolder(spec);
        if (isAlone) folder.resize(folder.find_last_not_of(u'\\') + 1);
        return isAlone ? folder.append(ofFolderAlone) : folder;
    }
    const std::u16string drive = fmGetRealVolume(spec.fileSpec);
    std::u16string places;
    for (const objEnum& component : request->components)
        for (const VssFiledesc& files : component.fileList) {
            fileSpec_t place;
            if (!component.fromSnapshot || placeOf(files, place).failed() || fmGetRealVolume(place) != drive)
                continue;
            places += (places.empty() ? u"" : u"\n") + fmGetRealFullName(place);
        }
    return places.empty() ? readFolder(spec) : places;
}

}  // namespace zar
