/*
 * Looks for something this node has already encrypted on the server and has it read, so that its
 * key is asked for while somebody is there. useEarlierKey starts this only where lacksKey holds;
 * askForEarlierKey then tries the node's files, its database backups and finally the nodes beside
 * it. After files are read, what counts is not the result but whether the key ring has a key. If
 * it has none, somebody must agree to another key, or the backup is refused.
 */
#include "programs/earlier_key.h"

#include <algorithm>
#include <optional>

#include "backup/groups/vss_groups.h"
#include "base/files/private_files.h"
#include "base/messages/global_rc.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_matching.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/shown_names.h"
#include "programs/stored_run.h"
#include "reduction/key_ring.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/file_removal.h"
#include "system/paths/operands.h"
#include "system/volumes/vss_staging.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "vss/backup_catalogue.h"
#include "vss/component_restore.h"

namespace zar {
namespace {

// 1 << 20 is 1,048,576 bytes: an encrypted file of 1 MiB or less ends the search, a bigger one is
// only the best so far.
constexpr std::uint64_t soonThere = 1 << 20;   // nobody looks for a smaller file
constexpr std::uint32_t serversKey = 0x10000;  // of attrib_t::flags: nobody can type the key

struct Encrypted {
    fileSpec_t spec;
    std::uint64_t size = 0;
};

// Members of groups, which have their file space in front of the path, come back only with those.
bool isEncrypted(const BackupObject& object) {
    return object.attrib.encrAlg != EncrAlg::none && !(object.attrib.flags & serversKey) &&
           object.hl.find(u'|') == object.hl.npos;
}

// Asks for all files of one file space and keeps the smallest encrypted one. A query that fails
// gives the same empty result as a file space without any, so the search goes on with the next.
std::optional<Encrypted> smallestIn(SessionObject& session, const ServerCorrEntry& fileSpace) {
    fileSpec_t all = fmNewFileSpec(fileSpace.fsName, u"*", u"*");
    all.fsID = fileSpace.fsID;
    all.space.edit().fsCSType = fileSpace.isUnicode();
    std::optional<Encrypted> found;
    if (cuBackQryEnh(session, {.spec = all, .objType = ObjType::file}).failed()) return found;
    BackupAnswers answers(session);
    BackupObject object;
    while (cuGetBackQryResp(answers, object).ok()) {
        // Of equal sizes the first stays. With 5 MiB, 8 MiB and 2 MiB the second is skipped and
        // the third replaces the first; one of 1 MiB would end the loop.
        if (!isEncrypted(object) || (found && found->size <= object.attrib.fileSize)) continue;
        found = {all, object.attrib.fileSize};
        found->spec.hl = object.hl;
        found->spec.ll = object.ll;
        if (found->size <= soonThere) break;
    }
    return found;
}

std::optional<Encrypted> findEncrypted(SessionObject& session) {
    const SessionLock lock(session);
    ServerCorrTable table;
    std::optional<Encrypted> found;
    if (table.ctGetTable(session).failed()) return found;
    for (const ServerCorrEntryPtr& fileSpace : table.ctGetItems()) {
        std::optional<Encrypted> one = smallestIn(session, *fileSpace);
        if (one && (!found || one->size < found->size)) found = std::move(one);
        if (found && found->size <= soonThere) break;
    }
    return found;
}

// Of databases the documents tell, which a computer has only of its own backups.
std::u16string findEncryptedDatabase(SessionObject& session) {
    const SessionLock lock(session);
    std::vector<VssStoredBackup> found;
    if (vssQueryBackup(session, {}, found).failed()) return {};
    const auto its = std::ranges::find_if(found, [](const VssStoredBackup& one) {
        return (one.result & VssGroupInformation::enciphered) != 0;
    });
    // An empty token means none to askForEarlierKey, and is also what a failed query gives.
    return its == found.end() ? std::u16string() : its->token;
}

// To be read it needs the key, which is asked for and known from then on. Without it no backup has failed.
Rc read(const std::shared_ptr<SessionObject>& session, Console& console, const fileSpec_t& file) {
    const OwnGlobalRC codes;
    std::u16string folder;
    if (const Rc rc = psGetDefaultVssStagingPath(folder); rc.failed()) return rc;
    // A folder of its own, cleared first of what an earlier run may have left, and removed after
    // the restore whether that worked or not: the copy in it was only wanted for its key.
    folder += u"\\key";
    (void)psFileRemoveDirEx(folder);
    if (const Rc rc = psCreatePrivateDir(folder); rc.failed()) return rc;
    auto request = std::make_shared<restoreSpec>();
    std::optional<fileSpec_t> target(std::in_place);
    Rc rc = parseDestOperand(folder + u"\\", &file, *target);
    if (rc.ok()) {
        request->initSpec(*session, file, target, RestoreFunc::restore);
        KeyOutput output(console);
        QzcRestoreController::Run run;
        run.session = session;
        rc = runRequests(output, run, [&](QzcRestoreController& controller) {
            return controller.addRequest(request, LastOfUnit::yes);
        });
    }
    (void)psFileRemoveDirEx(folder);
    return rc;
}

bool keepsKeys(const clientOptions& options) {
    return options.encryptKey == EncryptKey::save && options.passwordAccess == PasswordAccess::generate;
}

// The ring is that of one node on one server, and is told to save keys only where keepsKeys holds.
// MayPrompt::no lets hasKey look into it without a question to anybody.
keyRingObj keysOf(const SessionObject& session, const clientOptions& options) {
    return {{session.attr.names.authorizingNode(), session.attr.serverName},
            keepsKeys(options) ? KeysSaved::yes : KeysSaved::no,
            MayPrompt::no};
}

bool hasKey(const SessionObject& session, const clientOptions& options) {
    return !keysOf(session, options).keyGetKeyFromRing().empty();
}

bool lacksKey(const SessionObject& session, const clientOptions& options, const Console& console) {
    // The ring is looked into last, when keys are not generated, somebody is there to type one and
    // some statement encrypts.
    return options.encryptKey != EncryptKey::generate && !options.runAsService && console.isAttended() &&
           mxEnciphersSome(*statementsOf(options)) && !hasKey(session, options);
}

constexpr char goodForNew[] = "Their key is good for new ones, too.";

// This computer may be one of them that has a new name. True when one has encrypted files.
bool askForKeyOfOthers(Client& client, const SessionObject& session, Console& console) {
    const Options options = session.options();
    for (const std::u16string& node : client.nodesBeside()) {
        clientOptions theirs = *options;
        theirs.nodeName = node;
        theirs.encryptKey = EncryptKey::prompt;  // nothing is kept in its name
        const OwnOptions meanwhile(std::make_shared<OptionSet>(std::move(theirs)));
        std::shared_ptr<SessionObject> its;
        if (client.openSession(its).failed()) continue;
        const std::optional<Encrypted> earlier = findEncrypted(*its);
        if (!earlier) continue;
        console.say("There are encrypted backups of " + toUtf8(node) + " already. " + goodForNew);
        (void)read(its, console, earlier->spec);
        // Built from this session's own options: theirs have EncryptKey::prompt, for which
        // keepsKeys is false, so the key is added here to a ring that saves it where this node
        // keeps keys.
        keyRingObj own = keysOf(session, *options);
        if (const Secret key = own.keyGetKeyFromRing(); !key.empty()) (void)own.keyAddKeyToRing(key);
        // Also when nobody typed the key: hasKey in askForEarlierKey decides what follows.
        return true;
    }
    return false;
}

Rc askForEarlierKey(Client& client, const std::shared_ptr<SessionObject>& session, Console& console) {
    const Options options = session->options();
    const std::optional<Encrypted> earlier = findEncrypted(*session);
    const std::u16string database = earlier ? std::u16string() : findEncryptedDatabase(*session);
    if (!earlier && database.empty()) {
        // Nothing encrypted was found anywhere, so there is no earlier key to respect and the
        // backup may ask for a new one.
        if (!askForKeyOfOthers(client, *session, console)) return {};
    } else {
        console.say(std::string("There are encrypted backups already. ") + goodForNew);
        if (earlier) {
            (void)read(session, console, earlier->spec);
        } else {
            const OwnGlobalRC codes;
            KeyOutput output(console, "the databases");
            // Success is enough here, without a look into the ring; after a failure hasKey
            // decides, as it does for files.
            if (VssRestore(session, &output).vssReadPlaces(database).ok()) return {};
        }
    }
    if (hasKey(*session, *options)) return {};
    // Reached when the reading has left no key in the ring. A no ends in encryptionKeyMissing,
    // which useEarlierKey hands on without calling goOnWithKey.
    if (!console.agrees("Take another key for new backups? Who restores needs both then, each for its own."))
        return console.refuse(rc::encryptionKeyMissing,
                              "Nothing was backed up: it needs the key of the backups that there are.");
    console.beginAnew();
    return {};
}

}  // namespace

Rc KeyOutput::ccOutputMsg(const QzcStatusBlock& block, QzcTaskletMsg& message) {
    // With an empty of_, as when read brings one file back, the question goes the usual way
    // through RunOutput.
    if (message.msgID != TaskletMsgId::restoreKeyWanted || of_.empty() || !console_.isAttended())
        return RunOutput::ccOutputMsg(block, message);
    // Each question is put to the console until one is left empty or unanswered. From then on
    // hasNone_ answers the others with encryptionKeyMissing, and nobody is bothered again.
    const std::optional<Secret> typed =
        hasNone_ ? std::nullopt : console_.askSecret("Encryption key of " + of_ + ":");
    hasNone_ = !typed || typed->empty();
    auto& question = static_cast<QzcTaskletMsgKey&>(message);
    if (!hasNone_) question.key = *typed;
    keyTypedFor_ = shownPath(question.names);
    message.answer = hasNone_ ? rc::encryptionKeyMissing : Rc();
    return {};
}

Rc useEarlierKey(Client& client, const std::shared_ptr<SessionObject>& session, Console& console) {
    if (!lacksKey(*session, *session->options(), console)) return {};
    client.awaitKey();
    const Rc rc = askForEarlierKey(client, session, console);
    if (rc.ok()) client.goOnWithKey();
    return rc;
}

void chooseFirstKey(const SessionObject& session, const Console& console, RunOutput& output) {
    if (keepsKeys(*session.options())) chooseKeyNow(session, console, output);
}

void chooseKeyNow(const SessionObject& session, const Console& console, RunOutput& output) {
    const Options options = session.options();
    // A key that is in the ring by now, perhaps an earlier one, makes lacksKey false, and nobody
    // is asked.
    if (!lacksKey(session, *options, console)) return;
    // The question is made here instead of by a running backup, and the key is taken from it
    // afterwards.
    QzcTaskletMsgKey question(nullptr, TaskletMsgId::keyWanted);
    (void)output.ccOutputMsg({RunKind::incremental, {}}, question);
    (void)keysOf(session, *options).keyAddKeyToRing(question.key);  // none when nobody chose one
}

}  // namespace zar
