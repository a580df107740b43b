// A database that another client's agent looks after.
#pragma once

#include <optional>
#include <string>

#include "base/rc.h"
#include "base/secret.h"
#include "c2c/agent_sign_on.h"
#include "wire/client_application_verbs.h"

namespace zar {

struct ApplicationLogin {
    std::u16string instance, instanceHome, name, alias, home;
    Secret password;
    std::u16string installed = {}, traceFile = {}, traceFlags = {};
};

// What an agent says of itself when it begins.
struct ApplicationAnswer {
    std::u16string osVersion;
    Rc agentRC;  // why it has refused
};

// The agent works with the database until it is ended, or the session is. Its password travels enciphered,
// whatever the line is like. The agent's own reason stands in the answer, too: rc::unexpected when one is
// begun already.
Rc icInitApp(AgentSession& agent, const ApplicationLogin& login, ApplicationAnswer& answer);
Rc icTermApp(AgentSession& agent, Rc& agentRC);

// The agent's side: at most one database for each session. All answer the reason for who has asked.
class ServedApplication {
public:
    Rc begin(const verb::IcInitApp& request, const Secret& key);
    Rc end();
    bool isBegun() const { return login_.has_value(); }

private:
    std::optional<ApplicationLogin> login_;
};

}  // namespace zar
