// The cluster's own database, where the system lets the cluster's service save and load it.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

// Whether this machine is a node of a cluster whose service does that.
bool canBackUpClusterDatabase();

// "C:\velk.sys\CLUSTERDB\HARBOUR": where the service writes a backup to. The name is missing where the
// cluster has none to tell.
std::u16string clusterBackupPath();

// The service writes through a share that exists for this time alone. rc::clusterPlaceMissing without one,
// rc::clusterRefuses for what the cluster refuses, rc::notOffered where it can't be asked.
Rc processClusterDB(const std::u16string& directory);

std::u16string clusGetClusterDir();                                 // "C:\Windows\cluster"
std::u16string clusGetClusterBackupDir();                           // where a restored database waits
std::u16string clusMakeLogicalGroupPath(std::u16string_view name);  // a file there

// Hands the restored database to the service; nothing happens where that does not run.
Rc processRestoreClusDB(const std::u16string& directory = clusGetClusterBackupDir());
// Copies it into the cluster's directory instead: the service must not run.
Rc processRestoreClusDBWin2003();

}  // namespace zar
