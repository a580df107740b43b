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
    if (typed(OptionId::storage) && !typed(OptionId::tcpServerAddress)) options.tcpServerAddress.clear();
    if (options.tcpServerAddress.empty()) {
        options.commMethod = CommMethod::tsMem;
        options.password.clear();  // that of a server elsewhere; the own one has a secret of its own
    } else if (setBy(OptionId::ssl) == 0) {
        // What leaves this machine is nobody else's to read.
        options.ssl = !winsock::isLoopback(toUtf8(options.tcpServerAddress));
    }
}

}  // namespace zar
