#include "base/product.h"

#include <ctime>

namespace zar {

std::string buildDate() {
    std::tm built{};
    strptime(__DATE__ " " __TIME__, "%b %d %Y %H:%M:%S", &built);
    timegm(&built);  // finds the day of the week, and leaves the time zone alone
    char text[26];
    std::strftime(text, sizeof text, " %a %b %d %H:%M:%S %Y", &built);
    return text;
}

}  // namespace zar
