// Rules by which a node lets other nodes and owners read its objects.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "object/file_spec.h"
#include "session/conversation/answer_loop.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

struct AccessRule {
    std::uint32_t number = 0;  // of a rule that exists
    Repository repository = Repository::backup;
    std::u16string node, owner;  // empty: everybody's
    fileSpec_t objects;          // a file space id of 0 means all file spaces
};

// rc::unexpected for a node or owner of more than 64 characters.
Rc cuAuthDefEnh(SessionObject& session, const AccessRule& rule);
Rc cuAuthDel(SessionObject& session, std::uint32_t number);
Rc cuAuthQry(SessionObject& session);
// One rule for each call; rc::finished at the end, abortReason::noMatch (2) when there is none.
Rc cuGetAuthQryResp(SessionObject& session, AnswerLoop& answers, AccessRule& rule);

}  // namespace zar
