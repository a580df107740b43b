// Whether the backups in a folder of this machine are whole; and their catalogue made anew.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "localdb/codes.h"
#include "options/node_name.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/known_stores.h"
#include "programs/run_output.h"
#include "programs/seen_notes.h"
#include "programs/shown_names.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "storage/containers/store_repair.h"
#include "storage/storage_server.h"
#include "storage/store_folder.h"
#include "sysstate/recovery_client.h"
#include "vss/component_record.h"

namespace zar {
namespace {

Rc repair(StorageServer& server, Console& console, const std::string& folder, const SeenNotes& seen,
          bool& isAnew) {
    StoreRepair repair;
    repair.beginsAnew = [&] {  // killed from then on, it accuses nobody
        (void)StoresOfHome(homeDirectory()).change([&](StoreFacts& facts) { facts.put(seen.madeAnew()); });
    };
    const Rc rc = server.repair(repair);
    if (rc == rc::fileInUse)
        console.fail("Somebody uses these backups. End zarserver and other runs of zarc first.");
    else if (rc == rc::notFound)
        console.fail(missingKeyText);
    else if (rc == rc::diskFull)
        console.fail("The disk with " + folder +
                     " is full, and the repair needs some room there. Nothing is lost: make room, and type "
                     "the command again.");
    if (rc.failed()) return rc;
    isAnew = !repair.wasSound;
    if (isAnew)
        console.say(repair.fromCopy
                        ? "The catalogue was damaged or missing. Its copy took its place."
                        : "The catalogue was damaged or missing. It was made anew from the data.");
    const bool isEmpty = !repair.wasSound && !repair.fromCopy && repair.taken.transactions == 0;
    if (isEmpty && repair.taken.unread.empty()) {
        console.say("No backups were found there: what it had is lost.");
        console.noteMissing();
    }
    if (!repair.setAside.empty()) console.say("The damaged one is now " + typedPathOf(repair.setAside) + ".");
    if (repair.taken.transactions > 0)
        console.say(
            formatNarrow("%llu objects of which it did not know were taken in.", repair.taken.versions));
    for (const std::uint32_t container : repair.taken.untold)
        console.say(
            formatNarrow("%s/data/%08x is damaged where it tells what lies in it.", folder, container));
    if (!repair.taken.untold.empty()) {
        console.say(
            "Files may be missing in these backups, and nobody can say which: the next backup sends again "
            "what still exists.");
        console.noteMissing();
    }
    for (const std::uint32_t container : repair.taken.unread)
        console.say(formatNarrow("Parts of %s/data/%08x can't be read now.", folder, container));
    if (!repair.taken.unread.empty()) {
        console.say(
            "Backups in them may be missing, and stay where they are. The disk may be failing: copy the "
            "whole "
            "folder to another one, and type 'zarc check -repair' for the copy.");
        console.noteMissing();
    }
    return {};
}

// Those that this computer keeps, whichever server they are for.
std::vector<Secret> knownKeys(StorageServer& server) {
    const Options options = optGetCurrentOptions();
    const std::u16string node = options->nodeName.empty() ? optComputerName() : options->nodeName;
    std::u16string name;
    std::uint64_t next = 0;
    return server.moment(name, next).ok() ? keysOfNotes({node, name}) : std::vector<Secret>();
}

// A person has had the catalogue made anew: from now on counts what it has.
void believeCatalogue(StorageServer& server, const SeenNotes& seen) {
    const std::vector<Secret> keys = knownKeys(server);
    (void)server.beginChanges(keys, NewStates::believed);
    (void)server.endChanges(keys);
    std::vector<FoundNote> notes;
    if (!keys.empty() && server.notes(keys, CompareStates::no, notes).failed()) return;
    (void)StoresOfHome(homeDirectory()).change([&](StoreFacts& facts) {
        seen.forget(facts);
        seen.remember(facts, notes, SeenNotes::Left::changed);
    });
}

// Files of databases and of the system state lie in a file space of that, and have their own in the name.
bool isOfComponent(const DamagedObject& object) {
    return object.name.starts_with(u"\\\\");
}

// Those by the path that they had, and what they are of.
std::string shownObject(DamagedObject object, bool withNode, const char* what = "Damaged") {
    vssCompInfo component;
    if (!isOfComponent(object) || vssParseFSName(object.fileSpace, component).failed())
        return describe(object, withNode, what);
    const bool isOfState = component.usage == VSS_UT_BOOTABLESYSTEMSTATE;
    object.fileSpace.clear();
    if (const std::size_t bar = object.name.find(u'|'); bar != object.name.npos) object.name.erase(bar, 1);
    return describe(object, withNode, what) + ", of " +
           (isOfState ? "the system state" : toUtf8(vssTitleOf(component)));
}

// What stores it again as the options have it now.
std::string_view wayToSendAgain(const DamagedObject& object) {
    if (object.archived)
        return " What was archived stays as it is: archive it anew, and remove the readable one with 'zarc "
               "delete archive'.";
    if (object.isImage) return " 'zarc backup image VOLUME' sends an image again.";
    bool isOfState = false;
    if (!isOfComponent(object) || vssIsSystemStateFS(object.fileSpace, isOfState).failed())
        return " 'zarc incremental FOLDER -absolute' sends your own files again.";
    return isOfState ? " 'zarc backup systemstate' sends the system state again."
                     : " 'zarc backup writer WRITER' sends a database again.";
}

Rc readAll(StorageServer& server, Console& console, const std::string& folder, const SeenNotes& seen,
           bool quick, bool withNode, bool isAnew) {
    std::atomic<bool> stopped{false};
    const StopAtInterrupt interrupt([&] { stopped = true; });
    StoreCheck check;
    check.quick = quick;
    if (!quick) check.keys = knownKeys(server);
    std::chrono::steady_clock::time_point shown;
    check.progress = [&](std::uint64_t done, std::uint64_t all) {
        const auto now = std::chrono::steady_clock::now();
        if (!quick && now - shown >= std::chrono::milliseconds(100)) {
            shown = now;
            console.progress(describeProgress(done, all));
        }
        return !stopped;
    };
    std::uint64_t active = 0;
    check.damaged = [&](const DamagedObject& object) {
        active += object.active;
        console.say(shownObject(object, withNode));
    };
    std::set<std::string_view> waysToSendAgain;
    check.exposed = [&](const DamagedObject& object) {
        waysToSendAgain.insert(wayToSendAgain(object));
        console.say(shownObject(object, withNode, "Readable"));
    };
    const StoreFacts known = StoresOfHome(homeDirectory()).facts();  // others may store more meanwhile
    const Rc rc = server.check(check);
    console.endProgress();
    if (rc == rc::dbCorrupt) return console.refuse(rc, damagedCatalogueText(folder));
    if (rc == rc::dbCannotOpen && KnownStores::look(folder).ok())
        console.fail("Other backups have taken the place of those in " + folder +
                     " meanwhile. Type the command again to check these.");
    const bool isStopped = rc == rc::abortedByUser;
    isAnew |= seen.isAnew(known);
    if (isAnew && (quick || isStopped)) (void)server.notes(knownKeys(server), CompareStates::no, check.notes);
    check.isEarlier = !seen.doubts(known, check.notes).empty();
    check.isUnknown = !isAnew && std::ranges::any_of(check.notes, [](const FoundNote& one) {
        return one.note && one.note->state == 0;
    });
    const auto believeNewCatalogue = [&] {
        if (check.isEarlier) nlPrintf(24579);
        believeCatalogue(server, seen);
    };
    if (isAnew && isStopped) believeNewCatalogue();  // else later commands would accuse somebody
    if (rc.failed()) return rc;
    bool isOwnDoing = false;
    for (FoundNote& note : check.notes)
        if (note.isChanged && seen.wasClosed(known, note)) isOwnDoing = true, note.isChanged = false;
    check.damages != 0 ? console.say(describe(check)) : console.inform(describe(check));
    if (check.unopened != 0)
        console.inform(formatNarrow(
            "%llu versions were not opened: their key is not known here, or they are "
            "encrypted in the older form. Whether somebody has exchanged them is told only where "
            "it is known.",
            check.unopened));
    if (check.readable != 0) {
        std::string text =
            "What is readable should be encrypted: it was stored without the line with INCLUDE.ENCRYPT, "
            "before that was there or with other options, or somebody without the key has put it there.";
        for (const std::string_view way : waysToSendAgain) text += way;
        console.warn(text);
    }
    if (isAnew) {
        believeNewCatalogue();
    } else if (check.isChanged()) {
        (void)StoresOfHome(homeDirectory()).change([&](StoreFacts& facts) { facts.put(seen.changed()); });
        console.say(
            "Somebody without the key has changed these backups since they were left: files may be there in "
            "an "
            "older version than their newest, be missing, or not be yours. 'zarc incremental FOLDER' sends "
            "again what differs from your own.");
        console.noteLeftOut();
    } else if (check.isEarlier) {
        nlPrintf(24575, folder, seen.confirmation());
    } else if (isOwnDoing) {
        nlPrintf(24538, folder);
    } else if (check.isUnknown) {
        console.inform(
            "Whether somebody without the key has changed these backups can't be told now: the last one was "
            "cut off, is still running, or came through a server. It can after the next one into this "
            "folder.");
    }
    if (check.damages == 0) return {};
    if (active > 0) console.say("The next backup sends again what still exists.");
    active > 0 ? console.noteMissing() : console.noteLeftOut();
    return {};
}

// Somebody who had the disk wants them to run as root one day.
void checkRecoveryClients(Console& console, std::u16string_view store) {
    for (const auto& [folder, mayBeOwn] : exchangedRecoveryClients(store)) {
        console.complain("The programs in " + folder + " are not those that this computer has put there: " +
                         (mayBeOwn ? "if no other one of yours has, " : "") +
                         "somebody may have exchanged them. Remove that folder, and run nothing in it; the "
                         "next backup makes it anew.");
        mayBeOwn ? console.noteLeftOut() : console.noteMissing();
    }
}

}  // namespace

Rc confirmBackups(Client&, Console& console, const CommandLine& line) {
    if (line.operands.size() != 1)
        return console.refuse("Which backups? The warning about them names this command with them.");
    const std::string& place = line.operands.front();
    bool wasKnown = false;
    const Rc rc = StoresOfHome(homeDirectory()).change([&](StoreFacts& facts) {
        wasKnown = SeenNotes::confirmed(place).forget(facts);
    });
    if (rc.failed()) return console.refuse(rc, windowsPathOf(StoresOfHome(homeDirectory()).file()));
    console.say(wasKnown ? "The backups of " + place + " count as they are now."
                         : "Nothing was known here of the backups of " + place +
                               ". Root and each user know their own.");
    return {};
}

Rc check(Client&, Console& console, const CommandLine& line) {
    std::u16string folder;
    if (!line.operands.empty()) {
        folder = enginePath(line.operands.front());
    } else if (const Options options = optGetCurrentOptions(); !options->tcpServerAddress.empty()) {
        return console.refuse(rc::notFound,
                              "The backups are on " + toUtf8(options->tcpServerAddress) +
                                  ". Type there 'zarc check FOLDER', with the folder of zarserver.");
    } else {
        folder = options->storage;
    }
    const std::string shown = typedPathOf(folder);
    const bool repairs = line.options.has(u"REPAIR");
    if (const Rc rc = console.judge(
            KnownStores(homeDirectory()).stateOf(shown, repairs ? StoreUse::change : StoreUse::look));
        rc.failed())
        return rc;
    if (const Rc found = KnownStores::look(shown); found.failed())
        return console.refuse(rc::notFound, KnownStores(homeDirectory()).whyNoneText(shown, found));
    StoreFolder store(folder);
    if (const Rc rc = store.open(); rc.failed()) return console.refuse(rc, folder);
    if (const std::string owner = strangerOwning(store.linuxName() + "/data"); repairs && !owner.empty())
        return console.refuse(rc::accessDenied, "A catalogue that root makes is closed to " + owner +
                                                    ", whose backups these are. This repairs them: sudo -u " +
                                                    forShell(sudoNameOwning(shown + "/data")) +
                                                    " zarc check -repair " + forShell(shown));
    StorageServer server(store);
    console.noteStore(shown);
    const SeenNotes seen(shown, store.linuxName());
    bool isAnew = false;
    if (repairs)
        if (const Rc rc = repair(server, console, shown, seen, isAnew); rc.failed()) return rc;
    if (!line.options.has(u"QUICK")) checkRecoveryClients(console, store.nameOf({}));
    return readAll(server, console, shown, seen, line.options.has(u"QUICK"), !line.operands.empty(), isAnew);
}

}  // namespace zar
