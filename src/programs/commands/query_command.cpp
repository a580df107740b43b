/*
 * Answers the query commands: it asks the server, the store or this machine's options and prints
 * rows of text. Backups flow from one query per file specification through BackupList, which
 * filters the answers, turns them into FoundBackup and hands them to a callback, so the printing
 * in BackupLines stays apart from the asking. Options are shown from two sets, this machine's own
 * and those in force in a session. The own set is taken before the session is opened, because
 * preparing for that changes the current options.
 */
#include <algorithm>
#include <functional>
#include <iterator>
#include <memory>
#include <utility>

#include "backup/walk/migrated_files.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "filespace/server_corr_table.h"
#include "options/policy/policy_object.h"
#include "options/statements/statement_display.h"
#include "options/table/option_callbacks.h"
#include "options/table/option_display.h"
#include "options/table/option_messages.h"
#include "options/table/option_names.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "programs/backed_up_folders.h"
#include "programs/backup_dates.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/found_lists.h"
#include "programs/known_stores.h"
#include "programs/other_machines.h"
#include "programs/saved_databases.h"
#include "programs/shown_names.h"
#include "programs/stored_days.h"
#include "programs/stored_lists.h"
#include "programs/stored_objects.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/password_file.h"
#include "session/sign_on/sign_on.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "vss/requestor.h"
#include "wire/codes.h"

namespace zar {
namespace {

// Three dates are kept for a file space; the latest of them counts, so one whose newest date is
// that of an image is not shown as older than it is.
dsDate lastBackupOf(const ServerCorrEntry& entry) {
    return std::max({entry.lastBackOpDate, entry.backCompleteDate, entry.incrImageDate});
}

// The zero date is tested before the clocks are reconciled: it stands for no date, and shifting it
// would print a day that never was.
std::string shownDate(const ServerClock& clock, const dsDate& date) {
    return date.isZero() ? "-" : dateToString(clock.toOurs(date));
}

// What the writers of this machine say is worth nothing in a backup.
class WorthlessFiles final : public WriterExcludes {
public:
    // A requestor that can't be initialized is no error here. The names stay empty, and
    // queryInclExcl then shows the statements alone.
    WorthlessFiles() {
        VssRequestor requestor;
        if (requestor.initializeForQuery().ok())
            static_cast<void>(VssQuerySystemWriters(requestor, VssQueryUsage::excludedFiles, names_));
    }
    bool isEmpty() const { return names_.empty(); }
    // Each File is made for the one call, so a visitor that wants to keep it has to copy it.
    void forEach(const std::function<void(const File&)>& visit) override {
        for (const std::u16string& name : names_) visit({name, false});
    }

private:
    std::vector<std::u16string> names_;
};

// Turns the answers for one file specification after another into FoundBackup and passes them on.
// It holds references to the session, the options, the callback and the query, so all four must
// outlive it; listBackups sees to that by keeping the list on its own stack.
class BackupList : public StoredList {
public:
    // Members are initialized in the order of their declaration, not of this list. days_ is built
    // from node_, so node_ has to stay declared before it.
    BackupList(SessionObject& session, const CommandOptions& options,
               const std::function<Rc(const FoundBackup&)>& take, const AgentQuery& wanted)
        : session_(session),
          options_(options),
          take_(take),
          wanted_(wanted),
          node_(upperNode(wanted.node.empty() ? toUtf16(options.value(u"FROMNODE")) : wanted.node)),
          clock_(session),
          days_(session, node_, options.pitDate) {}

    // Sends the query, then reads answers until the server has no more. A failure of the callback
    // ends the reading at once and is returned as it is, so a caller can stop a long list that
    // way.
    Rc show(const fileSpec_t& spec) override {
        // A point in time needs the inactive versions too: what was active on that day may have
        // been replaced since.
        const bool versions = options_.has(u"INACTIVE") || options_.pitDate;
        const BackupQuery query{.spec = spec,
                                .objType = options_.kinds(),
                                .node = node_,
                                .owner = wanted_.owner,
                                .objState = versions ? ObjState::any : ObjState::active,
                                .pitDate = days_.of(spec).moment,
                                .mgmtClass = wanted_.mgmtClass,
                                .copyGroup = wanted_.copyGroup};
        if (Rc rc = cuBackQryEnh(session_, query); rc.failed()) return rc;
        BackupAnswers answers(session_);
        BackupObject object;
        Rc rc;
        while ((rc = cuGetBackQryResp(answers, object)).ok()) {
            // Converted first, so that the limits of isFromThen and the date that is shown both go
            // by this machine's clock and not by the server's.
            const dsDate date = clock_.toOurs(object.record.insDate);
            if (!isFromThen(date) || !isMeant(object)) continue;
            if (rc = take(spec.fs.str(), object, date); rc.failed()) return rc;
        }
        // The end of the answers and no match at all both count as success for this one
        // specification; other codes go to the caller.
        return rc == rc::finished || rc == Rc(abortReason::noMatch) ? Rc() : rc;
    }

