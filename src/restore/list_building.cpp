#include "restore/list_building.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/trace.h"
#include "filedata/attribute_reading.h"
#include "filedata/object_access.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "options/statement_matching.h"
#include "restore/destination_names.h"
#include "restore/restore_kind.h"
#include "system/unc_names.h"
#include "verbs/backup_queries.h"
#include "verbs/directory_tree.h"

namespace zar {
namespace {

constexpr unsigned answersBetweenNews = 1000;
constexpr Rc versionGone{4};  // the server does not have it any more

bool isDirectory(const attrib_t& attrib) {
    return (attrib.type & objectType::kind) == 2;
}

Rc nothingFoundIsFine(Rc rc) {
    return rc == Rc(abortNoMatch) ? rc::success : rc;
}

class ListBuilder {
public:
    ListBuilder(restoreObj& restObj, restoreSpec& spec)
        : restObj_(restObj),
          spec_(spec),
          statements_(restObj.options->inclExcl),
          useTree_(spec.subdir && !spec.filesOnly && !spec.sysObjFlagB),
          tree_(NameOrder(spec.srcFileSpec), spec.srcFileSpec.space->escapeCharacter) {}

    Rc build();
    Rc addKnown(BackupObject& object);

private:
    struct Query {
        std::u16string_view hl, ll;
        ObjType type;
    };
    Rc ask(const Query& query, bool useTree);
    Rc takeAnswer(BackupObject& object, bool useTree);
    Rc take(BackupObject& object, bool useTree);

    bool isInWindow(const BackupObject& object) const;
    bool staysAsItIs(const BackupObject& object, Rc& told);
    Rc tellSkipped(const BackupObject& object, const attrib_t& local);
    Rc tellFailed(const BackupObject& object, Rc why);
    Rc tellRequestFailed(Rc why);
    void fillNews(const BackupObject& object);
    void rpCheckRestoreExclude(BackupObject& object);
    Rc add(const BackupObject& object);

    enum class Existing : bool { skip, add };
    Rc addDirectory(std::u16string_view hl, std::u16string_view ll, Existing existing);
    Rc addPath(Existing existing);
    Rc rpRestoreDirPath() { return addPath(Existing::add); }
    Rc GetTopLevelDir2Restore() { return spec_.filesOnly ? rc::success : addPath(Existing::skip); }
    Rc AddRemainingDirs();
    Rc findEmptyFolder();
    Rc tellGoneVersions(const std::u16string& below);

