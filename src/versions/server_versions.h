// What the server knows of local versions: an object for each, without data. So its people see that there
// are some, and who deletes one there deletes the version.
//
//     ServerVersions server(session);
//     rc = server.sbrmReconcileGetObjs(versions);
//     if (rc.ok()) rc = server.deleteServerObj(version);
//
// The session's lock is held by the caller.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "filespace/server_corr_table.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "versions/data_container.h"
#include "versions/plan.h"

namespace zar {

class SessionObject;

// What the volume of a version can hold stands in the name of an object beside it: "\HIGH\LOW\VOLUME"
// and this.
inline constexpr std::u16string_view capacityObjectName = u"\\FM_MANAGEDCAPACITY_DC";
// How large a volume is that a backup on this machine is of, as a member of the backup's group.
Rc noteProtectedVolume(SessionObject& session, fileSpec_t fileSpace, const attrib_t& attrib,
                       std::uint64_t group, std::u16string_view volume, std::uint64_t bytes);

class ServerVersions {
public:
    explicit ServerVersions(SessionObject& session) : session_(session) {}

    // Which of these versions it has. Only a complete answer is one.
    Rc sbrmReconcileGetObjs(const std::vector<CDataContainer>& versions);
    const std::vector<ServerAnswer>& answers() const { return answers_; }

    // What the server is to be told of, and its answer: the number of the object, 0 while nothing of the
    // file space has been backed up there.
    bool isUntold(const CDataContainer& version) const;
    Rc sbrmRegister(const CDataContainer& version, std::uint64_t& object);

    // Its copy is complete.
    Rc updateLocalAttribs(const CDataContainer& version, std::uint64_t& object);

    // Of a version that goes. A failure when nobody knows whether there is one.
    bool mayHaveObject(const CDataContainer& version) const;
    Rc deleteServerObj(const CDataContainer& version);
    Rc deleteObject(std::uint64_t number);

    // Which server it is.
    std::u16string name() const;

private:
    Rc askForGroups(fileSpec_t all, const std::vector<const CDataContainer*>& versions, ServerAnswer& answer);
    Rc load();
    bool isMine(const CDataContainer& version) const;
    bool isAsked(const CDataContainer& version) const;
    bool isAnswered(const CDataContainer& version) const;

    SessionObject& session_;
    ServerCorrTable table_;
    bool loaded_ = false;
    std::vector<ServerAnswer> answers_;
    std::map<std::u16string, std::uint64_t> objects_;  // by the versions' names, as the server has just said
};

}  // namespace zar
