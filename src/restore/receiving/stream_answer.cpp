#include "restore/receiving/stream_answer.h"

#include <utility>

#include "base/answer.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/blocks/hard_links.h"
#include "filedata/codes.h"
#include "filedata/object_access.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "platform/files/files.h"
#include "platform/files/restore_notes.h"
#include "restore/choosing/destination_names.h"
#include "restore/choosing/selection.h"
#include "restore/codes.h"
#include "restore/failure_actions.h"
#include "restore/restore_controller.h"
#include "restore/writing/earlier_runs.h"
#include "restore/writing/former_folders.h"
#include "restore/writing/object_place.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "status/codes.h"
#include "verbs/codes.h"
#include "verbs/network_attributes.h"
#include "verbs/object_keys.h"
#include "wire/backup_verbs.h"
#include "wire/catalogue.h"
#include "wire/object_set_verbs.h"
#include "wire/restore_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {

// The rest of a stream may be long: nobody waits for what is of no use any more.
Rc StreamAnswer::receive() {
    const Rc received = ReceiveAndProcessVerbs(restObj_, *this), ended = groups_.finish(received);
    const Rc rc = received.ok() ? ended : received;
    if (!over_ && !isCommFailure(rc)) restObj_.sessP->breakOff();
    if (rc == rc::moreThanAnnounced && !wanted_) (void)choice_.tellRequestFailed(rc);
    if (rc.ok() && listed_.failed()) return listed_;
    if (choice_.allExcluded() && rc.ok()) return choice_.tellRequestFailed(rc::excludedFromBackup);
    return rc;
}

Rc StreamAnswer::begin(const VerbView& verb, NextObject& next) {
    switch (verb.code()) {
        case verb::BackInsNormEnhanced::code:
            return objectBegins(readVerb<verb::BackInsNormEnhanced>(verb), next);
        case verb::BackInsNorm::code:
            return objectBegins(readVerb<verb::BackInsNorm>(verb), next);
        case verb::ObjectInsNorm::code:
            if (const auto object = readVerb<verb::ObjectInsNorm>(verb))
                return object->objType == ObjType::filespace ? fileSpaceBegins(*object)
                                                             : objectBegins(object, next);
            return rc::outOfSequence;
        case verb::ObjectSetInsNorm::code:
            return checkSet(readVerb<verb::ObjectSetInsNorm>(verb));
        case verb::ObjectSetTOC::code:
        case verb::ObjectSetTOCIndex::code:
            return {};
        case verb::GetVolumeInfo::code:
            return set_ ? nqrGetVolumeInfo(verb) : rc::outOfSequence;
        case verb::Confirm::code:
            if (set_) return cuConfirmRespNum(*restObj_.sessP, ConfirmAnswer::yes, 1);  // about a volume
            return cuConfirmRespNum(*restObj_.sessP, wanted_ ? ConfirmAnswer::yes : ConfirmAnswer::skip, 0);
        case verb::RestoreObjectInfo::code:
            return offer(verb);
        case verb::MediaMount::code:
            return mediaMount(verb);

        case verb::BeginTxn::code:
            return {};
        case verb::EndTxn::code:
            if (const auto end = readVerb<verb::EndTxn>(verb)) {
                if (!set_)
                    partFailed_ = voteResult(end->vote, end->abortReasonCode);  // told again at the end
                next.step = NextObject::Step::partEnds;
                return {};
            }
            return rc::outOfSequence;
        case verb::EndNoQueryRestore::code:
            return answerEnds(readVerb<verb::EndNoQueryRestore>(verb), next);
        case verb::EndObjectNoQueryRestore::code:
            return answerEnds(readVerb<verb::EndObjectNoQueryRestore>(verb), next);
        default:
            (void)errorLogWrite(formatNarrow("RestoreFiles: Out of sequence verb: verb: %X (%s)\n",
                                             verb.code(), trVerbName(verb.code())));
            return rc::systemError;
    }
}

template <class Verb>
Rc StreamAnswer::answerEnds(const std::optional<Verb>& verb, NextObject& next) {
    if (!verb) return rc::outOfSequence;
    over_ = true;
    next.step = NextObject::Step::answerEnds;
    const bool hadNothing = verb->abortReasonCode == abortReason::noData;  // which is no failure
    return hadNothing ? rc::success : Rc(verb->abortReasonCode);
}

