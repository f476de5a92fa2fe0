// Reads and changes libvirt's descriptions of machines.
#include "plugins/kvm/domain_xml.h"

#include <libxml/parser.h>
#include <libxml/xpath.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "plugins/common/daemon.h"

static const xmlChar* xml(const char* text) {
    return reinterpret_cast<const xmlChar*>(text);
}

static std::string take(xmlChar* text) {
    std::string result = text ? reinterpret_cast<const char*>(text) : "";
    xmlFree(text);
    return result;
}

std::string xml_text(const std::string& text) {
    return take(xmlEncodeSpecialChars(nullptr, xml(text.c_str())));
}

static bool has_name(const xmlNode* node, const char* name) {
    return node->type == XML_ELEMENT_NODE && xmlStrEqual(node->name, xml(name));
}

static xmlNode* child(const xmlNode* node, const char* name) {
    xmlNode* each = node ? node->children : nullptr;
    while (each && !has_name(each, name)) each = each->next;
    return each;
}

static std::string attribute(const xmlNode* node, const char* name) {
    return node ? take(xmlGetProp(node, xml(name))) : "";
}

// Characters that mean something in XML are written as such.
static void set_value(xmlNode* node, const std::string& value) {
    if (node->type == XML_ATTRIBUTE_NODE) {
        xmlSetProp(node->parent, node->name, xml(value.c_str()));
    } else {
        xmlNodeSetContent(node, nullptr);
        xmlNodeAddContent(node, xml(value.c_str()));
    }
}

static void remove_node(xmlNode* node) {
    xmlUnlinkNode(node);
    xmlFreeNode(node);
}

static std::vector<xmlNode*> select(xmlDoc* document, const char* expression) {
    std::vector<xmlNode*> nodes;
    if (!document) return nodes;
    xmlXPathContext* context = xmlXPathNewContext(document);
    xmlXPathObject* found = context ? xmlXPathEvalExpression(xml(expression), context) : nullptr;
    if (found && found->nodesetval) {
        for (int i = 0; i < found->nodesetval->nodeNr; i++) nodes.push_back(found->nodesetval->nodeTab[i]);
    }
    xmlXPathFreeObject(found);
    xmlXPathFreeContext(context);
    if (nodes.empty()) PLUGIN_LOG(PL_DEBUG, "no find node:%s", expression);
    return nodes;
}

void DomainXml::Free::operator()(xmlDoc* document) const {
    xmlFreeDoc(document);
}

bool DomainXml::read(const std::string& text) {
    constexpr int options = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    document_.reset(xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, nullptr, options));
    // libvirt writes no DOCTYPE, whose entities could make gigabytes out of a few lines.
    return document_ && !document_->intSubset && xmlDocGetRootElement(document_.get());
}

std::string DomainXml::text() const {
    xmlChar* text = nullptr;
    int length = 0;
    xmlDocDumpMemory(document_.get(), &text, &length);
    return take(text);
}

// --- Disks --------------------------------------------------------------------------------------------------------------

static bool has_names_alone(const xmlNode* of_lower) {
    for (const xmlNode* each = of_lower->children; each; each = each->next) {
        const bool is_name = has_name(each, "source") || has_name(each, "format") || has_name(each, "backingStore");
        if (each->type == XML_ELEMENT_NODE && !(is_name && has_names_alone(each))) return false;
    }
    return true;
}

static Disk read_disk(const xmlNode* node) {
    Disk disk;
    disk.target = attribute(child(node, "target"), "dev");
    disk.format = attribute(child(node, "driver"), "type");
    disk.device = attribute(node, "device");
    disk.type = attribute(node, "type");
    disk.read_only = child(node, "readonly");
    disk.is_shared = child(node, "shareable");
    disk.is_enciphered = child(node, "encryption") || child(child(node, "source"), "encryption");
    const xmlNode* lower = child(node, "backingStore");
    if (lower && !has_names_alone(lower)) lower = nullptr;
    for (; lower; lower = child(lower, "backingStore"))
        disk.lower.push_back({attribute(child(lower, "source"), "file"), attribute(child(lower, "format"), "type")});
    if (disk.format.empty()) disk.format = "raw";
    if (disk.device.empty()) disk.device = "disk";
    const xmlNode* source = child(node, "source");
    for (const char* name : {"file", "dev", "name", "volume", "dir", "protocol", "type"}) {
        if (disk.source.empty()) disk.source = attribute(source, name);
    }
    disk.pool = attribute(source, "pool");
    return disk;
}

