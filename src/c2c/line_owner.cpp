/*
 * Ties a line between two clients to a node by way of the server both use. Each end derives the
 * same mark from the key of the line; claimLine files it at the server under its session, and
 * isLineOf asks there which node it belongs to.
 */
#include "c2c/line_owner.h"

#include "base/codes.h"
#include "base/text/strings.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/connecting.h"
#include "session/sign_on/proxy_nodes.h"
#include "session/sign_on/salted_key.h"
#include "wire/line_owner.h"

namespace zar {
namespace {

// The same at both ends of the line, and nowhere else; empty where others could read along.
std::u16string markOf(const CommObject& line) {
    // A line without a key has no mark: claimLine then returns rc::tlsRequired and isLineOf says
    // false, both without asking the server.
    const Secret key = line.lineKey();
    if (key.empty()) return {};
    return toUtf16(BytesToHexStr(boundKey(Secret(std::string_view("whose line")), key).revealBytes()));
}

}  // namespace

Rc claimLine(SessionObject& server, const CommObject& line) {
    const SessionLock lock(server);
    const std::u16string mark = markOf(line);
    if (mark.empty()) return rc::tlsRequired;
    if (const Rc rc = checkSession(server); rc.failed()) return rc;
    if (const Rc rc = cuProxyQry(server, lineOwner::isMine, mark); rc.failed()) return rc;
    AnswerLoop answers(server);
    const Rc rc = answers.next();
    // A claim brings no rows, so the end of the answers is its success.
    return rc == rc::finished ? rc::success : rc;
}

// The caller must hold on to the session returned, as the claim ends with it.
std::shared_ptr<SessionObject> claimLine(const CommObject& line, std::shared_ptr<OptionSet> options) {
    std::shared_ptr<SessionObject> own = new_SessionObject(std::move(options), Counted::no);
    if (!own) return nullptr;
    fillStartUpFromOptions(*own);
    own->attr.noNotice = true;
    return claimLine(*own, line).ok() ? own : nullptr;
}

bool isLineOf(SessionObject& server, const CommObject& line, std::u16string_view node) {
    const SessionLock lock(server);
    const std::u16string mark = markOf(line);
    if (mark.empty() || cuProxyQry(server, lineOwner::isWhose, mark).failed()) return false;
    AnswerLoop answers(server);
    for (ProxyNode owner; cuProxyNodeQryResp(answers, owner).ok();)
        if (StriCmp(owner.target, node) == 0) return true;
    return false;
}

}  // namespace zar
