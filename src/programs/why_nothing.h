// Why there is nothing of a name, in one answer for restores and retrieves.
#pragma once

#include <string>

#include "programs/stored_objects.h"

namespace zar {

// The first reason that holds, in whole sentences; empty when nobody knows one. `isOfNow`: asked is for what
// the last backup saw, so older versions may be there.
std::string whyNothingText(SessionObject& session, const fileSpec_t& named, const std::string& path,
                           const StoredQuestion& question, bool isOfNow);

// For root, whom somebody has called by "sudo": that one's own backups are not looked for. Begins with a
// blank; else empty.
std::string withoutSudoText();

}  // namespace zar
