// The client API as this process uses it: loaded and set up by its first user, given back by the last.
// The engine holds one.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "base/rc.h"
#include "vm/mover/client_api.h"

namespace zar {

class LoadedClientApi {
public:
    ~LoadedClientApi();

    // rc::libraryMissing, rc::apiTooOld, or why it can't be set up.
    Rc use(const ApiSetUp& setUp);
    void endUse();
    // Null while nobody uses it. Good for who does.
    const ApiFunctions* functions() const { return table_.get(); }

private:
    Rc load(const ApiSetUp& setUp);
    void clear();

    std::mutex mutex_;
    std::unique_ptr<zarApiFunctionTable> table_;
    std::uint32_t users_ = 0;
};

}  // namespace zar
