/*
 * Finds the password a session signs on with, keeps it for later runs and draws new random ones. A
 * password already in the session's attributes comes first, then the installation's own secret,
 * then the store, and the user last. Looking one up leaves two marks in the attributes,
 * passwordFromStore and storePassword; pswdFStorePassword acts on both and clears them, so it
 * belongs after the sign-on that used the password. Random text is built from unbiased rolls over
 * a fixed character set, unless a test flag names a program to supply it.
 */
#include "session/sign_on/password_utilities.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "platform/processes/process.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/user_id.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::size_t generatedLength = 63, shortestGenerated = 8, temporaryLength = 12,
                      keyPasswordLength = 59;
constexpr std::string_view simpleCharacters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_.-+&";
constexpr std::array<std::string_view, 4> characterClasses = {"ABCDEFGHIJKLMNOPQRSTUVWXYZ",
                                                              "abcdefghijklmnopqrstuvwxyz", "0123456789",
                                                              "~!@#$%^&*_-+=`|(){}[]:;<>,.?/"};

constexpr std::uint8_t nodeKind = 1, administratorKind = 3;

// Even choices out of the system's random bytes.
class Dice {
public:
    ~Dice() { wipe(bytes_.data(), bytes_.size()); }

    std::size_t roll(std::size_t sides) {
        // The largest multiple of sides that fits into a byte's 256 values. For 41 characters it
        // is 6 * 41 = 246, so bytes 246 to 255 are drawn again; taking them too would favour the
        // first ten characters. sides has to be 1 to 256: zero divides by zero, and more makes
        // this limit 0, so that the loop never ends.
        const std::size_t fair = 256 / sides * sides;
        while (true)
            if (const std::size_t byte = next(); byte < fair) return byte % sides;
    }
    Rc result() const { return rc_; }

private:
    std::uint8_t next() {
        if (at_ == bytes_.size()) {
            rc_ = utRand(bytes_);
            at_ = 0;
            // Zero is below each limit in roll, so roll still returns when there are no random
            // bytes.
            if (rc_.failed()) bytes_ = {};  // the caller throws the result away
        }
        return bytes_[at_++];
    }

    std::array<std::uint8_t, 64> bytes_{};
    // Starts at the end, so that the first roll fills the buffer.
    std::size_t at_ = bytes_.size();
    Rc rc_;
};

// Moves a password out of an ordinary string and wipes the string, so whatever still has to look
// at the text must do so before this call.
Secret takeText(std::string& text) {
    Secret secret(text);
    wipe(text.data(), text.size());
    return secret;
}

// The secret is set even when the dice report a failure, so callers must look at the code before
// they use it.
Rc randomText(std::size_t length, Secret& secret) {
    Dice dice;
    std::string text(length, ' ');
    for (char& c : text) c = simpleCharacters[dice.roll(simpleCharacters.size())];
    secret = takeText(text);
    return dice.result();
}

// The first line that a program of the user's own prints.
Rc passwordGenerateUtility(const Secret& command, Secret& password) {
    Program program;
    // Split by quoted tokens, so that a path or argument in quotes may hold spaces. The list ends
    // at the first word that is empty or cannot be read.
    std::string_view rest = command.reveal();
    std::string_view word;
    while (StrGetQuotedToken(rest, word).ok() && !word.empty()) program.arguments.push_back(toUtf16(word));
    if (program.arguments.empty()) return rc::invalidParameter;
    program.output = Program::Output::separate;
    std::optional<ProgramResult> result = run(program);
    if (!result) {
        ZAR_TRACE(TR_PASSWORD, "could not run the program for new passwords\n");
        return rc::invalidParameter;
    }
    // Output "abc\r\nxyz" gives "abc". Without a line break all of it is taken; with one at the
    // very start the line is empty and is refused below.
    std::string line = result->output.substr(0, result->output.find_first_of("\r\n"));
    // The line is a copy by now, and the program's output still holds the password in clear.
    wipe(result->output.data(), result->output.size());
    // Usable means 1 to longestPassword printable ASCII characters without a space. This is worked
    // out before takeText wipes the line.
    const bool usable = !line.empty() && line.size() <= longestPassword &&
                        std::ranges::all_of(line, [](char c) { return c > ' ' && c <= '~'; });
    password = takeText(line);
    return usable ? rc::success : rc::unmappedError;
}

bool isUpdateSession(const SessionAttributes& attr) {
    return attr.sessionType == sessionType::nodeUpdate || attr.sessionType == sessionType::adminUpdate;
}

