// A machine that a restore is still making. Whoever is killed meanwhile can't take it away again, or give it
// its name: the next one who looks for machines does.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/files/lock_file.h"
#include "settings/option_values.h"
#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

struct clientOptions;

// What a machine gets once it is whole.
struct MachineIdentity {
    std::string name, uuid;
    std::string replaced;                  // the UUID of the machine that goes for it; empty for none
    std::vector<std::string> disks = {};   // that go with that one
    std::vector<std::string> before = {};  // what diskStates told of it when its restore began
    std::vector<std::string> kept = {};    // definitions of its disks that the new one goes on with
    bool startsWithComputer = false;
    bool keepsReplaced = false;  // until forgetReplaced: it need not be able to start
    std::vector<std::pair<std::int32_t, std::string>> addresses = {};  // of its cards, by their keys
};

inline constexpr const char* oldIsInUse =
    "somebody has worked with the old one meanwhile, which stays: it stands beside it.";

// Each disk of a machine that is there, when it was last written, and the machine's name.
Rc diskStates(Reference vm, std::vector<std::string>& states);

class UnfinishedMachine {
public:
    UnfinishedMachine() = default;
    ~UnfinishedMachine();
    UnfinishedMachine(const UnfinishedMachine&) = delete;
    UnfinishedMachine& operator=(const UnfinishedMachine&) = delete;

    // Before it is made. Its UUID is nobody else's, and never will be.
    Rc begin(const clientOptions& options, std::u16string_view uuid);
    // It is whole: from now on it stays, whatever happens, and takes its place. rc::machineBusy when somebody
    // has worked with the old one since its restore began: who does must not lose it, nor later.
    Rc complete(const MachineIdentity& identity);
    void end();  // it is in its place, or gone

    // With a host at hand: takes away what nobody is making any more, and ends what was whole.
    static void removeLeft(const clientOptions& options);

private:
    std::u16string uuid_, file_;
    psLockFile lock_;
};

}  // namespace zar
