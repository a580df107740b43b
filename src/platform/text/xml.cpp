#include "platform/text/xml.h"

#include <dlfcn.h>
#include <libxml/parser.h>
#include <libxml/tree.h>

#include <algorithm>
#include <memory>
#include <type_traits>

#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::size_t deepest = 32, largest = std::size_t{1} << 30;

// Bytes that form no character of XML stand as the last ones that there are, U+10FF00 and so on.
constexpr unsigned hiddenByte = 0x10FF00;
constexpr std::string_view firstHidden = "\xF4\x8F\xBC\x80";

bool isXmlCharacter(std::string_view bytes) {
    return isValidUtf8(bytes) && bytes < firstHidden && bytes != "\xEF\xBF\xBE" && bytes != "\xEF\xBF\xBF";
}

void appendValue(std::string& out, std::string_view value) {
    constexpr std::string_view marks = "<>&\"\t\n\r";
    while (!value.empty()) {
        const auto first = static_cast<unsigned char>(value[0]);
        const std::string_view one = value.substr(0, first < 0x80   ? 1
                                                     : first < 0xE0 ? 2
                                                     : first < 0xF0 ? 3
                                                                    : 4);
        const bool isMark = marks.find(value[0]) != marks.npos;
        const bool isPlain = !isMark && first >= 0x20 && isXmlCharacter(one);
        if (isPlain)
            out += one;
        else
            out += "&#" + std::to_string(isMark ? first : hiddenByte + first) + ';';
        value.remove_prefix(isPlain ? one.size() : 1);
    }
}

std::string withHiddenBytes(std::string text) {
    const std::string_view start = firstHidden.substr(0, 2);
    for (std::size_t at = 0; (at = text.find(start, at)) != text.npos; ++at) {
        const auto high = static_cast<unsigned char>(text[at + 2]),
                   low = static_cast<unsigned char>(text[at + 3]);
        if (high >= 0xBC) text.replace(at, 4, 1, static_cast<char>((high & 3) << 6 | (low & 0x3F)));
    }
    return text;
}

void append(std::string& out, const XmlElement& element, std::size_t depth) {
    out.append(2 * depth, ' ') += '<' + element.name;
    for (const auto& [name, value] : element.attributes) {
        out += ' ' + name + "=\"";
        appendValue(out, value);
        out += '"';
    }
    if (element.elements.empty()) {
        if (element.content.empty()) {
            out += "/>\n";
            return;
        }
        out += '>';
        appendValue(out, element.content);
        out += "</" + element.name + ">\n";
        return;
    }
    out += ">\n";
    for (const XmlElement& one : element.elements) append(out, one, depth + 1);
    out.append(2 * depth, ' ') += "</" + element.name + ">\n";
}

// Most runs read no such text, and with the four others that it needs this library takes longer to
// load than all the rest of a program.
struct XmlLibrary {
    decltype(&xmlReadMemory) readMemory = nullptr;
    decltype(&xmlDocGetRootElement) getRoot = nullptr;
    decltype(&xmlFreeDoc) freeDocument = nullptr;

    XmlLibrary() {
        constexpr const char* name = LIBXML_VERSION < 21400 ? "libxml2.so.2" : "libxml2.so.16";
        void* const library = dlopen(name, RTLD_NOW | RTLD_LOCAL);
        if (!library) return;
        const auto take = [library](auto& function, const char* of) {
            function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, of));
        };
        take(readMemory, "xmlReadMemory");
        take(getRoot, "xmlDocGetRootElement");
        take(freeDocument, "xmlFreeDoc");
    }
    bool isThere() const { return readMemory && getRoot && freeDocument; }
};

std::string textOf(const xmlChar* text) {
    return text ? reinterpret_cast<const char*>(text) : "";
}

bool take(const xmlNode* node, XmlElement& element, std::size_t depth) {
    if (depth > deepest) return false;
    element.name = textOf(node->name);
    for (const xmlAttr* one = node->properties; one; one = one->next)
        element.set(textOf(one->name),
                    withHiddenBytes(textOf(one->children ? one->children->content : nullptr)));
    for (const xmlNode* child = node->children; child; child = child->next)
        if (child->type == XML_ELEMENT_NODE && !take(child, element.elements.emplace_back(), depth + 1))
            return false;
    if (!element.elements.empty()) return true;
    for (const xmlNode* child = node->children; child; child = child->next)
        if (child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE)
            element.content += textOf(child->content);
    element.content = withHiddenBytes(std::move(element.content));
    return true;
}

}  // namespace

XmlElement& XmlElement::set(std::string_view attribute, std::string_view value) {
    attributes.emplace_back(attribute, value);
    return *this;
}
XmlElement& XmlElement::set(std::string_view attribute, std::u16string_view value) {
    return set(attribute, toUtf8(value));
}

std::string_view XmlElement::get(std::string_view attribute) const {
    const auto found = std::ranges::find(attributes, attribute, &std::pair<std::string, std::string>::first);
    return found == attributes.end() ? std::string_view() : std::string_view(found->second);
}
std::u16string XmlElement::getWide(std::string_view attribute) const {
    return toUtf16(get(attribute));
}

XmlElement& XmlElement::add(std::string_view element) {
    return elements.emplace_back(XmlElement{std::string(element)});
}

std::string XmlElement::text() const {
    std::string out = "<?xml version=\"1.0\"?>\n";
    append(out, *this, 0);
    return out;
}

std::optional<XmlElement> readXml(std::string_view text) {
    static const XmlLibrary library;
    if (text.size() > largest || !library.isThere()) return std::nullopt;
    constexpr int quiet = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
        library.readMemory(text.data(), static_cast<int>(text.size()), nullptr, "UTF-8", quiet),
        library.freeDocument);
    // Ours have no definitions, and those of others could grow without end.
    const xmlNode* const root = document && !document->intSubset ? library.getRoot(document.get()) : nullptr;
    std::optional<XmlElement> element(std::in_place);
    if (!root || !take(root, *element, 0)) element.reset();
    return element;
}

}  // namespace zar
