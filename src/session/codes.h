// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc sharedMemorySilent{-457};
inline constexpr Rc sharedMemoryUnmapped{-455};
inline constexpr Rc sharedMemoryNotMade{-454};
inline constexpr Rc sharedMemoryMissing{-453};
inline constexpr Rc sharedMemoryRefused{-451};
inline constexpr Rc serverSilent{-373};           // for longer than anybody waits
inline constexpr Rc serverUnproven{-372};         // it does not show that it knows the password
inline constexpr Rc tlsRequired{-371};            // the options ask for TLS, the connection has none
inline constexpr Rc certificateRefused{-370};
inline constexpr Rc certificateNamesOther{-369};  // it belongs to another server
inline constexpr Rc certificateUntrusted{-368};   // nobody in the key database signed it
inline constexpr Rc certificateExpired{-367};     // or is not valid yet
inline constexpr Rc tlsUnavailable{-366};
inline constexpr Rc certificateUnknown{-365};     // it signs itself and is not in the key database
inline constexpr Rc keyDatabaseUnreadable{-364};
inline constexpr Rc keyDatabaseMissing{-363};
inline constexpr Rc tlsFailed{-362};              // the handshake, for any other reason
inline constexpr Rc pipeBroken{-192};
inline constexpr Rc pipeTransferFailed{-191};
inline constexpr Rc pipeFailed{-190};
inline constexpr Rc commEnded{-72};               // the other end inside this process is gone
inline constexpr Rc commNotOpen{-71};
inline constexpr Rc commAborted{-58};             // by another thread
inline constexpr Rc serverNotResolved{-53};       // no address for the server's name
inline constexpr Rc nobodyConnected{-51};         // within the time to wait for it
inline constexpr Rc connectionClosed{-50};        // the peer closed the connection, or it failed
inline constexpr Rc serverAborted{1};             // a transaction, and gave no reason
inline constexpr Rc passwordAgainstRules{6};      // of the server: a new one
inline constexpr Rc passwordExpired{52};
inline constexpr Rc nodeUnknown{53};              // to the server
inline constexpr Rc serverTooOld{58};             // for what was asked
inline constexpr Rc userIdFailure{61};
inline constexpr Rc reconnectOrdered{69};         // by the server
inline constexpr Rc userIdRejected{71};
inline constexpr Rc userIdLocked{80};
inline constexpr Rc unknownCommMethod{156};
inline constexpr Rc notConfirmed{157};            // the server says that not all is safe so far
inline constexpr Rc noPolicySet{188};             // the server has none for the node
inline constexpr Rc writePending{221};            // the other end has yet to take what was written
inline constexpr Rc pipeTimedOut{222};
inline constexpr Rc crcMismatch{236};             // a verb was damaged on its way
inline constexpr Rc otherNodeWanted{307};         // by a server that calls for a schedule
inline constexpr Rc callerUnproven{309};          // a server called that asks for no password
inline constexpr Rc callerWantsPassword{310};     // a server called that asks for the password itself
inline constexpr Rc passwordExpires{443};         // soon; the sign-on has succeeded
inline constexpr Rc userIdLockedByDirectory{444};
inline constexpr Rc nodeLockedByDirectory{445};
inline constexpr Rc passwordStoreLocked{453};
inline constexpr Rc noRestart{500};               // of a lost communication: none wished, or none in time
inline constexpr Rc messageEmpty{616};
inline constexpr Rc eventTooLong{623};            // for the server; a shorter one went out
inline constexpr Rc signOnCancelled{940};
inline constexpr Rc agentAnswered{961};           // a storage agent in place of the server
inline constexpr Rc storedKindUnknown{4321};      // of passwords
inline constexpr Rc clusterNoProxy{5748};         // a cluster node acts for nobody
}  // namespace zar::rc
// clang-format on

namespace zar {
// Codes of -50 and below say that the connection failed, not that the server refused.
bool isCommFailure(Rc rc);
}  // namespace zar
