#include "platform/cluster/described_cluster.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>

#include "platform/cluster/value_list.h"
#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/processes/services.h"
#include "platform/registry/registry.h"
#include "platform/snapshots/commands.h"
#include "platform/system_info.h"
#include "platform/text/text.h"

namespace zar {
namespace {

struct StateName {
    std::string_view word;
    DWORD node, resource, group;
};
constexpr StateName stateNames[] = {
    {"up", nodeState::up, resourceState::online, groupState::online},
    {"online", nodeState::up, resourceState::online, groupState::online},
    {"down", nodeState::down, resourceState::offline, groupState::offline},
    {"offline", nodeState::down, resourceState::offline, groupState::offline},
    {"failed", nodeState::down, resourceState::failed, groupState::failed},
    {"paused", nodeState::paused, resourceState::offline, groupState::partlyOnline},
    {"partly", nodeState::up, resourceState::online, groupState::partlyOnline},
    {"absent", unknownClusterState, unknownClusterState, unknownClusterState},
};

DWORD stateNamed(DWORD kind, std::string_view word) {
    const auto* const found = std::ranges::find(stateNames, word, &StateName::word);
    const StateName& state = found == std::end(stateNames) ? stateNames[0] : *found;
    return kind == clusterItem::node ? state.node : kind == clusterItem::group ? state.group : state.resource;
}

void writeToRegistry(const std::u16string& path, std::u16string_view value, const std::u16string& text) {
    if (registryText(HKEY_LOCAL_MACHINE, path, value) == text) return;
    const RegKey key(HKEY_LOCAL_MACHINE, path, KEY_ALL_ACCESS, RegKey::Missing::isMade);
    DWORD error = 0;
    if (key.get())
        setRegValue(key.get(), value, text.c_str(), REG_SZ, static_cast<DWORD>(text.size() * 2 + 2), error);
}

std::vector<BYTE> propertiesOf(const TextPart& text) {
    const std::vector<std::string> lines = text.all("property");
    ValueWriter list;
    list.addNumber(static_cast<DWORD>(lines.size()));
    for (const std::string& line : lines) {
        const std::size_t space = std::min(line.find(' '), line.size());
        list.add(valueSyntax::name, toUtf16(line.substr(0, space)));
        list.add(valueSyntax::text, toUtf16(line.substr(std::min(space + 1, line.size()))));
        list.end();
    }
    list.end();
    return list.bytes();
}

}  // namespace

bool sameName(std::u16string_view one, std::u16string_view other) {
    const auto lower = [](char16_t unit) { return lowerCase(unit); };
    return std::ranges::equal(one, other, {}, lower, lower);
}

DWORD runFor(const TextPart& text, std::string_view word, std::vector<NamedText> variables) {
    const std::string_view line = text.get(word);
    if (line.empty()) return 0;
    std::string said;
    const DWORD error = runCommand({.line = line, .variables = std::move(variables)}, said);
    const auto code = static_cast<DWORD>(std::strtoul(said.c_str(), nullptr, 10));
    if (error) lastSaid() = said;
    return error && code ? code : error;
}

std::string& lastSaid() {
    static thread_local std::string said;
    return said;
}

DescribedCluster::DescribedCluster(std::string_view text) {
    const std::vector<TextPart> parts = readText(text, {"node", "group", "resource"});
    head_ = parts.front();
    ClusterItem* group = nullptr;
    for (const TextPart& part : std::span(parts).subspan(1)) {
        const NamedText& title = part.values().front();
        const DWORD kind = title.word == "node"    ? clusterItem::node
                           : title.word == "group" ? clusterItem::group
                                                   : clusterItem::resource;
        ClusterItem& item = add(kind, toUtf16(title.value));
        item.text = part;
        item.home = kind == clusterItem::resource ? group : nullptr;
        if (kind == clusterItem::group) group = &item;
        describe(item);
    }
    for (const auto& item : items_)
        for (const std::string& other : item->text.all("needs"))
            if (ClusterItem* const needed = find(clusterItem::resource, toUtf16(other)))
                item->needs.push_back(needed);
}

void DescribedCluster::describe(ClusterItem& item) {
    const TextPart& text = item.text;
    item.state = stateNamed(item.kind, text.get("state"));
    item.type = toUtf16(text.get("type"));
    item.properties = propertiesOf(text);
    if (item.kind != clusterItem::group) return;
    const std::vector<ClusterItem*> nodes = all(clusterItem::node);
    item.home = find(clusterItem::node, toUtf16(text.get("owner")));
    if (!item.home && !nodes.empty()) item.home = nodes.front();
}

std::u16string DescribedCluster::name() const {
    return toUtf16(head_.get("cluster"));
}

ClusterItem* DescribedCluster::find(DWORD kind, std::u16string_view name) {
    for (ClusterItem* item : all(kind))
        if (sameName(item->name, name)) return item;
    return nullptr;
}

std::vector<ClusterItem*> DescribedCluster::all(DWORD kinds) const {
    std::vector<ClusterItem*> found;
    for (const auto& item : items_)
        if ((item->kind & kinds) && !item->deleted) found.push_back(item.get());
    return found;
}

std::vector<ClusterItem*> DescribedCluster::resourcesOf(const ClusterItem& group) const {
    std::vector<ClusterItem*> found = all(clusterItem::resource);
    std::erase_if(found, [&](const ClusterItem* item) { return item->home != &group; });
    return found;
}

ClusterItem& DescribedCluster::add(DWORD kind, std::u16string_view name) {
    ClusterItem& item = *items_.emplace_back(std::make_unique<ClusterItem>());
    item.kind = kind;
    item.name = name;
    char id[40];
    std::snprintf(id, sizeof id, "00000000-0000-0000-0000-%012zu", items_.size());
    item.id = toUtf16(id);
    item.properties = propertiesOf({});
    if (kind == clusterItem::group && sameName(name, toUtf16(head_.get("spare")))) {
        nameInRegistry(item);
        writeToRegistry(u"Cluster", u"AvailableStorage", item.id);
    }
    return item;
}

void nameInRegistry(const ClusterItem& item) {
    const std::u16string kind = item.kind == clusterItem::group ? u"Groups\\" : u"Resources\\";
    writeToRegistry(u"Cluster\\" + kind + item.id, u"Name", item.name);
}

DWORD DescribedCluster::stateOf(ClusterItem& item) {
    if (item.remaining > 0 && --item.remaining == 0) item.state = item.coming;
    return item.state;
}

DWORD DescribedCluster::change(ClusterItem& item, std::string_view word, DWORD state) {
    if (const DWORD error = runFor(item.text, word, {{"NAME", toUtf8(item.name)}})) return error;
    item.coming = state;
    item.remaining = static_cast<unsigned>(std::atoi(item.text.get("slow").c_str()));
    if (item.remaining > 0) return ERROR_IO_PENDING;
    item.state = state;
    return 0;
}

DescribedCluster* describedCluster() {
    const Machine* const machine = current<Machine>();
    if (!machine) return nullptr;
    // A machine's cluster stays for the process: handles refer to it.
    static std::mutex mutex;
    static auto* const known = new std::map<std::string, std::unique_ptr<DescribedCluster>>;
    const std::lock_guard lock(mutex);
    if (const auto found = known->find(machine->directory()); found != known->end())
        return found->second.get();
    const std::vector<std::string> texts = textsOf("cluster");
    if (texts.empty()) return nullptr;
    return ((*known)[machine->directory()] = std::make_unique<DescribedCluster>(texts.front())).get();
}

// --- Its service ---

namespace {

ClusterItem* nodeNamed(DescribedCluster& cluster, const WCHAR* name) {
    const std::u16string wanted = name && *name ? std::u16string(name) : computerName();
    return cluster.find(clusterItem::node, wanted);
}

}  // namespace

DWORD clusterServiceState(const WCHAR* node, DWORD& state) {
    DescribedCluster* const cluster = describedCluster();
    if (!cluster) return ERROR_SERVICE_DOES_NOT_EXIST;
    const std::lock_guard lock(cluster->mutex());
    ClusterItem* const item = nodeNamed(*cluster, node);
    if (!item || item->state == unknownClusterState) return ERROR_SERVICE_DOES_NOT_EXIST;
    state = cluster->stateOf(*item) == nodeState::down ? SERVICE_STOPPED : SERVICE_RUNNING;
    return 0;
}

DWORD switchClusterService(const WCHAR* node, bool on) {
    DWORD state = 0;
    if (const DWORD error = clusterServiceState(node, state)) return error;
    DescribedCluster& cluster = *describedCluster();
    const std::lock_guard lock(cluster.mutex());
    const DWORD error = cluster.change(*nodeNamed(cluster, node), on ? "start" : "stop",
                                       on ? nodeState::up : nodeState::down);
    return error == ERROR_IO_PENDING ? 0 : error;
}

}  // namespace zar
