// Whether a backup may do with what has changed since an earlier one: for who knows the changes, the
// change journal and snapshots that are compared.
#pragma once

#include <cstdint>
#include <string>

#include "backup/backup_spec.h"
#include "verbs/file_space_verbs.h"

namespace zar {

struct clientOptions;

class SessionObject;

// All of a folder, or all its objects of one sort.
bool coversTree(const baSpec& spec);

// Everything below a folder, as it is now: only after that a later backup can do with the changes.
bool coversFolder(const baSpec& spec);

// Marks a request that reads an earlier state: what has come since is for the next backup, which has to look
// at all.
struct EarlierState {};

// What decides which objects are backed up, and how: with other rules a backup has to look at all.
// Empty when it can't be told.
std::u16string rulesDigest(const fileSpec_t& folder, const clientOptions& options, SessionObject& session);
// As the command before the snapshot may do.
bool rulesChangedSince(std::u16string_view digest, const fileSpec_t& folder, SessionObject& session);

// 16 hexadecimal digits. Empty when there is no memory.
std::u16string shortDigest(std::u16string_view text);

// When somebody last changed the server's copy of a file space, in its own time. 0: it does not say.
std::int64_t lastUseOf(const FileSpaceRecord& atServer);

}  // namespace zar
