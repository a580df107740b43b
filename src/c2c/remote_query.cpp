#include "c2c/remote_query.h"

#include <algorithm>

#include "base/codes.h"
#include "c2c/remote_backup.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/codes.h"
#include "wire/verb_dates.h"

namespace zar {
namespace {

// Until the agent ends the request. `take` answers whether the verb was one of the answers.
Rc hearAnswers(CommObject& line, const std::function<bool(const ReceivedVerb&)>& take,
               const std::function<void(const std::string&)>& say) {
    ReceivedVerb received;
    RemoteNews news;
    while (true) {
        if (const Rc rc = line.receiveVerb(received); rc.failed()) return rc;
        if (take(received)) continue;
        if (const Rc rc = readNews(line, received, news); rc.failed()) return rc;
        if (news.kind == RemoteNews::Kind::text) say(news.text);
        if (news.kind == RemoteNews::Kind::ended) return news.result;
    }
}

Rc askApplication(CommObject& line, std::uint8_t type,
                  const std::function<void(const verb::IcQryAppResp&)>& take) {
    verb::IcQryApp question;
    question.appType = type;
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = send(line, question); rc.failed()) return rc;
    bool answered = false;
    const auto hear = [&](const ReceivedVerb& received) {
        verb::IcQryAppResp answer;
        if (received.read(answer).failed()) return false;
        take(answer);
        return answered = true;
    };
    const Rc rc = hearAnswers(line, hear, [](const std::string&) {});
    return rc.ok() && !answered ? rc::outOfSequence : rc;
}

}  // namespace

Rc queryBackups(CommObject& line, const AgentQuery& query,
                const std::function<void(const FoundBackup&)>& found,
                const std::function<void(const std::string&)>& say) {
    verb::DiBackQry question;
    question.fs = query.names.fs;
    question.hl = query.names.hl;
    question.ll = query.subfolders ? std::u16string_view(u"*") : query.names.ll;
    question.objType = static_cast<std::uint8_t>(query.filesOnly  ? ObjType::file
                                                 : query.dirsOnly ? ObjType::directory
                                                                  : ObjType::filesAndDirs);
    question.objState = static_cast<std::uint8_t>(query.allVersions ? ObjState::any : ObjState::active);
    question.pitRestDate = utcFromLocal(query.pitDate);
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = send(line, question); rc.failed()) return rc;

    return hearAnswers(
        line,
        [&](const ReceivedVerb& received) {
            verb::DiBackQryResp answer;
            if (received.read(answer).failed()) return false;
            found({toUtf8(answer.displayStr.text({})), toUtf8(answer.mcName.text({})), answer.fileSize,
                   localFromUtc(answer.insDate),
                   answer.type == static_cast<std::uint16_t>(ObjType::directory),
                   answer.objState == static_cast<std::uint8_t>(ObjState::active)});
            return true;
        },
        say);
}

Rc queryComponents(CommObject& line, const std::function<void(const FoundComponent&)>& found,
                   const std::function<void(const std::string&)>& say) {
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = send(line, verb::DiVSSQryComponents()); rc.failed()) return rc;
    return hearAnswers(
        line,
        [&](const ReceivedVerb& received) {
            verb::DiVSSQryComponentsResp answer;
            if (received.read(answer).failed()) return false;
            FoundComponent component{answer.usage,
                                     answer.level,
                                     answer.writerName.text({}),
                                     answer.componentName.text({}),
                                     answer.componentCaption.text({}),
                                     answer.isWriter != 0};
            std::string files = toUtf8(answer.componentFullPath.text({}));
            while (!files.empty()) {
                const std::size_t end = std::min(files.find('|'), files.size());
                component.files.push_back(files.substr(0, end));
                files.erase(0, end + 1);
            }
            found(component);
            return true;
        },
        say);
}

AgentState stateOf(const verb::IcQryAppResp& answer) {
    return {toUtf8(answer.instName.text({})), toUtf8(answer.appSrvVersion.text({})),
            toUtf8(answer.appHome.text({})), toUtf8(answer.appAlias.text({}))};
}

Rc queryState(CommObject& line, AgentState& state) {
    return askApplication(line, verb::IcQryApp::backupClient,
                          [&](const verb::IcQryAppResp& answer) { state = stateOf(answer); });
}

Rc queryWriters(CommObject& line, AgentWriters& writers) {
    return askApplication(line, verb::IcQryApp::writers, [&](const verb::IcQryAppResp& answer) {
        writers = {answer.instHome.text({}), answer.appHome.text({}), Rc(answer.agentRC)};
    });
}

Rc stopAgentsWork(CommObject& line) {
    verb::DiKillProcess kill;
    kill.abortCode = static_cast<std::uint16_t>(rc::abortedByUser.number());
    if (const Rc rc = send(line, kill); rc.failed()) return rc;
    // Its answer tells that the wish has come.
    Received<verb::DiPing> answer;
    return ask(line, verb::DiPing(), answer);
}

}  // namespace zar
