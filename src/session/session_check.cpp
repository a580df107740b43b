#include "session/session_check.h"

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/replication.h"
#include "options/server_options.h"
#include "session/codes.h"
#include "session/conversation/server_events.h"
#include "session/conversation/server_questions.h"
#include "session/conversation/server_settings.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/password_utilities.h"
#include "session/sign_on/proxy_nodes.h"
#include "session/sign_on/sign_on.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// The direct way to the node's own server, in place of a storage agent or another server.
void goDirect(SessionObject& session) {
    (void)session.close();
    (void)session.terminate();
    session.attr.mode = SessionMode::direct;
    session.attr.commMethod = session.options()->commMethod;
}

void reportLanFreeFailure(SessionObject& session) {
    if (!std::exchange(session.attr.lanFreeFailureReported, true))
        (void)cuLogEvent(eventTo::server, &session, 14048);
}

Rc openPastAgent(SessionObject& session) {
    ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(9201));
    goDirect(session);
    const Rc rc = OpenSess(session);
    if (rc.ok()) reportLanFreeFailure(session);
    return rc;
}

// The server that holds the node's replica answers in place of its own.
Rc failOver(SessionObject& session, Rc failure) {
    SessionAttributes& attr = session.attr;
    if (!attr.failoverAllowed) {
        ZAR_TRACE(TR_SESSION, "checkSession(): session not allowed to failover\n");
        return failure;
    }
    const Options options = session.options();
    const std::uint8_t people = options->appType == ProgramType::api ? 0 : eventTo::output;
    const std::uint8_t everybody = eventTo::machineLog | eventTo::server | eventTo::newLine | people;
    if (!options->useReplicationFailover) {
        (void)cuLogEvent(everybody, &session, 14059);
        return failure;
    }
    (void)cuLogEvent(everybody, &session, 2106, options->tcpServerAddress);
    const ReplServer* server = replicaOf(*options);
    if (!server) {
        nlOutputMsg(Severity::E,
                    u"KMQ####E No valid fail over server connection information could be found for \n");
        return failure;
    }
    const bool tls = options->ssl &&
                     (options->commMethod == CommMethod::tcpip || options->commMethod == CommMethod::v6Tcpip);
    (void)cuLogEvent(everybody, &session, 2107, server->name, server->address, optReplicaPort(*server, tls));
    goDirect(session);
    attr.mode = SessionMode::failover;
    attr.onFailoverServer = true;
    attr.failoverServerName = server->name;
    if (Rc rc = OpenSess(session); rc.failed()) {
        (void)cuLogEvent(everybody, &session, 2110, server->name);
        return rc;
    }
    if (!session.isSignedOn() || options->appType == ProgramType::admin) return {};
    (void)cuLogEvent(everybody, &session, 2108, server->name);
    (void)cuLogEvent(eventTo::server, &session, 14061, server->name, attr.primaryServerName);
    if (GlobalRC* rc = globalRC()) rc->clearAllRC();  // the work goes on
    return {};
}

// New work begins with the node's own server, which may be back. Work that is under way knows
// objects by the numbers of the server that it has begun with.
void leaveFailover(SessionObject& session) {
    goDirect(session);
    session.attr.onFailoverServer = false;
    session.attr.failoverServerName.clear();
}

Rc reopenAnyWay(SessionObject& session, CheckFor what) {
    const Options options = session.options();
    if (session.attr.mode == SessionMode::failover && what == CheckFor::options) leaveFailover(session);
    if (options->forceFailover && options->failOverMode) return failOver(session, rc::refused);
    Rc rc = OpenSess(session);
    const bool agentIsGone = isCommFailure(rc) || rc == rc::refused;  // or was never there
    if (agentIsGone && session.attr.mode == SessionMode::lanFree) rc = openPastAgent(session);
    if (isCommFailure(rc) && options->failOverMode) return failOver(session, rc);
    // Whoever has worked with the node's own server stays with it.
    if (rc.ok() && session.attr.mode != SessionMode::failover) session.attr.failoverAllowed = false;
    return rc;
}

