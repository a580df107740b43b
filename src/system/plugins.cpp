#include "system/plugins.h"

#include <cstring>

#include "base/format.h"
#include "base/trace.h"
#include "system/plugin_description.h"

namespace zar {
namespace {

constexpr std::uint16_t firstId = 1313;
constexpr std::size_t terminateSlot = 1;
constexpr Rc unknownPlugin{4004};
constexpr Rc withoutObjects{4005};

struct EntryPoints {
    PluginType type;
    std::array<const char*, 16> names;
};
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
};

const EntryPoints* entryPointsOf(PluginType type) {
    for (const EntryPoints& one : entryPoints)
        if (one.type == type) return &one;
    return nullptr;
}

template <std::size_t size>
std::u16string textOf(const char16_t (&field)[size]) {
    std::size_t length = 0;
    while (length < size && field[length]) ++length;
    return {field, length};
}

PiAppInfo describe(const PiQueryAppOut& answer, std::u16string_view path) {
    PiAppInfo info;
    info.functionMap = answer.functionMap;
    info.type = static_cast<PluginType>(answer.type);
    info.version = {answer.version, answer.release, answer.level};
    if (answer.version * 10 + answer.release >= 53) {
        info.version[3] = answer.subLevel;
        info.versionSuffix = textOf(answer.versionSuffix);
    }
    info.name = textOf(answer.name);
    info.libraryName = textOf(answer.libraryName);
    info.description = textOf(answer.description);
    info.libraryPath = path;
    if (answer.provider) info.provider = *answer.provider;
    return info;
}

}  // namespace

PluginTable::~PluginTable() {
    for (const auto& entry : entries_)
        if (entry->initialised && entry->functions[terminateSlot]) entry->functions[terminateSlot]();
}

bool PluginTable::add(std::u16string_view library) {
    const std::u16string path(library);
    const HMODULE module = LoadLibraryW(path.c_str());  // stays to the end of the process
    using Query = void(const PiQueryAppIn*, PiQueryAppOut*);
    auto* const query = module ? reinterpret_cast<Query*>(GetProcAddress(module, "piQueryApp")) : nullptr;
    if (!query) return false;
    const PiQueryAppIn question;
    auto answer = std::make_unique<PiQueryAppOut>();
    PiSnapProviderInfo provider;
    answer->provider = &provider;
    query(&question, answer.get());

    auto entry = std::make_unique<Entry>();
    entry->id = static_cast<std::uint16_t>(firstId + entries_.size());
    entry->info = describe(*answer, library);
    if (const EntryPoints* points = entryPointsOf(entry->info.type))
        for (std::size_t i = 0; i < points->names.size() && points->names[i]; ++i)
            entry->functions[i] = GetProcAddress(module, points->names[i]);
    ZAR_TRACE(TR_GENERAL, "plug-in %s, version %d.%d.%d, from %s\n", entry->info.name, entry->info.version[0],
              entry->info.version[1], entry->info.version[2], path);
    entries_.push_back(std::move(entry));
    return true;
}

const PluginTable::Entry* PluginTable::find(std::uint16_t id) const {
    for (const auto& entry : entries_)
        if (entry->id == id) return entry.get();
    return nullptr;
}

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

std::unique_ptr<PiObj> PluginTable::new_PiObj(std::uint16_t id, const void* input, void* output, Rc& rc) {
    auto* const entry = const_cast<Entry*>(find(id));
    rc = !entry ? unknownPlugin : entryPointsOf(entry->info.type) ? Rc() : withoutObjects;
    if (rc.failed()) return nullptr;
    using Initialise = std::int16_t(const void*, void*);
    const std::lock_guard lock(mutex_);
    if (entry->functions[0]) rc = Rc(reinterpret_cast<Initialise*>(entry->functions[0])(input, output));
    entry->initialised = rc.ok();
    if (rc.failed()) return nullptr;
    return std::make_unique<PiObj>(PiObj{entry->info, entry->functions});
}

std::u16string piSnapProviderName(std::uint32_t provider) {
    switch (provider) {
        case 1:
            return u"RURU";
        case 2:
            return u"LVM";
        case 3:
            return u"VSS";
        case 4:
            return u"Hardware Storage Server Snapshot Provider";
        case 8:
            return u"NETAPP";
        default:
            return formatText(u"UNKNOWN:%d", provider);
    }
}

}  // namespace zar
