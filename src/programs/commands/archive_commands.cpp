#include <algorithm>
#include <mutex>
#include <set>

#include "archive/archive_backup.h"
#include "backup/backup_kind.h"
#include "backup/transactions/transaction_item.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "options/policy/policy_object.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/run_output.h"
#include "programs/shown_names.h"
#include "programs/stored_days.h"
#include "programs/stored_lists.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "programs/subfolders.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/paths/directory_listing.h"
#include "system/paths/operands.h"
#include "verbs/archive_queries.h"
#include "verbs/backup_answers.h"

namespace zar {
namespace {

// Files here that an archive removes, as far as they can be counted before.
std::uint64_t filesBelow(const CommandLine& line) {
    const std::optional<bool> wanted = subfoldersToDelete();
    const bool isCut = !wanted.value_or(true);
    std::uint64_t count = 0;
    const auto add = [&](const std::u16string& path, bool isFile) {
        DirectorySize size;
        if (isFile)
            ++count;
        else if (psFileGetDirSize(path, isCut ? Subdirectories::no : Subdirectories::yes, size).ok())
            count += size.files;
    };
    for (const std::string& typed : line.operands) {
        const std::u16string path = withFoldersThatAreHere(changedPath(typed)), exact = withoutPatterns(path);
        const std::size_t last = path.rfind(u'\\');
        const DWORD attributes = GetFileAttributesW(exact.c_str());
        if (attributes != INVALID_FILE_ATTRIBUTES) {
            add(exact, !(attributes & FILE_ATTRIBUTE_DIRECTORY));
            continue;
        }
        std::vector<FoundEntry> found;
        if (last != path.npos)
            (void)psFileEnumEntries(found, path.substr(0, last), path.substr(last + 1),
                                    wanted.value_or(false) ? Subdirectories::yes : Subdirectories::no,
                                    isCut ? EntryKinds::files : EntryKinds::all);
        std::ranges::sort(found, {}, &FoundEntry::path);
        std::u16string outer;  // a folder whose files count already
        for (const FoundEntry& entry : found) {
            if (!outer.empty() && entry.path.starts_with(outer)) continue;
            if (!entry.isFile) outer = entry.path + u'\\';
            add(entry.path, entry.isFile);
        }
    }
    return count;
}

// Nobody means that, and nothing would run any more.
bool isWholeSystem(const std::string& typed) {
    const std::string path = withoutSlash(typedPathOf(enginePath(typed)));
    return path.empty() || path == "/" || path == "/*";
}

// "--delete" may be typed out of habit.
bool mayRemove(Console& console, const CommandLine& line) {
    if (line.options.has(u"DELETEFILES") && std::ranges::any_of(line.operands, isWholeSystem)) {
        console.fail("Nothing was archived: -deletefiles would remove all of this system.");
        return false;
    }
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

// How long the archives of a run stay, by the classes that its files were bound to.
class KeptDays final : public ObjectFollower {
public:
    KeptDays() { current<BackupKinds>()->followers.push_back(this); }
    ~KeptDays() override { std::erase(current<BackupKinds>()->followers, this); }
    KeptDays(const KeptDays&) = delete;
    KeptDays& operator=(const KeptDays&) = delete;

    void committed(txnConCtx&, const funcSpecInfo&, const TxnItem& item, BackupEvent&) override {
        const std::lock_guard lock(mutex_);
        if (!objectType::isDirectory(item.attrib.type)) add(item.attrib.mgmtClass.get());
    }
    // Empty where nothing here was bound.
    std::string text() const {
        const auto day = [](std::uint16_t days) {
            return days == forEver ? "for ever"
                                   : "until " + dateToStrings(dateAddDays(dateGetCurrent(), days)).date;
        };
        if (days_.empty()) return {};
        std::string text = day(*days_.begin());
        if (days_.size() > 1) text += ", by other classes " + day(*days_.rbegin());
        return *days_.begin() == forEver ? text : text + "; the manual tells how to keep them longer";
    }

private:
    static constexpr std::uint16_t forEver = 0xFFFF;

    void add(const MgmtClass* mgmtClass) {
        const bool hasDay = mgmtClass && mgmtClass->archive && mgmtClass->archive->retentionInit != 1;
        if (hasDay) days_.insert(mgmtClass->archive->retainVersion);
    }

    std::mutex mutex_;
    std::set<std::uint16_t> days_;
};

}  // namespace

Rc archiveFiles(Client& client, Console& console, const CommandLine& line) {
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
    if (!mayRemove(console, line)) return rc::abortedByUser;
    const KeptDays days;
    std::uint32_t archived = 0;  // also when something else has failed
    BackupCommand command{RequestType::archive, RunKind::archive, choose};
    command.archived = &archived;
    const Rc rc = runBackup(client, console, line, command);
    if (const std::string kept = days.text(); archived > 0 && !kept.empty())
        console.inform(formatNarrow("%-17s %s", "Kept:", kept));
    return rc;
}

namespace {

class ArchiveList : public StoredList {
public:
    ArchiveList(SessionObject& session, Console& console, const CommandOptions& options, std::u16string node)
        : session_(session),
          console_(console),
          options_(options),
          node_(std::move(node)),
          description_(toUtf16(options.value(u"DESCRIPTION"))),
          clock_(session),
          days_(session, node_, {}) {}

