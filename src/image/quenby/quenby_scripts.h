// Scripts with which the server's schedules back up volumes that Quenby protects, without anybody there: one
// directory for each volume, with "mount.bat", "krv.bat", "dismount.bat" and "scheduler.bat", which defines
// the schedule.
#pragma once

#include <string>

#include "base/secret.h"
#include "image/quenby/quenby_helper.h"

namespace zar {

struct KrvScripts {
    std::u16string repositoryDir, policy, client;
    std::u16string volumes;  // "[C:\,D:\]"
    std::u16string serverNodeName;

    std::u16string protectionType = u"Incremental", policyDomain = u"STANDARD";
    std::u16string startTime = u"0:0:00", unit = u"WEEKS", period = u"1", dayOfWeek = u"ANY";

    // Defines the schedules at once. Nodes that get a password here are registered first.
    bool runScheduler = false;
    std::u16string adminId = {};
    Secret adminPassword = {}, serverNodePassword = {}, clientNodePassword = {};
    std::u16string serverNodeContact = {}, clientNodeContact = {};
};

// rc::unexpected for names that are missing or that a script would take otherwise, rc::serverNodeMissing
// without the server's node, -1 when a schedule was not defined.
Rc createKrvScripts(const psQuenbyHlpr& quenby, KrvScripts scripts);

}  // namespace zar
