// Which other machines may read what this one has at the server.
#include <algorithm>

#include "base/codes.h"
#include "base/text/words.h"
#include "filespace/known_names.h"
#include "platform/files/files.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/lost_machine.h"
#include "programs/shown_names.h"
#include "programs/stored_objects.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/access_rules.h"
#include "system/paths/operands.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

// The text below spells this number out, so the two have to change together.
constexpr std::size_t longestNode = 64;
constexpr std::string_view tooLongNode = "Nobody got a right: a node's name has at most 64 letters.";

// Of a folder what is in it and what is below.
void addFolder(std::vector<fileSpec_t>& meant, fileSpec_t in) {
    fileSpec_t below = in;
    below.hl = in.hl.str() + u"\\*";
    meant.push_back(std::move(in));
    meant.push_back(std::move(below));
}

// For the server "*" in a path runs over any number of folders: each that is there has a right of its own.
Rc findMeant(SessionObject& session, const fileSpec_t& spec, const std::u16string& path,
             std::vector<fileSpec_t>& meant) {
    // The server isn't asked here: the pattern itself becomes the right, so it also holds for a
    // file space with nothing in it yet.
    if (spec.hl.empty() && spec.ll == u"\\*") {  // of a file space also what comes into it later
        addFolder(meant, spec);
        return {};
    }
    // Both repositories are searched into the same list, so something that was only archived is
    // found as well. The first failure ends the search.
    NamedObjects found;
    for (const Repository repository : {Repository::backup, Repository::archive})
        if (const Rc rc = findNamed(session, spec, {.repository = repository}, found); rc.failed()) return rc;
    for (const fileSpec_t& folder : found.folders) addFolder(meant, folder);
    meant.insert(meant.end(), found.files.begin(), found.files.end());
    if (!meant.empty()) return {};
    // Only when the server holds nothing of that name does the disk decide. A pattern can't be
    // settled this way, so one without a match is not found.
    const DWORD here = GetFileAttributesW(path.c_str());  // it will be stored
    if (here == INVALID_FILE_ATTRIBUTES || isPattern(spec)) return rc::notFound;
    // A file, or a folder that is a link, gets a right for its single entry; a link is not treated
    // as a folder with contents.
    if (!(here & FILE_ATTRIBUTE_DIRECTORY) || here & FILE_ATTRIBUTE_REPARSE_POINT) {
        meant.push_back(spec);
        return {};
    }
    fileSpec_t in = spec;
    // The folder's own name moves into the path: "\home\anna" and "\shared" become
    // "\home\anna\shared". The rights then cover what lies in it and below it.
    in.hl = spec.hl.str() + spec.ll.str();
    in.ll = u"\\*";
    addFolder(meant, std::move(in));
    return {};
}

// The rights that a node has already.
std::vector<AccessRule> rightsOf(SessionObject& session, std::u16string_view node) {
    // A query that fails gives an empty list, just like a node without rights. In that case allow
    // sends its definition and tellRight stays silent. The node is compared letter by letter, so
    // callers pass it through upperNode first.
    std::vector<AccessRule> rights;
    if (cuAuthQry(session).failed()) return rights;
    AnswerLoop answers(session);
    AccessRule rule;
    while (cuGetAuthQryResp(session, answers, rule).ok())
        if (rule.node == node) rights.push_back(rule);
    return rights;
}

// Compares the objects only. Repository, owner and node are left to the caller, which lets
// numbersOf collect the backup right and the archive right of the same objects.
bool isOf(const AccessRule& right, const fileSpec_t& objects) {
    return objects.fsID == right.objects.fsID && objects.hl == right.objects.hl &&
           objects.ll == right.objects.ll;
}

