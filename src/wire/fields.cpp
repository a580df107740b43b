/*
 * Turns a text into the bytes of its field. UTF-16 and narrow characters go through cuNameToNet
 * with the text's own wildcard mode, while bytes already in wire form are copied unchanged.
 */
#include "wire/fields.h"

#include "base/codes.h"

namespace zar {

// In the other two forms size_ counts characters still to be converted, so they give an empty
// view.
ByteView TextValue::wire() const {
    return form_ == Form::wire ? ByteView(static_cast<const std::uint8_t*>(data_), size_) : ByteView();
}

Rc TextValue::write(FieldKind kind, std::span<std::uint8_t> room, std::size_t& length,
                    const TextRules& rules) const {
    switch (form_) {
        case Form::wide:
            return cuNameToNet(kind, wildcards, {static_cast<const char16_t*>(data_), size_}, room, length,
                               rules);
        case Form::narrow:
            return cuNameToNet(kind, wildcards, {static_cast<const char*>(data_), size_}, room, length,
                               rules);
        case Form::wire:
            break;
    }
    if (size_ > room.size()) return rc::invalidParameter;
    // A default text has a null data_, which memcpy must not get even for zero bytes.
    if (size_ > 0) std::memcpy(room.data(), data_, size_);
    length = size_;
    return rc::success;
}

}  // namespace zar