    restoreObj& restObj_;
    restoreSpec& spec_;
    const std::shared_ptr<const ieListAnchor> statements_;
    const bool useTree_;
    DirTree tree_;
    RestoredName destination_;         // of the answer at hand
    bool passesDirectories_ = false;   // those that objects need, whatever their dates
    bool asksDefunct_ = false;
    std::optional<bool> allExcluded_;  // that were asked for; none: there was nothing to decide
};

Rc ListBuilder::build() {
    const fileSpec_t& source = spec_.srcFileSpec;
    ZAR_TRACE(TR_RESTORE, "Issuing query for node:'%s' owner:'%s'\n", spec_.nodeName, spec_.ownerName);
    ZAR_TRACE(TR_RESTORE, "fsID: %lu\n\tfs:'%s' hl:'%s' ll:'%s'\n", source.fsID, source.fs, source.hl,
              source.ll);
    const Rc first = ask({source.hl, source.ll, restObj_.objType}, useTree_);
    if (nothingFoundIsFine(first).failed()) return first;

    std::u16string below = source.hl.str();
    (below += source.space->dirDelimiter) += u'*';
    if (spec_.subdir) {
        if (const Rc rc = nothingFoundIsFine(ask({below, source.ll, restObj_.objType}, useTree_));
            rc.failed())
            return rc;
    }
    if (!spec_.bringsObjects) return spec_.objectsAdded ? rc::success : first;
    if (spec_.pitDate && !spec_.dirsOnly)
        if (const Rc rc = tellGoneVersions(below); rc.failed()) return rc;
    if (allExcluded_ == true)
        if (const Rc told = tellRequestFailed(rc::excludedFromBackup); told.failed()) return told;

    if (spec_.dirPathEntries && !spec_.filesOnly && (!spec_.sysObjFlagB || !source.hl.empty()))
        if (const Rc rc = rpRestoreDirPath(); rc.failed()) return rc;
    if (useTree_ && !spec_.objectsAdded && source.ll == u"\\*" && !source.hl.empty())
        if (const Rc rc = findEmptyFolder(); rc.failed()) return rc;
    if (spec_.objectsAdded && (useTree_ || !source.hl.empty()))
        if (const Rc rc = useTree_ ? AddRemainingDirs() : GetTopLevelDir2Restore(); rc.failed()) return rc;
    return source.fileListEntry ? first : rc::success;
}

// The rules of the server keep no version for ever: a folder as it was may lack some.
Rc ListBuilder::tellGoneVersions(const std::u16string& below) {
    const fileSpec_t& source = spec_.srcFileSpec;
    asksDefunct_ = true;
    Rc rc = nothingFoundIsFine(ask({source.hl, source.ll, ObjType::file}, false));
    if (rc.ok() && spec_.subdir) rc = nothingFoundIsFine(ask({below, source.ll, ObjType::file}, false));
    asksDefunct_ = false;
    return rc;
}

// An empty folder is all that there is of itself, and found even if it stays as it is.
Rc ListBuilder::findEmptyFolder() {
    const std::u16string_view path = spec_.srcFileSpec.hl;
    const std::size_t last = std::min(path.rfind(spec_.srcFileSpec.space->dirDelimiter), path.size() - 1);
    const Rc rc = ask({path.substr(0, last), path.substr(last), ObjType::directory}, true);
    spec_.objectsAdded |= rc.ok();
    return nothingFoundIsFine(rc);
}

Rc ListBuilder::addKnown(BackupObject& object) {
    if (spec_.dirsOnly && !isDirectory(object.attrib)) return {};
    if (const Rc rc = take(object, false); rc.failed()) return rc;
    return spec_.bringsObjects ? GetTopLevelDir2Restore() : rc::success;
}

// --- Answers ---

Rc ListBuilder::ask(const Query& query, bool useTree) {
    fileSpec_t pattern = spec_.srcFileSpec;
    pattern.hl = query.hl;
    pattern.ll = query.ll;
    const BackupQuery question{
        .spec = pattern,
        .objType = query.type,
        .node = spec_.nodeName,
        .owner = spec_.ownerName,
        .objState = restObj_.objState,
        .pitDate = spec_.pitDate.value_or(dsDate()),
        .versionId = spec_.versionId,
        .tocSetToken = spec_.corrTable ? spec_.corrTable->ctGetObjSetId() : 0,
        .defunct = asksDefunct_,
    };
    RestoreKind* const kind = kindOf(spec_);
    if (!kind) return rc::systemError;
    std::size_t unreadable = 0;
    const Rc rc = kind->query(
        restObj_, spec_, question, [&](BackupObject& object) { return takeAnswer(object, useTree); },
        unreadable);
    if (rc.failed()) return rc;
    // Nobody knows their names: the request they belong to is named for them.
    for (; unreadable > 0; --unreadable)
        if (const Rc told = tellRequestFailed(rc::attributesUndecodable); told.failed()) return told;
    return {};
}

Rc ListBuilder::takeAnswer(BackupObject& object, bool useTree) {
    if (asksDefunct_ && !object.isDefunct) return {};
    if (object.isDefunct)
        return object.ll.empty() ? tellRequestFailed(versionGone) : tellFailed(object, versionGone);
    if (const Rc rc = take(object, useTree); rc.failed()) return rc;
    const bool tells = ++restObj_.notifyInfo.filesProcessed % answersBetweenNews == 0;
    return tells ? restObj_.report(RestoreNews::filesProcessed) : rc::success;
}

// Decides about one object. 0 to go on.
Rc ListBuilder::take(BackupObject& object, bool useTree) {
    if (!passesDirectories_ && !isInWindow(object)) return {};
    if (statements_ && statements_->restoreExcludes) rpCheckRestoreExclude(object);

    const Rc named = rpBuildOneFile(spec_, object.hl, object.ll, destination_);
    if (named.failed()) return tellFailed(object, named);
    if (isDirectory(object.attrib)) {
        if (!rcCheckDirScope(spec_, object.hl, object.ll, destination_)) return {};
        if (useTree)
            if (const Rc rc = tree_.dtAddDir(object.hl + object.ll, object.attrib); rc.failed()) return rc;
    } else if (Rc told; spec_.bringsObjects && staysAsItIs(object, told)) {
        spec_.objectsAdded = true;
        return told;
    }
    if (const Rc rc = add(object); rc.failed()) return rc;
    return useTree && !object.hl.empty() ? tree_.dtAddDir(object.hl) : rc::success;
}

bool ListBuilder::isInWindow(const BackupObject& object) const {
    const dsDate& date = object.record.insDate;
    return (!spec_.fromDate || date >= *spec_.fromDate) && (!spec_.toDate || date <= *spec_.toDate);
}

// A local file that the user's options protect.
bool ListBuilder::staysAsItIs(const BackupObject& object, Rc& told) {
    const bool never = restObj_.shared.globalData->replaceMode == Replace::no;
    if (!never && !spec_.restoreIfNewer) return false;
    attrib_t local;
    if (fioGetAttrib(destinationSpec(spec_, destination_.hl, destination_.ll), local).failed()) return false;
    if (!never && fioCmpWriteTime(object.attrib, local)) return false;
    told = tellSkipped(object, local);
    return true;
}

void ListBuilder::fillNews(const BackupObject& object) {
    restNotifyInfo& info = restObj_.notifyInfo;
    info.fsID = object.fsID;
    info.source = {spec_.srcFileSpec.fs.str(), object.hl, object.ll};
    info.destination = {destinationSpec(spec_, {}, {}).fs.str(), destination_.hl, destination_.ll};
    info.attrib = &object.attrib;
    info.hasDestination = spec_.destFileSpec.has_value();
}

Rc ListBuilder::tellSkipped(const BackupObject& object, const attrib_t& local) {
    fillNews(object);
    restNotifyInfo& info = restObj_.notifyInfo;
    info.attrib = &local;
    info.serverAttrib = &object.attrib;
    info.promptKind = PromptKind::skip;
    const Rc told = restObj_.report(RestoreNews::fileExists, restoreAnswer::skip);
    info.promptKind = PromptKind::ask;
    info.attrib = info.serverAttrib = nullptr;
    return told == rc::abortedByUser ? told : rc::success;
}

Rc ListBuilder::tellFailed(const BackupObject& object, Rc why) {
    destination_ = {object.hl, object.ll};
    fillNews(object);
    spec_.objectsAdded = true;
    const Rc told = restObj_.report(RestoreNews::failed, why);
    restObj_.notifyInfo.attrib = nullptr;
    return told;
}

Rc ListBuilder::tellRequestFailed(Rc why) {
    BackupObject object;
    object.hl = spec_.srcFileSpec.hl.str();
    object.ll = spec_.srcFileSpec.ll.str();
    return tellFailed(object, why);
}

// The decision goes into the object's flags: none left means excluded.
void ListBuilder::rpCheckRestoreExclude(BackupObject& object) {
    fileSpec_t named = spec_.srcFileSpec;
    named.hl = object.hl;
    named.ll = object.ll;
    std::u16string name = fmGetRealFullName(named);
    if (LocalName local; psGetNonUncName(name, local).ok()) name = std::move(local.path);
    const MatchCase rule = NameOrder(named).isCaseSensitive() ? MatchCase::exact : MatchCase::ignore;
    const bool excluded = mxMatchOptionList(*statements_, name, IeKind::restore, rule) == IeMode::exclude;
    object.attrib.flags &= ~attribFlag::decision;
    if (!excluded) object.attrib.flags |= includedForRestore;
    if (!passesDirectories_) allExcluded_ = excluded && allExcluded_.value_or(true);
}

Rc ListBuilder::add(const BackupObject& object) {
    const fileSpec_t& source = spec_.srcFileSpec;
    restListEntry entry;
    entry.spec = &spec_;
    entry.versId = object.record.objId;
    entry.restoreOrder = object.record.restoreOrder;
    entry.insDate = object.record.insDate;
    entry.attrib = object.attrib;
    entry.fsID = object.fsID ? object.fsID : source.fsID;
    entry.fs = source.fs;
    entry.hl = object.hl;
    entry.ll = object.ll;
    entry.destFs = spec_.destFileSpec ? spec_.destFileSpec->fs : source.fs;
    entry.destHl = destination_.hl;
    entry.destLl = destination_.ll;
    entry.objType = object.record.objType;
    entry.active = object.record.isActive();
    entry.mountWait = !restObj_.shared.globalData->tapePrompt;
    entry.hasDestination = spec_.destFileSpec.has_value();
    if (const Rc rc = restObj_.list.rpAdd(entry); rc.failed()) return rc;
    spec_.objectsAdded = true;
    return {};
}

// --- Directories that the answers did not bring ---

// Restored from their own records, so that they don't come into being with default attributes.
Rc ListBuilder::addDirectory(std::u16string_view hl, std::u16string_view ll, Existing existing) {
    if (rpBuildOneFile(spec_, hl, ll, destination_).failed()) return rc::finished;
    if (!rcCheckDirScope(spec_, hl, ll, destination_)) return rc::finished;
    if (existing == Existing::skip &&
        fioCheckFileAccess(destinationSpec(spec_, destination_.hl, destination_.ll)) != rc::notFound)
        return {};
    ZAR_TRACE(TR_RESTORE, "GetTopLevelDir2Restore(): issuing backup query for %s%s\n", hl, ll);
    passesDirectories_ = true;
    const Rc rc = ask({hl, ll, ObjType::directory}, false);
    passesDirectories_ = false;
    return nothingFoundIsFine(rc);
}

// Those along the source's path, the nearest first, as far as the request reaches.
Rc ListBuilder::addPath(Existing existing) {
    const std::u16string path = spec_.srcFileSpec.hl.str();
    const char16_t delimiter = spec_.srcFileSpec.space->dirDelimiter;
    for (std::u16string_view above = path; !above.empty();) {
        const std::size_t last = std::min(above.rfind(delimiter), above.size() - 1);
        const Rc rc = addDirectory(above.substr(0, last), above.substr(last), existing);
        if (rc.failed()) return rc == rc::finished ? rc::success : rc;
        above = above.substr(0, last);
    }
    return {};
}

Rc ListBuilder::AddRemainingDirs() {
    if (!spec_.srcFileSpec.hl.empty())
        if (const Rc rc = tree_.dtAddDir(spec_.srcFileSpec.hl); rc.failed()) return rc;
    DirTreeWalk walk(tree_);
    while (const DirNode* directory = walk.dtGetNextDir()) {
        if (directory->attrib() || directory->name().empty()) continue;
        const Rc rc = addDirectory(walk.parentPath(), directory->name(), Existing::skip);
        if (rc.failed() && rc != rc::finished) return rc;
    }
    return {};
}

}  // namespace

Rc rpBuildQueryList(restoreObj& restObj, restoreSpec& spec) {
    restObj.notifyInfo.filesProcessed = 0;
    return ListBuilder(restObj, spec).build();
}

Rc rpAddFileEntry(restoreObj& restObj, restoreSpec& spec, BackupObject object) {
    return ListBuilder(restObj, spec).addKnown(object);
}

}  // namespace zar
