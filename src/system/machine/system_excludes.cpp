/*
 * Builds the exclude statements that the engine adds by itself and translates the registry's
 * FilesNotToBackup entries into the same form. psGetSystemExcludeList appends to the caller's list
 * source by source, some of them switched by test flags. If the registry key can't be opened,
 * other than for being absent, it returns at once and the sources after it are left out; a failure
 * to list the event logs is merely traced. Writers' exclusions and event logs come from the
 * current SystemExclusions object and are skipped when there is none.
 */
#include "system/machine/system_excludes.h"

#include <array>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"
#include "system/codes.h"

namespace zar {
namespace {

using Statements = std::vector<std::u16string>;

// The pattern goes between the quotes unchanged, so it must not contain a quote itself.
void add(Statements& statements, std::u16string_view keyword, std::u16string_view pattern) {
    statements.push_back(std::u16string(keyword).append(u" \"").append(pattern).append(u"\""));
}

std::u16string systemDirectory() {
    std::array<WCHAR, MAX_PATH> directory{};
    GetSystemDirectoryW(directory.data(), directory.size());
    return std::u16string(fieldText(directory));
}

// Gives 23 statements: lpt and com with the digits 1 to 9 make 18, and five names have no number.
// The first one is EXCLUDE "*:\...\lpt1".
void addReservedNames(Statements& statements) {
    for (char16_t number = u'1'; number <= u'9'; ++number)
        for (const char16_t* device : {u"lpt", u"com"})
            add(statements, u"EXCLUDE", std::u16string(u"*:\\...\\").append(device) + number);
    for (const char16_t* device : {u"con", u"aux", u"prn", u"nul", u"clock$"})
        add(statements, u"EXCLUDE", std::u16string(u"*:\\...\\").append(device));
}

// The lists of files that the system's components keep for backup programs.
Rc addFilesNotToBackup(Statements& statements) {
    constexpr std::u16string_view path =
        u"SYSTEM\\CurrentControlSet\\Control\\BackupRestore\\FilesNotToBackup";
    const RegKey key(HKEY_LOCAL_MACHINE, path);
    DWORD error = key.error();
    if (!key.get()) {
        ZAR_TRACE(TR_INCLEXCL, "psGetSystemExcludeList: no FilesNotToBackup, rc = %u\n", error);
        // A system without this key is normal and simply adds nothing. The failures below are
        // passed on by psGetSystemExcludeList and end the whole list.
        if (error == ERROR_FILE_NOT_FOUND) return {};
        if (error == ERROR_BADDB) return rc::registryDamaged;
        nlPrintf(1009, formatText(u"FilesNotToBackup: RegOpenKeyEx = %u", error));
        return rc::invalidParameter;
    }
    std::vector<RegValueNode> values;
    const bool loaded = RegLoadValueNode(key.get(), values);
    error = loaded ? ERROR_SUCCESS : GetLastError();
    // A failed read is reported but isn't fatal: whatever has arrived in values is still
    // translated, and the function returns success.
    if (!loaded) nlPrintf(1009, formatText(u"HKEY_LOCAL_MACHINE\\%s. RC = %u", path, error));
    for (const RegValueNode& value : values) {
        if (value.type != REG_MULTI_SZ) {
            ZAR_TRACE(TR_INCLEXCL, "FilesNotToBackup: data type %u of '%s' is not supported\n", value.type,
                      value.name);
            continue;
        }
        for (const std::u16string& entry : value.texts()) {
            std::u16string statement;
            // A bad entry costs itself alone: message 1009 names it, and the next entry is still
            // taken.
            if (const Rc rc = psFilesNotToBackupToExclude(entry, statement); rc.ok())
                statements.push_back(std::move(statement));
            else
                nlPrintf(1009, formatText(u"HKEY_LOCAL_MACHINE\\%s\\%s = '%s'. RC = %d", path, value.name,
                                          entry, rc));
        }
    }
    return {};
}

void addRemovableStorage(Statements& statements) {
    const auto data =
        registryText(HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Control\\NTMS", u"NtmsData");
    // The registry value replaces just the parent directory; \NtmsData\...\* is appended either
    // way. Without the value this gives, for example, C:\Windows\System32\NtmsData\...\*.
    add(statements, u"EXCLUDE", data.value_or(systemDirectory()) + u"\\NtmsData\\...\\*");
}

void addEventLogs(Statements& statements, SystemExclusions& exclusions) {
    std::vector<std::u16string> files;
    if (const Rc rc = exclusions.eventLogFiles(files); rc.failed()) {
        ZAR_TRACE(TR_INCLEXCL, "makeEventLogFilesList() failed with rc = %d\n", rc);
        return;
    }
    for (const std::u16string& file : files) add(statements, u"EXCLUDE", file);
}

}  // namespace

Rc psGetSystemExcludeList(Statements& statements) {
    SystemExclusions* exclusions = current<SystemExclusions>();
    if (testFlag(TEST_RESERVEDFILENAMESBACKUP)) addReservedNames(statements);
    if (exclusions)
        for (const auto& exclusion : exclusions->writerExclusions())
            add(statements, exclusion.directory ? u"EXCLUDE.DIR" : u"EXCLUDE", exclusion.name);
    if (const Rc rc = addFilesNotToBackup(statements); rc.failed()) return rc;
    addRemovableStorage(statements);
    if (exclusions && !testFlag(TEST_ENABLEFORMEREVENTENUM)) addEventLogs(statements, *exclusions);
    // Every work file is named once under each keyword, which makes four statements.
    for (const char16_t* workFile : {u"\\zarrecon.bin", u"\\zarthreshmig.bin"})
        for (const char16_t* keyword : {u"EXCLUDE", u"EXCLUDE.ARCHIVE"}) add(statements, keyword, workFile);
    add(statements, u"EXCLUDE.DIR", systemDirectory() + u"\\LogFiles\\WMI\\RtBackup");
    if (!testFlag(TEST_INCLUDESYNCSHARESTATE)) add(statements, u"EXCLUDE.DIR", u"*:\\SyncShareState");
    return {};
}

// Translates one entry and sets statement on success alone; after a refusal it is unchanged. For
// "C:\dir\* /s" the last backslash is at index 6; cutting " /s" leaves "C:\dir\*", and inserting
// "\..." at 6 gives "C:\dir\...\*".
Rc psFilesNotToBackupToExclude(std::u16string_view entry, std::u16string& statement) {
    constexpr std::u16string_view withSubdirectories = u" /s";
    // A quote inside the entry would end the quoted pattern of the statement too early.
    if (entry.empty() || entry.find(u'"') != npos) return rc::invalidParameter;
    std::u16string pattern(entry);
    if (pattern.ends_with(u"/s")) {
        const std::size_t name = pattern.rfind(u'\\');
        // "x /s" has no backslash before which the subdirectories could be inserted, and "\/s"
        // lacks the blank before the switch; both are refused.
        if (name == npos || !pattern.ends_with(withSubdirectories)) return rc::invalidParameter;
        pattern.resize(pattern.size() - withSubdirectories.size());
        pattern.insert(name, u"\\...");
    }
    // An entry without a drive applies to all of them: "\dir" becomes "*:\dir". This has to come
    // after the insertion above, because it shifts the index held in name.
    if (pattern.starts_with(u'\\')) pattern.insert(0, u"*:");
    statement = u"EXCLUDE \"" + pattern + u'"';
    return {};
}

}  // namespace zar
