#include "backup/transactions/transaction_list.h"

#include <algorithm>
#include <chrono>

#include "backup/archive_request.h"
#include "backup/backup_controller.h"
#include "backup/codes.h"
#include "backup/object_news.h"
#include "backup/sending/send_decisions.h"
#include "backup/sending/subfile_stage.h"
#include "backup/transactions/named_twice.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_setting.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "object/stubs.h"
#include "options/policy/policy_binding.h"
#include "platform/files/folder.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "system/paths/unc_names.h"
#include "wire/sign_on_verbs.h"

namespace zar {
namespace {

using Clock = std::chrono::steady_clock;

// A session that was silent for so long may have been closed by the server.
constexpr std::chrono::seconds longWait{59};

// For servers that don't say how many objects they take in a transaction.
constexpr std::uint32_t usualGroupMax = 256;

constexpr std::uint64_t placeholderSize = 1025;

bool sendsAnother(const baSpec& spec, const attrib_t& attrib, const fileSpec_t& object) {
    const NamedTwice* const twice = spec.extras.find<NamedTwice>();
    if (!twice || (twice->onlyFolders && !objectType::isDirectory(attrib.type))) return false;
    return !twice->sent->isFirst(spec, object);
}

bool isUpdate(AddCode code) {
    return code == AddCode::updateAttributes || code == AddCode::updateArchivedDirectory;
}

}  // namespace

txnList::txnList(std::shared_ptr<SessionObject> session, std::shared_ptr<QzcTaskletStatus> tasklet)
    : session_(std::move(session)), tasklet_(std::move(tasklet)), options_(session_->options()) {
    {
        // Who shares the session may be signing on anew.
        const SessionLock lock(*session_);
        serverCompression_ = session_->attr.compression;
        const CommObject& line = session_->connection();
        lineCompresses_ =
            line.packs || (line.inProcess() && session_->attr.serverFunctions.has(verb::packsObjects));
        tlSetTxnLimits(options_->txnByteLimit, session_->attr.txnGroupLimit);
    }
}

txnList::~txnList() {
    traceMsg(TR_TXN, 20222);
    tlDiscardList();
    if (funcSpec_) (void)tlEndFuncSpec(false);
    traceMsg(TR_TXN, 20223);
}

// --- The request ---

void txnList::tlCreateFuncSpecInfo(std::shared_ptr<const baSpec> request) {
    if (funcSpec_) (void)tlEndFuncSpec(false);
    funcSpec_ = std::make_shared<funcSpecInfo>(std::move(request));
}

Rc txnList::tlGetFuncSpecRC() const {
    return funcSpec_ ? funcSpec_->rc() : Rc();
}

void txnList::tlSetFuncSpecRC(Rc rc) {
    if (funcSpec_) funcSpec_->setRc(rc);
}

void txnList::tlIncFuncSpecCount() {
    if (funcSpec_) ++funcSpec_->failCount;
}

Rc txnList::tlEndFuncSpec(bool workDone) {
    if (!funcSpec_) return {};
    funcSpec_->workDone = workDone;
    txnSpecPtr last = newSpec();
    last->funcSpec = std::exchange(funcSpec_, nullptr);  // with the producer's share in it
    return send(std::move(last));
}

// --- The list ---

void txnList::tlBegin(const baSpec& spec, ListKind kind) {
    current_.reset();
    of_ = {};
    listKind_ = kind;
    // What the line makes smaller is stored in the server's own way.
    compress_ = !lineCompresses_ && wantsCompression(serverCompression_, spec.compression);
    compressAlways_ = spec.compressAlways;
    const ArchiveRequest* const archive = spec.extras.find<ArchiveRequest>();
    withoutDirectories_ = archive && archive->withoutDirectories;
    traceMsg(TR_TXN, 20220, solveSparse_);
}

Rc txnList::tlEnd(bool bigTxn) {
    knownDirs_.clear();
    if (!current_) return {};
    if (!bigTxn) tlMakeListUnique();
    current_->bigTxn = bigTxn;
    return tlQueueCurrent();
}

void txnList::tlDiscardList(Rc why) {
    if (current_ && why.failed())
        for (TxnItem& item : current_->items) {
            item.status = why;
            (void)reportFailed(*tasklet_, funcSpec_.get(), item);
        }
    knownDirs_.clear();
    current_.reset();
    of_ = {};
}

Rc txnList::tlQueueCurrent() {
    traceMsg(TR_TXN, 20233);
    const Rc rc = QueueTransaction(std::move(current_));
    traceMsg(TR_TXN, rc.ok() ? MessageNumber(20234) : MessageNumber(20224), rc);
    return rc.ok() ? rc : failList(rc);
}

void txnList::tlSetTxnLimits(std::uint64_t bytes, std::uint32_t objects) {
    byteLimit_ = bytes;
    groupMax_ = objects != 0 ? objects : usualGroupMax;
}

txnSpecPtr txnList::newSpec() const {
    auto spec = std::make_unique<txnSpec>();
    spec->listKind = listKind_;
    spec->compressAlways = compressAlways_;
    spec->withoutDirectories = withoutDirectories_;
    spec->byteLimit = byteLimit_;
    spec->groupMax = groupMax_;
    spec->groupLeaderId = groupLeaderId_;
    return spec;
}

Rc txnList::QueueTransaction(txnSpecPtr spec) {
    of_ = {};
    if (!spec || !funcSpec_) return {};
    ZAR_TRACE(TR_TXN, "QueueTransaction(): %u objects, %llu bytes", spec->items.size(), spec->byteTotal);
    spec->funcSpec = funcSpec_;
    funcSpec_->addTransaction();
    const Rc rc = send(std::move(spec));
    if (rc.failed()) (void)funcSpec_->transactionDone();  // the producer's own share is left
    return rc;
}

Rc txnList::tlStoreAll(QzcBackupController& controller) {
    if (current_) {
        tlMakeListUnique();
        if (const Rc rc = tlQueueCurrent(); rc.failed()) return rc;
    }
    if (funcSpec_->isStored()) return {};
    return whileOthersWork([&] { return controller.waitTillStored(*funcSpec_), Rc(); });
}

Rc txnList::send(txnSpecPtr spec) {
    return whileOthersWork([&] { return queue_->insert(std::move(spec)); });
}

// A consumer that shares the session may do so.
Rc txnList::whileOthersWork(const std::function<Rc()>& wait) {
    const auto start = Clock::now();
    {
        const pkMutexPause whileWaiting(session_->mutex());
        if (const Rc rc = wait(); rc.failed()) return rc;
    }
    if (Clock::now() - start < longWait) return {};
    const SessionLock lock(*session_, std::try_to_lock);
    return lock.held() ? SessionKeeper(session_, restartNotify()).ping() : Rc();
}

Rc txnList::failList(Rc rc) {
    traceMsg(TR_TXN, 20225, rc);
    tlDiscardList();
    return rc;
}

SessionLock txnList::tlLockSessionTimed() {
    const auto start = Clock::now();
    SessionLock lock(*session_);
    const auto waited = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
    if (queue_ && waited > 0) queue_->changeWaitTime(-static_cast<std::int32_t>(waited));
    return lock;
}

RestartNotify txnList::restartNotify() const {
    return reopenNews(tasklet_);
}

// --- Objects ---

// Null while the object still fits into the current transaction.
const char* txnList::whyFull(const Addition& addition, const CopyGroup* group, std::uint64_t size,
                             std::optional<bool> dedup) const {
    if (!current_) return nullptr;
    std::uint64_t limit = byteLimit_;
    if (const std::uint64_t most = session_->attr.dedupMaxTxnSize; options_->deduplication && most != 0)
        limit = std::min(limit, most);
    if (current_->byteTotal + size > limit && !current_->items.empty()) return "byte limit";
    if (!current_->items.empty() && current_->items.size() + 1 > groupMax_) return "group maximum";
    if (addition.onlyCounts) return nullptr;
    if (!addition.plain && of_.mgmtClass != 0 && addition.attrib.mcNum != 0 &&
        of_.mgmtClass != addition.attrib.mcNum)
        return "management class";
    if (dedup && of_.largeDedup && *dedup != *of_.largeDedup) return "deduplication";
    if (rowOf(addition.code).hasData && group && of_.destination && group->destination != *of_.destination)
        return "destination";
    return nullptr;
}

Rc txnList::policyRefusal(const Addition& addition, const CopyGroup* group) const {
    if (!addition.checked) return {};
    const bool archive = rowOf(addition.code).copyGroup == AddCodeRow::Group::archive;
    if (listKind_ == ListKind::archive && isExcluded(pbDecision(addition.attrib)))
        return rc::excludedFromBackup;
    if (group) return {};
    return archive ? rc::noArchiveGroup : rc::noBackupGroup;
}

Rc txnList::add(const Addition& addition, const Details& details) {
    const AddCodeRow& row = rowOf(addition.code);
    const CopyGroup* group = copyGroupOf(addition.attrib, row.copyGroup);
    const std::uint64_t size = row.hasData ? fioCalcStreamSize(addition.attrib) : 0;
    const bool dedup =
        !addition.plain && row.hasData &&
        IsIncludedDistDedup(*session_, *options_, addition.fileSpec, addition.attrib, group, size);
    const bool mostlyHoles =
        !addition.plain && row.hasData && !dedup && goesWithoutHoles(addition.fileSpec, addition.attrib);
    std::optional<bool> largeDedup;
    if (options_->deduplication && size > largeObjectSize(*session_)) largeDedup = dedup;

    if (const char* why = whyFull(addition, group, size, largeDedup)) {
        ZAR_TRACE(TR_TXN, "The transaction is full: %s", why);
        if (const Rc rc = tlQueueCurrent(); rc.failed()) return rc;
    }

    TxnItem item;
    item.kind = addition.code;
    item.fileSpec = addition.fileSpec;
    if (FolderPtr& folder = item.fileSpec.folder; !row.hasData)
        folder = nullptr;
    else if (folder && Folder::areMore(25))
        folder = folder->closed();
    item.attrib = addition.attrib;
    item.mountWait = options_->tapePrompt ? 1 : 2;
    item.dedup = dedup;
    item.subfile = !addition.plain && mayGoAsDelta(*options_, item);
    item.compress = compress_ && mayCompress(*options_, item, size);
    item.serialization = serializationOf(item);
    if (details) details(item);

    if (const Rc why = policyRefusal(addition, group); why.failed())
        return addition.quiet && why == rc::excludedFromBackup ? Rc() : refuse(item, why);
    if (!addition.plain && row.hasData)
        if (const Rc why = FulfillKeyPasswordNeeds(*session_, *options_, *tasklet_, item); why.failed())
            return refuse(item, why);
    item.mostlyHoles = mostlyHoles && !item.subfile && !item.encryption.on();
    item.compress &= !item.mostlyHoles;

    if (row.hasData && item.attrib.dep.hardLinksHash & markOfNames) addNamesSentBefore(item);

    if (!current_) current_ = newSpec();
    current_->byteTotal += size;
    tasklet_->plan(size);
    if (!addition.onlyCounts && item.attrib.mcNum != 0) of_.mgmtClass = item.attrib.mcNum;
    if (largeDedup && !of_.largeDedup) of_.largeDedup = largeDedup;
    if (row.hasData && group) {
        if (!of_.destination) of_.destination = group->destination;
        if (!current_->firstCg.set)
            current_->firstCg = {true, item.attrib.mcNum, item.attrib.cgNum,
                                 row.copyGroup == AddCodeRow::Group::archive};
    }
    // A long list that grows by itself leaves holes of its size in memory.
    constexpr std::size_t few = 64, many = 1024;
    std::vector<TxnItem>& items = current_->items;
    if (items.size() == few) items.reserve(std::min<std::size_t>(groupMax_, many));
    items.push_back(std::move(item));
    return {};
}

// Each name of a file goes with its data. Clients that don't know the mark make one file of them again by the
// other names that the data tell.
void txnList::addNamesSentBefore(TxnItem& item) {
    constexpr std::size_t mostFiles = 10'000, mostNames = 20;
    LocalName own;
    if (psGetNonUncName(fmGetRealFullName(item.fileSpec), own).failed() || !own.hasPath) return;
    if (namesSent_.size() == mostFiles) namesSent_.clear();
    std::vector<std::u16string>& before = namesSent_[item.attrib.dep.hardLinksHash];
    if (before.size() == mostNames) return;
    if (!before.empty()) {
        std::vector<std::u16string>& names = item.fileSpec.extras.edit().hardLinkNames;
        names.assign(1, own.path);
        names.insert(names.end(), before.begin(), before.end());
    }
    before.push_back(own.path.substr(2));  // below the drive
}

// Reports an object that can't be sent. The walk goes on without it unless the answer is another.
Rc txnList::refuse(TxnItem& item, Rc status) {
    item.status = status;
    if (status == rc::noBackupGroup || status == rc::noArchiveGroup)
        traceMsg(TR_TXN, 20228, fmGetFullName(item.fileSpec));
    const Rc answer = reportFailed(*tasklet_, funcSpec_.get(), item);
    return answer.ok() ? Rc() : failList(answer);
}

// Folders that were exchanged on the way to an object are no reason to leave out others.
Rc txnList::failAbove(Rc why, AddCode code, const attrib_t& attrib, const fileSpec_t& fileSpec) {
    if (why != rc::folderReplaced) return failList(why);
    TxnItem item;
    item.kind = code;
    item.fileSpec = fileSpec;
    item.attrib = attrib;
    return refuse(item, why);
}

void txnList::tlGiveUp(const attrib_t& attrib, const fileSpec_t& fileSpec, PlaceNow place) {
    if (funcSpec_ && funcSpec_->gone.add(fileSpec, attrib, place).failed())
        noteLeftOut(funcSpec_.get(), fileSpec);  // the next run finds it again
}

Rc txnList::tlBackObj(AddCode code, const baSpec& spec, const attrib_t& attrib, const fileSpec_t& fileSpec) {
    if (testFlag(TEST_FINDEFSFILES)) {
        fioCheckEFSFile(fileSpec, attrib);
        return {};
    }
    if (code == AddCode::expire)
        return add({.code = code, .fileSpec = fileSpec, .attrib = attrib, .plain = true, .checked = false});
    if (!isUpdate(code) && sendsAnother(spec, attrib, fileSpec)) return {};
    if (const Rc rc = SolveSparseTree(spec, fileSpec); rc.failed())
        return failAbove(rc, code, attrib, fileSpec);
    return add({.code = code,
                .fileSpec = fileSpec,
                .attrib = attrib,
                .quiet = spec.opType == RequestType::snapDiff});
}

Rc txnList::tlBackObjPlain(AddCode code, const baSpec& spec, const attrib_t& attrib,
                           const fileSpec_t& fileSpec) {
    if (const Rc rc = SolveSparseTree(spec, fileSpec); rc.failed())
        return failAbove(rc, code, attrib, fileSpec);
    return add({.code = code,
                .fileSpec = fileSpec,
                .attrib = attrib,
                .plain = true,
                .checked = listKind_ == ListKind::archive});
}

Rc txnList::tlArchObj(AddCode code, const baSpec& spec, const attrib_t& attrib, const fileSpec_t& fileSpec,
                      std::uint64_t objectId) {
    if (!isUpdate(code) && sendsAnother(spec, attrib, fileSpec)) return {};
    const bool filesOnly = withoutDirectories_ && sessTestFuncMap(*session_, ServerFunction::version3_7_4);
    if (!filesOnly) {
        if (const Rc rc = SolveSparseTree(spec, fileSpec); rc.failed())
            return failAbove(rc, code, attrib, fileSpec);
    } else if (code == AddCode::archiveDirectory) {
        return {};
    }
    return add({.code = code, .fileSpec = fileSpec, .attrib = attrib}, [&](TxnItem& item) {
        const ArchiveRequest* const request = spec.extras.find<ArchiveRequest>();
        item.extras.get<ArchiveRecord>() = {objectId, request ? request->description : std::u16string()};
    });
}

Rc txnList::tlArchDelObj(const fileSpec_t& fileSpec, const attrib_t& attrib, std::uint64_t objectId) {
    return addCounted(AddCode::deleteArchived, fileSpec, attrib,
                      [&](TxnItem& item) { item.extras.get<ArchiveRecord>().objectId = objectId; });
}

Rc txnList::tlRebindObj(const fileSpec_t& fileSpec, const attrib_t& attrib, std::uint32_t newMgmtClass) {
    return addCounted(AddCode::rebind, fileSpec, attrib,
                      [&](TxnItem& item) { item.newMgmtClass = newMgmtClass; });
}

Rc txnList::tlHsmObj(const fileSpec_t& fileSpec, const attrib_t& attrib) {
    return addCounted(AddCode::hsm, fileSpec, attrib);
}

Rc txnList::tlMigrObj(AddCode code, const fileSpec_t& fileSpec, const attrib_t& attrib, Rc* status) {
    const bool whole = code == AddCode::migrate;  // one file is one transaction
    if (whole && current_)
        if (const Rc rc = tlQueueCurrent(); rc.failed()) return rc;
    if (whole) {
        constexpr std::uint8_t neverMigrated = 3;
        const Decision decision = pbDecision(attrib);
        Rc why;
        if (attrib.mgmtClass && attrib.mgmtClass->spaceManagement == neverMigrated)
            why = rc::migrationExcluded;
        else if (psIsParvexStubFile(attrib))
            why = rc::migratedAlready;
        else if (decision == Decision::excluded)
            why = rc::excludedFromBackup;
        else if (decision == Decision::excludedBySpm)
            why = rc::excludedBySpaceManagement;
        if (status) *status = why;
        if (why.failed()) {
            TxnItem item;
            item.kind = code;
            item.fileSpec = fileSpec;
            item.attrib = attrib;
            return refuse(item, why);
        }
    }
    if (const Rc rc = addCounted(code, fileSpec, attrib); rc.failed()) return rc;
    return whole ? tlQueueCurrent() : Rc();
}

Rc txnList::tlBackImage(AddCode code) {
    if (!funcSpec_) return rc::invalidParameter;
    attrib_t attrib;
    attrib.fileSize = placeholderSize;
    if (const Rc rc = addCounted(code, funcSpec_->request.fileSpec, attrib); rc.failed()) return rc;
    current_->items.back().compress = compress_;
    return tlQueueCurrent();
}

void txnList::tlAddQueuedId(std::uint64_t objectId, std::uint64_t groupLeaderId) {
    if (!current_) current_ = newSpec();
    current_->idList.push_back(objectId);
    current_->groupLeaderId = groupLeaderId;
}

// --- The current transaction's objects ---

// The same object may have come by two operands. The last one counts. An object that changed
// its type stands here twice, to be expired and to be sent.
void txnList::tlMakeListUnique() {
    std::vector<TxnItem>& items = current_->items;
    if (items.size() < 2) return;
    const auto keyOf = [](const TxnItem& item) {
        fileSpec_t names = item.fileSpec;
        if (!fioFsIsCaseSensitive(names)) fmUpperCaseNames(names);
        std::u16string key = names.fs.str();
        key.append(1, u'\0').append(names.hl.view()).append(names.ll.view());
        key.append(1, static_cast<char16_t>(item.kind));
        key.append(1, static_cast<char16_t>(item.attrib.type & objectType::kind));
        return key;
    };
    std::unordered_set<std::u16string> seen;
    std::vector<bool> isDouble(items.size());
    for (std::size_t i = items.size(); i-- > 0;) isDouble[i] = !seen.insert(keyOf(items[i])).second;
    std::size_t at = 0;
    std::erase_if(items, [&](const TxnItem& item) {
        if (!isDouble[at++]) return false;
        ZAR_TRACE(TR_TXN, "tlMakeListUnique(): found duplicate entry '%s'", fmGetFullName(item.fileSpec));
        (void)tasklet_->ccBackStatusCallbackRoutine(BackupNews::withdrawn, eventOf(item, funcSpec_.get()));
        return true;
    });
}

void txnList::tlRemoveDirEntries() {
    if (!current_) return;
    std::erase_if(current_->items, [this](const TxnItem& item) {
        if (!objectType::isDirectory(item.attrib.type)) return false;
        (void)tasklet_->ccBackStatusCallbackRoutine(BackupNews::withdrawn, eventOf(item, funcSpec_.get()));
        return true;
    });
}

}  // namespace zar
