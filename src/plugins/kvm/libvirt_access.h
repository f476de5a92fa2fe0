// The way to libvirt: connections, and the list of the host's machines.
#pragma once

#include <libvirt/libvirt.h>

#include <memory>
#include <string>

struct LibvirtFree {
    void operator()(virConnect* connection) const { virConnectClose(connection); }
    void operator()(virDomain* domain) const { virDomainFree(domain); }
    void operator()(virDomainSnapshot* snapshot) const { virDomainSnapshotFree(snapshot); }
    void operator()(virStoragePool* pool) const { virStoragePoolFree(pool); }
};
using Connection = std::unique_ptr<virConnect, LibvirtFree>;
using Domain = std::unique_ptr<virDomain, LibvirtFree>;
using DomainSnapshot = std::unique_ptr<virDomainSnapshot, LibvirtFree>;
using StoragePool = std::unique_ptr<virStoragePool, LibvirtFree>;

// What went wrong in this thread's last call of the library.
std::string libvirt_error();

// Whether there is one and it still answers: libvirt may have been started anew. The library's own test only knows of what
// has failed already.
bool is_connected(const Connection& connection);

// To the libvirt of this host for a driver type, which can only be "QEMU"; where it can't be reached, to the one that the settings
// name. One that still answers is kept. False: `error` tells why.
bool connectDriver(const std::string& driver_type, Connection& connection, std::string& error);

// All machines as JSON (settings_json.h).
bool getAllDomainList(std::string& json, const std::string& driver_type);

// The word for one of libvirt's states; "ERROR" for anything else.
const char* state_word(int state);

// Of a machine that libvirt doesn't have any more: it was saved to a file or has moved to another host, and goes on from
// there with the images that it had.
bool has_left_with_memory(const std::string& machine, const std::string& logs = "/var/log/libvirt/qemu/");
