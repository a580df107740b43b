// Files that become members of a group, wherever they lie. People hear of the group's end, not
// of theirs.
#pragma once

#include "backup/file_kinds.h"

namespace zar {

class GroupedFileKind final : public FileKind {
public:
    using FileKind::FileKind;
    bool reportsItsEnd() const override { return false; }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override;
    Rc tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) override;
    // The group's list follows when all of its members are there.
    Rc complete(txnConCtx& ctx, funcSpecInfo& funcSpec) override;
};

}  // namespace zar