    StoredQuestion question() const { return {.node = node_, .pitDate = days_.typed()}; }

private:
    // Both limits belong to the range, and one that was not given lets everything through: with
    // only a fromDate of noon, a backup of exactly noon is listed, and so is whatever is later.
    bool isFromThen(const dsDate& date) const {
        return (!options_.fromDate || date >= *options_.fromDate) &&
               (!options_.toDate || date <= *options_.toDate);
    }

    // Fills a FoundBackup with what a row shows and, in stored, with what identifies the version
    // on the server. The date comes in already converted, so it must not be shifted again here.
    Rc take(const std::u16string& fileSpace, const BackupObject& object, const dsDate& date) {
        ++shown_;
        FoundBackup backup;
        backup.folder = objectType::isDirectory(object.attrib.type);
        // The mark goes in front of the path, so this assignment has to come before the path is
        // appended. Folders get no mark.
        if (!backup.folder) backup.path = psParvexListMark(object.attrib, object.record.isDelta());
        backup.path += shownPath({fileSpace, object.hl, object.ll});
        if (object.attrib.mgmtClass) backup.className = toUtf8(object.attrib.mgmtClass->name);
        backup.size = object.attrib.fileSize;
        backup.date = date;
        backup.active = object.record.isActive();
        hasFolders_ |= backup.folder;
        backup.stored = storedAs(fileSpace, object);
        return take_(backup);
    }

    // Copies the object's record and then changes two dates in the copy, so the object itself
    // keeps the server's time.
    ServerVersion storedAs(const std::u16string& fileSpace, const BackupObject& object) const {
        // An empty node_ means this machine in a query, but a stored version has to name its
        // owner, so the session's own node name is put in.
        ServerVersion stored{node_.empty() ? session_.attr.names.node() : node_,
                             wanted_.owner,
                             fileSpace,
                             object.hl,
                             object.ll,
                             object.fsID,
                             object.attrib.mcNum,
                             object.attrib.cgNum,
                             object.record,
                             object.mediaClass,
                             object.isGroupLeader};
        stored.record.insDate = clock_.toOurs(object.record.insDate);
        stored.record.expDate = clock_.toOurs(object.record.expDate);
        const auto dateOf = [&](AttribTime which) {
            // A time that the attributes don't have becomes a default dsDate instead of an error.
            return fioGetAttribDate(object.attrib, which, true).value_or(dsDate());
        };
        stored.created = dateOf(AttribTime::creation);
        stored.accessed = dateOf(AttribTime::lastAccess);
        stored.modified = dateOf(AttribTime::lastWrite);
        stored.objInfo.assign(object.objInfo.begin(), object.objInfo.end());
        return stored;
    }

