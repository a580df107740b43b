// txnList gathers what a producer's walk finds to be sent. Objects go into the
// current transaction until the next one would break a limit of it; then it is
// queued for the consumers and a new one begins.
//
//     list.tlBegin(spec);
//     for each object: if (Rc rc = list.tlBackObj(AddCode::backupFile, spec, attrib, fileSpec); rc.failed())
//     … return list.tlEnd();
//
// An add that fails has thrown the current transaction away and told the status:
// the walk ends with its result. An object that can't be sent, because of its policy
// or its key, is reported and left out, and the add answers 0. One thread uses a list.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "backup/transactions/transaction_spec.h"
#include "options/policy/policy_set.h"
#include "session/session_check.h"
#include "session/session_lock.h"
#include "settings/current_options.h"
#include "status/tasklet_status.h"

namespace zar {

struct GroupRequest;
class QzcBackupController;

class txnList {
public:
    // Takes its limits from the session and its options.
    txnList(std::shared_ptr<SessionObject> session, std::shared_ptr<QzcTaskletStatus> tasklet);
    // Objects that were never queued are not sent.
    ~txnList();
    txnList(const txnList&) = delete;
    txnList& operator=(const txnList&) = delete;

    // --- The request, from its preparation to its end ---

    // Makes the record that all transactions of the request share.
    void tlCreateFuncSpecInfo(std::shared_ptr<const baSpec> request);
    const funcSpecPtr& tlGetFuncSpecInfo() const { return funcSpec_; }
    Rc tlGetFuncSpecRC() const;
    void tlSetFuncSpecRC(Rc rc);
    void tlIncFuncSpecCount();  // an object failed that is in no transaction
    // The request's last transaction, an empty one, follows the others: whoever
    // finishes it completes the request.
    Rc tlEndFuncSpec(bool workDone);

    // --- One list of objects ---

    // The request says how its objects are sent.
    void tlBegin(const baSpec& spec, ListKind kind = ListKind::backup);
    // Queues what is left. A big transaction may exceed the limits; the consumer sends it in pieces.
    Rc tlEnd(bool bigTxn = false);
    void tlDiscardList(Rc why = {});  // with a reason its objects count as failed
    Rc tlQueueCurrent();
    // Queues what is there, and waits until all of the request is stored, or can't be.
    Rc tlStoreAll(QzcBackupController& controller);

    std::size_t count() const { return current_ ? current_->items.size() : 0; }

    // --- Until it is changed ---

    // Whether directories above an object that the server lacks go first. Answers what was set before.
    bool tlSetSolveSparseTree(bool on) { return std::exchange(solveSparse_, on); }
    void tlSetTxnLimits(std::uint64_t bytes, std::uint32_t objects);

    // --- Objects ---

    // What is gone from the client, or left out by now: see GoneObjects.
    void tlGiveUp(const attrib_t& attrib, const fileSpec_t& fileSpec, PlaceNow place);
    // Also expires (AddCode::expire) and updates attributes.
    Rc tlBackObj(AddCode code, const baSpec& spec, const attrib_t& attrib, const fileSpec_t& fileSpec);
    // `objectId`: that the server has already, to be updated.
    Rc tlArchObj(AddCode code, const baSpec& spec, const attrib_t& attrib, const fileSpec_t& fileSpec,
                 std::uint64_t objectId = 0);
    Rc tlArchDelObj(const fileSpec_t& fileSpec, const attrib_t& attrib, std::uint64_t objectId);
    Rc tlRebindObj(const fileSpec_t& fileSpec, const attrib_t& attrib, std::uint32_t newMgmtClass);
    // `status` tells why a file can't be migrated.
    Rc tlMigrObj(AddCode code, const fileSpec_t& fileSpec, const attrib_t& attrib, Rc* status = nullptr);
    Rc tlHsmObj(const fileSpec_t& fileSpec, const attrib_t& attrib);
    // Without deduplication and encryption.
    Rc tlBackObjPlain(AddCode code, const baSpec& spec, const attrib_t& attrib, const fileSpec_t& fileSpec);
    // A transaction for a sender of its own kind: image, NAS, virtual machine, groupware. The
    // one object stands for the whole request.
    Rc tlBackImage(AddCode code);

    // What is added from now on becomes a member of the group with this leader; 0: of none.
    void tlSetGroup(std::uint64_t leaderId) { groupLeaderId_ = leaderId; }
    // An object that the server has joins a group.
    void tlAddQueuedId(std::uint64_t objectId, std::uint64_t groupLeaderId);

