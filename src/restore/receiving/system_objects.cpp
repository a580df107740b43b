/*
 * Gathers what a backup set announces of the system state and drives the writers concerned. One
 * list holds both sorts: an item with a kind is a system object, and an item of kind 0 is a file
 * space with its components and, where a factory is registered, its writers. Adding a component
 * creates the item when needed, the first start begins its writers, and finishing ends those that
 * were begun and empties the list.
 */
#include "restore/receiving/system_objects.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "restore/restore_kind.h"
#include "system/paths/system_state_names.h"
#include "wire/codes.h"

namespace zar {

Rc QzcSystemObjectList::addSystemObject(std::u16string_view name, std::uint64_t leader) {
    const std::uint32_t kind = psGetSystemObjectType(name);
    // A name without a kind is passed over like a repeated one. Kind 0 must not get in here, since
    // it marks the items of file spaces.
    if (kind == 0 || std::ranges::find(items_, kind, &Item::kind) != items_.end()) {
        ZAR_TRACE(TR_RESTORE, "addSystemObject(): found duplicate (%8.8x)\n", kind);
        return {};
    }
    Item& item = items_.emplace_back();
    item.kind = kind;
    SetComponent& object = item.components.emplace_back();
    object.hl = name;
    object.leader = leader;
    ZAR_TRACE(TR_RESTORE, "addSystemObject(): added (%#8.8x)\n", kind);
    return {};
}

Rc QzcSystemObjectList::addVssObject(restoreObj& restObj, const SetComponent& component) {
    std::u16string hl = component.hl;
    if (hl.ends_with(u'\\')) hl.pop_back();
    // substr throws when it starts behind the end, so for an empty hl it starts at 0 and not at 1.
    const bool isOfDocuments = hl == u"\\VSS_METADATA" ||
                               hl.substr(std::min<std::size_t>(1, hl.size())).starts_with(u"BACKUP_STATE");
    if (isOfDocuments) return {};
    Item* item = find(component.fs);
    if (!item) {
        item = &items_.emplace_back();
        item->fs = component.fs;
        if (restoreKinds().writers) item->writers = restoreKinds().writers(restObj.sessP);
    }
    if (findVssComponent(component.fs, component.leader)) return {};
    const Rc rc = item->writers ? item->writers->add(component) : rc::success;
    // The component is dropped without an error. Its item may stay without any, which
    // startVssRequest checks before it takes the first one's date.
    if (rc == Rc(abortReason::noMatch)) return {};
    if (rc.ok()) item->components.push_back(component);
    return rc;
}

Rc QzcSystemObjectList::startVssRequest(std::u16string_view fs) {
    Item* const item = find(fs);
    if (!item || !item->writers || item->isBegun || item->components.empty()) return {};
    // Set before the call, so that a failed begin isn't tried again for the next file and
    // finishObjects still calls end.
    item->isBegun = true;
    return item->writers->begin(item->components.front().date);
}

Rc QzcSystemObjectList::finishObjects(Rc data) {
    FirstFailure failure;
    // One that fails doesn't keep the others from hearing of the end. The first failure is what
    // counts.
    for (Item& item : items_)
        if (item.isBegun) failure.note(item.writers->end(data));
    items_.clear();
    return failure.result();
}

bool QzcSystemObjectList::getGroupInfo(std::uint64_t leader) const {
    const bool isKnown = std::ranges::any_of(items_, [&](const Item& item) {
        return std::ranges::find(item.components, leader, &SetComponent::leader) != item.components.end();
    });
    if (!isKnown) ZAR_TRACE(TR_RESTORE, "getGroupInfo(): could not find group leader for (%llx)\n", leader);
    return isKnown;
}

const SetComponent* QzcSystemObjectList::findVssComponent(std::u16string_view fs,
                                                          std::uint64_t leader) const {
    for (const Item& item : items_)
        if (item.kind == 0 && StriCmp(item.fs, fs) == 0)
            for (const SetComponent& component : item.components)
                if (component.leader == leader) return &component;
    return nullptr;
}

QzcSystemObjectList::Item* QzcSystemObjectList::find(std::u16string_view fs) {
    // System objects have an empty fs. Without the test of kind, a search for an empty name would
    // find one of them.
    const auto found = std::ranges::find_if(
        items_, [&](const Item& item) { return item.kind == 0 && StriCmp(item.fs, fs) == 0; });
    return found == items_.end() ? nullptr : &*found;
}

}  // namespace zar
