// Brings one backed-up component of a writer back as a whole: the writer stops, what is there goes aside,
// the files come, and the writer goes on; or everything is as it was before.
//
//     VssRestore restore(session);
//     VssRestoreRequests requests;
//     Rc rc = restore.vssInitRestSpec(backup.token, u"", requests);
//     if (rc.ok()) rc = restore.vssPreRestore();
//     if (rc.ok()) rc = vssRunRestore(session, requests);
//     rc = restore.vssPostRestore(rc);
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "cluster/restore_checks.h"
#include "restore/restore_spec.h"
#include "session/session.h"
#include "vss/kept_components.h"
#include "vss/requestor.h"
#include "vss/restore_token.h"

namespace zar {

using VssRestoreRequests = std::vector<std::shared_ptr<restoreSpec>>;

class VssRestore {
public:
    explicit VssRestore(std::shared_ptr<SessionObject> session) : session_(std::move(session)) {}
    ~VssRestore();
    VssRestore(const VssRestore&) = delete;
    VssRestore& operator=(const VssRestore&) = delete;

    // Into a folder, or to where it was. 4353 when its documents can't be had.
    Rc vssInitRestSpec(std::u16string_view token, std::u16string_view folder, VssRestoreRequests& requests);
    // 4352 when programs work with the files that nobody can stop, 4346 for other failures.
    Rc vssPreRestore();
    // `data`: how the files came. Answers that, or 4347 when the writer does not go on.
    Rc vssPostRestore(Rc data);

    // Where its files go.
    const std::vector<std::u16string>& places() const { return places_; }

private:
    Rc fetchDocuments(const VssRestoreToken& token, std::uint32_t fsID);
    Rc selectComponent(std::u16string_view folder, restoreSpec& request);
    Rc readFromSnapshot(const restoreSpec& request, VssRestoreRequests& requests);

    const std::shared_ptr<SessionObject> session_;
    VssRequestor requestor_;
    KeptComponents kept_;
    vssCompInfo component_;
    std::vector<std::u16string> places_;
    ClusterDatabaseRestore cluster_;
    bool inPlace_ = false;  // and not into a folder
    bool begun_ = false;
};

// Runs them, with whatever stands in their way replaced. Every object that fails is a failure.
class QzcStatusOutput;
Rc vssRunRestore(const std::shared_ptr<SessionObject>& session, const VssRestoreRequests& requests,
                 QzcStatusOutput* output = nullptr, bool verbose = false);

}  // namespace zar
