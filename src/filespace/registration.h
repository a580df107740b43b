// Before a file system is backed up its file space must stand at the server, under the
// right name and with current facts. Only the server's answer makes a file space known.
//
//     if (Rc rc = fsPrepareFilespace(session, *clientTable, *serverTable, spec); rc.failed()) return rc;
//     // spec.fsID, space->fsCSType, fsType, serverFsName and corrEntry are set
#pragma once

#include <string>

#include "base/rc.h"
#include "filespace/client_corr_table.h"
#include "filespace/server_corr_table.h"

namespace zar {

// Finds or registers the file space of the specification. `fsName`, when wanted, gets the name that it was
// registered by. Refusals: rc::duplicateLabel and rc::noVolumeLabel for removable volumes whose label is not
// theirs alone or missing, rc::fileSystemUnreadable for what can't be examined, rc::otherDrive for an alias
// of another drive, rc::notClusterDrive and the like for disks that a cluster's other name backs up,
// rc::fileSpaceReadOnly when the server that took over is read-only.
Rc fsPrepareFilespace(SessionObject& session, ClientCorrTable& clientTable, ServerCorrTable& serverTable,
                      fileSpec_t& spec, std::u16string* fsName = nullptr);

// Looks it up only: abortReason::noMatch (2) when the server has none of this number or name.
Rc fsPrepareFilespaceForRestore(const ServerCorrTable& serverTable, fileSpec_t& spec,
                                std::u16string* fsName = nullptr);

// Asks for the file space, adds it when it is missing and brings its facts up to date
// otherwise. The record is the server's answer. A name that was given to the volume in an
// older way is changed first.
Rc fsCheckAdd(SessionObject& session, std::u16string_view fsName, fileSpec_t& spec,
              const ServerCorrTable& known, FileSpaceRecord& record, bool& newlyAdded);

}  // namespace zar
