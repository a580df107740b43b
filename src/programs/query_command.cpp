/*
 * Answers questions that change nothing: which backups a path has, which file spaces the server
 * holds, which options are set and which include and exclude lines apply. The first two sign on
 * through Questions, which holds the session and its lock until the answer is printed, and turn
 * the server's dates into local ones with a ServerClock. The backup list is a StoredList, so
 * showNamed calls its show for what the user named, and the rows are printed as the answers
 * arrive. The other two read just the current options and need no session.
 */
#include <algorithm>

#include "base/dates.h"
#include "base/display_numbers.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "options/option_display.h"
#include "options/option_names.h"
#include "options/policy_set.h"
#include "options/statement_display.h"
#include "platform/path_map.h"
#include "platform/text.h"
#include "programs/client.h"
#include "programs/commands.h"
#include "programs/shown_names.h"
#include "programs/stored_objects.h"
#include "session/server_clock.h"
#include "settings/current_options.h"
#include "system/operands.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

constexpr std::int32_t noMatch = 2;  // the server's reason when it has nothing

std::string classNameOf(const attrib_t& attrib) {
    return attrib.mgmtClass ? toUtf8(attrib.mgmtClass->name) : "-";
}

// The server keeps three dates for a file space, and the latest of them counts: with two at zero
// and one set, the one that is set is shown.
dsDate lastBackupOf(const ServerCorrEntry& entry) {
    return std::max({entry.lastBackOpDate, entry.backCompleteDate, entry.incrImageDate});
}

// Zero is tested before the conversion: a shift between the clocks could turn a date that was
// never set into one that looks real.
std::string shownDate(const ServerClock& clock, const dsDate& date) {
    return date.isZero() ? "-" : dateToString(clock.toOurs(date));
}

class BackupList : public StoredList {
public:
    BackupList(SessionObject& session, Console& console, const CommandOptions& options)
        : session_(session), console_(console), options_(options), clock_(session) {}

    // The file space is kept for the rows, because each answer is joined with it to make a full
    // path.
    Rc show(const fileSpec_t& spec) override {
        fileSpace_ = spec.fs;
        // With a point in time, inactive versions have to be asked for too: what was active then
        // may have been replaced since.
        const bool versions = options_.has(u"INACTIVE") || options_.pitDate;
        // FILESONLY wins if DIRSONLY is given as well. Without a point in time a zero date is
        // sent.
        const BackupQuery query{.spec = spec,
                                .objType = options_.has(u"FILESONLY")  ? ObjType::file
                                           : options_.has(u"DIRSONLY") ? ObjType::directory
                                                                       : ObjType::filesAndDirs,
                                .objState = versions ? ObjState::any : ObjState::active,
                                .pitDate = clock_.toTheirs(options_.pitDate.value_or(dsDate()))};
        if (Rc rc = cuBackQryEnh(session_, query); rc.failed()) return rc;
        BackupAnswers answers(session_);
        BackupObject object;
        Rc rc;
        // The server's date is converted before it is compared or shown, so the limits and the
        // printed column use the same clock.
        while ((rc = cuGetBackQryResp(answers, object)).ok()) {
            const dsDate date = clock_.toOurs(object.record.insDate);
            if (isFromThen(date)) show(object, date);
        }
        // Running out of answers and having none at all both count as success. No heading has been
        // printed in the second case, since that comes with the first row.
        return rc == rc::finished || rc == Rc(noMatch) ? Rc() : rc;
    }

private:
    // Both limits are inclusive, and one that was not given excludes nothing.
    bool isFromThen(const dsDate& date) const {
        return (!options_.fromDate || date >= *options_.fromDate) &&
               (!options_.toDate || date <= *options_.toDate);
    }

