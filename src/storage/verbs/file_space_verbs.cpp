// The file spaces of a node: what it has, and changes to them.
#include <algorithm>
#include <vector>

#include "base/codes.h"
#include "session/session.h"
#include "storage/catalogue/deleted_file_spaces.h"
#include "storage/catalogue/left_folders.h"
#include "storage/catalogue/read_rights.h"
#include "storage/verbs/change_run.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/verb_families.h"
#include "verbs/run_history.h"
#include "wire/all_verbs.h"
#include "wire/name_pattern.h"

namespace zar {
namespace {

// --- Questions: three forms of the answer, each with the fields of the one before ---

template <class Answer>
Rc sendFileSpace(ClientSession& session, const StoredFileSpace& fs) {
    Answer answer;
    answer.fsName.setWire(fs.name);
    answer.fsID = fs.id;
    answer.fsType.setWire(fs.type);
    answer.fsInfo = fs.info;
    answer.dirDelimiter = static_cast<char>(fs.delimiter);
    answer.codePage = fs.codePage;
    answer.backStartDate = verbDate(fs.backStart);
    answer.backCompleteDate = verbDate(fs.backComplete);
    answer.occupancy = fs.occupancy;
    answer.capacity = fs.capacity;
    if constexpr (requires { answer.incrImageDate; }) {
        answer.incrImageDate = verbDate(fs.imageDate);
        answer.deletionDate = verbDate(fs.deletion);
        answer.maxPathLength = fs.maxPathLength;
        answer.objectCount = fs.objectCount;
    }
    if constexpr (requires { answer.lastBackOpDate; }) {
        answer.lastBackOpDate = verbDate(fs.lastBackup);
        answer.lastArchOpDate = verbDate(fs.lastArchive);
        answer.lastSpMgOpDate = verbDate(fs.lastMigration);
        answer.entityName.setWire(fs.entityName);
        answer.entityType.setWire(fs.entityType);
        answer.parentName.setWire(fs.parentName);
        answer.entityInfoBitMap = fs.entityInfo;
        answer.protectSize = fs.protectSize;
        answer.macAddress.setWire(fs.macAddress);
    }
    return send(session.line, answer);
}

Rc fileSpaces(ClientSession& session, const auto& question) {
    const ByteView name = question.fsName.wire();
    CataloguePool::Lease catalogue;
    ReadRights rights;
    std::vector<StoredFileSpace> all;
    Rc rc = session.store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = rights.find(session.asker(), *catalogue, question.node);
    if (rc.ok()) rc = catalogue->listFileSpaces(rights.node(), all);
    if (rc.failed()) return session.endQuestion(abortReason::ofSearch(rc));
    const NamePattern pattern(name);
    const auto sendOne =
        session.announces(ServerFunction::version7_1)  ? sendFileSpace<verb::FSQryRespEnhanced2>
        : session.announces(ServerFunction::utf8Names) ? sendFileSpace<verb::FSQryRespEnhanced>
                                                       : sendFileSpace<verb::FSQryResp>;
    bool found = false;
    for (const StoredFileSpace& fileSpace : all) {
        if (!name.empty() && !pattern.matches(fileSpace.name)) continue;
        if (!rights.seesFileSpace(fileSpace.id)) continue;
        if (const Rc sent = sendOne(session, fileSpace); sent.failed()) return sent;
        found = true;
    }
    return session.endQuestion(found ? 0 : abortReason::noMatch);
}

// --- Changes ---

std::uint16_t fsAdd(ChangeRun& run, const verb::FSAdd& verb) {
    if (verb.fsName.empty()) return abortReason::system;
    StoredFileSpace record;
    record.node = run.context.node;
    record.name = copied(verb.fsName.wire());
    record.type = copied(verb.fsType.wire());
    record.info = copied(verb.fsInfo);
    record.delimiter = static_cast<std::uint8_t>(verb.dirDelimiter);
    record.codePage = verb.codePage;
    record.occupancy = verb.occupancy;
    record.capacity = verb.capacity;
    const Rc rc = run.catalogue.saveFileSpace(record);
    run.objects.description.rows(Told::fileSpaces, record.id);
    return rc == rc::alreadyExists ? abortReason::fileSpaceExists : abortReason::of(rc);
}

// Archives that are held stay, and so does what they lie in.
std::uint16_t checkArchives(ChangeRun& run, std::uint32_t fileSpace) {
    bool held = false;
    Rc rc = holdsArchives(run.catalogue, fileSpace, held);
    if (rc.failed()) return abortReason::of(rc);
    if (held) return abortReason::held;
    const auto any = run.catalogue.sql().value(
        rc, "SELECT 1 FROM directories WHERE fileSpace = ? AND repository = ? LIMIT 1", fileSpace,
        Repository::archive);
    if (rc.failed()) return abortReason::of(rc);
    return any && !run.context.settings.archiveDelete ? abortReason::notServed : std::uint16_t{0};
}

std::uint16_t fsDel(ChangeRun& run, const verb::FSDel& verb) {
    const bool one = verb.repository == Repository::backup || verb.repository == Repository::archive;
    if (verb.repository != Repository::archive && !run.context.settings.backupDelete)
        return abortReason::notServed;
    StoredFileSpace* fileSpace = nullptr;
    if (const std::uint16_t refused = run.own(verb.fsID, fileSpace)) return refused;
    if (verb.repository != Repository::backup)
        if (const std::uint16_t refused = checkArchives(run, fileSpace->id)) return refused;
    Rc asked;
    if (verb.repository != Repository::archive &&
        run.objects.groupsInUse().areIn(run.catalogue.sql(), fileSpace->id, asked))
        return abortReason::inUse;
    if (asked.failed()) return abortReason::of(asked);
    const Rc rc = deleteFileSpace(run.catalogue, run.objects, *fileSpace,
                                  one ? verb.repository : Repository::all, run.now);
    run.forgetFileSpaces();
    return abortReason::of(rc);
}

std::uint16_t fsUpd(ChangeRun& run, const auto& verb) {
    StoredFileSpace* known = nullptr;
    if (const std::uint16_t refused = run.own(verb.fsID, known)) return refused;
    const std::uint64_t what = verb.actionVector;
    if (what == fsUpdate::runBegins) {
        run.isNamed = true;
        return abortReason::of(run.runsIn(verb.fsID).begin(verb.fsInfo, run.now));
    }
    StoredFileSpace record = *known;
    if ((what & (fsUpdate::name | fsUpdate::renameState)) && !verb.fsName.empty())
        record.name = copied(verb.fsName.wire());
    if ((what & fsUpdate::type) && !verb.fsType.empty()) record.type = copied(verb.fsType.wire());
    if ((what & fsUpdate::info) && !verb.fsInfo.empty()) record.info = copied(verb.fsInfo);
    if (what & fsUpdate::delimiter) record.delimiter = static_cast<std::uint8_t>(verb.dirDelimiter);
    if (what & fsUpdate::occupancy) record.occupancy = verb.occupancy;
    if (what & fsUpdate::capacity) record.capacity = verb.capacity;

    Seconds when = run.now, given = 0;
    if constexpr (requires { verb.dateTimeStamp; }) {
        given = secondsOf(verb.dateTimeStamp);
        if (given != 0) when = given;
        if (what & fsUpdate::maxPathLength) record.maxPathLength = verb.maxPathLength;
        if (what & fsUpdate::objectCount) record.objectCount = verb.objectCount;
    }
    if (what & fsUpdate::backupStarts) record.backStart = when;
    if (what & fsUpdate::backupCompleted) record.backComplete = when;
    if (what & (fsUpdate::incrementalImage | fsUpdate::fullImage)) record.imageDate = when;
    // Each use has a time of its own, though several fall into one second: who remembers the last one tells
    // by it whether there was another. What a client gives as the time of a transaction stays: it compares
    // that.
    const Seconds before =
        std::max({known->backStart, known->backComplete, known->lastBackup, known->deletion});
    const bool isUse = what & (fsUpdate::backupStarts | fsUpdate::backupCompleted);
    if (what & fsUpdate::backupStored)
        record.lastBackup = given != 0 ? given : std::max(when, before + 1);
    else if (isUse && when <= before && (known->backComplete != 0 || known->lastBackup != 0))
        (what & fsUpdate::backupCompleted ? record.backComplete : record.lastBackup) = before + 1;
    if (what & fsUpdate::archiveStored) record.lastArchive = when;
    if (what & fsUpdate::migrationStored) record.lastMigration = when;
    if constexpr (requires { verb.entityName; }) {
        if (what & fsUpdate::entity) {
            record.entityName = copied(verb.entityName.wire());
            record.entityType = copied(verb.entityType.wire());
            record.parentName = copied(verb.parentName.wire());
            record.entityInfo = verb.entityInfoBitMap;
        }
        if (what & fsUpdate::protectSize) record.protectSize = verb.protectSize;
        if (what & fsUpdate::macAddress) record.macAddress = copied(verb.macAddress.wire());
    }
    Rc rc = run.catalogue.saveFileSpace(record);
    run.objects.description.rows(Told::fileSpaces, record.id);
    if (rc.ok() && what & fsUpdate::runEnds) rc = run.runsIn(record.id).end(verb.fsInfo, run.now);
    if (rc.ok() && what & (fsUpdate::backupStored | fsUpdate::backupCompleted)) {
        rc = run.runsIn(record.id).end({}, run.now);
        std::vector<std::uint64_t> folders;
        if (rc.ok()) rc = LeftFolders(run.catalogue.sql()).bringBack(record.id, folders);
        for (const std::uint64_t folder : folders) run.objects.tellChanged(folder);
    }
    if (rc.ok()) *known = std::move(record);
    return rc == rc::alreadyExists ? abortReason::fileSpaceExists : abortReason::of(rc);
}

constexpr AnswerRow answers[] = {
    answerBy<fileSpaces<verb::FSQry>>(When::inTransaction),
    answerBy<fileSpaces<verb::FSQryEnhanced>>(When::inTransaction),
};
constexpr ChangeRow changes[] = {
    {verb::FSAdd::code, Data::none, changeBy<fsAdd>},
    {verb::FSDel::code, Data::goes, changeBy<fsDel>},
    {verb::FSUpd::code, Data::none, changeBy<fsUpd<verb::FSUpd>>},
    {verb::FSUpdEx::code, Data::none, changeBy<fsUpd<verb::FSUpdEx>>},
    {verb::FSUpdEnhanced::code, Data::none, changeBy<fsUpd<verb::FSUpdEnhanced>>},
};

}  // namespace

extern const VerbFamily fileSpaceVerbs{answers, changes};

}  // namespace zar
