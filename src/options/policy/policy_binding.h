// Binding decides for each object whether the include and exclude statements let it
// through, and which management class and copy group it gets. The answers go into its
// attribute record. Nothing here locks or changes the rules; any number of threads bind.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "object/attributes.h"
#include "options/policy/operation_kind.h"
#include "options/policy/policy_object.h"

namespace zar {

// attrib_t::flags & attribFlag::decision
enum class Decision : std::uint8_t {
    excluded = 0,
    included = 1,       // by a statement
    byDefault = 2,      // no statement applies
    notExcluded = 3,    // a directory
    excludedBySpm = 4,  // space management's own statement
};
Decision pbDecision(const attrib_t& attrib);
constexpr bool isExcluded(Decision decision) {
    return (static_cast<unsigned>(decision) & 3) == 0;
}

// An excluding statement counts as none for some callers.
enum class Excludes : std::uint8_t { obey, bypass };

// `systemObject` are bits of systemObject (system/paths/system_state_names.h), 0 for files.
void pbFileBind(const BindRules& rules, std::u16string_view name, attrib_t& attrib, OperationKind kind,
                std::uint32_t systemObject = 0, Excludes excludes = Excludes::obey);
// A directory that a scan found, EXCLUDE.DIR included.
void pbDirEntryBind(const BindRules& rules, std::u16string_view name, attrib_t& attrib, OperationKind kind,
                    std::uint32_t systemObject = 0);
// A directory, without a look at the statements.
void pbBindDefaultMC(const BindRules& rules, attrib_t& attrib, OperationKind kind);

// The source of the EXCLUDE.DIR statement that keeps a directory out; nothing when none does.
std::optional<std::uint32_t> fioCheckDirEclude(const BindRules& rules, std::u16string_view directory,
                                               std::uint32_t systemObject = 0);

// Excluded, or bound to a class without the copy group that the operation needs.
bool pbIsObjExcluded(const attrib_t& attrib, OperationKind kind);

// The statement that decides, for people to read; nothing when none does.
struct DecidingStatement {
    std::u16string text;  // EXCLUDE.FILE "C:\dir\*"
    std::uint32_t sourceId = 0;
    std::uint16_t sourceBits = 0;  // both as in its entry
};
std::optional<DecidingStatement> pbGetIEFilePattern(const BindRules& rules, std::u16string_view name,
                                                    OperationKind kind, std::uint16_t type);
std::optional<DecidingStatement> pbGetIEDirPattern(const BindRules& rules, std::u16string_view name);
// Who leaves out a folder leaves out what is below it: the statement that does so to a file, or to a folder.
std::optional<DecidingStatement> pbStatementExcluding(const BindRules& rules, std::u16string path,
                                                      OperationKind kind);
std::optional<DecidingStatement> pbStatementExcludingDir(const BindRules& rules, std::u16string path);

}  // namespace zar
