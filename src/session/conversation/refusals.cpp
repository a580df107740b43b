#include "session/conversation/refusals.h"

#include <chrono>
#include <map>
#include <mutex>
#include <string>

#include "base/files/log_file.h"
#include "platform/time.h"

namespace zar {

bool isNewRefusal(std::string_view kind) {
    static std::mutex mutex;
    static std::map<std::string, std::chrono::steady_clock::time_point, std::less<>> until;  // by kind
    {
        const std::lock_guard lock(mutex);
        const auto now = theClock().steady();
        const auto known = until.find(kind);
        if (known == until.end() || now >= known->second) {
            until.insert_or_assign(std::string(kind), now + std::chrono::minutes(1));
            return true;
        }
    }
    (void)errorLogWrite(kind);
    return false;
}

}  // namespace zar
