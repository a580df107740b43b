// Files from a machine's backup, which is seen as a folder here, go back into that machine while it runs.
// What is there is not overwritten, unless somebody asks for it: the file from the backup comes beside it,
// with its date in the name.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/rc.h"
#include "vm/files_back/guest_way.h"
#include "vm/mount/mount_records.h"
#include "vm/mover/run_summary.h"

namespace zar {

// The backup that is seen where this lies, on this computer or the one that is named, or null. Folders are
// compared by whole names.
const vmFileLevelRestoreDataSet* findMountOf(const std::vector<vmFileLevelRestoreDataSet>& dataSets,
                                             const std::string& source, std::string_view computer = {});

// What this path means to the machine: links in its backup lead to its own files, never to this computer's.
Rc followLinksOfMachine(const vmFileLevelRestoreDataSet& dataSet, std::string& source);

// One that a Windows machine has a letter for.
bool isDrive(const vmFileLevelRestoreVolumeData& volume);

// Where the machine has it; "C:/Users/anna" in a Windows one.
Rc placeInMachine(const vmFileLevelRestoreDataSet& dataSet, const std::string& source, std::string& place);

// What becomes of files that are there already; the numbers travel.
enum class FilesThere : std::uint16_t {
    stayBeside = 0,
    giveWay = 1,  // but for databases, which somebody may have open
    stay = 2,     // and nothing comes beside them
};

struct FilesBackRequest {
    std::string source;            // an absolute Linux path below the mount
    std::string destination = {};  // in the machine; with a slash at its end a folder that it comes into
    std::string top = {};          // folders above the source, up to this one, lend theirs what they are
    FilesThere there = FilesThere::stayBeside;
};

struct FilesBackResult {
    std::uint64_t files = 0, bytes = 0;                       // folders are no files
    std::vector<std::pair<std::string, std::string>> beside;  // what was there, and its new neighbour
    std::vector<std::string> kept;                            // what stayed as it was, without a neighbour
    std::vector<std::string> logs;                            // that came with the database that was named
    std::vector<std::string> failed;                          // places where nothing could be put
    std::uint64_t filesFailed = 0;                            // in all of these
    std::vector<std::string> unread;                          // closed to whoever reads the backup
    std::vector<std::string> reduced;  // without access lists, extended attributes or capabilities
    std::string drive = {};            // "C:" in front of all these, in a Windows machine
    std::uint64_t filesAhead = 0, bytesAhead = 0;  // in all, before the first one goes

    bool isWhole() const { return failed.empty() && unread.empty() && reduced.empty(); }
};

// For people: how much went there, what came beside others, and what could not be put anywhere.
std::vector<std::string> tellFilesBack(const FilesBackResult& result, const std::string& machine);

struct ScannedFile {
    std::string path;
    std::uint64_t size = 0;
    std::int64_t changed = 0;  // seconds since 1970
    bool isFolder = false;
};
// All below a folder whose names match, or the file itself, or rc::notFound. Links are not followed. Folders
// that can't be read are passed over: `unread`, and rc::accessDenied in the end.
Rc scanFiles(const std::string& root, std::string_view pattern,
             const std::function<bool(const ScannedFile&)>& found,
             const std::function<void(const std::string& folder)>& unread = {});

// Told first how much it is, then how many bytes have gone; false stops.
using FilesBackProgress = std::function<bool(const FilesBackResult& soFar)>;

// All of it or nothing, but for what `failed`, `unread` and `reduced` name.
Rc bringFilesBack(GuestWay& way, const FilesBackRequest& request, const FilesBackProgress& progress,
                  FilesBackResult& result);

// Files that come back beside others: "report.doc" becomes "report.2015-03-02-10-20-30.doc", by the time of
// the one from the backup. Names are single ones, without their folders.

// "report.2015-03-02-10-20-30_2.doc" is "report.doc"; a name whose stamp is its end stays as it is.
std::string stripRestoreDateSuffix(std::string_view name);

// The candidate with this number, from 0 on, for a name without a stamp.
std::string datedRestoreName(std::string_view name, std::int64_t changed, unsigned number);

// What the server's log says of files that went back into a machine: one message when it begins, and one when
// it ends, with what was restored and what failed. A server that can't be told changes nothing of that.
//
//     FLRExtendedSummary summary(u"web", *session);
//     summary.FLRStartExtendedSummaryTable();
//     summary.FLRFinishExtendedSummaryTable(result, rc);
class FLRExtendedSummary : RestoreSummary {
public:
    FLRExtendedSummary(std::u16string_view machine, SessionObject& session)
        : RestoreSummary(session, machine, u"VMware - File Restore") {}

    void FLRStartExtendedSummaryTable() { tellBegin(); }
    void FLRFinishExtendedSummaryTable(const FilesBackResult& result, Rc rc);
};

}  // namespace zar
