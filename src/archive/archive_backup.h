// Archives of files. They are walked as a selective backup is, and sent with a description:
//
//     baSpec request = baInitSpec(fileSpec, RequestType::archive);
//     request.archDesc = u"accounts 2026";
//     request.extras.get<ArchiveRequest>().deleteFiles = true;
#pragma once

#include "backup/backup_kind.h"

namespace zar {

struct ArchiveRequest {
    // A file goes once the server has committed it, unless it has changed meanwhile. Directories stay.
    bool deleteFiles = false;
};

class ArchiveBackup final : public BackupKind {
public:
    // 924 for a description with wildcards: nobody could ask for it.
    Rc prepare(baProducerCtx& ctx, baSpec& spec) override;
    Rc walk(baProducerCtx& ctx, baSpec& spec) override;
    Rc tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) override;
};

}  // namespace zar
