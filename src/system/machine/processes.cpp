#include "system/machine/processes.h"

#include <array>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/processes/process.h"
#include "platform/processes/services.h"
#include "platform/table.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr DWORD processQuery = 0x0400 | 0x0010;
constexpr DWORD allServiceAccess = 0xF003F;

std::u16string programOf(DWORD id) {
    const HANDLE process = OpenProcess(processQuery, false, id);
    if (!process) return {};
    HANDLE module = nullptr;
    DWORD needed = 0;
    std::array<WCHAR, 260> name{};
    if (EnumProcessModules(process, &module, sizeof module, &needed))
        GetModuleBaseNameW(process, module, name.data(), name.size());
    CloseHandle(process);
    return name.data();
}

}  // namespace

bool psIsProcessAlive(std::uint32_t id) {
    const HANDLE process = OpenProcess(processQuery, true, id);
    if (!process) return false;
    DWORD code = 0;
    const bool known = GetExitCodeProcess(process, &code);
    CloseHandle(process);
    return !known || code == STILL_ACTIVE;
}

bool psIsProcessRunningByName(std::u16string_view name) {
    std::vector<DWORD> ids(1024);
    DWORD used = 0;
    while (true) {
        const DWORD room = static_cast<DWORD>(ids.size() * sizeof(DWORD));
        if (!EnumProcesses(ids.data(), room, &used)) return false;
        if (used < room) break;
        ids.resize(ids.size() * 2);
    }
    ids.resize(used / sizeof(DWORD));
    for (const DWORD id : ids)
        if (programOf(id) == name) return true;
    return false;
}

Rc psCheckServiceStatus(std::u16string_view service, std::string_view& state) {
    state = "Unknown";
    if (service.empty()) return rc::invalidParameter;
    const SC_HANDLE manager = OpenSCManagerW(nullptr, nullptr, allServiceAccess);
    if (!manager) return rc::serviceUnreadable;
    const SC_HANDLE handle = OpenServiceW(manager, std::u16string(service).c_str(), allServiceAccess);
    const DWORD error = handle ? ERROR_SUCCESS : GetLastError();
    SERVICE_STATUS status{};
    const bool known = handle && QueryServiceStatus(handle, &status);
    if (handle) CloseServiceHandle(handle);
    CloseServiceHandle(manager);
    if (!known) {
        ZAR_TRACE(TR_VMRESTFILE, "service '%s' can't be asked, error %u\n", service, error);
        const bool noSuchService = error == ERROR_SERVICE_DOES_NOT_EXIST || error == ERROR_INVALID_NAME;
        return noSuchService ? rc::serviceUnknown : rc::serviceUnreadable;
    }
    static constexpr std::pair<DWORD, const char*> states[] = {
        {SERVICE_START_PENDING, "Starting"},   {SERVICE_RUNNING, "Running"},
        {SERVICE_CONTINUE_PENDING, "Running"}, {SERVICE_STOPPED, "Stopped"},
        {SERVICE_STOP_PENDING, "Stopped"},     {SERVICE_PAUSED, "Paused"},
        {SERVICE_PAUSE_PENDING, "Paused"}};
    state = valueIn(states, status.dwCurrentState, "Unknown");
    return state == "Starting" || state == "Running" ? rc::success : rc::serviceStopped;
}

}  // namespace zar