// What the server prescribes for the node that the session acts for.
Rc querySettings(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    if (attr.sessionType <= sessionType::scheduled && sessTestFuncMap(session, ServerFunction::version3)) {
        const Rc rc = optSenQuery(session);
        if (rc.failed() && rc != Rc(abortReason::noMatch)) {
            (void)errorLogWrite(formatNarrow("checkSession(): optSendQuery(): reasoncode = %d \n", rc));
            return rc;
        }
    }
    if (attr.mode == SessionMode::objectSet) return {};
    return psqSendQuery(session, attr.names.fromNode());
}

bool wantsChunks(const SessionObject& session) {
    const Options options = session.options();
    return options->deduplication && session.attr.dedupTier1.rabinMask == 0 &&
           options->appType != ProgramType::admin && options->appType != ProgramType::odbcDriver;
}

// All of them at once.
void askSettings(SessionObject& session) {
    const SessionNames& names = session.attr.names;
    if (session.attr.sessionType <= sessionType::scheduled) (void)cuOptQry(session);
    (void)cuPSQry(session, names.fromNode().empty() ? names.node() : names.fromNode());
    if (wantsChunks(session)) (void)cuAskDedupParms(session);
    if (const auto others = std::exchange(session.routines.asksFirst, nullptr)) others(session);
}

Rc prepareForUse(SessionObject& session, CheckFor what) {
    if (Rc rc = AsNodeCheck(session); rc.failed()) return rc;
    SessionAttributes& attr = session.attr;
    const Options options = session.options();
    if (what == CheckFor::options && options->clientView == ClientView::express &&
        !sessTestFuncMap(session, ServerFunction::express) &&
        !sessTestFuncMap(session, ServerFunction::upgradedFromExpress))
        nlPrintf(1930);
    if (options->localBackupset || attr.initialiseOnly) return {};
    if (what == CheckFor::options) session.askAhead([&] { askSettings(session); });
    if (what == CheckFor::options)
        if (Rc rc = querySettings(session); rc.failed()) {
            (void)session.close();
            return rc;
        }
    sessShowOptionsOnce(session);
    return wantsChunks(session) && sessTestFuncMap(session, ServerFunction::version6_2)
               ? cuGetDedupParms(session)
               : rc::success;
}

}  // namespace

const ReplServer* replicaOf(const clientOptions& options) {
    for (const std::u16string& name : options.myReplicationServers)
        for (const ReplServer& server : options.replServers)
            if (StriCmp(server.name, name) == 0) return &server;
    return nullptr;
}

PingAnswer PingSess(SessionObject& session) {
    const SessionLock lock(session, std::try_to_lock);
    if (!lock.held()) return PingAnswer::busy;
    return session.isSignedOn() && cuPing(session).ok() ? PingAnswer::alive : PingAnswer::dead;
}

Rc checkSession(SessionObject& session, CheckFor what) {
    const SessionLock lock(session, std::try_to_lock);
    if (!lock.held()) return {};  // somebody works with it
    SessionNames& names = session.attr.names;
    if (PingSess(session) == PingAnswer::dead) {
        const bool wasProxy = std::exchange(names.proxy, false);
        const Rc rc = reopenAnyWay(session, what);
        if (wasProxy) names.asNodePending = true;
        if (rc.failed()) return rc;
        if (!session.isSignedOn()) return {};  // only initialised, as its user wants it
    }
    return prepareForUse(session, what);
}

// --- Acting for another node ---

static Rc endProxy(SessionObject& session) {
    SessionNames& names = session.attr.names;
    if (Rc rc = cuProxyNodeEnd(session); rc.failed()) return rc;
    if (!session.attr.child && names.asNode().empty())
        if (Rc rc = sessionPrompts().actsFor(session, names.authorizingNode(), {}); rc.failed()) return rc;
    ouResetOptions(*session.optionSet, session.optionsBeforeProxy);
    session.optionsBeforeProxy.reset();
    names.proxy = false;
    names.setFromNode(names.authorizingNode());
    return cuProxyNodeOpResp(session);
}

