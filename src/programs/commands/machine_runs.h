// What commands for one virtual machine and for several as one have in common.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/console.h"
#include "vm/backup/machine_kind.h"
#include "vm/chains/backup_check.h"
#include "vm/machine/machine_hosts.h"
#include "vm/machine/machine_selection.h"

namespace zar {

// Each command word is a selection of its own; without any the option DOMAIN.VMFULL counts, or
// DOMAIN.VMFILE.
std::u16string machinesNamedIn(const CommandLine& line);

// Patterns don't mind capitals, as when machines are chosen for a backup; a plain name is that machine's
// alone.
bool isMachineOf(const std::string& typed, const std::u16string& machine);
// Whether a machine is among them; without words all are.
bool isNamedIn(const CommandLine& line, const std::u16string& machine);
// Each typed name that fits none of these is told behind the words, such as "There is no backup of ".
Rc tellUnknownNames(Console& console, const CommandLine& line, std::string_view words,
                    const std::vector<std::u16string>& known);

// A failure has been told.
Rc openHost(Console& console, MachineRun& host, MachineTask task);

// One machine that fails leaves the others alone: that is no failure of the whole.
void endAsPartly(Rc result);

// What a command says of a machine's backup.
using ChooseMachine = std::function<void(const std::u16string& name, MachineRequest& machine)>;

// Machines that can't be backed up are told of.
Rc runMachineBackups(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
                     VmList& machines, RequestType type, const ChooseMachine& choose);

// The machine of a file space as it was last, or not later than a date of the server.
Rc runMachineRestore(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
                     const std::u16string& fs, const std::u16string& name, std::optional<dsDate> notLater,
                     std::u16string disks = {});

// Tells that there is no backup of it, whatever has failed for that reason.
void failWithoutBackup(Console& console, const std::string& machine);

// Some disks of a backup, in the place of a machine that would lose its others.
Rc refusePartInPlace(Console& console, const std::string& machine);

// The machines with backups that a word means: the one of that name, or those that fit a pattern.
Rc findStoredMachines(const std::shared_ptr<SessionObject>& session, const std::string& typed,
                      std::vector<std::string>& names);

// Whose machines are meant, when somebody names another node.
void readFromNode(SessionObject& session, const CommandLine& line);

// Tells what the server lacks of a machine's backup.
SnapshotNews missingPartsOf(Console& console, const std::string& machine);

}  // namespace zar
