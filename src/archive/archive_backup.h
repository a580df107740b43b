// Archives of files. They are walked as a selective backup is, and sent with a description:
//
//     baSpec request = baInitSpec(fileSpec, RequestType::archive);
//     request.extras.get<ArchiveRequest>().description = u"accounts 2026";
#pragma once

#include "backup/archive_request.h"
#include "backup/backup_kind.h"

namespace zar {

class ArchiveBackup final : public BackupKind {
public:
    bool archives() const override { return true; }
    bool fetchesFromTape() const override { return true; }
    // rc::descriptionPattern for a description with wildcards: nobody could ask for it.
    Rc prepare(baProducerCtx& ctx, baSpec& spec) override;
    Rc walk(baProducerCtx& ctx, baSpec& spec) override;
    Rc tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) override;
};

}  // namespace zar
