/*
 * Holds what the changes of one transaction have in common, above all the file spaces that were
 * looked up. own() and ownByName() fill the same map, each asking the catalogue when it has no
 * match there, and forgetFileSpaces() empties it.
 */
#include "storage/verbs/change_run.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"

namespace zar {

ChangeRun::ChangeRun(ObjectCatalogue& catalogue, const ChangeContext& context)
    : catalogue(catalogue),
      context(context),
      now(secondsNow()),
      objects(catalogue, context.settings.policy, now) {
    objects.description.rows(Told::nodes, context.node);
}

std::uint16_t ChangeRun::own(std::uint32_t fileSpace, StoredFileSpace*& record) {
    auto known = fileSpaces_.find(fileSpace);
    if (known == fileSpaces_.end()) {
        StoredFileSpace found;
        const Rc rc = catalogue.findFileSpace(fileSpace, found);
        // Another node's file space gets the same answer as one that doesn't exist.
        if (rc == rc::notFound || (rc.ok() && found.node != context.node)) return abortReason::noMatch;
        if (rc.failed()) return abortReason::of(rc);
        known = fileSpaces_.emplace(fileSpace, std::move(found)).first;
    }
    // The pointer leads into the map and survives later insertions, but not forgetFileSpaces().
    record = &known->second;
    return 0;
}

std::uint16_t ChangeRun::ownByName(ByteView name, StoredFileSpace*& record) {
    const auto named = [&](const auto& entry) { return std::ranges::equal(entry.second.name, name); };
    auto known = std::ranges::find_if(fileSpaces_, named);
    if (known == fileSpaces_.end()) {
        std::vector<StoredFileSpace> all;
        if (const Rc rc = catalogue.listFileSpaces(context.node, all); rc.failed())
            return abortReason::of(rc);
        // emplace leaves an entry that is already there alone, so records handed out earlier keep
        // their changes.
        for (StoredFileSpace& each : all) fileSpaces_.emplace(each.id, std::move(each));
        known = std::ranges::find_if(fileSpaces_, named);
        if (known == fileSpaces_.end()) return abortReason::noMatch;
    }
    record = &known->second;
    return 0;
}

void ChangeRun::forgetFileSpaces() {
    fileSpaces_.clear();
    objects.forgetDirectory();
}

}  // namespace zar
