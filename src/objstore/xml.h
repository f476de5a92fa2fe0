// Reads the XML documents of object stores. Elements are found by their names alone, whatever their name space.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct _xmlDoc;
struct _xmlNode;

// An element of a document that is still there. All calls are fine on one that wasn't found.
class XmlElement {
public:
    explicit XmlElement(_xmlNode* node = nullptr) : node_(node) {}
    explicit operator bool() const { return node_ != nullptr; }
    bool is(std::string_view name) const;
    std::string text() const;
    XmlElement child(std::string_view name) const; // the first one
    std::vector<XmlElement> children(std::string_view name) const;
    std::string text_of(std::string_view name) const { return child(name).text(); }

private:
    _xmlNode* node_;
};

class XmlDocument {
public:
    XmlDocument() = default;
    explicit XmlDocument(const std::string& text);
    XmlElement root() const; // none: the text is no document

private:
    struct Free {
        void operator()(_xmlDoc* document) const;
    };
    std::unique_ptr<_xmlDoc, Free> document_;
};

std::string xml_escape(std::string_view text);
