/*
 * Carries out the commands of one administrator's session. run() parses the text and leads it to
 * ask() for questions or to change() for changes. What waits for a commit is kept as parsed
 * commands, not as open database work: whenever their effect is needed, they are replayed in order
 * inside a new transaction. That transaction ends with rc::abortedByUser when it was a trial,
 * which undoes it, and goes through on a commit. So rc::abortedByUser is no failure here, and the
 * command's own result counts instead.
 */
#include "storage/admin/administration.h"

#include "base/codes.h"
#include "base/text/format.h"
#include "localdb/codes.h"
#include "settings/codes.h"
#include "status/codes.h"
#include "storage/containers/stored_places.h"

namespace zar {
namespace {

std::string reasonOf(Rc rc) {
    if (rc == rc::diskFull) return "No room is left on the server's disk.";
    if (rc == rc::ioFailure)
        return "The disk with the backups fails; what the server says names the place (journalctl -u "
               "zarserver).";
    if (rc == rc::readOnlyFileSystem) return "The disk with the backups can only be read now.";
    if (rc == rc::optionInvalid)
        return "The server's settings file has a mistake; its error log names the line.";
    if (rc == rc::notFound)
        return "This is set in the file that the server's -settings names: change it there.";
    if (rc == rc::dbCorrupt)
        return "The catalogue is damaged. End the server and run 'zarc check -repair' on its machine.";
    return formatNarrow("The server could not do it, return code %d.", rc);
}

}  // namespace

std::uint16_t AdminQuestion::fail(std::string_view why) const {
    answer.say(why);
    return commandResult::nothingFound;
}

std::uint16_t AdminQuestion::fail(Rc rc) const {
    answer.say(reasonOf(rc));
    return commandResult::failed;
}

// The text is kept in said and not sent, because a replay runs earlier commands again, whose texts
// the administrator has already seen. Administration::change picks what is sent.
std::uint16_t AdminChanges::fail(std::string_view why) {
    said = why;
    return commandResult::failed;
}

std::uint16_t AdminChanges::fail(Rc rc) {
    return fail(reasonOf(rc));
}

std::uint16_t AdminChanges::done(std::string_view what) {
    said = what;
    return commandResult::done;
}

// The same command code serves the trial before a confirmation and the real removal; asks selects
// the wording.
std::uint16_t AdminChanges::removed(const std::string& what) {
    return done(what + (asks ? " will be deleted, and can't be had back." : " is deleted."));
}

std::uint16_t Administration::run(const Secret& text, Commit commit, Confirm confirm, CommandAnswer& answer) {
    AdminCommand command(text);
    if (!command.problem.empty()) {
        answer.say(command.problem);
        return commandResult::failed;
    }
    const CommandRow& row = *command.row;
    // Confirm::yes means that the client wants to be asked first. A question that has an effect,
    // such as halt, is therefore not run at all here; the client sends it again without the flag.
    if (row.answer && row.confirms && confirm == Confirm::yes) {
        answer.say(row.words == "halt" ? "Nobody can back up or restore until it is started again."
                                       : "It can't be had back.");
        return confirmationWanted;
    }
    if (row.answer) return ask(command, answer);
    if (!row.change) {  // commit and rollback
        if (row.words == "rollback") pending_.clear();
        // After a rollback the list is empty, so this answers done without opening a transaction,
        // as it does for a commit with nothing pending.
        return pending_.empty() ? commandResult::done : change(nullptr, Commit::yes, false, answer);
    }
    // Tries the removal and undoes it, so that a command which would fail reports that at once
    // instead of asking for a confirmation. It isn't added to the pending ones.
    if (confirm == Confirm::yes && row.confirms) {
        const std::uint16_t result = change(&command, Commit::no, true, answer);
        return result == commandResult::done ? confirmationWanted : result;
    }
    // Stands behind commit and rollback, which thus still work when the list is full.
    if (pending_.size() >= mostPending) {
        answer.say("Too many changes wait for a commit; -itemcommit carries out each by itself.");
        return commandResult::failed;
    }
    // A command joins the list after a successful trial on top of those before it. The move has to
    // come last, as change() works through a pointer to the command.
    const std::uint16_t result = change(&command, commit, false, answer);
    if (result == commandResult::done && commit == Commit::no) pending_.push_back(std::move(command));
    return result;
}

// What is pending is carried out for the answer, and undone. Others can't write meanwhile, so the client
// gets it afterwards.
std::uint16_t Administration::ask(const AdminCommand& command, CommandAnswer& answer) {
    const auto settings = settings_.current();
    CataloguePool::Lease catalogue;
    std::uint16_t result = commandResult::done;
    Rc rc = store_.catalogues.borrow(catalogue);
    const auto askWith = [&](const PolicySet& policy) {
        AdminQuestion question{store_, *catalogue, policy, answer, settings_};
        return command.row->answer(question, command);
    };
    const bool queries = command.row->words.starts_with("query");
    // Commands that answer without querying, such as help, need no replay and no held answer. If
    // no catalogue could be borrowed, they go on to the end like the queries and get the reason
    // there.
    if (rc.ok() && !queries) return askWith(settings->policy);
    answer.hold();  // whoever is slow to read it keeps nothing of the catalogue
    if (rc.ok() && pending_.empty()) {
        result = askWith(settings->policy);
        answer.release();
        return result;
    }
    // Replays the pending changes without a writer for the containers. The first that fails now
    // ends the replay, and its text becomes the answer in place of the query's.
    if (rc.ok())
        rc = changeObjects(*catalogue, settings->policy, nullptr, [&](ObjectChanges& objects) -> Rc {
            AdminChanges changes{store_, *catalogue, objects, settings->policy, {}, secondsNow(), false, {}};
            for (const AdminCommand& pending : pending_)
                if (result == commandResult::done) result = pending.row->change(changes, pending);
            if (result == commandResult::done)
                result = askWith(changes.policy);
            else
                answer.say(changes.said);
            return rc::abortedByUser;
        });
    answer.release();
    // rc::abortedByUser comes from the lambda's planned end, so result is valid. Another code
    // means that the transaction itself failed.
    if (rc == rc::abortedByUser) return result;
    answer.say(reasonOf(rc));
    return commandResult::failed;
}

// Without last it is a plain commit. The order matters: the hold on the settings file is taken
// before the settings are read and lasts until the return, and on a commit the containers are
// synced before the catalogue's transaction begins.
std::uint16_t Administration::change(const AdminCommand* last, Commit commit, bool asks,
                                     CommandAnswer& answer) {
    const auto file = settings_.holdFile();
    const auto settings = settings_.current();
    CataloguePool::Lease catalogue;
    ContainerStore::Writer writer;
    Rc rc = store_.catalogues.borrow(catalogue);
    if (rc.ok() && commit == Commit::yes) rc = store_.containers.borrow(*catalogue, writer);
    if (rc.ok() && commit == Commit::yes) rc = writer.sync();
    std::uint16_t result = commandResult::done;
    std::string said;
    bool writesClasses = false;
    std::set<std::pair<std::int64_t, Seconds>> passwords;
    const auto changeAll = [&](ObjectChanges& objects) -> Rc {
        AdminChanges changes{store_, *catalogue, objects, settings->policy, {}, secondsNow(), asks, {}};
        for (const AdminCommand& command : pending_)
            if (result == commandResult::done) result = command.row->change(changes, command);
        if (last && result == commandResult::done) {
            // Drops the text of the last replayed command, so that it can't pass for the answer of
            // the new one.
            changes.said.clear();
            result = last->row->change(changes, *last);
        }
        // After a plain commit that succeeds nothing is said; if a pending command fails, its text
        // is kept even without last.
        if (last || result != commandResult::done) said = std::move(changes.said);
        // Undoes a trial, and also a commit in which one command failed: either the whole list
        // takes effect or nothing of it.
        if (result != commandResult::done || commit == Commit::no) return rc::abortedByUser;
        passwords = std::move(changes.passwords);
        if (changes.classes.empty()) return {};
        // Written as the last step inside the transaction, so that a failure here still undoes the
        // changes in the catalogue.
        const Rc written = settings_.writeClasses(changes.policy, changes.classes);
        writesClasses = written.ok();
        return written;
    };
    if (rc.ok())
        rc =
            changeObjects(*catalogue, settings->policy, commit == Commit::yes ? &writer : nullptr, changeAll);
    if (writesClasses) {
        // The file is written before the transaction has ended. Only its outcome decides whether
        // the new text is taken up or the old one put back.
        const Rc settled = rc.ok() ? settings_.takeUpWritten() : settings_.undoWritten();
        // Keeps the first failure, as the one from undoing would hide the cause.
        if (rc.ok()) rc = settled;
    }
    // Returns before pending_ is cleared, so after a failure of the server the commit can be given
    // again. If a command itself fails during a commit, the code goes on below and the list is
    // dropped.
    if (rc.failed() && rc != rc::abortedByUser) {
        answer.say(reasonOf(rc));
        return commandResult::failed;
    }
    if (commit == Commit::yes) {
        // Remembered once the passwords are really stored; those of a trial were undone with it.
        if (rc.ok()) passwords_.merge(passwords);
        if (rc.ok()) store_.changed = true;
        if (rc.ok()) store_.endShutOut();
        pending_.clear();
    }
    if (!said.empty()) answer.say(said);
    return result;
}

}  // namespace zar
