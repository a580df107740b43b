/*
 * Finds out from the server what has been backed up and tells it to somebody who hasn't said what
 * they want. Folders loads the table of file spaces, asks for the entries at the top of each and
 * follows every one down to where there is a choice. tellWhatThereIs lists these paths with an
 * example command and points to the lists of machines, images, system state and archives;
 * whatElseThereIs makes one sentence of them. The flag for machines and the table are filled by
 * find(), so the other kinds can be told only after it.
 */
#include "programs/backed_up_folders.h"

#include <map>

#include "base/codes.h"
#include "base/text/words.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "options/table/option_engine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/saved_databases.h"
#include "session/session.h"
#include "sysstate/state_groups.h"
#include "system/paths/operands.h"
#include "verbs/archive_queries.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "vm/mover/server_groups.h"

namespace zar {
namespace {

// Keeps a reference to the session, which has to outlive it. One object serves for one search:
// find() fills the table and the flag that tellOtherKinds reads later.
class Folders {
public:
    explicit Folders(SessionObject& session) : session_(session), server_(table_, session) {}

    // Adds to `found` and stops at the first failure, so after an error the list may be
    // incomplete.
    Rc find(std::vector<std::u16string>& found) {
        if (const Rc rc = server_.load(); rc.failed()) return rc;
        for (const ServerCorrEntryPtr& entry : table_.ctGetSortedItems()) {
            if (isVmFileSpace(entry->fsName)) {
                hasMachines = true;
                continue;
            }
            // A file space without a local form is shown under the name that the server has for
            // it.
            const std::u16string root = server_.localForm(entry->fsName).value_or(entry->fsName);
            Names names;
            if (const Rc rc = namesIn(root, names); rc.failed()) return rc;
            // The names begin with a backslash, so they can be put right behind the root.
            for (const auto& [name, isFolder] : names)
                if (const Rc rc = follow(root + name, isFolder, found); rc.failed()) return rc;
        }
        return {};
    }

    const ServerCorrTable& fileSpaces() const { return table_; }  // after find()

    bool hasMachines = false;  // virtual ones, which have a list of their own

private:
    using Names = std::map<std::u16string, bool>;  // with their backslash; whether it is a folder

    // Down to where there is a choice.
    Rc follow(std::u16string path, bool isFolder, std::vector<std::u16string>& found) {
        // Goes on while a folder holds just one entry and that is a folder. If "\srv" holds only
        // "\data", and that holds "\a" and "\b", the result is "\srv\data\". An empty folder, a
        // single file or several entries end the descent.
        while (isFolder) {
            Names names;
            if (const Rc rc = namesIn(path, names); rc.failed()) return rc;
            if (names.size() != 1 || !names.begin()->second) break;
            path += names.begin()->first;
        }
        // The backslash at the end tells folders from files in the list.
        found.push_back(isFolder ? path + u'\\' : path);
        return {};
    }

    Rc namesIn(const std::u16string& folder, Names& names) {
        fileSpec_t spec;
        if (const Rc rc = parseRestOperand(folder + u'\\', server_, spec); rc.failed()) return rc;
        // Held until the last answer is read: the answers come through the same session, and
        // another query in between would get mixed up with them.
        const SessionLock lock(session_);
        // Any state, so that things whose backup is no longer the active one are found too.
        if (const Rc rc = cuBackQryEnh(session_, {.spec = spec, .objState = ObjState::any}); rc.failed())
            return rc;
        // Several versions of an object share one key in the map and count once, which follow()
        // relies on when it looks for a single entry.
        return forEachAnswer(BackupAnswers(session_), [&](const BackupObject& object) {
            if (object.ll != u"\\")  // the volume's own folder
                names[object.ll] = objectType::isDirectory(object.attrib.type);
        });
    }

