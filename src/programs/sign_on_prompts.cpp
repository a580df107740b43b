/*
 * Answers the questions that a session asks while it signs on, and prints what the session
 * reports. A password comes from the option PASSWORD once, then from what was typed before in this
 * run, then from the console. An Rc without failure lets the sign-on go on; any other ends it, and
 * without a terminal a question ends with an explanation instead of a prompt. Sessions may ask
 * side by side, so the typed passwords and the server that was allowed are kept under one mutex,
 * and the use of the option is marked atomically.
 */
#include "programs/sign_on_prompts.h"

#include <iterator>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/display_names.h"
#include "base/text/format.h"
#include "base/text/words.h"
#include "options/node_name.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "reduction/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/sign_on/password_change.h"
#include "session/transport/comm_info.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

// A new password breaks one of the server's rules: the notices 259 to 262.
constexpr std::uint32_t firstRule = 259;
// Entry n belongs to notice 259 + n, so notice 261 gives message 306. The order has to follow that
// of the notices.
constexpr MessageNumber brokenRules[] = {304, 305, 306, 307};

}  // namespace

// With a terminal the user has just declined and knows why, so the reason is not printed. Without
// one it is the only hint at what was missing.
Rc SignOnPrompts::nobodyAnswers(std::string_view why) {
    if (console_.isAttended()) return rc::abortedByUser;
    return console_.refuse(rc::signOnCancelled, why);
}

// `what` begins both the question and the refusal, so it has to end with a blank. Without a
// terminal nothing is asked and the answer is a refusal.
Rc SignOnPrompts::confirm(const std::string& what, std::string_view question, std::string_view otherwise) {
    if (!console_.isAttended()) return nobodyAnswers(what + std::string(otherwise));
    return console_.agrees(what + std::string(question)) ? rc::success : rc::signOnCancelled;
}

// The option PASSWORD answers the first question; nobody has to sit there.
bool SignOnPrompts::takesOption(Secret& password) {
    const Options options = optGetCurrentOptions();
    // An empty option is not marked as used, since the exchange is not reached. Otherwise just one
    // caller gets the password, even when several ask at once. A wrong PASSWORD is therefore
    // offered once, and the next question goes on to the typed ones and the console.
    if (options->password.empty() || optionTaken_.exchange(true)) return false;
    password = options->password;
    return true;
}

Rc SignOnPrompts::askPassword(SessionObject&, const SignOnName& who, Secret& password) {
    if (takesOption(password)) return {};
    // Held while the console asks. A second session that wants the password of the same name waits
    // here, then finds it in typed_ and does not ask again.
    const std::lock_guard lock(typedMutex_);
    if (const auto known = typed_.find(who.name); known != typed_.end()) {
        password = known->second;
        return {};
    }
    const std::string name = toUtf8(who.name);
    // The hint at a new password is given only where an unknown name may be registered: not for
    // user IDs, and not when this run registers nobody.
    const auto ask = [&] {
        return console_.askSecret("Password of " + name +
                                  (registers == Registers::never || who.isUserId
                                       ? ":"
                                       : ". A new one, if the server does not know this machine yet:"));
    };
    // Asks again as long as the answer is too long. An empty optional means that there was no
    // answer; it ends the loop and is handled below.
    std::optional<Secret> typed = ask();
    for (; typed && typed->size() > longestPassword; typed = ask())
        console_.say(Console::tooLongText(longestPassword));
    if (!typed)
        return nobodyAnswers("No valid password of " + name +
                             " is stored here. Type it once: run this command in a terminal, or give it with "
                             "-password=.");
    password = *typed;
    // The password of a user ID is used for this sign-on but not put into typed_.
    if (!who.isUserId) typed_[who.name] = password;
    return {};
}

// Drops the passwords of all names, so that the next askPassword goes to the console again. It
// locks typedMutex_ itself and must not be called while that is held.
void SignOnPrompts::forgetTyped() {
    const std::lock_guard lock(typedMutex_);
    typed_.clear();
}