    SessionObject& session_;
    const CommandOptions& options_;
    // A reference, not a copy: the function that was passed to listBackups has to live until the
    // listing is done. A lambda given directly in the call does, for the temporary made of it
    // lasts to the end of that full expression.
    const std::function<Rc(const FoundBackup&)>& take_;
    const AgentQuery& wanted_;
    const std::u16string node_;  // whose they are; empty: this machine's
    const ServerClock clock_;
    StoredDays days_;
};

}  // namespace

// The list both states the question and shows the answers, so showNamed gets it twice. With
// another callback the same listing serves for something else than printing.
Rc listBackups(SessionObject& session, Console& console, const CommandLine& line,
               const std::function<Rc(const FoundBackup&)>& take, const AgentQuery& wanted) {
    BackupList list(session, line.options, take, wanted);
    return showNamed(session, console, line, list.question(), list);
}

// The heading is printed with the first row, so a listing that finds nothing prints no heading
// either. begun_ remembers this across calls, so one BackupLines belongs to one listing.
void BackupLines::show(const FoundBackup& backup) {
    if (!std::exchange(begun_, true))
        console_.say(
            formatNarrow("%14s  %-19s  %-12s  %s  %s", "Size", "Backup date", "Class", "A/I", "Name"));
    // A folder gets a slash at its end unless it has one: "/home" is shown as "/home/", but "/"
    // stays "/".
    console_.row(formatNarrow("%14s  %-19s  %-12s  %s    %s%s", utFormatByteCount(backup.size),
                              dateToString(backup.date), backup.className.empty() ? "-" : backup.className,
                              backup.active ? "A" : "I", backup.path,
                              backup.folder && !backup.path.ends_with('/') ? "/" : ""));
}

// Without a name or a file list it tells what there is instead of listing. The other machines are
// mentioned after that overview, or when nothing matched, but not after other errors.
Rc queryBackup(Client& client, Console& console, const CommandLine& line) {
    const bool namesNothing = line.operands.empty() && !line.options.has(u"FILELIST");
    // The session and its lock live inside this function object, so both are released before
    // tellOfOtherMachines uses the client below.
    const auto list = [&]() -> Rc {
        if (namesNothing) return tellWhatThereIs(client, console, line);
        std::shared_ptr<SessionObject> session;
        if (const Rc rc = client.openSession(session); rc.failed()) return rc;
        const SessionLock lock(*session);
        BackupLines lines(console);
        return listBackups(*session, console, line, [&](const FoundBackup& backup) {
            lines.show(backup);
            return Rc();
        });
    };
    const Rc rc = list();
    if (namesNothing || rc == Rc(abortReason::noMatch)) tellOfOtherMachines(client, console, line);
    return rc;
}

// Prints one row for each file space with its last run, then the dates of whole folders where this
// machine knows them. A server without any file spaces gives a sentence and success, not an error.
Rc queryFileSpaces(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    ServerCorrTable table(node);
    if (Rc rc = table.ctGetTable(*session); rc.failed()) return rc;
    if (table.ctGetCount() == 0) {
        console.say("Nothing has been backed up yet.");
        return {};
    }
    const ServerClock clock(*session);
    const std::string machine = client.whose().empty() ? "" : toUtf8(client.whose()) + ":";
    console.say("Last run             Files below");
    std::vector<ServerCorrEntryPtr> entries = table.ctGetSortedItems();
    // Sorts by the group, or by the name where there is no group. The second half of the key puts
    // the one that bears the group's name itself first: "web" gives (web, false), a member of the
    // group "web" gives (web, true), and false comes before true. Members of one group keep the
    // order in which ctGetSortedItems had them.
    std::ranges::stable_sort(entries, {}, [](const ServerCorrEntryPtr& entry) {
        const std::u16string group = groupOfMachine(entry->fsName);
        return std::pair(group.empty() ? entry->fsName : group, !group.empty());
    });
    for (const ServerCorrEntryPtr& entry : entries)
        console.say(formatNarrow("%-19s  %s", shownDate(clock, lastBackupOf(*entry)),
                                 withoutControls(shownFileSpace(*entry, machine))));
    // These dates are kept by this machine for its own store, so they are left out as soon as
    // another machine or node was asked for.
    const std::vector<FolderDate> folders =
        machine.empty() && node.empty() ? backupDates(client.store()) : std::vector<FolderDate>();
    if (!folders.empty()) console.say("\nLast backup          Folders as a whole, from here");
    for (const auto& [folder, date] : folders)
        console.say(formatNarrow("%-19s  %s", dateToString(date), folder));
    return {};
}

namespace {

// An option as an options file has it, or why it does nothing; INCLUDE and EXCLUDE may stand there several
// times. Empty for what has no value here.
std::vector<std::string> linesOf(const clientOptions& options, const OptionRow& name) {
    const auto line = [&](const auto& value) { return formatNarrow("%-30s %s", name.name, value); };
    std::vector<std::string> lines;
    // Written into zar.opt, what they have now would mean something else.
    const bool isOfCommand = name.id == OptionId::subdir || name.id == OptionId::verbose;
    // setBy holds the sources that have set an option; zero means that nobody did and the value is
    // a default.
    if (isOfCommand && options.setBy[static_cast<std::size_t>(name.id)] == 0) {
        lines.push_back(line("as the command has it"));
    } else if (name.use.isIdle) {
        // An option without effect is worth a line only if somebody has set it.
        if (options.setBy[static_cast<std::size_t>(name.id)] != 0)
            lines.push_back(line("has no effect here. " + std::string(name.use.why)));
    } else if (name.reading.callback == mxIECallBack) {
        // For the include and exclude options the row's minimum and maximum are no limits of a
        // number: they carry the mode and the kind of the statements to be listed.
        for (const std::string& statement :
             mxTypedStatements(options, static_cast<IeMode>(name.reading.minimum),
                               static_cast<IeKind>(name.reading.maximum)))
            lines.push_back(line(statement));
    } else if (name.reading.form == OptionForm::optionalYesNo) {  // stands there without a value, or does not
        if (name.field->number(options) == name.reading.minimum) lines.push_back(toUtf8(name.name));
    } else {
        const std::u16string value = optTypedValue(options, name.id);
        // Such a name is left out while it is only a default; once somebody has set it, it is
        // shown like any other value.
        const bool isPipe = value.starts_with(u"\\\\.\\");  // which nobody serves unless it was named
        const bool isSet = options.setBy[static_cast<std::size_t>(name.id)] != 0;
        if (!value.empty() && (!isPipe || isSet)) lines.push_back(line(typedPathOf(value)));
    }
    return lines;
}

// The options as they are in a session, where the server, or the store, adds its own. Nobody is asked for a
// password, and nothing begins: then they are those of this machine.
Options optionsOfSession(Client& client, Console& console) {
    Options options = optGetCurrentOptions();
    // A local store must be found where the options say it is. A server needs a password, from the
    // options or from the password file; without one the sign-on would have to ask.
    const bool canAsk = options->commMethod == CommMethod::tsMem
                            ? KnownStores::look(typedPathOf(options->storage)).ok()
                            : !options->password.empty() || PasswordFile::hasPassword(options->nodeName);
    std::shared_ptr<SessionObject> session;
    if (!canAsk) return options;
    (void)optCurrentSet()->change(
        [](clientOptions& changed) {  // a backup tells that the server lacks the class
            changed.dirMc.clear();
            return Rc();
        });
    // Taken before the session is opened, which may change the name this machine goes by. It is
    // put back whether or not the session came about.
    const std::u16string own = computerName();
    const Rc rc = client.openSession(session);
    // Backups may all be another one's, or a cluster's; the options are this computer's.
    current<Machine>()->goBy(own);
    if (rc.ok()) return session->options();
    console.say("The server could not be asked: what it adds to the options is missing here.");
    return options;
}

// What the server has set, beside or in place of what this machine has.
std::vector<std::string> linesOfServer(const clientOptions& own, const clientOptions& inForce,
                                       const OptionRow& name) {
    // Either bit is enough: an option that the server merely sets and one that it forces are
    // treated alike.
    constexpr std::uint16_t server = optionSource::server | optionSource::serverForced;
    if ((inForce.setBy[static_cast<std::size_t>(name.id)] & server) == 0) return {};
    std::vector<std::string> lines = linesOf(inForce, name);
    const std::vector<std::string> known = linesOf(own, name);
    const bool isGiven = own.setBy[static_cast<std::size_t>(name.id)] != 0;
    // Drops what this machine has set in the same words, as it is listed already. With an own
    // default the line stays, even if the value is equal: the short listing leaves defaults out,
    // so nobody would see it otherwise.
    std::erase_if(lines, [&](const std::string& line) {
        return isGiven && std::ranges::find(known, line) != known.end();
    });
    return lines;
}

void sayAll(Console& console, const std::vector<std::string>& lines) {
    for (const std::string& line : lines) console.say(line);
}

constexpr std::string_view fromServer = "From the server's options, and in force:";

}  // namespace

// scShowSessionInfo does the printing itself, which is why the console goes unused.
Rc querySession(Client& client, Console&, const CommandLine&) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    scShowSessionInfo(*session);
    return {};
}

