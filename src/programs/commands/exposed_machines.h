// What several commands do about virtual machines whose backups are seen here. Failures have been explained.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/rc.h"
#include "programs/console.h"
#include "session/sign_on/password_file.h"
#include "vm/mount/mount_records.h"

namespace zar {

class SessionObject;

class Client;

// The stored one, else it is asked for.
bool loginInMachine(Console& console, const std::string& machine, StoredLogin& login);

// Also of a folder that can't be looked into any more.
std::string absolutePath(const std::string& typed);

// The same of what lies in a backup that is seen here: its links are not followed on this computer.
std::string pathInShown(const std::vector<vmFileLevelRestoreDataSet>& dataSets, const std::string& typed);

// On this computer, or on the one that is named. Nothing when no machine's backup is seen there.
std::optional<Rc> unexposeMachine(Client& client, Console& console, const std::string& typed,
                                  const std::string& node);
// All that have been there for so many hours. With a session the server hears of it.
Rc unexposeOldMachines(Client& client, Console& console, const std::string& typed,
                       SessionObject* session = nullptr);

// To tell the server of what has ended here, if it is there: the end itself waits for none.
std::shared_ptr<SessionObject> sessionForNews(Client& client);

// What was typed leads the mount agent to the same backups. It has its own passwords.
std::vector<std::u16string> settingsForAgent();
// For a folder where people look around. Nobody can end a program that waits there for a server that is gone.
std::vector<std::u16string> settingsForPeople();
// For a machine that runs from its backup: it goes on when the server is back, however late.
std::vector<std::u16string> settingsForRunning();

}  // namespace zar
