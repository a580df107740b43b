/*
 * Takes the writers' components of a backup set through a restore: components are added first,
 * then the writers are prepared, the caller brings the data back, and the end tells the writers
 * how that went. The component list and the requestor carry over from one step to the next. A flag
 * records whether the writers were asked to prepare, and only then does the end have anything to
 * do.
 */
#include "vss/set_writers.h"

#include "base/codes.h"
#include "base/text/dates.h"
#include "system/machine/writer_names.h"
#include "vss/codes.h"
#include "vss/component_record.h"
#include "vss/vss_texts.h"

namespace zar {

Rc ComponentsOfSet::add(const SetComponent& component) {
    vssCompInfo found;
    const Rc rc = vssParseCompGroupName(component.fs, component.hl, component.ll, found);
    // A name that cannot be parsed and one without a component both count as no match, and the
    // list stays as it was.
    if (rc.failed() || found.componentName.empty()) return abortReason::noMatch;
    components_.push_back(std::move(found));
    return {};
}

Rc ComponentsOfSet::begin(const dsDate& date) {
    constexpr std::string_view own = "ComponentsOfSet::begin";
    if (const Rc rc = requestor_.useDocumentsOf(*session_, date); rc.failed()) return rc;
    if (const Rc rc = requestor_.initializeForRestore(dateToWString(date)); rc.failed()) return rc;
    const std::shared_ptr<IVssBackupComponents>& components = requestor_.backupComponents();
    for (vssCompInfo& one : components_) {
        GUID writer;
        // Only the names are known from adding; the writer id is used after the component has been
        // read from the documents.
        Rc rc = requestor_.readComponent(one);
        if (rc.ok()) rc = writerTextToGuid(one.writerId, writer);
        if (rc.failed()) return rc;
        const HRESULT hr = components->SetSelectedForRestoreEx(
            writer, one.componentType, one.componentLogicalPath, one.componentName, true);
        // Anything but S_OK ends the preparation, other success codes included. The flag is still
        // unset then, so a later end leaves the writers alone.
        if (hr != S_OK)
            return vssFailed(own, formatText(u"SetSelectedForRestore() returned %s", vssHrName(hr)),
                             rc::writersNotPrepared);
    }
    VssAsyncPtr async;
    if (const HRESULT hr = components->PreRestore(async); hr != S_OK)
        return vssFailed(own, formatText(u"PreRestore() returned %s", vssHrName(hr)), rc::writersNotPrepared);
    // Set before waiting: PreRestore has been started, so even if the wait fails, the end still
    // has to report and call PostRestore.
    isBegun_ = true;
    return requestor_.QueryStatus(async, own).ok() ? rc::success : rc::writersNotPrepared;
}

Rc ComponentsOfSet::end(Rc data) {
    // Clears the flag as well, so a second call just hands the result back.
    if (!std::exchange(isBegun_, false)) return data;
    if (data.ok()) requestor_.keepPendingRenames();
    const std::shared_ptr<IVssBackupComponents>& components = requestor_.backupComponents();
    for (const vssCompInfo& one : components_) {
        GUID writer;
        if (writerTextToGuid(one.writerId, writer).ok())
            (void)components->SetFileRestoreStatus(writer, one.componentType, one.componentLogicalPath,
                                                   one.componentName, data.ok() ? VSS_RS_ALL : VSS_RS_NONE);
    }
    VssAsyncPtr async;
    const bool isEnded =
        components->PostRestore(async) == S_OK && requestor_.QueryStatus(async, "ComponentsOfSet::end").ok();
    // A failure of the data itself takes precedence. Trouble in PostRestore is reported only when
    // the data came back well.
    return data.ok() && !isEnded ? rc::writersNotEnded : data;
}

}  // namespace zar