Rc SignOnPrompts::askNewPassword(SessionObject&, PasswordChange& change) {
    const std::optional<Secret> typed = console_.askNewSecret(
        "The password of " + toUtf8(change.who.name) + " has expired. New password:", longestNewPassword);
    // Without a new password the old ones stay known, and the sign-on ends with the code for an
    // expired one.
    if (!typed) return rc::passwordExpired;
    // What was typed before is out of date now. The new password goes to the session through
    // `change` and is not added to typed_.
    forgetTyped();
    change.newPassword = *typed;
    return {};
}

Rc SignOnPrompts::askRegistration(SessionObject&, Registration& registration) {
    // For display only; the comparison with this computer's own name below takes the name as it
    // came.
    const std::string node = withoutControls(toUtf8(registration.node));  // strangers may choose it
    // Checked before everything else, so neither -register nor a password from the options can
    // register the node anew at a server that ought to know it.
    if (registration.hasKnownIt)
        return console_.refuse(
            rc::signOnCancelled,
            "What answers there does not know " + node +
                ", which the server did before: somebody else may answer in its place. Ask whoever runs "
                "the server. Where it began anew, 'zaradmc register node " +
                node + "' there brings this machine back.");
    // Ends with a blank in both forms, because questions and refusals are put directly behind it.
    const std::string unknown =
        "The server does not know " + node +
        (registration.isElsewhere ? "; if it should, somebody else answers in its place. " : " yet. ");
    // This run must not register anything. isUnknown records the reason, since the code returned
    // is the same as after a refusal by the user. With mayBeOther set, the general hint is left
    // out.
    if (registers == Registers::never) {
        isUnknown = true;
        if (optGetCurrentOptions()->virtualNodeName && !registration.isElsewhere)
            console_.fail("The server has no backups of " + node +
                          ". A machine whose options have a line NODENAME is known by that name there.");
        else if (!mayBeOther)
            console_.fail(unknown +
                          "A backup registers it, and so does -register. Backups of another machine are "
                          "found by its name in front of the path: ANNA-PC:/home");
        return rc::signOnCancelled;
    }
    // The owner of a node of the computer's name reads and deletes everybody's.
    if (registration.node == optOwnNodeName())
        console_.say("Your backups on this server are those of " + node +
                     ", apart from other users' of this computer.");
    // Without a password so far, the option is taken if it is still unused, and takesOption stores
    // it in the registration. With one, equality with the option means that nobody needs to type
    // it a second time.
    const bool byOption = registration.password.empty()
                              ? takesOption(registration.password)
                              : registration.password == optGetCurrentOptions()->password;
    if (byOption) {
        // A password from the options registers without a question, except where the node should
        // be known elsewhere. There it takes -register or a yes at the console.
        if (!registration.isElsewhere || registers == Registers::always) return {};
        return confirm(unknown, "Register it there?", "Add -register once to register it there.");
    }
    std::optional<Secret> typed;
    // The password was typed once for a sign-on. As it is about to become the node's password,
    // typing it again catches a slip; if the two differ, a new one is chosen instead.
    if (!registration.password.empty()) {
        typed = console_.askSecret(unknown + "The same password again registers it:");
        if (typed && *typed != registration.password) {
            console_.say("The two differ.");
            typed = console_.askNewSecret("Choose a password:", longestNewPassword);
        }
    } else {
        typed = console_.askNewSecret(unknown + "Choose a password for it:", longestNewPassword);
    }
    // Reached from each of the prompts above when it brought no answer.
    if (!typed) return nobodyAnswers(unknown + "Register it in a terminal: run this command there.");
    registration.password = *typed;
    return {};
}

Rc SignOnPrompts::allowOlderServer(SessionObject& session) {
    const std::u16string& server = session.attr.serverAddress;
    // Held during the question, so that sessions started side by side for the same server ask
    // once. Only a yes is remembered, and only for the last server: another address replaces it,
    // and the first would be asked about again.
    const std::lock_guard lock(typedMutex_);
    if (olderServer_ == server) return {};
    const std::string older =
        toUtf8(server) + " is older than this zarc, or says so, and would learn your password. ";
    const Rc rc =
        confirm(older, "Tell it?", "Install the newer version there, or allow it once in a terminal.");
    if (rc.ok()) olderServer_ = server;
    return rc;
}

