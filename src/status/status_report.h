// The HTML report of a run, "zarreport.html" beside the error log.
#pragma once

#include <string>
#include <string_view>

#include "status/status_block.h"

namespace zar {

std::string statusReport(const QzcStatusBlock& block);

// Nothing is written when the file can't be.
void writeStatusReport(const QzcStatusBlock& block, std::u16string_view errorLogName);

}  // namespace zar
