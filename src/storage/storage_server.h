// A storage server: the engine's peer. It keeps the objects of its nodes in one
// directory and serves any number of clients, inside the process and over TCP/IP.
//
//     StorageServer server(u"C:\\backup", settings);
//     if (Rc rc = server.listenInProcess(); rc.failed()) return rc;
//     if (Rc rc = server.listenTcp(1500); rc.failed()) return rc;
//     (void)server.listenSharedMemory(1500);
//     ...
//     server.stop();
//
// Several processes of one user may work on one directory at the same time.
// It needs the thread manager, and for sessions inside the process the
// InProcessListeners, to be Present.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "session/transport/acceptor.h"
#include "storage/containers/store_check.h"
#include "storage/settings/storage_settings.h"
#include "storage/verb_watch.h"

namespace zar {

class LogListener;
class ReceivedVerb;
class StoreFolder;
class TlsServer;
struct StoreRepair;

class StorageServer {
public:
    explicit StorageServer(std::u16string_view directory, StorageSettings settings = {});
    // Where it is open, no other one is served, whatever has its name by then.
    explicit StorageServer(const StoreFolder& folder, StorageSettings settings = {});
    ~StorageServer();  // stops
    StorageServer(const StorageServer&) = delete;
    StorageServer& operator=(const StorageServer&) = delete;

    // Makes the directory, or opens what is there; the listeners do it as well. rc::dbCorrupt for a damaged
    // catalogue: it is left as it is.
    Rc open();
    // A newer program has opened the directory since, and this one must not go on with it.
    bool isOutdated();
    // Somebody has moved or deleted the directory, or its disk: nothing is stored any more.
    bool isGone();
    // Once after a newer version has changed the catalogue: programs that lie beside it can't read it any
    // more.
    bool takeOlderPrograms();

    // Serves sessions of this process that name the listener; those that name none
    // reach the one without a name.
    Rc listenInProcess(std::u16string_view name = {});
    // Port 0 lets the system choose. With a certificate clients may speak TLS, or must.
    Rc listenTcp(std::uint16_t port, std::shared_ptr<const TlsServer> tls = nullptr,
                 TlsDemand demand = TlsDemand::nobody);
    std::uint16_t port() const;  // of the last listenTcp

    // For clients of this user on this machine, who look for it there by its TCP/IP port.
    Rc listenSharedMemory(std::uint16_t port);
    Rc listenPipe(std::u16string_view name);

    // What an administrator's HALT does, on his session's thread. Set before the server listens; without it
    // HALT is refused.
    void onHalt(std::function<void()> work);
    // Breaks off the sessions and waits for them. The server may listen again.
    void stop();

    // For the sessions that begin from now on.
    void setSettings(StorageSettings settings);
    StorageSettings settings() const;
    // The owner's file, from which they were read: what changes there comes into force within
    // a minute, and the classes that administrators change are written there. `copy` has
    // what is in force, for who works with the folder without that file.
    void followSettings(std::u16string file, std::u16string copy = {});

    // For administrators who follow what the server says: that of the log belongs to it.
    LogListener& messages();

    // The nodes that have file spaces or backup sets here, each with the date of its last backup.
    struct NodeHere {
        std::u16string name;
        dsDate lastBackup;
        std::vector<std::u16string> fileSpaces;
    };
    Rc nodes(std::vector<NodeHere>& nodes);

    // The store's own name, and the number of its next version, which only grows.
    Rc moment(std::u16string& name, std::uint64_t& next);
    // What clients have sealed about their file spaces, as far as these keys open it.
    Rc notes(const std::vector<Secret>& keys, CompareStates compare, std::vector<FoundNote>& found);
    // Whether somebody has taken away what they had sealed about one of these.
    Rc findLostNote(const std::set<std::uint32_t>& fileSpaces, bool& isLost);
    // Around all that a program changes here, and whoever has its keys can tell it from what others have
    // changed (sealed_states.h).
    Rc beginChanges(const std::vector<Secret>& keys, NewStates states = NewStates::unknown,
                    std::uint32_t keyless = 0);
    Rc endChanges(const std::vector<Secret>& keys);

    // Makes a node. One that exists keeps its password: rc::alreadyExists when this is another one.
    Rc registerNode(std::u16string_view name, const Secret& password);

    // Reads everything that is stored and names what is damaged.
    Rc check(StoreCheck& check);
    // Whether a quick check would find files with data gone.
    bool isDataMissing();
    // Makes a catalogue anew that is damaged or missing. Nobody else may use the directory
    // meanwhile, nor this server: rc::fileInUse.
    Rc repair(StoreRepair& repair);
    // For a program that is about to end: after changes does at once what the server does by
    // itself now and then, as far as the time reaches.
    Rc cleanUp(std::chrono::seconds limit);
    // Gives back the space of deleted versions now. The server does it by itself, too.
    Rc reclaim();
    // Removes the versions whose days are over, and what deleted file spaces held. The
    // server does it by itself, too.
    Rc expire();

    // Sees every verb of every session before it is served, on the session's thread.
    using Intervention = zar::Intervention;
    using Watch = VerbWatch;
    void setWatch(Watch watch);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zar
