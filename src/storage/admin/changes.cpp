/*
 * Carries out the administrator's commands that change nodes, their file spaces and the classes
 * that say how long versions are kept. A command reads its operands and options from AdminCommand,
 * turns down what it can't take, and then works through AdminChanges, which gives it the
 * catalogue, the policy and the objects. The helpers that find, prepare or save a node answer with
 * a result code in which 0 is success, so a caller hands any other value straight on as its own
 * result.
 */
#include <algorithm>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "options/node_name.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "storage/admin/commands.h"
#include "storage/catalogue/deleted_file_spaces.h"
#include "storage/kept_sets.h"
#include "storage/settings/sending_words.h"

namespace zar::change {
namespace {

// Takes what was typed; false when that is no answer to the question.
bool takeSwitch(const Secret* typed, bool& on) {
    // An option that was not typed passes and leaves the present value: "lock=yes" alone does not
    // touch administrator.
    if (!typed) return true;
    const std::optional<bool> yes = StrIsYes(toUtf16(typed->reveal()));
    on = yes.value_or(on);
    return yes.has_value();
}

// Takes "nolimit" or a number up to 9999; 10000 is refused. By then number may hold the refused
// value, so after false the caller has to drop the whole change.
bool takeNumber(const Secret* typed, std::uint16_t& number) {
    if (!typed) return true;
    const std::string_view text = typed->reveal();
    if (StriCmp(toUtf16(text), u"NOLIMIT") == 0) {
        number = noLimit;
        return true;
    }
    return readNumber(text, number) && number < 10'000;
}

// The auto parameters let one body serve mode= and serialization=, each with its own list of words
// and its own field.
bool takeWord(const Secret* typed, const auto& words, auto& number) {
    return !typed || readWord(words, typed->reveal(), number);
}

// Looks names up in capitals, as registerNode stores them, so "anna-pc" finds ANNA-PC. The node
// may be used only when the result is 0.
std::uint16_t findNode(AdminChanges& changes, std::string_view typed, StoredNode& node) {
    const std::string name = toUtf8(inCapitals(typed));
    const Rc rc = changes.catalogue.findNode(name, node);
    if (rc == rc::notFound) return changes.fail("There is no node " + name + ".");
    return rc.ok() ? commandResult::done : changes.fail(rc);
}

// Fills in the node's keys, made from the password and sealed by the store's vault. The node
// itself is not saved here; that is left to save, which the caller runs last.
std::uint16_t setPassword(AdminChanges& changes, const Secret& password, StoredNode& node) {
    if (password.empty() || password.size() > 64) return changes.fail("A password has 1 to 64 characters.");
    Secret keys;
    Rc rc = makeNodeKeys(password, keys);
    if (rc.ok()) rc = changes.store.vault.seal(keys, node.keys);
    node.keysSet = passwordTime(node, changes.now);
    changes.passwords.emplace(node.id, node.keysSet);
    return rc.ok() ? commandResult::done : changes.fail(rc);
}

// The last step of registerNode and updateNode. The changed row is reported only after saveNode
// succeeded.
std::uint16_t save(AdminChanges& changes, StoredNode& node, std::string_view said) {
    if (const Rc rc = changes.catalogue.saveNode(node); rc.failed()) return changes.fail(rc);
    changes.objects.description.rows(Told::nodes, node.id);
    return changes.done(said);
}

}  // namespace

std::uint16_t registerNode(AdminChanges& changes, const AdminCommand& command) {
    StoredNode node;
    node.name = toUtf8(inCapitals(command.operand(0)));
    if (!optIsNodeName(toUtf16(node.name)))
        return changes.fail("A name has 1 to 64 printable characters, without * and #.");
    StoredNode other;
    // Here notFound is the welcome result. Success means the name is taken, and any other code is
    // a failure of the lookup, which must not pass for a free name.
    if (const Rc rc = changes.catalogue.findNode(node.name, other); rc != rc::notFound)
        return rc.ok() ? changes.fail("There is a node " + node.name + " already.") : changes.fail(rc);
    const Secret* const password = command.option("password");
    if (!password) return changes.fail("Which password? With 'password=' you are asked for it.");
    if (!takeSwitch(command.option("administrator"), node.administrator))
        return changes.fail("administrator= takes yes or no.");
    if (const std::uint16_t refused = setPassword(changes, *password, node)) return refused;
    node.registered = changes.now;
    return save(changes, node, "Node " + node.name + " is registered.");
}

std::uint16_t updateNode(AdminChanges& changes, const AdminCommand& command) {
    StoredNode node;
    if (const std::uint16_t refused = findNode(changes, command.operand(0), node)) return refused;
    if (const Secret* const password = command.option("password"))
        if (const std::uint16_t refused = setPassword(changes, *password, node)) return refused;
    // The node read by findNode is changed in memory first. With "lock=yes administrator=perhaps"
    // the second word is refused before save, so the lock is not stored either.
    if (!takeSwitch(command.option("lock"), node.locked) ||
        !takeSwitch(command.option("administrator"), node.administrator))
        return changes.fail("lock= and administrator= take yes or no.");
    return save(changes, node, "Node " + node.name + " is changed.");
}

// Refuses as long as file spaces or backup sets are left. Each step runs only while rc is good, so
// a failed lookup can't be taken for an empty list and lead to the removal.
std::uint16_t removeNode(AdminChanges& changes, const AdminCommand& command) {
    StoredNode node;
    if (const std::uint16_t refused = findNode(changes, command.operand(0), node)) return refused;
    std::vector<StoredFileSpace> fileSpaces;
    Rc rc = changes.catalogue.listFileSpaces(node.id, fileSpaces);
    if (rc.ok() && !fileSpaces.empty())
        return changes.fail(
            formatNarrow("Node %s still has backups; this deletes them first: delete filespace %s '*'",
                         node.name, forShell(node.name)));
    if (rc.ok() && !keptSets(changes.store, toUtf16(node.name)).empty())
        return changes.fail(formatNarrow("Node %s still has backup sets; 'query backupset %s' lists them.",
                                         node.name, node.name));
    if (rc.ok()) rc = changes.catalogue.removeNode(node.id);
    if (rc.failed()) return changes.fail(rc);
    changes.objects.description.rows(Told::nodes, node.id);
    changes.objects.description.rows(Told::accessRules, node.id);
    return changes.removed("Node " + node.name);
}

// The second operand is a file space's shown name, its number as text, or * for all of the node's
// file spaces. Names are compared exactly, letter case included.
std::uint16_t deleteFileSpace(AdminChanges& changes, const AdminCommand& command) {
    StoredNode node;
    if (const std::uint16_t refused = findNode(changes, command.operand(0), node)) return refused;
    std::vector<StoredFileSpace> all;
    if (const Rc rc = changes.catalogue.listFileSpaces(node.id, all); rc.failed()) return changes.fail(rc);
    const std::string_view typed = command.operand(1);
    std::string names;
    for (const StoredFileSpace& fileSpace : all) {
        const std::string name = shownName(fileSpace);
        if (typed != "*" && typed != name && typed != std::to_string(fileSpace.id)) continue;
        // With * each file space is checked just before its own deletion, so a refusal at the
        // third comes after the first two went through zar::deleteFileSpace.
        bool held = false;
        Rc rc = holdsArchives(changes.catalogue, fileSpace.id, held);
        if (held) return changes.fail("Archives in " + name + " are held; it stays.");
        // A failure inside areIn comes back through rc, which is why rc is tested once more before
        // anything is deleted.
        if (rc.ok() && changes.objects.groupsInUse().areIn(changes.catalogue.sql(), fileSpace.id, rc))
            return changes.fail("Somebody looks into a backup in " + name + "; it stays.");
        if (rc.ok())
            rc = zar::deleteFileSpace(changes.catalogue, changes.objects, fileSpace, Repository::all,
                                      changes.now);
        if (rc.failed()) return changes.fail(rc);
        // Besides making the list for the answer, such as "C, D", this shows after the loop
        // whether anything matched.
        names += (names.empty() ? "" : ", ") + name;
    }
    if (names.empty())
        return changes.fail(formatNarrow("Node %s has no file space %s; 'query filespace %s' lists them.",
                                         node.name, typed, node.name));
    return changes.removed("What " + node.name + " has stored of " + names);
}

// Lets go of the backups in use in the first file space that matches by name or number. Unlike
// deleteFileSpace it gives * no special meaning.
std::uint16_t releaseBackup(AdminChanges& changes, const AdminCommand& command) {
    StoredNode node;
    if (const std::uint16_t refused = findNode(changes, command.operand(0), node)) return refused;
    std::vector<StoredFileSpace> all;
    Rc rc = changes.catalogue.listFileSpaces(node.id, all);
    for (const StoredFileSpace& fileSpace : all) {
        // Catches a failed listing as well as a failed letGoAll of the round before; the code is
        // reported after the loop.
        if (rc.failed()) break;
        const std::string name = shownName(fileSpace);
        if (command.operand(1) != name && command.operand(1) != std::to_string(fileSpace.id)) continue;
        rc = GroupsInUse::letGoAll(changes.catalogue.sql(), fileSpace.id);
        if (rc.ok())
            return changes.done(changes.asks ? "A machine that still runs from a backup in " + name +
                                                   " will lose its disks."
                                             : "The backups in " + name + " are free to expire.");
    }
    if (rc.failed()) return changes.fail(rc);
    return changes.fail(formatNarrow("Node %s has no file space %s; 'query use %s' lists what is in use.",
                                     node.name, command.operand(1), node.name));
}

// Makes a class or changes one. The policy gets the result through setClass at the end, after all
// the checks, because the options have to make sense together and not just one by one.
std::uint16_t updateClass(AdminChanges& changes, const AdminCommand& command) {
    const std::u16string name = inCapitals(command.operand(0));
    const auto known = std::ranges::find(changes.policy.classes, name, &MgmtClass::name);
    const bool isNew = known == changes.policy.classes.end();
    // A misspelt name makes no class by accident.
    for (const std::string_view needed : {"versions", "deleted", "extradays", "onlydays"})
        if (isNew && !command.option(needed))
            return changes.fail(
                formatNarrow("There is no class %s. A new one needs versions=, deleted=, extradays= "
                             "and onlydays=.",
                             name));
    const auto isBlank = [](char16_t unit) { return unit <= u' '; };  // a new line would be one more setting
    if (name.empty() || name.size() > 30 || std::ranges::any_of(name, isBlank) ||
        name.find_first_of(u"*#\"'") != name.npos)
        return changes.fail("The name of a class has 1 to 30 characters, without blanks and quotes.");
    // The four numbers for a new class don't last: versions=, deleted=, extradays= and onlydays=
    // were required above and overwrite them. What else is not typed stays as classThatKeeps or
    // the known class has it.
    MgmtClass mgmtClass = isNew ? classThatKeeps(name, 1, 0, 0, 0) : *known;
    CopyGroup& backup = *mgmtClass.backup;
    bool isDefault = changes.policy.defaultClassName == name;
    const bool wasDefault = isDefault;
    if (!takeWord(command.option("mode"), copyModes, backup.copyMode) ||
        !takeWord(command.option("serialization"), serializations, backup.serialization))
        return changes.fail(
            "mode= takes modified or absolute, serialization= static, shrstatic, shrdynamic or dynamic.");
    // takeNumber lets "nolimit" through, which makes no sense as a least distance between backups,
    // so it is ruled out here.
    if (!takeNumber(command.option("frequency"), backup.frequency) || backup.frequency == noLimit)
        return changes.fail("frequency= is the least number of days between two backups of a file, or 0.");
    const bool readable = takeNumber(command.option("versions"), backup.versionsExists) &&
                          takeNumber(command.option("deleted"), backup.versionsDeleted) &&
                          takeNumber(command.option("extradays"), backup.retainExtra) &&
                          takeNumber(command.option("onlydays"), backup.retainOnly) &&
                          takeNumber(command.option("archivedays"), mgmtClass.archive->retainVersion) &&
                          takeSwitch(command.option("default"), isDefault);
    if (!readable || backup.versionsExists == 0)
        return changes.fail(
            "A number is 0 to 9999 or nolimit; of a file that exists one version is kept at least.");
    // Has to come after the reading, since it judges the copy group as it would be stored, with
    // the values that were not typed.
    if (takesZeroForNoLimit(backup))
        return changes.fail(
            "0 days keep nothing, nolimit keeps always. For the newest version alone: versions=1");
    // "default=no" on the default class would leave the policy without one; the way is
    // "default=yes" on another class.
    if (wasDefault && !isDefault) return changes.fail("Make another class the default instead.");
    setClass(changes.policy, mgmtClass, isDefault);
    changes.classes.insert(name);
    return changes.done(changes.asks
                            ? formatNarrow("By the new rules of class %s versions may be deleted.", name)
                            : formatNarrow("Class %s is changed.", name));
}

}  // namespace zar::change