Rc StreamAnswer::partStands() {
    if (listed_.failed()) return listed_;
    if (const Rc why = std::exchange(partFailed_, {}); why.failed())
        if (const Rc told = choice_.tellRequestFailed(why); told.failed()) return told;
    ++run_.parts;
    restObj_.sessP->sendCachedEvents();
    if (const Rc rc = cuEndTxnResp(*restObj_.sessP, Vote::commit, false); rc.failed()) return rc;
    return restObj_.sessP->flushVerbs();
}

// --- Objects ---

Rc StreamAnswer::take(const auto& verb, BackupObject& object) {
    SessionObject& session = *restObj_.sessP;
    const TextRules rules = session.textRules().with(Unicode::byMarker);
    const auto appType = static_cast<std::uint32_t>(session.options()->appType);
    object.fsID = spec_.srcFileSpec.fsID;
    object.record = {};
    object.record.objType = verb.objType;
    object.record.objState = ObjState::active;
    if constexpr (requires { verb.backupDate; }) object.record.insDate = verb.backupDate;
    if constexpr (requires { verb.insertDate; }) {
        object.record.insDate = verb.insertDate;
        object.record.objId = verb.objId;
    }
    if constexpr (requires { verb.objBackState; })
        if (verb.objBackState == 2) object.record.objState = ObjState::inactive;
    if constexpr (requires { verb.groupObjId; }) {
        object.record.groupType = verb.groupType;
        object.record.groupObjId = verb.groupObjId;
    }
    if (const Rc rc = verb.hl.read(object.hl, rules, maxHighLevel); rc.failed()) return rc::nameTooLong;
    if (const Rc rc = verb.ll.read(object.ll, rules, maxLowLevel); rc.failed()) return rc::nameTooLong;
    if (!object.hl.empty()) ExtractSlashHack(object.hl, object.ll, object.hl.back(), appType);
    object.attrib = {};
    object.attrib.flags = 3;  // bound, by default
    if (const Rc rc = NetToAttrib(verb.objInfo, object.attrib); rc.failed()) return rc::attributesUndecodable;
    if (appType != applTypeApi && !testFlag(TEST_CASESENSITIVE)) CnvtName(verb.objInfo, object.hl, object.ll);
    return {};
}

template <class Verb>
Rc StreamAnswer::objectBegins(const std::optional<Verb>& verb, NextObject& next) {
    if (!verb) return rc::outOfSequence;
    next.step = NextObject::Step::begins;
    wanted_ = false;
    last_ = nullptr;
    Object& object = newObject();
    Rc told;
    if (const Rc rc = take(*verb, object.stored); rc.failed()) {
        forget(object);
        return choice_.tellFailed(object.stored, rc);
    }
    next.most = 2 * mostInStream(object.stored.attrib);
    if constexpr (requires { verb->isGroupLeader; }) {
        object.isBase = verb->isGroupLeader != 0;
        bool isFile = true;
        if (!object.isBase || verb->groupType != groupType::delta) {
            object.isBase = false;
            if (const Rc rc = takeOfSet(*verb, object, isFile); rc.failed()) return forget(object), rc;
        }
        // Sets that others have made may have older versions, too.
        if (!isFile || (!object.isBase && verb->objState == ObjState::inactive)) {
            if (isFile && spec_.deletesInactive) deleteThere(object);
            forget(object);
            return {};
        }
    }
    rcResetReplaceAnswer(restObj_);
    if (!isWanted(object, told)) {
        forget(object);
        return told;
    }
    wanted_ = true;
    last_ = &object;
    if constexpr (requires { verb->clientEncrKey; })
        if (!verb->clientEncrKey.bytes.empty())
            if (const Rc rc = cuTakeObjectKey(*restObj_.sessP, verb->clientEncrKey.bytes, next.ownKey);
                rc.failed())
                return end(object, {.rc = rc});
    next.entry = &object;
    next.replace = restObj_.replaceAnswer;
    next.mayWait = !object.isBase && object.baseId == 0;
    next.comesOnce = set_.has_value();
    return {};
}

// It has no data. Of some the files stay in the set.
Rc StreamAnswer::fileSpaceBegins(const verb::ObjectInsNorm& entry) {
    bool isFile = false;
    Rc told;
    if (const Rc rc = groups_.take(restObj_, spec_, entry, {}, isFile, told); rc.failed()) return rc;
    return told.failed() ? choice_.tellRequestFailed(told) : rc::success;
}

