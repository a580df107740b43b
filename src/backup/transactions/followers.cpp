#include "backup/transactions/followers.h"

#include "backup/archive_request.h"
#include "backup/transactions/consumer_context.h"
#include "backup/walk/known_objects.h"
#include "backup/walk/listed_objects.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/codes.h"
#include "localdb/fs_statistics.h"
#include "localdb/node_replication_table.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/files/mappings.h"
#include "platform/names/path_map.h"
#include "platform/text/text_bytes.h"
#include "platform/text/unicode.h"
#include "platform/time.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/paths/file_removal.h"
#include "system/paths/path_parsing.h"
#include "verbs/file_space_verbs.h"
#include "verbs/run_history.h"

namespace zar {
namespace {

using NodeReplicationTable::DataType;

struct StoreDate {
    dsDate date;
};

// Whether it had just changed is of no interest.
std::uint64_t markOf(const attrib_t& attrib) {
    return attrib.dep.changeMark | justChanged;
}

DataType dataTypeOf(const txnSpec& spec) {
    return spec.listKind == ListKind::archive ? DataType::archive : DataType::backup;
}

}  // namespace

Rc ArchivedFileRemover::remove(const fileSpec_t& live, const TxnItem& item) {
    if (item.changedWhileRead) return rc::fileChanging;
    attrib_t read = item.attrib, now;
    std::unique_lock lock(mutex_, std::defer_lock);
    const bool hasNames = read.dep.hardLinksHash != 0;
    if (hasNames) lock.lock();
    if (const Rc rc = fioGetAttrib(live, now); rc.failed()) return rc;
    const std::uint64_t mark = markOf(now);
    // A link that was archived as its file: the file is what may have changed, and the link goes.
    const bool isLink = now.dep.bVolMountPoint && !read.dep.bVolMountPoint;
    if (isLink)
        if (const Rc rc = fioGetAttrib(item.fileSpec, now); rc.failed()) return rc;
    if (hasNames)
        for (auto next = marks_.end(); (next = marks_.find(markOf(read))) != marks_.end();)
            read.dep.changeMark = next->second;
    if (!fioIsStill(read, now)) return rc::fileChanging;
    return removeName(live, mark, hasNames && !isLink);
}

// Its other names have another mark from now on.
Rc ArchivedFileRemover::removeName(const fileSpec_t& file, std::uint64_t mark, bool hasOthers) {
    const std::u16string name = w32AddLongPathPrefix(fmGetFullName(file));
    const std::size_t end = name.rfind(u'\\') + 1;
    DWORD error = 0;
    // Who may exchange folders on the way can't put another file in the place of the one that is looked at.
    const FolderPtr folder = Folder::open(name.substr(0, end), Folder::Links::trusted, error);
    if (!folder) return rc::fileChanging;
    const std::u16string held = folder->nameOf(name.substr(end));
    DirectoryEntry entry;
    error = readEntry(held, entry);
    if (error || (RecordMaker().markOfChange(name, entry) | justChanged) != mark) return rc::fileChanging;
    const FileHandle open(
        uc_OpenObject(held, FILE_READ_DATA, error, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE));
    // What a program writes to a file without a name is lost, and nobody tells it.
    if (isOpenElsewhere(open.get())) return rc::fileInUse;
    // Nor does anybody come to it by its name, or put another one there, between the last look and its end.
    // On a full disk there may be no room for a second name.
    std::u16string last = folder->nameOf(u".archived-" + toUtf16(std::to_string(entry.fileIndex)));
    if (!uc_MoveFileEx(held, last, 0, error)) {
        last = held;
    } else if (DirectoryEntry now; readEntry(last, now) != 0 || now.fileIndex != entry.fileIndex ||
                                   now.size != entry.size || now.lastWriteTime != entry.lastWriteTime ||
                                   isOpenElsewhere(open.get())) {
        (void)uc_MoveFileEx(last, held, 0, error);
        return rc::fileChanging;
    }
    const Rc rc = psFileRemove(last);
    if (!hasOthers) return rc;
    FILE_BASIC_INFO after;
    if (rc.failed() || !GetFileInformationByHandleEx(open.get(), FileBasicInfo, &after, sizeof after))
        return rc;
    entry.changeTime = fileTime(static_cast<std::uint64_t>(after.ChangeTime.QuadPart));
    const std::uint64_t next = RecordMaker().markOfChange(name, entry) | justChanged;
    marks_[mark] = next;
    marks_.erase(next);  // the last one leads nowhere
    return rc;
}

void ArchivedFileRemover::committed(txnConCtx&, const funcSpecInfo&, const TxnItem& item, BackupEvent& news) {
    if (!rowOf(item.kind).deletesLocal) return;
    fileSpec_t live = item.fileSpec;  // also when its snapshot was read
    fmSetSpecUseVolAlias(live, false);
    const Rc rc = remove(live, item);
    if (rc.failed())
        tellWarning(formatText(u"%s was archived, but stays here: %s.", typedPathOf(fmGetFullName(live)),
                               rc == rc::fileChanging ? u"it has changed since"
                               : rc == rc::fileInUse  ? u"a program has it open"
                                                      : u"it can't be deleted"));
    news.localDelete = rc;
}

Rc StoreDateKeeper::beforeVote(txnConCtx& ctx, txnSpec& spec) {
    if (!ctx.options->failOverMode || !sessTestFuncMap(*ctx.session, ServerFunction::version7_1)) return {};
    const dsDate now = spec.extras.get<StoreDate>().date = dateGetCurrent();
    return cuFSUpdEnhanced(*ctx.session, {.fsID = spec.fsValue,
                                          .actions = static_cast<std::uint64_t>(dataTypeOf(spec)),
                                          .dateTimeStamp = now,
                                          .ownTransaction = false});
}

void StoreDateKeeper::afterCommit(txnConCtx& ctx, const txnSpec& spec) {
    const SessionAttributes& session = ctx.session->attr;
    if (const auto* const stored = spec.extras.find<StoreDate>())
        (void)NodeReplicationTable::setLastStoreDate(
            dataTypeOf(spec), fmGetRealFsName(spec.funcSpec->request.fileSpec), session.primaryServerName,
            session.names.node(), stored->date);
}

std::string nameOfRun(const baSpec& request) {
    using enum RequestType;
    if (!isOneOf(request.opType, incremental, incrByDate, selective, archive, snapDiff, image, imageOffline))
        return {};
    const auto* const archived = request.extras.find<ArchiveRequest>();
    if (request.extras.find<FileListRequest>() || request.extras.find<ListedPart>())
        return archived ? archiveName(archived->description, listedFiles) : runName(listedFiles);
    const std::u16string_view name = request.fileSpec.ll;
    const bool takesAll = request.fullFs || request.allNames || name.size() < 2 || name == u"\\*";
    std::u16string folder = request.fileSpec.hl.str();
    if (!takesAll)
        folder += name;
    else if (request.extras.find<KnownObjects>())
        return runAfterImage(folder);
    else if (!request.subdirs || request.noFiles)
        folder += u"\\*";  // it ends no run that was to take the files of all folders
    return archived ? archiveName(archived->description, folder) : runName(folder);
}

Rc RunKeeper::beforeVote(txnConCtx& ctx, txnSpec& spec) {
    const std::string name = nameOfRun(spec.funcSpec->request);
    if (name.empty() || !sessTestFuncMap(*ctx.session, ServerFunction::version7_1)) return {};
    return cuFSUpdEnhanced(*ctx.session, {.fsID = spec.fsValue,
                                          .actions = fsUpdate::runBegins,
                                          .fsInfo = bytesOf(name),
                                          .ownTransaction = false});
}

void FigureKeeper::committed(txnConCtx&, const funcSpecInfo& funcSpec, const TxnItem& item, BackupEvent&) {
    if (!funcSpec.request.fsStats) return;
    using enum AddCodeRow::Count;
    const AddCodeRow::Count how = rowOf(item.kind).count;
    funcSpec.request.fsStats->count({.backedUp = how == sent,
                                     .expired = how == expired,
                                     .updated = how == updated,
                                     .bytes = how == sent ? item.attrib.fileSize : 0});
}

}  // namespace zar
