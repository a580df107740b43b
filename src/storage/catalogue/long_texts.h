// A catalogue that somebody else has written may have rows whose texts no verb holds.
#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>

#include "storage/catalogue/catalogue.h"

namespace zar {

// False when they are too long together; then each has been cut.
inline bool cutLongTexts(std::initializer_list<ByteView*> texts) {
    std::size_t all = 0;
    for (const ByteView* text : texts) all += text->size();
    if (all <= mostOfTexts) return true;
    for (ByteView* text : texts) *text = text->first(std::min(text->size(), leftOfLongText));
    return false;
}

// Without attributes, clients tell that they can't use the object, and go on with the others.
inline void cutLongTexts(StoredVersion& version) {
    if (!cutLongTexts({&version.name.hl, &version.name.ll, &version.owner, &version.info})) version.info = {};
}

// The version's texts in an answer.
void setTexts(auto& answer, StoredVersion version) {
    cutLongTexts(version);
    answer.hl.setWire(version.name.hl);
    answer.ll.setWire(version.name.ll);
    if constexpr (requires { answer.owner; }) answer.owner.setWire(version.owner);
    answer.objInfo = version.info;
}

}  // namespace zar
