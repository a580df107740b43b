// System objects whose services read, and take back, their files themselves: directories and certificates,
// folders that several machines keep alike, the lists of removable media and of registered programs. The
// steps are those of the table in system_objects.h.
#pragma once

#include "sysstate/system_objects.h"
#include "system/machine/system_objects.h"

namespace zar {

namespace database {
bool isHere(std::uint32_t object);  // also while its service stands still, as a restore wants it
Rc save(SystemObjectJob& job);
Rc cleanUp(SystemObjectJob& job);
Rc prepareRestore(SystemObjectJob& job);
Rc activate(SystemObjectJob& job);
}  // namespace database

namespace replicas {
Rc prepare(SystemObjectJob& job);
Rc scan(SystemObjectJob& job);
Rc cleanUp(SystemObjectJob& job);
Rc prepareRestore(SystemObjectJob& job);
Rc activate(SystemObjectJob& job);
}  // namespace replicas

namespace mediaLists {
Rc save(SystemObjectJob& job);
Rc activate(SystemObjectJob& job);
}  // namespace mediaLists

namespace registeredPrograms {
Rc save(SystemObjectJob& job);
Rc activate(SystemObjectJob& job);
}  // namespace registeredPrograms

namespace clusterDatabase {
bool isHere();
// For people, when the cluster is known but stands still; else empty. There is nothing to restore then.
std::string_view whyNotHere();
Rc save(SystemObjectJob& job);
Rc activate(SystemObjectJob& job);
}  // namespace clusterDatabase

// Which of the services run here.
class StateServices final : public SystemComponents {
public:
    bool directoryServiceOnline() override;
    bool domainControllerReadOnly() override;
    bool removableStorageStarted() override;
    bool fileReplicationAvailable() override;
    bool sysvolAvailable() override;
    bool certificateServerOnline() override;
};

}  // namespace zar
