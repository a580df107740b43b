/*
 * Prepares what a plug-in is told at its start and answers the calls it makes back. OptionString
 * collects options as text, beginWith creates the first plug-in of a type and logs a failure, and
 * clientUtil hands out the function table. Calls that need a PluginServer find it in a
 * thread-local pointer, which ServesPlugin sets and restores, so store, fetch and list answer an
 * error outside such a scope.
 */
#include "image/plugin_start.h"

#include <cstring>
#include <new>
#include <source_location>
#include <utility>

#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/win32_rc.h"
#include "image/volume_snapshot.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// Plug-ins take them apart as command lines are taken apart.
bool needsQuotes(std::u16string_view value) {
    return value.find_first_of(u" \"") != value.npos;
}

std::string_view nameOf(PluginType type) {
    return type == PluginType::nas         ? "new_NasObject"
           : type == PluginType::groupware ? "new_TqkObject"
                                           : "new_ImageObject";
}

// The default for `where` is evaluated at the call, so the log names the caller's file and line
// and not this function's.
void logFailure(PluginType type, std::string_view what, Rc rc,
                std::source_location where = std::source_location::current()) {
    (void)errorLogWrite(nlMsgTextW(5250, nameOf(type), what, rc, where.file_name(), where.line()));
}

thread_local PluginServer* server = nullptr;

std::int16_t served(auto work) {
    if (!server) return static_cast<std::int16_t>(rc::systemError.number());
    // A plug-in expects a code, so a failed allocation becomes rc::noMemory here and does not
    // travel through the plug-in's frames.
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
std::int16_t quietly(const char16_t* before, const char16_t* after, void* context,
                     std::int16_t (*work)(void* context)) {
    // The 16 bits of work become an Rc, so that whileQuiet can pass on its outcome; the final code
    // is narrowed again for the plug-in.
    const Rc rc = whileQuiet({before, after}, [&] { return Rc(work(context)); });
    return static_cast<std::int16_t>(rc.number());
}
void wroteTo(int file) {
    // Takes over the descriptor before looking for a server, so it has an owner even when nobody
    // is serving this thread.
    Descriptor written(file);
    if (server) server->wroteTo(std::move(written));
}

}  // namespace

// Adding a=1 and then b=2 gives "-a=1 -b=2". The value goes in as it stands; one with blanks or
// quotes belongs in addQuoted.
void OptionString::add(std::u16string_view name, std::u16string_view value) {
    ((text_ += text_.empty() ? u"-" : u" -") += name) += u'=';
    text_ += value;
}

void OptionString::addQuoted(std::u16string_view name, std::u16string_view value) {
    std::u16string quoted = u"\"";
    for (const char16_t c : value) {
        // A quote inside the value would end it early, and a lone backslash would escape what
        // follows, so both get a backslash in front.
        if (c == u'"' || c == u'\\') quoted += u'\\';
        quoted += c;
    }
    add(name, quoted += u'"');
}

void OptionString::addArguments() {
    const std::vector<std::string>& arguments = psGetSysInfo().arguments;
    // Argument 0 is the program itself.
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        const std::string_view argument = arguments[i];
        const std::size_t at = argument.find('=');
        // Splits at the first equals sign: in "-dir=a=b" it is at 4, so the name is the 3
        // characters "dir" and the value is "a=b". Arguments without a leading dash or an equals
        // sign are passed over.
        if (!argument.starts_with('-') || at == argument.npos) continue;
        const std::u16string name = toUtf16(argument.substr(1, at - 1)),
                             value = toUtf16(argument.substr(at + 1));
        needsQuotes(value) ? addQuoted(name, value) : add(name, value);
    }
}

OptionFiles optionFiles(const SessionObject& session) {
    const Options options = session.options();
    return {options->optionsFilePath, options->logDir, options->errorLogName};
}

std::unique_ptr<PiObj> beginWith(PluginType type, const void* in, void* out, Rc& rc) {
    PluginTable* const table = current<PluginTable>();
    // No current table counts as no plug-in of the type, so the test below covers both, and table
    // is not null after it.
    const std::vector<std::uint16_t> ids =
        table ? table->piFindPluginsByType(type) : std::vector<std::uint16_t>();
    if (ids.empty()) {
        rc = rc::pluginMissing;
        logFailure(type, "plugin could not be loaded. Plugin Library not found.", rc);
        return nullptr;
    }
    std::unique_ptr<PiObj> plugin = table->new_PiObj(ids.front(), in, out, rc);
    if (!plugin) logFailure(type, "plugin could not be initialized", rc);
    return plugin;
}

// Keeps the server that was there before, so scopes may nest on one thread. They have to end in
// reverse order, or the wrong server comes back.
ServesPlugin::ServesPlugin(PluginServer& now) : before_(server) {
    server = &now;
}
ServesPlugin::~ServesPlugin() {
    server = before_;
}

const ClientUtil& clientUtil() {
    // The order is that of the fields of ClientUtil. Version 4 promises plug-ins that all pointers
    // up to wroteTo are filled.
    static constexpr ClientUtil table{4,      store,       fetch, list,    pathOf,
                                      codeOf, stateFolder, log,   quietly, wroteTo};
    return table;
}

}  // namespace zar
