#include "session/sign_on/user_id.h"

#include "base/codes.h"
#include "base/current.h"
#include "base/text/strings.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/password_file.h"
#include "settings/client_options.h"
#include "system/machine/users.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::uint8_t nodeKind = 1, otherUserKind = 2, nodeAndUserKind = 3;

bool isClientType(const SessionAttributes& attr) {
    return attr.sessionType == sessionType::general || attr.sessionType == sessionType::scheduled;
}

UserIdQuestion::Form formOf(const SessionObject& session, bool withUserId) {
    using enum UserIdQuestion::Form;
    if (!withUserId) return nodeOnly;
    const Options options = session.options();
    const bool byWindow = options->appType == ProgramType::backupGui || session.attr.interactive;
    return byWindow && options->nodeName.empty() ? both : nodeOrUser;
}

}  // namespace

void setNodeNameOption(SessionObject& session, std::u16string_view name) {
    if (session.options()->nodeName == name) return;
    (void)session.optionSet->change([&](clientOptions& options) {
        options.nodeName = name;
        return rc::success;
    });
}

SignOnName signOnName(SessionObject& session) {
    const std::u16string& node = session.options()->nodeName;
    const SessionAttributes& attr = session.attr;
    if (!attr.signOnWithUserId || !sessTestFuncMap(session, ServerFunction::version3_5))
        return {node.empty() ? attr.names.authorizingNode() : node, false};
    return {attr.userId.empty() ? node : attr.userId, true};
}

Rc scPrepareUserId(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    if (!attr.signOnWithUserId) {
        attr.userIdKind = nodeKind;
        return {};
    }
    const bool generates = session.options()->passwordAccess == PasswordAccess::generate;
    const bool canStore = !generates || current<PasswordFile>();
    const bool withUserId =
        isClientType(attr) && canStore && sessTestFuncMap(session, ServerFunction::version3_5);

    UserIdQuestion question;
    question.node = session.options()->nodeName;
    if (attr.mode != SessionMode::objectSet && !attr.initialiseOnly) {
        question.userId = attr.userId;
        question.password = attr.password;
    }
    question.firstTry = attr.authenticationState == 0;
    question.passwordIsStored = generates;

    const bool nameMissing = question.node.empty() || (withUserId && question.userId.empty());
    const bool needed = question.password.empty()
                            ? (question.firstTry && nameMissing) ||
                                  (!question.firstTry && isClientType(attr) && attr.authentication == 0)
                            : question.node.empty();
    const bool mayPrompt = attr.interactive || psCanPromptUser();
    const bool asks = needed && mayPrompt;
    if (asks) {
        question.form = formOf(session, withUserId);
        const bool byWindow = session.options()->appType == ProgramType::backupGui || attr.interactive;
        if (withUserId && byWindow && question.userId.empty()) question.userId = question.node;
        if (Rc rc = sessionPrompts().askUserId(session, question); rc.failed()) return rc;
        if (session.options()->appType == ProgramType::backup && question.firstTry &&
            question.password.empty()) {
            const SignOnName who{question.userId.empty() ? question.node : question.userId, true};
            if (Rc rc = sessionPrompts().askPassword(session, who, question.password); rc.failed()) return rc;
        }
    }
    if (!generates || (asks && question.firstTry)) attr.password = question.password;

    attr.userIdKind = nodeKind;
    if (withUserId) {
        if (question.node.empty()) question.node = question.userId;
        if (!generates || question.firstTry) {
            StrUprAscii(question.node);
            StrUprAscii(question.userId);
            attr.userId = question.userId.empty() ? question.node : question.userId;
        }
        if (!attr.userId.empty())
            attr.userIdKind = attr.userId == question.node ? nodeAndUserKind : otherUserKind;
    }
    setNodeNameOption(session, question.node);

    const bool changesPassword =
        attr.sessionType == sessionType::nodeUpdate || attr.sessionType == sessionType::adminUpdate;
    if (changesPassword ? attr.names.authorizingNode().empty() : canStore && mayPrompt)
        attr.names.setNode(question.node);
    return {};
}

}  // namespace zar
