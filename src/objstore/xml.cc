// Reads XML documents by way of libxml2.
#include "objstore/xml.h"

#include <libxml/parser.h>
#include <libxml/tree.h>

// Parses a reply into a libxml2 tree and hands out light views of its nodes, and escapes text for
// XML that is to be written. XmlDocument owns the tree, and root() starts the way down through
// child() and children(). An XmlElement is a bare pointer into that tree, so it must not outlive
// the document. A failed parse or a missing element gives an empty element, on which further calls
// yield empty results, so a chain of lookups needs no checks between.
static bool has_name(const xmlNode* node, std::string_view name) {
    return node->type == XML_ELEMENT_NODE && name == reinterpret_cast<const char*>(node->name);
}

bool XmlElement::is(std::string_view name) const {
    return node_ && has_name(node_, name);
}

std::string XmlElement::text() const {
    std::string result;
    // libxml2 returns a new string with the text of the node and its descendants joined. It
    // belongs to the caller and has to go back through xmlFree.
    if (xmlChar* content = node_ ? xmlNodeGetContent(node_) : nullptr) {
        result = reinterpret_cast<char*>(content);
        xmlFree(content);
    }
    return result;
}

XmlElement XmlElement::child(std::string_view name) const {
    for (xmlNode* node = node_ ? node_->children : nullptr; node; node = node->next) {
        if (has_name(node, name)) return XmlElement(node);
    }
    return XmlElement();
}

std::vector<XmlElement> XmlElement::children(std::string_view name) const {
    std::vector<XmlElement> result;
    for (xmlNode* node = node_ ? node_->children : nullptr; node; node = node->next) {
        if (has_name(node, name)) result.emplace_back(node);
    }
    return result;
}

// Nothing is fetched, whatever the document asks for. No store's reply has a DOCTYPE: its entities could make gigabytes
// out of a few lines as soon as a text is read.
XmlDocument::XmlDocument(const std::string& text)
    : document_(xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, nullptr,
                              XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING)) {
    // Dropping the tree makes root() return an empty element, just as for text that can't be
    // parsed.
    if (document_ && document_->intSubset) document_.reset();
}

XmlElement XmlDocument::root() const {
    return XmlElement(document_ ? xmlDocGetRootElement(document_.get()) : nullptr);
}

void XmlDocument::Free::operator()(xmlDoc* document) const {
    xmlFreeDoc(document);
}

std::string xml_escape(std::string_view text) {
    std::string result;
    for (char character : text) {
        switch (character) {
        case '&': result += "&amp;"; break;
        case '<': result += "&lt;"; break;
        case '>': result += "&gt;"; break;
        case '"': result += "&quot;"; break;
        default:
            // The cast keeps bytes of UTF-8 characters out of this branch: where char is signed
            // they are negative and would count as less than a space. A line feed becomes "&#10;".
            if (static_cast<unsigned char>(character) < ' ') {
                result += "&#" + std::to_string(character) + ";";
            } else {
                result += character;
            }
        }
    }
    return result;
}
