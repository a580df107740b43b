// Single objects of the domain that this machine controls.
#include "backup/staging.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "platform/text/text.h"
#include "programs/commands/commands.h"
#include "programs/state_run.h"
#include "restore/codes.h"
#include "sysstate/codes.h"
#include "sysstate/directory/object_restore.h"

namespace zar {
namespace {

Rc connect(Console& console, ADAdaptor& domain) {
    const Rc rc = connectToDomain(domain);
    if (rc.failed())
        console.fail("No domain can be reached from here: " + toUtf8(domain.problem()) +
                     ". Root does this on the domain controller.");
    return rc;
}

// The directory as the newest backup of the system state has it. None is no failure.
Rc findCopy(Client& client, Console& console, const CommandLine& line, SavedDirectory& copy, bool& isThere) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    SystemStateRestore restore(session);
    std::u16string unknown, folder;
    if (const Rc rc = restore.find({u"ACTIVEDIRECTORY"}, line.options.pitDate, unknown); rc.failed())
        return rc == rc::notFound ? rc::success : rc;
    Rc rc = baGetStagingDirectory(u"directory", StagingOf::process, CleanUp::yes, folder);
    if (rc.ok()) rc = bringSystemState(client, console, session, folder, restore);
    while (folder.ends_with(u'\\')) folder.pop_back();
    if (rc.ok()) rc = readExported(folder + u"\\velk.sys\\ACTIVEDIRECTORY", copy);
    static_cast<void>(baGetStagingDirectory(u"directory", StagingOf::process, CleanUp::yes, folder));
    isThere = rc.ok();
    if (rc.ok()) console.say("As it was on " + dateToString(restore.version().begun) + ":");
    return rc;
}

}  // namespace

static Rc showLiveObjects(Console& console, ADAdaptor& domain, const std::string& typed) {
    std::vector<ADSObject> found;
    Rc rc = domain.EnumerateAD(typed.empty() ? domain.domainDN() : toUtf16(typed), found);
    if (rc == rc::directoryObjectMissing) console.failMissing("The domain has no object " + typed + ".");
    for (const ADSObject& object : found) {
        std::vector<ADAdaptor::Attribute> attributes;
        if (rc = domain.GetObjectAttributes(object.distinguishedName, attributes); rc.failed()) return rc;
        console.say(toUtf8(object.objectName));
        for (const ADAdaptor::Attribute& attribute : attributes)
            for (const std::string& value : attribute.values)
                console.say("    " + attribute.name + ": " + value);
    }
    return rc;
}

Rc queryDirectoryObjects(Client&, Console& console, const CommandLine& line) {
    ADAdaptor domain;
    if (const Rc rc = connect(console, domain); rc.failed()) return rc;
    if (line.options.has(u"DETAIL"))
        return showLiveObjects(console, domain, line.operands.empty() ? "" : line.operands.front());
    std::vector<ADSObject> deleted;
    const Rc rc =
        domain.EnumerateDeletedObjects(line.operands.empty() ? u"" : toUtf16(line.operands.front()), deleted);
    if (rc == rc::directoryObjectMissing)
        return console.say("No such object was deleted lately."), rc::success;
    if (rc.failed()) return rc;
    console.say(formatNarrow("%-19s  %s", "Deleted", "Object"));
    for (const ADSObject& object : deleted)
        console.say(formatNarrow("%-19s  %s", dateToString(object.whenChanged), object.objectName));
    return {};
}

Rc restoreDirectoryObjects(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty())
        return console.refuse("Which object? 'zarc query adobjects' lists those that were deleted.");
    ADAdaptor domain;
    if (const Rc rc = connect(console, domain); rc.failed()) return rc;
    SavedDirectory copy;
    bool hasCopy = false;
    if (const Rc rc = findCopy(client, console, line, copy, hasCopy); rc.failed()) return rc;

    bool isBack = false;
    char forAll = ' ';  // the answer for all further objects that exist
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
            if (line.options.has(u"NOPROMPT") || forAll == 'a') return {};
            if (forAll == 'n') return rc::directoryObjectExists;
            const auto answer = console.ask(
                formatNarrow("%s exists. Make it what it was? (yes, no, all, none of them, quit)", dn));
            const char first = answer && !answer->empty() ? answer->front() : ' ';
            if (answer && answer->starts_with("none")) forAll = 'n';
            if (first == 'a') forAll = 'a';
            if (first == 'y' || first == 'a') return {};
            return first == 'q' ? rc::abortedByUser : rc::directoryObjectExists;
        }};
    FirstFailure failure;
    for (const std::string& typed : line.operands) {
        const std::u16string name = toUtf16(typed);
        Rc rc = hasCopy ? psADRestore(domain, copy, name, news) : rc::directoryObjectMissing;
        if (rc == rc::directoryObjectMissing) rc = psTombstoneRestore(domain, name, news);
        if (rc == rc::directoryObjectMissing)
            console.failMissing("Neither the backup nor what was deleted has an object of the name " + typed +
                                ".");
        failure.note(rc);
    }
    // A directory forgets the passwords of those whom it deletes, and tells them to no backup.
    if (isBack) console.say("People who were deleted need a new password: samba-tool user setpassword NAME");
    return failure.result();
}

}  // namespace zar
