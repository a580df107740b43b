// Restores that the server works through by itself: it takes a name pattern and sends all
// that matches, until EndNoQueryRestore. An interrupted one waits there for its restart.
// Requests for single objects by id are in session/conversation/object_requests.h.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "session/conversation/answer_loop.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

// What a restart has to repeat.
struct RestoreParameters {
    dsDate restStartTime = {}, pitRestDate = {};
    ObjType objType = ObjType::nqrFilesAndDirs;
    std::uint8_t mountWait = 1;  // 2 waits
    std::uint8_t includeTopDir = 0, confirmsRequested = 0, requestMigrInfo = 0, aclInfoRequested = 0;
    std::uint32_t maxTxnByteLimit = 0;  // KiB
    std::uint32_t minFileSize = 0;
    std::uint32_t sessionNum = 0;
};

struct NoQueryRestoreRequest {
    const fileSpec_t& spec;  // an empty name is "*"
    RestoreParameters parameters = {};
    std::u16string_view node = {}, owner = {};
    std::uint8_t restart = restorePhase::begins;
    ByteView options = {};  // come back with the list of restartable restores
    dsDate pitDate = {};
    std::uint8_t processLAN = 0;
    dsDate timeStamp = {};
    std::u16string_view storageAgent = {};
};
Rc cuNoQryRestore(SessionObject& session, const NoQueryRestoreRequest& request);

struct ObjectSetRestoreRequest {
    const fileSpec_t& spec;
    std::u16string_view setNode = {}, setOwner = {}, setName = {};
    std::uint8_t setType = 0;
    std::u16string_view node = {}, owner = {};
    ObjType objType = ObjType::nqrFilesAndDirs;
    std::uint8_t includeTopDir = 0, confirmsRequested = 0, lastRequested = 0;
    std::uint32_t minFileSize = 0;
    std::uint64_t byteLimit = 0;
    std::uint32_t tocSetToken = 0;
    dsDate pitDate = {};
};
Rc cuObjNoQryRestore(SessionObject& session, const ObjectSetRestoreRequest& request);

// --- Restores that can be restarted ---

struct RestartableRestore {
    std::u16string node, owner;  // an owner of "*": everybody's objects
    std::uint32_t fsID = 0;
    std::u16string hl, ll;  // the pattern, as it was sent
    RestoreParameters parameters;
    std::vector<std::uint8_t> options;
};
// Begins a transaction, which the server ends with the answers.
Rc cuRestoreQry(SessionObject& session, std::u16string_view node, std::u16string_view owner);
// One for each call, rc::finished at the end.
Rc cuGetRestQryResp(AnswerLoop& answers, SessionObject& session, RestartableRestore& restore);

// A transaction of its own.
Rc cuCancelRestore(SessionObject& session, const RestoreParameters& restore);

}  // namespace zar
