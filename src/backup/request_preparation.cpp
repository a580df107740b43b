#include "backup/request_preparation.h"

#include "backup/backup_kind.h"
#include "base/codes.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "filespace/attribute_updates.h"
#include "filespace/codes.h"
#include "filespace/registration.h"
#include "filespace/unicode_rename.h"
#include "localdb/fs_statistics.h"
#include "object/file_names.h"
#include "options/statements/image_options.h"
#include "options/statements/statement_matching.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "system/machine/file_subsystem.h"
#include "system/paths/path_parsing.h"
#include "wire/names.h"

namespace zar {
namespace {

Rc checkLengths(SessionObject& session, const baSpec& spec) {
    const NameLimits longest = nameLimitsOf(session);
    if (spec.fileSpec.hl.size() > longest.highLevel) return rc::pathTooLong;
    return spec.fileSpec.ll.size() > longest.lowLevel ? rc::nameTooLong : rc::success;
}

// A file space from the time before Unicode names may get another name first.
Rc baHandleFsRename(baProducerCtx& ctx, const baSpec& spec) {
    SessionObject& session = *ctx.session;
    const FsRename client = fsGetFsRenameState(session);
    if (client == FsRename::undecided || client == FsRename::notNow) return {};
    FsRenameId fileSpace;
    if (const Rc rc = fsGetFsRenameId(session, spec.fileSpec, *spec.srvCorrTable, fileSpace); rc.failed())
        return rc;
    const bool isAsked = fileSpace.state == FsRename::check ||
                         (fileSpace.state == FsRename::setToNone && client == FsRename::allByServer);
    if (!fileSpace.found || !isAsked) return {};

    FsRename state = client;
    if (client == FsRename::prompt) {
        BackupEvent question;
        question.spec = &spec.fileSpec;
        state = fsMapRenameAnswer(ctx.tasklet->ccBackStatusCallbackRoutine(BackupNews::fsRename, question));
    }
    if (state == FsRename::noAnswer) return rc::abortedByUser;
    return fsUpdFilespace(session, spec.fileSpec, fileSpace.fsID, *spec.srvCorrTable, state);
}

Rc prepareFileSpace(baProducerCtx& ctx, baSpec& spec) {
    SessionObject& session = *ctx.session;
    baGiveFileSpaceTables(spec);
    fmResolveVolume(spec.fileSpec);
    if (const Rc rc = baHandleFsRename(ctx, spec); rc.failed()) return rc;
    if (spec.srvCorrTable->ctGetCount() == 0)
        if (const Rc rc = spec.srvCorrTable->ctGetTable(session); rc.failed()) return rc;
    if (const Rc rc = fsPrepareFilespace(session, *spec.cliCorrTable, *spec.srvCorrTable, spec.fileSpec);
        rc.failed())
        return rc;

    const ServerCorrEntryPtr atServer = spec.srvCorrTable->ctFindCorrItem(spec.fileSpec.fsID);
    if (!atServer) return rc::unknownFileSpace;
    if (atServer->failOverWriteDelay != 0) return rc::fileSpaceWaits;
    if (spec.opType == RequestType::incrByDate && spec.dateSince.isZero())
        spec.dateSince = beforeBackupOf(*atServer, session);
    if (isOneOf(spec.opType, RequestType::incremental, RequestType::incrByDate)) {
        const FsIntegrity integrity = spec.srvCorrTable->ctCheckFSIntegrity(session, atServer->fsName);
        spec.isIntegral = integrity == FsIntegrity::isIntegral;
        spec.integrityRc = static_cast<std::int32_t>(integrity);
        if (!spec.isIntegral) spec.journaled = false;
    }
    return {};
}

// The statement of the innermost folder on the way to what is backed up.
const ieImageOptions* includeFsOf(const clientOptions& options, const std::u16string& volume,
                                  std::u16string_view folder) {
    if (!options.inclExcl) return nullptr;
    while (true) {
        const std::u16string name = volume + std::u16string(folder) + u"\\IE_FS\\IE_FS";
        const ieEntry* const entry = mxFindOptionEntry(*options.inclExcl, name, IeKind::fs, matchCase());
        if (entry) return entry->details().imageOptions.get();
        if (folder.empty()) return nullptr;
        folder = folder.substr(0, std::min(folder.rfind(u'\\'), folder.size()));
    }
}

std::u16string volumeOf(const fileSpec_t& spec) {
    std::u16string volume = fmGetRealVolume(spec);
    return volume.empty() ? std::u16string(fmGetRealFsName(spec)) : volume;
}

// INCLUDE.FS may say for one file space, or a folder of it, how it is compared.
void baHandleFileSpaceInclExcl(const clientOptions& options, baSpec& spec) {
    if (const ieImageOptions* own = includeFsOptions(options, spec.fileSpec)) {
        if (own->given(OptionId::memoryEfficientBackup)) {
            spec.diskCacheMethod = own->values.diskCacheMethod;
            spec.inventoryMode = own->values.memoryEfficientBackup ? InventoryMode::perDirectory
                                                                   : InventoryMode::wholeFileSpace;
        }
        if (own->given(OptionId::diskCacheLocation)) spec.diskCacheLoc = own->values.diskCacheLocation;
    }
    if (spec.diskCacheLoc.empty()) spec.diskCacheLoc = volumeOf(spec.fileSpec);
}

}  // namespace

dsDate beforeBackupOf(const FileSpaceRecord& atServer, SessionObject& session) {
    constexpr std::int64_t step = 2;
    const dsDate began =
        ServerClock(session).toOurClock(std::min(atServer.backStartDate, atServer.backCompleteDate));
    return began.isZero() ? began : dateFromTime(dateToTime(began) - step);
}

NameLimits nameLimitsOf(SessionObject& session) {
    const bool longNames = sessTestFuncMap(session, ServerFunction::longLowLevel);
    const bool longPaths =
        longNames && sessTestFuncMap(session, ServerFunction::version5_5) && !testFlag(TEST_DISABLELONGNAME);
    return {.highLevel = longPaths ? std::uint16_t{maxHighLevel} : std::uint16_t{1024},
            .lowLevel = longNames ? std::uint16_t{maxLowLevel} : std::uint16_t{256}};
}

const ieImageOptions* includeFsOptions(const clientOptions& options, const fileSpec_t& spec) {
    return includeFsOf(options, volumeOf(spec), spec.hl.view());
}

const ieImageOptions* includeFsOptions(const clientOptions& options, std::u16string_view folder) {
    constexpr std::size_t drive = 2;
    return includeFsOf(options, std::u16string(folder.substr(0, drive)),
                       folder.substr(std::min(drive, folder.size())));
}

void baGiveFileSpaceTables(baSpec& spec) {
    if (!spec.cliCorrTable) spec.cliCorrTable = std::make_shared<ClientCorrTable>();
    if (!spec.srvCorrTable) spec.srvCorrTable = std::make_shared<ServerCorrTable>();
}

Rc baPrepareRequest(baProducerCtx& ctx, baSpec& spec, BackupKind& kind) {
    ZAR_TRACE(TR_GENERAL, "=========> Entering baPrepareRequest(),  objectType = %u", spec.objType);
    const auto lock = ctx.list.tlLockSessionTimed();
    if (const Rc rc = checkLengths(*ctx.session, spec); rc.failed()) return rc;
    psSetFsInfoBackupFlag(sessTestFuncMap(*ctx.session, ServerFunction::objectGroups));
    if (!kind.hasFileSpace()) return kind.prepare(ctx, spec);

    SessionKeeper keeper(ctx.session, ctx.list.restartNotify());
    if (const Rc rc = keeper.run([&] { return prepareFileSpace(ctx, spec); }); rc.failed()) return rc;
    if (spec.opType == RequestType::incremental)
        baHandleFileSpaceInclExcl(*ctx.session->options(), spec);
    else
        spec.diskCacheMethod = false;
    if (isOneOf(spec.opType, RequestType::incremental, RequestType::incrByDate, RequestType::selective,
                RequestType::archive, RequestType::groupSelective, RequestType::groupIncremental)) {
        spec.fsStats = std::make_shared<FsStatistics>(spec.fileSpec.fs, ctx.session->options()->configDir);
        (void)spec.fsStats->load();
    }
    return kind.prepare(ctx, spec);
}

void baUpdateFsStatistics(baProducerCtx& ctx, baSpec& spec) {
    if (!spec.fsStats || ctx.list.tlGetFuncSpecRC().failed()) return;
    FsStatistics& statistics = *spec.fsStats;
    if (!countsWhole(spec) && !hasLongerPath(statistics)) return;
    statistics.totalLocalFiles = statistics.scannedFiles;
    statistics.totalLocalDirs = statistics.scannedDirs;
    const std::uint64_t whole = countsWhole(spec) ? fsUpdate::objectCount : 0;
    if (sessTestFuncMap(*ctx.session, ServerFunction::version5_4)) {
        const auto lock = ctx.list.tlLockSessionTimed();
        const Rc rc =
            cuFSUpdEx(*ctx.session, {.fsID = spec.fileSpec.fsID,
                                     .actions = fsUpdate::maxPathLength | whole,
                                     .maxPathLength = static_cast<std::uint32_t>(statistics.maxPath),
                                     .objectCount = statistics.scannedFiles + statistics.scannedDirs});
        if (rc.failed()) ZAR_TRACE(TR_STATS, "baUpdateFsStatistics(): the server's are left, rc = %d\n", rc);
    }
}

}  // namespace zar
