// The objects that a machine's state consists of: its accounts, packages and services, the registry, a
// directory. Files alone don't bring them back whole, so each says how it is read and how it returns.
// One table serves backups, queries and restores:
//
//     for (const SystemObject& object : systemObjects()) {
//         SystemObjectJob job(object);
//         rc = object.prepare(job);     // it writes down what no file holds
//         rc = object.scan(job);        // job.files: what goes to the server
//         …
//         object.cleanUp(job);
//     }
//
// A restore lays all that came back below one directory and lets the objects take it from there, in the
// order of the table. One that goes elsewhere asks no object at all.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/files/lock_file.h"
#include "platform/files/debts.h"
#include "platform/machine_state.h"
#include "platform/snapshots/shadow_copies.h"

namespace zar {

struct SystemObjectJob;

struct SystemObject {
    std::uint32_t code = 0;  // systemObject::registry; 0 for one that only a text describes
    std::u16string keyword;  // "REGISTRY": in commands and options
    std::u16string title;    // for people
    StateObject text;

    using Step = Rc (*)(SystemObjectJob& job);
    Step prepare, scan;
    Step cleanUp;         // also after a failure
    Step prepareRestore;  // of all objects before the first is activated: a failure here changes nothing
    Step activate;
};

// Of a service's database, as that lists it.
struct ServiceDatabaseFile {
    std::u16string path;    // "C:\\ntds\\ntds.dit"
    std::uint8_t kind = 0;  // a letter of databaseFile
};

struct SystemObjectJob {
    explicit SystemObjectJob(const SystemObject& object) : object(object) {}

    const SystemObject& object;
    // What the object exports, and what it says of a restore.
    std::u16string exported() const;  // "C:\velk.sys\SHOP", which only its owner can read
    bool isStored = false;            // at the end of a backup: all of it is safe
    std::vector<VssFiledesc> files = {}, without = {};
    std::vector<VssFiledesc> gone = {};  // what belongs to it and is not there now
    // Of a service's database: its files, and what the service wants to see again when they return.
    std::vector<ServiceDatabaseFile> database = {};
    std::vector<std::uint8_t> token = {};

    // Of a restore
    std::u16string from;    // "C:\etc" came back as FROM + "\etc"
    std::u16string before;  // files that are replaced lie below it then
    std::size_t replaced = 0;
    std::vector<std::u16string> only;     // hives of the registry, "SYSTEM"; empty: the whole object
    std::u16string exportedThen() const;  // what the backup had exported

    std::shared_ptr<void> service;  // that takes part from the first step to the last
    std::string said;               // for people: what could not be done, what was done otherwise
};

// Those that are on this machine, in the order in which they return.
std::vector<SystemObject> systemObjects();

// An empty folder for what the object exports.
Rc beginExport(const SystemObjectJob& job);
// Where objects export to while a backup runs.
std::u16string systemStateStaging();

// Held by who backs up the state, or brings it back: there is one such place for all of them.
class SystemStateTurn {
public:
    SystemStateTurn() = default;
    ~SystemStateTurn();
    SystemStateTurn(const SystemStateTurn&) = delete;
    SystemStateTurn& operator=(const SystemStateTurn&) = delete;

    Rc take(psLockFile::Wait wait);  // rc::fileInUse while somebody else has it

private:
    psLockFile lock_;
    bool isTaken_ = false, isNoted_ = false;
    Debt debt_;
};

// What killed ones have left there: it may hold passwords.
void clearSystemStateStaging();

}  // namespace zar
