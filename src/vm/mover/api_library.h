// The client API as a part of the program: the functions of client_api.h over sessions of the engine. While
// an object of this class lives, LoadLibraryW finds the library. The engine holds one.
//
// A session is opened like the one that the calling thread names:
//
//     const OpensBeside like(session);
//     rc = api.zarInitEx(&handle, &open, &result);   // its server, node, options and password
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "backup/sending/consumer_dedup.h"
#include "platform/processes/libraries.h"
#include "vm/mover/api_session.h"

namespace zar {

class SessionObject;

class ApiLibrary {
public:
    ApiLibrary();
    ~ApiLibrary();

    Rc open(const ApiSignOn& signOn, std::uint32_t& handle);
    // The caller uses it by one thread at a time. Null for a handle that is none.
    std::shared_ptr<ApiSession> find(std::uint32_t handle);
    Rc close(std::uint32_t handle);
    void closeAll();

private:
    std::mutex mutex_;
    std::map<std::uint32_t, std::shared_ptr<ApiSession>> sessions_;
    std::uint32_t lastHandle_ = 0;
    RunDedup dedup_;
    SealedObjects sealed_;
    LibraryInPlace library_;
};

class OpensBeside {
public:
    explicit OpensBeside(std::shared_ptr<SessionObject> session);
    ~OpensBeside();
    OpensBeside(const OpensBeside&) = delete;
    OpensBeside& operator=(const OpensBeside&) = delete;
};

}  // namespace zar
