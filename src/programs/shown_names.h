// Names and failures as people at a Linux console read them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "status/status_block.h"
#include "status/tasklet_messages.h"

namespace zar {

// The path of an object as people type it.
std::string shownPath(const ObjectNames& names);
std::string withoutSlash(std::string path);  // at its end

// What is there is somebody else's, who lets nobody read it.
std::string unreadableText(const std::string& path);

// Why root does not begin in this home: its options name commands, and files to be written. Empty when it
// may.
std::string strangersHomeText(const std::string& home, const std::vector<std::string>& arguments);

// Why the engine, which has no messages yet, could not start there. Empty when the disk takes files, and
// the way there is safe.
std::string fullHomeText(const std::string& home);

// The message that stands for the code, with the object's name. `logged` also logs it and
// raises the exit status.
enum class Issue : bool { shown, logged };
std::string failureText(Rc rc, std::string_view path, Issue issue);

// The statement that keeps a file or folder out of such a run, and where it stands.
std::string excludedText(const std::string& path, RunKind run);

// For who has asked to encipher the folder itself, and not what is in it; else empty.
std::string readableFilesText(const ObjectNames& folder);

// Behind "There is no ...": databases and machines of the system are seen by root alone. Empty for root.
std::string rootSeesMore();
std::string noMachineText(std::string_view name);

inline constexpr std::string_view missingKeyText =
    "The file \"key\" is missing. Without it nothing can be made anew from the data: copy it from where "
    "these backups lay before.";
// Whoever copies backups by hand may forget it. False when their disk is away.
bool lacksKey(const std::string& store);
std::string damagedCatalogueText(const std::string& store);
// What to do about it; empty when the message says all there is to say.
std::string adviceFor(Rc rc);

}  // namespace zar