// The node's password is not the one that this session signs on with.
bool asksForUserId(SessionObject& session) {
    const SessionAttributes& attr = session.attr;
    // With userIdKind 1 and authentication 1 this is true and the store is tried; with
    // authentication 2 or 3, or another kind, the user may be asked instead.
    const bool nodeAlone =
        attr.userIdKind == nodeKind && attr.authentication != 3 && attr.authentication != 2;
    return attr.signOnWithUserId && sessTestFuncMap(session, ServerFunction::version3_5) &&
           !attr.authenticationWasOff && !nodeAlone;
}

}  // namespace

// Looking up and storing both take their names from here, so a password is found again under the
// names it was saved with. An empty primaryServerName falls back to serverName.
KeyOwner storeNames(const SessionObject& session) {
    const SessionAttributes& attr = session.attr;
    return {attr.names.authorizingNode(),
            attr.primaryServerName.empty() ? attr.serverName : attr.primaryServerName};
}

bool keepsPassword(const SessionObject& session) {
    return current<PasswordFile>() && session.options()->passwordAccess == PasswordAccess::generate;
}

Rc scPromptPassword(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    if (!attr.password.empty()) return {};
    // Has to come before the prompt, since no user knows this secret.
    if (usesLocalServer(session)) return useLocalPassword(session);
    return sessionPrompts().askPassword(session, signOnName(session), attr.password);
}

Rc pswdFGetPassword(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    // Once cleared, the password fails the test for one at hand, and the store is read again. One
    // that the user typed lacks the mark and stays.
    if (attr.passwordFromStore) {  // read each time: somebody may have changed it
        attr.password.clear();
        attr.passwordFromStore = false;
    }
    if (!attr.password.empty()) return {};
    if (usesLocalServer(session)) return useLocalPassword(session);
    if (asksForUserId(session)) {
        if (Rc rc = scPromptPassword(session); rc.failed()) return rc;
        // For other kinds storePassword stays as it was.
        if (attr.userIdKind == administratorKind) attr.storePassword = true;
        return {};
    }

    PasswordFile* store = current<PasswordFile>();
    const KeyOwner names = storeNames(session);
    // A set storedPasswordRefused makes the store count as having none, so its password is not
    // tried again until pswdFStorePassword has saved a new one and cleared the mark.
    const Rc found = store && !attr.storedPasswordRefused
                         ? store->getPassword(names.node, names.server, attr.password)
                         : rc::noPassword;
    if (found.ok()) {
        attr.passwordFromStore = true;
        return {};
    }
    // As asksForUserId has said no, a session that meets these conditions is either nodeAlone or
    // has authenticationWasOff set.
    const bool userIdTried = !isUpdateSession(attr) && attr.signOnWithUserId &&
                             attr.authenticationState != 0 &&
                             sessTestFuncMap(session, ServerFunction::version3_5);
    if (userIdTried) {
        if (attr.promptAllowed) {
            (void)session.close();
            // With the state at 0 userIdTried is false on the next call, which can then get as far
            // as the prompt below.
            attr.authenticationState = 0;
        }
        // Any failure of the store other than a missing password is reported as
        // authenticationFailure.
        return found == rc::noPassword ? found : rc::authenticationFailure;
    }
    const Rc rc = attr.promptAllowed ? scPromptPassword(session) : rc::authenticationFailure;
    if (rc.ok()) attr.storePassword = true;
    const bool isApi = session.options()->appType == ProgramType::api;
    // An API program that may not prompt learns that the store has no password: it gets
    // noPassword, where other programs get authenticationFailure.
    return rc == rc::authenticationFailure && isApi && found == rc::noPassword ? found : rc;
}

Rc pswdFStorePassword(SessionObject& session) {
    SessionAttributes& attr = session.attr;
    Rc rc;
    if (attr.storePassword && keepsPassword(session) && !usesLocalServer(session)) {
        const KeyOwner names = storeNames(session);
        rc = current<PasswordFile>()->setPassword(names.node, names.server, attr.password);
        attr.storedPasswordRefused = false;
        // Who signs on does so all the same; the next run without anybody there will fail.
        if (rc.failed())
            (void)errorLogWrite(formatText(u"The password of node %s could not be saved.", names.node));
    }
    // Cleared even when saving failed, so the next call does not try again by itself.
    attr.storePassword = false;
    // A password from the store leaves the session again, while a typed one stays for later
    // sign-ons. This must follow the saving above, which reads the same field.
    if (attr.passwordFromStore) {
        attr.password.clear();
        attr.passwordFromStore = false;
    }
    return rc;
}

// --- New passwords ---

Rc pswdFGeneratePswd(Secret& password) {
    if (testFlag(TEST_PASSWORDGENUTILITY))
        return passwordGenerateUtility(testFlagSecret(TEST_PASSWORDGENUTILITY), password);
    std::size_t length = generatedLength;
    if (testFlag(TEST_MINPWLENGTH)) {
        // A wanted length of 20 is taken; 5 or 100 is passed over without an error and leaves 63.
        // Comparing as signed numbers keeps a negative one from passing as huge.
        const std::int32_t wanted = testFlagNumber(TEST_MINPWLENGTH);
        if (wanted >= static_cast<std::int32_t>(shortestGenerated) &&
            wanted <= static_cast<std::int32_t>(generatedLength))
            length = static_cast<std::size_t>(wanted);
    }
    return randomText(length, password);
}

