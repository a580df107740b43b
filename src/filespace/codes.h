// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc noServerSpace{11};           // the server's answer to an object
inline constexpr Rc fileSpaceExists{19};         // the server has one of this name
inline constexpr Rc unicodeDisabled{57};         // a test flag forbids it
inline constexpr Rc unknownFileSpace{133};       // the server has none of this name
inline constexpr Rc duplicateLabel{600};         // another removable volume has the same one
inline constexpr Rc noVolumeLabel{601};          // a removable volume without one
inline constexpr Rc snapLogCorrupt{691};         // the change log of a volume must begin anew
inline constexpr Rc snapLogMissing{692};
inline constexpr Rc snapLogDownlevel{693};
inline constexpr Rc snapLogUnreadable{694};
inline constexpr Rc snapLogNotOpened{695};
inline constexpr Rc snapLogInUse{696};
inline constexpr Rc snapLogReset{697};           // it was marked to begin anew
inline constexpr Rc fileSystemUnreadable{3007};  // and the next: not to be backed up
inline constexpr Rc otherDrive{3008};            // the drive is another name of one
inline constexpr Rc notClusterDrive{3018};       // while only disks of the cluster are backed up
inline constexpr Rc notClusterVolume{3019};
inline constexpr Rc clusterDrive{3020};          // which goes by the cluster's name
inline constexpr Rc clusterVolume{3021};
inline constexpr Rc remoteInCluster{3024};
inline constexpr Rc witnessDisk{3025};
inline constexpr Rc mayNotActFor{5702};          // this node for the one whose file spaces are meant
inline constexpr Rc fileSpaceReadOnly{6700};     // on the server that took over
inline constexpr Rc fileSpaceWaits{6702};        // until the server that took over accepts data
}  // namespace zar::rc
// clang-format on
