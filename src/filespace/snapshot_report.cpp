/*
 * Writes a change log as readable text in three steps on one object: SnapdiffDumpDB opens the file
 * and prints the log's control data, SnapdiffPrintHeader adds a line for a change, and
 * SnapdiffPrintStats adds the totals and closes the file. The first step sets the filter and the
 * batch size, the second collects the counts, so the totals cover listed changes only. While no
 * file is open, writes return writeFailed.
 */
#include "filespace/snapshot_report.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/trace/trace_flags.h"
#include "platform/files/run_time_files.h"

namespace zar {

namespace {

// Each text is 11 characters wide, padded where needed, like "Type Action" in the heading, so the
// columns after it line up.
const char* actionText(const SnapdiffChange& change) {
    const bool directory = change.type == SnapdiffType::directory;
    switch (change.action) {
        case SnapdiffAction::create:
            return directory ? "dir create " : "file create";
        case SnapdiffAction::modify:
            return directory ? "dir modify " : "file modify";
        case SnapdiffAction::remove:
            return directory ? "dir delete " : "file delete";
        case SnapdiffAction::other:
            break;
    }
    return "other      ";
}

std::string timeText(std::uint64_t seconds) {
    return dateToString(dateFromTime(static_cast<std::int64_t>(seconds)));
}

}  // namespace

Rc SnapdiffReport::write(std::string_view text) {
    return file_ && std::fwrite(text.data(), 1, text.size(), file_.get()) == text.size() ? Rc{}
                                                                                         : rc::writeFailed;
}

Rc SnapdiffReport::SnapdiffDumpDB(const SnapdiffDB& log, std::u16string_view directory) {
    std::u16string path(directory);
    if (!path.empty() && path.back() != u'\\') path += u'\\';
    path += u"snapdiff.changelog";
    *this = {};
    // The assignment above has closed a file left open by an earlier dump and zeroed the counts.
    // Append mode keeps the reports that are already in the file.
    file_.reset(_wfopen(path.c_str(), u"a"));
    if (!file_) return -1;
    extendedOnly_ = testFlagNumber(TEST_SNAPDIFFCHANGELOG) >= 2;
    // SnapdiffPrintHeader divides by it, so a batch size of 0 becomes 1.
    batchSize_ = std::max<std::uint16_t>(log.batchSize(), 1);
    const SnapdiffControl& control = log.control();
    const DateTexts opened = dateToStrings(control.lastOpened);
    return write(formatNarrow(
        "\n\n-----------------------------------------------------------\n"
        "Snapdiff Database generated at %s %s\n   db file           '%s'\n   filter            '%s'\n"
        "   volume            %s\n   mount point       %s\n   base snapshot     %s\n"
        "   diff snapshot     %s\n   batch Size        %d\n\n"
        "   * - File/Directory contains non-7 Bit Ascii Characters \n\n",
        opened.date, opened.time, log.dbGetFileName(),
        extendedOnly_ ? "Files/Directories containing extended characters" : "All Files/Directories",
        control.volume.text, control.mountPoint.text, control.baseSnapshot.text, control.diffSnapshot.text,
        log.batchSize()));
}

Rc SnapdiffReport::SnapdiffPrintHeader(std::u16string_view key, const SnapdiffChange& change) {
    if (extendedOnly_ && change.extendedCharacters == 0) return {};
    FirstFailure failure;
    // The count is tested before it goes up: with a batch size of 2 the headings stand above the
    // first, third and fifth line. Paths that the filter skips have returned already and don't
    // count.
    if (lines_++ % batchSize_ == 0)
        failure.note(
            write("\n\n  Type Action Created             Modified            Object\n"
                  "  ---- ------ ------------------- ------------------- ------\n"));
    failure.note(
        write(formatNarrow("%c %s %s %s \t%s\n", change.extendedCharacters != 0 ? '*' : ' ',
                           actionText(change), timeText(change.created), timeText(change.modified), key)));
    counts_.count(change.action, change.type);
    return failure.result();
}

Rc SnapdiffReport::SnapdiffPrintStats() {
    const SnapdiffCounts& c = counts_;
    const Rc rc = write(
        formatNarrow("\n\nChange Statisics\n\n    %d File Creates\n    %d Dir  Creates\n    %d File Deletes\n"
                     "    %d Dir  Deletes\n    %d File Modifies\n    %d Dir  Modifies\n    %d Other\n\n"
                     "    Total Changes: %d\n\n",
                     c.fileCreates, c.dirCreates, c.fileDeletes, c.dirDeletes, c.fileModifies, c.dirModifies,
                     c.others, lines_));
    // Buffered text may be written only here, so a failed fclose counts as a failed write. The
    // pointer is released first, or the deleter would close the file a second time.
    const bool closed = file_ && std::fclose(file_.release()) == 0;
    return rc.ok() && !closed ? rc::writeFailed : rc;
}

}  // namespace zar
