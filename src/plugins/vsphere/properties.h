// The property collector: how a client asks a vSphere server what its objects are and hold.
#pragma once

#include "plugins/vsphere/soap.h"

struct DynamicProperty {
    std::string name;
    Element val;
};

struct ObjectContent {
    ManagedObjectReference obj;
    std::vector<DynamicProperty> propSet; // in the server's order

    const Element* property(std::string_view name) const; // null when there is none
};

// What to read of objects of one type.
struct PropertySpec {
    std::string type;
    std::vector<std::string> pathSet;
};

// A way from an object to others: along `path` of objects of `type`, and on from there by the ways named in selectSet.
struct TraversalSpec {
    const char* name;
    const char* type;
    const char* path;
    std::vector<const char*> selectSet;
};

// A PropertyFilterSpec named `element`, which starts from one object. No object is skipped on the way: the type alone
// chooses what is reported.
std::string filter_spec(const char* element, const ManagedObjectReference& start,
                        const std::vector<PropertySpec>& properties, const std::vector<TraversalSpec>& ways = {});

// False after a fault, which the client then holds.
bool RetrieveProperties(SoapClient& client, const ManagedObjectReference& collector, const std::string& filter_spec,
                        std::vector<ObjectContent>& contents);

// The virtual disk of a device list, or null: the device's type decides.
bool is_virtual_disk(const Element& device);
