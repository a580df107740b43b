#include "c2c/node_files.h"

#include <optional>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "c2c/codes.h"
#include "c2c/file_transfer.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_check.h"

namespace zar {
namespace {

// A session that acts for another node for a while.
class OtherNode {
public:
    explicit OtherNode(SessionObject& session)
        : session_(session), lock_(session), before_(session.attr.names.asNode()) {}
    ~OtherNode() { (void)end(); }
    OtherNode(const OtherNode&) = delete;
    OtherNode& operator=(const OtherNode&) = delete;

    Rc begin(std::u16string_view node) {
        SessionNames& names = session_.attr.names;
        names.setAsNode(node);
        if (const Rc rc = checkSession(session_, CheckFor::options); rc.failed()) return rc;
        return names.node() == node ? rc::success : rc::otherNodeWanted;
    }

    Rc end() {
        if (!before_) return {};
        session_.attr.names.setAsNode(*before_);
        before_.reset();
        return checkSession(session_, CheckFor::options);
    }

private:
    SessionObject& session_;
    const SessionLock lock_;
    std::optional<std::u16string> before_;
};

Rc fail(std::string_view what, Rc rc, int line) {
    (void)errorLogWrite(nlMsgText(9151, "sendFilesOnC2C", what, rc, "node_files.cpp", line));
    return rc::filesNotSent;
}

}  // namespace

Rc sendFilesOnC2C(SessionObject& server, std::u16string_view multiNode, const C2C::Work& open,
                  std::span<const std::u16string> files) {
    OtherNode node(server);
    const std::u16string own(server.attr.names.authorizingNode());
    if (node.begin(multiNode).failed()) {
        (void)errorLogWrite(nlMsgTextW(2097, multiNode, own));
        return rc::filesNotSent;
    }
    AgentSession agent;
    if (const Rc rc = open(agent); rc.failed()) {
        (void)errorLogWrite(nlMsgTextW(2798, own, multiNode, agent.host(), std::to_string(agent.port()), rc));
        return rc::filesNotSent;
    }
    for (const std::u16string& file : files) {
        ZAR_TRACE(TR_CONFIG, "sendFilesOnC2C(): Sending file: '%s'\n", file);
        if (const Rc rc = icFileDataPut(agent.line(), file, toUtf8(file)); rc.failed())
            return fail("Failed to send File: '" + toUtf8(file) + "'", rc, __LINE__);
    }
    agent.close();
    if (const Rc rc = node.end(); rc.failed()) return fail("Failed to reset session to server", rc, __LINE__);
    return {};
}

}  // namespace zar
