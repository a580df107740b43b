#include "platform/management/management.h"

#include <unistd.h>

#include "platform/current.h"
#include "platform/system_info.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"

namespace zar {

const ManagementValue* ManagementObject::find(std::u16string_view property) const {
    const auto found = properties.find(property);
    return found == properties.end() ? nullptr : &found->second;
}

void ManagementServices::offer(std::u16string name, Open open) {
    const std::lock_guard lock(mutex_);
    offered_[folded(name)] = std::move(open);
}

HRESULT ManagementServices::connect(std::u16string_view name,
                                    std::shared_ptr<ManagementNamespace>& opened) const {
    Open open;
    {
        const std::lock_guard lock(mutex_);
        const auto found = offered_.find(folded(name));
        if (found == offered_.end()) return WBEM_E_INVALID_NAMESPACE;
        open = found->second;
    }
    return open(opened);
}

HRESULT connectManagement(std::u16string_view path, std::shared_ptr<ManagementNamespace>& opened) {
    if (path.starts_with(u"\\\\")) {
        path.remove_prefix(2);
        const std::u16string server = folded(takePart(path, u'\\'));
        if (server != u"." && server != folded(computerName())) return RPC_S_SERVER_UNAVAILABLE;
    }
    const ManagementServices* const services = current<ManagementServices>();
    return services ? services->connect(path, opened) : WBEM_E_INVALID_NAMESPACE;
}

std::uint64_t physicalMemory() {
    return static_cast<std::uint64_t>(sysconf(_SC_PHYS_PAGES)) *
           static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

}  // namespace zar
