// The lines that a run's statistics consist of, in their order, by the kind of run.
#pragma once

#include <string>
#include <vector>

#include "base/messages/message_number.h"
#include "status/status_block.h"

namespace zar {

struct StatisticsLine {
    MessageNumber message;
    std::u16string value;  // its insert
};

// `dedup` is the DEDUPLICATION option, `compression` COMPRESSION.
std::vector<StatisticsLine> statisticsLines(const QzcStatusBlock& block, bool dedup, bool compression);

// "00:02:05"
std::u16string elapsedTimeText(const QzcStatusBlock& block);

}  // namespace zar
