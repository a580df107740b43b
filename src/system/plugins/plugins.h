// Libraries that extend the engine: image devices, filers, snapshot providers. Each describes itself
// and has entry points of its type, which callers reach through an object of their own:
//
//     Rc rc;
//     auto plugin = table.new_PiObj(id, &input, &output, rc);
//     plugin->call<Start>(PluginSlot{5})(handle, &record);
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/processes/libraries.h"
#include "system/plugins/plugin_description.h"

namespace zar {

class SharedUtil;

enum class PluginType : std::uint8_t {
    any = 0,
    encryption = 4,  // hands out no objects
    image = 5,
    nas = 8,
    snapshot = 9,
    groupware = 11,
    relvex = 12,
    hardware = 13,  // copy services of storage systems
    hsm = 14,       // a space manager's
    vCloud = 15,
    vCloudSuite = 16,
};

struct PiAppInfo {
    std::uint32_t functionMap = 0;
    PluginType type = PluginType::any;
    std::array<std::uint16_t, 4> version{};
    std::u16string versionSuffix, name, libraryName, description, libraryPath;
    std::optional<PiSnapProviderInfo> provider;
};

struct PiObj {
    PiAppInfo info;
    std::array<FARPROC, 16> functions{};  // null for what the library lacks

    template <class Function>
    Function* function(std::size_t slot) const {
        return reinterpret_cast<Function*>(functions[slot]);
    }
};

class PluginTable : NoCopy {
public:
    PluginTable();
    ~PluginTable();  // ends those that were used

    // Those of the installation, by their names "pi*.dll".
    void piCreateTable();
    // Where they are looked for: nowhere but in the installation.
    static std::vector<std::u16string> psGetPluginDir();
    // How that went: 0, or what was missing, the folder or libraries in it.
    std::uint32_t scanStatus() const { return scanStatus_; }

    // False for a library that is missing or no plug-in.
    bool add(std::u16string_view library);

    // Ids in the order in which they were added.
    std::vector<std::uint16_t> piFindPluginsByType(PluginType type, std::uint32_t functions = 0) const;
    const PiAppInfo* piGetPluginInfo(std::uint16_t id) const;  // null for an unknown one

    // By the number of a plug-in's type: the level that a server must have for it, 255 where there is none.
    using LevelTable = std::array<std::uint8_t, 32>;
    LevelTable piGetListInfo() const;

    // Begins work with a plug-in. The records belong to its type. Null with rc::pluginMissing for an
    // unknown one, rc::pluginWithoutObjects for a type without objects, or the code of the plug-in.
    std::unique_ptr<PiObj> new_PiObj(std::uint16_t id, const void* input, void* output, Rc& rc);

    // What plug-ins call (shared_util.h), for the records with which they begin: client_util.cpp.
    const void* clientUtil();

private:
    struct Entry {
        std::uint16_t id = 0;
        PiAppInfo info;
        std::array<FARPROC, 16> functions{};
        bool initialised = false;
    };
    const Entry* find(std::uint16_t id) const;
    std::uint32_t scanStatus_ = 0;
    std::once_flag servicesMade_;
    std::unique_ptr<SharedUtil> services_;  // for the first plug-in
    std::mutex mutex_;                      // guards the beginning of work
    std::vector<std::unique_ptr<Entry>> entries_;
};

// For people.
std::u16string piTypeName(PluginType type);
std::u16string piSnapProviderName(std::uint32_t provider);
std::u16string piSnapCopyTypeName(std::uint32_t copyTypes);
std::u16string piSnapInfoToString(const PiAppInfo& plugin);
// What is there, a blank line behind each; with details also where it was looked for.
std::u16string piListPlugins(const PluginTable& table, bool details);

}  // namespace zar
