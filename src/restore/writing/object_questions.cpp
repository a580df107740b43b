/*
 * Settles what happens when a restored object finds something at its place or can't be written
 * there. Questions go out through notify(). Answers for this object are kept in replaceAnswer, and
 * those for all objects in the shared replaceMode. rcPromptFileExists decides while replaceAnswer
 * is still `ask`, openModeFor turns the decision into an open mode, and rcAskAboutPlace takes the
 * code of a failed attempt and says whether to try again.
 */
#include "restore/writing/object_questions.h"

#include <algorithm>
#include <optional>

#include "base/answer.h"
#include "base/codes.h"
#include "base/text/dates.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/codes.h"
#include "filedata/directory_scan.h"
#include "filedata/object_access.h"
#include "object/file_names.h"
#include "options/statements/include_exclude.h"
#include "platform/errors.h"
#include "platform/files/directory_reader.h"
#include "platform/files/home.h"
#include "platform/files/locked_files.h"
#include "platform/names/path_map.h"
#include "platform/used_quota.h"
#include "restore/codes.h"
#include "settings/client_options.h"

namespace zar {
std::uint64_t fileTimeOf(const dsDate& date) {
    constexpr std::int64_t from1601To1970 = 11'644'473'600, unitsInSecond = 10'000'000;
    // Counts units of 100 ns from 1601. One second after the start of 1970 becomes 11,644,473,601
    // times 10,000,000. An empty date stays 0 instead of turning into a real moment.
    return date.isZero() ? 0
                         : static_cast<std::uint64_t>((dateToTime(date) + from1601To1970) * unitsInSecond);
}

bool rcIsExcluded(const restoreObj& restObj, const attrib_t& attrib) {
    const auto& statements = restObj.options->inclExcl;
    // Without exclude statements for restores nothing is excluded, whatever the flags say.
    return statements && statements->restoreExcludes && (attrib.flags & attribFlag::decision) == 0;
}

// The directory that the object goes to is missing, or empty.
static bool placeIsNew(const restListEntry& entry) {
    const std::u16string place = fmGetPathName(getDestFileSpec(entry));
    if (entry.spec->fileRun && entry.spec->fileRun->folders.isNew(place)) return true;
    DirectoryReader reader;
    DirectoryEntry first;
    const DWORD error = reader.open(place);
    // Any other error gives false, so that the files are then looked at one by one.
    return error == ERROR_PATH_NOT_FOUND || (!error && !reader.next(first) && !reader.error());
}

bool TakenPlaces::has(const restListEntry& entry) {
    // The directory is judged once, at its first object, and the answer is kept. Files the restore
    // itself puts there later don't make it count as taken, and a new directory saves the check of
    // each file.
    const auto [known, isFirst] = wasNew_.try_emplace(std::u16string(entry.destHl));
    if (isFirst) known->second = placeIsNew(entry);
    return !known->second && fioCheckFileAccess(getDestFileSpec(entry)) != rc::notFound;
}

// Of the object's size and date, as far as the disk keeps one: vfat has only every second one.
static bool looksUnchanged(const attrib_t& stored, const attrib_t& local) {
    constexpr std::uint64_t second = 10'000'000;
    const std::uint64_t then = stored.dep.ftLastWriteTime, now = local.dep.ftLastWriteTime;
    // A file saved at 1.4 s may stand on the disk as 2.0 s: a whole second, and less than two
    // away. With 2.1 s here it would count as changed, as that is no rounded time.
    const bool isRounded = now % second == 0 && std::max(then, now) - std::min(then, now) < 2 * second;
    return stored.fileSize == local.fileSize && then != 0 && (then == now || isRounded);
}

// 0 to replace what is there.
static Rc askToReplace(restoreObj& restObj, const restListEntry& entry, attrib_t& local) {
    QzcRestoreGlobalData& forAll = *restObj.shared.globalData;
    restNotifyInfo& info = restObj.notifyInfo;
    const bool never = forAll.replaceMode == Replace::no;
    info.promptKind = never ? PromptKind::skip : PromptKind::ask;
    // A copy, so that the date filled in for the question doesn't get into the entry.
    attrib_t stored = entry.attrib;
    if (stored.dep.ftLastWriteTime == 0) stored.dep.ftLastWriteTime = fileTimeOf(entry.insDate);  // an image
    info.attrib = &local;
    info.serverAttrib = &stored;
    // Also sent when the answer is settled as "no", so that the skipped file is still reported.
    const Rc answer = restObj.notify(RestoreNews::fileExists, never ? answer::skip : rc::alreadyExists);
    info.promptKind = PromptKind::ask;
    // info points to `stored` and to the caller's `local`, which both end before it does. The
    // pointers have to be reset before any return.
    info.attrib = &entry.attrib;
    info.serverAttrib = nullptr;

    if (answer == rc::abortedByUser) return answer;
    if (answer == answer::noToAll) forAll.replaceMode = Replace::no;
    if (answer == answer::yesToAll) forAll.replaceMode = Replace::yes;
    // Everything but a clear yes keeps the file, "no to all" included. The database logs learn of
    // it, because a log has to follow its database.
    if (answer != answer::replace && answer != answer::yesToAll) {
        restObj.shared.databaseLogs->stays(getDestFileSpec(entry), local);
        return answer::skip;
    }
    restObj.replaceAnswer = ReplaceAnswer::replace;
    return {};
}

Rc rcPromptFileExists(restoreObj& restObj, const restListEntry& entry) {
    // An object that has its answer is not asked about again, and directories are not replaced.
    if (restObj.replaceAnswer != ReplaceAnswer::ask || entry.isDirectory()) return {};
    const fileSpec_t place = getDestFileSpec(entry);
    attrib_t local;
    // Nothing readable is there. replaceAnswer stays `ask`, for which openModeFor gives writeNew.
    if (fioGetAttrib(place, local).failed()) return {};
    // A folder with something in it is not cleared away for a file. An empty one goes on to the
    // usual questions.
    if (bool isEmpty = true;
        objectType::isDirectory(local.type) && fioIsDirEmpty(place, isEmpty).ok() && !isEmpty) {
        const Rc told = rpTellFailed(restObj, entry, rc::folderInTheWay);
        return told.ok() ? answer::skip : told;
    }
    // A log follows what was decided for its database, without a question of its own. No value
    // means that this rule doesn't apply.
    if (const std::optional<bool> stays = restObj.shared.databaseLogs->logStays(place)) {
        if (*stays) return answer::skip;
        restObj.replaceAnswer = ReplaceAnswer::replace;
        return {};
    }
    if (restObj.shared.globalData->replaceMode == Replace::no || !looksUnchanged(entry.attrib, local))
        return askToReplace(restObj, entry, local);
    // Size and date agree, so nobody is asked yet. If the data turns out to differ,
    // rcAskAboutPlace puts the question then.
    restObj.replaceAnswer = ReplaceAnswer::compare;
    return {};
}

Rc rcHandleFileInUse(restoreObj& restObj) {
    const Rc answer = restObj.notify(RestoreNews::accessDenied, rc::accessDenied);
    if (answer == answer::yesToAll) restObj.shared.globalData->replaceMode = Replace::all;
    // Either answer tries this object again, now with OpenMode::writeInUse. "Yes to all" also sets
    // the mode for those that follow.
    if (answer == answer::yesToAll || answer == answer::retry) {
        restObj.replaceAnswer = ReplaceAnswer::replaceForced;
        return answer::retry;
    }
    if (answer == answer::noToAll) {
        restObj.notifyInfo.skipAllApplies = restObj.notifyInfo.allInForce = true;
        return answer::skipped;
    }
    // A plain go-ahead doesn't free the file, so it means skipping. Codes such as an abort are
    // passed on.
    return answer.ok() || answer == answer::skip ? answer::skipped : answer;
}

Rc rcHandleWriteError(restoreObj& restObj, Rc why) {
    const Rc answer = restObj.notify(RestoreNews::diskFull, why);
    // These three end more than this object and go back unchanged. Any other answer but "retry"
    // skips just this one.
    const bool ends = answer == rc::abortedByUser || answer == rc::diskFull || answer == rc::quotaExceeded;
    return ends || answer == answer::retry ? answer : answer::skipped;
}

Rc rcAskAboutPlace(restoreObj& restObj, const restListEntry& entry, Rc why, bool& decided) {
    attrib_t local;
    // Only here does a file that looked unchanged lead to a question. A yes has set replaceAnswer
    // to `replace`, so the next attempt no longer compares.
    if (why == rc::alreadyExists && restObj.replaceAnswer == ReplaceAnswer::compare &&
        fioGetAttrib(getDestFileSpec(entry), local).ok()) {
        const Rc answer = askToReplace(restObj, entry, local);
        decided = answer.failed();
        return answer.ok() ? answer::retry : answer == answer::skip ? answer::skipped : answer;
    }
    // Turned into the quota code first, so that the user is told the real cause.
    if (why == rc::diskFull && wasQuotaUsedUp()) why = rc::quotaExceeded;
    const bool inUse = why == rc::accessDenied || why == rc::fileInUse || why == rc::busyTooLong;
    const LinuxPath place(fmGetFullName(getDestFileSpec(entry)));
    // A file locked for everybody stays so on a second attempt, so no retry is offered and the
    // matter is decided.
    if (why == rc::accessDenied && !place.error() && !lockedForEverybody(place.c_str()).empty()) {
        const Rc answer = restObj.notify(RestoreNews::fileReadonly, why);
        decided = true;
        return answer == rc::abortedByUser ? answer : answer::skipped;
    }
    const bool noRoom = why == rc::diskFull || why == rc::quotaExceeded || why == rc::fileTooLarge;
    // Not a matter for the user. `decided` is left as the caller set it.
    if (!inUse && !noRoom) return why;
    const Rc answer = inUse ? rcHandleFileInUse(restObj) : rcHandleWriteError(restObj, why);
    decided = answer != answer::retry;
    return answer;
}

Rc rpTellFailed(restoreObj& restObj, const restListEntry& entry, Rc why, std::uint64_t bytes) {
    // Has to come before report(), which may otherwise speak of the object handled before.
    rpSetEntryNotifyInfo(restObj, entry);
    const RestoreNews news = why == rc::dataUnavailable         ? RestoreNews::dataUnavailable
                             : why == rc::machineDataSkipped    ? RestoreNews::dataSkipped
                             : why == rc::encryptionKeyUnproven ? RestoreNews::keyCheckSkipped
                             : why == rc::nullSymlink           ? RestoreNews::nullSymlink
                                                                : RestoreNews::failed;
    return restObj.report(news, why, bytes);
}

OpenMode openModeFor(ReplaceAnswer answer) {
    switch (answer) {
        case ReplaceAnswer::compare:
            return OpenMode::writeCompared;
        case ReplaceAnswer::replace:
            return OpenMode::write;
        case ReplaceAnswer::replaceForced:
            return OpenMode::writeInUse;
        // Without permission to replace, both are opened as new files.
        case ReplaceAnswer::ask:
        case ReplaceAnswer::leave:
            break;
    }
    return OpenMode::writeNew;
}

}  // namespace zar
