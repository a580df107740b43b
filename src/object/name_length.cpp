#include "object/name_length.h"

#include "object/codes.h"
#include "platform/text/text.h"

namespace zar {

Rc psCheckUtf8NameLength(std::u16string_view name) {
    constexpr std::size_t longest = 255, suffix = 8;
    return toUtf8(name).size() + suffix > longest ? rc::nameTooLongAsUtf8 : Rc();
}

}  // namespace zar