// With names it shows just those, each with what the server adds and which values it takes.
// Without names it lists what was set, or with DETAIL also the defaults, and gathers the server's
// lines for the end.
Rc queryOptions(Client& client, Console& console, const CommandLine& line) {
    const Options own = optGetCurrentOptions();
    std::vector<const OptionRow*> named;
    // All names are looked up before the session is opened, so a misspelt one is refused before
    // anything is printed or asked.
    for (const std::string& typed : line.operands) {
        named.push_back(optGetOptionName(toUtf16(typed)));
        if (!named.back() || named.back()->id == OptionId::none) return console.refuse(unknownOption(typed));
    }
    const Options inForce = optionsOfSession(client, console);
    for (const OptionRow* const name : named) {
        const std::vector<std::string> lines = linesOf(*own, *name),
                                       added = linesOfServer(*own, *inForce, *name);
        sayAll(console, lines);
        if (lines.empty() && added.empty()) console.say(toUtf8(name->name) + " is not set.");
        if (!added.empty()) console.say(fromServer);
        sayAll(console, added);
        if (name->id == OptionId::domain) optShowDomains(*own);
        // Only a text that begins with "is " makes a sentence after the option's name; other
        // answers are left out.
        if (const std::string values = optAllowedValues(*name); values.starts_with("is "))
            console.say(toUtf8(name->name) + " " + values + ".");
    }
    if (!named.empty()) return {};
    const bool all = line.options.has(u"DETAIL");
    std::size_t shown = 0;
    std::vector<std::string> added;
    for (const OptionName& name : optAllNames()) {
        // Several names may lead to one row. Only the row's own name is taken, so an option is
        // listed once.
        if (name.name != name.row->name) continue;
        // Comes before the test for defaults: an option that has its default here may still be set
        // by the server.
        std::ranges::move(linesOfServer(*own, *inForce, *name.row), std::back_inserter(added));
        if (!all && own->setBy[static_cast<std::size_t>(name.row->id)] == 0) continue;
        const std::vector<std::string> lines = linesOf(*own, *name.row);
        sayAll(console, lines);
        // Counts lines, not options: one option may give several, and an option that gives none
        // must not suppress the sentence about defaults.
        shown += lines.size();
    }
    if (!added.empty()) console.say(fromServer);
    sayAll(console, added);
    if (!all)
        console.say(std::string(shown + added.size() == 0 ? "All options have their defaults."
                                                          : "The others have their defaults.") +
                    " -detail lists them, and 'zarc query options NAME' tells which values one takes.");
    return {};
}

