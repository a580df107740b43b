#include "vm/machine/settings/cim_element.h"

#include "vm/machine/descriptor_text.h"

namespace zar {
std::string CIMElement::toXML() const {
    const std::string tag = nsPrefix + name;
    std::string out = "<" + tag;
    for (const auto& [attribute, text] : attributes) out += " " + attribute + "=\"" + ovfXmlEscape(text) + "\"";
    out += ">" + ovfXmlEscape(value);
    if (value.empty() && !children.empty()) {
        out += "\n";
        for (const CIMElement& child : children) out += child.toXML();
    }
    return out + "</" + tag + ">\n";
}

}  // namespace zar
