// Questions that components ask of the statements about one object: is this file
// compressed, which options hold for this volume, is this system service left out. The
// statement that was read last answers. Nothing here locks or changes a list.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "options/statements/include_exclude.h"

namespace zar {

// What a statement must say beside its pattern: IEOBJTYPE of a deduplication statement,
// or 1 for KEEPSQLLOG of INCLUDE.VMKRVVSS.
using IeSubType = std::uint8_t;

bool mxIsOfServer(const ieEntry& entry);

// Whether the object is included or excluded; nothing when no statement speaks of it. What the client's own
// statements encipher, those of a server can't exclude from that.
std::optional<IeMode> mxMatchOptionList(const ieListAnchor& anchor, std::u16string_view name, IeKind kind,
                                        MatchCase rule, IeSubType subType = 0);

// Whether any file is to be enciphered.
bool mxEnciphersSome(const ieListAnchor& anchor);

// The statement that applies to a name, a part of the lists; null without one. `mode` asks
// for one of the two.
const ieEntry* mxFindOptionEntry(const ieListAnchor& anchor, std::u16string_view name, IeKind kind,
                                 MatchCase rule, std::optional<IeMode> mode = std::nullopt);
// All of them, the one that decides first: a virtual machine has several disks.
std::vector<const ieEntry*> mxFindOptionEntries(const ieListAnchor& anchor, std::u16string_view name,
                                                IeKind kind, MatchCase rule,
                                                std::optional<IeMode> mode = std::nullopt);

// EXCLUDE.SYSTEMSERVICE, by the writer's name.
bool mxIsNameExcluded(const ieListAnchor& anchor, std::u16string_view name);
bool mxIsSysObjExcluded(const ieListAnchor& anchor, std::uint32_t systemObject);
bool mxMatchAuxDirList(const ieListAnchor& anchor, std::u16string_view name, MatchCase rule);
// EXCLUDE.FS, by any name that the file space has: "E:", "\\pc1\e$".
bool mxIsFsExcluded(const ieListAnchor& anchor, std::u16string_view fs);
// "name1,name2,": the services that EXCLUDE.VMSYSTEMSERVICE names.
std::u16string mxGetVmSysServiceExcludes(const ieListAnchor& anchor);

// Statements for files and directories: whether they count for an operation.
enum class OperationKind : std::uint32_t;
bool mxFuncAppliesTo(OperationKind operation, IeKind kind);

}  // namespace zar
