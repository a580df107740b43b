#include "c2c/responses.h"

#include <algorithm>
#include <initializer_list>
#include <mutex>
#include <vector>

#include "base/codes.h"
#include "c2c/request_end.h"
#include "session/session.h"
#include "system/codes.h"
#include "wire/client_action_verbs.h"
#include "wire/client_application_verbs.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/vm_file_verbs.h"

namespace zar {
namespace {

enum class Answers : std::uint8_t {
    any,
    one,
    inOrder,  // the first kind once, then the second
};

struct Row {
    std::uint32_t request;
    std::initializer_list<std::uint8_t> subtypes1;
    std::uint8_t subtype2;
    std::uint32_t first, second = 0;
    Answers answers = Answers::any;
};

constexpr std::uint32_t action = verb::IcPerformAction::code, mounts = verb::IcVMFileLevelRestore::code,
                        mounted = verb::IcVMFileLevelRestoreResp::code,
                        done = verb::IcPerformActionResp::code,
                        relvex = verb::IcPerformActionRelvexResp::code,
                        luns = verb::IcPerformActionLunResp::code;
constexpr std::uint32_t application = verb::IcQryAppResp::code, database = verb::IcQryRelvexResp::code;

constexpr Row table[] = {
    {verb::IcInitApp::code, {0}, 0, verb::IcInitAppResp::code},
    {verb::IcTermApp::code, {0}, 0, verb::IcTermAppResp::code},
    {verb::IcQryApp::code, {0}, 1, application, database, Answers::inOrder},
    {verb::IcQryApp::code, {0}, 2, application, 0, Answers::one},
    {verb::IcQryApp::code, {0}, 3, application, database, Answers::inOrder},
    {verb::IcQryCfg::code, {1}, 0, verb::IcQryCfgFSResp::code},
    {verb::IcQryCfg::code, {2}, 0, verb::IcQryCfgHWResp::code},
    {action, {3, 4, 16, 17, 20}, 1, relvex},
    {action, {22}, 1, verb::IcPerformActionHwResp::code},
    {action, {21}, 1, verb::IcPerformActionVmResp::code},
    {action, {1, 2}, 0, luns},
    {action, {5, 7, 8, 9}, 0, done, 0, Answers::one},
    {action, {6}, 0, verb::IcPerformActionInitSnapResp::code, 0, Answers::one},
    {action, {18, 19, 23, 24}, 1, done, 0, Answers::one},
    {mounts, {1, 2, 3, 4, 5, 11, 12, 13, 16, 17, 18, 19, 20, 21, 255}, 0, mounted, 0, Answers::one},
    {verb::DiBackup::code, {0}, 0, verb::DiStatsNew::code, verb::DiBackupResp::code},
};

bool belongs(const Row& row, std::uint32_t code, std::uint16_t before) {
    switch (row.answers) {
        case Answers::one:
            return code == row.first && before == 0;
        case Answers::inOrder:
            return before < 2 && code == (before == 0 ? row.first : row.second);
        case Answers::any:
            break;
    }
    return code == row.first || (row.second && code == row.second);
}

// Until the agent ends the request; false when it has answered something else.
bool hear(CommObject& line, const Row& row, IcResponse& response,
          const std::function<Rc(const ReceivedVerb&)>& take) {
    ReceivedVerb verb;
    verb::DiEndTxn end;
    while (true) {
        if (response.rc = line.receiveVerb(verb); response.rc.failed()) return true;
        if (verb.read(end).ok()) {
            response.rc = resultOf(end);
            return true;
        }
        if (!belongs(row, verb.code(), response.count)) {
            (void)refuseVerb(line, verb, row.first);
            response.rc = rc::unexpected;
            return false;
        }
        ++response.count;
        if (const Rc rc = take(verb); rc.failed()) {
            line.abort();  // what else it says belongs to nothing
            response.rc = rc;
            return true;
        }
    }
}

}  // namespace

Rc icGetResp(C2C& agents, std::uint32_t request, IcSubject about, std::span<IcResponse> responses,
             const std::function<Rc(CommObject& line)>& ask, const TakeResponse& take) {
    const auto row = std::ranges::find_if(table, [&](const Row& one) {
        return one.request == request && one.subtype2 == about.subtype2 &&
               std::ranges::find(one.subtypes1, about.subtype1) != one.subtypes1.end();
    });
    if (row == std::end(table) || responses.empty()) return rc::unexpected;
    std::mutex taking;
    std::atomic<bool> allBelongs{true};
    std::vector<std::future<Rc>> ends;
    for (std::size_t who = 0; who < responses.size(); ++who) {
        IcResponse& response = responses[who];
        response = {response.handle};
        ends.push_back(agents.give(response.handle, [&, who](AgentSession& session) {
            CommObject& line = session.line();
            response.rc = send(line, verb::DiBeginTxn());
            if (response.rc.ok()) response.rc = ask(line);
            if (response.rc.failed()) return response.rc;
            const auto takeOne = [&](const ReceivedVerb& verb) {
                const std::lock_guard lock(taking);
                return take(who, verb);
            };
            if (!hear(line, *row, response, takeOne)) allBelongs = false;
            return response.rc;
        }));
    }
    // Also what never came to its turn has a result.
    for (std::size_t who = 0; who < responses.size(); ++who) responses[who].rc = ends[who].get();
    return allBelongs ? rc::success : rc::unexpected;
}

}  // namespace zar
