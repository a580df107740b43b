// libvirt's documents, which keep all that we don't know when we change them.
//
//     XmlTree machine(text);
//     for (XmlNode disk : machine.root()["devices"].all("disk")) …
#pragma once

#include <libxml/parser.h>
#include <libxml/tree.h>

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vm/host/libvirt/libvirt.h"

namespace zar {

// An element, or none: then all of it is empty.
class XmlNode {
public:
    XmlNode(xmlNode* node = nullptr) : node_(node) {}
    explicit operator bool() const { return node_; }

    std::string_view name() const;
    std::string text() const;
    std::string get(const char* attribute) const;  // empty when it is not there
    std::vector<std::pair<std::string_view, std::string>> attributes() const;
    XmlNode operator[](std::string_view element) const;  // the first one
    std::vector<XmlNode> all(std::string_view element = {}) const;

    std::string copy() const;  // with all that is in it, as a document

    XmlNode& set(const char* attribute, const std::string& value);
    XmlNode& setText(const std::string& value);
    XmlNode made(const char* element);  // the first one, or a new one
    XmlNode add(const char* element);
    void add(const XmlNode& other);  // a copy, with all that is in it
    void remove(const char* attribute);
    void remove();  // with all that is in it, and the blanks before it

private:
    xmlNode* node_;
};

class XmlTree {
public:
    explicit XmlTree(const std::string& text);
    XmlNode root() const;  // none when the text is no document
    std::string text() const;

private:
    std::unique_ptr<xmlDoc, Freed<&xmlFreeDoc>> document_;
};

// What libvirt tells of a machine: as it runs, or as it will be at its next start. Without a root where it
// tells nothing, and for no machine.
XmlTree descriptionOf(virDomain* machine, unsigned which = 0);
inline constexpr unsigned nextStart = VIR_DOMAIN_XML_INACTIVE,
                          withSecrets = VIR_DOMAIN_XML_INACTIVE | VIR_DOMAIN_XML_SECURE;

}  // namespace zar
