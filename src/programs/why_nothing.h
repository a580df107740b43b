// Why there is nothing of a name: one answer for queries, restores, retrieves and backup sets. Why a folder
// has no backups at all: KnownStores.
#pragma once

#include <string>

#include "programs/stored_objects.h"

namespace zar {

// What somebody has looked for in vain.
struct Sought {
    std::string path;       // as it is typed
    bool isOfNow = false;   // only what the last backup saw: older versions may be there
    bool isList = false;    // to be shown; else to be brought back
    bool isVolume = false;  // an image of it
    bool hasDates = false;  // or those of some days alone
};

// The first reason that holds, in whole sentences; empty when nobody knows one.
std::string whyNothingText(SessionObject& session, const fileSpec_t& named, const StoredQuestion& question,
                           const Sought& sought);
// Of a folder that is there, and in which nothing is.
std::string whyEmptyText(SessionObject& session, const fileSpec_t& folder, const StoredQuestion& question,
                         const Sought& sought);

// For root, whom somebody has called by "sudo": that one's own backups are not looked for. Begins with a
// blank; else empty.
std::string withoutSudoText();

}  // namespace zar
