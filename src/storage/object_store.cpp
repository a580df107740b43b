#include "storage/object_store.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <map>
#include <vector>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "platform/files/open_file_limit.h"
#include "platform/names/path_map.h"
#include "platform/security/security.h"
#include "storage/catalogue/node_keys.h"
#include "storage/catalogue/proxy_rights.h"
#include "storage/containers/strange_parts.h"

namespace zar {
namespace {

// Each has its line, the catalogue and a container open, and a thread.
std::size_t mostSessions() {
    constexpr std::size_t files = 8, most = 4000;
    return std::min(openFileLimit() / files, most);
}

// Under another key nothing can be made anew from the containers that lie here, and they would pass for
// leftovers. Only a sound catalogue does without: it tells them again.
Rc refuseLostKey(const ObjectStore& store) {
    const auto isThere = [&](std::u16string_view name) { return psFileExists(store.path(name)); };
    if (isThere(u"key")) return {};
    std::vector<ContainerOnDisk> all;
    if (const Rc rc = store.containers.list(all); rc.failed() || all.empty()) return rc;
    if (isThere(u"key")) return {};  // another process has made it meanwhile, before its first container
    if (!isThere(u"catalogue.db")) return rc::dbCorrupt;
    ObjectCatalogue catalogue;
    const Rc rc = catalogue.open(store.path(u"catalogue.db"));
    return rc.ok() ? catalogue.verify() : rc;
}

}  // namespace

ObjectStore::ObjectStore(const StoreFolder& opened, std::uint64_t containerSize)
    : folder(opened),
      catalogues(folder),
      containers(folder, containerSize, vault),
      sessions(mostSessions()),
      marks(folder) {}

Rc ObjectStore::enter(bool alone) {
    if (const Rc rc = folder.open(); rc.failed()) return rc;
    if (const std::string strange = strangePartText(path({})); !strange.empty()) {
        (void)errorLogWrite(strange + '\n');
        return rc::accessDenied;
    }
    if (const Rc rc = psCreatePrivateDir(path(u"data")); rc.failed()) return rc;
    if (const Rc rc = refuseLostKey(*this); rc.failed()) return rc;
    if (const Rc rc = vault.open(path(u"key")); rc.failed()) return rc;
    const Rc rc = psFileOpen(use_, path(u"key"), alone ? GENERIC_READ | GENERIC_WRITE : GENERIC_READ,
                             FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_EXISTING);
    if (rc.failed()) return rc;
    OVERLAPPED behindTheKey{0, 1};
    const DWORD how = LOCKFILE_FAIL_IMMEDIATELY | (alone ? LOCKFILE_EXCLUSIVE_LOCK : 0);
    if (LockFileEx(use_.get(), how, 0, 1, 0, &behindTheKey)) return {};
    const bool isTaken = GetLastError() == ERROR_LOCK_VIOLATION;
    (void)use_.close();
    if (isTaken) return rc::fileInUse;
    nlPrintf(17400, typedPathOf(directory()));
    return rc::ioFailure;
}

Rc ObjectStore::open() {
    std::lock_guard lock(mutex_);
    if (open_) return {};
    const auto openParts = [this]() -> Rc {
        if (const Rc rc = enter(false); rc.failed()) return rc;
        // Whoever may read it can hold its locks. Where it can't be, nobody writes.
        const std::u16string turns = path(u"turns");
        const std::vector<BYTE> ownerOnly = ownerOnlySecurity();
        const SECURITY_ATTRIBUTES security{ownerOnly};
        DWORD error = 0;  // one that is there stays: others have its locks
        turns_ = FileHandle(uc_CreateFile(turns, GENERIC_READ | GENERIC_WRITE,
                                          FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, CREATE_NEW,
                                          FILE_ATTRIBUTE_NORMAL, error, &security));
        psMakePrivate(turns);
        if (psFileOpen(turns_, turns, GENERIC_READ | GENERIC_WRITE,
                       FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_ALWAYS)
                .ok())
            catalogues.shareTurnsBy(turns_.get());
        const Rc rc = openCatalogue();
        if (rc.failed()) (void)use_.close();
        return rc;
    };
    const bool wasHeld = folder.opened() != nullptr;
    const Rc rc = openParts();
    open_ = rc.ok();
    if (!open_) leave(wasHeld);
    return rc;
}

Rc ObjectStore::openAlone() {
    std::lock_guard lock(mutex_);
    if (open_) return rc::fileInUse;
    const bool wasHeld = folder.opened() != nullptr;
    const Rc rc = enter(true);
    if (rc.failed()) leave(wasHeld);
    return rc;
}

// The next try may find another folder there, unless this one was given.
void ObjectStore::leave(bool wasHeld) {
    if (wasHeld) return;
    catalogues.clear();
    folder.close();
}

Rc ObjectStore::openCatalogue() {
    // Objects without a catalogue are not to be forgotten by making a new one.
    const std::u16string database = path(u"catalogue.db");
    const bool isNew = !psFileExists(database);
    if (isNew) {
        std::vector<ContainerOnDisk> all;
        if (const Rc rc = containers.list(all); rc.failed()) return rc;
        // Another process may have made both meanwhile, the catalogue first.
        if (!all.empty() && !psFileExists(database)) {
            (void)errorLogWrite(formatNarrow("The storage server's catalogue '%s' is missing.\n",
                                             typedPathOf(directory() + u"\\catalogue.db")));
            return rc::dbCorrupt;
        }
        if (const Rc rc = ObjectCatalogue::create(database); rc.failed()) return rc;
        keepReserve();
    }
    CataloguePool::Lease catalogue;
    if (const Rc rc = catalogues.borrow(catalogue); rc.failed()) return rc;
    if (isNew) {
        Rc rc = nameServer(vault, catalogue->sql());
        if (rc.ok()) rc = catalogue->sql().run("INSERT OR IGNORE INTO facts VALUES('piecesProve', 1)");
        if (rc.failed()) return rc;
    }
    Rc rc;
    if (catalogue->sql().value(rc, "SELECT 1 FROM facts WHERE name = 'cleanUpLeft'")) changed = true;
    return catalogue->sql().canWrite() ? catchUp(*catalogue) : rc::success;
}

// In `turns`, behind the places of write_turns.cpp.
static void unlockChanges(const FileHandle& turns) {
    OVERLAPPED place{0, 4};
    (void)UnlockFileEx(turns.get(), 0, 1, 0, &place);
}

// What this process has there before is given up.
static bool lockChanges(const FileHandle& turns, DWORD how) {
    unlockChanges(turns);
    OVERLAPPED place{0, 4};
    return LockFileEx(turns.get(), how, 0, 1, 0, &place);
}

void ObjectStore::shareChanges() {
    (void)lockChanges(turns_, 0);
}

bool ObjectStore::isLastToChange() {
    return lockChanges(turns_, LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY);
}

void ObjectStore::leaveChanges() {
    unlockChanges(turns_);
}

// What a deletion writes before it gives room back grows with the catalogue. Less is better than nothing
// where others leave little.
void ObjectStore::keepReserve() const {
    constexpr std::uint64_t most = 1 << 20, usual = 256 << 10, least = 64 << 10;
    const std::u16string file = path(u"reserve");
    std::uint64_t has = 0, catalogue = 0;
    (void)psFileGetFileSize(path(u"catalogue.db"), catalogue);
    const std::uint64_t whole = std::clamp(std::bit_floor(catalogue / 8), usual, most);
    if (psFileExists(file) && (psFileGetFileSize(file, has).failed() || has >= whole)) return;
    const std::uint64_t size = std::min(whole, containers.room().left);
    if (size >= least && size > has) (void)replaceFile(file, std::string(size, ' '));
}

bool ObjectStore::giveUpCatalogueCopy() const {
    return DeleteFileW(path(u"catalogue.copy").c_str()) || DeleteFileW(path(u"reserve").c_str());
}

void ObjectStore::endShutOut() {
    const auto then = std::chrono::steady_clock::now();
    std::map<std::int64_t, std::int64_t> passwords;  // of those who may stay
    std::vector<ActingNode> acting;
    {
        CataloguePool::Lease catalogue;
        if (catalogues.borrow(catalogue).failed()) return;
        SqlRows rows = catalogue->sql().query("SELECT id, keysSet FROM nodes WHERE locked = 0");
        while (rows.next()) passwords.emplace(rows.number(0), rows.number(1));
        if (rows.result().failed() || actingNodes(*catalogue, acting).failed()) return;
    }
    sessions.endWithout(then, [&](const OpenSessions::Rights& rights) {
        // Administrators are asked before each command, and who registers has no number yet.
        if (rights.node <= 0) return true;
        const auto password = passwords.find(rights.node);
        if (password == passwords.end() || !rights.passwords.contains(password->second)) return false;
        return rights.actsFor == 0 || std::ranges::any_of(acting, [&](const ActingNode& one) {
                   return one.agent == rights.node && one.target == rights.actsFor;
               });
    });
}

void ObjectStore::close() {
    std::lock_guard lock(mutex_);
    containers.close();
    catalogues.clear();
    catalogues.shareTurnsBy(nullptr);
    (void)turns_.close();
    (void)use_.close();
    folder.close();
    open_ = false;
}

}  // namespace zar