static Rc beginProxy(SessionObject& session) {
    SessionNames& names = session.attr.names;
    if (Rc rc = cuProxyNodeBegin(session, names.asNode()); rc.failed()) return rc;
    if (Rc rc = cuProxyNodeOpResp(session); rc.failed()) return rc;
    names.proxy = true;
    ZAR_TRACE(TR_PROXY, "Proxy success:\nProxyState:    %s \nNode:     %s \nFromNode: %s \nAsNode:   %s\n",
              "1", names.authorizingNode(), names.fromNode(), names.asNode());
    if (!session.attr.child)
        if (Rc rc = sessionPrompts().actsFor(session, names.asNode(), {}); rc.failed()) return rc;
    session.optionsBeforeProxy = ouCloneOptions(*session.optionSet);
    return {};
}

static Rc changeProxy(SessionObject& session) {
    SessionNames& names = session.attr.names;
    if (!sessTestFuncMap(session, ServerFunction::version5_3)) {
        const Rc unsupported = sessFuncNotSupportedRc(session, ServerFunction::version5_3);
        return sessionPrompts().actsFor(session, names.authorizingNode(), unsupported).failed() ? unsupported
                                                                                                : rc::success;
    }
    if (session.options()->clusterNode) return rc::clusterNoProxy;
    if (names.proxy)
        if (Rc rc = endProxy(session); rc.failed()) return rc;
    return names.asNode().empty() || names.asNode() == u" " ? rc::success : beginProxy(session);
}

Rc AsNodeCheck(SessionObject& session) {
    SessionNames& names = session.attr.names;
    if (!names.asNodePending || session.attr.mode == SessionMode::objectSet) return {};
    const Rc rc = changeProxy(session);
    names.asNodePending = false;
    if (rc.ok()) return {};
    const std::u16string node = names.authorizingNode();
    (void)session.close();
    (void)session.terminate();
    (void)errorLogWrite(nlMsgText(1662, node, names.asNode()));
    ZAR_TRACE(TR_SESSION, "asnode check failure, returning %d.\n", rc);
    return rc;
}

// --- Between the two ways ---

Rc CheckAndSwitchSession(SessionObject& session, CheckFor what, bool force) {
    SessionAttributes& attr = session.attr;
    const bool returns = session.options()->enableLanFree && attr.mode == SessionMode::direct && !attr.child;
    if (returns) {
        ZAR_TRACE(TR_SESSION, "CheckAndSwitchSession(): Re-trying LAN-Free path\n");
        (void)session.close();
        attr.serverAffinityId = 0;
        (void)session.terminate();
        attr.mode = SessionMode::lanFree;
        attr.commMethod = CommMethod::tsMem;
    } else {
        if (!force) return {};
        if (attr.mode != SessionMode::lanFree || attr.child) return checkSession(session, what);
    }
    if (Rc rc = checkSession(session, what); rc.failed()) return rc;
    if (attr.mode == SessionMode::direct) {
        ZAR_TRACE(TR_SESSION, "CheckAndSwitchSession: LAN-Free path failed.\n");
        reportLanFreeFailure(session);
    } else if (std::exchange(attr.lanFreeFailureReported, false)) {
        ZAR_TRACE(TR_SESSION, "CheckAndSwitchSession(): Re-established LAN-Free connection\n");
        (void)cuLogEvent(eventTo::server, &session, 14049);
    }
    return {};
}

// --- Object sets ---

std::shared_ptr<SessionObject> scNewObjectSetSession(const SessionObject& beside) {
    std::shared_ptr<SessionObject> session = new_SessionObject(beside.optionSet, Counted::no);
    if (!session) return nullptr;
    if (session->options()->encryptKey != EncryptKey::save) session->routines.password = scPromptPassword;
    SessionAttributes& attr = session->attr;
    attr.authenticationState = beside.attr.authenticationState;
    attr.userIdKind = beside.attr.userIdKind;
    attr.authentication = beside.attr.authentication;
    attr.signOnWithUserId = beside.attr.signOnWithUserId;
    attr.userId = beside.attr.userId.empty() ? session->options()->nodeName : beside.attr.userId;
    attr.password = beside.attr.password;
    attr.commMethod = CommMethod::tsMem;
    attr.mode = SessionMode::objectSet;
    return session;
}

std::shared_ptr<SessionObject> scGetObjectSetSession(const SessionObject& beside) {
    std::shared_ptr<SessionObject> session = scNewObjectSetSession(beside);
    return session && checkSession(*session).ok() ? session : nullptr;
}

}  // namespace zar
