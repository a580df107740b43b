// Whole files from one client to another. They travel as Data verbs, in their order, inside a
// transaction; the file that is there before stays until the whole new one has come.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "session/transport/comm_object.h"
#include "wire/client_action_verbs.h"

namespace zar {

// Which folders of a machine another client may reach: its owner opens them.
struct OpenFolders {
    std::vector<std::u16string> open;
    std::vector<std::u16string> closed = {};  // within those, what is there for others than this client
};

// Remote names are paths as people type them on the agent's machine, local ones those of the engine.
// rc::notOpened when the local file can't be opened; else what the agent says: rc::accessDenied for a file
// outside the folders that its owner has opened to others.
Rc icFileDataGet(CommObject& line, std::string_view remoteFile, std::u16string_view localFile);
Rc icFileDataPut(CommObject& line, std::u16string_view localFile, std::string_view remoteFile);

// The agent's side. The answer's transaction is ended here, too. A file's folder may be closed while it
// travels: then it does not arrive.
Rc answerFileAction(CommObject& line, const verb::IcPerformAction& action,
                    const std::function<OpenFolders()>& foldersNow);

// Where a file that another client names really lies; rc::accessDenied for one in no open folder. It may be
// changed a moment later: what is done with the file is done behind Fences around the open folders.
Rc fileForOthers(std::string_view typed, const OpenFolders& folders, std::u16string& file);
// The same of what a request brings back or takes away: a link is that itself, without a separator behind it.
Rc objectForOthers(std::string_view typed, const OpenFolders& folders, std::u16string& object);
bool isOpen(const std::u16string& file, const OpenFolders& folders);
// For who has asked for others, of the machine whose they are. Without it a refusal would read as if the
// rights of a file were wrong.
std::string closedFolderText(std::string_view machine, std::string_view there);
std::vector<std::string> fencedFolders(const OpenFolders& folders);

}  // namespace zar
