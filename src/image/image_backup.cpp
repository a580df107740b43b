#include "image/image_backup.h"

#include <algorithm>

#include "backup/codes.h"
#include "backup/object_news.h"
#include "backup/transactions/abort_handling.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "base/answer.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "image/codes.h"
#include "image/held_files.h"
#include "image/image_callback.h"
#include "image/volume_names.h"
#include "object/file_names.h"
#include "options/policy/policy_binding.h"
#include "options/statements/image_options.h"
#include "options/statements/statement_matching.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/text/text.h"
#include "platform/volumes/disks/raw_volume.h"
#include "platform/volumes/mount_table.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "snapshot/request_snapshot.h"
#include "system/codes.h"
#include "system/paths/operands.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

constexpr std::uint32_t noProvider = 13, withVss = 3, withLvm = 2, withJfs2 = 6;  // as plug-ins count them
constexpr std::uint16_t anybody = 0x0FFF;

std::uint16_t sourceOfOption(const clientOptions& options, OptionId id) {
    return options.setBy[static_cast<std::size_t>(id)];
}

// The plug-in's bytes, for the run that sends them.
class VolumeSource final : public ObjectSource {
public:
    explicit VolumeSource(const PluginSource& data) : data_(data) {}
    Rc open(const TxnItem&) override {
        begun_ = false;
        return Rc(data_.begin(data_.context));
    }
    Rc read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) override {
        if (marker.dataHeaderApart && !std::exchange(begun_, true))
            if (const Rc rc = beginData(marker); rc.failed()) return rc;
        const Rc rc = Rc(data_.read(data_.context, room.data(), room.size(), &count));
        return rc.ok() && count == 0 ? rc::finished : rc;
    }
    Rc close(const TxnItem&, bool&) override { return {}; }

private:
    // All of it is data that can be deduplicated, but for what travels in front.
    Rc beginData(sendMarkerState& marker) {
        for (std::size_t at = 0, count = 0; at < marker.dataHeader.size(); at += count) {
            const Rc rc = Rc(data_.read(data_.context, marker.dataHeader.data() + at,
                                        marker.dataHeader.size() - at, &count));
            if (rc.failed() || count == 0) return rc.failed() ? rc : Rc(rc::finished);
        }
        marker.part = sendMarkerState::Part::data;
        marker.bHasData = marker.dataMarker = true;
        return {};
    }

    const PluginSource& data_;
    bool begun_ = false;
};

// What the item's sender finds in it.
struct ReadByPlugin {
    const PluginSource* data = nullptr;
};

// One provider's code and flags in the plug-in's record.
void choose(piImgSendIn& in, SnapshotProvider provider) {
    if (provider == SnapshotProvider::ruru) provider = SnapshotProvider::vss;  // its name of old
    in.snapshotFlags[0] = provider != SnapshotProvider::none;
    in.snapshotFlags[1] = provider == SnapshotProvider::vss;
    in.provider = provider == SnapshotProvider::vss        ? withVss
                  : provider == SnapshotProvider::linuxLvm ? withLvm
                  : provider == SnapshotProvider::jfs2     ? withJfs2
                                                           : noProvider;
    in.isStatic = in.provider == noProvider;
}

void putCommand(char16_t (&field)[1280], std::uint32_t& blocked, const std::u16string& command,
                bool cleared) {
    blocked = cleared;
    if (!cleared && !putText(field, command)) blocked = 1;
}

// The interface has a 64-bit number for the moment.
void putMoment(WordPair& field, const dsDate& moment) {
    field.set(static_cast<std::uint64_t>(moment.isZero() ? 0 : dateToTime(moment)));
}

