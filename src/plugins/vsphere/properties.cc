// Queries of properties.h.
#include "plugins/vsphere/properties.h"

// The pointer leads into propSet, so it holds only as long as this object lives and its list isn't
// changed.
const Element* ObjectContent::property(std::string_view name) const {
    for (const DynamicProperty& each : propSet) {
        if (each.name == name) return &each.val;
    }
    return nullptr;
}

std::string filter_spec(const char* element, const ManagedObjectReference& start,
                        const std::vector<PropertySpec>& properties, const std::vector<TraversalSpec>& ways) {
    std::string xml = std::string("<") + element + ">";
    for (const PropertySpec& each : properties) {
        xml += "<propSet>" + xml_element("type", each.type) + xml_flag("all", false);
        for (const std::string& path : each.pathSet) xml += xml_element("pathSet", path);
        xml += "</propSet>";
    }
    // The start object is an object of the filter itself, so it is reported too if its type is
    // among `properties`. GetObjectProperties lives on that.
    xml += "<objectSet>" + xml_reference("obj", start) + xml_flag("skip", false);
    for (const TraversalSpec& way : ways) {
        xml += "<selectSet xsi:type=\"TraversalSpec\">" + xml_element("name", way.name) +
               xml_element("type", way.type) + xml_element("path", way.path) + xml_flag("skip", false);
        // Only the name of the next way stands here, not the way itself. So ways can lead back to
        // themselves or to each other, and a tree of any depth is described by a few of them.
        for (const char* next : way.selectSet) xml += "<selectSet>" + xml_element("name", next) + "</selectSet>";
        xml += "</selectSet>";
    }
    return xml + "</objectSet></" + element + ">";
}

bool RetrieveProperties(SoapClient& client, const ManagedObjectReference& collector, const std::string& filter_spec,
                        std::vector<ObjectContent>& contents) {
    // Cleared before the call, so that after a fault nothing of an earlier query is left.
    contents.clear();
    Element answer;
    if (!client.call("RetrieveProperties", collector, filter_spec, answer)) return false;
    for (Element& returned : answer.children) {
        ObjectContent& content = contents.emplace_back();
        for (Element& each : returned.children) {
            if (each.name == "obj") {
                content.obj = each.as_reference();
            } else if (each.name == "propSet") {
                DynamicProperty property{each.text_of("name"), {}};
                // A property without a value is kept, with an empty element.
                if (const Element* value = each.child("val")) property.val = *value;
                content.propSet.push_back(std::move(property));
            }
        }
    }
    return true;
}

bool is_virtual_disk(const Element& device) {
    return device.type == "VirtualDisk";
}