// Other servers put more than files into their sets.
Rc StreamAnswer::takeOfSet(const verb::ObjectInsNorm& entry, Object& object, bool& isFile) {
    Rc told;
    if (const Rc rc = groups_.take(restObj_, spec_, entry, object.stored, isFile, told); rc.failed())
        return choice_.tellFailed(object.stored, rc);
    if (told.failed()) return choice_.tellRequestFailed(told);
    if (!isFile) return {};
    object.origin = groups_.originOf(entry, object.stored);
    goBelow(entry.hlFilter.text(restObj_.sessP->textRules().with(Unicode::byMarker)));
    return {};
}

// The server says below which folder it has looked.
void StreamAnswer::goBelow(std::u16string_view hlFilter) {
    if (hlFilter.empty() || !spec_.destFileSpec) return;
    const std::u16string_view top = hlFilter.substr(0, hlFilter.rfind(spec_.srcFileSpec.space->dirDelimiter));
    if (top == spec_.srcFileSpec.hl) return;
    spec_.srcFileSpec.hl = top;
    spec_.selection = std::make_shared<const Selection>(Selection::ofRequest(spec_));
}

void StreamAnswer::deleteThere(const Object& object) {
    RestoredName name;
    const BackupObject& stored = object.stored;
    if (spec_.selection->partOf(stored.hl, stored.ll) < Selection::Part::itself) return;
    if (!spec_.destFileSpec || rpBuildOneFile(spec_, stored.hl, stored.ll, name).failed()) return;
    const fileSpec_t place = destinationSpec(spec_, name.hl, name.ll);
    const bool isItself = fmGetFullName(place) == spec_.srcFileSpec.fs.str() + stored.hl + stored.ll;
    if (!isItself && spec_.fileRun->folders.mayWrite(fmGetFullName(place))) (void)fioDelete(place);
}

// Those that stay out were told of, or are nothing to tell of.
bool StreamAnswer::isWanted(Object& object, Rc& told) {
    const BackupObject& stored = object.stored;
    const Selection::Part part = spec_.selection->partOf(stored.hl, stored.ll);
    const bool isOnTheWay = part == Selection::Part::above && objectType::isDirectory(stored.attrib.type);
    if (!isOnTheWay && part < Selection::Part::itself) {
        if (!spec_.selection->hasPatterns() && !set_) told = choice_.tellFailed(stored, rc::notAskedFor);
        return false;
    }
    if (!choice_.wants(object.stored, told)) return false;
    spec_.objectsAdded |= !spec_.filesOnly || !objectType::isDirectory(object.stored.attrib.type);
    const bool isBase = object.isBase;
    static_cast<restListEntry&>(object) = choice_.entryOf(object.stored);
    object.place = choice_.destination();
    object.destHl = object.place.hl;
    object.destLl = object.place.ll;
    object.isBase = isBase;
    if (object.origin) {
        object.fs = object.origin->fileSpace;
        if (!object.hasDestination) object.destFs = object.origin->here;
    }
    if (isBase) object.baseId = 0;
    if (rcIsExcluded(restObj_, object.attrib)) return false;
    if (object.isDirectory()) return isWantedFolder(object, told);
    run_.hasDirectories = true;
    const Standing standing = run_.repeats ? standingOf(object) : Standing::other;
    if (standing == Standing::whole) {
        restObj_.shared.databaseLogs->hasCome(getDestFileSpec(object));
        linkWrittenBefore(getDestFileSpec(object), object.attrib, *spec_.fileRun);
        return false;
    }
    if (isBase) return true;
    if (run_.goesOn && standing == Standing::writtenSince) {
        told = rpTellFailed(restObj_, object, rc::writtenSince);
        return false;
    }
    if (standing == Standing::unproven) restObj_.replaceAnswer = ReplaceAnswer::replaceForced;
    if (restObj_.replaceAnswer != ReplaceAnswer::ask || !places_.has(object)) return true;
    rpSetEntryNotifyInfo(restObj_, object);
    const Rc answer = rcPromptFileExists(restObj_, object);
    if (answer.failed() && answer != answer::skip) told = answer;
    return answer.ok();
}

// A folder that stays, since it has the rights of the stored one: what belongs into it comes into this very
// one, whatever gets its name meanwhile.
static bool holdAsStored(RestoreRun& run, fileSpec_t folder, const attrib_t& stored) {
    const std::u16string name = fmGetFullName(folder);
    DWORD error = 0;
    folder.folder = Folder::open(w32AddLongPathPrefix(name), Folder::Links::trusted, error);
    attrib_t now;
    if (!folder.folder || fioGetAttrib(folder, now).failed() || fioHasOtherRights(stored, now)) return false;
    const FileHandle held(uc_CreateFile(folder.folder->nameOf(), READ_CONTROL,
                                        FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_EXISTING,
                                        FILE_FLAG_BACKUP_SEMANTICS, error));
    run.folders.know(name, held.get());
    return true;
}