Rc fillFixedFields(piImgSendIn& in, const ImageObject& image, const ImageRequest& request,
                   const clientOptions& options) {
    in.version = 5;
    in.handle = image.handle();
    in.firstValue = static_cast<std::uint32_t>(image.groupLeader >> 32);
    in.secondValue = static_cast<std::uint32_t>(image.groupLeader);
    in.dedupDisabled = image.dedupDisabled;
    const bool named =
        putText(in.fsName, image.source.fs) &&
        putText(in.hl, image.source.hl.str().append(image.source.ll)) &&
        putText(in.fromNode, image.fromNode) && putText(in.origFsName, image.source.space->origFsName) &&
        putText(in.secondName, toUtf16(request.folder)) && putText(in.imageName, request.name) &&
        putText(in.cacheLocation, options.snapshotCacheLocation);
    in.drive = image.source.driveLetter;
    const std::u16string folder = pathMap().toWindows(request.folder);
    const Volume* const drive = folder.empty() ? nullptr : pathMap().drive(folder.front());
    if (drive && !drive->directory.empty()) {
        in.folderDrive = static_cast<char>(folder.front());
        in.driveFolder = static_cast<std::uint8_t>(drive->directory.size());
    }
    in.objectType = 6;
    in.isRaw = request.isRaw;
    putMoment(in.snapshotValue, request.moment.taken);
    in.firstLater.set(request.moment.firstLater);
    in.bufferSize = imageBufferSize(TEST_IMGREADSIZE);
    in.one = 1;
    in.imageObject = reinterpret_cast<std::uintptr_t>(&image);
    in.gapSize = options.imageGapSize;
    in.cacheSize = static_cast<std::uint32_t>(options.snapshotCacheSize);
    putCommand(in.preCmd, in.preCmdBlocked, options.preSnapshotCmd, options.preSnapshotCleared);
    putCommand(in.postCmd, in.postCmdBlocked, options.postSnapshotCmd, options.postSnapshotCleared);
    in.idleRetries = options.snapshotFsIdleRetries;
    in.idleWait = options.snapshotFsIdleWait.wait;
    in.idleWaitMin = options.snapshotFsIdleWait.minimum;
    in.idleWaitMinGiven = options.snapshotFsIdleWait.minimumGiven;
    in.signalsByCondition = !testFlag(TEST_IMGTHREADSIGNAL);
    in.buildsVolumeTable = testFlag(TEST_IMGBUILDVOLUMETABLE);
    in.skipsBadSectors = !testFlag(TEST_IMGFILLBADSECTORS);
    if (testFlag(TEST_REMOUNTINTERVAL) && testFlag(TEST_REMOUNTATTEMPTS)) {
        in.remountInterval = static_cast<std::uint32_t>(testFlagNumber(TEST_REMOUNTINTERVAL));
        in.remountAttempts = static_cast<std::uint32_t>(testFlagNumber(TEST_REMOUNTATTEMPTS));
    }
    return named ? rc::success : rc::nameTooLong;
}

// What INCLUDE.IMAGE says of a volume.
const ieImageOptions* statementFor(const fileSpec_t& volume, const std::string& folder,
                                   const clientOptions& options) {
    if (!options.inclExcl) return nullptr;
    const ieEntry* const entry = mxFindOptionEntry(*options.inclExcl, imageMatchName(volume, folder, options),
                                                   IeKind::image, matchCase(), IeMode::include);
    return entry ? entry->details().imageOptions.get() : nullptr;
}

Rc decideHow(piImgSendIn& in, const ImageObject& image, const ImageRequest& request,
             const clientOptions& options) {
    choose(in, options.snapshotProviderImage);
    if (const ieImageOptions* const own = statementFor(image.source, request.folder, options))
        GetInclImageOptions(in, *own, options);
    if (request.dynamic || !request.snapshotVolume.empty()) {
        choose(in, SnapshotProvider::none);
        in.isStatic = 0;
    }
    if (request.snapshotVolume.empty()) {
        // Its device may have another name than its images, and these may be those of another node.
        const LinuxPath named(textIn(in.fsName) + textIn(in.hl));
        if (request.device.empty() || named.view() == request.device) return {};
        in.hasSnapshotVolume = 1;
        return putText(in.snapshotVolume, pathMap().toWindows(request.device)) ? rc::success
                                                                               : rc::nameTooLong;
    }
    // People's commands have run around the snapshot.
    putCommand(in.preCmd, in.preCmdBlocked, u"", true);
    putCommand(in.postCmd, in.postCmdBlocked, u"", true);
    in.hasSnapshotVolume = 1;
    in.snapshotVolumeValue = request.snapshotValue;
    return putText(in.snapshotVolume, request.snapshotVolume) ? rc::success : rc::nameTooLong;
}

