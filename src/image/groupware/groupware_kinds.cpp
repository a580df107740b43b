/*
 * Backs up and restores groupware databases through the plug-in and turns its messages into the
 * engine's reports. For a backup, send() opens one TqkObject, ties a BackupNewsOfDatabases to its
 * news and then sends one database after the other; messages arrive while such a call is still
 * running. A restore runs the same way, but tellOfRestore() writes into the notifyInfo of the
 * restoreObj before it reports, so that state is shared by all its messages. What a handler
 * returns goes back to the plug-in, where a failure means stop. A failure can thus come twice, as
 * a message and as the result of the call, and the backup keeps toldFailure_ to report it once.
 */
#include "image/groupware/groupware_kinds.h"

#include "backup/backup_controller.h"
#include "backup/object_news.h"
#include "backup/transactions/abort_handling.h"
#include "backup/transactions/consumer_context.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "image/codes.h"
#include "restore/restore_controller.h"
#include "wire/codes.h"

namespace zar {
namespace {

// The numbers are those in message.type. With its fixed underlying type the enum can hold an
// unlisted number such as 5, which then matches no case and reaches the trace behind the switch.
// The byte count in groupware_object.cpp has its own copies of 0 and 3, which must stay equal to
// these.
enum class Event : std::uint32_t {
    progress = 0,
    finished = 1,
    text = 2,
    databaseBegins = 3,
    starts = 4,
    databaseEnds = 6,
};
// Handlers must compare message.version with this before they read a field behind the text, as
// older messages end there.
constexpr std::uint32_t withCounters = 2;  // the version from which messages have them

std::u16string textOf(const char* text) {
    return text ? toUtf16(text) : std::u16string();
}

// Does nothing for empty words, so a call without a message leaves no entry in the error log.
void logWords(const char* what, const std::u16string& database, const std::u16string& words) {
    if (!words.empty())
        (void)errorLogWrite(formatNarrow("%s for %s terminated with msg \n %s\n", what, database, words));
}

// --- Backups ---

// Each database is an object of its own for people, though one item stands for all.
class BackupNewsOfDatabases {
public:
    BackupNewsOfDatabases(txnConCtx& ctx, txnSpec& spec) : ctx_(ctx), spec_(spec) {}

    Rc hear(const piTqkCallbackMsg& message, std::uint64_t bytes);
    // Reports the database as failed with size 0 and sets toldFailure_, by which send() knows that
    // the result of the same call needs no second report.
    void fail(const std::u16string& database, Rc why) {
        TxnItem item = itemOf(database, 0);
        item.status = why;
        (void)reportFailed(*ctx_.tasklet, spec_.funcSpec.get(), item);
        toldFailure_ = true;
    }
    // Reading the mark also clears it, so that it can't hide a failure of the next database.
    bool takeToldFailure() { return std::exchange(toldFailure_, false); }

private:
    // Copies the first item of the transaction, which must therefore have one, and changes only
    // name and size.
    TxnItem itemOf(const std::u16string& database, std::uint64_t size) const {
        TxnItem item = spec_.items.front();
        // Keeps what follows the last backslash: mail\anna.nsf becomes anna.nsf. Without a
        // backslash rfind() gives npos, npos + 1 wraps to 0, and the whole name stays.
        item.fileSpec.ll = database.substr(database.rfind(u'\\') + 1);
        item.attrib.fileSize = size;
        return item;
    }
    Rc tell(BackupNews news, const TxnItem& item) {
        return ctx_.tasklet->ccBackStatusCallbackRoutine(news, eventOf(item, spec_.funcSpec.get()));
    }
    Rc finished(const piTqkCallbackMsg& message);
    Rc databaseEnds(const piTqkCallbackMsg& message);

