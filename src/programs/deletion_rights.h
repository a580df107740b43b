// Whether the server lets this machine delete what it has there, and what to say when it does not.
#pragma once

#include "programs/console.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

bool mayDelete(const SessionObject& session, Repository repository);
Rc refuseDeletion(Console& console, Repository repository);

}  // namespace zar
