/*
 * Turns a tree of XmlElement into text and text back into such a tree. Writing is done here by
 * hand, while reading goes through libxml2, which is loaded at the first readXml and kept for the
 * rest of the process. The parsed document is copied into elements of our own, so nothing of the
 * library's memory outlives the call. Text that cannot be read, for whatever reason, gives no
 * element at all.
 */
#include "platform/xml.h"

#include <dlfcn.h>
#include <libxml/parser.h>
#include <libxml/tree.h>

#include <algorithm>
#include <memory>
#include <type_traits>

#include "platform/text.h"

namespace zar {
namespace {

// The root has depth 0, so 33 nested levels pass and the 34th is refused. The size limit,
// 1073741824 bytes, keeps the cast to int in readXml within range.
constexpr std::size_t deepest = 32, largest = std::size_t{1} << 30;

void append(std::string& out, const XmlElement& element, std::size_t depth) {
    out.append(2 * depth, ' ') += '<' + element.name;
    for (const auto& [name, value] : element.attributes) {
        out += ' ' + name + "=\"";
        // A quote becomes &#34; and a line break &#10;, which a parser would otherwise turn into a
        // space. The cast matters: bytes of 128 and more, the parts of UTF-8 characters, would be
        // negative where char is signed and would be escaped one by one.
        for (const char c : value) {
            const bool plain =
                c != '<' && c != '>' && c != '&' && c != '"' && static_cast<unsigned char>(c) >= 32;
            if (plain)
                out += c;
            else
                out += "&#" + std::to_string(static_cast<unsigned char>(c)) + ';';
        }
        out += '"';
    }
    if (element.elements.empty()) {
        out += "/>\n";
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
        // The name follows the headers this was built with, because fields of xmlDoc and xmlNode
        // are read directly and their layout must be that of the loaded library.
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
    // An attribute's value hangs below it as a child node. An empty value has no child, hence the
    // test for null.
    for (const xmlAttr* one = node->properties; one; one = one->next)
        element.set(textOf(one->name),
                    std::string_view(textOf(one->children ? one->children->content : nullptr)));
    for (const xmlNode* child = node->children; child; child = child->next)
        if (child->type == XML_ELEMENT_NODE && !take(child, element.elements.emplace_back(), depth + 1))
            return false;
    // Text counts only in an element without child elements, which drops the indentation between
    // children. Pieces are joined: a<![CDATA[<]]>b gives "a<b".
    if (!element.elements.empty()) return true;
    for (const xmlNode* child = node->children; child; child = child->next)
        if (child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE)
            element.content += textOf(child->content);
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

// A missing attribute and an empty one look the same. The view points into this element, so it
// must not outlive the attribute.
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
    const xmlNode* const root =
        document && !document->intSubset ? library.getRoot(document.get()) : nullptr;
    // The element is filled in place, and a failure deep in the tree resets it, so no caller gets
    // half a tree.
    std::optional<XmlElement> element(std::in_place);
    if (!root || !take(root, *element, 0)) element.reset();
    return element;
}

}  // namespace zar
