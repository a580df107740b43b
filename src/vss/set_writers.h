// Writers whose components come out of a backup set (restore/receiving/system_objects.h).
#pragma once

#include <memory>
#include <vector>

#include "backup/backup_kind.h"
#include "restore/receiving/system_objects.h"
#include "restore/restore_kind.h"
#include "vss/requestor.h"

namespace zar {

// Serves one restore, as the components gathered by add() are never cleared.
class ComponentsOfSet final : public SetWriters {
public:
    explicit ComponentsOfSet(std::shared_ptr<SessionObject> session) : session_(std::move(session)) {}

    Rc add(const SetComponent& component) override;
    Rc begin(const dsDate& date) override;
    Rc end(Rc data) override;

private:
    // Shared ownership keeps the session alive as long as the writers are in use.
    const std::shared_ptr<SessionObject> session_;
    VssRequestor requestor_;
    std::vector<vssCompInfo> components_;
    // True from a successful PreRestore call until end().
    bool isBegun_ = false;
};

// Registers a factory for restores only; each call makes a new object with its own list and
// requestor.
struct SetWriterKinds {
    void join(BackupKinds&, RestoreKinds& restores) {
        restores.writers = [](const std::shared_ptr<SessionObject>& session) {
            return std::make_unique<ComponentsOfSet>(session);
        };
    }
};

}  // namespace zar
