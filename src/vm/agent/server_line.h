// Sessions with the server for those who read at the same time. One that breaks is opened again: whoever
// reads waits, as long as COMMRESTARTDURATION says. Nothing can end a program that does.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "vm/mover/data_mover.h"

namespace zar {

class SessionObject;

class ServerLine {
public:
    // `node`: another one, which lets this one read; mostly empty.
    ServerLine(std::shared_ptr<SessionObject> session, std::u16string node)
        : session_(std::move(session)), node_(std::move(node)) {}
    ~ServerLine();
    ServerLine(const ServerLine&) = delete;
    ServerLine& operator=(const ServerLine&) = delete;

    // Does the work anew when the line broke meanwhile. Answers what it answered last.
    Rc with(const std::function<Rc(vmAPISendData&)>& work);

private:
    Rc take(std::unique_ptr<vmAPISendData>& api);
    bool isWorthWaiting();

    const std::shared_ptr<SessionObject> session_;
    const std::u16string node_;
    std::mutex mutex_;  // guards the rest
    std::vector<std::unique_ptr<vmAPISendData>> idle_;
    std::optional<std::chrono::steady_clock::time_point> brokenSince_;
};

}  // namespace zar
