// Of a volume with a complete backup of its files only what came later; of another one an image.
#pragma once

#include "backup/backup_kind.h"

namespace zar {

class ImageByDate final : public BackupKind {
public:
    // Makes an ordinary request of the one or the other kind of it. rc::notCompleted while the file space has
    // a backup that has begun and not ended: then nobody knows what came later.
    Rc prepare(baProducerCtx& ctx, baSpec& spec) override;
    Rc walk(baProducerCtx& ctx, baSpec& spec) override { return kindOf(spec.opType)->walk(ctx, spec); }
};

}  // namespace zar