    // Both are references, so this object must not outlive the call of send() that made it.
    txnConCtx& ctx_;
    txnSpec& spec_;
    bool toldFailure_ = false;
};

// The result is the answer to the plug-in: where a case returns what the tasklet said, a failure
// there stops the work, and where it returns an empty Rc, the work goes on.
Rc BackupNewsOfDatabases::hear(const piTqkCallbackMsg& message, std::uint64_t bytes) {
    switch (static_cast<Event>(message.type)) {
        case Event::progress: {
            // What messages with counters have sent is counted at the end.
            const bool counted = message.version >= withCounters;
            return ctx_.tasklet->ccMsgTimer(
                {.kind = counted ? Transfer::Kind::fileRead : Transfer::Kind::network,
                 .ofObject = true,
                 .bytes = bytes});
        }
        case Event::finished:
            return finished(message);
        case Event::text:
            return tellText(*ctx_.tasklet, textOf(message.text));
        case Event::databaseBegins:
            // The two numbers behind the name come from the message itself; nothing here counts
            // databases.
            ZAR_TRACE(TR_TQK, "Beginning %s processing %d of %d", textOf(message.database), message.inspected,
                      message.attempted);
            (void)tell(BackupNews::started, itemOf(textOf(message.database), message.objectSize.value()));
            return {};
        case Event::databaseEnds:
            return databaseEnds(message);
        case Event::starts:
            return {};
    }
    // An unknown message is traced and answered with success, so that a plug-in with more kinds of
    // messages can go on.
    ZAR_TRACE(TR_TQK, "Don't understand callback msg %d", message.type);
    return {};
}

// Sums up the whole run in one event for all databases. A message below version 2 gives only the
// count, and the other fields of the event keep their defaults.
Rc BackupNewsOfDatabases::finished(const piTqkCallbackMsg& message) {
    BackupEvent event;
    event.action = AddCode::databases;
    event.count = message.inspected;
    if (message.version >= withCounters) {
        event.bytesPostCompress = message.sent.value();
        event.bytesPreCompress = message.read.value();
        event.lanFree[2] = message.lanFree.value();
        event.dedupExtents = message.dedupFiles.value();
        event.dedup = {message.beforeDedup.value(), message.afterDedup.value(), message.afterDedup.value(),
                       message.compressed.value()};
    }
    return ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::committed, event);
}

Rc BackupNewsOfDatabases::databaseEnds(const piTqkCallbackMsg& message) {
    const std::u16string database = textOf(message.database), text = textOf(message.text);
    // The field is unsigned, but codes can be negative: 0xFFFFFFFF has to become -1 before it is
    // compared or tested for failure.
    const Rc result(static_cast<std::int32_t>(message.rc));
    ZAR_TRACE(TR_TQK, "end processing for %s. Rc %d, %llu bytes", database, result,
              message.processed.value());
    TxnItem item = itemOf(database, message.processed.value());
    // Must come before the test for failure: an expired database is reported as a committed
    // expiration and not through fail(), so toldFailure_ stays unset.
    if (result == rc::databaseExpired) {
        item.kind = AddCode::expire;
        (void)tell(BackupNews::committed, item);
        return {};
    }
    if (result.failed()) {
        // fail() has told of this database, so the plug-in gets success as its answer and can go
        // on. The text is optional and is shown only when there is one.
        fail(database, result);
        if (text.empty()) return {};
        nlPrintf(1608, text);
        (void)tellText(*ctx_.tasklet, text);
        return {};
    }
    (void)tell(BackupNews::sent, item);
    // Sent comes before committed for the same item. Only the answer to the second is passed on to
    // the plug-in.
    return tell(BackupNews::committed, item);
}

// --- Restores ---

Rc tellOfRestore(restoreObj& restObj, const piTqkCallbackMsg& message, std::uint64_t bytes) {
    // A reference to the shared record: fields must be set before report() is called, and they
    // stay for later reports until something overwrites them.
    restNotifyInfo& info = restObj.notifyInfo;
    const std::u16string text = textOf(message.text);
    switch (static_cast<Event>(message.type)) {
        case Event::progress:
            return restObj.report(RestoreNews::progress, {}, bytes);
        case Event::finished:
            // The version is tested first, because lanFree lies behind the text and an older
            // message doesn't have it. A count of 0 gives no report.
            if (message.version >= withCounters && message.lanFree.value() != 0) {
                info.lanFree[2] = message.lanFree.value();
                (void)restObj.report(RestoreNews::lanFreeStats);
            }
            return restObj.report(RestoreNews::finished, {}, message.processed.value());
        case Event::text:
            info.messageText = text;
            return restObj.report(RestoreNews::statusMessage);
        case Event::databaseBegins:
            info.source.ll = textOf(message.database);
            return restObj.report(RestoreNews::restoring, {}, message.objectSize.value());
        case Event::starts:
            return restObj.report(RestoreNews::processingStarts);
        case Event::databaseEnds: {
            info.source.ll = textOf(message.database);
            const Rc result(static_cast<std::int32_t>(message.rc));
            if (result.ok()) return restObj.report(RestoreNews::restored, {}, message.total.value());
            if (!text.empty()) nlPrintf(1608, text);
            info.messageText = text;
            // The answer is kept while the text goes out as a status message, since the plug-in is
            // to get the verdict on the failure and not the one on the text.
            const Rc answer = restObj.report(RestoreNews::failed, result);
            if (!text.empty()) (void)restObj.report(RestoreNews::statusMessage);
            return answer;
        }
    }
    ZAR_TRACE(TR_TQK, "Don't understand tqkMsg code %d", message.type);
    return {};
}

// For an operation other than wholeDatabases the caller gets the bare result. For whole databases
// this function itself reports start, failure or success and end, and returns the answer to its
// last report.
Rc restoreDatabase(restoreObj& restObj, TqkObject& server, const TqkReceiving& database) {
    ZAR_TRACE(TR_TQK, "DoTqkRestore for %s\n", database.database);
    const bool whole = database.operation == TqkReceiving::wholeDatabases;
    restObj.notifyInfo.source.ll = database.database;
    if (whole) (void)restObj.report(RestoreNews::processingStarts);
    std::uint32_t restored = 0;
    std::u16string words;
    const Rc rc = server.tqkRecv(database, restored, words);
    logWords("Restore", database.database, words);
    // Recorded here because a failed restore of whole databases returns what report() answers,
    // which need not be this code. The controller may be null.
    if (rc.failed() && restObj.shared.controller) restObj.shared.controller->setRunRc(rc);
    if (!whole) return rc;
    if (rc.failed()) {
        restObj.notifyInfo.messageText = words;
        return restObj.report(RestoreNews::failed, rc);
    }
    // One pair of reports for each restored database: with restored at 2 these are four reports,
    // then the one that all is finished.
    for (; restored > 0; --restored) {
        (void)restObj.report(RestoreNews::restoring);
        (void)restObj.report(RestoreNews::restored);
    }
    return restObj.report(RestoreNews::finished);
}

}  // namespace

