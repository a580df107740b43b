#include "backup/transactions/named_twice.h"

namespace zar {

bool SentNames::isFirst(const baSpec& request, const fileSpec_t& object) {
    const std::u16string name = object.fs.str().append(1, u'\0').append(object.hl).append(object.ll);
    const ByteView bytes(reinterpret_cast<const std::uint8_t*>(name.data()), 2 * name.size());
    const std::lock_guard lock(mutex_);
    Sha1Value key{};
    if (digest_.of({bytes}, key).failed()) return true;
    return sentBy_.try_emplace(key, request.specId).first->second == request.specId;
}

}  // namespace zar
