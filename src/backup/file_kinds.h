// What kinds that send files, too, share with the usual ones of file_kinds.cpp.
#pragma once

#include "backup/backup_kind.h"
#include "verbs/backup_inserts.h"

namespace zar {

// Where a kind walks as files do.
class FileKind : public BackupKind {
public:
    using Walk = Rc (*)(baProducerCtx&, baSpec&);
    enum class Tapes : bool { leave, read };
    explicit FileKind(Walk walk, Tapes tapes = Tapes::leave) : walk_(walk), tapes_(tapes) {}
    bool fetchesFromTape() const override { return tapes_ == Tapes::read; }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override { return walk_(ctx, spec); }

private:
    const Walk walk_;
    const Tapes tapes_;
};

// The insert verb of a backed-up object, which keeps a view of the header.
BackupInsert insertOf(const TxnItem& item, const ObjectHeader& header);

}  // namespace zar