// Patterns are only tried out, and that needs no session. Without any, the whole list is shown as
// it is in a session, together with the writers' files if there are some.
Rc queryInclExcl(Client& client, Console& console, const CommandLine& line) {
    for (const std::string& pattern : line.operands) mxShowPattern(toUtf16(pattern), stdout);
    if (!line.operands.empty()) return {};
    WorthlessFiles files;
    // Declared after files and therefore destroyed before it, so the writers' names are there for
    // as long as they are announced.
    const Present<WriterExcludes> present(files);
    mxShowInclExcl(*optionsOfSession(client, console),
                   files.isEmpty() ? InclExclQuery::statements : InclExclQuery::both,
                   line.options.has(u"DETAIL") ? EntryDetails::yes : EntryDetails::no, stdout);
    return {};
}

// Prints a row for each management class of the session's policy set, in the order of the sorted
// names, and marks the default one.
Rc queryClasses(Client& client, Console& console, const CommandLine&) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const PolicySetPtr policy = session->policy->psqGetPolicySet();
    const auto shown = [](std::uint16_t number) {
        // The largest 16-bit number stands for no limit: 0xFFFF gives "no limit", 2 gives "2".
        return number == 0xFFFF ? "no limit" : std::to_string(number);
    };
    // Headings and rows share one format, so the columns stay under each other when a width is
    // changed.
    const auto row = [&](const auto& name, const auto&... cells) {
        console.say(formatNarrow("%-30s  %-8s  %-8s  %-8s  %-8s  %s", name, cells...));
    };
    row("", "Versions", "... once", "Days of", "of last", "Days of");
    row("Class", "kept", "deleted", "earlier", "deleted", "archives");
    for (const std::u16string& name : psqGetSortedMCNames(policy.get())) {
        const MgmtClass& one = *psqGetMCByName(policy.get(), name);
        // A class without a backup copy group shows the values of a default CopyGroup. Both names
        // are declared here, so the reference can't outlive what it refers to.
        const CopyGroup none, &backup = one.backup ? *one.backup : none;
        const bool isDefault = name == policy->defaultClassName;
        std::string archives = one.archive ? shown(one.archive->retainVersion) : "none";
        if (isDefault) archives += "  (default)";
        row(name, shown(backup.versionsExists), shown(backup.versionsDeleted), shown(backup.retainExtra),
            shown(backup.retainOnly), archives);
    }
    return {};
}

}  // namespace zar
