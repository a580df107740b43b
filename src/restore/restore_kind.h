// What a kind of restore does otherwise than files do. Its room derives from RestoreKind and
// joins when the engine starts:
//
//     void ImageKinds::join(BackupKinds& backups, RestoreKinds& restores) {
//         restores.kinds[RestoreFunc::image] = &restore_;
//     }
//
// Several consumers use a kind at the same time: what belongs to one request stands in the
// request's extras. A request of a kind that nobody joined is refused with rc::systemError.
#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "restore/restore_object.h"
#include "restore/restore_spec.h"
#include "restore/writing/object_place.h"
#include "verbs/backup_queries.h"

namespace zar {

struct RestoreKind {
    virtual ~RestoreKind() = default;

    // What the source names: objects of a file space that the server is asked for first, objects
    // of one that nobody looks up, or nothing that could be a path.
    enum class Names : std::uint8_t { atServer, asTheyAre, none };
    virtual Names names() const { return Names::atServer; }

    // Before anything is asked: settles what the request leaves open. The restore object's
    // rpType and objState are set for backed-up objects by then, and may be changed here.
    virtual Rc setUp(restoreObj&, restoreSpec&) { return {}; }

    // One question of the request. `take` gets each answer and ends the query with a failure;
    // `unreadable` counts those that nobody could read.
    using Take = std::function<Rc(BackupObject&)>;
    virtual Rc query(restoreObj& restObj, const restoreSpec& spec, const BackupQuery& question,
                     const Take& take, std::size_t& unreadable);

    // Else it is asked for all below a folder, and what is not meant stays out here.
    virtual bool knowsPatterns() const { return true; }

    // Fills the restore list. abortReason::noMatch when nothing matches.
    virtual Rc buildList(restoreObj& restObj, restoreSpec& spec);

    // It is in order, and what will come is known.
    virtual Rc listed(restoreObj&, const restoreSpec&) { return {}; }

    // Takes the data of an object of the list. None: a file does.
    virtual std::unique_ptr<ObjectPlace> placeOf(const restListEntry&) { return nullptr; }

    // Works the requests of a unit through; the last one says what is done. Without anything to do
    // abortReason::noMatch.
    virtual Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit);
};

class SetWriters;    // restore/receiving/system_objects.h
class VolumeRevert;  // src/snapshot/

// Among a request's extras: its objects come from this machine, where the file space is seen as it was.
struct LocalSource {
    std::u16string volume;  // "\\\\?\\GLOBALROOT\\Device\\HarddiskVolumeShadowCopy3"
    // Whole volumes may go back to its state, with the loss of all that came since.
    std::shared_ptr<VolumeRevert> revert = {};
};

// An object of such a request, as it was.
fileSpec_t inSnapshot(const restoreSpec& spec, std::u16string_view hl, std::u16string_view ll);

struct RestoreKinds {
    RestoreKinds();  // files are there from the beginning

    std::map<RestoreFunc, RestoreKind*> kinds;
    RestoreKind* noQuery = nullptr;  // for every restore with noQryRestore
    RestoreKind* local = nullptr;    // for every one with a LocalSource
    // Tells the server that all sessions of such a restore have ended. `result` is the run's.
    std::function<Rc(restoreObj&, restoreSpec&, Rc result)> endNoQuery;
    // Images of volumes at the server: rc::finished, or abortReason::noMatch. None: nobody knows images.
    std::function<Rc(SessionObject&, const fileSpec_t&)> findImages;
    // A person chooses among the objects of the list. rc::storedKindUnknown while there is none to ask.
    std::function<Rc(restoreObj&, restoreSpec&)> choose;
    // For components that a backup set holds.
    std::function<std::unique_ptr<SetWriters>(const std::shared_ptr<SessionObject>&)> writers;
    // Who hears of files that are back at their places; null when nobody wants to now.
    std::function<std::shared_ptr<RestoredObjectListener>(SessionObject&)> listener;
};

// Those of the process, or files alone.
const RestoreKinds& restoreKinds();

// Null for a request that nobody understands.
RestoreKind* kindOf(const restoreSpec& spec);

// For query(): of the request's node and owner, as of its day. `named` has to stay.
BackupQuery questionOf(const restoreObj& restObj, const restoreSpec& spec, const fileSpec_t& named,
                       ObjType type);

}  // namespace zar