std::vector<Disk> DomainXml::disks() const {
    std::vector<Disk> disks;
    constexpr char expression[] = "/domain/devices/disk | /domainsnapshot/domain/devices/disk";
    for (const xmlNode* node : select(document_.get(), expression)) disks.push_back(read_disk(node));
    return disks;
}

bool DomainXml::set_image(const std::string& target, const std::string& source, const std::string& format) {
    for (xmlNode* node : select(document_.get(), "/domain/devices/disk")) {
        xmlNode* of_source = child(node, "source");
        if (attribute(child(node, "target"), "dev") != target || !of_source) continue;
        xmlNode* driver = child(node, "driver");
        if (!driver) driver = xmlNewChild(node, nullptr, xml("driver"), nullptr);
        xmlSetProp(driver, xml("type"), xml(format.c_str()));
        xmlNode* old = child(node, "backingStore");
        while (old && attribute(child(old, "source"), "file") != source) old = child(old, "backingStore");
        xmlNode* lower = child(old, "backingStore");
        Image named;
        const bool is_old = access(attribute(of_source, "file").c_str(), F_OK) != 0; // a Full has merged since then
        const bool is_kept =
            !is_old && child(lower, "source") && read_backing({source, format}, named) && named.path.empty();
        xmlSetProp(of_source, xml("file"), xml(source.c_str()));
        if (is_kept) xmlUnlinkNode(lower);
        while (xmlNode* below = child(node, "backingStore")) remove_node(below);
        if (is_kept) xmlAddChild(node, lower);
        return true;
    }
    return false;
}

void DomainXml::take_passwords(const DomainXml& other, bool shown) {
    std::vector<xmlNode*> from = select(other.document_.get(), "/domain/devices/graphics");
    for (xmlNode* node : select(document_.get(), "/domain/devices/graphics")) {
        const auto same = std::find_if(from.begin(), from.end(), [&](const xmlNode* each) {
            return attribute(each, "type") == attribute(node, "type");
        });
        if (same == from.end()) continue;
        for (const char* name : {"passwd", "passwdValidTo", "connected"}) {
            xmlUnsetProp(node, xml(name));
            if (!xmlHasProp(*same, xml(name)) || (!shown && strcmp(name, "passwd") != 0)) continue;
            xmlSetProp(node, xml(name), xml(shown ? attribute(*same, name).c_str() : ""));
        }
        from.erase(same);
    }
}

// --- Single nodes -------------------------------------------------------------------------------------------------------

bool DomainXml::setXmlNodeValue(const char* expression, const std::string& value) {
    const std::vector<xmlNode*> nodes = select(document_.get(), expression);
    if (nodes.size() > 1) PLUGIN_LOG(PL_ERROR, "node name is not unique");
    if (nodes.size() != 1) return false;
    set_value(nodes[0], value);
    return true;
}

bool DomainXml::getXmlNodeValue(const char* expression, std::string& value) const {
    const std::vector<xmlNode*> nodes = select(document_.get(), expression);
    if (nodes.size() != 1) return false;
    value = take(xmlNodeGetContent(nodes[0]));
    return true;
}

bool DomainXml::setExpNodeValueByBatch(const char* expression, const std::string& prefix) {
    const std::vector<xmlNode*> nodes = select(document_.get(), expression);
    for (xmlNode* node : nodes) set_value(node, prefix + take(xmlNodeGetContent(node)));
    return !nodes.empty();
}

bool DomainXml::deleteXmlNode(const char* expression) {
    const std::vector<xmlNode*> nodes = select(document_.get(), expression);
    for (xmlNode* node : nodes) remove_node(node);
    return !nodes.empty();
}
