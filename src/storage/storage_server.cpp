/*
 * Runs a storage server over one store. Listeners pass each client to State::serve(), which runs a
 * ClientSession on the store, the restores and the settings that the sessions share. Beside them a
 * maintenance thread looks at the settings and cleans up now and then. serveOver() opens the store
 * before it listens, and stop() ends the threads before it closes the store. Other methods work on
 * the store directly, mostly through a catalogue lease borrowed for the call.
 */
#include "storage/storage_server.h"

#include <algorithm>
#include <future>
#include <mutex>
#include <utility>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/threads/thread_manager.h"
#include "base/threads/threads.h"
#include "localdb/codes.h"
#include "options/node_name.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "storage/catalogue/schema.h"
#include "storage/containers/retelling.h"
#include "storage/containers/seal_check.h"
#include "storage/containers/store_repair.h"
#include "storage/kept_sets.h"
#include "storage/maintenance.h"
#include "storage/object_store.h"
#include "storage/settings/settings_in_force.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/streamed_restores.h"

namespace zar {

// What the threads of the server share. `given` is read for the container size before it is moved
// into the settings; that holds because `store` is declared, and so initialized, before
// `settings`.
struct StorageServer::State {
    State(const StoreFolder& folder, StorageSettings given)
        : store(folder, given.containerSize), settings(store, std::move(given)) {}

    Rc open() {
        const Rc rc = store.open();
        if (rc.ok()) settings.storeOpened();
        return rc;
    }
    // The watch is copied under the lock, so setWatch() can replace it while sessions run, and a
    // session keeps the one it began with. `line` is declared before `session` and therefore
    // outlives it.
    void serve(CommObject& client) {
        Watch watching;
        {
            std::lock_guard lock(mutex);
            watching = watch;
        }
        const Line line(client.inProcess() ? nullptr : this);
        ClientSession session(client, store, restores, settings, std::move(watching));
        session.serve();
    }
    // Who is not of this process may change something until he goes: see sealed_states.h.
    class Line {
    public:
        explicit Line(State* state) : state_(state) {
            if (!state_) return;
            // The lock is held across shareChanges() too, so that a client who comes while the
            // last one goes can't mix up the two calls. With two clients, `lines` goes 0, 1, 2, 1,
            // 0: the first step shares, the last one leaves.
            const std::lock_guard lock(state_->linesMutex);
            if (state_->lines++ == 0) state_->store.shareChanges();
        }
        ~Line() {
            if (!state_) return;
            const std::lock_guard lock(state_->linesMutex);
            if (--state_->lines == 0) state_->store.leaveChanges();
        }
        Line(const Line&) = delete;
        Line& operator=(const Line&) = delete;

    private:
        State* const state_;
    };

    // From now on clients are served, and the store is cleaned up.
    Rc serveOver(const ListenInfo& info) {
        // Listeners may be added one after the other: each call opens and listens, but only the
        // first one finds no maintenance thread and starts it.
        if (const Rc rc = open(); rc.failed()) return rc;
        if (const Rc rc = listen(info); rc.failed()) return rc;
        if (maintenance.running()) return {};
        return BeginNamedThread(
            maintenance, u"Storage Maintenance", [this] { maintain(); }, ThreadLimit::exempt);
    }
    Rc listen(const ListenInfo& info) {
        auto acceptor = std::make_unique<AcceptorObj>([this](CommObject& client) { serve(client); });
        if (const Rc rc = acceptor->acceptorInit(info); rc.failed()) return rc;
        if (const Rc rc = acceptor->start(u"Storage Server"); rc.failed()) return rc;
        // Read after the start, because port 0 lets the system choose. Other methods leave the
        // number of the last TCP listener as it is.
        if (info.method == CommMethod::tcpip || info.method == CommMethod::v6Tcpip) port = acceptor->port();
        std::lock_guard lock(mutex);
        acceptors.push_back(std::move(acceptor));
        return {};
    }
    // False when the thread is asked to stop. Who loses the right to act for others has no session with it.
    bool wait(std::uint32_t seconds) {
        // Sleeps in single seconds, so that a request to stop and a lost proxy right are noticed
        // soon, not after the whole time.
        for (; seconds > 0; --seconds) {
            if (psSleepSeconds(1).failed()) return false;
            if (settings.lookAtProxies()) store.endShutOut();
        }
        return true;
    }
    // Cleans up now and then until the thread is asked to stop.
    void maintain() {
        constexpr std::uint32_t step = 10;
        // `waited` counts the seconds since the last clean-up in steps of 10. With an interval of
        // 60 the sixth round cleans up; an interval of 5 still means every 10 seconds. `continue`
        // goes through the increment, and after a clean-up the count begins at 10 again.
        for (std::uint32_t waited = step; wait(step); waited += step) {
            {
                // listen() may add an acceptor at the same moment.
                std::lock_guard lock(mutex);
                for (const auto& acceptor : acceptors) acceptor->endStrangers(std::chrono::minutes(1));
            }
            settings.lookAtFile();
            store.endShutOut();  // another process may have locked them
            // One snapshot for both interval and policy, so that they belong to the same settings
            // even if somebody changes them now.
            const auto now = settings.current();
            const std::uint32_t interval = now->reclaimInterval;
            if (interval == 0 || waited < interval) continue;
            waited = 0;
            const Rc rc = zar::cleanUp(store, now->policy);
            // A clean-up that fails because the thread has to stop is no error worth a line in the
            // log. After other failures the loop goes on and tries again after the next interval.
            if (rc.failed() && !threadStopRequested())
                (void)errorLogWrite(formatNarrow("The storage server's clean-up failed, rc = %d.\n", rc));
        }
    }

