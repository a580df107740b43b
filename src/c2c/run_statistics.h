// What a run that an agent carries out has counted, as it travels.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "settings/option_values.h"
#include "status/status_block.h"
#include "wire/client_backup_verbs.h"

namespace zar {

// How a run goes, with what it has counted and what its workers do.
struct AgentProgress {
    std::string line = {};  // for people
    TaskletCounters total = {};
    double elapsedTime = 0;  // microseconds
    std::uint32_t compressionPercent = 0, dedupReduction = 0, totalReduction = 0;
    std::uint32_t aggregateGauge = 0, networkGauge = 0;
    bool lanFree = false, dedupOn = false, hasEnded = false;
    EncryptionType encryption{};
    std::vector<QzcMiniStat> workers = {};
};
AgentProgress progressOf(const QzcStatusBlock& block, std::string line);

// `progress` has to outlive the verb.
void fillStatistics(const AgentProgress& progress, verb::DiStatsNew& news);
AgentProgress readStatistics(const verb::DiStatsNew& news);

}  // namespace zar