Rc SignOnPrompts::askEncryptionKey(SessionObject&, bool isFirst, Secret& key) {
    if (!isFirst) console_.say("That key is wrong.");
    const std::optional<Secret> typed = console_.askSecret("Encryption key of the virtual machines:");
    // An empty line counts as giving up, like no answer at all. A wrong key is noticed by the
    // session, which then asks again with isFirst false.
    if (!typed || typed->empty()) return rc::encryptionKeyMissing;
    key = *typed;
    return {};
}

Rc SignOnPrompts::meetServer(const ServerMeeting& meeting) {
    // A changed certificate is refused without a question; accepting it takes a deliberate change
    // of the file. A first meeting goes on, and shows the fingerprint for comparison with what the
    // server prints.
    if (meeting.hasChanged) {
        const std::string known = forShell(typedPathOf(keyDatabasePath(*optGetCurrentOptions())));
        // The sed command deletes from the line "Met" with this server's name to the next line
        // that begins with "-----END", which leaves the entries of other servers alone. Path and
        // expression go through forShell because the lines are meant to be pasted into a shell.
        console_.say(
            meeting.server + " shows another certificate than before (" + meeting.fingerprint +
            "). Somebody else may answer in its place. If its owner knows this one, this forgets "
            "the other:\nsed -i " +
            forShell("/^Met " + meeting.server + "$/,/^-----END/d") + " " + known +
            "\nOne that is renewed often comes from an authority. With the authority's certificate in "
            "that file each new one is accepted:\ncat AUTHORITY.pem >>" +
            known);
        return rc::certificateRefused;
    }
    console_.say(meeting.server + " is met for the first time.\nIts certificate is " + meeting.fingerprint +
                 "; the server shows the same when it starts.");
    return {};
}

void SignOnPrompts::notice(SessionObject&, SessionNotice notice) {
    switch (notice) {
        case SessionNotice::wrongPassword:
            // Without this askPassword would answer the next question with the same wrong password
            // from typed_.
            forgetTyped();
            console_.say("Wrong password.");
            break;
        case SessionNotice::storedPasswordWrong:
            console_.say("The server does not take the password that is stored here any more.");
            break;
        case SessionNotice::passwordReadable:
            console_.say("Without TLS (-ssl=yes) others on the way to the server can read the new password.");
            break;
        case SessionNotice::registrationImpossible:
            console_.say("The server does not know this node, and its owner has closed the registration.");
            break;
        case SessionNotice::registrationFailed:
            console_.say("The node could not be registered.");
            break;
        case SessionNotice::failed:
            console_.say("The password could not be changed.");
            break;
        case SessionNotice::passwordChanged:
            console_.say("The password was changed.");
            break;
        case SessionNotice::authenticationOff:
            console_.say(
                "The server checks no passwords: whoever knows the name of a node gets its backups.");
            break;
        case SessionNotice::passwordRejected:
            console_.say("The server did not take the new password.");
            break;
        case SessionNotice::lanFreeFailed:
            console_.say("The storage agent (ENABLELANFREE) does not answer.");
            break;
        default:
            // The subtraction is unsigned: a notice below 259 wraps to a huge number, so the one
            // comparison keeps out what lies on either side. 258 gives 4294967295 and 263 gives 4,
            // and both print nothing.
            if (const std::uint32_t rule = static_cast<std::uint32_t>(notice) - firstRule;
                rule < std::size(brokenRules))
                console_.say(nlMsgTextW(brokenRules[rule]));
            break;
    }
}

Rc SignOnPrompts::actsFor(SessionObject&, std::u16string_view node, Rc result) {
    if (result.failed())
        return console_.refuse(result,
                               "The server is older, and lets no node act for another one. Without the "
                               "line ASNODENAME the backups are those of " +
                                   toUtf8(node) + ".");
    // Success is told only in a verbose run; the failure above is always explained, since going on
    // would mean other backups than those asked for.
    if (optGetCurrentOptions()->verbose) console_.say("This works with the backups of " + toUtf8(node) + ".");
    return {};
}