Rc GroupwareBackup::send(txnConCtx& ctx, txnSpec& spec) {
    const GroupwareRequest* const request = spec.funcSpec->request.extras.find<GroupwareRequest>();
    // Without a request no server is made and rc is already a failure, so the test below also
    // keeps the loop from using a null request.
    Rc rc = request ? rc::success : rc::systemError;
    const std::unique_ptr<TqkObject> server =
        request ? new_TqkObject(*ctx.session, request->argument, rc) : nullptr;
    std::u16string words;
    if (server) rc = server->tqkOpen(words);
    if (rc.failed()) {
        // Nothing was sent yet, so the failure is reported for the objects of the transaction, and
        // the caller gets success because it has been told.
        tlReportFailedObjects(ctx, spec, rc);
        return {};
    }
    BackupNewsOfDatabases news(ctx, spec);
    // Has to be set before the first tqkSend(), during which the plug-in calls back. The function
    // refers to locals of this call.
    server->news = [&](const piTqkCallbackMsg& message, std::uint64_t bytes) {
        return news.hear(message, bytes);
    };
    // The abort is looked at between databases. Within one, the plug-in is stopped by the answer
    // to a message. The last database is found by its address, so an equal name earlier in the
    // list doesn't count as the last.
    for (const std::u16string& database : request->databases) {
        if (ctx.controller.bacIsAborted()) break;
        rc = server->tqkSend({.operation = request->operation,
                              .database = database,
                              .value = request->value,
                              .isLast = &database == &request->databases.back()},
                             words);
        logWords("Backup", database, words);
        // takeToldFailure() stands first so that it runs and clears the mark even when rc is a
        // success.
        if (!news.takeToldFailure() && rc.failed()) news.fail(database, rc);
    }
    spec.items.front().state.finish();
    return {};
}

// Asks no server: the databases are already named in the request. A missing request or an empty
// list ends as noMatch.
Rc GroupwareRestore::buildList(restoreObj&, restoreSpec& spec) {
    const GroupwareRestoreRequest* const request = spec.extras.find<GroupwareRestoreRequest>();
    spec.objectsAdded = request && !request->databases.empty();
    return spec.objectsAdded ? rc::success : Rc(abortReason::noMatch);
}

// Each spec gets a conversation of its own, which ends when server goes out of scope. A spec
// without a request is skipped; a server that can't be started or opened ends the whole unit.
Rc GroupwareRestore::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    Rc rc;
    for (restoreSpec* spec : unit) {
        const GroupwareRestoreRequest* const request = spec->extras.find<GroupwareRestoreRequest>();
        if (!request) continue;
        const std::unique_ptr<TqkObject> server = new_TqkObject(*restObj.sessP, request->argument, rc);
        std::u16string words;
        if (server) rc = server->tqkOpen(words);
        if (rc.failed()) {
            (void)restObj.report(RestoreNews::failed, rc);
            return rc;
        }
        // Clears what the previous spec left, such as its text, and so must come before the file
        // space is set.
        restObj.notifyInfo = {};
        restObj.notifyInfo.source.fs = spec->srcFileSpec.fs.str();
        server->news = [&](const piTqkCallbackMsg& message, std::uint64_t bytes) {
            return tellOfRestore(restObj, message, bytes);
        };
        for (const TqkReceiving& database : request->databases)
            rc = restoreDatabase(restObj, *server, database);
    }
    return rc;
}

}  // namespace zar
