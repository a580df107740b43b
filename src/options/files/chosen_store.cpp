#include "options/files/chosen_store.h"

#include "options/table/option_row.h"
#include "platform/network/sockets.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {

void optChooseStore(clientOptions& options) {
    const auto setBy = [&](OptionId id) { return options.setBy[static_cast<std::size_t>(id)]; };
    const auto typed = [&](OptionId id) { return (setBy(id) & optionSource::application) != 0; };
    const bool isFolder = typed(OptionId::storage) && !typed(OptionId::tcpServerAddress);
    if (isFolder) options.tcpServerAddress.clear();
    // These ways lead to a server on this computer, which needs no address.
    const bool isHere = (options.commMethod == CommMethod::sharedMem && setBy(OptionId::shmPort) != 0) ||
                        (options.commMethod == CommMethod::namedPipes && setBy(OptionId::namedPipeName) != 0);
    if (isHere && !isFolder && options.tcpServerAddress.empty()) options.tcpServerAddress = u"localhost";
    if (options.tcpServerAddress.empty()) {
        options.commMethod = CommMethod::tsMem;
        options.password.clear();  // that of a server elsewhere; the own one has a secret of its own
    } else if (setBy(OptionId::ssl) == 0) {
        // What leaves this machine is nobody else's to read.
        options.ssl = !winsock::isLoopback(toUtf8(options.tcpServerAddress));
    }
}

}  // namespace zar
