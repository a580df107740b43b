// Passwords that this machine keeps: its own at the server, and those of other systems that it asks.
#include <algorithm>
#include <iterator>

#include "base/codes.h"
#include "base/current.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "reduction/key_ring.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/sign_on/password_change.h"
#include "session/sign_on/password_file.h"
#include "session/sign_on/password_utilities.h"
#include "session/sign_on/sign_on.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

struct OtherSystem {
    std::u16string_view type;
    StoredKind kind;
};
constexpr OtherSystem otherSystems[] = {
    {u"QUENBY", StoredKind::snapshotServer}, {u"FILER", StoredKind::filer},   {u"SVM", StoredKind::storageVm},
    {u"GUEST", StoredKind::vmGuest},         {u"DOMAIN", StoredKind::domain}, {u"VM", StoredKind::vmManager}};

const OtherSystem* systemOf(const CommandLine& line) {
    const std::u16string type = toUtf16(line.options.value(u"TYPE"));
    const auto* const found = std::ranges::find_if(
        otherSystems, [&](const OtherSystem& one) { return StriCmp(type, one.type) == 0; });
    return found == std::end(otherSystems) ? nullptr : found;
}

// Under this name its login is stored.
std::u16string storedNameOf(const OtherSystem& system, const std::string& typed) {
    std::u16string name = toUtf16(typed);
    if (system.kind != StoredKind::filer) StrUpr(name);
    return name;
}

Rc setOwnPassword(Client& client, Console& console) {
    // Asked before a session is: that would begin backups where there are none.
    if (optGetCurrentOptions()->commMethod == CommMethod::tsMem)
        return console.refuse(
            "The backups lie on this machine: there is no password to change. What is encrypted has a key: "
            "'zarc set password -type=key' gives it another one from now on.");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    const std::string name = toUtf8(session->attr.names.authorizingNode());
    const std::optional<Secret> typed =
        console.askNewSecret("New password of " + name + ":", longestNewPassword);
    if (!typed && !console.isAttended()) console.fail("Nobody is here to type it: run this in a terminal.");
    if (!typed) return rc::abortedByUser;
    Rc rc = pswdFGetPassword(*session);  // the old one, as it is stored
    const Secret old = session->attr.password;
    if (rc.ok()) rc = scChangePassword(*session, old, *typed);
    if (rc.ok()) console.say("Keep it for the day when this machine is lost.");
    return rc;
}

Rc setEncryptionKey(Client& client, Console& console) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const Options options = session->options();
    PasswordFile* const store = current<PasswordFile>();
    if (!store || options->encryptKey != EncryptKey::save ||
        options->passwordAccess != PasswordAccess::generate)
        return console.refuse(
            "No key is kept here: ENCRYPTKEY or PASSWORDACCESS in the options file says so.");
    if (!console.isAttended()) console.fail("Nobody is here to type it: run this in a terminal.");
    const std::optional<Secret> typed = console.askNewKey("New key for what is encrypted from now on:");
    if (!typed) return rc::abortedByUser;
    const SessionAttributes& attr = session->attr;
    const Rc rc = store->changeEncryptKey({attr.names.authorizingNode(), attr.serverName}, *typed);
    if (rc.ok())
        console.say("What is backed up already keeps its key: write down the new one beside the old.");
    else
        console.fail("The key could not be stored.");
    return rc;
}

}  // namespace

Rc setPassword(Client& client, Console& console, const CommandLine& line) {
    const std::string type = line.options.value(u"TYPE");
    if (type.empty() && line.operands.empty()) return setOwnPassword(client, console);
    if (StriCmp(type, "KEY") == 0 && line.operands.empty()) return setEncryptionKey(client, console);
    const OtherSystem* const system = systemOf(line);
    if (!system || line.operands.size() < 2 || line.operands.size() > 3)
        return console.refuse(
            "Whose password, and for what? For example: zarc set password -type=guest web anna. "
            "'zarc help set password' lists the types.");
    std::optional<Secret> password;
    if (system->kind == StoredKind::storageVm)  // which has its login under its own name
        password = Secret(line.operands[0]);
    else if (line.operands.size() == 3)
        password = Secret(line.operands[2]);
    else
        password = console.askNewSecret("Password of " + line.operands[1] + " at " + line.operands[0] + ":",
                                        longestPassword);
    if (!password) return rc::abortedByUser;
    if (password->size() > longestPassword)
        return console.refuse("The password is too long. " + Console::tooLongText(longestPassword));
    const Rc rc = pswdFSetOtherPswd(system->kind, storedNameOf(*system, line.operands[0]),
                                    {toUtf16(line.operands[1]), *password});
    if (rc.failed()) console.fail("The password could not be stored.");
    return rc;
}

Rc deletePassword(Client&, Console& console, const CommandLine& line) {
    const OtherSystem* const system = systemOf(line);
    if (!system || line.operands.size() != 1)
        return console.refuse(
            "The login at which system? For example: zarc delete password -type=guest web. "
            "'zarc help set password' lists the types.");
    const Rc rc = pswdFDeleteOtherPswd(system->kind, storedNameOf(*system, line.operands[0]));
    if (rc == rc::noPassword)
        return console.refuseMissing("No login at " + line.operands[0] + " is stored here with this -type.");
    if (rc.failed()) console.fail("The login could not be removed.");
    return rc;
}

}  // namespace zar
