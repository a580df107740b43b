#include "journal/service.h"

#include <chrono>
#include <map>
#include <new>
#include <system_error>

#include "base/text/format.h"
#include "platform/network/pipes.h"
#include "platform/processes/process.h"
#include "session/session.h"
#include "system/paths/journaled_paths.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longestRequest = 512 * 1024;
constexpr auto callBackTime = 10s;

// A whole verb; false at the end of the connection and for nonsense.
bool receive(PipeTransport& pipe, std::vector<std::uint8_t>& verb) {
    verb.resize(jnlHeader);
    if (pipe.read(verb).failed()) return false;
    ByteReader header(verb, ByteOrder::little);
    const std::uint32_t length = header.u32();
    if (length < jnlHeader || length > longestRequest) return false;
    verb.resize(length);
    return pipe.read(std::span(verb).subspan(jnlHeader)).ok();
}

// The way to a client that waits for answers on a pipe of its own.
class Answers {
public:
    explicit Answers(const std::u16string& pipe) {
        open_ =
            pipe.starts_with(u"\\\\.\\pipe\\jnl") && pipe_.open(pipe, true).ok() && pipe_.isPartnerTrusted();
    }
    bool send(const auto& verb) {
        const std::vector<std::uint8_t> bytes = jnlBytes(verb);
        open_ = open_ && !bytes.empty() && pipe_.write(bytes).ok();
        return open_;
    }

private:
    PipeTransport pipe_;
    bool open_ = false;
};

// What one client has asked for, and what it has begun.
class Conversation {
public:
    explicit Conversation(ChangeJournal& journal) : journal_(journal) {}
    ~Conversation() {
        for (const auto& [folder, backup] : backups_) journal_.release(backup.mark);
    }

    // False at its end.
    bool take(ByteView verb) {
        switch (jnlIdOf(verb)) {
            case JnlVerbId::fileSpaceID:
                return with(JnlFileSpaceID(), verb, [this](const JnlFileSpaceID& request) {
                    const JnlEventCode state = journal_.state({request.owner, request.name});
                    Answers(request.responsePipe).send(JnlFileSpaceIDResp{static_cast<std::uint32_t>(state)});
                });
            case JnlVerbId::queryObj:
                return with(JnlFileSpaceID{JnlVerbId::queryObj, {}, 0, {}, {}}, verb,
                            [this](const JnlFileSpaceID& request) { query(request); });
            case JnlVerbId::notify:
                return with(JnlNotifyVerb(), verb, [this](const JnlNotifyVerb& news) { note(news); });
            case JnlVerbId::queryIncNeeded:  // names here have no short forms
                return with(JnlQueryIncNeeded(), verb, [](const JnlQueryIncNeeded& request) {
                    Answers(request.responsePipe).send(JnlQueryIncNeededResp());
                });
            case JnlVerbId::ping:
                return with(JnlPipeVerb{JnlVerbId::ping, {}}, verb, [](const JnlPipeVerb& request) {
                    if (!request.pipe.empty()) Answers(request.pipe).send(JnlPingResp());
                });
            case JnlVerbId::lockJournal:
            case JnlVerbId::unlockJournal:
                // A mark does what a lock is for: changes after it are not taken for backed up.
                return with(JnlLockVerb{jnlIdOf(verb), {}, 0, 0, {}}, verb, [](const JnlLockVerb& request) {
                    Answers(request.responsePipe).send(JnlLockJournalResp());
                });
            case JnlVerbId::pipeClose:
                return true;
            default:
                return false;
        }
    }

private:
    struct Backup {
        ChangeJournal::Mark mark;
        std::set<std::u16string> left;
    };

    // `verb` says which one is expected.
    static bool with(auto verb, ByteView bytes, auto use) {
        if (!jnlRead(bytes, verb)) return false;
        use(verb);
        return true;
    }

    void query(const JnlFileSpaceID& request) {
        Answers answers(request.responsePipe);
        std::vector<ChangedPath> changes;
        JnlQueryObjResp answer;
        answer.action = JnlVerbEventType::queryInProgress;
        if (!answers.send(answer)) return;
        if (!journal_.changes({request.owner, request.name}, changes)) {
            answer.action = JnlVerbEventType::queryFailed;
            answers.send(answer);
            return;
        }
        answer.action = JnlVerbEventType::queryResults;
        answer.objectTime = journal_.lastBackup({request.owner, request.name});
        answer.hitCount = static_cast<std::uint32_t>(changes.size());
        bool going = answers.send(answer);
        for (auto change = changes.begin(); going && change != changes.end(); ++change) {
            JnlQueryObjResp entry;
            entry.action = actionOf(*change);
            entry.entryType = change->withAllBelow ? 2 : 1;
            entry.name = std::move(change->path);
            going = entry.name.size() <= jnlLongestName && answers.send(entry);
        }
        answer.action = going ? JnlVerbEventType::none : JnlVerbEventType::queryFailed;
        answers.send(answer);
    }