    SessionObject& session_;
    // Must stay in front of server_, whose constructor gets it: members are made in the order of
    // their declaration.
    ServerCorrTable table_;
    ServerFileSpaces server_;
};

// A failed query counts as no archives, so the list goes on without them. hasSystemState does the
// same.
bool hasArchives(SessionObject& session) {
    const SessionLock lock(session);
    std::vector<ArchiveDescription> descriptions;
    return hlQryArchDescr(session, {.description = u"*"}, descriptions).ok() && !descriptions.empty();
}
bool hasSystemState(SessionObject& session) {
    std::vector<SystemStateVersion> versions;
    return findSystemState(session, versions).ok() && !versions.empty();
}

// What is no file has lists of its own. Whether there is any.
bool tellOtherKinds(SessionObject& session, Console& console, const CommandLine& line, Folders& stored) {
    // All four are found out here, before the first line is said; hasMachines is right only after
    // find().
    const struct {
        bool isThere;
        std::string_view what, list;
    } kinds[] = {{stored.hasMachines, "Virtual machines", "vmbackup"},
                 {hasImages(session, stored.fileSpaces()), "Images of volumes", "image"},
                 {hasSystemState(session), "The system state", "systemstate"},
                 {hasArchives(session), "Archives", "archive"}};
    bool any = false;
    for (const auto& [isThere, what, list] : kinds) {
        if (!isThere) continue;
        // Repeats the options of this line, so that the suggested command can be typed as it
        // stands.
        console.say(std::string(what) + ": zarc query " + std::string(list) + optionsAgain(line));
        any = true;
    }
    return any;
}

}  // namespace

// Asks each file space for images of any name. One whose query fails is passed over and doesn't
// end the search.
bool hasImages(SessionObject& session, const ServerCorrTable& fileSpaces) {
    const SessionLock lock(session);
    bool any = false;
    for (const ServerCorrEntryPtr& entry : fileSpaces.ctGetItems()) {
        fileSpec_t all = fmNewFileSpec(entry->fsName, u"*", u"*");
        all.fsID = entry->fsID;
        all.space.edit().fsCSType = entry->isUnicode();
        if (cuBackQryEnh(session, {.spec = all, .objType = ObjType::image, .objState = ObjState::any})
                .failed())
            continue;
        BackupAnswers answers(session);
        // One answer would settle it, but all are read to the end: the rest would still be waiting
        // in the session when the next query starts.
        BackupObject object;
        while (cuGetBackQryResp(answers, object).ok()) any = true;
    }
    return any;
}

// Begins with a blank, to be put behind another message, and is empty if nothing was found or the
// search failed, so it can be added without a check.
std::string whatElseThereIs(SessionObject& session) {
    constexpr std::size_t few = 3;
    std::vector<std::u16string> folders;
    if (Folders(session).find(folders).failed() || folders.empty()) return {};
    std::string text = " There are backups of ";
    // Names three at most: of five folders it tells the first three "and more.", while exactly
    // three end with a full stop.
    for (std::size_t i = 0; i < std::min(few, folders.size()); ++i)
        text += (i > 0 ? ", " : "") + typedPathOf(folders[i]);
    return text + (folders.size() > few ? " and more." : ".");
}

// Needs a line with a command, as its words choose between two manners: for a restore the list
// comes as an error, because it is still open what to restore, and for other commands it is the
// answer itself.
Rc tellWhatThereIs(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (Rc rc = client.openSession(session); rc.failed()) return rc;
    std::vector<std::u16string> folders;
    Folders stored(*session);
    if (const Rc rc = stored.find(folders); rc.failed()) return rc;
    if (folders.empty()) {
        const bool hasDatabases = tellSavedDatabases(session, console);
        // The databases were told above and tellOtherKinds stands on the left, so that || can't
        // skip either list.
        if (tellOtherKinds(*session, console, line, stored) || hasDatabases) {
            if (line.command->words != "restore") return {};
            return console.refuse("Restore what? There are no files " + client.store() +
                                  ", and each of these has a command.");
        }
        return console.refuse(rc::notFound, "There are no backups " + client.store() + ".");
    }
    const bool restores = line.command->words == "restore";
    const std::string there = "There are backups " + client.store() + ":";
    restores ? console.fail("Restore what? " + there) : console.remark(there);
    for (const std::u16string& folder : folders) console.say("  " + typedPathOf(folder));
    (void)tellSavedDatabases(session, console);
    // If the line names a machine, the example has to name it too: "BERTA" puts "BERTA:" before
    // the path.
    const std::string machine = line.machine.empty() ? "" : toUtf8(line.machine) + ":";
    const std::string first = machine + forShell(typedPathOf(folders.front()));
    if (restores)
        console.say("For example, to a folder beside what is here:\n  zarc restore " + first + " /tmp/old/" +
                    line.options.again() + optionsAgain(line));
    else
        console.remark("For example, what is in the first:\n  zarc query backup " + first +
                       line.options.again() + optionsAgain(line));
    (void)tellOtherKinds(*session, console, line, stored);
    // After a restore nothing has been restored, so scripts must not see success even though the
    // list was told.
    return restores ? rc::invalidParameter : rc::success;
}

}  // namespace zar