// One that is there already is not made again.
Rc allow(SessionObject& session, const AccessRule& right) {
    // The number is left out of the comparison, since a new right comes with 0 while one from the
    // server has its own. The node needs no test because rightsOf has filtered by it.
    const auto isSame = [&](const AccessRule& one) {
        return one.repository == right.repository && one.owner == right.owner && isOf(one, right.objects);
    };
    return std::ranges::any_of(rightsOf(session, right.node), isSame) ? Rc() : cuAuthDefEnh(session, right);
}

// " 1 2": the rights by which the node reads these objects.
std::string numbersOf(SessionObject& session, std::u16string_view node,
                      const std::vector<fileSpec_t>& objects) {
    // Asked anew from the server, because the numbers of rights just made aren't known here. Each
    // number has a blank in front, so the text fits directly behind "zarc revoke".
    std::string numbers;
    for (const AccessRule& right : rightsOf(session, node))
        if (std::ranges::any_of(objects, [&](const fileSpec_t& one) { return isOf(right, one); }))
            numbers += " " + std::to_string(right.number);
    return numbers;
}

void tellRight(SessionObject& session, Console& console, std::u16string_view node,
               const std::vector<fileSpec_t>& granted) {
    // Also names rights that were there before this command, as long as they are for the same
    // objects. When nothing was granted there is no number, and nothing is said.
    if (const std::string numbers = numbersOf(session, node, granted); !numbers.empty())
        console.say(toUtf8(node) + " may read it. This takes it back: zarc revoke" + numbers);
}

// Said when granting ends in noMatch.
std::string unknownReader(std::u16string_view node) {
    return "The server knows no " + toUtf8(node) + ": it has to sign on there once, for example by a backup.";
}

const char* nameOf(Repository repository) {
    return repository == Repository::archive ? "archives" : "backups";
}

}  // namespace

// Each operand goes its own way: it becomes a stored path, then the objects that are meant, then
// one right per object and repository. A failure is noted and the next operand still gets its
// turn; the result is what FirstFailure kept.
Rc grantAccess(Client& client, Console& console, const CommandLine& line) {
    const std::u16string node = upperNode(toUtf16(line.options.value(u"NODENAME")));
    if (node.empty() || line.operands.empty())
        return console.refuse("Who may read what? For example: zarc grant /home/anna/shared -node=BERTA");
    if (node.size() > longestNode) return console.refuse(tooLongNode);
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    ServerCorrTable table;
    ServerFileSpaces server(table, *session);
    if (const Rc rc = server.load(); rc.failed()) return rc;
    FirstFailure failure;
    std::vector<fileSpec_t> granted;
    for (const std::string& typed : line.operands) {
        const std::string named = pathOfGuest(table, typed);
        std::u16string path = storedPath(*session, console, server, table, named, {});
        // Separators at the end are dropped, but not the one that belongs to the root. "C:\home\"
        // becomes "C:\home", while "C:\" stays, as it is no longer than 3. With a name in braces
        // the root ends one character behind the closing brace.
        const std::size_t root = path.starts_with(u'{') ? path.find(u'}') + 2 : 3;
        while (path.size() > root && path.ends_with(u'\\')) path.pop_back();
        fileSpec_t spec;
        Rc rc = parseRestOperand(path, server, spec);
        std::vector<fileSpec_t> meant;
        if (rc.ok()) rc = findMeant(*session, spec, path, meant);
        // Reached when the object exists on this machine but its file space isn't known to the
        // server; a right needs the number of a file space.
        if (rc.ok() && spec.fsID == 0) {
            console.fail("Nothing is backed up there yet: 'zarc incremental " + forShell(typed) +
                         "' begins.");
            failure.note(rc::notFound);
            continue;
        }
        // A folder stands for two entries, so it takes four rights: two for backups and two for
        // archives. After the first failure the rest of this operand is skipped, but what was
        // granted up to then stays in the list and is told at the end.
        for (const Repository repository : {Repository::backup, Repository::archive})
            for (const fileSpec_t& objects : meant) {
                if (rc.ok()) rc = allow(*session, {0, repository, node, u"*", objects});
                if (rc.ok()) granted.push_back(objects);
            }
        if (rc == Rc(abortReason::noMatch))
            console.fail(unknownReader(node));
        else if (rc.failed())
            console.fail(rc, named == typed ? path : toUtf16(typed));
        failure.note(rc);
    }
    tellRight(*session, console, node, granted);
    return failure.result();
}

