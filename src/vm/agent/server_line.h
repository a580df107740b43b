// Sessions with the server for those who read at the same time. One that breaks is opened again, for as long
// as it takes: whoever reads waits.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "session/session.h"
#include "vm/mover/data_mover.h"

namespace zar {

class ServerLine {
public:
    explicit ServerLine(std::shared_ptr<SessionObject> session) : session_(std::move(session)) {}
    ~ServerLine();
    ServerLine(const ServerLine&) = delete;
    ServerLine& operator=(const ServerLine&) = delete;

    // Does the work anew when the line broke meanwhile. Answers what it answered.
    Rc with(const std::function<Rc(vmAPISendData&)>& work);

private:
    Rc take(std::unique_ptr<vmAPISendData>& api);

    const std::shared_ptr<SessionObject> session_;
    std::mutex mutex_;  // guards the rest
    std::vector<std::unique_ptr<vmAPISendData>> idle_;
};

}  // namespace zar
