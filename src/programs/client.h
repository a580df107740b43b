// The engine as a client program runs it: started on the user's own folder, with a
// session to the server of the options or, without one, to the storage server
// inside the process.
#pragma once

#include <memory>
#include <optional>

#include "base/current.h"
#include "engine/engine.h"
#include "programs/command_line.h"
#include "programs/console.h"
#include "session/session.h"
#include "storage/storage_server.h"

namespace zar {

class Client {
public:
    explicit Client(Console& console) : console_(console), prompts_(console) {}
    ~Client();
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;

    // A failure has been explained.
    Rc start(const CommandLine& line, std::vector<std::string> arguments);
    // Signed on, when it succeeds.
    Rc openSession(std::shared_ptr<SessionObject>& session);
    // Where the backups are: "in /home/anna/.zar/storage", "on backup.example.org".
    std::string store() const;

private:
    Rc startOwnServer();

    Console& console_;
    Engine engine_;
    SignOnPrompts prompts_;
    std::optional<Present<SessionPrompts>> promptsPresent_;
    std::optional<StorageServer> server_;
    std::shared_ptr<SessionObject> session_;
};

}  // namespace zar