// The volume's own statement goes before the options, unless a program has said otherwise for all.
struct SnapshotWish {
    SnapshotProvider provider = SnapshotProvider::none;
    bool isWish = false;  // without one a snapshot is taken where one is needed
    SnapshotCommands commands;
};

SnapshotWish wishFor(const fileSpec_t& volume, const std::string& folder, const clientOptions& options) {
    const ieImageOptions* const own = statementFor(volume, folder, options);
    const auto from = [&](OptionId id, bool isFree) -> const clientOptions& {
        return own && own->given(id) && isFree ? own->values : options;
    };
    const auto source = [&](OptionId id) { return sourceOfOption(options, id); };
    using enum OptionId;
    const clientOptions& provider =
        from(snapshotProviderImage, (source(snapshotProviderImage) & optionSource::application) == 0);
    const clientOptions& before = from(preSnapshotCmd, source(preSnapshotCmd) != optionSource::application);
    const clientOptions& after = from(postSnapshotCmd, source(postSnapshotCmd) != optionSource::application);
    return {.provider = provider.snapshotProviderImage,
            .isWish = (sourceOfOption(provider, snapshotProviderImage) & anybody) != 0,
            .commands = {.before = before.preSnapshotCleared ? u"" : before.preSnapshotCmd,
                         .after = after.postSnapshotCleared ? u"" : after.postSnapshotCmd}};
}

// What a plug-in answers before the server had to do with the image.
bool isForOtherSession(Rc rc) {
    constexpr Rc theirs[] = {rc::newSessionWanted, rc::newSessionWithoutDedup, rc::sendUncompressed};
    return std::ranges::find(theirs, rc) != std::end(theirs);
}

// Nobody keeps still what is read while it changes.
void tellOfDatabasesOn(const MountedFileSystem& mount) {
    const std::vector<MountedFileSystem> mounts = mountsOf("");
    std::vector<std::string> folders;  // parts of it may be mounted by themselves
    for (const MountedFileSystem& one : mounts)
        if (one.device == mount.device) folders.push_back(one.directory);
    for (const std::string& database : databasesAtWork(folders))
        if (const auto* const holder = holderOf(database, mounts); holder && holder->device == mount.device)
            nlPrintf(24606, toUtf16(database));
}

Rc takeSnapshot(const fileSpec_t& volume, const std::string& device, const clientOptions& options,
                ImageRequest& request) {
    if (request.dynamic || !request.snapshotVolume.empty()) return {};
    const SnapshotWish wish = wishFor(volume, request.folder, options);
    if (wish.isWish && wish.provider == SnapshotProvider::none) return {};
    const Rc rc = VolumeSnapshot::take(device, wish.commands, request.snapshot);
    if (request.snapshot) request.snapshotVolume = request.snapshot->volume();
    if (rc != rc::providerMissing) return rc;
    // Others who use the volume keep its image from being made, which is told then.
    if (wish.isWish)
        nlPrintf(11487, snapshotProviderText(wish.provider), typedPathOf(fmGetRealFullName(volume)));
    return {};
}

}  // namespace

std::u16string imageMatchName(const fileSpec_t& volume, const std::string& folder,
                              const clientOptions& options) {
    constexpr std::u16string_view end = u"\\IMGHL\\IMGLL";
    const std::u16string mounted =
        folder.empty() ? std::u16string() : pathMap().toWindows(folder).append(end);
    const bool goesByFolder = !mounted.empty() && options.inclExcl &&
                              mxMatchOptionList(*options.inclExcl, mounted, IeKind::image, matchCase());
    return goesByFolder ? mounted : fmGetRealFullName(volume).append(end);
}