// What stays as it is may be another folder, which somebody has made while the name was free. Nothing comes
// into it that was closed to him.
bool StreamAnswer::asksForRights(Object& folder) {
    if (!choice_.isHere(folder.place)) return false;
    if (!choice_.hasOtherRights(folder.stored) &&
        (folder.stored.attrib.dep.dwSecDescSize == 0 ||
         holdAsStored(*spec_.fileRun, getDestFileSpec(folder), folder.stored.attrib)))
        return false;
    staying_ = fmGetFullName(getDestFileSpec(folder));
    if (!rights_)
        rights_.emplace(*restObj_.sessP, spec_.srcFileSpec, [this](const restListEntry&) {
            return std::make_unique<RightsPlace>([this](const FolderRights& then) {
                if (wasClosedToOwner(staying_, then, spec_.fileRun->hasDestination()))
                    spec_.fileRun->folders.know(staying_, nullptr);
                else if (spec_.destFileSpec && isMoreOpen(staying_, then))
                    spec_.fileRun->wasClosed(staying_);
            });
        });
    static_cast<restListEntry&>(folder) = rights_->entryOf(folder.stored);
    folder.isBase = true;  // nobody hears of it
    return true;
}

bool StreamAnswer::isWantedFolder(Object& object, Rc& told) {
    if (run_.hasDirectories) return false;
    const bool stays = spec_.filesOnly || !spec_.selection->means(object.hl, object.ll);
    if (stays && choice_.isHere(object.place)) return asksForRights(object);
    if (spec_.filesOnly) return false;
    const fileSpec_t folder = getDestFileSpec(object);
    if (run_.goesOn && spec_.fileRun->notes) {
        const RestoreNotes::Folder found = spec_.fileRun->notes->findFolder(fmGetFullName(folder));
        if (found == RestoreNotes::Folder::ofOthers) return asksForRights(object);
        if (found == RestoreNotes::Folder::onOtherDisk) told = rc::onOtherDisk;
        if (found != RestoreNotes::Folder::same) return false;
    }
    if (choice_.isFolderItself(object.stored) && choice_.stays(object.stored) &&
        (object.stored.attrib.dep.dwSecDescSize == 0 ||
         holdAsStored(*spec_.fileRun, folder, object.stored.attrib))) {
        if (object.hasDestination) run_.directories.add(object);  // a copy has its date again
        return false;
    }
    return true;
}

void StreamAnswer::takeId(std::uint64_t id) {
    Object* const object = std::exchange(last_, nullptr);
    if (!object) return;
    object->versId = id;
    if (object->again && listed_.ok()) listed_ = restObj_.list.rpAdd(*object);
    if (object->ended) forget(*object);
}

Rc StreamAnswer::end(restListEntry& entry, const ObjectResult& result) {
    Object& object = static_cast<Object&>(entry);
    const Rc rc = judge(object, result);
    object.ended = true;
    if (&object == last_) return rc;
    if (object.again && listed_.ok()) listed_ = restObj_.list.rpAdd(object);
    forget(object);
    return rc;
}

Rc StreamAnswer::judge(Object& object, const ObjectResult& result) {
    if (object.isBase) {
        if (!result.stands) restObj_.bases.failed(object.versId, result.rc);
        return result.rc == rc::abortedByUser ? result.rc : rc::success;
    }
    restObj_.bases.forget(object.baseId);
    if (result.stands && object.isDirectory()) run_.directories.add(object);
    if (result.rc.ok()) return {};
    if (result.known) return result.rc == answer::skipped ? rc::success : result.rc;
    Verdict verdict =
        result.stands ? Verdict::goOn : verdictOn(result.rc, result.atPlace ? MetAt::place : MetAt::stream);
    if (result.rc == answer::retry) verdict = Verdict::alone;
    ZAR_TRACE(TR_RESTORE, "RestoreFiles: '%s%s%s' failed, rc = %d\n", object.fs, object.hl, object.ll,
              result.rc);
    switch (verdict) {
        case Verdict::stop:
            return result.rc;
        case Verdict::goOn:
            return rpTellFailed(restObj_, object, result.rc, result.bytes);
        case Verdict::again:
        case Verdict::alone:
            if (set_) return rpTellFailed(restObj_, object, result.rc, result.bytes);
            object.again = true;
            return {};
    }
    return rc::systemError;
}

