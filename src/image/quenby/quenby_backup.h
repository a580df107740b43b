// Volumes that Quenby protects on other machines, for backups: the last snapshot of each is mounted here,
// every machine in a place of its own.
//
//     QjRequest request;
//     std::vector<QuenbyMachine> machines;
//     Rc rc = qjBackupInit(request);
//     if (rc.ok()) rc = qjGetQJClientList(request, machines);
//     for (QuenbyMachine& machine : machines) …          back up what is mounted, then
//     qjEndOffloadMount(machine)
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "image/quenby/quenby_helper.h"

namespace zar {

// What the options QJ... name.
struct QjRequest {
    std::u16string repository;
    std::vector<std::u16string> policies, clients, volumes;
};

// rc::invalidParameter for options that are missing or do not go together, which is told; rc::quenbyMissing.
Rc qjBackupInit(QjRequest& request);
// Names that nobody knows are told of and left out. `allClientsPolicies`: of so many policies all machines.
Rc qjGetQJClientList(QjRequest& request, std::vector<QuenbyMachine>& machines,
                     std::uint32_t* allClientsPolicies = nullptr);

// Dismounts a machine's file systems; each failure is told. -1 after one.
Rc qjEndOffloadMount(const QuenbyMachine& machine);
Rc qjEndOffloadMount(std::u16string_view mountPoint);
// What dead processes have left mounted below their staging directory.
Rc qjCleanupLingeringMounts(std::u16string_view staging);

// Up to ten values between commas. 2 when there are more.
Rc qjParseInputString(std::u16string_view value, std::vector<std::u16string>& items);

}  // namespace zar
