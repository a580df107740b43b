#include "session/conversation/object_requests.h"

#include "base/codes.h"
#include "session/codes.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "wire/backup_verbs.h"
#include "wire/restore_verbs.h"

namespace zar {

Rc cuObjRtrv(SessionObject& session, const RetrieveRequest& request) {
    if (request.ids.size() > RetrieveRequest::mostObjects) return rc::invalidParameter;
    verb::ObjRtrv retrieve;
    retrieve.repository = request.repository;
    retrieve.mountWait = request.mountWait;
    retrieve.versIdList = request.ids;
    return send(session, retrieve);
}

Rc cuObjRtrvEnhanced(SessionObject& session, const RetrieveRequest& request, std::uint32_t tocSetToken) {
    if (request.ids.size() > RetrieveRequest::mostObjects) return rc::invalidParameter;
    verb::ObjRtrvEnhanced retrieve;
    retrieve.repository = request.repository;
    retrieve.mountWait = request.mountWait;
    retrieve.tocSetToken = tocSetToken;
    retrieve.versIdList = request.ids;
    return send(session, retrieve);
}

Rc cuObjectRtrvPartial(SessionObject& session, std::uint64_t id, std::span<const ObjectPart> parts) {
    if (!sessTestFuncMap(session, ServerFunction::partialRetrieve)) return rc::serverTooOld;
    if (parts.empty() || parts.size() > mostObjectParts) return rc::invalidParameter;
    verb::ObjectRtrvPartial retrieve;
    retrieve.repository = Repository::backup;
    retrieve.mountWait = 1;
    retrieve.versId = id;
    retrieve.parts = parts;
    if (const Rc rc = cuBeginTxn(session); rc.failed()) return rc;
    return send(session, retrieve);
}

Rc cuObjectDel(SessionObject& session, Repository repository, std::uint64_t id) {
    if (!sessTestFuncMap(session, ServerFunction::objectGroups)) return rc::serverTooOld;
    verb::ObjectDel del;
    del.repository = repository;
    del.versId = id;
    return send(session, del);
}

}  // namespace zar
