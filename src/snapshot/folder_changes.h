// What has changed in folders since their last backups, and the book of the snapshots that tell it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "backup/walk/changed_objects.h"
#include "base/text/ds_date.h"
#include "filespace/snapshot_log.h"
#include "platform/snapshots/snapshot_maker.h"
#include "platform/types.h"

namespace zar {

// What snapshots are kept as so that the next backup of a folder can ask the file system what has changed.
inline constexpr std::string_view comparedSnapshot = "differences";

// A line of the book. All processes of a machine share it; a snapshot that stands in no line of it goes.
struct DifferenceBase {
    std::string server;     // whose copy of the folder it is about: server, node and file space
    std::string folder;     // by its Linux path
    std::string rules;      // by which that copy was made
    std::string snapshot;   // which it is equal to, but for what its change log names
    std::int64_t used = 0;  // when somebody last changed the file space at the server
};

std::vector<DifferenceBase> differenceBases();

// Whether a folder of a drive ("C:") lies where later snapshots can be compared with earlier ones.
bool canTellDifferences(std::u16string_view drive, const std::string& folder);

// The last version that this machine keeps of a folder ("C:\srv"), or the one with that number. Its set of
// snapshots is empty when there is none.
struct VersionToRead {
    std::string set;
    int number = 0;
    dsDate taken;
};
VersionToRead versionToRead(std::u16string_view folder, std::u16string_view number);

// Changes the book while nobody else does. Answers 0 or a Win32 code; then it stays as it was.
DWORD changeDifferenceBases(const std::function<void(std::vector<DifferenceBase>&)>& change);

// Of one folder, for one request. Objects are named as in its file space.
class FolderChanges {
public:
    // `line`: what stands in the book while the backup runs, with the snapshot of the last backup if that
    // can be trusted. `rules`: by which it is made. `hl`: the folder's directory in the file space.
    FolderChanges(DifferenceBase line, std::string rules, std::u16string hl);

    // A filer's volume: its plug-in has filled the log that lies there. Null: it knows no differences.
    void takeLog(std::u16string directory, std::u16string volume, std::unique_ptr<SnapdiffDB> filled);

    const DifferenceBase& base() const { return base_; }
    const std::string& rules() const { return rules_; }

    // Those above others come first. False when a walk has to find them.
    bool find(const std::string& snapshot, std::vector<ChangedObject>& changes);

    // The object is for the next backup. Any thread.
    void leave(const fileSpec_t& object, Rc why);
    // The server has all of this snapshot but what was left, which the log holds from now on. False when
    // something else failed, too: the next backup has to look at everything.
    bool finish(const std::string& snapshot, std::uint32_t failures);

private:
    bool fillLog(const std::string& snapshot);

    const DifferenceBase base_;
    const std::string rules_;
    const std::u16string hl_;
    std::u16string directory_, volume_;  // the log's place and name
    bool isFilled_ = false;              // by somebody else
    std::unique_ptr<SnapdiffDB> log_ = std::make_unique<SnapdiffDB>();

    std::mutex mutex_;  // guards the rest
    std::set<std::u16string> left_;
    std::uint32_t failures_ = 0;  // that were told by name
    bool leftElsewhere_ = false;
};

}  // namespace zar
