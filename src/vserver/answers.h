// How servers send what clients wait for.
#pragma once

#include <cstddef>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "session/conversation/verb_party.h"

namespace zar {

Rc sendNow(VerbParty& client, const auto& verb) {
    const Rc rc = send(client, verb);
    return rc.ok() ? client.flushVerbs() : rc;
}

// Options and policy sets travel as items, each with its length in front, in as many verbs as they need.
Rc sendItems(ByteView items, auto&& send) {
    constexpr std::size_t most = 32'000;
    while (!items.empty()) {
        std::size_t size = 0;
        while (size < items.size()) {
            const std::size_t item = ByteReader(items.subspan(size)).u16();
            if (item == 0 || (size > 0 && size + item > most)) break;
            size += item;
        }
        if (size == 0 || size > items.size()) return rc::systemError;
        if (const Rc rc = send(items.first(size)); rc.failed()) return rc;
        items = items.subspan(size);
    }
    return {};
}

}  // namespace zar
