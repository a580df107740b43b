// Which kinds there are. Files are there from the beginning; what the base class does, is what they do.
#include <algorithm>

#include "base/codes.h"
#include "base/current.h"
#include "restore/choosing/group_lists.h"
#include "restore/choosing/list_building.h"
#include "restore/receiving/batches.h"
#include "restore/receiving/reading.h"
#include "restore/receiving/streamed_restore.h"
#include "restore/restore_kind.h"
#include "restore/writing/former_folders.h"
#include "system/paths/path_parsing.h"
#include "verbs/backup_answers.h"
#include "wire/codes.h"

namespace zar {
namespace {

// Only the treatment of names differs; queries, list and processing are inherited from
// RestoreKind.
struct UnlookedFiles final : RestoreKind {
    Names names() const override { return Names::asTheyAre; }
};

// What writers have backed up.
struct ComponentFiles final : RestoreKind {
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override {
        return rpBuildVssFileList(restObj, spec);
    }
};

struct Files final : RestoreKind {
    Rc listed(restoreObj& restObj, const restoreSpec& spec) override {
        // Requests that only read objects keep their list whole; for the others, files whose
        // former folder was closed to somebody are taken out.
        return readsObjects(spec) ? rc::success : leaveOutOfOthersFolders(restObj);
    }
    std::unique_ptr<ObjectPlace> placeOf(const restListEntry& entry) override {
        return readingPlaceOf(entry);
    }
};

// RestoreKinds holds plain pointers to these, so they have to live as long as the program. They
// keep no data of their own here and serve all restores.
Files files;
ComponentFiles componentFiles;
UnlookedFiles unlookedFiles;
StreamedFiles streamedFiles;

}  // namespace

// --- What files do ---

Rc RestoreKind::query(restoreObj& restObj, const restoreSpec&, const BackupQuery& question, const Take& take,
                      std::size_t& unreadable) {
    if (const Rc rc = cuBackQryEnh(*restObj.sessP, question); rc.failed()) return rc;
    BackupAnswers answers(*restObj.sessP);
    BackupObject object;
    Rc rc;
    // One object is filled again for each answer, so `take` must copy what it wants to keep. Its
    // failure ends the query at once, and `unreadable` then stays as the caller set it.
    while ((rc = cuGetBackQryResp(answers, object)).ok())
        if (const Rc taken = take(object); taken.failed()) return taken;
    unreadable = answers.skipped();
    // The end of the answers arrives as a code of its own, and is the one good way out of the
    // loop.
    return rc == rc::finished ? rc::success : rc;
}

Rc RestoreKind::buildList(restoreObj& restObj, restoreSpec& spec) {
    return spec.keepDuplicates ? rpBuildGroupList(restObj, spec) : rpBuildQueryList(restObj, spec);
}

Rc RestoreKind::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    if (!restObj.list.empty()) return rpProcessRestList(restObj, *unit.back());
    // An empty list is no failure when one of the requests has found something, for instance an
    // empty folder that stays as it is. The unit must hold at least one request, as its last one
    // is used above.
    const bool settled = std::ranges::any_of(unit, &restoreSpec::objectsAdded);
    return settled ? restObj.report(RestoreNews::finished) : Rc(abortReason::noMatch);
}

// --- All kinds ---

fileSpec_t inSnapshot(const restoreSpec& spec, std::u16string_view hl, std::u16string_view ll) {
    fileSpec_t object = spec.srcFileSpec;
    object.hl = hl;
    object.ll = ll;
    // Only for requests with a LocalSource: the result of find() is used without a test.
    object.space.edit().volAlias = spec.extras.find<LocalSource>()->volume;
    fmSetSpecUseVolAlias(object, true);
    return object;
}

RestoreKinds::RestoreKinds()
    : kinds{{RestoreFunc::restore, &files},
            {RestoreFunc::restoreUnlooked, &unlookedFiles},
            {RestoreFunc::vssComponent, &componentFiles}},
      noQuery(&streamedFiles),
      endNoQuery(nqrNotifyEndOfNoQryRestore) {}

const RestoreKinds& restoreKinds() {
    static const RestoreKinds filesAlone;
    // Whoever has joined more kinds makes them current; without that, the table of files alone is
    // built at the first call and kept.
    const RestoreKinds* const joined = current<RestoreKinds>();
    return joined ? *joined : filesAlone;
}

RestoreKind* kindOf(const restoreSpec& spec) {
    const RestoreKinds& all = restoreKinds();
    // The order decides: a local source goes before a restore without query, and both before the
    // function. A function that nobody has joined gives null, which ListBuilder::ask() turns into
    // systemError.
    if (spec.extras.find<LocalSource>()) return all.local;
    if (spec.noQryRestore) return all.noQuery;
    const auto found = all.kinds.find(spec.func);
    return found == all.kinds.end() ? nullptr : found->second;
}

BackupQuery questionOf(const restoreObj& restObj, const restoreSpec& spec, const fileSpec_t& named,
                       ObjType type) {
    // Without a date the moment is an empty dsDate, and without a correlation table the token is
    // 0.
    return {.spec = named,
            .objType = type,
            .node = spec.nodeName,
            .owner = spec.ownerName,
            .objState = restObj.objState,
            .pitDate = spec.pitDate.value_or(dsDate()),
            .tocSetToken = spec.corrTable ? spec.corrTable->ctGetObjSetId() : 0};
}

}  // namespace zar
