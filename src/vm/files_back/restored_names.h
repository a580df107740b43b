// The names of files that come back beside others: "report.doc" becomes "report.2015-03-02-10-20-30.doc", by
// the time of the one from the backup. Names are single ones, without their folders.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zar {

// "report.2015-03-02-10-20-30_2.doc" is "report.doc"; a name whose stamp is its end stays as it is.
std::string stripRestoreDateSuffix(std::string_view name);

// The candidate with this number, from 0 on, for a name without a stamp.
std::string datedRestoreName(std::string_view name, std::int64_t changed, unsigned number);

}  // namespace zar
