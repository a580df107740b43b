// What the engine learned about storage and system components when it started: which
// system libraries are there, where temporary files go, which drives the system uses.
//
// The engine holds one (Present<FileSubsystem>) from start to stop. What it knows of
// the cluster stands in cluster.h, of system objects in system_objects.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "base/rc.h"
#include "system/machine/system_libraries.h"

namespace zar {

class FileSubsystem : NoCopy {
public:
    ~FileSubsystem();

    // The first call loads the libraries; each one refreshes what may change with a run. rc::libraryMissing
    // and rc::functionMissing when "Version.dll" is missing or incomplete.
    Rc init();
    void refresh();

    SystemLibraries libraries;

    // The library without which the engine does not start, and how its loading failed.
    std::u16string startupErrorText;
    Rc startupError;

    std::u16string temporaryDirectory;  // ends in a backslash
    char16_t systemDrive = u'C';
    char16_t bootDrive = u'C';

    bool ntBackupFormat = false;                  // the test flag NTBACKUPFORMAT
    std::atomic<bool> caseSensitiveAware{false};  // the option of that name
    std::atomic<std::uint32_t> backupFlag{0};     // of the backup that is prepared

private:
    bool initialised_ = false;
    bool comStarted_ = false;
};

// The block in place. Without an engine it is an empty one: nothing is loaded.
const FileSubsystem& getFileSubsystemInfoHandle();

bool psGetCaseSensitiveAware();
void psSetCaseSensitiveAware(bool on);
void psSetFsInfoBackupFlag(std::uint32_t value);

char16_t psGetSystemDriveLetter();  // upper case

}  // namespace zar
