// What the journal service knows: which names have changed since somebody's last backup of a folder.
//
// Each backup begins with a mark. When it has ended well, the changes before the mark are dealt with
// and those after it belong to the next one; when it ends in any other way, nothing is. A change that
// comes while the backup runs may so be looked at twice, but never not at all.
//
// Whenever changes may have been lost the journal forgets the folder: the next backup has to look at
// all of it, and begins anew here.
#pragma once

#include <cstdint>
#include <future>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "journal/verbs.h"
#include "platform/changes/changed_paths.h"
#include "platform/changes/record_log.h"

namespace zar {

class ChangeJournal {
public:
    explicit ChangeJournal(ChangeWatch& watch) : watch_(watch) {}
    ChangeJournal(const ChangeJournal&) = delete;
    ChangeJournal& operator=(const ChangeJournal&) = delete;

    // Goes on with what an earlier process has left in this file, and leaves there what this one knows.
    // `sawAll`: the watch was open all the time since.
    void keepIn(const std::string& file, bool sawAll);

    // Takes in what has happened. Now and then, so that the kernel need not keep it.
    void collect();

    struct Folder {
        JnlOwner owner;
        std::u16string path;
        friend auto operator<=>(const Folder&, const Folder&) = default;
    };
    // What begins with a backup, and is handed back when it has ended.
    struct Mark {
        std::uint64_t moment = 0;
        std::uint32_t era = 0;
        WatchedFolder watched;
    };

    // From here on changes belong to the next backup. `time`: of the last use that the server knows of the
    // file space. When the last backup here has left another one, somebody else has been there, and no
    // folder's next backup can rely on the one before; 0 when that is not known.
    Mark begins(const Folder& folder, std::int64_t time);
    // journalValid, or why it can't tell: never backed up, changes were lost, can't be watched.
    JnlEventCode state(const Folder& folder);
    // False when changes may be missing.
    bool changes(const Folder& folder, std::vector<ChangedPath>& paths);
    // A backup has looked at everything but what is `left`. `time`: when the server has noted that.
    void ended(const Folder& folder, const Mark& mark, std::set<std::u16string> left, std::int64_t time);
    // The server has lost an object, by the server's name alone: the next backup looks at it again.
    void lost(const JnlOwner& owner, const std::u16string& path);
    // The latest of those times, of any folder in this file space of the server, when the folder's backup
    // began: others of the same run may have ended since.
    std::int64_t lastBackup(const Folder& folder);
    // For each mark, whatever became of its backup: until then the changes after it are kept.
    void release(const Mark& mark);
    void forget(const Folder& folder);
    void forgetServer(const JnlOwner& owner);  // by its name alone

private:
    // What a backup has left behind.
    struct Last {
        std::uint64_t moment = 0;
        WatchedFolder watched;
        std::set<std::u16string> left;
        std::int64_t time = 0;
    };
    struct Running {
        Folder folder;
        std::int64_t lastBackup = 0;
        bool disturbed =
            false;  // it ends in vain: somebody else has changed the server's copy, or changes were lost
        // Looked for while the backup gets ready.
        std::shared_future<std::vector<WritableFile>> writable;
    };
    struct Seen {
        FileChange change;
        std::uint64_t moment = 0;  // of the last time
    };

    void collectLocked();
    void take(FileChange&& change);
    bool isWaitedFor() const;
    void loseAll();
    bool takeUp(std::string_view record);
    void keep(const Seen& seen);
    void keepState();
    void addState();
    void keepAll();
    void dropOld();
    const Last* find(const Folder& folder, WatchedFolder& now) const;
    std::int64_t latestOf(const JnlOwner& owner) const;

    ChangeWatch& watch_;
    std::mutex mutex_;
    std::uint64_t moment_ = 1;  // counts the marks
    std::uint32_t era_ = 1;     // counts how often everything was lost
    std::map<Folder, Last> last_;
    std::map<std::uint64_t, Running> running_;  // by their marks, until those are released
    std::unordered_map<std::string, Seen> seen_;

    // --- What outlives the process ---
    RecordLog log_;
    Last* takenUp_ = nullptr;  // while it is read
    std::uint64_t longestLog_ = 0;
};

}  // namespace zar
