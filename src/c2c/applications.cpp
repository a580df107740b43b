/*
 * Signs a client on to a database that an agent looks after, and off again, for both ends of the
 * line. The asking end enciphers instance name and password with the session's key, sends one verb
 * inside a transaction and handles what arrives until the agent ends it. The serving end deciphers
 * the two and keeps the login for the session. Its calls must alternate: a begin after a begin, or
 * an end without one, gets rc::unexpected and changes nothing.
 */
#include "c2c/applications.h"

#include <functional>
#include <vector>

#include "base/text/utf16_bytes.h"
#include "base/trace/trace.h"
#include "c2c/request_end.h"
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "session/sign_on/password_cipher.h"
#include "system/codes.h"

namespace zar {
namespace {

// Names and passwords are enciphered as 16-bit text. An empty one is sent as it is.
Rc encipher(const Secret& key, std::string_view text, Secret& out) {
    if (text.empty()) return {};
    std::u16string wide = toUtf16(text);
    // Two bytes for each UTF-16 unit, low byte first on both ends: "db" is enciphered from 64 00
    // 62 00.
    std::vector<std::uint8_t> bytes(2 * wide.size());
    ByteWriter writer(bytes, ByteOrder::little);
    putUtf16(writer, wide);
    const Rc rc = sessionCipher(CipherMode::encrypt, cipher::aes128, key, bytes, out);
    // The result waits in rc so that both plain copies are wiped after a failure, too.
    wipe(wide.data(), wide.size() * sizeof wide[0]);
    wipe(bytes.data(), bytes.size());
    return rc;
}

Rc decipher(const Secret& key, ByteView bytes, Secret& out) {
    if (bytes.empty()) return {};
    Secret plain;
    if (const Rc rc = sessionCipher(CipherMode::decrypt, cipher::aes128, key, bytes, plain); rc.failed())
        return rc;
    ByteReader reader(plain.revealBytes(), ByteOrder::little);
    // Two bytes make a unit; an odd last byte is dropped, so 7 bytes give 3 units.
    std::u16string wide = takeUtf16(reader, reader.left() / 2);
    std::string text = toUtf8(wide);
    out = Secret(std::string_view(text));
    wipe(wide.data(), wide.size() * sizeof wide[0]);
    wipe(text.data(), text.size());
    return {};
}

// The agent may answer before it ends the request.
Rc request(CommObject& line, const auto& wanted, Rc& agentRC,
           const std::function<void(const ReceivedVerb&)>& take) {
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    if (const Rc rc = send(line, wanted); rc.failed()) return rc;
    ReceivedVerb received;
    verb::DiEndTxn end;
    while (true) {
        if (const Rc rc = line.receiveVerb(received); rc.failed()) return rc;
        // The end is tried first, all else goes to `take`. agentRC is set here alone: when the
        // line fails it keeps what the caller had in it, which helps to tell that from a refusal.
        if (received.read(end).ok()) return agentRC = resultOf(end);
        take(received);
    }
}

}  // namespace

Rc icInitApp(AgentSession& agent, const ApplicationLogin& login, ApplicationAnswer& answer) {
    Secret instance, password;
    // Both are enciphered before anything is sent, so a failure here leaves no transaction open on
    // the line.
    if (const Rc rc = encipher(agent.key(), toUtf8(login.instance), instance); rc.failed()) return rc;
    if (const Rc rc = encipher(agent.key(), login.password.reveal(), password); rc.failed()) return rc;
    verb::IcInitApp wanted;
    wanted.appType = verb::IcQryApp::database;
    wanted.instName = instance.revealBytes();
    wanted.instPwd = password.revealBytes();
    wanted.instHome = login.instanceHome;
    wanted.appName = login.name;
    wanted.appAlias = login.alias;
    wanted.appHome = login.home;
    wanted.installDir = login.installed;
    wanted.trcFile = login.traceFile;
    wanted.trcFlags = login.traceFlags;
    return request(agent.line(), wanted, answer.agentRC, [&](const ReceivedVerb& received) {
        verb::IcInitAppResp said;
        if (received.read(said).ok()) answer.osVersion = said.osVersion.text({});
    });
}

Rc icTermApp(AgentSession& agent, Rc& agentRC) {
    verb::IcTermApp wanted;
    wanted.appType = verb::IcQryApp::database;
    return request(agent.line(), wanted, agentRC, [](const ReceivedVerb& received) {
        if (received.is<verb::IcTermAppResp>()) ZAR_TRACE(TR_C2C, "An agent has ended its application\n");
    });
}

Rc ServedApplication::begin(const verb::IcInitApp& request, const Secret& key) {
    if (login_) return rc::unexpected;
    // Filled by position: the two empty places are instance and password, which follow once they
    // are deciphered.
    ApplicationLogin login{{},
                           request.instHome.text({}),
                           request.appName.text({}),
                           request.appAlias.text({}),
                           request.appHome.text({}),
                           {},
                           request.installDir.text({}),
                           request.trcFile.text({}),
                           request.trcFlags.text({})};
    Secret instance;
    for (const auto& [from, to] :
         {std::pair{&request.instName, &instance}, std::pair{&request.instPwd.bytes, &login.password}})
        if (const Rc rc = decipher(key, *from, *to); rc.failed()) return rc;
    if (request.appType != verb::IcQryApp::database) return rc::unexpected;
    login.instance = toUtf16(instance.reveal());
    // Kept last, so a begin that fails on the way leaves no login behind and may be tried again.
    login_ = std::move(login);
    return {};
}

Rc ServedApplication::end() {
    if (!login_) return rc::unexpected;
    login_.reset();
    return {};
}

}  // namespace zar
