/*
 * Finds the plug-in libraries of the installation, has each describe itself, and keeps the results
 * in a table that hands out ids, descriptions and started objects. piCreateTable passes each
 * matching file to add, which loads it, calls its piQueryApp and looks up the functions named for
 * its type. A caller picks an id by type and gives it to new_PiObj, which runs the library's
 * initialise function; the destructor runs the terminate function of what was started. The mutex
 * covers only that start; adding and searching take no lock. The remaining functions turn
 * descriptions and the table into text.
 */
#include "system/plugins/plugins.h"

#include <algorithm>
#include <cstring>

#include "base/files/files.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "platform/system_info.h"
#include "platform/table.h"
#include "system/codes.h"
#include "system/machine/installation.h"
#include "system/paths/directory_listing.h"
#include "system/plugins/shared_util.h"

namespace zar {
namespace {

constexpr std::uint16_t firstId = 1313;
// Each list of names below that isn't empty has its initialise function in slot 0 and piTerminate
// in slot 1; new_PiObj and the destructor rely on these two places.
constexpr std::size_t terminateSlot = 1;

constexpr std::uint32_t noDirectory = 0x00010000;
constexpr std::uint32_t noLibrary = 0xC1020000;

// What a server must be able to do before plug-ins of a type are of use.
constexpr struct {
    PluginType type;
    std::uint8_t level;
} serverLevels[] = {{PluginType::image, 10}, {PluginType::nas, 22}};
// Marks a type without a level in piGetListInfo, so no row of serverLevels may use 255 as a real
// level.
constexpr std::uint8_t noLevel = 255;

struct EntryPoints {
    PluginType type;
    std::array<const char*, 16> names;
};
// The place of a name is the slot by which callers reach the function: slot 5 of an image plug-in
// is piImgGet. Reordering a row would therefore make callers run the wrong function. A row without
// names still counts as a type with objects, whose slots are all null, while a type without a row
// is refused by new_PiObj.
constexpr EntryPoints entryPoints[] = {
    {PluginType::image,
     {"piImgInit", "piTerminate", "piImgBeginQuery", "piImgClose", "piImgEndQuery", "piImgGet",
      "piImgGetQueryResp", "piImgOpen", "piImgSend", "piImgQueryDisk"}},
    {PluginType::nas,
     {"piNasInit", "piTerminate", "piNasBeginQuery", "piNasClose", "piNasEndQuery", "piNasGet",
      "piNasGetQueryResp", "piNasOpen", "piNasSend", "piNasSignOnAsAdmin", "piNasSignOnAuthEx",
      "piNasSoAuthResult", "piNasBeginVerifierUpdate", "piNasVerifierUpdate", "piNasDelete", "piNasLoadToc"}},
    {PluginType::snapshot,
     {"piSnapshotInit", "piTerminate", "krvInitializeSnapshot", "krvInitializeSnapshotSet",
      "krvTerminateSnapshot", "krvStartSnapshot", "krvEndSnapshot", "krvOBFGetInfo",
      "krvSnapshotStatusCallback", "krvPostStartSnapshot", "krvPreStartSnapshot", "krvSnapshotGetErrorInfo",
      "krvCancelSnapshot", "krvSnapshotAction"}},
    {PluginType::groupware,
     {"piTqkInit", "piTerminate", "piTqkOpen", "piTqkClose", "piTqkBeginQuery", "piTqkEndQuery",
      "piTqkGetNextQObj", "piTqkSend", "piTqkRecv", "piTqkTerm"}},
    {PluginType::relvex, {}},
    {PluginType::hardware,
     {"piHdwInit", "piTerminate", "piHdwOpen", "piHdwClose", "piHdwStatus", "piHdwPerformAction"}},
    {PluginType::hsm,
     {"piHsmBaInit", "piTerminate", "piIsStubReadable", "piRegister", "piCleanUpThread", "piRetrieveFile",
      "piCalcReparsePointCRC", "piQueryKRVInf", "piRunOrderedRetrieve", "piQueryFileByIndex",
      "piGetVolumeFileList", "piRemoveDataInLinkedListByName"}},
    {PluginType::vCloud, {"piVcloudJniInit", "piTerminate", "piGetInstance"}},
    {PluginType::vCloudSuite, {"piVcloudSuiteJniInit", "piTerminate", "piVcloudSuiteGetInstance"}},
};

const EntryPoints* entryPointsOf(PluginType type) {
    for (const EntryPoints& one : entryPoints)
        if (one.type == type) return &one;
    return nullptr;
}

// Older plug-ins leave those fields alone.
bool hasSublevel(unsigned version, unsigned release) {
    // 5.2 gives 52 and has no sublevel; 5.3 gives 53 and has one.
    return version * 10 + release >= 53;
}

// Copies what the table keeps out of the answer, since both the answer and the provider record
// belong to add and end with it.
PiAppInfo describe(const PiQueryAppOut& answer, std::u16string_view path) {
    PiAppInfo info;
    info.functionMap = answer.functionMap;
    info.type = static_cast<PluginType>(answer.type);
    // The fourth number stays 0 unless the plug-in is new enough to give a sublevel.
    info.version = {answer.version, answer.release, answer.level};
    if (hasSublevel(answer.version, answer.release)) {
        info.version[3] = answer.subLevel;
        info.versionSuffix = fieldText(answer.versionSuffix);
    }
    info.name = fieldText(answer.name);
    info.libraryName = fieldText(answer.libraryName);
    info.description = fieldText(answer.description);
    info.libraryPath = path;
    // The pointer leads to add's own record unless the plug-in changed it. A plug-in of another
    // type that leaves it alone thus has a provider here too, which is why piSnapInfoToString
    // looks at the type first.
    if (answer.provider) info.provider = *answer.provider;
    return info;
}

}  // namespace

PluginTable::PluginTable() = default;

// Calls terminate once for an entry marked as initialised, however many objects were made from it.
// A library that lacks the function has a null slot and is passed over.
PluginTable::~PluginTable() {
    for (const auto& entry : entries_)
        if (entry->initialised && entry->functions[terminateSlot]) entry->functions[terminateSlot]();
}

std::vector<std::u16string> PluginTable::psGetPluginDir() {
    std::vector<std::u16string> directories;
    // Keeps the order of the calls and drops folders that don't exist. Duplicates are found by
    // exact text, so two spellings of one folder count as two.
    const auto add = [&](const std::u16string& directory) {
        if (psFileExists(directory) && std::ranges::find(directories, directory) == directories.end())
            directories.push_back(directory);
    };
    // With or without a backslash at its end, C:\zar leads to C:\zar\plugins. An empty variable is
    // treated like one that isn't set.
    if (const auto given = environmentVariable(u"ZAR_DIR"); given && !given->empty())
        add(*given + (given->ends_with(u'\\') ? u"plugins" : u"\\plugins"));
    const std::u16string program = psGetProgramDir();
    // Replaces the last part of the program's folder: C:\zar\bin becomes C:\zar\lib\zar\plugins.
    add(program.substr(0, program.rfind(u'\\')) + u"\\lib\\zar\\plugins");
    return directories;
}

void PluginTable::piCreateTable() {
    const std::vector<std::u16string> directories = psGetPluginDir();
    // Starts with the failure that would hold if nothing matched; the loop clears it at the first
    // folder with a matching file.
    scanStatus_ = directories.empty() ? noDirectory : noLibrary;
    for (const std::u16string& directory : directories) {
        std::vector<FoundEntry> libraries;
        (void)psFileEnumEntries(libraries, directory, u"pi*.dll", Subdirectories::no, EntryKinds::files);
        std::ranges::sort(libraries, {}, &FoundEntry::path);  // ids don't depend on the file system's order
        // A matching name is enough for 0, even if add then turns the library down. Sorting is
        // done folder by folder, so plug-ins of an earlier folder get the lower ids.
        if (!libraries.empty()) scanStatus_ = 0;
        for (const FoundEntry& library : libraries) (void)add(library.path);
    }
}

bool PluginTable::add(std::u16string_view library) {
    // LoadLibraryW needs a text that ends with a zero, which a view doesn't promise.
    const std::u16string path(library);
    const HMODULE module = LoadLibraryW(path.c_str());  // stays to the end of the process
    using Query = void(const PiQueryAppIn*, PiQueryAppOut*);
    auto* const query = module ? reinterpret_cast<Query*>(GetProcAddress(module, "piQueryApp")) : nullptr;
    if (!query) return false;
    const PiQueryAppIn question{.services = clientUtil()};
    auto answer = std::make_unique<PiQueryAppOut>();
    PiSnapProviderInfo provider;
    // Gives the plug-in a record to fill in place. It has to live until describe has copied it.
    answer->provider = &provider;
    query(&question, answer.get());

    auto entry = std::make_unique<Entry>();
    // Taken from the number of entries before this one is stored, so a library that was turned
    // down uses up no id: the first two accepted get 1313 and 1314.
    entry->id = static_cast<std::uint16_t>(firstId + entries_.size());
    entry->info = describe(*answer, library);
    // Stops at the first null name or after 16, the length of the nas row, which has no null at
    // its end. A function that the library lacks leaves null in its slot, and the others keep
    // their places.
    if (const EntryPoints* points = entryPointsOf(entry->info.type))
        for (std::size_t i = 0; i < points->names.size() && points->names[i]; ++i)
            entry->functions[i] = GetProcAddress(module, points->names[i]);
    ZAR_TRACE(TR_GENERAL, "plug-in %s, version %d.%d.%d, from %s\n", entry->info.name, entry->info.version[0],
              entry->info.version[1], entry->info.version[2], path);
    // The vector holds pointers, so entries stay where they are as it grows, and what
    // piGetPluginInfo returned before stays valid while the table lives.
    entries_.push_back(std::move(entry));
    return true;
}

const PluginTable::Entry* PluginTable::find(std::uint16_t id) const {
    for (const auto& entry : entries_)
        if (entry->id == id) return entry.get();
    return nullptr;
}

// A plug-in must have all the requested bits: a map of 0x7 satisfies 0x3 but not 0x8. The default
// of 0 asks for nothing and so fits every map.
std::vector<std::uint16_t> PluginTable::piFindPluginsByType(PluginType type, std::uint32_t functions) const {
    std::vector<std::uint16_t> ids;
    for (const auto& entry : entries_)
        if ((type == PluginType::any || entry->info.type == type) &&
            (entry->info.functionMap & functions) == functions)
            ids.push_back(entry->id);
    return ids;
}

const PiAppInfo* PluginTable::piGetPluginInfo(std::uint16_t id) const {
    const Entry* const entry = find(id);
    return entry ? &entry->info : nullptr;
}

PluginTable::LevelTable PluginTable::piGetListInfo() const {
    LevelTable levels;
    // Only types with at least one plug-in in the table get a level, at the index of their number:
    // a nas plug-in sets place 8 to 22.
    levels.fill(noLevel);
    for (const auto& [type, level] : serverLevels)
        if (!piFindPluginsByType(type).empty()) levels[static_cast<std::size_t>(type)] = level;
    return levels;
}

std::unique_ptr<PiObj> PluginTable::new_PiObj(std::uint16_t id, const void* input, void* output, Rc& rc) {
    auto* const entry = const_cast<Entry*>(find(id));
    // Tests for a missing entry first, because the type can be read only from an existing one.
    rc = !entry ? rc::pluginMissing : entryPointsOf(entry->info.type) ? Rc() : rc::pluginWithoutObjects;
    if (rc.failed()) return nullptr;
    using Initialise = std::int16_t(const void*, void*);
    // Lets one initialise function run at a time, across all plug-ins of this table, and covers
    // the flag that it sets.
    const std::lock_guard lock(mutex_);
    // Without an initialise function rc is still the success set above, and the plug-in counts as
    // started.
    if (entry->functions[0]) rc = Rc(reinterpret_cast<Initialise*>(entry->functions[0])(input, output));
    entry->initialised = rc.ok();
    if (rc.failed()) return nullptr;
    return std::make_unique<PiObj>(PiObj{entry->info, entry->functions});
}

std::u16string piTypeName(PluginType type) {
    static constexpr std::pair<PluginType, const char16_t*> names[] = {
        {PluginType::encryption, u"Encryption"},
        {PluginType::image, u"Image"},
        {PluginType::nas, u"NAS"},
        {PluginType::snapshot, u"SNAPSHOT"},
        {PluginType::groupware, u"Tarrock"},
        {PluginType::relvex, u"Relvex"},
        {PluginType::hardware, u"HDW"},
        {PluginType::hsm, u"RARARAVI"},
        {PluginType::vCloud, u"vCloud"},
        {PluginType::vCloudSuite, u"vCloudSuite"}};
    return valueIn(names, type, u"Invalid");
}

std::u16string piSnapProviderName(std::uint32_t provider) {
    static constexpr std::pair<std::uint32_t, const char16_t*> names[] = {
        {1, u"RURU"},
        {2, u"LVM"},
        {3, u"VSS"},
        {4, u"Hardware Storage Server Snapshot Provider"},
        {5, u"Snapshot Provider 5"},
        {6, u"Snapshot Provider 6"},
        {7, u"Snapshot Provider 7"},
        {8, u"NETAPP"},
        {9, u"Snapshot Provider 9"},
        {10, u"Snapshot Provider 10"},
        {11, u"Snapshot Provider 11"},
        {12, u"Snapshot Provider 12"}};
    // The null default tells an unknown number from a known one, so that it can be shown: 13 gives
    // UNKNOWN:13.
    const char16_t* const name = valueIn(names, provider, nullptr);
    return name ? name : formatText(u"UNKNOWN:%d", provider);
}

std::u16string piSnapCopyTypeName(std::uint32_t copyTypes) {
    constexpr struct {
        std::uint32_t bit;
        std::u16string_view name;
    } names[] = {
        {0x1, u"Copy-On-Write"},
        {0x2, u"Full-copy"},
        {0x4, u"Incremental-refresh"},
        {0x8, u"Virtualized Copy"},
        {0x10, u"Raw Copy"},
        {0x20, u"Incremental"},
        {0x40, u"No-copy"},
        {0x80, u"Cancel"},
        {0x400, u"Cancel Full-copy"},
        {0x800, u"Cancel No-copy"},
        {0x1000, u"Cancel Incremental-copy"},
        {0x100, u"Reverse Incremental-copy"},
        {0x200, u"Reverse Full-copy"},
        {0x2000, u"Snapshot Set"},
    };
    // Names follow the order of the table, not of the bits: 0x500 gives "Cancel Full-copy, Reverse
    // Incremental-copy". Bits without a row are left out, and 0 gives an empty text.
    std::u16string text;
    for (const auto& each : names) {
        if ((copyTypes & each.bit) == 0) continue;
        if (!text.empty()) text += u", ";
        text += each.name;
    }
    return text;
}

std::u16string piSnapInfoToString(const PiAppInfo& plugin) {
    if (plugin.type != PluginType::snapshot || !plugin.provider) return u"NONE";
    const PiSnapProviderInfo& provider = *plugin.provider;
    // Positions count from 1, so 2 is the Volume Manager; 0 or 4 is shown as a bare number.
    const char16_t* const positions[] = {u"File-System", u"Volume Manager", u"HARDWARE"};
    const std::u16string position = provider.stackPos >= 1 && provider.stackPos <= std::size(positions)
                                        ? positions[provider.stackPos - 1]
                                        : formatText(u"%u", provider.stackPos);
    return formatText(u"<Provider:%s> <Stack Position:%s> <SnapFuncMap:%#8.8x>",
                      piSnapProviderName(provider.snapProvider), position, provider.funcMap);
}

std::u16string piListPlugins(const PluginTable& table, bool details) {
    std::u16string text;
    for (const std::uint16_t id : table.piFindPluginsByType(PluginType::any)) {
        // The id has just come from this table, so the pointer can't be null.
        const PiAppInfo& plugin = *table.piGetPluginInfo(id);
        const auto& version = plugin.version;
        text +=
            formatText(u"%s\nplug-in name : %s\nlibrary name : %s\nlibrary path : %s\n", plugin.description,
                       plugin.name, plugin.libraryName, typedPathOf(plugin.libraryPath));
        text += formatText(u"function map : %#8.8x\nplug-in type : %s\n", plugin.functionMap,
                           piTypeName(plugin.type));
        text += formatText(u"plug-in ver. : %d.%d.%d", version[0], version[1], version[2]);
        // The same test as in describe, so sublevel and suffix are shown just where they were
        // taken over.
        if (hasSublevel(version[0], version[1]))
            text += formatText(u".%d %s", version[3], plugin.versionSuffix);
        text += formatText(u"\nplug-in info.: %s\n\n", piSnapInfoToString(plugin));
    }
    text = text.empty() ? u"No plug-ins currently installed.\n\n" : u"<<< Installed plug-ins: >>>\n" + text;
    if (!details) return text;
    text += u"<<< Plug-in table information >>>\n";
    // Worked out anew, so it shows the folders as they are now, which may differ from those at the
    // time of the scan.
    const std::vector<std::u16string> directories = PluginTable::psGetPluginDir();
    for (const std::u16string& directory : directories)
        text += formatText(u"Plug-in directory search path       : %s\n", typedPathOf(directory));
    if (directories.empty()) text += u"Plug-in directory search path       : n/a\n";
    text += u"Plug-in name criteria               : pi*.dll\n";
    // Collected apart from the text, so that an empty result can be told and shown as none.
    std::u16string levels;
    const PluginTable::LevelTable needed = table.piGetListInfo();
    for (std::size_t type = 0; type < needed.size(); ++type)
        if (needed[type] != noLevel)
            levels += formatText(u"Supported plug-in type/server level : %#2.2x, %#8.8x\n", type,
                                 unsigned{needed[type]});
    text += levels.empty() ? u"Supported plug-in type/server level : none\n" : levels;
    return text + formatText(u"Return code from piTable creation   : %#8.8x\n\n", table.scanStatus());
}

}  // namespace zar
