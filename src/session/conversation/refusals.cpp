#include "session/conversation/refusals.h"

#include <chrono>
#include <map>
#include <mutex>
#include <string>

#include "base/files/log_file.h"
#include "base/text/format.h"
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

void tellCertificateRefused(std::u16string_view address) {
    if (isNewRefusal("Other clients have left as soon as they had seen this server's certificate.\n"))
        (void)errorLogWrite(
            formatText(u"A client at %s has left as soon as it had seen this server's certificate: it knows "
                       u"another one, or nobody who vouches for this one.\n",
                       address));
}

}  // namespace zar
