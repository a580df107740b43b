// Data of objects at the server for the engine itself: they come as for a restore, and nothing is written.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/rc.h"
#include "object/file_spec.h"
#include "restore/restore_object.h"
#include "restore/writing/object_place.h"

namespace zar {

// A request whose objects are read, for the restore list. Who takes their data says so in `placeOf`.
struct ReadRequest {
    using PlaceOf = std::function<std::unique_ptr<ObjectPlace>(const restListEntry&)>;

    ReadRequest(const SessionObject& session, const fileSpec_t& like, PlaceOf placeOf);
    restListEntry entryOf(const BackupObject& object);

    restoreSpec spec;
};
bool readsObjects(const restoreSpec& spec);
// Null for an object that is restored.
std::unique_ptr<ObjectPlace> readingPlaceOf(const restListEntry& entry);

// Gives what a file holds to `taker`.
class ReadPlace : public ObjectPlace {
public:
    explicit ReadPlace(std::unique_ptr<FileDataMaker> taker) : taker_(std::move(taker)) {}

    Rc open(const restListEntry& entry, OpenMode mode) override;
    Rc write(ByteView bytes) override { return fioWrite(*stream_, bytes); }
    Rc partBegins() override { return fioResetHandleMarkers(*stream_); }
    Rc plainDataBegins(std::uint64_t size) override { return fioStartFileDataBlock(*stream_, size); }
    Rc close(bool& stands) override;

protected:
    std::unique_ptr<FileDataMaker> taker_;
    fioHandlePtr stream_;
};

// The newest version, or that of the request's moment, of what `pattern` names; or abortReason::noMatch. With
// a number the newest that came before the version which has it. Others may have made a file of that name:
// only those count that were root's alone, in the machine folder of this home or of root's usual one.
Rc rpReadMachineFile(restoreObj& restObj, const restoreSpec& request, const fileSpec_t& pattern,
                     std::string& content, std::uint64_t firstLater = 0);

}  // namespace zar
