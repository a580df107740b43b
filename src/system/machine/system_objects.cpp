#include "system/machine/system_objects.h"

#include "base/current.h"
#include "system/machine/cluster.h"
#include "system/machine/file_subsystem.h"

namespace zar {

SystemComponents& systemComponents() {
    return currentOrFresh<SystemComponents>();
}

bool psFsInfoIsObjectPresent(std::uint32_t kind) {
    const SystemLibraries& libraries = getFileSubsystemInfoHandle().libraries;
    const auto loaded = [&](SystemLibrary library) { return libraries.isLoaded(library); };
    SystemComponents& components = systemComponents();
    switch (kind) {
        case 1:
        case 2:
        case systemObject::registry:
        case systemObject::eventLog:
            return true;
        case systemObject::rsm:
            return loaded(SystemLibrary::removableStorage) && components.removableStorageStarted();
        case systemObject::clusterDb:
            return psIsClusterNodeActive() && psIsClusterLibraryLoaded();
        case systemObject::activeDirectory:
            return loaded(SystemLibrary::directoryBackup) && components.directoryServiceOnline();
        case systemObject::frs:
            return loaded(SystemLibrary::fileReplication) && components.fileReplicationAvailable();
        case systemObject::sysvol:
            return loaded(SystemLibrary::fileReplication) && components.sysvolAvailable();
        case systemObject::comPlusDb:
            return loaded(SystemLibrary::comCatalogue);
        case systemObject::certServerDb:
            return loaded(SystemLibrary::certificates) && components.certificateServerOnline();
        case systemObject::wmi:
            return loaded(SystemLibrary::com);
        default:
            return false;
    }
}

}  // namespace zar
