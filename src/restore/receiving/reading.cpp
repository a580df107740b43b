#include "restore/receiving/reading.h"

#include <utility>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "platform/files/unfinished_files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "restore/codes.h"
#include "restore/receiving/batches.h"
#include "session/session.h"
#include "system/paths/operands.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

// Among a request's extras.
struct ReadObjects {
    ReadRequest::PlaceOf placeOf;
};

class Collected final : public FileDataMaker {
public:
    Collected(std::string& content, std::uint64_t most) : content_(content), most_(most) {}
    Rc write(ByteView bytes, const Put&) override {
        if (content_.size() + bytes.size() > most_) return rc::moreThanAnnounced;
        content_.append(bytes.begin(), bytes.end());
        return {};
    }
    Rc end(const Put&) override { return {}; }

private:
    std::string& content_;
    const std::uint64_t most_;
};

// Where the platform may make a file without a name, or a link that others don't take for theirs. The folder
// has a name of its own when no drive holds it.
fileSpec_t quietPlace() {
    constexpr std::u16string_view volume = u"\\\\?\\ZarMachine";
    fileSpec_t place;
    Machine* const machine = current<Machine>();
    if (!machine) return place;
    const std::string file = unfinishedFileName();
    std::u16string name = pathMap().toWindows(machine->file(file));
    if (name.empty()) {
        machine->paths().mapVolume(volume, machine->directory());
        name = std::u16string(volume) + u'\\' + toUtf16(file);
    }
    if (const Rc rc = parseBackOperand(name, place); rc.failed())
        ZAR_TRACE(TR_RESTORE, "No place to read at: '%s', rc = %d\n", name, rc);
    return place;
}

}  // namespace

ReadRequest::ReadRequest(const SessionObject& session, const fileSpec_t& like, PlaceOf placeOf) {
    spec.initSpec(session, like, quietPlace(), RestoreFunc::restore);
    spec.extras.get<ReadObjects>().placeOf = std::move(placeOf);
}

restListEntry ReadRequest::entryOf(const BackupObject& object) {
    const fileSpec_t& place = *spec.destFileSpec;
    restListEntry entry;
    entry.spec = &spec;
    entry.setVersion(object);
    entry.baseId = 0;  // who reads gets the data as they lie there: a difference is refused
    entry.hasDestination = true;
    entry.fsID = spec.srcFileSpec.fsID;
    entry.fs = spec.srcFileSpec.fs;
    entry.hl = object.hl;
    entry.ll = object.ll;
    entry.destFs = place.fs;
    entry.destHl = place.hl;
    entry.destLl = place.ll;
    return entry;
}

bool readsObjects(const restoreSpec& spec) {
    return spec.extras.find<ReadObjects>() != nullptr;
}

std::unique_ptr<ObjectPlace> readingPlaceOf(const restListEntry& entry) {
    const ReadObjects* const objects = entry.spec->extras.find<ReadObjects>();
    return objects ? objects->placeOf(entry) : nullptr;
}

Rc ReadPlace::open(const restListEntry& entry, OpenMode) {
    attrib_t attrib = entry.attrib;
    attrib.fileSize = 0;  // it needs no room
    const Rc rc = fioOpen(getDestFileSpec(entry), &attrib, OpenMode::writeForced, stream_);
    if (rc.ok() && taker_) fioMakeFileData(*stream_, std::move(taker_));
    return rc;
}

Rc ReadPlace::close(bool& stands) {
    const FileHandle* unnamed = nullptr;
    const Rc rc = fioEndStream(*stream_, unnamed);
    stands = rc.ok();
    return rc;
}

Rc rpReadFile(restoreObj& restObj, const restoreSpec& request, const fileSpec_t& pattern,
              std::string& content, std::uint64_t firstLater) {
    content.clear();
    const dsDate moment = firstLater == 0 ? request.pitDate.value_or(dsDate()) : dsDate();
    Rc rc = cuBackQryEnh(*restObj.sessP, {.spec = pattern,
                                          .objType = ObjType::file,
                                          .node = request.nodeName,
                                          .objState = ObjState::any,
                                          .pitDate = moment});
    if (rc.failed()) return rc;
    std::optional<BackupObject> newest;
    rc = forEachAnswer(BackupAnswers(*restObj.sessP), [&](const BackupObject& object) {
        if ((firstLater == 0 || object.record.objId < firstLater) &&
            (!newest || newest->record.objId < object.record.objId))
            newest = object;
    });
    if (rc.failed()) return rc;
    if (!newest) return Rc(abortReason::noMatch);
    ReadRequest reading(*restObj.sessP, pattern, [&](const restListEntry& entry) {
        return std::make_unique<ReadPlace>(std::make_unique<Collected>(content, mostInStream(entry.attrib)));
    });
    if (rc = restObj.list.rpAdd(reading.entryOf(*newest)); rc.failed()) return rc;
    return rpProcessRestList(restObj, reading.spec);
}

}  // namespace zar
