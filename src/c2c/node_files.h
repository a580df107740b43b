// Files that several machines need alike because they work as one node of the server, such as the
// options of a cluster's node.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "c2c/sessions.h"

namespace zar {

class SessionObject;

// Sends them to the same paths on another machine. `open` reaches its agent, after the server has let this
// one act for `multiNode`: who may not has no say in that node's files. However it ends, the session then
// acts for whom it did before. It belongs to this call until then. Failures are in the error log.
Rc sendFilesOnC2C(SessionObject& server, std::u16string_view multiNode, const C2C::Work& open,
                  std::span<const std::u16string> files);

}  // namespace zar
