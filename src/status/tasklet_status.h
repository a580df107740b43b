// One worker's side of the status: it reports here what happens to its objects.
// Its counters are collected by the run once a second; what is to be shown goes
// to the embedding program as a message; questions wait for their answer.
//
// Every call answers 0 to go on, rc::abortedByUser to end the run, or
// what a person answered. Only the worker that owns a tasklet calls it.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

#include "base/codes.h"
#include "status/backup_event.h"
#include "status/restore_event.h"
#include "status/status_block.h"

namespace zar {

class QzcTaskStatus;

// Names of the server's file spaces by their number, from its correlation table.
class FileSpaceNames {
public:
    virtual ~FileSpaceNames() = default;
    virtual std::u16string nameOf(std::uint32_t fsID) const = 0;  // empty for an unknown one
};

// What a run collects from a tasklet, whose counters then begin anew.
struct TaskletReport {
    TaskletCounters counters;
    QzcMiniStat display;
    CacheState cacheLoad, cachePass;
};

// What a worker does now, as its messages tell.
enum class StatusKind : std::uint16_t {
    none = 0,
    processing = 1,
    waiting = 2,
    inspecting = 3,
    reopening = 4,
    restoring = 5,
    waitingForFiles = 6,
    systemObject = 7,
    requestEnded = 12,
    recoveryMedia = 13,
    snapDiffQuery = 14,
    operationPrepares = 15,
    text = 16,
    operationMoves = 17,
    operationFinishes = 18,
    journalBackup = 19,
    requestAborted = 22,
    writersWait = 25,
    systemCommand = 28,
    volumeCopied = 30,
    volumeRead = 31,
    volumeWritten = 32,
    volumeChecked = 33,
    serverWaits = 36,
    snapDiffEnded = 37,
};

// Issues the message of a failed object to the logs and the server.
class QzcRCLog {
public:
    static void ccLog(SessionObject* session, std::uint8_t to, MessageNumber message, Rc rc,
                      const ObjectNames& names);
};

class QzcTaskletStatus : public std::enable_shared_from_this<QzcTaskletStatus> {
public:
    // Workers get theirs from QzcTaskStatus::ccAddTasklet.
    QzcTaskletStatus(QzcTaskStatus& run, std::shared_ptr<SessionObject> session, std::uint32_t number);

    // --- Backups ---
    Rc ccBackStatusCallbackRoutine(BackupNews news, const BackupEvent& event);
    Rc ccMsgTimer(const Transfer& transfer);
    Rc ccMsgStatus(const StatusChange& change);
    Rc ccMsgRemoteOperation(const RemoteOperation& operation);

    // --- Restores, queries, deletes ---
    Rc ccRestStatusCallbackRoutine(RestoreNews news, restNotifyInfo& info, std::uint32_t value = 0,
                                   std::uint64_t count = 0, double elapsed = 0, std::uint32_t kind = 0);
    restNotifyFunc restoreCallback();  // keeps the tasklet alive

    // An object of this size is on its way.
    void plan(std::uint64_t bytes) {
        const Lock lock(mutex_);
        counters_.bytesPlanned += bytes;
    }

    // Why the run can't go by the differences of snapshots.
    void noteSnapDiffError(std::u16string_view reason);

    std::uint32_t ccGetNumber() const { return display_.tasklet; }

private:
    friend class QzcTaskStatus;
    friend class RestoreNewsHandler;
    using Lock = std::lock_guard<std::mutex>;

    Rc started(const BackupEvent& event);
    void committed(const BackupEvent& event);
    Rc failed(const BackupEvent& event);
    void inspected(BackupNews news, const BackupEvent& event);
    Rc sent(BackupNews news, const BackupEvent& event);
    Rc wait(const BackupEvent& event);
    Rc reopen(QzcTaskletMsgReopen::SubKind subKind, std::u16string_view reason,
              TaskletMsgId id = TaskletMsgId::reopen);
    void cache(BackupNews news);

    // Under the mutex.
    void show(const ObjectNames& names, std::uint64_t size);
    void showProgress(std::uint64_t bytes);
    void SetStatusMsg(StatusKind kind, std::uint32_t type = 0, std::uint32_t subKind = 0);
    void endStatusOnlyWait();

    void audit(std::uint32_t message, const ObjectNames& names) const;
    // Raises the return code, writes the log and keeps the failure for the report.
    void logFailure(Rc rc, const ObjectNames& names) const;

    template <class Message>
    std::shared_ptr<Message> messageOf(TaskletMsgId id, const fileSpec_t* spec);
    // News without an answer; no message is made when nobody listens.
    template <class Message, class Fill>
    Rc tell(TaskletMsgId id, Fill fill);
    // Waits for the answer. When that is rc::abortedByUser, somebody may still write into the question.
    Rc ask(const std::shared_ptr<QzcTaskletMsg>& question);
    Rc finish(Rc rc);

    TaskletReport collect();

    QzcTaskStatus& run_;
    const std::shared_ptr<SessionObject> session_;
    const bool audits_;

    std::mutex mutex_;  // guards all below against the run's collecting
    TaskletCounters counters_;
    QzcMiniStat display_;
    StatusKind kind_ = StatusKind::none;
    std::uint32_t statusArgument_ = 0;
    CacheState cacheLoad_ = CacheState::initial, cachePass_ = CacheState::initial;
    std::uint32_t transactionCount_ = 0;
    std::uint64_t currentBytes_ = 0;
    bool statusOnlyWait_ = false;
};

}  // namespace zar