    // The heading waits for the first row that passes the date limits. The counter lives in the
    // base class, so it goes on from one spec to the next and the heading appears once per list.
    void show(const BackupObject& object, const dsDate& date) {
        if (shown_++ == 0)
            console_.say(
                formatNarrow("%14s  %-19s  %-12s  %s  %s", "Size", "Backup date", "Class", "A/I", "Name"));
        const bool directory = (object.attrib.type & objectType::kind) == 2;
        hasFolders_ |= directory;
        console_.say(formatNarrow("%14s  %-19s  %-12s  %s    %s%s", utFormatByteCount(object.attrib.fileSize),
                                  dateToString(date), classNameOf(object.attrib),
                                  object.record.isActive() ? "A" : "I",
                                  shownPath({fileSpace_, object.hl, object.ll}), directory ? "/" : ""));
    }

    SessionObject& session_;
    Console& console_;
    const CommandOptions& options_;
    const ServerClock clock_;
    std::u16string fileSpace_;
};

// Signed on, for one question after the other.
class Questions {
public:
    // Members are initialised in the order of their declaration: session_ has to stand before
    // opened_, because openSession fills it. The lock comes last, so it is released before the
    // session goes.
    explicit Questions(Client& client) : opened_(client.openSession(session_)) {
        if (opened_.ok()) lock_.emplace(*session_);
    }
    Rc opened() const { return opened_; }
    // To be called after opened() was ok; otherwise there may be no session to refer to.
    SessionObject& session() const { return *session_; }

private:
    std::shared_ptr<SessionObject> session_;
    const Rc opened_;
    std::optional<SessionLock> lock_;
};

}  // namespace

Rc queryBackup(Client& client, Console& console, const CommandLine& line) {
    // Checked before signing on, so a command without a path fails without any contact to the
    // server.
    if (line.operands.empty() && !line.options.has(u"FILELIST")) {
        console.fail("Which path? For example: zarc query backup \"/home/anna/*\"");
        return rc::invalidParameter;
    }
    const Questions questions(client);
    if (questions.opened().failed()) return questions.opened();
    BackupList list(questions.session(), console, line.options);
    return showNamed(questions.session(), console, line, {}, list);
}

Rc queryFileSpaces(Client& client, Console& console, const CommandLine&) {
    const Questions questions(client);
    if (questions.opened().failed()) return questions.opened();
    SessionObject& session = questions.session();
    ServerCorrTable table;
    if (Rc rc = table.ctGetTable(session); rc.failed()) return rc;
    if (table.ctGetCount() == 0) {
        console.say("Nothing has been backed up yet.");
        return {};
    }
    const ServerClock clock(session);
    // With a machine "pc", a file space is listed as "pc:/home"; without one it is just "/home".
    const std::string machine = client.whose().empty() ? "" : toUtf8(client.whose()) + ":";
    console.say("Last backup          Files below");
    for (const ServerCorrEntryPtr& entry : table.ctGetSortedItems())
        console.say(formatNarrow("%-19s  %s", shownDate(clock, lastBackupOf(*entry)),
                                 machine + typedPathOf(entry->fsName)));
    return {};
}

Rc queryOptions(Client&, Console& console, const CommandLine&) {
    const Options options = optGetCurrentOptions();
    for (const OptionName& name : optAllNames()) {
        // Rows without an id have no value to look up. Options whose shown value is empty are left
        // out as well, so the list has just what is set to something.
        if (name.id == OptionId::none) continue;
        const std::u16string value = optShownValue(*options, name.id);
        const bool isPipe = value.starts_with(u"\\\\.\\");  // of programs that don't run here
        if (!value.empty() && !isPipe) console.say(formatNarrow("%-30s %s", name.name, typedPathOf(value)));
    }
    return {};
}

// Prints straight to stdout, not through the console.
Rc queryInclExcl(Client&, Console&, const CommandLine& line) {
    mxShowInclExcl(*optGetCurrentOptions(), InclExclQuery::both,
                   line.options.has(u"DETAIL") ? EntryDetails::yes : EntryDetails::no, stdout);
    return {};
}

}  // namespace zar
