// The option set that a server defines for a node. A session asks for it after the
// sign-on and applies it to its options:
//
//     std::vector<ServerOption> items;
//     for each response: if (const Rc rc = optGetSenItems(charSet, optData, items); rc.failed()) ...
//     optionSet->change([&](clientOptions& options) { optApplyServerOptions(options, items); ... });
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/text/bytes.h"
#include "options/table/option_engine.h"
#include "settings/current_options.h"

namespace zar {

struct ServerOption {
    OptionId id;
    bool force = false;  // also over what this machine has set
    std::u16string value;
};

// The items of one response (optData of OptQryResp). rc::outOfSequence for malformed data: what came before
// it stands. A value that is too long is left out.
Rc optGetSenItems(std::uint8_t charSet, ByteView optData, std::vector<ServerOption>& items);
// The server's side. False when the item does not fit.
bool optPutSenItem(ByteWriter& optData, const ServerOption& item);

// Whether commands of the server run here, and what else acts here counts: it must surely be the server.
// Others' options have this bit in their source, beside those of optionSource.
enum class ServerCommands : bool { refused, taken };
inline constexpr std::uint16_t unprovenServer = 0x4000;

// Takes the statements of the server's former set away and applies the new set. An item
// that fails is reported; the others count. What the client enciphers stays enciphered.
void optApplyServerOptions(clientOptions& options, std::span<const ServerOption> items,
                           ServerCommands commands = ServerCommands::taken);

// rc::serverOptionRefused for what a server may not set, rc::localValueWins where a local value has
// precedence, rc::optionInvalid, or what the option itself answers.
Rc optApplyServerOption(OptionInput& input, const ServerOption& item,
                        ServerCommands commands = ServerCommands::taken);

// Transactions above 2 GB are for servers that can take them; for others message 1998
// tells of the new limit.
void optLimitTxnBytes(clientOptions& options);

// --- A session that acts for another node ---
// What the options were before it began is a version of them, kept while it lasts.

Options ouCloneOptions(const OptionSet& options);
void ouResetOptions(OptionSet& options, const Options& saved);  // null changes nothing

}  // namespace zar
