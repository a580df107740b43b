// What has changed in one folder since its last backup, for one request. Objects are named as in its
// file space.
#pragma once

#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "backup/walk/changed_objects.h"
#include "filespace/snapshot_log.h"
#include "snapshot/difference_book.h"

namespace zar {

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