// Takes exactly one machine and gives a single right, for backups only, that spans its whole file
// space.
Rc grantMachine(Client& client, Console& console, const CommandLine& line) {
    const std::u16string node = upperNode(toUtf16(line.options.value(u"NODENAME")));
    if (node.empty() || line.operands.size() != 1)
        return console.refuse(
            "Who may read which virtual machine? For example: zarc grant vm web -node=BERTA");
    if (node.size() > longestNode) return console.refuse(tooLongNode);
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    ServerCorrTable table;
    // noMatch is let through: the lookup below then finds nothing and gives the clearer message
    // that there is no backup.
    if (const Rc rc = table.ctGetTable(*session); rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
    const ServerCorrEntryPtr backups = table.ctFindCorrItem(vmFileSpaceOf(toUtf16(line.operands[0])));
    if (!backups) {
        console.failMissing("There is no backup of '" + line.operands[0] +
                            "'; 'zarc query vmbackup' lists them.");
        return rc::nothingFound;
    }
    fileSpec_t all;
    all.fsID = backups->fsID;
    all.fs = backups->fsName;
    all.hl = u"*";
    all.ll = u"\\*";
    const Rc rc = allow(*session, {0, Repository::backup, node, u"*", all});
    if (rc.ok()) tellRight(*session, console, node, {all});
    if (rc == Rc(abortReason::noMatch)) console.fail(unknownReader(node));
    return rc;
}

Rc revokeAccess(Client& client, Console& console, const CommandLine& line) {
    std::vector<std::uint32_t> numbers;
    for (const std::string& typed : line.operands) {
        // The new element is filled in place. One operand that is no number empties the whole
        // list, so "3 x" takes back nothing, not even 3.
        if (readNumber(typed, numbers.emplace_back())) continue;
        numbers.clear();
        break;
    }
    if (numbers.empty()) return console.refuse("Which right ends? 'zarc query access' shows their numbers.");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    FirstFailure failure;
    // A number that fails doesn't stop the ones behind it.
    for (const std::uint32_t number : numbers) {
        const Rc rc = cuAuthDel(*session, number);
        if (rc == Rc(abortReason::noMatch))
            console.fail("There is no right with the number " + std::to_string(number) + ".");
        failure.note(rc);
    }
    return failure.result();
}

Rc queryAccess(Client& client, Console& console, const CommandLine&) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    ServerCorrTable table;
    if (const Rc rc = table.ctGetTable(*session); rc.failed()) return rc;
    if (const Rc rc = cuAuthQry(*session); rc.failed()) return rc;
    AnswerLoop answers(*session);
    AccessRule rule;
    std::size_t shown = 0;
    Rc rc;
    // The loop ends on anything but success, also on the regular end of the answers. That is why
    // the result is kept and sorted out in the last line.
    while ((rc = cuGetAuthQryResp(*session, answers, rule)).ok()) {
        if (shown++ == 0)
            console.say(formatNarrow("%6s  %-16s  %-8s  %s", "Number", "Machine", "May read", "Of"));
        // A right whose file space isn't in the table is still listed, with an empty name for it,
        // so its number can be used to revoke it.
        const ServerCorrEntryPtr fileSpace = table.ctFindCorrItem(rule.objects.fsID);
        console.say(formatNarrow("%6u  %-16s  %-8s  %s", rule.number, rule.node, nameOf(rule.repository),
                                 shownPath({fileSpace ? fileSpace->fsName : std::u16string(),
                                            rule.objects.hl.str(), rule.objects.ll.str()})));
    }
    if (shown == 0) console.say("No other machine may read anything.");
    return rc == rc::finished || rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

}  // namespace zar
