// The machine's state comes back: into a folder, where nobody acts on it, or onto the machine itself.
//
//     SystemStateRestore restore(session);
//     Rc rc = restore.find(keywords, pitDate, unknown);
//     if (rc.ok()) rc = restore.request(folder, spec);       for the restore's controller
//     if (rc.ok()) rc = restore.activate(done);              onto the machine: the objects take it in turn
//
// For the machine all comes into a folder of its own first. So a restore that fails on its way changes
// nothing, and each object decides what it takes and what must stay.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/security/account_names.h"
#include "restore/restore_spec.h"
#include "sysstate/state_groups.h"
#include "sysstate/system_objects.h"

namespace zar {

class SystemStateRestore {
public:
    explicit SystemStateRestore(std::shared_ptr<SessionObject> session) : session_(std::move(session)) {}
    ~SystemStateRestore();
    SystemStateRestore(const SystemStateRestore&) = delete;
    SystemStateRestore& operator=(const SystemStateRestore&) = delete;

    // The newest backup, or that of a moment. Without keywords all of its objects are meant;
    // "registry/SYSTEM" is a part of one. rc::notFound without a backup, or `unknown` is no object of it.
    Rc find(const std::vector<std::u16string>& keywords, const std::optional<dsDate>& pitDate,
            std::u16string& unknown);
    const SystemStateVersion& version() const { return version_; }
    // Of which moment the wanted objects are: the version may have newer disks alone.
    dsDate date() const { return dateOfState(objects_); }
    bool hasOnlyDisks() const { return zar::hasOnlyDisks(objects_); }

    // What is to come. Without a folder it is for the machine.
    Rc request(const std::optional<std::u16string>& folder, restoreSpec& spec);

    // Tells of each object what became of it. All are tried; the first failure is the result.
    // When one could not be prepared, nothing has changed.
    using Told = std::function<void(const SystemObjectJob& job, Rc rc)>;
    Rc activate(const Told& told);
    // After a request for the machine, of its disks: an empty one is laid out, see StateObject::rebuild.
    // `said` is for people.
    Rc rebuild(StateObject::Rebuild what, StateObject::RebuildStep step, std::string& said) const;
    // Where all that came lies meanwhile.
    const std::u16string& staging() const { return staging_; }
    // For who brings it there by other means than a request.
    Rc makeStaging();
    // Where files lie that were replaced.
    const std::u16string& before() const { return before_; }

private:
    Rc listDatabase(const SystemStateObject& object);
    Rc checkHives(const std::vector<SystemStateObject>& wanted, std::u16string& unknown) const;

    const std::shared_ptr<SessionObject> session_;
    fileSpec_t leader_;
    SystemStateVersion version_;
    std::vector<SystemStateObject> objects_;
    std::map<std::u16string, std::vector<ServiceDatabaseFile>> databases_;  // by keywords
    std::vector<std::u16string> hives_;                                     // of the registry; empty: all
    std::u16string staging_, before_;
    std::optional<OwnersByNumber> byNumber_;  // until their accounts are here
};

}  // namespace zar