    std::mutex mutex;  // guards watch and, beside the clean-up, the acceptors
    // Stands before the settings, sessions and threads that use it: members are destroyed in
    // reverse order, so it goes after them.
    ObjectStore store;
    StreamedRestores restores;
    SettingsInForce settings;
    Watch watch;
    std::mutex linesMutex;  // guards the next one
    std::size_t lines = 0;
    std::vector<std::unique_ptr<AcceptorObj>> acceptors;
    ManagedThread maintenance;
    std::uint16_t port = 0;
};

StorageServer::StorageServer(std::u16string_view directory, StorageSettings settings)
    : StorageServer(StoreFolder(directory), std::move(settings)) {}

StorageServer::StorageServer(const StoreFolder& folder, StorageSettings settings)
    : state_(std::make_unique<State>(folder, std::move(settings))) {}

StorageServer::~StorageServer() {
    // The threads work with State, so they have to end while it is still whole.
    stop();
}

Rc StorageServer::open() {
    return state_->open();
}

bool StorageServer::isOutdated() {
    CataloguePool::Lease catalogue;
    // A catalogue that can't be borrowed counts as outdated only for rc::dbDownlevel; other
    // failures say nothing about versions. Below, a version that can't be read is an empty
    // optional, which is not greater than `top`, and gives false.
    if (const Rc rc = state_->store.catalogues.borrow(catalogue); rc.failed()) return rc == rc::dbDownlevel;
    Rc rc;
    return catalogue->sql().value(rc, "PRAGMA user_version") > schema::top;
}

bool StorageServer::isGone() {
    const FolderPtr folder = state_->store.folder.opened();
    // The open folder is asked first, as that needs no catalogue. When neither can be had, the
    // answer is false.
    if (folder && hasLeft(*folder)) return true;
    CataloguePool::Lease catalogue;
    return state_->store.catalogues.borrow(catalogue).ok() && catalogue->sql().isGone();
}

bool StorageServer::takeOlderPrograms() {
    CataloguePool::Lease catalogue;
    if (state_->store.catalogues.borrow(catalogue).failed() || !catalogue->sql().canWrite()) return false;
    Rc rc;
    // The fact is deleted as it is reported, so a later call gives false. If the deletion fails,
    // nothing is reported yet.
    return catalogue->sql().value(rc, "SELECT 1 FROM facts WHERE name = 'olderPrograms'") &&
           catalogue->sql().run("DELETE FROM facts WHERE name = 'olderPrograms'").ok();
}

Rc StorageServer::listenInProcess(std::u16string_view name) {
    return state_->serveOver(ListenInfo::inProcess(name));
}

Rc StorageServer::listenTcp(std::uint16_t port, std::shared_ptr<const TlsServer> tls, TlsDemand demand) {
    ListenInfo info = ListenInfo::tcp(port);
    info.tls = std::move(tls);
    info.tlsDemand = demand;
    return state_->serveOver(info);
}

Rc StorageServer::listenSharedMemory(std::uint16_t port) {
    return state_->serveOver(ListenInfo::sharedMemory(port));
}

Rc StorageServer::listenPipe(std::u16string_view name) {
    ListenInfo info;
    info.method = CommMethod::namedPipes;
    info.name = name;
    return state_->serveOver(info);
}

std::uint16_t StorageServer::port() const {
    return state_->port;
}

void StorageServer::onHalt(std::function<void()> work) {
    state_->store.halt = std::move(work);
}

void StorageServer::stop() {
    // The order matters. Interrupting the catalogues first keeps threads from being held up in a
    // long query. Then the maintenance thread ends, which goes through the acceptors, and only
    // then are these cleared. The store closes when nobody works with it any more. The last line
    // lifts the interruption, or the server could not listen again.
    state_->store.catalogues.interrupt();
    state_->maintenance = {};  // asks it and waits
    state_->acceptors.clear();
    state_->store.close();
    state_->settings.storeClosed();
    state_->store.catalogues.interrupt(false);
}

void StorageServer::setSettings(StorageSettings settings) {
    state_->settings.set(std::move(settings));
}

StorageSettings StorageServer::settings() const {
    return *state_->settings.current();
}

void StorageServer::followSettings(std::u16string file, std::u16string copy) {
    state_->settings.follow(std::move(file), std::move(copy));
}

void StorageServer::setWatch(Watch watch) {
    std::lock_guard lock(state_->mutex);
    state_->watch = std::move(watch);
}

LogListener& StorageServer::messages() {
    return state_->store.messages;
}

// --- Nodes ---

Rc StorageServer::nodes(std::vector<NodeHere>& nodes) {
    if (const Rc rc = open(); rc.failed()) return rc;
    CataloguePool::Lease catalogue;
    if (const Rc rc = state_->store.catalogues.borrow(catalogue); rc.failed()) return rc;
    SqlRows rows = catalogue->sql().query(
        "SELECT nodes.name, MAX(backStart, backComplete, lastBackup) AS last, fileSpaces.name FROM nodes "
        "JOIN fileSpaces ON fileSpaces.node = nodes.id ORDER BY nodes.name, last");
    // Rows come sorted by node and then by date, so a new name begins a new entry, and the date of
    // the last row stays: file spaces of 100 and 200 leave 200.
    while (rows.next()) {
        std::u16string name = toUtf16(rows.text(0));
        if (nodes.empty() || nodes.back().name != name) nodes.push_back({std::move(name), {}, {}});
        nodes.back().lastBackup = dateFromTime(rows.number(1));
        nodes.back().fileSpaces.push_back(nameText(rows.bytes(2)));
    }
    // Adds nodes that have only backup sets, with the date of the set and no file spaces. A node
    // that is already listed keeps its date.
    for (const KeptSet& set : keptSets(state_->store))
        if (!set.node.empty() && std::ranges::find(nodes, set.node, &NodeHere::name) == nodes.end())
            nodes.push_back({set.node, dateFromTime(set.made), {}});
    return rows.result();
}

// Makes a node under its name in capitals, or finds that it is there. The password may have a size
// of 1 to 64. The same password again succeeds without writing, another one gives
// rc::alreadyExists.
Rc StorageServer::registerNode(std::u16string_view name, const Secret& password) {
    if (const Rc rc = open(); rc.failed()) return rc;
    if (!optIsNodeName(name) || password.empty() || password.size() > 64) return rc::invalidParameter;
    CataloguePool::Lease catalogue;
    if (const Rc rc = state_->store.catalogues.borrow(catalogue); rc.failed()) return rc;
    std::u16string upper(name);
    cuUpperNameW(upper);
    StoredNode node;
    Secret keys;
    if (const Rc rc = makeNodeKeys(password, keys); rc.failed()) return rc;
    // Its keys stay, unless nobody can read them any more.
    const auto isKnown = [&](Rc& rc) {
        rc = catalogue->findNode(toUtf8(upper), node);
        if (rc == rc::notFound) return false;
        Secret known;
        if (rc.ok() && (state_->store.vault.unseal(node.keys, known).failed() || known.empty())) return false;
        if (rc.ok() && known != keys) rc = rc::alreadyExists;
        return true;
    };
    // A program that embeds the server does this at each start: nothing new, nothing to write.
    Rc found;
    if (isKnown(found)) return found;
    SqlTransaction transaction(catalogue->sql());  // another process may register it, too
    if (transaction.begun().failed()) return transaction.begun();
    // Looks again inside the transaction, since another process may have made the node after the
    // first look.
    if (isKnown(found)) return found;
    if (const Rc rc = state_->store.vault.seal(keys, node.keys); rc.failed()) return rc;
    node.name = toUtf8(upper);
    node.keysSet = passwordTime(node, secondsNow());
    // A node that only gets new keys has its id already and keeps the day of its registration.
    if (node.id == 0) node.registered = node.keysSet;
    if (const Rc rc = catalogue->saveNode(node); rc.failed()) return rc;
    return transaction.commit();
}

Rc StorageServer::moment(std::u16string& name, std::uint64_t& next) {
    if (const Rc rc = state_->store.open(); rc.failed()) return rc;
    CataloguePool::Lease catalogue;
    if (const Rc rc = state_->store.catalogues.borrow(catalogue); rc.failed()) return rc;
    if (const Rc rc = catalogue->ownName(name); rc.failed()) return rc;
    Rc rc;
    // A catalogue without this fact gives 0.
    next = static_cast<std::uint64_t>(
        catalogue->sql().value(rc, "SELECT value FROM facts WHERE name = 'nextVersion'").value_or(0));
    return rc;
}

Rc StorageServer::notes(const std::vector<Secret>& keys, CompareStates compare,
                        std::vector<FoundNote>& found) {
    if (const Rc rc = state_->store.open(); rc.failed()) return rc;
    CataloguePool::Lease catalogue;
    const Rc rc = state_->store.catalogues.borrow(catalogue);
    return rc.ok() ? findNotes(*catalogue, keys, compare, found) : rc;
}

Rc StorageServer::findLostNote(const std::set<std::uint32_t>& fileSpaces, bool& isLost) {
    if (const Rc rc = state_->store.open(); rc.failed()) return rc;
    CataloguePool::Lease catalogue;
    if (const Rc rc = state_->store.catalogues.borrow(catalogue); rc.failed()) return rc;
    const std::vector<Secret> none;
    SealCheck seals(state_->store.containers, *catalogue, none);
    const Rc rc = seals.findLostNote(fileSpaces);
    // Set even if the search failed, so callers have to look at the result first.
    isLost = seals.isNoteLost();
    return rc;
}

Rc StorageServer::beginChanges(const std::vector<Secret>& keys, NewStates states, std::uint32_t keyless) {
    if (const Rc rc = state_->store.open(); rc.failed()) return rc;
    state_->store.shareChanges();
    const auto forget = [&] {
        CataloguePool::Lease catalogue;
        const Rc rc = state_->store.catalogues.borrow(catalogue);
        return rc.ok() ? putStates(*catalogue, keys, states, keyless) : rc;
    };
    // The states are written before the caller changes anything: if the program breaks off, they
    // stay as written here and don't pass for those of a finished change.
    Rc rc = forget();
    if (rc != rc::diskFull) return rc;
    // People delete something then, which would look like somebody else's change.
    while (rc == rc::diskFull && state_->store.giveUpCatalogueCopy()) rc = forget();
    state_->store.keepReserve();
    return rc;
}

Rc StorageServer::endChanges(const std::vector<Secret>& keys) {
    // While others still change something, states written now would soon be wrong, so that is left
    // to the last one. It writes them before it leaves, and leaves even if that failed.
    if (!state_->store.isLastToChange()) return {};
    CataloguePool::Lease catalogue;
    Rc rc = state_->store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = putStates(*catalogue, keys, NewStates::asTheyAre);
    state_->store.leaveChanges();
    return rc;
}

// --- Maintenance ---

Rc StorageServer::check(StoreCheck& check) {
    if (const Rc rc = state_->store.open(); rc.failed()) return rc;  // whatever its settings are
    const Rc rc = checkStore(state_->store, check);
    // What containers tell of themselves has to be whole on the day when the catalogue is lost.
    if (rc.ok() && !check.quick) (void)describeUntold(state_->store, state_->settings.current()->policy);
    return rc;
}

bool StorageServer::isDataMissing() {
    // A store that can't be opened gives false, so this is no proof that the data is there.
    return state_->store.open().ok() && zar::isDataMissing(state_->store);
}

Rc StorageServer::repair(StoreRepair& repair) {
    // Doesn't open the store first, as other methods do: with a damaged catalogue that would fail,
    // and this is the way out of it.
    return repairStore(state_->store, repair);
}

Rc StorageServer::cleanUp(std::chrono::seconds limit) {
    // Takes the mark away before the work, so that a change made during the clean-up sets it again
    // for the next call.
    if (!state_->store.changed.exchange(false)) return {};
    std::promise<Rc> promise;
    std::future<Rc> done = promise.get_future();
    ManagedThread worker;
    const Rc begun = BeginNamedThread(
        worker, u"Storage Clean-up",
        [&] { promise.set_value(zar::cleanUp(state_->store, state_->settings.current()->policy)); },
        ThreadLimit::exempt);
    // Without a thread nobody would ever fulfil the promise, and get() would wait for good.
    if (begun.failed()) return begun;
    (void)done.wait_for(limit);
    // Asks the thread to stop and waits for its end, so the result is there for get(), and the
    // promise is not used after this call returns. Work that ends before the limit ends the wait
    // early.
    worker = {};  // what is left is done another time
    return done.get();
}

Rc StorageServer::reclaim() {
    if (const Rc rc = open(); rc.failed()) return rc;
    return reclaimSpace(state_->store, state_->settings.current()->policy);
}

Rc StorageServer::expire() {
    if (const Rc rc = open(); rc.failed()) return rc;
    // Each of the three steps runs even if one before it failed; the first failure is what the
    // caller gets.
    FirstFailure failure;
    failure.note(removeDeletedFileSpaces(state_->store, state_->settings.current()->policy));
    failure.note(removeExpired(state_->store, state_->settings.current()->policy));
    failure.note(removeOldArchives(state_->store, state_->settings.current()->policy));
    return failure.result();
}

}  // namespace zar
