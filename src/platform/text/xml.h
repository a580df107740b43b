// Small XML documents: elements with attributes, and with elements or a text.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zar {

struct XmlElement {
    std::string name;
    std::vector<std::pair<std::string, std::string>> attributes = {};
    std::vector<XmlElement> elements = {};
    std::string content = {};  // a text, of elements without others

    XmlElement& set(std::string_view attribute, std::string_view value);
    XmlElement& set(std::string_view attribute, std::u16string_view value);
    std::string_view get(std::string_view attribute) const;  // empty when it is not there
    std::u16string getWide(std::string_view attribute) const;
    XmlElement& add(std::string_view element);

    std::string text() const;
};

// Nothing for what is no such document, or one that is nested deeper than any of ours.
std::optional<XmlElement> readXml(std::string_view text);

}  // namespace zar
