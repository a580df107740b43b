// A machine that is off, but whose disks are needed, and libvirt alone can open them, as enciphered ones: it
// reveals a private secret to nobody but QEMU. The machine is started paused, with its name and UUID and
// nothing but its disks. Its definition stays as it is, and what else it needs may be missing.
#pragma once

#include <sys/types.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "vm/host/libvirt/xml_tree.h"

namespace zar {

Rc holdMachine(virConnect* connection, const XmlNode& definition);
bool isHeld(const XmlNode& runningXml);
pid_t holderOf(const XmlNode& runningXml);  // the process that wants its disks; 0 for none
// False when somebody has let it run meanwhile: then it is left alone.
bool letGo(virDomain* machine);
// libvirt may hear only after its start that the process before it has ended, and end this one for it.
bool wasEndedForOther(virDomain* held);
bool hasFailedToStart(virDomain* machine);  // the last time
// As it is defined, right after it was held: one that libvirt ends for the held one starts once more.
bool startAfterHold(virDomain* machine);

// Who lets it run wants the whole machine, not its disks alone: it stands still again, and starts as it is
// defined once nobody needs the disks. When its system has written to them before, it is left alone.
class HoldWatch {
public:
    explicit HoldWatch(virDomain* machine);
    ~HoldWatch();
    HoldWatch(const HoldWatch&) = delete;
    HoldWatch& operator=(const HoldWatch&) = delete;

    bool end();  // whether it is to start

private:
    void look();

    virDomain* const machine_;
    std::mutex mutex_;
    std::condition_variable ends_;
    bool isOver_ = false, isWanted_ = false;
    std::thread thread_;  // sees all of the above
};

}  // namespace zar
