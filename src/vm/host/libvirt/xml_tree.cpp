/*
 * Wraps libxml2 so that a document can be read and changed through light handles. An XmlTree owns
 * the document; an XmlNode merely points into it and must not outlive it. Reading from an empty
 * node gives empty results, which lets lookups be chained without a test after every step. Texts
 * and attributes come back as copies through taken(), while name() is a view into the tree.
 */
#include "vm/host/libvirt/xml_tree.h"

namespace zar {
namespace {

const xmlChar* chars(const char* text) {
    return reinterpret_cast<const xmlChar*>(text);
}
std::string taken(xmlChar* text) {
    std::string copy = text ? reinterpret_cast<const char*>(text) : "";
    // libxml2 allocated it, so its own function must free it, after the copy is made.
    xmlFree(text);
    return copy;
}

}  // namespace

std::string_view XmlNode::name() const {
    return node_ ? reinterpret_cast<const char*>(node_->name) : "";
}

std::string XmlNode::text() const {
    return node_ ? taken(xmlNodeGetContent(node_)) : "";
}

std::string XmlNode::get(const char* attribute) const {
    return node_ ? taken(xmlGetProp(node_, chars(attribute))) : "";
}

std::vector<std::pair<std::string_view, std::string>> XmlNode::attributes() const {
    std::vector<std::pair<std::string_view, std::string>> found;
    for (xmlAttr* one = node_ ? node_->properties : nullptr; one; one = one->next) {
        const char* const name = reinterpret_cast<const char*>(one->name);
        found.emplace_back(name, get(name));
    }
    return found;
}

XmlNode XmlNode::operator[](std::string_view element) const {
    for (xmlNode* child = node_ ? node_->children : nullptr; child; child = child->next)
        if (child->type == XML_ELEMENT_NODE && XmlNode(child).name() == element) return child;
    return nullptr;
}

std::vector<XmlNode> XmlNode::all(std::string_view element) const {
    std::vector<XmlNode> found;
    for (xmlNode* child = node_ ? node_->children : nullptr; child; child = child->next)
        if (child->type == XML_ELEMENT_NODE && (element.empty() || XmlNode(child).name() == element))
            found.emplace_back(child);
    return found;
}

XmlNode& XmlNode::set(const char* attribute, const std::string& value) {
    xmlSetProp(node_, chars(attribute), chars(value.c_str()));
    return *this;
}

XmlNode& XmlNode::setText(const std::string& value) {
    // xmlNodeSetContent would read & as the start of an entity, so it just clears;
    // xmlNodeAddContent takes the text literally, and R&D stays R&D.
    xmlNodeSetContent(node_, nullptr);
    xmlNodeAddContent(node_, chars(value.c_str()));
    return *this;
}

XmlNode XmlNode::made(const char* element) {
    const XmlNode there = (*this)[element];
    return there ? there : add(element);
}

XmlNode XmlNode::add(const char* element) {
    return xmlNewChild(node_, nullptr, chars(element), nullptr);
}

void XmlNode::add(const XmlNode& other) {
    // A node belongs to one document. The copy is made for this one, so the other may come from
    // another tree.
    if (other) xmlAddChild(node_, xmlDocCopyNode(other.node_, node_->doc, 1));
}

std::string XmlNode::copy() const {
    if (!node_) return "";
    const std::unique_ptr<xmlBuffer, Freed<&xmlBufferFree>> text(xmlBufferCreate());
    xmlNodeDump(text.get(), node_->doc, node_, 0, 0);
    return reinterpret_cast<const char*>(xmlBufferContent(text.get()));
}

void XmlNode::remove(const char* attribute) {
    if (node_) xmlUnsetProp(node_, chars(attribute));
}

void XmlNode::remove() {
    if (!node_) return;
    // The blank text before it would otherwise stay behind as an empty line.
    if (xmlNode* const before = node_->prev; before && xmlIsBlankNode(before)) {
        xmlUnlinkNode(before);
        xmlFreeNode(before);
    }
    xmlUnlinkNode(node_);
    xmlFreeNode(node_);
    // Just this handle is emptied. Copies of it, and handles to what was inside, now point to
    // freed memory.
    node_ = nullptr;
}

// A text that doesn't parse leaves no document and no message on the terminal; root() is then
// empty.
XmlTree::XmlTree(const std::string& text)
    : document_(xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, "UTF-8",
                              XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING)) {}

XmlNode XmlTree::root() const {
    return document_ ? xmlDocGetRootElement(document_.get()) : nullptr;
}

std::string XmlTree::text() const {
    xmlChar* text = nullptr;
    int size = 0;
    if (document_) xmlDocDumpMemory(document_.get(), &text, &size);
    return taken(text);
}

XmlTree descriptionOf(virDomain* machine, unsigned which) {
    const LibvirtText text(machine ? virDomainGetXMLDesc(machine, which) : nullptr);
    return XmlTree(text ? text.get() : "");
}

}  // namespace zar
