// What the changes of one commit share. They are carried out one by one inside its SQL
// transaction; their verbs stand in the tables of verb_families.h.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "base/text/bytes.h"
#include "storage/catalogue/object_changes.h"
#include "storage/catalogue/stored_runs.h"
#include "storage/verbs/change_context.h"

namespace zar {

class ChangeRun {
public:
    ChangeRun(ObjectCatalogue& catalogue, const ChangeContext& context);

    ObjectCatalogue& catalogue;
    const ChangeContext& context;
    const Seconds now;
    ObjectChanges objects;
    SentStream stream;  // the data of the verb that is carried out

    // The group that inserted objects join.
    struct {
        GroupAction action{};
        std::uint8_t type = 0;
        std::uint64_t leader = 0;
        std::vector<std::uint64_t> waiting;  // members of a leader that is still to come
    } group;
    std::uint64_t leader = 0;  // that was inserted
    bool isNamed = false;      // the client has told which run it belongs to

    // The file space, when it belongs to the session's node. 0, or the reason for an abort.
    std::uint16_t own(std::uint32_t fileSpace, StoredFileSpace*& record);
    std::uint16_t own(std::uint32_t fileSpace) {
        StoredFileSpace* record = nullptr;
        return own(fileSpace, record);
    }
    // Of this user.
    StoredRuns runsIn(std::uint32_t fileSpace) {
        return {catalogue.sql(), fileSpace, context.session.client.owner};
    }
    std::uint16_t ownByName(ByteView name, StoredFileSpace*& record);
    // After one was removed.
    void forgetFileSpaces();

private:
    std::map<std::uint32_t, StoredFileSpace> fileSpaces_;
};

}  // namespace zar
