// One backup of the machine's state.
//
//     SystemStateBackup backup(session);
//     baSpec request;
//     Rc rc = backup.begin(request);                  every object exports what it has
//     if (rc.ok()) rc = controller.bacRequestHandler(request);
//     … rc = backup.finish(rc);                       when the run is over: people see the backup from now on
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "backup/backup_spec.h"
#include "backup/groups/component_files.h"
#include "sysstate/state_groups.h"
#include "sysstate/system_objects.h"

namespace zar {

class SystemStateBackup {
public:
    explicit SystemStateBackup(std::shared_ptr<SessionObject> session);
    ~SystemStateBackup();
    SystemStateBackup(const SystemStateBackup&) = delete;
    SystemStateBackup& operator=(const SystemStateBackup&) = delete;

    // An object that can't be read is left out, which `parts` tell. With keywords the others stay in the new
    // backup as they were in the last one. rc::notFound when this machine has no object of such a name.
    Rc begin(baSpec& request, const std::vector<std::u16string>& keywords = {});
    // `result` is the run's. Files that could not be read keep nobody from the others.
    Rc finish(Rc result);
    // What the machine is now may be no state that it ever was in.
    void noteMixture() { isMixture_ = true; }

    struct Part {
        explicit Part(SystemObject described) : object(std::move(described)), job(object) {}

        const SystemObject object;
        SystemObjectJob job;
        bool isWanted = true;
        Rc rc;                             // why it was left out
        std::vector<std::u16string> lost;  // files that its last backup has and the machine has not
        ObjEnumRequest::Figures figures;   // after finish()
    };
    const std::vector<std::unique_ptr<Part>>& parts() const { return parts_; }

private:
    Rc openGroups(ObjEnumRequest& own);
    Rc close();

    const std::shared_ptr<SessionObject> session_;
    std::vector<std::unique_ptr<Part>> parts_;
    std::vector<Part*> sent_;  // those with a group, in the order of their figures
    std::shared_ptr<std::vector<ObjEnumRequest::Figures>> figures_;
    const std::shared_ptr<bool> lostNothing_ = std::make_shared<bool>(false);  // known at the run's end
    fileSpec_t leader_;
    attrib_t attrib_;
    std::uint64_t group_ = 0;  // while it is open
    dsDate begun_;
    std::uint64_t takenOver_ = 0;  // bytes of objects that stay as they were
    bool takesOverAll_ = true;     // nothing was missing in them
    bool isMixture_ = false;
};

}  // namespace zar
