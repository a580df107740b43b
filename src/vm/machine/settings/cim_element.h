// Elements of a machine's description: the text of their XML has one line for each, so that descriptions are
// read line by line. All texts are UTF-8 and stand here as they are, without XML's escapes.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zar {

struct CIMElement {
    std::string name;
    std::string value = {};     // an element with a text writes no children
    std::string nsPrefix = {};  // with its colon
    std::vector<std::pair<std::string, std::string>> attributes = {};
    std::vector<CIMElement> children = {};

    std::string toXML() const;  // ends with a line feed
};

}  // namespace zar
