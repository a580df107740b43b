// Another client backs up what this machine has taken a snapshot of; its progress and its results appear
// in this run as if the work were done here. Who can speak with other clients puts an OffloadClients in
// place. Without one such requests are refused.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "backup/backup_kind.h"
#include "backup/groups/component_files.h"
#include "base/codes.h"

namespace zar {

struct RestoreKinds;

struct OffloadTarget {
    std::u16string node;
    std::u16string address = {};  // empty: found by the node
    std::uint16_t port = 0;
    std::u16string server = {};  // that both have to work with
};

struct OffloadAnswer {
    enum class Kind : std::uint8_t {
        mayItGoOn,  // is to be answered
        object,     // what became of one: `object`, `result`
        progress,   // `bytes` since the last one
        component,  // `figures` of what was backed up as a whole
        texts,      // for people
        ended,      // `result`: 0 when the backup stands
    } kind = Kind::ended;
    std::u16string fileSpace = {}, hl = {}, ll = {};
    Rc result = {};
    std::uint64_t bytes = 0;
    ObjEnumRequest::Figures figures = {};
    std::vector<std::u16string> texts = {};
};

class OffloadSession {
public:
    virtual ~OffloadSession() = default;
    virtual Rc putFile(const std::u16string& local, const std::u16string& remote) = 0;
    virtual Rc askForBackup(const baSpec& request) = 0;
    virtual Rc next(OffloadAnswer& answer) = 0;
    virtual Rc goOn(bool yes) = 0;
};

class OffloadClients {
public:
    virtual ~OffloadClients() = default;
    virtual Rc open(const OffloadTarget& target, std::unique_ptr<OffloadSession>& session) = 0;
};

// The documents that belong to a set of snapshots. The first request of the set sends them for all; when
// that fails, it fails for all.
class OffloadDocuments {
public:
    using Pairs = std::vector<std::pair<std::u16string, std::u16string>>;  // local, remote
    explicit OffloadDocuments(Pairs files) : files_(std::move(files)) {}

    Rc sendOnce(OffloadSession& session);

private:
    const Pairs files_;
    std::mutex mutex_;
    std::optional<Rc> result_;
};

// Files of this machine, with what the other client reads them from: lent_snapshot.h.
struct LentFiles {
    std::u16string fileSpace, hl, ll;
    bool subfolders = true;
    std::string snapshot;
};

// Among the extras of a request that another client does. Of a component's, whoever makes the request puts
// it there; the documents stay with this machine.
struct OffloadedRequest {
    // Finds the files and their snapshot. None: the request's own snapshot has them.
    std::function<Rc(const baSpec& request, std::vector<LentFiles>& files)> lend = {};
    OffloadTarget target;
    std::shared_ptr<OffloadDocuments> documents = {};  // of its set; may be null
    std::u16string node = {};                          // whose files they are
    std::vector<LentFiles> files = {};
    std::vector<std::u16string> rules = {};  // by which it chooses: INCLUDE, EXCLUDE
};

// How this run hears of it. An answer of rc::abortedByUser stops the other client.
struct OffloadReports {
    std::function<Rc(const fileSpec_t& object, Rc result)> failed;
    std::function<Rc(std::u16string_view text)> text;
    std::function<Rc(std::uint64_t bytes)> sent;
    std::function<void(const ObjEnumRequest::Figures&)> component = {};
};

// rc::offloadFailed when something failed there, rc::abortedByUser when people wanted no more of it.
Rc baHandleRemote(const baSpec& spec, const OffloadedRequest& offloaded, const OffloadReports& reports);

class OffloadStep final : public RequestStep {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);
    // The option OFFLOADNODENAME names the client that does the machine's backups.
    Rc queued(baSpec& spec, SessionObject& session) override;
    bool walks(baProducerCtx& ctx, baSpec& spec, Rc& result) override;
};

}  // namespace zar
