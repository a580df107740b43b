/*
 * Prints the list of loaded plugins, with more about each under DETAIL; without a plugin table it
 * says an empty text and still succeeds.
 */
#include "base/current.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "system/plugins/plugins.h"

namespace zar {

Rc queryPlugins(Client&, Console& console, const CommandLine& line) {
    std::u16string text;
    if (const PluginTable* const table = current<PluginTable>())
        text = piListPlugins(*table, line.options.has(u"DETAIL"));
    while (text.ends_with(u'\n')) text.pop_back();
    console.say(text);
    return {};
}

}  // namespace zar
