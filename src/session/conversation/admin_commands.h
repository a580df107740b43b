// Command lines of administrators, and the server's answers.
#pragma once

#include <string>

#include "base/rc.h"
#include "base/secret.h"

namespace zar {

class SessionObject;

enum class ImpliedCommit : bool { no, yes };
enum class Confirmation : bool { none, requested };

// Command lines may hold passwords: no trace shows them.
Rc cuAdmCmd(SessionObject& session, const Secret& command, ImpliedCommit commit, Confirmation confirmation);
// One piece of the answer, as it came.
Rc cuGetAdmCmdResp(SessionObject& session, std::string& piece);

}  // namespace zar
