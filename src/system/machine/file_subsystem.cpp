#include "system/machine/file_subsystem.h"

#include <array>

#include "base/current.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/files/files.h"
#include "platform/system_info.h"

namespace zar {
namespace {

// COM as the shadow-copy interfaces need it: many threads, packets enciphered, the
// caller's identity lent.
using CoInitializeEx = std::int32_t(void* reserved, std::uint32_t model);
using CoInitializeSecurity = std::int32_t(void* descriptor, std::int32_t services, void* serviceList,
                                          void* reserved, std::uint32_t authentication,
                                          std::uint32_t impersonation, void* authenticationList,
                                          std::uint32_t capabilities, void* reserved3);
using CoUninitialize = void();
constexpr std::uint32_t multithreaded = 0;
constexpr std::uint32_t packetPrivacy = 6;
constexpr std::uint32_t impersonate = 3;
constexpr std::uint32_t staticCloaking = 0x20;

bool startCom(const SystemLibraries& libraries) {
    auto* initialize = libraries.function<CoInitializeEx>(SystemLibrary::com, "CoInitializeEx");
    std::int32_t answer = initialize(nullptr, multithreaded);
    ZAR_TRACE(TR_GENERAL, "CoInitializeEx() rc=%X\n", answer);
    if (answer < 0) return false;
    auto* secure = libraries.function<CoInitializeSecurity>(SystemLibrary::com, "CoInitializeSecurity");
    answer =
        secure(nullptr, -1, nullptr, nullptr, packetPrivacy, impersonate, nullptr, staticCloaking, nullptr);
    ZAR_TRACE(TR_GENERAL, "CoInitializeSecurity() rc=%X\n", answer);
    return true;
}

char16_t driveOfSystemDirectory() {
    std::array<WCHAR, MAX_PATH> path{};
    return GetSystemDirectoryW(path.data(), path.size()) ? CharToUpper(path[0]) : u'C';
}

}  // namespace

FileSubsystem::~FileSubsystem() {
    if (comStarted_) libraries.function<CoUninitialize>(SystemLibrary::com, "CoUninitialize")();
}

Rc FileSubsystem::init() {
    Rc result;
    if (!initialised_) {
        for (std::size_t i = 0; i < systemLibraries; ++i) {
            const auto library = static_cast<SystemLibrary>(i);
            // The interfaces of shadow copies are COM's.
            if (library == SystemLibrary::shadowCopy && !libraries.isLoaded(SystemLibrary::com)) continue;
            const Rc rc = libraries.load(library);
            if (library == SystemLibrary::directoryService && rc.failed()) {
                startupErrorText = SystemLibraries::fileName(library);
                startupError = rc;
            }
            if (library == SystemLibrary::com && rc.ok()) comStarted_ = startCom(libraries);
            if (library == SystemLibrary::versions) result = rc;
        }
        temporaryDirectory = zar::temporaryDirectory();
        initialised_ = result.ok();
    }
    refresh();
    return result;
}

void FileSubsystem::refresh() {
    if (testFlag(TEST_NTBACKUPFORMAT)) ntBackupFormat = true;
    systemDrive = driveOfSystemDirectory();
    bootDrive = u'C';
    backupFlag = 0;
}

const FileSubsystem& getFileSubsystemInfoHandle() {
    return currentOrFresh<FileSubsystem>();
}

bool psGetCaseSensitiveAware() {
    return getFileSubsystemInfoHandle().caseSensitiveAware;
}
void psSetCaseSensitiveAware(bool on) {
    if (FileSubsystem* present = current<FileSubsystem>()) present->caseSensitiveAware = on;
}
void psSetFsInfoBackupFlag(std::uint32_t value) {
    if (FileSubsystem* present = current<FileSubsystem>()) present->backupFlag = value;
}

char16_t psGetSystemDriveLetter() {
    return driveOfSystemDirectory();
}

}  // namespace zar
