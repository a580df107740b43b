// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc outOfSequence{136};         // a verb that does not belong here, or a malformed one
inline constexpr Rc patternTooLong{146};        // compiled it takes more room than there is
inline constexpr Rc patternUnclosed{147};       // it ends within a class or behind "..."
inline constexpr Rc patternDirsOpen{148};       // no delimiter behind "..."
inline constexpr Rc twoBackupGroups{181};       // in one management class
inline constexpr Rc twoArchiveGroups{182};
inline constexpr Rc noDefaultClass{183};        // the policy set has none
inline constexpr Rc classUnknown{187};          // ARCHMC or BACKMC names no management class
inline constexpr Rc dirClassUnknown{189};       // DIRMC names no management class
inline constexpr Rc dirClassWithoutGroup{190};  // DIRMC names one without a backup copy group
inline constexpr Rc objectExcluded{196};        // by a statement
inline constexpr Rc optionQuote{402};           // unmatched quote in an option
inline constexpr Rc optionsFileMissing{406};
inline constexpr Rc nodeNameInvalid{407};       // characters that a node name cannot have
inline constexpr Rc nodeNameConflict{408};      // another node name is in force
inline constexpr Rc stanzaMissing{409};         // the system options file knows no such server
inline constexpr Rc stanzaExpected{410};        // only global options stand before the first server
inline constexpr Rc patternUnusable{411};       // of a statement: too long
inline constexpr Rc patternOpen{412};           // of a statement: a class or wildcard is not closed
inline constexpr Rc recallDaemons{413};         // the least number is above the greatest
inline constexpr Rc serverOptionRefused{417};   // the server may not set it
inline constexpr Rc localValueWins{418};        // over the server's
inline constexpr Rc inclExclFileMissing{420};
inline constexpr Rc nodeNameIsHost{421};        // a cluster node takes a name of its own
inline constexpr Rc errorLogConflict{424};      // a log wraps or is pruned, not both
inline constexpr Rc schedLogConflict{425};
inline constexpr Rc optionSource{429};          // the option may not come from here
inline constexpr Rc hsmLogConflict{441};
inline constexpr Rc optionsExclusive{448};      // they exclude each other
inline constexpr Rc notOffered{906};            // not on this platform
inline constexpr Rc serverLacksFunction{3030};
inline constexpr Rc kindNotSupported{4312};     // objects of this kind, on this node or in this operation
inline constexpr Rc notForProxy{5749};          // system objects, for another node
}  // namespace zar::rc
// clang-format on