StreamAnswer::Object& StreamAnswer::newObject() {
    if (free_.empty()) return objects_.emplace_back();
    Object& object = *free_.back();
    free_.pop_back();
    object.ended = object.again = object.isBase = false;
    object.origin = nullptr;
    return object;
}

// --- Sessions and volumes ---

// A newer server may have made it.
Rc StreamAnswer::checkSet(const std::optional<verb::ObjectSetInsNorm>& set) {
    constexpr std::uint8_t newestProtocol = 7;
    if (!set) return rc::outOfSequence;
    if (set->protocol <= newestProtocol) return {};
    ZAR_TRACE(TR_RESTORE, "RestoreFiles: cannot process backupset generated by an uplevel server\n");
    return rc::newerSet;
}

// Who began the restore may know where the set goes on; else people are asked.
Rc StreamAnswer::nqrGetVolumeInfo(const VerbView& verb) {
    const auto known = set_->next;
    set_->next = [&](VolumeOrder order, SetVolumes& volume) {
        const Rc rc = known ? known(order, volume) : rc::notFound;
        if (rc != rc::notFound) return rc;
        BackupsetVolume& asked = restObj_.notifyInfo.backupsetVolume;
        asked = {};
        asked.positionKind = static_cast<std::uint32_t>(order);
        asked.requestFlag = volume.number;
        if (const Rc answer = restObj_.notify(RestoreNews::backupsetVolume); answer.failed()) return answer;
        if (asked.name.empty()) return rc::systemError;
        constexpr std::uint32_t tape = 1;
        volume.name = asked.name;
        volume.media = asked.deviceKind == tape ? SetVolumes::Media::tape : SetVolumes::Media::file;
        return Rc();
    };
    const Rc rc = cuAnswerVolumeQuestion(*restObj_.sessP, verb, *set_);
    set_->next = known;
    return rc;
}

Rc StreamAnswer::offer(const VerbView& verb) {
    const auto info = readVerb<verb::RestoreObjectInfo>(verb);
    if (!info) return rc::outOfSequence;
    request_.timeStamp = info->timeStamp;
    QzcRestoreController* const controller = restObj_.shared.controller;
    if (!controller || testFlag(TEST_NQRONESRVSESS)) return {};
    return controller->signalMonitor({.spec = std::make_shared<restoreSpec>(spec_),
                                      .addSessionsA = info->lanFreeSessions,
                                      .addSessionsB = info->lanSessions,
                                      .retCode = {},
                                      .endRequest = false,
                                      .additional = restObj_.sessP->attr.mode == SessionMode::lanFree});
}

Rc StreamAnswer::mediaMount(const VerbView& verb) {
    constexpr Rc skipVolume = answer::waitAlways;  // here it says that
    const auto mount = readVerb<verb::MediaMount>(verb);
    if (!mount) return rc::outOfSequence;
    const TextRules rules = restObj_.sessP->textRules().with(Unicode::byMarker);
    restNotifyInfo& info = restObj_.notifyInfo;
    info.volumes = {mount->devClassName.text(rules), mount->volumeName.text(rules)};
    info.source = {spec_.srcFileSpec.fs.str(), mount->hl.text(rules), mount->ll.text(rules)};
    info.destination = info.source;

    const std::u16string volume = info.volumes[0] + u'\\' + info.volumes[1];
    Rc& answer = restObj_.promptCode;
    if (answer == skipVolume && volume != skippedVolume_) answer = answer::askForVolume;
    if (answer == answer::askForVolume || answer == answer::skipObject)
        answer = restObj_.notify(RestoreNews::mountVolume);
    if (answer == skipVolume) skippedVolume_ = volume;

    SessionObject& session = *restObj_.sessP;
    if (answer == rc::abortedByUser) {
        if (cuMediaMountResp(session, mountAnswer::abort).ok())
            (void)session.flushVerbs();  // nothing else is sent
        return answer;
    }
    Rc told;
    std::uint8_t response = mountAnswer::mounted;
    if (answer == answer::skipObject || answer == skipVolume || answer == answer::skipAll) {
        response = mountAnswer::skip;
        told = restObj_.report(RestoreNews::failed, answer::skipped);
    } else {
        if (answer == answer::waitForVolume)
            response = mountAnswer::dontAskAgain;
        else
            answer = answer::askForVolume;
        told = restObj_.report(RestoreNews::waiting);
    }
    return told.failed() ? told : cuMediaMountResp(session, response);
}

}  // namespace zar
