// A version that another machine looks into, which has its disk or reads it, too. Nothing is sent there: two
// files tell it which snapshots are meant, in a directory that both can read:
//
//     HOST_KRV_Backup    the set and its folder, as a document of a backup
//     HOST_SNAPS         the ids of the snapshots, a line each
//
// Until that ends the version stays whatever the policy says.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "versions/data_container.h"

namespace zar {

// rc::snapshotNotExposed also for one that is seen somewhere already: nothing has changed then.
Rc exposeSnapshotForRemoteServer(const CDataContainer& version, std::u16string_view server,
                                 std::u16string_view directory);
// rc::notFound when there is none.
Rc unexposeSnapshotForRemoteServer(std::u16string_view server);

// UTF-16, a line each.
Rc writeSnapIdsFile(const std::vector<std::u16string>& ids, const std::u16string& path);

// On the other machine: shows the folder at a directory that is new or empty, until it is unexposed. rc::busy
// while it is seen somewhere, rc::snapshotNotExposed for files that don't tell of a version.
Rc exposeTransportableSnapshot(std::u16string_view document, std::u16string_view at);
// rc::notFound when nothing of another machine is seen there.
Rc unexposeTransportableSnapshot(std::u16string_view at);

}  // namespace zar
