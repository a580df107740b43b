/*
 * Gives plug-ins a table of plain functions and passes their calls to the PluginServer that serves
 * the current thread. ServesPlugin sets that server for the length of a scope; store, fetch and
 * list reach it through served, which turns its Rc into the 16 bits a plug-in reads. The functions
 * for paths, codes and the log do not look at the server.
 */
#include "image/plugin_server.h"

#include <cstring>
#include <new>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/win32_rc.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "system/codes.h"

namespace zar {
namespace {

thread_local PluginServer* server = nullptr;

std::int16_t served(auto work) {
    // Outside a ServesPlugin scope there is nobody to ask, so the plug-in gets a code instead of a
    // null access.
    if (!server) return static_cast<std::int16_t>(rc::systemError.number());
    try {
        return static_cast<std::int16_t>(work(*server).number());
    } catch (const std::bad_alloc&) {
        return static_cast<std::int16_t>(rc::noMemory.number());
    }
}

std::int16_t store(const PluginSource* source) {
    return served([&](PluginServer& server) { return server.store(*source); });
}
std::int16_t fetch(std::uint64_t id, const PluginTarget* target) {
    return served([&](PluginServer& server) { return server.fetch(id, *target); });
}
std::int16_t list(std::uint8_t state, void* context, void (*take)(void*, const PluginObject*)) {
    return served([&](PluginServer& server) {
        return server.list(state, [&](const PluginObject& object) { take(context, &object); });
    });
}
std::int16_t pathOf(const char16_t* name, char* room, std::size_t size) {
    const LinuxPath path(name);
    if (path.error()) return static_cast<std::int16_t>(TransWin32Err(path.error()).number());
    // The closing zero needs a place too: 9 characters want a size of 10. A size of 0 is refused
    // here, before size - 1 could wrap.
    if (path.view().size() >= size) return static_cast<std::int16_t>(rc::pathTooLong.number());
    room[path.view().copy(room, size - 1)] = 0;
    return 0;
}
std::int16_t codeOf(std::uint32_t error) {
    return static_cast<std::int16_t>(TransWin32Err(error).number());
}

std::int16_t stateFolder(char* room, std::size_t size) {
    const std::string folder = homeDirectory() + "/vm";
    if (folder.size() >= size) return static_cast<std::int16_t>(rc::pathTooLong.number());
    room[folder.copy(room, size - 1)] = 0;
    return 0;
}
void log(const char* text) {
    (void)errorLogWrite(toUtf16(text));
}

}  // namespace

ServesPlugin::ServesPlugin(PluginServer& now) : before_(server) {
    server = &now;
}
ServesPlugin::~ServesPlugin() {
    server = before_;
}

const ClientUtil& clientUtil() {
    // The table stops at version 2: the later pointers, whileQuiet and wroteTo, are null.
    static constexpr ClientUtil table{2, store, fetch, list, pathOf, codeOf, stateFolder, log};
    return table;
}

}  // namespace zar
