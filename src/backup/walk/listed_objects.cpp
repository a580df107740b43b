#include "backup/walk/listed_objects.h"

#include "backup/backup_kind.h"
#include "backup/object_news.h"
#include "backup/request_preparation.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "platform/files/files.h"
#include "settings/client_options.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

// What nobody looks at any more stands in the logs.
void logRest(FileList& list) {
    if (!optGetCurrentOptions()->enhancedAuditLogging) return;
    while (const auto entry = list.next()) {
        const std::u16string text = nlMsgTextLogW(2105, entry->text);
        if (optGetCurrentOptions()->auditLogging != AuditLogging::off) auditLogWrite(text);
    }
}

bool isFolder(const std::u16string& path) {
    const DWORD attributes = GetFileAttributesW(path.c_str());
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY);
}

}  // namespace

Rc ListedObjects::fail(const fileSpec_t& spec, Rc why) {
    if (why != rc::excludedFromBackup) ++failed_;  // left out is not failed
    return reportFailed(*ctx_.tasklet, ctx_.list.tlGetFuncSpecInfo().get(), spec, why);
}

Rc ListedObjects::next() {
    object_.reset();
    while (const auto entry = list_.next()) {
        fileSpec_t spec;
        const Rc rc = entry->rc.ok() ? parseBackOperand(entry->path, spec) : entry->rc;
        if (rc.ok()) {
            spec.fileListEntry = true;
            if (!hasOthers_) (isFolder(entry->path) ? hasFolders_ : hasOthers_) = true;
            object_ = std::move(spec);
            return {};
        }
        if (const Rc told = fail(fmNewFileSpec(u"", u"", entry->text), rc); told.failed()) return told;
    }
    return {};
}

Rc baWalkFileList(baProducerCtx& ctx, baSpec& spec, BackupKind& kind) {
    FileList& list = *spec.extras.get<FileListRequest>().list;
    spec.requestDone = true;
    ListedObjects objects(ctx, list);
    Rc rc = objects.next();
    while (rc.ok() && objects.object()) {
        baSpec part = spec;
        part.fileSpec = *objects.object();
        part.extras.get<ListedPart>().objects = &objects;
        if (const Rc unprepared = baPrepareRequest(ctx, part, kind); unprepared.failed()) {
            rc = objects.fail(part.fileSpec, unprepared);
            if (rc.ok()) rc = objects.next();
            continue;
        }
        rc = kind.walk(ctx, part);
        spec.srvCorrTable = part.srvCorrTable;  // for the next part
        spec.cliCorrTable = part.cliCorrTable;
    }
    if (objects.failed() != 0) (void)nlMsgTextLogW(2104, objects.failed());
    if (rc.failed()) logRest(list);
    // Who lists folders may take what is in them for safe.
    if (rc.ok() && objects.areFoldersAlone() && !spec.noFiles)
        nlOutputMsg(Severity::W,
                    u"The list names only folders, and means just them, not what is in them: 'find FOLDER' "
                    u"lists that, too.");
    return rc;
}

}  // namespace zar
