// One directory in which a storage server keeps everything:
//
//     catalogue.db     what there is, see catalogue.h
//     catalogue.copy   the same of a day ago or less, see store_repair.h
//     data\            the containers, see containers.h
//     key, sets\       see key_vault.h, kept_sets.h
//     marks\           see server_mark.h
//     turns            see write_turns.h
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "base/files/files.h"
#include "base/rc.h"
#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/key_vault.h"
#include "storage/containers/containers.h"
#include "storage/open_sessions.h"
#include "storage/registrations.h"
#include "storage/server_mark.h"
#include "storage/server_messages.h"
#include "storage/server_processes.h"
#include "storage/store_folder.h"

namespace zar {

class ObjectStore {
public:
    ObjectStore(std::u16string_view directory, std::uint64_t containerSize)
        : ObjectStore(StoreFolder(directory), containerSize) {}
    ObjectStore(const StoreFolder& opened, std::uint64_t containerSize);

    // Makes what is missing. An older catalogue learns what it does not know. rc::fileInUse while somebody
    // repairs the store, rc::dbCorrupt when its catalogue is missing or damaged.
    Rc open();
    // For a repair: nobody else has the store open, and nobody looks at its catalogue. rc::fileInUse when
    // somebody has it.
    Rc openAlone();
    void close();
    // This process may change something, until one of the next two is called or the store is closed. Waits
    // for who is the last one.
    void shareChanges();
    // This one no longer may. Whether no other process does: none begins then until leaveChanges is called.
    bool isLastToChange();
    void leaveChanges();
    // Others may fill the disk to its last byte: what then goes first is this, so that something can be
    // removed.
    void keepReserve() const;
    // Room on a full disk, until a copy is due again. False when there is none.
    bool giveUpCatalogueCopy() const;

    // Ends the sessions of nodes that are locked by now, or removed, or have another password, and of those
    // that may no longer act for another one.
    void endShutOut();

    const std::u16string& directory() const { return folder.path(); }  // for people
    std::u16string path(std::u16string_view name) const { return folder.nameOf(name); }

    StoreFolder folder;
    std::atomic<bool> changed{false};  // something was committed
    KeyVault vault;
    CataloguePool catalogues;
    ContainerStore containers;
    OpenSessions sessions;
    Registrations registrations;
    ServerMessages messages;
    ServerProcesses processes{messages};
    ServerMarks marks;
    // For an administrator who stops the server. Empty where it is part of another program.
    std::function<void()> halt;

private:
    Rc enter(bool alone);
    void leave(bool wasHeld);
    Rc openCatalogue();
    Rc catchUp(ObjectCatalogue& catalogue);

    std::mutex mutex_;
    bool open_ = false;
    FileHandle use_;  // of the key: it is locked as long as the store is open
    FileHandle turns_;
};

}  // namespace zar
