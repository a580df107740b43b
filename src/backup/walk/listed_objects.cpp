#include "backup/walk/listed_objects.h"

#include <algorithm>

#include "backup/backup_kind.h"
#include "backup/object_news.h"
#include "backup/request_preparation.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "settings/client_options.h"
#include "system/paths/operands.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

// What nobody looks at any more stands in the logs. Answers how much that is.
std::uint32_t logRest(const fileSpec_t* atHand, FileList& list) {
    const Options options = optGetCurrentOptions();
    std::uint32_t count = 0;
    const auto log = [&](const std::u16string& name) {
        ++count;
        if (!options->enhancedAuditLogging) return;
        const std::u16string text = nlMsgTextLogW(2105, name);
        if (options->auditLogging != AuditLogging::off) auditLogWrite(text);
    };
    if (atHand) log(fmGetRealFullName(*atHand));
    while (const auto entry = list.next()) log(entry->text);
    return count;
}

void baMapFileToSnapshot(const FileListRequest& request, fileSpec_t& object) {
    const auto snapshot =
        std::ranges::find(request.snapshots, object.fs.view(), &FileListRequest::Snapshot::fileSpace);
    if (snapshot != request.snapshots.end()) fmUseVolAlias(object, snapshot->path, snapshot->handle);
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
        const Rc rc =
            entry->rc.ok() ? parseNextOperand(entry->path, last_ ? &*last_ : nullptr, spec) : entry->rc;
        if (rc.ok()) {
            spec.fileListEntry = true;
            if (!hasOthers_) (isFolder(entry->path) ? hasFolders_ : hasOthers_) = true;
            last_ = object_ = std::move(spec);
            return {};
        }
        if (const Rc told = fail(fmNewFileSpec(u"", u"", entry->text), rc); told.failed()) return told;
    }
    return {};
}

Rc baWalkFileList(baProducerCtx& ctx, baSpec& spec, BackupKind& kind) {
    const FileListRequest& request = spec.extras.get<FileListRequest>();
    FileList& list = *request.list;
    spec.requestDone = true;
    baGiveFileSpaceTables(spec);  // the same ones for all parts: other threads look things up there meanwhile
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
        request.fileSpaces->insert(part.fileSpec.fsID);
        baMapFileToSnapshot(request, part.fileSpec);
        rc = kind.walk(ctx, part);
    }
    const std::uint32_t left = objects.failed() + (rc.failed() ? logRest(objects.object(), list) : 0);
    if (left != 0) (void)nlMsgTextLogW(2104, left);
    // Who lists folders may take what is in them for safe.
    if (rc.ok() && objects.areFoldersAlone() && !spec.noFiles)
        tellWarning(
            u"The list names only folders, and means just them, not what is in them: 'find FOLDER' lists "
            u"that, too.");
    return rc;
}

}  // namespace zar
