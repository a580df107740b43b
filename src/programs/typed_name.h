// What a typed name means where it could be more than a name.
#pragma once

namespace zar {

class SessionObject;

// Lines with INCLUDE and EXCLUDE whose brackets nothing here explains: "notes[1].txt" is a name when the
// backups have one, and leaves out no "notes1.txt".
void takeStoredNames(SessionObject& session);

}  // namespace zar
