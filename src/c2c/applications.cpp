#include "c2c/applications.h"

#include "c2c/request_end.h"
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "session/sign_on/password_cipher.h"
#include "system/codes.h"

namespace zar {
namespace {

// An empty one is sent as it is.
Rc encipher(const Secret& key, std::u16string_view text, Secret& out) {
    if (text.empty()) return {};
    const std::string bytes = toUtf8(text);
    return sessionCipher(CipherMode::encrypt, cipher::aes128, key,
                         {reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()}, out);
}

template <class Request>
Rc request(CommObject& line, const Request& wanted) {
    if (const Rc rc = send(line, verb::DiBeginTxn()); rc.failed()) return rc;
    Received<verb::DiEndTxn> end;
    if (const Rc rc = ask(line, wanted, end); rc.failed()) return rc;
    return resultOf(*end);
}

}  // namespace

Rc icInitApp(AgentSession& agent, const ApplicationLogin& login) {
    Secret instance, password;
    if (const Rc rc = encipher(agent.key(), login.instance, instance); rc.failed()) return rc;
    if (!login.password.empty())
        if (const Rc rc = sessionCipher(CipherMode::encrypt, cipher::aes128, agent.key(),
                                        login.password.revealBytes(), password);
            rc.failed())
            return rc;
    verb::IcInitApp wanted;
    wanted.appType = verb::IcQryApp::database;
    wanted.instName = instance.revealBytes();
    wanted.instPwd = password.revealBytes();
    wanted.instHome = login.instanceHome;
    wanted.appName = login.name;
    wanted.appAlias = login.alias;
    wanted.appHome = login.home;
    return request(agent.line(), wanted);
}

Rc icTermApp(AgentSession& agent) {
    verb::IcTermApp wanted;
    wanted.appType = verb::IcQryApp::database;
    return request(agent.line(), wanted);
}

Rc ServedApplication::begin(const verb::IcInitApp& request, const Secret& key) {
    if (login_) return rc::unexpected;
    ApplicationLogin login{{},
                           request.instHome.text({}),
                           request.appName.text({}),
                           request.appAlias.text({}),
                           request.appHome.text({}),
                           {}};
    Secret instance;
    for (const auto& [from, to] :
         {std::pair{&request.instName, &instance}, std::pair{&request.instPwd.bytes, &login.password}})
        if (!from->empty())
            if (const Rc rc = sessionCipher(CipherMode::decrypt, cipher::aes128, key, *from, *to);
                rc.failed())
                return rc;
    if (request.appType != verb::IcQryApp::database) return rc::unexpected;
    login.instance = toUtf16(instance.reveal());
    login_ = std::move(login);
    return {};
}

Rc ServedApplication::end() {
    if (!login_) return rc::unexpected;
    login_.reset();
    return {};
}

}  // namespace zar
