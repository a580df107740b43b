// The change log of a volume as text, added to the file "snapdiff.changelog":
//
//     SnapdiffReport report;
//     if (report.SnapdiffDumpDB(log).ok())
//         rc = log.SnapdiffDBQuery([&](auto key, const auto& change) { return report.SnapdiffPrintHeader(key,
//         change); });
//     report.SnapdiffPrintStats();
#pragma once

#include <cstdio>
#include <memory>
#include <string_view>

#include "filespace/snapshot_log.h"

namespace zar {

class SnapdiffReport {
public:
    // Opens the file, in the current directory unless another is given, and
    // writes what the log is. With the test flag SNAPDIFFCHANGELOG at 2 or more
    // only paths with extended characters are listed.
    Rc SnapdiffDumpDB(const SnapdiffDB& log, std::u16string_view directory = {});
    // One line, with the columns' names above every batch of them.
    Rc SnapdiffPrintHeader(std::u16string_view key, const SnapdiffChange& change);
    // The counts; closes the file.
    Rc SnapdiffPrintStats();

private:
    Rc write(std::string_view text);

    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    std::unique_ptr<std::FILE, Close> file_;
    SnapdiffCounts counts_;
    std::uint32_t lines_ = 0;
    std::uint16_t batchSize_ = 1;
    bool extendedOnly_ = false;
};

}  // namespace zar