Rc pswdFGenerateComplexPswd(Secret& password) {
    if (testFlag(TEST_PASSWORDGENUTILITY))
        return passwordGenerateUtility(testFlagSecret(TEST_PASSWORDGENUTILITY), password);
    Dice dice;
    // The class of each place is settled first and the characters are drawn afterwards, so the
    // rule on classes can be checked without throwing characters away.
    std::array<std::size_t, generatedLength> classes;
    const auto enoughOfEach = [&] {
        // Each of the four classes has to fill at least two of the 63 places.
        for (std::size_t i = 0; i < characterClasses.size(); ++i)
            if (std::ranges::count(classes, i) < 2) return false;
        return true;
    };
    do {
        for (std::size_t& c : classes) c = dice.roll(characterClasses.size());
        // Classes 0 and 1 are the letters. The ends are set before the check, because they count
        // towards the two of each class.
        classes.front() = dice.roll(2);  // a letter stands first and last
        classes.back() = dice.roll(2);
    } while (!enoughOfEach() && dice.result().ok());

    std::string text(generatedLength, ' ');
    // A character equal to the one before it is drawn again from the same class. The loops also
    // stop when the dice fail: zeros would give the same character each time and never end.
    for (std::size_t i = 0; i < text.size() && dice.result().ok(); ++i) do
            text[i] = characterClasses[classes[i]][dice.roll(characterClasses[classes[i]].size())];
        while (i > 0 && text[i] == text[i - 1] && dice.result().ok());
    password = takeText(text);
    return dice.result();
}

Rc pswdFGenerateFor(SessionObject& session, Secret& password) {
    return sessTestFuncMap(session, ServerFunction::version6_3_3) ? pswdFGenerateComplexPswd(password)
                                                                  : pswdFGeneratePswd(password);
}

Rc generateKeyPassword(SessionObject& session) {
    // Drawn once: later calls keep the password the session has. Without ENCRYPTKEY GENERATE this
    // succeeds and draws nothing.
    if (session.options()->encryptKey != EncryptKey::generate || !session.attr.generatedKeyPassword.empty())
        return {};
    Secret password;
    if (Rc rc = pswdFGeneratePswd(password); rc.failed()) return rc;
    // Cuts 63 characters to 59; a shorter password stays whole.
    session.attr.generatedKeyPassword = Secret(password.reveal().substr(0, keyPasswordLength));
    return {};
}

// --- Logins of other systems ---

Rc pswdFGetOtherPswd(StoredKind kind, std::u16string_view entity, StoredLogin& login) {
    PasswordFile* store = current<PasswordFile>();
    return store ? store->getLogin(kind, entity, login) : rc::noPassword;
}

Rc pswdFSetOtherPswd(StoredKind kind, std::u16string_view entity, const StoredLogin& login) {
    PasswordFile* store = current<PasswordFile>();
    // Without a store there is nowhere to write, hence refused, while reading and deleting report
    // noPassword.
    return store ? store->setLogin(kind, entity, login) : rc::refused;
}

Rc pswdFDeleteOtherPswd(StoredKind kind, std::u16string_view entity) {
    PasswordFile* store = current<PasswordFile>();
    return store ? store->deleteLogin(kind, entity) : rc::noPassword;
}

// --- Secrets that nobody types ---

Rc localServerPassword(Secret& password) {
    PasswordFile* store = current<PasswordFile>();
    return store ? store->localPassword(password) : rc::noPassword;
}

bool usesLocalServer(const SessionObject& session) {
    // Without a password store there is no secret to read, and the session takes the ordinary ways
    // to a password.
    return session.attr.mode == SessionMode::direct && session.attr.commMethod == CommMethod::tsMem &&
           current<PasswordFile>();
}

Rc useLocalPassword(SessionObject& session) {
    const Options options = session.options();
    if (options->password.empty()) return localServerPassword(session.attr.password);
    session.attr.password = options->password;
    return {};
}

Rc temporarySignOnPassword(Secret& password) {
    // An empty setting counts as none.
    if (const auto setting = registryText(HKEY_LOCAL_MACHINE, clientKey, u"SignOnPassword");
        setting && !setting->empty()) {
        password = Secret(toUtf8(*setting));
        return {};
    }
    // Each call draws another text, so a caller that needs the same one twice must keep it.
    return randomText(temporaryLength, password);
}

}  // namespace zar
