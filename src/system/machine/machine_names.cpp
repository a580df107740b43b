#include "system/machine/machine_names.h"

#include "base/text/strings.h"
#include "platform/system_info.h"

namespace zar {

std::u16string lowerComputerName() {
    std::u16string name = computerName();
    StrLwr(name);
    return name;
}

bool namesThisComputer(std::u16string_view server) {
    if (server.empty()) return false;
    if (StriCmp(server, computerName()) == 0) return true;
    WCHAR name[256];
    DWORD size = 256;
    return GetComputerNameExW(ComputerNamePhysicalDnsFullyQualified, name, &size) &&
           StriCmp(server, std::u16string_view(name, size)) == 0;
}

}  // namespace zar
