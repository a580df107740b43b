#include "restore/receiving/reading.h"

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "platform/files/unfinished_files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/security/changed_security.h"
#include "platform/security/security.h"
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

class ReadWithSecurity final : public ReadPlace {
public:
    ReadWithSecurity(std::unique_ptr<FileDataMaker> taker, std::vector<std::uint8_t>& security)
        : ReadPlace(std::move(taker)), security_(security) {}
    Rc close(bool& stands) override {
        const Rc rc = ReadPlace::close(stands);
        security_ = fioSecurityOf(*stream_);
        return rc;
    }

private:
    std::vector<std::uint8_t>& security_;
};

bool isRootsAlone(const std::vector<std::uint8_t>& security) {
    constexpr std::uint32_t othersWrite = 022;
    Sid owner;
    return !security.empty() && GetSecurityDescriptorOwner(security, &owner) && uidOf(owner) == 0U &&
           (modeOfSecurity(security) & othersWrite) == 0;
}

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

// The folder of this home, or of root's usual one, as the server has it. On a stick anybody could have made
// one that was root's.
static bool isOfMachine(std::u16string_view folder) {
    const Machine* const machine = current<Machine>();
    const std::u16string own = machine ? pathMap().toWindows(machine->directory()) : std::u16string();
    return folder == u"\\root\\.zar\\machine" || (own.size() > 2 && own.substr(2) == folder);
}

Rc rpReadMachineFile(restoreObj& restObj, const restoreSpec& request, const fileSpec_t& pattern,
                     std::string& content, std::uint64_t firstLater) {
    content.clear();
    const dsDate moment = firstLater == 0 ? request.pitDate.value_or(dsDate()) : dsDate();
    Rc rc = cuBackQryEnh(*restObj.sessP, {.spec = pattern,
                                          .objType = ObjType::file,
                                          .node = request.nodeName,
                                          .objState = ObjState::any,
                                          .pitDate = moment});
    if (rc.failed()) return rc;
    std::vector<BackupObject> found;
    rc = forEachAnswer(BackupAnswers(*restObj.sessP), [&](const BackupObject& object) {
        if ((firstLater == 0 || object.record.objId < firstLater) && isOfMachine(object.hl))
            found.push_back(object);
    });
    if (rc.failed()) return rc;
    std::ranges::sort(found, std::ranges::greater(),
                      [](const BackupObject& one) { return one.record.objId; });
    for (const BackupObject& object : found) {
        std::vector<std::uint8_t> security;
        content.clear();
        ReadRequest reading(*restObj.sessP, pattern, [&](const restListEntry& entry) {
            return std::make_unique<ReadWithSecurity>(
                std::make_unique<Collected>(content, mostInStream(entry.attrib)), security);
        });
        if (rc = restObj.list.rpAdd(reading.entryOf(object)); rc.ok())
            rc = rpProcessRestList(restObj, reading.spec);
        if (rc.failed() || isRootsAlone(security)) return rc;
    }
    content.clear();
    return Rc(abortReason::noMatch);
}

}  // namespace zar
