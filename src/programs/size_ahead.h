// What comes without a list comes without telling how much that is. Who looks on learns it by another
// session.
#pragma once

#include <atomic>
#include <cstdint>
#include <future>
#include <memory>
#include <span>

#include "programs/client.h"
#include "programs/run_output.h"
#include "restore/restore_spec.h"
#include "verbs/backup_queries.h"

namespace zar {

class SizeAhead {
public:
    SizeAhead(Client& client, RunOutput& output) : client_(client), output_(output) {}
    ~SizeAhead() { isOver_ = true; }
    SizeAhead(const SizeAhead&) = delete;
    SizeAhead& operator=(const SizeAhead&) = delete;

    void ofFolder(const restoreSpec& request);
    void ofSet(const SetVolumes& set, std::span<const std::shared_ptr<restoreSpec>> requests,
               const ServerCorrTable& table);

private:
    void ask(auto sum);
    bool add(SessionObject& session, const BackupQuery& query, std::uint64_t& bytes);

    Client& client_;
    RunOutput& output_;
    std::atomic<bool> isOver_{false};
    std::future<void> asked_;  // waits for it at the end
};

}  // namespace zar
