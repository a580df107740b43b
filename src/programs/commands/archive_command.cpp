/*
 * Archives the named files and, when asked to, has them removed here afterwards. What was typed is
 * checked first, then a person at the console may have to agree to the removal, and only then does
 * runBackup take over. It gets two functions from here: one puts the archive's wishes into the
 * request, the other uses the session to find out how long the archives are kept. That answer is
 * shown at the end if anything was archived.
 */
#include <algorithm>
#include <optional>

#include "archive/archive_backup.h"
#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "options/policy/policy_object.h"
#include "platform/files/files.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/command_line.h"
#include "programs/console.h"
#include "programs/run_output.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/paths/directory_listing.h"

namespace zar {
namespace {

// Files here, as far as they can be counted before.
std::uint64_t filesBelow(const CommandLine& line) {
    const Options options = optGetCurrentOptions();
    // The option has three states here: typed or set as yes, as no, or not set at all. Unset, a
    // named folder counts with its subfolders, but a pattern is looked for in its own folder only.
    const bool decided = options->setBy[static_cast<std::size_t>(OptionId::subdir)] != 0;
    const bool isCut = decided && !options->subdir;
    std::uint64_t count = 0;
    const auto add = [&](const std::u16string& path, bool isFile) {
        DirectorySize size;
        if (isFile)
            ++count;
        else if (psFileGetDirSize(path, isCut ? Subdirectories::no : Subdirectories::yes, size).ok())
            count += size.files;
    };
    for (const std::string& typed : line.operands) {
        // The name is first tried with "*" and "?" as plain letters. If something of that name
        // exists, it alone counts and no pattern is searched.
        const std::u16string path = withFoldersThatAreHere(changedPath(typed)),
                             exact = withoutPatterns(path);
        const std::size_t last = path.rfind(u'\\');
        const DWORD attributes = GetFileAttributesW(exact.c_str());
        if (attributes != INVALID_FILE_ATTRIBUTES) {
            add(exact, !(attributes & FILE_ATTRIBUTE_DIRECTORY));
            continue;
        }
        std::vector<FoundEntry> found;
        // "C:\docs\*.txt" is split into "C:\docs" and "*.txt". A search that fails adds nothing,
        // as the number only serves the question.
        if (last != path.npos)
            (void)psFileEnumEntries(found, path.substr(0, last), path.substr(last + 1),
                                    decided && !isCut ? Subdirectories::yes : Subdirectories::no,
                                    isCut ? EntryKinds::files : EntryKinds::all);
        // Sorting puts a folder ahead of what lies in it, which the test with `outer` relies on.
        std::ranges::sort(found, {}, &FoundEntry::path);
        std::u16string outer;  // a folder whose files count already
        for (const FoundEntry& entry : found) {
            if (!outer.empty() && entry.path.starts_with(outer)) continue;
            // With the separator at the end, "C:\docs\" covers "C:\docs\a.txt" but not "C:\docs2".
            if (!entry.isFile) outer = entry.path + u'\\';
            add(entry.path, entry.isFile);
        }
    }
    return count;
}

// "--delete" may be typed out of habit.
bool mayRemove(Console& console, const CommandLine& line) {
    // Counting may walk through whole folders, so it is done only when the question will really be
    // asked.
    if (!line.options.has(u"DELETEFILES") || line.options.has(u"NOPROMPT") || !console.isAttended())
        return true;
    const std::uint64_t count = filesBelow(line);
    const std::string which = line.operands.empty() ? "The files of the list"
                              : count == 1          ? std::string("1 file")
                                                    : formatNarrow("%s files", utFormatUInt64(count));
    if (console.agrees(which + " will be removed here once archived. Go on?")) return true;
    console.fail("Nothing was archived, and nothing removed.");
    return false;
}

// How long archives of today stay. Empty while no server has said it.
std::string lastDay(const SessionObject& session, std::string_view className) {
    // An empty answer at any point here leaves out the "Kept:" line.
    const PolicySetPtr policy = session.policy ? session.policy->psqGetPolicySet() : nullptr;
    if (!policy) return {};
    // The name is put in capitals before the search; an empty or unknown one falls back to the
    // default class.
    const auto named = std::ranges::find(policy->classes, toUtf16(asciiUpper(className)), &MgmtClass::name);
    const std::optional<MgmtClass> wanted =
        named != policy->classes.end() ? std::optional(*named) : policy->defaultClass;
    if (!wanted || !wanted->archive || wanted->archive->retentionInit == 1) return {};
    const std::uint16_t days = wanted->archive->retainVersion;
    // 0xFFFF stands for no end. Any other number is counted in days from today: 30 gives the date
    // 30 days ahead.
    return days == 0xFFFF ? "for ever"
                          : "until " + dateToStrings(dateAddDays(dateGetCurrent(), days)).date +
                                "; the manual tells how to keep them longer";
}

}  // namespace

Rc archiveFiles(Client& client, Console& console, const CommandLine& line) {
    // Without a description the archive gets one with the day, cut from the first ten characters
    // of the date.
    std::u16string description = toUtf16(line.options.value(u"DESCRIPTION"));
    if (description.empty())
        description = u"Archive of " + toUtf16(dateToString(dateGetCurrent()).substr(0, 10));
    if (line.operands.empty() && !line.options.has(u"FILELIST"))
        return console.refuse(
            "Archive what? For example: zarc archive /home/anna/accounts -description=\"accounts 2026\"");
    if (description.find_first_of(u"*?") != description.npos)
        return console.refuse("A description can't hold * or ?: with them archives are searched for.");
    const auto choose = [&](baSpec& request) {
        request.extras.get<ArchiveRequest>() = {.description = description,
                                                .deleteFiles = line.options.has(u"DELETEFILES"),
                                                .withoutDirectories = line.options.has(u"V2ARCHIVE")};
    };
    // Asked before runBackup is called, so a "no" leaves everything as it was.
    if (!mayRemove(console, line)) return rc::abortedByUser;
    std::string kept;
    // The policy hangs on the session, so this can't be found out earlier. It reports success even
    // when nothing is known, as a missing date is no reason to stop.
    const auto prepare = [&](const std::shared_ptr<SessionObject>& session) {
        kept = lastDay(*session, toUtf8(optGetCurrentOptions()->archMc));
        return Rc();
    };
    std::uint32_t archived = 0;  // also when something else has failed
    BackupCommand command{RequestType::archive, RunKind::archive, choose, prepare};
    command.archived = &archived;
    const Rc rc = runBackup(client, console, line, command);
    // Depends on the count and not on the result, so the date is also told when only some files
    // were archived.
    if (archived > 0 && !kept.empty() && wantedDetail() != Detail::quiet)
        console.say(formatNarrow("%-17s %s", "Kept:", kept));
    return rc;
}

}  // namespace zar
