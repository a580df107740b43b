#include "session/conversation/server_settings.h"

#include <algorithm>
#include <array>
#include <string>
#include <system_error>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/policy/policy_object.h"
#include "options/server_options.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"
#include "session/codes.h"
#include "session/conversation/answer_loop.h"
#include "session/conversation/stores_of_home.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/authentication.h"
#include "session/sign_on/password_utilities.h"
#include "settings/client_options.h"
#include "wire/policy_verbs.h"
#include "wire/server_verbs.h"

namespace zar {
namespace {

Rc query(VerbParty& party, const auto& verb) {
    if (Rc rc = cuBeginTxn(party); rc.failed()) {
        ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(20135, rc));
        return rc;
    }
    const Rc rc = send(party, verb);
    if (rc.failed()) ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(20137, rc));
    return rc;
}

// Who answers without end is no server, and nobody hears him out.
class SettingsSize {
public:
    explicit SettingsSize(SessionObject& session) : session_(session) {}
    Rc add(ByteView answer) {
        constexpr std::size_t most = 16 << 20, eachAtLeast = 16;
        size_ += std::max(answer.size(), eachAtLeast);
        if (size_ <= most) return {};
        session_.breakOff();
        return rc::outOfSequence;
    }

private:
    SessionObject& session_;
    std::size_t size_ = 0;
};

bool takesLargeTransactions(SessionObject& session) {
    return session.attr.serverFunctions.has(ServerFunction::version6_2) &&
           (!sessHasAgentFuncMap(session) || sessTestAgentFuncMap(session, ServerFunction::version6_2));
}

// Disks go from hand to hand, and what lies on them belongs to whoever mounts them.
bool isInOwnHome(const std::string& folder) {
    return std::ranges::any_of(std::array{homeDirectory(), homeOfUser()}, [&](const std::string& home) {
        const std::string real = home.empty() ? home : typedPathOf(followLinks(windowsPathOf(home)));
        return !real.empty() && isBelow(folder, real) && diskOf(folder) == diskOf(real);
    });
}

bool hasBegun(const std::string& store) try {
    return StoresOfHome(homeDirectory()).facts().isOwn(StoresOfHome::identityOf(store));
} catch (const std::system_error&) {  // nobody knows now
    return false;
}

// What acts here does so with the rights of whoever backs up.
bool mayGiveCommands(const SessionObject& session) {
    const CommMethod method = session.attr.commMethod;
    if (session.attr.mode == SessionMode::direct && method == CommMethod::tsMem) {
        const std::string folder = typedPathOf(followLinks(session.options()->storage));
        const auto isWrittenHere = [&](const char* settings) {
            const std::string file = folder + settings;
            return !psFileExists(windowsPathOf(file)) || isOwn(file);
        };
        return isInOwnHome(folder) && isOwn(folder) && isWrittenHere("/server.opt") &&
               isWrittenHere("/copied.opt") && hasBegun(folder);  // and not copied to there
    }
    return session.attr.sessionKeyEstablished && isPrivate(session);
}

}  // namespace

Rc cuOptQry(VerbParty& party) {
    return query(party, verb::OptQry());
}

Rc cuPSQry(VerbParty& party, std::u16string_view node) {
    const std::u16string upper = upperNode(node);
    verb::PSQry policy;
    policy.node = upper;
    ZAR_TRACE(TR_VERBINFO, "%s\n", nlMsgText(20136, upper));
    return query(party, policy);
}

Rc optSenQuery(SessionObject& session) {
    if (Rc rc = cuOptQry(session); rc.failed()) return rc;
    std::vector<ServerOption> items;
    Rc rc;
    {
        AnswerLoop answers(session);
        SettingsSize size(session);
        verb::OptQryResp response;
        while ((rc = answers.next(response)).ok()) {
            if (Rc tooMuch = size.add(response.optData); tooMuch.failed()) return tooMuch;
            if (Rc bad = optGetSenItems(session.attr.serverCharSet, response.optData, items); bad.failed())
                return bad;
        }
    }
    const ServerCommands commands =
        mayGiveCommands(session) ? ServerCommands::taken : ServerCommands::refused;
    // What came before a failure counts.
    const Rc applied = session.optionSet->change([&](clientOptions& options) {
        optApplyServerOptions(options, items, commands);
        if (!takesLargeTransactions(session)) optLimitTxnBytes(options);
        return rc::success;
    });
    FirstFailure failure;
    if (rc != rc::finished) failure.note(rc);
    failure.note(applied);
    failure.note(generateKeyPassword(session));
    return failure.result();
}

Rc psqSendQuery(SessionObject& session, std::u16string_view node) {
    if (!session.policy->queryEnabled()) return {};
    SessionNames& names = session.attr.names;
    const bool another = !node.empty() && node != names.node();
    if (Rc rc = cuPSQry(session, another ? node : names.node()); rc.failed()) return rc;

    PolicySetReader reader(session.attr.serverCharSet);
    AnswerLoop answers(session);
    verb::PSQryResp response;
    SettingsSize size(session);
    Rc rc;
    while ((rc = answers.next(response)).ok()) {
        if (Rc tooMuch = size.add(response.psData); tooMuch.failed()) return tooMuch;
        ZAR_TRACE(TR_VERBINFO, "%s\n", nlMsgText(20143, response.psData.size()));
        if (Rc bad = reader.add(response.psData); bad.failed()) return bad;
    }
    if (rc == rc::outOfSequence)
        ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(20141));
    else if (rc != rc::finished)
        ZAR_TRACE(TR_SESSION, "%s\n", isCommFailure(rc) ? nlMsgText(20142, rc) : nlMsgText(20140, rc));
    if (rc == Rc(abortReason::noMatch)) return rc::noPolicySet;
    if (rc != rc::finished) return rc;

    PolicySetPtr set;
    if (rc = reader.finish(set); rc.failed()) return rc;
    if (another) {
        session.policy->setAlternate(std::move(set));
        return {};
    }
    PolicyNode policyNode;
    policyNode.keepsDefaultForDirectories = sessTestFuncMap(session, ServerFunction::archiveExpiration);
    policyNode.isNasNode = session.attr.platform == u"DEVIVU";
    policyNode.lenientDirMc = policyNode.isNasNode || names.proxy;
    return session.policy->setActive(std::move(set), policyNode);
}

}  // namespace zar
