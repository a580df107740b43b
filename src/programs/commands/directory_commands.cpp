// Single objects of the domain that this machine controls.
#include <functional>

#include "backup/staging.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/commands/commands.h"
#include "programs/known_stores.h"
#include "programs/short_answers.h"
#include "programs/shown_names.h"
#include "programs/state_run.h"
#include "restore/codes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "sysstate/codes.h"
#include "sysstate/directory/object_restore.h"

namespace zar {
namespace {

// Tells the user itself why the domain can't be reached, so a caller just hands the failed rc on
// and says nothing more.
Rc connect(Console& console, ADAdaptor& domain) {
    const Rc rc = connectToDomain(domain);
    if (rc.failed())
        console.fail("No domain can be reached from here: " + toUtf8(domain.problem()) +
                     ". Root does this on the domain controller.");
    return rc;
}

// Backups of one's own may not have begun.
bool hasBackups() {
    // Another comm method than tsMem counts as having backups without a look. Under tsMem the
    // storage folder is looked at, and only a clear notFound speaks against it: a folder that
    // can't be examined counts as a store, so that opening the session brings the real error to
    // light. The stores known in the home directory are asked last.
    const Options options = optGetCurrentOptions();
    const std::string folder = typedPathOf(options->storage);
    return options->commMethod != CommMethod::tsMem || KnownStores::look(folder) != rc::notFound ||
           KnownStores(homeDirectory()).has(folder);
}

// The directory as the newest backup of the system state has it, in a folder that is there for `read` alone.
// None is no failure.
Rc readCopy(Client& client, Console& console, const CommandLine& line, bool& isThere,
            const std::function<Rc(const std::u16string& exported)>& read) {
    // Success alone doesn't mean that `read` has run. Callers must look at isThere too, which
    // stays false when there are no backups or none of the directory.
    isThere = false;
    if (!hasBackups()) return {};
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    SystemStateRestore restore(session);
    std::u16string unknown, folder;
    if (const Rc rc = restore.find({u"ACTIVEDIRECTORY"}, line.options.pitDate, unknown); rc.failed())
        return rc == rc::notFound ? rc::success : rc;
    // Once the folder exists there is no early return until it is released, whether bringing the
    // state or reading it fails.
    Rc rc = baGetStagingDirectory(u"directory", StagingOf::process, CleanUp::yes, folder);
    if (rc.failed()) return rc;
    rc = bringSystemState(client, console, session, folder, restore, Figures::hidden);
    if (rc.ok()) {
        // Set before `read` runs, so that a name which `read` doesn't find isn't mistaken for a
        // missing backup.
        isThere = true;
        console.say("As it was on " + dateToString(restore.version().begun) + ":");
        rc = read(folder + u"\\velk.sys\\ACTIVEDIRECTORY");
    }
    const Rc released = baReleaseStagingDirectory(folder);  // it has everybody's passwords
    // The earlier failure goes first. A folder that couldn't be released still makes an otherwise
    // good run fail.
    return rc.ok() ? released : rc;
}

// One line for each value: an attribute with three values repeats its name three times, and one
// without values doesn't appear.
void show(Console& console, const std::vector<ADSObject>& objects) {
    for (const ADSObject& object : objects) {
        console.say(toUtf8(object.objectName));
        for (const ADSAttribute& attribute : object.attributes)
            for (const std::string& value : attribute.values)
                console.say("    " + attribute.name + ": " + value);
    }
}

// `when` is only the heading. The column shows whenChanged in both uses, also under "Deleted".
void showNames(Console& console, std::string_view when, const std::vector<ADSObject>& objects) {
    console.say(formatNarrow("%-19s  %s", when, "Object"));
    for (const ADSObject& object : objects)
        console.say(formatNarrow("%-19s  %s", dateToString(object.whenChanged), object.objectName));
}

// Those that the domain has now, or else has deleted.
Rc showObjects(Console& console, ADAdaptor& domain, const std::u16string& typed) {
    std::vector<ADSObject> found;
    // With nothing typed this starts from the domain's own DN. Deleted objects are searched only
    // if no living one is found; another failure ends the search.
    Rc rc = domain.EnumerateAD(typed.empty() ? domain.domainDN() : typed, found);
    if (rc == rc::directoryObjectMissing) rc = domain.EnumerateDeletedObjects(typed, found);
    if (rc == rc::directoryObjectMissing)
        console.failMissing("The domain has no object " + toUtf8(typed) + ", and has deleted none lately.");
    // After the first failure the remaining objects are passed over, and nothing is shown, not
    // even those already filled in.
    for (ADSObject& object : found)
        if (rc.ok()) rc = domain.GetObjectAttributes(object.distinguishedName, object.attributes);
    if (rc.ok()) show(console, found);
    return rc;
}

}  // namespace

// A date leads to the backup, and the domain itself isn't contacted. Without one, DETAIL shows
// living or else deleted objects with their attributes, and otherwise the deleted ones are listed
// by name. Only the first operand is used.
Rc queryDirectoryObjects(Client& client, Console& console, const CommandLine& line) {
    const std::u16string typed = line.operands.empty() ? u"" : toUtf16(line.operands.front());
    const bool isWhole = line.options.has(u"DETAIL");
    if (line.options.pitDate) {
        std::vector<ADSObject> found;
        bool isThere = false;
        // The exported folder is gone when readCopy returns, so `found` has to be filled in here.
        // With nothing typed the filter matches every object.
        const Rc rc = readCopy(client, console, line, isThere, [&](const std::u16string& exported) {
            return adEnumerateObjects(typed.empty() ? u"(objectClass=*)" : typed, exported, found);
        });
        if (rc == rc::directoryObjectMissing)
            console.failMissing("The domain had no object " + toUtf8(typed) + ".");
        else if (rc.ok() && !isThere)
            return console.refuseMissing("There is no backup of the domain" +
                                         noneUntilThen(line.options, "query systemstate"));
        if (rc.failed()) return rc;
        isWhole ? show(console, found) : showNames(console, "Changed", found);
        return rc;
    }
    ADAdaptor domain;
    if (const Rc rc = connect(console, domain); rc.failed()) return rc;
    if (isWhole) return showObjects(console, domain, typed);
    std::vector<ADSObject> deleted;
    const Rc rc = domain.EnumerateDeletedObjects(typed, deleted);
    if (rc == rc::directoryObjectMissing) {
        // Nothing typed and nothing deleted is a good answer, hence success. A typed name that
        // isn't found keeps its failure.
        if (typed.empty()) return console.say("No object was deleted lately."), rc::success;
        return console.failMissing("No such object was deleted lately."), rc;
    }
    if (rc.ok()) showNames(console, "Deleted", deleted);
    return rc;
}

Rc restoreDirectoryObjects(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty())
        return console.refuse("Which object? 'zarc query adobjects' lists those that were deleted.");
    // Connecting comes before the backup is fetched, so an unreachable domain doesn't cost the
    // restore of a system state first.
    ADAdaptor domain;
    if (const Rc rc = connect(console, domain); rc.failed()) return rc;
    SavedDirectory copy;
    bool hasCopy = false;
    const auto read = [&](const std::u16string& exported) { return readExported(exported, copy); };
    // Having no backup isn't a failure here: hasCopy stays false and the deleted objects of the
    // domain must do. A backup that can't be read ends the command.
    if (const Rc rc = readCopy(client, console, line, hasCopy, read); rc.failed()) return rc;

