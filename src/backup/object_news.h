// What the status hears of the objects of a run.
#pragma once

#include <memory>

#include "backup/transactions/func_spec_info.h"
#include "backup/transactions/transaction_item.h"
#include "session/session_check.h"
#include "status/tasklet_status.h"

namespace zar {

BackupEvent eventOf(const TxnItem& item, funcSpecInfo* funcSpec);
BackupEvent eventOf(const fileSpec_t& fileSpec, const attrib_t& attrib);
// What the statistics must know of the request.
void noteRequest(BackupEvent& event, RequestType type);

// It counts among those that were looked at.
void reportInspected(QzcTaskletStatus& tasklet, const fileSpec_t& fileSpec, const attrib_t& attrib);

// For an object that never came into a transaction.
Rc reportFailed(QzcTaskletStatus& tasklet, funcSpecInfo* funcSpec, const fileSpec_t& fileSpec, Rc why,
                const attrib_t* attrib = nullptr);

// The same of an object that has come into a transaction, and can't be sent.
Rc reportFailed(QzcTaskletStatus& tasklet, funcSpecInfo* funcSpec, const TxnItem& item);

// Tells only those who follow the objects of a run. Without a request nothing.
void noteLeftOut(const funcSpecInfo* funcSpec, const fileSpec_t& fileSpec, Rc why = {});

// A text for people, and what it is about.
Rc tellText(QzcTaskletStatus& tasklet, std::u16string_view text, const fileSpec_t* spec = nullptr,
            StatusChange::To about = StatusChange::To::text);

// Tells while a lost session is opened again.
RestartNotify reopenNews(std::shared_ptr<QzcTaskletStatus> tasklet);

}  // namespace zar