    Rc show(const fileSpec_t& spec) override {
        const DateRange inserted{.from = clock_.toTheirs(options_.fromDate.value_or(dsDate())),
                                 .to = options_.toDate ? clock_.toTheirs(*options_.toDate) : neverDate};
        const ArchiveQuery query{.spec = spec,
                                 .objType = options_.kinds(),
                                 .node = node_,
                                 .description = description_,
                                 .inserted = inserted};
        if (Rc rc = cuArchQry(session_, query); rc.failed()) return rc;
        BackupAnswers answers(session_);
        BackupObject object;
        Rc rc;
        while ((rc = cuGetArchQryResp(answers, object)).ok())
            if (isMeant(object)) show(spec, object);
        for (const std::u16string& name : std::exchange(names_, {}))
            if (!days_.openArchives(name, spec).empty()) parts_.insert(openArchiveText(name));
        return rc == rc::finished || rc == Rc(abortReason::noMatch) ? Rc() : rc;
    }
    std::size_t shown() const { return shown_; }
    void tellOfParts() const {
        for (const std::string& part : parts_) console_.warn(part);
    }

private:
    std::string lastDay(const qryRespObj_t& record) const {
        if (record.objHeld) return "held";
        if (record.retentionInitiated == retention::waitsForEvent) return "waits";
        return record.expDate.year() == neverDate.year() ? "for ever"
                                                         : dateToStrings(clock_.toOurs(record.expDate)).date;
    }
    void show(const fileSpec_t& spec, const BackupObject& object) {
        if (shown_++ == 0)
            console_.say(formatNarrow("%14s  %-19s  %-10s  %-24s  %s", "Size", "Archived", "Kept until",
                                      "Description", "Name"));
        const bool directory = objectType::isDirectory(object.attrib.type);
        hasFolders_ |= directory;
        names_.insert(object.description);
        console_.row(formatNarrow("%14s  %-19s  %-10s  %-24s  %s%s",
                                  utFormatByteCount(object.attrib.fileSize),
                                  dateToString(clock_.toOurs(object.record.insDate)), lastDay(object.record),
                                  withoutControls(toUtf8(object.description)),
                                  shownPath({spec.fs.str(), object.hl, object.ll}), directory ? "/" : ""));
    }

    SessionObject& session_;
    Console& console_;
    const CommandOptions& options_;
    const std::u16string node_, description_;
    const ServerClock clock_;
    StoredDays days_;
    std::set<std::u16string> names_;  // of the archives that were shown
    std::set<std::string> parts_;     // what is told of those that have not ended
};

Rc showDescriptions(SessionObject& session, Console& console, std::u16string_view node) {
    std::vector<ArchiveDescription> descriptions;
    if (const Rc rc = hlQryArchDescr(session, {.description = u"*", .node = node}, descriptions); rc.failed())
        return rc;
    if (descriptions.empty()) console.say("The server has no archives.");
    const ServerClock clock(session);
    StoredDays days(session, node, {});
    bool isOpen = false;
    for (const ArchiveDescription& archive : descriptions) {
        fileSpec_t place;
        place.fsID = archive.fsID;
        const bool isPart = !days.openArchives(archive.description, place).empty();
        console.say(formatNarrow("%-19s  %s%s", dateToString(clock.toOurs(archive.insDate)),
                                 withoutControls(toUtf8(archive.description)),
                                 isPart ? "  (not complete)" : ""));
        isOpen |= isPart;
    }
    if (isOpen) console.noteLeftOut();
    return {};
}

}  // namespace

Rc queryArchive(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> signedOn;
    if (const Rc rc = client.openSession(signedOn); rc.failed()) return rc;
    SessionObject& session = *signedOn;
    const SessionLock lock(session);
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    const bool namesFiles = !line.operands.empty() || line.options.has(u"FILELIST");
    if (!namesFiles && !line.options.has(u"DESCRIPTION")) return showDescriptions(session, console, node);
    ArchiveList list(session, console, line.options, node);
    if (namesFiles) {
        const StoredQuestion question{.repository = Repository::archive,
                                      .node = node,
                                      .description = toUtf16(line.options.value(u"DESCRIPTION"))};
        const Rc rc = showNamed(session, console, line, question, list);
        list.tellOfParts();
        return rc;
    }

    const Rc rc = showAll(session, node, list);
    list.tellOfParts();
    if (list.shown() == 0 && rc.ok()) {
        console.failMissing("There is no archive of this description.");
        return Rc(abortReason::noMatch);
    }
    return rc;
}

}  // namespace zar
