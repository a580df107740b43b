// Which writers and components take part, and where those of the system state stand in its tree:
// "Top\SystemState", below it "Bootable" and the services.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "platform/snapshots/shadow_copies.h"
#include "vss/component_record.h"

namespace zar {

enum class WriterPass : std::uint8_t { excludes = 1, gathering = 2, restore = 3 };

struct WriterQuestion {
    WriterPass pass = WriterPass::gathering;
    std::u16string_view writer;
    VSS_USAGE_TYPE usage = VSS_UT_UNDEFINED;
    const VSS_COMPONENTINFO* component = nullptr;  // null: about the writer as a whole
    std::u16string_view logicalPath = {};          // of a component that is restored
    VssBackupType backupType = VssBackupType::full;
    bool ignoreExcludeOptions = false;
};
bool bSkipVssWriter(const WriterQuestion& question);
// By a test flag, which leaves our own test writers.
bool vssIsFilteredOut(std::u16string_view writer, VSS_USAGE_TYPE usage);
bool bSkipVssWritersComponent(WriterPass pass, VssBackupType type, std::u16string_view writer,
                              const VSS_COMPONENTINFO& component);

// "KRVSqlTest" is listed as "SqlTest" while the test flag VSSFILTERWRITER asks for that.
// Whether a backup of this type leaves a file as the one before has it.
bool bSkipWritersFile(VssBackupType type, std::uint32_t backupTypes);

std::u16string changeKRVTestWriterName(std::u16string_view name);

// Whether a gathered component answers what a request names.
struct ComponentRequest {
    VSS_USAGE_TYPE usage = VSS_UT_UNDEFINED;
    std::u16string writer, component, logicalPath, tag;

    std::u16string text() const;  // "3|SQLite|orders.db|NULL"
    // From such a text, which may have a tag at its end. rc::invalidParameter when one of the four is
    // missing.
    Rc read(std::u16string_view text);
};
bool KRVVSSRequestMatch(const ComponentRequest& request, const vssCompInfo& component);

// The place of a component in the tree of the system state, by its number within its writer.
struct SystemStatePlace {
    VSS_USAGE_TYPE usage;
    std::u16string logicalPath;
    std::uint8_t level;
    bool selectableForRestore;
};
SystemStatePlace systemStatePlace(VSS_USAGE_TYPE usage, std::size_t index, std::u16string_view writer);

vssCompInfo CreateSystemStateComponent();
vssCompInfo CreateBootableSystemComponent();

// Whose a component is: an instance of a database server, a machine.
std::u16string getCompServerName(std::u16string_view writer, std::u16string_view logicalPath);

// Without what differs from server to server. rc::invalidParameter for an empty path.
Rc ProcessExchangeFullPath(std::u16string& path);
Rc ProcessSqlFullPath(std::u16string& path);

}  // namespace zar
