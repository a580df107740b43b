#include "system/machine/system_objects.h"

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "platform/text/text.h"
#include "system/machine/cluster.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

struct Kind {
    std::uint32_t bit;
    std::uint8_t code;
    MessageNumber name;
};
constexpr Kind kinds[] = {
    {0x20, 17, 13008},
    {0x40, 10, 13004},
    {systemObject::rsm, 15, 13009},
    {systemObject::clusterDb, 11, 13010},
    {systemObject::activeDirectory, 14, 13006},
    {systemObject::asr, 41, 13043},
    {systemObject::frs, 29, 13005},
    {systemObject::sysvol, 28, 13007},
    {systemObject::sysFiles, 30, 13012},
    {systemObject::comPlusDb, 31, 13011},
    {systemObject::certServerDb, 33, 13003},
    {systemObject::registry, 34, 13008},
    {systemObject::eventLog, 35, 13004},
    {systemObject::wmi, 36, 13014},
};

constexpr std::uint32_t processingOrder[] = {
    systemObject::certServerDb,
    0x40,
    systemObject::eventLog,
    systemObject::frs,
    systemObject::activeDirectory,
    0x4000,
    systemObject::sysvol,
    0x20,
    systemObject::registry,
    0x80,
    systemObject::clusterDb,
    systemObject::comPlusDb,
    systemObject::wmi,
};

}  // namespace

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

std::u16string clmGetSysObjName(std::uint32_t kind) {
    for (const Kind& known : kinds)
        if (known.bit == kind) return nlMsgTextW(known.name);
    return nlMsgTextW(13013);
}

std::u16string clmGetDateLine() {
    const std::string date = dateToStrings(dateGetCurrent()).date;
    std::u16string line = nlMsgTextW(11174, date);
    return line.empty() ? toUtf16(date) : line;
}

std::uint8_t clmSysObjTypeToCode(std::uint32_t kind) {
    constexpr std::uint8_t anyOther = 13;
    for (const Kind& known : kinds)
        if (known.bit == kind) return known.code;
    return anyOther;
}

std::uint32_t clmSysObjCodeToType(std::uint8_t code) {
    for (const Kind& known : kinds)
        if (known.code == code) return known.bit;
    return 0;
}

std::uint32_t clmNextSysObjType(std::uint32_t& wanted) {
    for (const std::uint32_t kind : processingOrder) {
        if (!(wanted & kind)) continue;
        wanted &= ~kind;
        return kind;
    }
    return 0;
}

}  // namespace zar
