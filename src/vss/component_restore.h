// Brings one backed-up component of a writer back as a whole: the writer stops, what is there goes aside,
// the files come, and the writer goes on; or everything is as it was before.
//
//     VssRestore restore(session);
//     VssRestoreRequests requests;
//     Rc rc = restore.vssInitRestSpec(backup.token, {}, requests);
//     if (rc.ok()) rc = restore.vssPreRestore();
//     if (rc.ok()) rc = vssRunRestore(session, requests);
//     rc = restore.vssPostRestore(rc);
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "cluster/restore_checks.h"
#include "restore/restore_spec.h"
#include "vss/backup_catalogue.h"
#include "vss/component_record.h"
#include "vss/kept_components.h"
#include "vss/requestor.h"

namespace zar {

class QzcStatusOutput;
class SessionObject;

using VssRestoreRequests = std::vector<std::shared_ptr<restoreSpec>>;

// Where its files go: to where they were, below a folder, or to where a list says (restore_places.h).
struct VssTarget {
    std::u16string folder, relocationList;
    std::vector<std::u16string> taken = {};  // by others that come back with it
    bool isOriginal() const { return folder.empty() && relocationList.empty(); }

    // For its writer, in words that this one knows.
    std::u16string restoreOptions = {};
    static constexpr std::uint32_t serverData = 0x02,  // although this machine has kept it
        moreFollow = 0x04, lastOfSeveral = 0x80,       // of the same backup
        flatFiles = 0x08;                              // without its writer
    std::uint32_t flags = 0;
};

class VssRestore {
public:
    // The documents of a backup may be enciphered: `questions` hears of the key then, and outlives this.
    explicit VssRestore(std::shared_ptr<SessionObject> session, QzcStatusOutput* questions = nullptr)
        : session_(std::move(session)), questions_(questions) {}
    ~VssRestore();
    VssRestore(const VssRestore&) = delete;
    VssRestore& operator=(const VssRestore&) = delete;

    // rc::writersFailed when its documents can't be had, rc::placesUnusable and the like for a relocation
    // list that does not say where each of its files goes. A drive comes back onto a volume or into a file,
    // which `folder` names then; rc::systemVolume for the system's own.
    Rc vssInitRestSpec(std::u16string_view token, const VssTarget& target, VssRestoreRequests& requests);
    // The same up to where its files were; changes nothing.
    Rc vssReadPlaces(std::u16string_view token);
    const std::vector<std::u16string>& formerPlaces() const { return formerPlaces_; }
    // Then: whether this machine still has what it keeps of it; true for what the server has.
    bool isStillKept();
    // rc::writersBusy when programs work with the files that nobody can stop, rc::busy while somebody else
    // restores them, rc::writersNotPrepared for other failures.
    Rc vssPreRestore();
    // From any thread: a program that does not stop is not waited for.
    void cancel();
    // `data`: how the files came. Answers that, or rc::writersNotEnded when the writer does not go on.
    Rc vssPostRestore(Rc data);

    // Another one is to come back with it: they are stopped before the first file comes and go on after the
    // last, and all are new or none. It only says where its files go from then on.
    Rc join(VssRestore& other);
    // Whether a writer's components are one program's, so that this is wise.
    bool belongsTogether() const;

    enum class After { asBefore, restored, halfThere };
    After after() const { return after_; }

    // After a success: its program would have to be started, for it did not run before.
    bool needsStart() const;

    // Where its files go.
    const std::vector<std::u16string>& places() const { return places_; }

private:
    Rc fetchDocuments(const VssRestoreToken& token, std::uint32_t fsID);
    Rc placeOf(const VssFiledesc& file, const VssTarget& target, std::u16string& to) const;
    Rc selectComponent(const vssCompInfo& component, const VssTarget& target, restoreSpec& request);
    Rc tellWriter(const vssCompInfo& component, const GUID& writer, const VssTarget& target);
    Rc findAtServer(std::uint64_t& group);
    Rc restoreInitialize();
    Rc readFromImage(const VssRestoreToken& token, std::uint32_t fsID, const std::u16string& place,
                     VssRestoreRequests& requests);
    Rc readFromSnapshot(const restoreSpec& request, VssRestoreRequests& requests);

    const std::shared_ptr<SessionObject> session_;
    QzcStatusOutput* const questions_;
    std::mutex waitMutex_;  // guards these
    VssAsyncPtr waited_;
    bool isCancelled_ = false;
    VssRequestor requestor_;
    KeptComponents kept_;
    vssCompInfo component_;
    std::vector<VssRestoredComponent> above_;  // that it can't come back without
    std::u16string token_;                     // that the places were read for
    VssRestoreToken backup_;
    std::uint32_t fsID_ = 0;
    std::vector<std::u16string> formerPlaces_, places_;
    ClusterDatabaseRestore cluster_;
    std::size_t together_ = 1;  // components that come back with it
    bool inPlace_ = false, isDrive_ = false, isFlat_ = false;
    bool begun_ = false;
    After after_ = After::asBefore;
};

// Runs them, with whatever stands in their way replaced. Every object that fails is a failure.
Rc vssRunRestore(const std::shared_ptr<SessionObject>& session, const VssRestoreRequests& requests,
                 QzcStatusOutput* output = nullptr, bool verbose = false);

}  // namespace zar
