// Operations that the server's side carries out for a node without its data passing the client,
// as the backup of a network-attached file server. The client defines one, asks for its
// progress, lists running ones and cancels.
//
//     ServerOperation operation;
//     if (Rc rc = cuSendRemoteOpInit(session, {...}); rc.failed()) return rc;
//     if (Rc rc = cuGetRemoteOpInitResp(session, resultCode); rc.failed()) return rc;
//     if (Rc rc = cuSendRemoteRefNDMPBck(session); rc.failed()) return rc;
//     if (Rc rc = cuSendRemoteOpEndDef(session, node); rc.failed()) return rc;
//     if (Rc rc = cuGetRemoteOpEndDefResp(session, operation); rc.failed()) return rc;
//
// Kinds of movers and operations, states and reasons pass between caller and server unchanged.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "session/conversation/answer_loop.h"

namespace zar {

class SessionObject;

// How the server knows an operation.
using OperationToken = std::vector<std::uint8_t>;

struct OperationObject {
    std::u16string fsName, hl, ll;
};

struct ServerOperation {
    OperationToken token;
    std::uint32_t processId = 0;
    dsDate startTime;
    std::uint8_t moverType = 0, operationType = 0;
    OperationObject source, destination;
    std::uint64_t totalBytes = 0;
    std::u16string nodeName, initiatingAdmin;
    std::uint8_t status = 0, valuesToIgnore = 0;

    std::uint8_t abortReason = 0;  // in the answer to a definition

    std::uint32_t elapsedTime = 0;  // in a list of operations
    std::uint64_t bytesMoved = 0;
    std::uint8_t percentComplete = 0;
};

// --- Defining one. rc::unexpected for an answer that is none. ---

struct ServerOperationStart {
    std::uint8_t moverType = 0, operation = 0, mountWait = 0;
    std::u16string_view destinationPool = {}, node = {};
    ByteView diskList = {};
};
Rc cuSendRemoteOpInit(SessionObject& session, const ServerOperationStart& start);
Rc cuGetRemoteOpInitResp(SessionObject& session, std::uint16_t& resultCode);

Rc cuSendRemoteRefNDMPBck(SessionObject& session);
Rc cuSendRemoteRefNDMPRst(SessionObject& session, const OperationObject& destination);
Rc cuSendRemoteDataRef(SessionObject& session, ByteView extentList);

Rc cuSendRemoteOpEndDef(SessionObject& session, std::u16string_view node);
Rc cuGetRemoteOpEndDefResp(SessionObject& session, ServerOperation& operation);

// --- While it runs ---

struct OperationProgress {
    std::uint32_t processId = 0;
    dsDate endTime;
    std::uint32_t elapsedTime = 0;
    std::uint64_t bytesMoved = 0;
    std::uint8_t status = 0, abortReason = 0, percentComplete = 0;
    std::uint16_t askAgainAfter = 3;  // seconds
};
Rc cuSendRemoteOpProgress(SessionObject& session, const OperationToken& token);
Rc cuGetRemoteOpProgressResp(SessionObject& session, OperationProgress& progress);

// A transaction of its own.
Rc cuRemoteOpCancel(SessionObject& session, const OperationToken& token);

// --- Lists: a question begins its transaction, and the receiver brings one answer for each call,
//     rc::finished at the end ---

// `nodes` is a pattern; empty for all.
Rc cuSendRemoteOpQry(SessionObject& session, std::u16string_view nodes, std::uint8_t moverType);
Rc cuGetQryRemoteQryResp(AnswerLoop& answers, SessionObject& session, ServerOperation& operation);

// The nodes that the session may work for.
struct AuthorizedNode {
    std::u16string name, platform, policyDomain;
    std::uint32_t daysSinceLastAccess = 0, daysSincePasswordSet = 0;
    bool locked = false;
};
Rc cuSendQryAuthNodes(SessionObject& session, std::uint8_t nodeType);
Rc cuGetQryAuthNodesResp(AnswerLoop& answers, SessionObject& session, AuthorizedNode& node);

struct RemoteFileSpace {
    std::u16string fsName, fsType;
    std::uint64_t capacity = 0, occupancy = 0;
};
Rc cuSendQryRemoteFS(SessionObject& session, std::u16string_view node);
Rc cuGetQryRemoteFSResp(AnswerLoop& answers, SessionObject& session, RemoteFileSpace& fileSpace);

}  // namespace zar
