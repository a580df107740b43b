// The journal service: answers the clients of this user, and administrators, over pipes.
#pragma once

#include <atomic>
#include <list>
#include <string>
#include <thread>
#include <vector>

#include "journal/change_journal.h"
#include "session/transport/pipe_transport.h"

namespace zar {

class JournalService {
public:
    JournalService(ChangeJournal& journal, std::u16string pipe) : journal_(journal), pipe_(std::move(pipe)) {}
    ~JournalService() { stop(); }
    JournalService(const JournalService&) = delete;
    JournalService& operator=(const JournalService&) = delete;

    // From here on clients can sign on. rc::pipeFailed when another service has the pipe.
    Rc start();
    void stop();

private:
    struct Session {
        PipeTransport pipe;
        std::atomic<bool> ended{false};
        std::jthread thread;
    };

    void welcomeClients();
    void welcome();
    void serve(Session& session);

    ChangeJournal& journal_;
    const std::u16string pipe_;
    PipeTransport manager_;
    std::list<Session> sessions_;  // the manager's thread's
    unsigned sessionsMade_ = 0;
    std::atomic<bool> stopping_{false};
    std::jthread thread_;
};

}  // namespace zar