    static JnlVerbEventType actionOf(const ChangedPath& change) {
        if (!psObjExists(change.path))
            return change.withAllBelow ? JnlVerbEventType::renameDirOld : JnlVerbEventType::del;
        return change.withAllBelow ? JnlVerbEventType::renameDirNew : JnlVerbEventType::fileChange;
    }

    void note(const JnlNotifyVerb& news) {
        const ChangeJournal::Folder folder{news.owner, news.name};
        switch (news.event) {
            case JnlVerbEventType::startingBackup:
                end(folder);
                backups_[folder].mark = journal_.begins(folder, news.objectTime);
                break;
            case JnlVerbEventType::fullIncr:
                if (const auto backup = backups_.find(folder); backup != backups_.end())
                    journal_.ended(folder, backup->second.mark, backup->second.left, news.objectTime);
                end(folder);
                break;
            case JnlVerbEventType::addEntry:
            case JnlVerbEventType::addIncNeeded:
                if (news.owner.server.find(u'#') == std::u16string::npos) {  // of no backup
                    journal_.lost(news.owner, news.name);
                    break;
                }
                for (auto& [begun, backup] : backups_)
                    if (begun.owner == news.owner && isBelow(news.name, begun.path))
                        backup.left.insert(news.name);
                break;
            case JnlVerbEventType::delEntry:
            case JnlVerbEventType::delIncNeeded:
                for (auto& [begun, backup] : backups_)
                    if (begun.owner == news.owner) backup.left.erase(news.name);
                break;
            case JnlVerbEventType::resetJournal:  // the backup at hand goes on and makes a new beginning
                news.name.empty() ? journal_.forgetServer(news.owner) : journal_.forget(folder);
                break;
            default:
                break;
        }
    }

    static bool isBelow(std::u16string_view path, std::u16string_view folder) {
        return path.starts_with(folder) &&
               (path.size() == folder.size() || folder.ends_with(u'\\') || path[folder.size()] == u'\\');
    }

    void end(const ChangeJournal::Folder& folder) {
        const auto backup = backups_.find(folder);
        if (backup == backups_.end()) return;
        journal_.release(backup->second.mark);
        backups_.erase(backup);
    }

    ChangeJournal& journal_;
    std::map<ChangeJournal::Folder, Backup> backups_;
};

}  // namespace

Rc JournalService::start() {
    constexpr std::uint32_t instances = 1;  // two services would each know a part
    // One that was killed a moment ago may not have ended yet.
    if (const Rc rc = manager_.create(pipe_, instances, 10s); rc.failed()) return rc;
    removeLeftPipes();
    manager_.whenSilent(callBackTime, [](const std::stop_token&) { return false; });
    thread_ = std::jthread([this] { welcomeClients(); });
    return {};
}

void JournalService::stop() {
    stopping_ = true;
    manager_.abort();
    if (thread_.joinable()) thread_.join();
    for (Session& session : sessions_) session.pipe.abort();
    sessions_.clear();
}

void JournalService::welcomeClients() {
    while (!stopping_) {
        if (manager_.accept(1s).ok()) {
            if (manager_.isPartnerTrusted()) welcome();
            manager_.disconnect();
        }
        std::erase_if(sessions_, [](const Session& session) { return session.ended.load(); });
    }
}

// Tells the client where its session is.
void JournalService::welcome() {
    std::vector<std::uint8_t> verb;
    JnlPipeVerb request;
    if (!receive(manager_, verb) || !jnlRead(verb, request)) return;
    const std::u16string name =
        formatText(u"\\\\.\\pipe\\jnlSession_%u_%u", GetCurrentProcessId(), ++sessionsMade_);
    Session& session = sessions_.emplace_back();
    JnlSignonResp answer;
    try {
        if (session.pipe.create(name).ok())
            session.thread = std::jthread([this, &session] { serve(session); });
    } catch (const std::system_error&) {  // no thread is left: this client does without the journal
    }
    if (session.thread.joinable()) {
        answer.sessionPipe = name;
    } else {
        answer.result = -1;
        session.ended = true;
    }
    Answers(request.pipe).send(answer);
}

void JournalService::serve(Session& session) {
    try {
        if (session.pipe.accept(callBackTime).ok() && session.pipe.isPartnerTrusted()) {
            Conversation conversation(journal_);
            for (std::vector<std::uint8_t> verb;
                 !stopping_ && receive(session.pipe, verb) && conversation.take(verb);) {
            }
        }
    } catch (const std::bad_alloc&) {  // this client alone goes on without it
    }
    session.ended = true;
}

}  // namespace zar
