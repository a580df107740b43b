#include "restore/restore_list.h"

#include <algorithm>
#include <new>

#include "base/trace.h"
#include "filedata/object_names.h"
#include "restore/destination_names.h"

namespace zar {
namespace {

using Entries = std::span<restListEntry*>;

// The newest version of a name comes first. Spellings that differ are different objects where
// the file space says so; there their versions must not mix.
class ByName {
public:
    explicit ByName(const NameOrder& order) : order_(order) {}

    int names(const restListEntry& a, const restListEntry& b) const {
        if (a.fsID != b.fsID) return a.fsID < b.fsID ? -1 : 1;
        // The list keeps one copy of each directory name.
        const int directories = a.hl.data() == b.hl.data() ? 0 : order_.compare(a.hl, b.hl);
        return directories ? directories : order_.compare(a.ll, b.ll);
    }
    bool operator()(const restListEntry* a, const restListEntry* b) const {
        const int order = names(*a, *b);
        return order ? order < 0 : a->insDate > b->insDate;
    }

private:
    const NameOrder& order_;
};

bool hasOrder(const restListEntry& entry) {
    return entry.restoreOrder != RestoreOrder{};
}

// As the server reads its volumes. Directories without a place there come before all others.
void SortRestList(Entries entries) {
    std::ranges::sort(entries, [](const restListEntry* a, const restListEntry* b) {
        if (a->restoreOrder != b->restoreOrder) return a->restoreOrder < b->restoreOrder;
        return !hasOrder(*a) && a->isDirectory() && !b->isDirectory();
    });
}

// Of neighbours with one name the first that is still wanted stays.
void MakeUnique(Entries entries, const ByName& order, bool directoriesOnly) {
    const restListEntry* kept = nullptr;
    const restListEntry* previous = nullptr;
    for (restListEntry* entry : entries) {
        if (previous && order.names(*previous, *entry) != 0) kept = nullptr;
        previous = entry;
        if (kept && (!directoriesOnly || entry->isDirectory()))
            entry->ignore = true;
        else if (!kept && !entry->ignore)
            kept = entry;
    }
}

// Parents before what they hold.
void DirSortRestList(Entries entries, const ByName& order) {
    const auto end = std::ranges::find_if(entries, [](const auto* entry) { return !entry->isDirectory(); });
    const Entries directories = entries.first(static_cast<std::size_t>(end - entries.begin()));
    if (directories.size() >= 2 && !hasOrder(*directories.back())) std::ranges::sort(directories, order);
    MakeUnique(entries, order, true);
}

// The catalogue of signatures must be there before the files that it vouches for.
void SysObjSortRestList(Entries entries) {
    const auto others = std::ranges::partition(
        entries, [](const auto* entry) { return entry->hl.find(u"\\CatRoot\\") != entry->hl.npos; });
    const std::size_t count = entries.size() - others.size();
    SortRestList(entries.first(count));
    SortRestList(entries.subspan(count));
}

void traceList(const char* step, Entries entries) {
    if (!traceOn(TR_RESTORE)) return;
    ZAR_TRACE(TR_RESTORE, "\nRestore List After %s 'fs''hl''ll'...\n", step);
    for (const restListEntry* entry : entries) {
        const RestoreOrder& order = entry->restoreOrder;
        ZAR_TRACE(TR_RESTORE, "%s:  ignore '%d''%s%s%s' restoreOrder '%d.%d.%d.%d.%d'\n",
                  entry->isDirectory() ? "DIR " : "FILE", entry->ignore, entry->fs, entry->hl, entry->ll,
                  order[0], order[1], order[2], order[3], order[4]);
    }
}

}  // namespace

fileSpec_t getDestFileSpec(const restListEntry& entry) {
    fileSpec_t spec = destinationSpec(*entry.spec, entry.destHl, entry.destLl);
    if (!entry.hasDestination) spec.fsID = entry.fsID;
    return spec;
}

Rc RestoreList::rpAdd(const restListEntry& entry) {
    if (inUse_) return rc::systemError;
    try {
        if (!names_) names_ = std::make_unique<Names>();
        restListEntry& added = stored_.emplace_back(entry);
        entries_.push_back(&added);
        const auto repeated = [this](std::u16string_view text) {
            return names_->table.htLookupOrInsert(text);
        };
        const auto own = [this](std::u16string_view text) {
            const char16_t* copy = names_->pool.copy(text);
            if (!copy) throw std::bad_alloc();
            return std::u16string_view(copy, text.size());
        };
        added.fs = repeated(entry.fs);
        added.hl = repeated(entry.hl);
        added.ll = own(entry.ll);
        added.destFs = repeated(entry.destFs);
        added.destHl = repeated(entry.destHl);
        added.destLl = entry.destLl == entry.ll ? added.ll : own(entry.destLl);
        ZAR_TRACE(TR_RESTORE, "MakeRestList: added entry for '%s' '%s' '%s'\n", added.destFs, added.destHl,
                  added.destLl);
    } catch (const std::bad_alloc&) {
        clear();
        return rc::noMemory;
    }
    return {};
}

void RestoreList::order(const Order& how) {
    if (entries_.empty()) return;
    const NameOrder names(entries_.front()->spec->srcFileSpec);
    const ByName byName(names);
    const Entries entries(entries_);
    if (how.latest || how.retrieve) {
        std::ranges::sort(entries, byName);  // rpSortUnique
        if (!how.latest || !how.keepDuplicates) MakeUnique(entries, byName, !how.latest);
        traceList("rpSortUnique", entries);
    }
    if (how.systemObjects) {
        SysObjSortRestList(entries);
    } else {
        SortRestList(entries);
        DirSortRestList(entries, byName);
    }
    if (!how.keepDuplicates) MakeUnique(entries, byName, true);
    traceList("SortRestList", entries);
}

void RestoreList::clear() {
    entries_ = {};
    stored_.clear();
    names_.reset();
}

}  // namespace zar
