#include "vm/machine/settings/cim_element.h"

#include "vm/machine/descriptor_text.h"

namespace zar {
namespace {

// Any reader of XML gets back what it was: the engine's own "|0A" for a line's end is not used here.
std::string asXml(std::string_view text) {
    std::string xml;
    for (std::size_t i = 0; i < text.size(); ++i)
        if (text[i] == '\n')
            xml += "&#10;";
        else if (text.substr(i).starts_with("|0A"))
            xml += "&#124;";
        else
            xml += ovfXmlEscape(text.substr(i, 1));
    return xml;
}

}  // namespace

std::string CIMElement::toXML() const {
    const std::string tag = nsPrefix + name;
    std::string out = "<" + tag;
    for (const auto& [attribute, text] : attributes) out += " " + attribute + "=\"" + asXml(text) + "\"";
    out += ">" + asXml(value);
    if (value.empty() && !children.empty()) {
        out += "\n";
        for (const CIMElement& child : children) out += child.toXML();
    }
    return out + "</" + tag + ">\n";
}

}  // namespace zar
