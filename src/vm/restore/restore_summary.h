// What the server's log says of a machine that comes back: a row when it begins and one when it ends, with
// the facts that administrators look for. A server that can't be told changes nothing of that.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

class SessionObject;

class RestoreSummary {
public:
    enum class Host : bool { ofComputer, folder };
    RestoreSummary(SessionObject& session, std::u16string_view machine, Host host = Host::ofComputer);

    void tellBegin() const;
    void tellEnd(std::uint64_t bytes, Rc result) const;

private:
    bool asFolder() const;  // older servers know nothing of them

    SessionObject& session_;
    const std::u16string machine_;
    const Host host_;
    std::u16string node_, signedOn_;
    const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
};

}  // namespace zar
