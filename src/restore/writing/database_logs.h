// What SQLite keeps beside a database, such as "shop.db-wal": the changes that are not in the file yet. It
// plays them into whatever file has the database's name, and they destroy any other state of it. So a
// restored database comes with the logs that its backup had. Others that lie there go aside, under a name
// that is told, and a log from the backup waits until its database has come.
//
//     rc = spec.databaseLogs->close(restored, file, stands);  in place of fioClose, for what may be either
//
// All consumers of a run share one; any thread may use it.
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/rc.h"
#include "filedata/fio.h"
#include "filedata/restore_run.h"
#include "object/file_spec.h"

namespace zar {

struct RestoredFile {
    fileSpec_t place;
    std::shared_ptr<RestoreRun> run;
    bool comesAlong;  // as a log of a database that was asked for
    bool isStaleLog;  // of an earlier state of its database than the one that comes
};

class DatabaseLogs {
public:
    // The object that is there is kept, by the user's options or answer.
    void stays(const fileSpec_t& place, const attrib_t& local);
    // An earlier run has brought it.
    void hasCome(const fileSpec_t& place);
    // What is there is what the backup has, and stays: a database keeps the logs that lie beside it.
    void isThere(const fileSpec_t& place);
    // Nobody is asked about a log: it stays, or gives way, as its database does. Nothing for other files.
    // Where nothing is replaced a database that is there stays, also when its log is looked at first.
    std::optional<bool> logStays(const fileSpec_t& place, bool allStay = false);

    Rc close(const RestoredFile& restored, fioHandlePtr& file, bool& stands);

    // What people are to be told, once: the crew that closes files tells nobody.
    std::vector<std::u16string> takeNews();

    // While one works, databases may still come. Logs that are left then are left out.
    class Work {
    public:
        explicit Work(DatabaseLogs& logs);
        ~Work();
        Work(const Work&) = delete;
        Work& operator=(const Work&) = delete;

    private:
        DatabaseLogs& logs_;
    };

private:
    struct Waiting {
        std::u16string name;
        bool comesAlong;
        std::shared_ptr<RestoreRun> run;  // the file works with it
        fioHandlePtr file;
    };
    struct Moved {
        std::u16string from, to;
    };

    Rc closeDatabase(const std::u16string& name, const FileHandle& data, bool isOne, fioHandlePtr& file,
                     bool& stands);
    Rc closeLog(const RestoredFile& restored, const std::u16string& name, const std::u16string& database,
                fioHandlePtr& file, bool& stands);
    void keepLogOfHere(const std::u16string& name, fioHandle& ofBackup);
    Rc putAside(const std::u16string& log, std::vector<Moved>& moved);
    void tell(std::u16string text);

    std::mutex mutex_;
    std::unordered_set<std::size_t> coming_, come_, staying_, same_;  // hashes of names
    std::map<std::u16string, std::vector<Waiting>> waiting_;          // by their databases
    int workers_ = 0;
    std::vector<std::u16string> news_;
};

// "-wal", "-journal" or "-shm"; empty for a name that is none of a log.
std::u16string_view endOfLog(std::u16string_view name);

// Most files are told from their size: a database consists of pages.
bool mayBeDatabase(const attrib_t& attrib);

}  // namespace zar
