// Requests for single objects by their ids: bring them, delete one.
#pragma once

#include <cstdint>
#include <span>

#include "base/rc.h"
#include "wire/codes.h"
#include "wire/restore_verbs.h"

namespace zar {

class SessionObject;

struct RetrieveRequest {
    std::span<const std::uint64_t> ids;  // at most mostObjects
    Repository repository = Repository::backup;
    std::uint8_t mountWait = 1;  // 2 waits for volumes to be mounted

    static constexpr std::size_t mostObjects = 8190;
};
// The server then sends the objects. rc::invalidParameter for too many.
Rc cuObjRtrv(SessionObject& session, const RetrieveRequest& request);
// Through a table of contents that the server has loaded.
Rc cuObjRtrvEnhanced(SessionObject& session, const RetrieveRequest& request, std::uint32_t tocSetToken);

// Parts of one object, as many as a verb holds: at most 1300. The server sends each as PartialObjData and
// ends it with EndObjData; then comes the end of the transaction that this begins. rc::serverTooOld for a
// server that can't.
inline constexpr std::size_t mostObjectParts = 1300;
Rc cuObjectRtrvPartial(SessionObject& session, std::uint64_t id, std::span<const ObjectPart> parts);

// rc::serverTooOld for a server that can't. Stands in a transaction.
Rc cuObjectDel(SessionObject& session, Repository repository, std::uint64_t id);

}  // namespace zar
