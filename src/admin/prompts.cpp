#include "admin/prompts.h"

#include <cstdio>
#include <utility>

#include "admin/console.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/users.h"

namespace zar {
namespace {

struct NoticeText {
    SessionNotice notice;
    MessageNumber text;
};
constexpr NoticeText notices[] = {
    {SessionNotice::registrationImpossible, 1801},
    {SessionNotice::registrationImpossible, 1507},
    {SessionNotice::registrationFailed, 1801},
    {SessionNotice::failed, 5844},
    {SessionNotice::passwordChanged, 11313},
    {SessionNotice::authenticationOff, 1144},
    {SessionNotice::wrongPassword, 1051},
    {SessionNotice::storedPasswordWrong, 1502},
    {SessionNotice::passwordRejected, 1262},
    {SessionNotice(259), 304},
    {SessionNotice(260), 305},
    {SessionNotice(261), 306},
    {SessionNotice(262), 307},
    {SessionNotice::retriesUsedUp, 8006},
};

}  // namespace

bool ConsolePrompts::mayAsk() const {
    return asks_ && psCanPromptUser();
}

Rc ConsolePrompts::askNode(SessionObject&, NodeQuestion& question) {
    if (!question.node.empty()) return {};
    if (!mayAsk()) return rc::signOnCancelled;
    nlFprintf(stderr, 18020);
    const std::optional<std::string> line = clcReadConsoleLine();
    std::fputc('\n', stderr);
    if (!line || line->empty() || line->size() > 64) return rc::signOnCancelled;
    question.node = toUtf16(*line);
    cuUpperNameW(question.node);
    return {};
}

Rc ConsolePrompts::askPassword(SessionObject&, const SignOnName&, Secret& password) {
    const Options options = optGetCurrentOptions();
    if (!options->password.empty() && !std::exchange(optionTaken_, true)) {
        password = options->password;
        return {};
    }
    return mayAsk() ? clcReadPassword(password, longestPassword) : rc::authenticationFailure;
}

Rc ConsolePrompts::askNewPassword(SessionObject& session, PasswordChange& change) {
    nlFprintf(stderr, 11344);
    if (!mayAsk()) return rc::passwordExpired;
    if (change.oldPassword.empty())
        if (const Rc rc = askPassword(session, change.who, change.oldPassword); rc.failed()) return rc;
    nlFprintf(stderr, 3003);
    return clcReadNewPassword(change.newPassword, longestPassword, 11345);
}

Rc ConsolePrompts::askMissingPasswords(SessionObject&, PasswordChange& change) {
    if (!mayAsk()) return rc::authenticationFailure;
    if (change.oldPassword.empty())
        if (const Rc rc = clcReadPassword(change.oldPassword, longestPassword); rc.failed()) return rc;
    return change.newPassword.empty() ? clcReadNewPassword(change.newPassword, longestPassword, 11345)
                                      : rc::success;
}

Rc ConsolePrompts::askRegistration(SessionObject&, Registration&) {
    return {};
}

Rc ConsolePrompts::meetServer(const ServerMeeting& meeting) {
    std::fprintf(stderr, "%s %s.\nIts certificate is %s; the server shows the same when it starts.\n",
                 meeting.server.c_str(),
                 meeting.hasChanged
                     ? "shows another certificate than before. Somebody else may answer in its place"
                     : "is met for the first time",
                 meeting.fingerprint.c_str());
    return meeting.hasChanged ? rc::certificateRefused : rc::success;
}

void ConsolePrompts::notice(SessionObject&, SessionNotice notice) {
    for (const NoticeText& each : notices)
        if (each.notice == notice) nlFprintf(stderr, each.text);
}

void ConsolePrompts::signedOn(SessionObject& session, const SignedOnNotice& notice) {
    const FourPartVersion& version = notice.serverVersion;
    nlPrintf(11109);
    nlPrintf(11110, notice.serverName, notice.serverType);
    nlPrintf(11111, version.version, version.release, version.level, version.sublevel);
    const DateTexts now = dateToStrings(notice.serverDate), last = dateToStrings(notice.lastAccess);
    nlPrintf(11112, now.date, now.time);
    if (!notice.lastAccess.isZero()) nlPrintf(11113, last.date, last.time);
    if (session.attr.mode == SessionMode::failover) nlPrintf(14060);
}

void ConsolePrompts::passwordExpires(SessionObject&, std::optional<std::uint16_t> days) {
    if (days) nlPrintf(8004, *days);
}

}  // namespace zar
