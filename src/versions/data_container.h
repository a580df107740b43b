// A data container stands for one local version: the snapshots of one backup that stay on this
// machine. What is known of it are numbered texts and the pairs of volumes and their snapshots.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/text/ds_date.h"
#include "disks/snapshot_volumes.h"

namespace zar {

// Their numbers are their places in the repository's records.
enum class LmProperty : std::uint8_t {
    LM_DC_ID = 1,
    LM_GLOBAL_UNIQUE_ID = 2,
    LM_DC_STATE = 3,         // 2 in use, 0 available
    LM_OPTION_SERVER = 9,    // that LM_SERVER_OBJECT belongs to
    LM_BACKUP_OBJNAME = 10,  // the file space
    LM_BACKUP_DATE = 11,     // 14 digits
    LM_PROVIDER_TYPE = 12,
    LM_BACKUP_TYPE = 13,  // where it is kept: 1 here, 2 on the server
    LM_COPY_TYPE = 14,
    LM_TCPSERVERADDRES = 15,
    LM_NODENAME = 16,
    LM_COMPUTER_NAME = 17,
    LM_BACKUP_DESTINATION = 18,
    LM_SNAPSHOT_STAGEDIR = 19,
    LM_SNAPSHOTSET_ID = 20,
    LM_SNAPSHOTVOL_ID = 21,   // joined by '|'; "-1" for none
    LM_ACTIVE_SNAPSHOT = 22,  // "Active" or "Inactive"
    LM_FS_SNAPSHOT_ID = 23,
    LM_FILER = 24,
    LM_NAS_DETAIL = 25,
    LM_NAS_EXPORT = 26,
    LM_MGMT_NAME = 27,
    LM_IS_CLUSTER = 28,
    LM_EXPIRE_MARK = 29,   // "EXPIRE": goes at the next opportunity
    LM_EXPOSED_NAME = 30,  // joined by '|', in the order of the snapshots
    LM_IS_IMPORTED = 31,
    LM_FRONTEND_CAPACITY = 32,   // what its volume held, in bytes
    LM_SOURCE_CAPACITY = 33,     // and could hold
    LM_NUM_LOCAL_VERSIONS = 34,  // of the same files, for the active one
    // What of the file space it holds; a drive of this system can be everything. Of a component the whole
    // path.
    LM_FOLDER = 35,
    LM_SERVER_OBJECT = 36,    // the number of the group that stands for it at the server
    LM_EXPOSED_SINCE = 37,    // the machine's run in which it was exposed: it ends with that one
    LM_SOURCE_VOLUME = 38,    // where the file system is mounted whose capacity the figures tell
    LM_COPY_STATE = 39,       // of a storage system's copy, see below; empty: it is whole
    LM_VERSION_NUMBER = 40,   // by which people know it: no other version ever gets it
    LM_COMPONENT_GROUP = 41,  // of a writer's component: the group at the server that it belongs to
};
inline constexpr std::size_t lmProperties = 41;

// Ids of containers begin so: of writers' components, and of folders.
inline constexpr std::u16string_view ofComponents = u"VSSDC_", ofFolders = u"FSSNAPDC_";

// The storage system is still making it; it is whole, and the server does not know that yet.
inline constexpr std::u16string_view copyStillMade = u"Copying", copyMade = u"Copied";

// LM_EXPOSED_NAME of what another machine looks into begins so.
inline constexpr std::u16string_view forRemoteServer = u"<REMOTESERVER:>";

class CDataContainer {
public:
    CDataContainer() = default;
    CDataContainer(std::u16string id, SnapVolumeList pairs);

    const std::u16string& getDcId() const { return getProperty(LmProperty::LM_DC_ID); }
    int number() const;      // LM_VERSION_NUMBER; of older ones that of their id
    int numberOfId() const;  // 2 of "FSSNAPDC_2"; 0 without one
    // "FSSNAPDC_2 20261223185500": ids are used again, these are not.
    std::u16string versionName() const;
    dsDate date() const;  // zero without one
    bool isExpired() const { return has(LmProperty::LM_EXPIRE_MARK, u"EXPIRE"); }
    bool isOfComponent() const { return getDcId().starts_with(ofComponents); }
    bool isInUse() const { return getProperty(LmProperty::LM_DC_STATE) == u"2"; }

    // Empty: it has none.
    const std::u16string& getProperty(LmProperty id) const { return properties_[index(id)]; }
    void setProperty(LmProperty id, std::u16string value) { properties_[index(id)] = std::move(value); }
    bool has(LmProperty id, std::u16string_view value) const { return getProperty(id) == value; }

    SnapVolumeList matchingList;

private:
    static std::size_t index(LmProperty id) { return static_cast<std::size_t>(id) - 1; }

    std::array<std::u16string, lmProperties> properties_;
};

std::uint64_t numberIn(const std::u16string& property);

// "20261223185500"; year 0 for a text that is no date.
dsDate parseBackupDateString(std::u16string_view text);

}  // namespace zar
