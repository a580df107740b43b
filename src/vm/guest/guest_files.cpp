#include "vm/guest/guest_files.h"

namespace zar {

bool isPlainGuestName(std::string_view name) {
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

}  // namespace zar