    bool isBack = false;
    // Blank while each object is asked about, 'a' to overwrite all, 'n' to leave all. It lives
    // outside the loop, so one answer holds for the later operands too.
    char forAll = ' ';  // the answer for all further objects that exist
    // These callbacks change isBack and forAll by reference. The answer of `exists` decides:
    // success overwrites, directoryObjectExists leaves the object, abortedByUser ends the whole
    // command.
    const DirectoryNews news{
        .restored =
            [&](std::u16string_view dn) {
                console.say(formatNarrow("%s is back.", dn));
                isBack = true;
            },
        .failed =
            [&](std::u16string_view dn, Rc rc, std::u16string_view problem) {
                if (rc != rc::attributesMissing)
                    return console.fail(formatNarrow("%s did not return: %s", dn, problem));
                console.fail(formatNarrow("%s:", dn));
                nlPrintf(5836);  // the error log names them
            },
        .exists = [&](std::u16string_view dn) -> Rc {
            // Comes before the question whether anybody is there, so that -noprompt also
            // overwrites in unattended runs.
            if (line.options.has(u"NOPROMPT") || forAll == 'a') return {};
            if (forAll == 'n') return rc::directoryObjectExists;
            if (!console.isAttended()) {
                console.warn(
                    formatNarrow("%s exists, and stays as it is: nobody is here to say yes. -noprompt "
                                 "makes it what it was.",
                                 dn));
                return rc::directoryObjectExists;
            }
            const std::string answer =
                console.ask(formatNarrow("%s exists. Make it what it was? (yes, no, all, none, quit)", dn))
                    .value_or("");
            // Compared in full, because "n" and "no" also begin "none". "no" leaves forAll blank
            // and keeps this one object, and the next is asked about again; "none" keeps this one
            // by the last line below and later ones without asking.
            if (answer == "none") forAll = 'n';
            if (isShortFor(answer, "all")) forAll = 'a';
            if (forAll == 'a' || isShortFor(answer, "yes")) return {};
            return isShortFor(answer, "quit") ? rc::abortedByUser : rc::directoryObjectExists;
        }};
    FirstFailure failure;
    for (const std::string& typed : line.operands) {
        const std::u16string name = toUtf16(typed);
        // Without a copy the name counts as missing, which leads on to the deleted objects. Only
        // that code does: an object that exists and was left alone isn't tried a second time.
        Rc rc = hasCopy ? psADRestore(domain, copy, name, news) : rc::directoryObjectMissing;
        if (rc == rc::directoryObjectMissing) rc = psTombstoneRestore(domain, name, news);
        if (rc == rc::directoryObjectMissing)
            console.failMissing("Neither the backup nor what was deleted has an object of the name " + typed +
                                ".");
        // Noted before the break, so that quitting counts in the result as well. Other failures
        // don't keep the remaining names from their turn.
        failure.note(rc);
        if (rc == rc::abortedByUser) break;
    }
    // A directory forgets the passwords of those whom it deletes, and tells them to no backup.
    if (isBack) console.say("People who were deleted need a new password: samba-tool user setpassword NAME");
    return failure.result();
}

}  // namespace zar
