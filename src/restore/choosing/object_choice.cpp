/*
 * Decides for one object at a time whether a request takes it and under which name it lands here.
 * A call of wants runs the cheap tests on names and dates first, then works out the destination,
 * and last looks at the local disk and at places in use. The destination stays in the object as
 * shared state, and entryOf, stays and hasOtherRights read it, so they belong after wants for the
 * same object. What is refused because of a failure or an existing file is reported through the
 * request's notify record, and the answer to that report can end the request.
 */
#include "restore/choosing/object_choice.h"

#include <algorithm>
#include <utility>

#include "base/answer.h"
#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/object_access.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "object/stubs.h"
#include "options/statements/statement_matching.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/security/changed_security.h"
#include "restore/choosing/selection.h"
#include "restore/writing/database_logs.h"
#include "restore/writing/stub_access.h"
#include "settings/client_options.h"
#include "system/paths/unc_names.h"

namespace zar {

dsDate endOfVersion(const restoreSpec& spec, const qryRespObj_t& version) {
    // The expiry date counts only for an inactive version in a plain restore without a point in
    // time; otherwise the zero date stands for "not ended".
    const bool isNewest = version.isActive() || spec.pitDate || spec.func != RestoreFunc::restore;
    return isNewest ? dsDate() : version.expDate;
}

bool OtherDisks::hold(std::u16string_view hl) const {
    return std::ranges::any_of(folders, [&](const auto& folder) { return isWithin(hl, folder); });
}

ObjectChoice::ObjectChoice(restoreObj& restObj, restoreSpec& spec)
    : restObj_(restObj), spec_(spec), statements_(restObj.options->inclExcl) {
    // The methods below dereference spec.selection without a check, so this has to come before the
    // first of them.
    settleSelection(spec);
}

bool ObjectChoice::wants(BackupObject& object, Rc& told) {
    if (const auto* const others = spec_.extras.find<OtherDisks>(); others && others->hold(object.hl))
        return false;
    if (const auto* const known = spec_.extras.find<KnownPlaces>();
        known && known->taken.contains(object.hl + object.ll))
        return false;
    // Folders that are fetched because objects need them skip the date window; an old folder may
    // hold a new file.
    if (!passesDirectories_ && !isInWindow(object)) return false;
    // As of a day a store tells all that there was then.
    if (spec_.func == RestoreFunc::deleteBackup && spec_.pitDate &&
        spec_.stateSelector != StateSelector::any &&
        object.record.isActive() != (spec_.stateSelector == StateSelector::active))
        return false;
    // This only sets flags and never refuses, so an excluded object still goes through the tests
    // below and can end up wanted.
    if (statements_ && statements_->restoreExcludes) rpCheckRestoreExclude(object);
    // Fills destination_, which the folder and file tests below rely on. On failure the object is
    // reported and left out, and the answer to the report goes to the caller in told.
    if (const Rc named = rpBuildOneFile(spec_, object.hl, object.ll, destination_); named.failed()) {
        told = tellFailed(object, named);
        return false;
    }
    if (objectType::isDirectory(object.attrib.type)) return wantsFolder(object);
    // Who names a folder does not mean the file of its name that there is now, or was before.
    const bool meansFolder = spec_.bringsObjects || spec_.extras.find<FolderAlone>();
    if (meansFolder && spec_.selection->leavesOutFile(object.hl, object.ll)) return false;
    // The local file is looked at first; only one that would be written is checked against places
    // in use. Either refusal still counts as a decision, hence objectsAdded, so the request does
    // not look as if nothing had been found.
    if (!spec_.bringsObjects || !(staysAsItIs(object, told) || goesToPlaceInUse(false))) return true;
    spec_.objectsAdded = true;
    return false;
}

bool ObjectChoice::hasPlace(std::u16string_view hl, std::u16string_view ll, const RestoredName& place) const {
    // The root of a file space goes to a root only.
    if (hl.size() < 2 && ll.size() < 2 && (place.hl.size() > 1 || place.ll.size() > 1)) return false;
    if (!spec_.destFileSpec) return true;
    // A destination with a file name of its own can take just the named object, not what lies
    // above or inside it.
    if (!spec_.destFileSpec->ll.empty()) return spec_.selection->partOf(hl, ll) == Selection::Part::itself;
    return (spec_.preservePath != PreservePath::none || spec_.dirsOnly) && spec_.selection->kept(hl);
}

bool ObjectChoice::isHere(const RestoredName& folder) const {
    const fileSpec_t place = destinationSpec(spec_, folder.hl, folder.ll);
    const std::u16string name = fmGetFullName(place);
    const bool isMade = (spec_.fileRun && spec_.fileRun->folders.lacksEntry(name)) ||
                        isUnfinished(w32AddLongPathPrefix(name), name);
    // Any answer but notFound counts as being here, so a folder that cannot be read is not taken
    // for a missing one.
    return !isMade && fioCheckFileAccess(place) != rc::notFound;
}

bool ObjectChoice::wantsFolder(const BackupObject& object) {
    using Part = Selection::Part;
    using Contents = Selection::Contents;
    const Part part = spec_.selection->partOf(object.hl, object.ll);
    const Contents contents = spec_.selection->contents();
    // When only files are meant, folders inside the selection drop out; the named folder and those
    // above it can still be needed to hold the files, but only if the request brings objects.
    if (contents == Contents::files && (part == Part::inside || !spec_.bringsObjects)) return false;
    if (!spec_.bringsObjects) return true;
    if (!hasPlace(object.hl, object.ll, destination_)) return false;
    // Without an onTheWay set there is no such limit; with one, a folder above the selection must
    // be in it.
    if (const auto* const known = spec_.extras.find<KnownPlaces>();
        part == Part::above && known && known->onTheWay && !known->onTheWay->contains(object.hl + object.ll))
        return false;
    // Folders above the selection are not checked for places in use; the named one and those
    // inside are.
    return part == Part::above || !goesToPlaceInUse(true);
}

bool ObjectChoice::isFolderItself(const BackupObject& object) const {
    return spec_.bringsObjects && objectType::isDirectory(object.attrib.type) &&
           spec_.selection->contents() != Selection::Contents::none &&
           spec_.selection->partOf(object.hl, object.ll) == Selection::Part::itself;
}

bool ObjectChoice::stays(const BackupObject& folder) const {
    // The disk is asked last, and rights are compared only for a folder that is here.
    return !spec_.restart && restObj_.shared.globalData->replaceMode != Replace::all &&
           isHere(destination_) && !hasOtherRights(folder);
}

bool ObjectChoice::hasOtherRights(const BackupObject& folder) const {
    attrib_t local;
    // If the server's copy has no security descriptor, or the local attributes cannot be read, the
    // rights count as the same and an existing folder can stay.
    return folder.attrib.dep.dwSecDescSize != 0 &&
           fioGetAttrib(destinationSpec(spec_, destination_.hl, destination_.ll), local).ok() &&
           fioHasOtherRights(folder.attrib, local);
}

restListEntry ObjectChoice::entryOf(const BackupObject& object) const {
    const fileSpec_t& source = spec_.srcFileSpec;
    restListEntry entry;
    entry.spec = &spec_;
    entry.setVersion(object);
    entry.ended = endOfVersion(spec_, object.record);
    // An object that carries no file space number takes the request's: 0 with a request for 7
    // gives 7.
    entry.fsID = object.fsID ? object.fsID : source.fsID;
    entry.fs = source.fs;
    entry.hl = object.hl;
    entry.ll = object.ll;
    entry.destFs = spec_.destFileSpec ? spec_.destFileSpec->fs : source.fs;
    entry.destHl = destination_.hl;
    entry.destLl = destination_.ll;
    entry.mountWait = !restObj_.shared.globalData->tapePrompt;
    entry.hasDestination = spec_.destFileSpec.has_value();
    // A stub that comes back alone must not wait for a base, so the link to it is cleared and the
    // entry becomes a plain file. This needs the attributes that setVersion has filled in.
    if (entry.baseId && psIsParvexStubFile(entry.attrib) &&
        psParvexDeltaBaseCheck(entry) == StubComesBack::alone) {
        entry.baseId = 0;
        entry.objType = ObjType::file;
    }
    return entry;
}

bool ObjectChoice::isInWindow(const BackupObject& object) const {
    // Both ends belong to the window, and a missing end leaves that side open.
    const dsDate& date = object.record.insDate;
    return (!spec_.fromDate || date >= *spec_.fromDate) && (!spec_.toDate || date <= *spec_.toDate);
}

// A local file that the user's options protect.
bool ObjectChoice::staysAsItIs(const BackupObject& object, Rc& told) {
    const bool never = restObj_.shared.globalData->replaceMode == Replace::no;
    if (!never && !spec_.restoreIfNewer) return false;
    const fileSpec_t place = destinationSpec(spec_, destination_.hl, destination_.ll);
    // Three answers: false lets the file be written, true keeps it even if nothing is there, and
    // none leaves it to the ordinary rule below. Under that rule a file stays if it exists and
    // either replacing is off or the write times do not call for it.
    const std::optional<bool> asDatabase =
        restObj_.shared.databaseLogs->logStays(place, never && !spec_.restart);
    if (asDatabase == false) return false;
    attrib_t local;
    const bool isThere = fioGetAttrib(place, local).ok();
    if (!asDatabase && (!isThere || (!never && fioCmpWriteTime(object.attrib, local)))) return false;
    restObj_.shared.databaseLogs->stays(place, local);
    // Only a file that exists is reported, as local is filled in only then.
    if (isThere) told = tellSkipped(object, local);
    return true;
}

// Who names a place with backups, or something in it, gets it back. A running database needs its folders as
// they are: one that it has removed would keep it from starting again.
bool ObjectChoice::goesToPlaceInUse(bool isFolder) {
    if (spec_.func != RestoreFunc::restore && spec_.func != RestoreFunc::retrieve) return false;
    const bool isSpecial = PlacesInUse::isSpecial(destination_.ll);
    // One answer serves the other files of a folder, so a thousand files in \home\a need one
    // lookup. Special names are looked up each time and clear the memory, since their answer says
    // nothing about their neighbours.
    if (!isFolder && !isSpecial && askedFolder_ == destination_.hl) return isAskedInUse_;

    PlacesInUse& places = restObj_.shared.globalData->placesInUse;
    fileSpec_t named = spec_.destFileSpec ? *spec_.destFileSpec : spec_.srcFileSpec;
    if (!spec_.destFileSpec) {
        named.hl = spec_.selection->top();
        named.ll = {};
    }
    // Slashes at the end are stripped: /home/a/ becomes /home/a, and the root becomes an empty
    // string.
    std::string top(LinuxPath(fmGetFullName(named) + u'\\').view());
    while (top.ends_with('/')) top.pop_back();
    const std::u16string object = fmGetFullName(destinationSpec(spec_, destination_.hl, destination_.ll));
    // The folder part is all before the last backslash. This answer comes without a message and
    // holds for the whole folder.
    if (!isFolder && isOfRunningPrograms(std::u16string_view(object).substr(0, object.rfind(u'\\')))) {
        askedFolder_ = destination_.hl;
        return isAskedInUse_ = true;
    }
    std::string file(LinuxPath(object).view()), place;
    if (isFolder)
        file += '/';
    else
        place = places.placeOf(top, file, spec_.destFileSpec.has_value());
    const char16_t* why =
        u"newer backups need it. Name it, or another folder to restore into, to get it back.";
    // Folders get here with an empty place, so for them only the database question is asked; for
    // files it is the second one, and the reason changes with it.
    if (place.empty()) {
        place = places.databaseOf(top, file);
        why = u"a database runs there. End its program before, or name another folder to restore into.";
    }
    const bool isInUse = !place.empty();
    if (!isFolder) {
        askedFolder_ = isSpecial ? std::nullopt : std::optional(destination_.hl);
        isAskedInUse_ = isInUse;
    }
    // The message and the raised return code come only while the place is news, not for each
    // object in it.
    if (isInUse && places.isNews(place)) {
        nlOutputMsg(Severity::W,
                    formatText(u"%s stays as it is: %s", typedPathOf(windowsPathOf(place)), why));
        raiseGlobalRC(somethingLeftOut);
    }
    return isInUse;
}

void ObjectChoice::fillNews(const BackupObject& object) {
    restNotifyInfo& info = restObj_.notifyInfo;
    info.fsID = object.fsID;
    info.source = {spec_.srcFileSpec.fs.str(), object.hl, object.ll};
    info.destination = {destinationSpec(spec_, {}, {}).fs.str(), destination_.hl, destination_.ll};
    // This points into the caller's object, so whoever reports must clear it afterwards.
    info.attrib = &object.attrib;
    info.hasDestination = spec_.destFileSpec.has_value();
}

Rc ObjectChoice::tellSkipped(const BackupObject& object, const attrib_t& local) {
    fillNews(object);
    restNotifyInfo& info = restObj_.notifyInfo;
    info.attrib = &local;
    info.serverAttrib = &object.attrib;
    info.promptKind = PromptKind::skip;
    const Rc told = restObj_.report(RestoreNews::fileExists, answer::skip);
    info.promptKind = PromptKind::ask;
    info.attrib = info.serverAttrib = nullptr;
    // Only an abort by the user gets through; other answers become success, so that a skipped file
    // does not end the request.
    return told == rc::abortedByUser ? told : rc::success;
}

Rc ObjectChoice::tellFailed(const BackupObject& object, Rc why) {
    // The destination may not have been worked out, so the object's own name stands in for it;
    // this overwrites what wants left there.
    destination_ = {object.hl, object.ll};
    fillNews(object);
    spec_.objectsAdded = true;
    const Rc told = restObj_.report(RestoreNews::failed, why);
    restObj_.notifyInfo.attrib = nullptr;
    return told;
}

Rc ObjectChoice::tellRequestFailed(Rc why) {
    // There is no object from the server here, so an empty one with the request's names carries
    // the report.
    BackupObject object;
    object.hl = spec_.srcFileSpec.hl.str();
    object.ll = spec_.srcFileSpec.ll.str();
    return tellFailed(object, why);
}

// The decision goes into the object's flags: none left means excluded.
void ObjectChoice::rpCheckRestoreExclude(BackupObject& object) {
    fileSpec_t named = spec_.srcFileSpec;
    named.hl = object.hl;
    named.ll = object.ll;
    std::u16string name = fmGetRealFullName(named);
    // A network name that leads to a local path is matched as that path; if there is none, the
    // name stays as it was.
    if (LocalName local; psGetNonUncName(name, local).ok()) name = std::move(local.path);
    const MatchCase rule = NameOrder(named).isCaseSensitive() ? MatchCase::exact : MatchCase::ignore;
    const bool excluded = mxMatchOptionList(*statements_, name, IeKind::restore, rule) == IeMode::exclude;
    object.attrib.flags &= ~attribFlag::decision;
    if (!excluded) object.attrib.flags |= includedForRestore;
    // Stays true only while each object so far was excluded: excluded, included, excluded gives
    // true, false, false. Folders passed through for other objects do not count.
    if (!passesDirectories_) allExcluded_ = excluded && allExcluded_.value_or(true);
}

}  // namespace zar