    // Directories go out of the current transaction again.
    void tlRemoveDirEntries();

    // --- Directories above an object ---

    // Queues those that the server lacks, top down, each once in a list.
    Rc SolveSparseTree(const baSpec& spec, const fileSpec_t& fileSpec);
    // Its questions alone, for who asks ahead.
    void askAbove(const baSpec& spec, const fileSpec_t& fileSpec);
    // The walk sent it already.
    void tlAddKnownDir(const fileSpec_t& directory);

    // --- Surroundings ---

    void tlSetTxnQueue(std::shared_ptr<TxnQueue> queue) { queue_ = std::move(queue); }
    const std::shared_ptr<TxnQueue>& tlGetTxnQueue() const { return queue_; }
    // The session's lock. A wait for it counts for the monitor like one for a full queue.
    SessionLock tlLockSessionTimed();
    // Tells the status while a lost session is opened again.
    RestartNotify restartNotify() const;

private:
    struct Addition {
        AddCode code;
        const fileSpec_t& fileSpec;
        const attrib_t& attrib;
        bool plain = false;       // never deduplicated or enciphered
        bool quiet = false;       // an excluded object is nothing to report
        bool checked = true;      // it must have its copy group
        bool onlyCounts = false;  // no test but the limits of bytes and objects
    };
    // What the item has beside its names, attributes and way of being sent.
    using Details = std::function<void(TxnItem&)>;

    Rc add(const Addition& addition, const Details& details = {});
    // What the server has already, or somebody else sends.
    Rc addCounted(AddCode code, const fileSpec_t& fileSpec, const attrib_t& attrib,
                  const Details& details = {}) {
        return add({.code = code,
                    .fileSpec = fileSpec,
                    .attrib = attrib,
                    .plain = true,
                    .checked = false,
                    .onlyCounts = true},
                   details);
    }
    const char* whyFull(const Addition& addition, const CopyGroup* group, std::uint64_t size,
                        std::optional<bool> dedup) const;
    Rc policyRefusal(const Addition& addition, const CopyGroup* group) const;
    Rc refuse(TxnItem& item, Rc status);
    Rc failList(Rc rc);
    Rc failAbove(Rc why, AddCode code, const attrib_t& attrib, const fileSpec_t& fileSpec);
    Rc QueueTransaction(txnSpecPtr spec);
    Rc send(txnSpecPtr spec);
    Rc whileOthersWork(const std::function<Rc()>& wait);
    struct DirectoryAbove;
    Rc askFor(const GroupRequest* group, std::span<DirectoryAbove> directories);
    Rc queueMissingDirectory(const baSpec& spec, DirectoryAbove& above);
    Rc expireFileOf(const baSpec& spec, const fileSpec_t& directory);
    Rc findArchived(std::u16string_view description, const fileSpec_t& directory, attrib_t& attrib,
                    std::uint64_t& id);
    void addNamesSentBefore(TxnItem& item);
    void tlMakeListUnique();
    txnSpecPtr newSpec() const;

    const std::shared_ptr<SessionObject> session_;
    const std::shared_ptr<QzcTaskletStatus> tasklet_;
    const Options options_;
    std::shared_ptr<TxnQueue> queue_;

    ListKind listKind_ = ListKind::backup;
    std::uint64_t byteLimit_ = 0;
    std::uint32_t groupMax_ = 0;
    std::uint8_t serverCompression_ = 0;  // 1: the server wants it, 2: it forbids it
    bool lineCompresses_ = false;
    bool compress_ = false, compressAlways_ = false;
    bool withoutDirectories_ = false;
    bool solveSparse_ = false;
    std::uint64_t groupLeaderId_ = 0;

    funcSpecPtr funcSpec_;

    txnSpecPtr current_;  // made by the first object
    struct {
        std::uint32_t mgmtClass = 0;
        std::optional<std::u16string> destination;  // of the first object with data
        std::optional<bool> largeDedup;             // whether its large objects are deduplicated
    } of_;                                          // the current transaction

    // Of linked files, by the mark that all of a file's names have.
    std::unordered_map<std::uint64_t, std::vector<std::u16string>> namesSent_;

    // By file space: directories that the server has, or gets in this list, by their paths. Each has the
    // number of the one that was meant, 0 for any.
    std::map<std::uint32_t, std::unordered_map<std::u16string, std::uint64_t>> knownDirs_;
};

}  // namespace zar