void SignOnPrompts::passwordExpires(SessionObject&, std::optional<std::uint16_t> days) {
    // No number means that the server gave no day. With one, only 1 goes without the plural: "in 1
    // day", but "in 0 days" and "in 2 days".
    if (!days)
        console_.say("The password expires soon.");
    else
        console_.say(formatNarrow("The password expires in %u day%s. The server asks for a new one then.",
                                  *days, *days == 1 ? "" : "s"));
}

void SignOnPrompts::signedOn(SessionObject&, const SignedOnNotice& notice) {
    if (notice.mode == SessionMode::failover)
        console_.say("Its fail-over server " + toUtf8(notice.serverName) + " serves instead.");
}

// In fail-over the address and port come from the entry with the name the session has noted, and
// the port depends on TLS. If no entry has that name, the settings of the usual server are used as
// below.
ServerPlace placeOfServer(const SessionObject& session) {
    const Options options = session.options();
    if (session.attr.mode == SessionMode::failover)
        for (const ReplServer& server : options->replServers)
            if (server.name == session.attr.failoverServerName)
                return {toUtf8(server.address),
                        formatNarrow("port %d", session.attr.ssl ? server.sslPort : server.tcpPort)};
    const std::string host = toUtf8(options->tcpServerAddress);
    if (options->commMethod == CommMethod::sharedMem)
        return {host, formatNarrow("shared memory (SHMPORT %d)", options->shmPort)};
    if (options->commMethod == CommMethod::namedPipes)
        return {host, "pipe " + toUtf8(options->namedPipeName)};
    return {host, formatNarrow("port %d", options->tcpPort)};
}

void SignOnPrompts::information(SessionObject& session, const SessionInformation& known) {
    const Options options = optGetCurrentOptions();
    const CommMethod way = session.connection().method();
    // Through a storage agent the connection leads to the agent, not to the server, so the line to
    // the agent gets rows of its own and "Line enciphered" is left out.
    const bool isByAgent = session.attr.mode == SessionMode::lanFree;
    const bool isOwn = way == CommMethod::tsMem && !isByAgent;  // no line, and nobody else
    // A row without a value is left out, so fields that the session did not fill leave no gap. 23
    // is the length of the longest label, "Archives kept for sure:", which keeps the values in one
    // column.
    const auto line = [this](std::string_view what, const auto& value) {
        if (!value.empty()) console_.say(formatNarrow("%-23s %s", what, value));
    };
    const ServerPlace place = placeOfServer(session);
    line("Server:", formatNarrow("%s, %s, %s", known.serverName, known.serverType, known.serverVersion));
    line("Where:", isOwn ? "in zarc itself, with the backups in " + typedPathOf(options->storage)
                         : place.host + ", " + place.way);
    if (!isOwn && !isByAgent)
        line("Line enciphered:", way == CommMethod::sharedMem ? u"No line: it is this machine's memory"
                                 : known.ssl.empty()          ? u"No"
                                                              : u"Yes, " + known.ssl);
    if (isByAgent) {
        line("Storage agent:",
             formatNarrow("%s, %s, %s", known.agentName, known.agentType, known.agentVersion));
        line("Its line enciphered:", known.agentSsl.empty() ? u"No" : u"Yes, " + known.agentSsl);
    }
    if (!isOwn) line("When it fails:", known.connection);
    line("Signed on as:", known.authorizingNode);
    line("Owner of the files:", known.owner);
    // Shown only when this node works with the backups of another one; otherwise it would repeat
    // the row "Signed on as".
    if (known.fromNode != known.authorizingNode) line("Backups of node:", known.fromNode);
    line("Asks for files of:", known.queryOwner);
    if (session.attr.signOnWithUserId) line("Administers there:", known.authority);
    // A zero time means that there was no earlier sign-on to tell of. The test needs the time in
    // the session's attributes; the row shows its text form.
    if (!session.attr.lastAccess.isZero()) line("Last time before:", known.lastAccess);
    line("May delete backups:", known.backupDelete);
    line("May delete archives:", known.archiveDelete);
    line("Archives kept for sure:", known.retentionProtection);
    line("Equal parts kept once:", known.deduplication);
}

}  // namespace zar
