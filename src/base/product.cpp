#include "base/product.h"

#include <ctime>
#include <iomanip>
#include <sstream>

namespace zar {

std::string buildDate() {
    std::tm built{};
    std::istringstream(__DATE__ " " __TIME__) >> std::get_time(&built, "%b %d %Y %H:%M:%S");
    std::mktime(&built);  // finds the day of the week
    char text[26];
    std::strftime(text, sizeof text, " %a %b %d %H:%M:%S %Y", &built);
    return text;
}

}  // namespace zar
