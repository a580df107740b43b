#include "c2c/offload_clients.h"

#include <algorithm>

#include "backup/archive_request.h"
#include "base/codes.h"
#include "c2c/file_transfer.h"
#include "c2c/known_agents.h"
#include "c2c/line_owner.h"
#include "c2c/remote_backup.h"
#include "c2c/wanted_detail.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "snapshot/codes.h"

namespace zar {
namespace {

class AgentOffload final : public OffloadSession {
public:
    Rc open(const OffloadTarget& target) {
        AgentCall call;
        const std::string address = target.address.empty()
                                        ? addressOf(target.node)
                                        : toUtf8(target.address) + ":" + std::to_string(target.port);
        if (!callTo(address, call)) return rc::invalidParameter;
        if (!target.server.empty()) call.server = target.server;
        const Rc rc = openKnownAgent(call, agent_);
        if (rc.ok()) owner_ = claimLine(agent_.line(), optCurrentSet());
        return rc;
    }

    Rc putFile(const std::u16string& local, const std::u16string& remote) override {
        return icFileDataPut(agent_.line(), local, toUtf8(remote));
    }

    Rc askForBackup(const baSpec& request) override {
        AgentBackup backup;
        backup.type = request.opType;
        backup.filesOnly = request.noDirs;
        backup.dirsOnly = request.noFiles;
        backup.journaled = request.journaled;
        if (request.absolute) backup.more = {"-absolute"};
        addWantedDetail(backup.more);
        if (const auto* const archive = request.extras.find<ArchiveRequest>())
            backup.description = toUtf8(archive->description);
        const auto* const offloaded = request.extras.find<OffloadedRequest>();
        if (!offloaded) return rc::invalidParameter;
        for (const LentFiles& files : offloaded->files)
            backup.operands.push_back(
                {{files.fileSpace, files.hl, files.ll}, files.subfolders, files.snapshot});
        backup.lent = LentFrom{offloaded->node, offloaded->rules, {}};
        if (const auto* const component = request.extras.find<ObjEnumRequest>())
            backup.lent->component = *component;
        sent_ = 0;
        return zar::askForBackup(agent_.line(), backup);
    }

    Rc next(OffloadAnswer& answer) override {
        RemoteNews news;
        if (const Rc rc = hearOfBackup(agent_.line(), news); rc.failed()) return rc;
        answer = {};
        answer.result = news.result;
        switch (news.kind) {
            case RemoteNews::Kind::mayItGoOn:
                answer.kind = OffloadAnswer::Kind::mayItGoOn;
                break;
            case RemoteNews::Kind::progress:
                answer.kind = OffloadAnswer::Kind::progress;
                answer.bytes = news.progress.total.bytesTransferred -
                               std::min(sent_, news.progress.total.bytesTransferred);
                sent_ = news.progress.total.bytesTransferred;
                break;
            case RemoteNews::Kind::component:
                answer.kind = OffloadAnswer::Kind::component;
                answer.figures = news.figures;
                break;
            case RemoteNews::Kind::text:
                answer.kind = OffloadAnswer::Kind::texts;
                answer.texts = {toUtf16(news.text)};
                break;
            case RemoteNews::Kind::failed:
                answer.kind = OffloadAnswer::Kind::object;
                answer.fileSpace = news.object.fs;
                answer.hl = news.object.hl;
                answer.ll = news.object.ll;
                break;
            case RemoteNews::Kind::ended:
                answer.kind = OffloadAnswer::Kind::ended;
                // The program there ended as one does that has failed, and has said why.
                if (news.result.ok() && news.exitStatus >= failedStatus) answer.result = rc::offloadFailed;
                break;
        }
        return {};
    }

    Rc goOn(bool yes) override { return letGoOn(agent_.line(), yes); }

private:
    static constexpr int failedStatus = 8;

    AgentSession agent_;
    std::shared_ptr<SessionObject> owner_;  // by which the agent knows whose files they are
    std::uint64_t sent_ = 0;
};

}  // namespace

Rc AgentClients::open(const OffloadTarget& target, std::unique_ptr<OffloadSession>& session) {
    auto opened = std::make_unique<AgentOffload>();
    if (const Rc rc = opened->open(target); rc.failed()) return rc;
    session = std::move(opened);
    return {};
}

}  // namespace zar