void GetInclImageOptions(piImgSendIn& in, const ieImageOptions& own, const clientOptions& options) {
    const auto says = [&](OptionId id) {
        return own.given(id) && sourceOfOption(options, id) != optionSource::application;
    };
    if (own.given(OptionId::snapshotProviderImage) &&
        (sourceOfOption(options, OptionId::snapshotProviderImage) & optionSource::application) == 0)
        choose(in, own.values.snapshotProviderImage);
    if (says(OptionId::postSnapshotCmd))
        putCommand(in.postCmd, in.postCmdBlocked, own.values.postSnapshotCmd, own.values.postSnapshotCleared);
    if (says(OptionId::preSnapshotCmd))
        putCommand(in.preCmd, in.preCmdBlocked, own.values.preSnapshotCmd, own.values.preSnapshotCleared);
    if (says(OptionId::imageGapSize)) in.gapSize = own.values.imageGapSize;
}

Rc imgSelective(ImageObject& image, const ImageRequest& request) {
    if (const Rc rc = image.imgOpen(); rc.failed()) return rc;
    const Options options = image.session().options();
    const auto in = std::make_unique<piImgSendIn>();
    Rc rc = fillFixedFields(*in, image, request, *options);
    if (rc.ok()) rc = decideHow(*in, image, request, *options);
    piImgSendOut out{};
    if (rc.ok()) {
        ZAR_TRACE(TR_IMAGE, "imgSelective(): volume '%s%s', provider %u, static %u, gap %u KB",
                  image.source.fs, image.source.hl, in->provider, in->isStatic, in->gapSize);
        rc = image.call<imageEntry::Send>(imageEntry::send, in.get(), &out, &ImageCallback);
    }
    ZAR_TRACE(TR_IMAGE, "Exit imgSelective rc :%d", rc);
    const Rc closed = image.imgClose();
    return rc.failed() ? rc : closed;
}

// --- The kind ---

// From here on it goes by the name that its images have.
static Rc nameVolume(const std::string& device, fileSpec_t& volume) {
    const std::string name = imageNameOf(device, true);
    if (name == device) return {};
    fileSpec_t named;
    const Rc rc = parseBackOperand(pathMap().toWindows(name), named, OperandParsing::lite);
    volume.hl = named.hl;
    volume.ll = named.ll;
    return rc;
}

Rc ImageBackup::prepare(baProducerCtx& ctx, baSpec& spec) {
    RawVolume volume;
    ImageRequest& request = spec.extras.get<ImageRequest>();
    request.device =
        LinuxPath(request.isLent ? request.snapshotVolume : fmGetRealFullName(spec.fileSpec)).view();
    const std::string& path = request.device;
    if (const DWORD error = volume.open(path, RawVolume::Access::read)) {
        const bool missing = error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND;
        const bool unfit = error == ERROR_DIRECTORY || error == ERROR_NOT_SUPPORTED;
        return missing ? rc::volumeMissing : unfit ? rc::unsupportedFileSystem : TransWin32Err(error);
    }
    if (const Rc rc = request.isLent ? rc::success : nameVolume(path, spec.fileSpec); rc.failed()) return rc;
    constexpr std::uint32_t zfs = 59;
    if (volume.fileSystem() == "zfs" && !imgIsFsTypeSupported(zfs)) return rc::unsupportedFileSystem;
    if (volume.isPartOfMore()) {
        std::string names;
        for (const std::string& disk : volume.disksTogether()) names += (names.empty() ? "" : ", ") + disk;
        nlOutputMsg(Severity::E,
                    formatText(u"'%s' is one disk of a btrfs that lies on several: %s. An image of one "
                               u"would be worth nothing. 'zarc incremental' backs up its files.",
                               path, names));
        return rc::unsupportedFileSystem;
    }

    attrib_t& attrib = request.attrib;
    attrib.fs = FsCode::raw;
    attrib.fileSize = volume.size();
    request.isRaw = volume.fileSystem().empty();
    // What changed since an older state of it nobody knows.
    const bool isOlder = !request.snapshotVolume.empty() && !request.isLent;
    if (const auto mount = volume.mount(); mount && !isOlder) {
        request.folder = mount->directory.empty() ? "/" : mount->directory;
        if (request.dynamic && !mount->readOnly) tellOfDatabasesOn(*mount);
    }
    request.moment.taken = ServerClock(*ctx.session).toTheirClock(dateGetCurrent());
    if (const Rc rc = cuQryNumber(*ctx.session, request.moment.firstLater); rc.failed()) return rc;
    pbFileBind(*ctx.session->policy->rules(),
               imageMatchName(spec.fileSpec, request.folder, *ctx.session->options()), attrib,
               OperationKind::image);
    if (isExcluded(pbDecision(attrib))) return rc::excludedFromBackup;
    if (attrib.mgmtClass && attrib.mgmtClass->backup) attrib.cgNum = attrib.mgmtClass->backup->number;

    if (!request.folder.empty() && !request.isLent)
        HeldFiles::keep(spec.fileSpec, request.moment, request.folder);
    return takeSnapshot(spec.fileSpec, path, *ctx.session->options(), request);
}

Rc ImageBackup::walk(baProducerCtx& ctx, baSpec& spec) {
    spec.requestDone = true;
    ctx.list.tlBegin(spec, ListKind::image);
    const attrib_t& attrib = spec.extras.get<ImageRequest>().attrib;
    reportInspected(*ctx.tasklet, spec.fileSpec, attrib);
    if (const Rc rc = ctx.list.tlBackObj(AddCode::image, spec, attrib, spec.fileSpec); rc.failed()) return rc;
    return ctx.list.tlEnd();
}

Rc ImageBackup::send(txnConCtx& ctx, txnSpec& spec) {
    TxnItem& item = spec.items.front();
    const baSpec& request = spec.funcSpec->request;
    const ImageRequest* const wanted = request.extras.find<ImageRequest>();
    std::optional<Rc> sent;  // once the server had to do with it

    Rc rc;
    const std::unique_ptr<ImageObject> image = new_ImageObject(*ctx.session, ImageUse::all, 0, rc);
    if (image) {
        image->source = item.fileSpec;
        image->groupLeader = spec.groupLeaderId;
        image->dedupDisabled = ctx.options->deduplication && !item.dedup;
        image->news = [&](piImgCallbackMsg& message) { return tellOfBackup(ctx, spec, message); };
        image->storing = [&](const PluginSource& data) {
            item.extras.get<ReadByPlugin>().data = &data;
            item.attrib.dep = {};
            item.attrib.dep.attribVersion = 101;  // a plug-in's own facts
            item.attrib.dep.special = std::make_shared<const std::vector<std::uint8_t>>(
                data.objectInfo, data.objectInfo + data.objectInfoLength);
            sent = BackupKind::send(ctx, spec);
            item.extras.get<ReadByPlugin>().data = nullptr;
            return sent->failed() ? *sent : item.status;
        };
        const ImageRequest how = wanted ? *wanted : ImageRequest();
        rc = imgSelective(*image, how);
        if (rc == answer::retry && !sent && ctx.session->options()->enableLanFree) {
            ZAR_TRACE(TR_IMAGE, "image backup will be retried from scratch via LAN-free\n");
            rc = CheckAndSwitchSession(*ctx.session, CheckFor::use, false);
            if (rc.ok()) rc = imgSelective(*image, how);
        }
    }
    const Rc why = sent.value_or(rc);
    if (why == rc::sendUncompressed) item.compress = false;
    if (sent || isForOtherSession(why)) return why;
    tlReportFailedObjects(ctx, spec, rc.failed() ? rc : Rc(rc::systemError));
    return {};
}

std::unique_ptr<ObjectSource> ImageBackup::sourceOf(const TxnItem& item) {
    const ReadByPlugin* const plugin = item.extras.find<ReadByPlugin>();
    return plugin && plugin->data ? std::make_unique<VolumeSource>(*plugin->data) : nullptr;
}

}  // namespace zar
