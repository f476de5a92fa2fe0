// The JSON forms of browse_records.h.
#include "plugins/common/target_store.h"
#include "plugins/vmware/browse_records.h"

// One array of what `convert` makes of each record; null when there is none.
template<class Record, class Convert>
static Json::Value to_list(const std::vector<Record>& records, Convert convert) {
    // A default Json::Value is null and the first append turns it into an array, so an empty
    // vector comes out as null. Starting from Json::arrayValue would make it [] and change the
    // text.
    Json::Value list;
    for (const Record& record : records) list.append(convert(record));
    return list;
}

// Copies the values in, nested lists included, because the elements of an initializer_list are
// const and can't be moved out. The order of the pairs doesn't matter, since Json::Value keeps its
// members sorted by name; of two pairs with one name, the last would win.
static Json::Value object(std::initializer_list<std::pair<const char*, Json::Value>> members) {
    Json::Value made(Json::objectValue);
    for (const auto& [name, value] : members) made[name] = value;
    return made;
}

// --- Machines -------------------------------------------------------------------------------------------------------------

static Json::Value machine(const VMInfo& vm) {
    // A machine "web" that is on, with no system text and no disks, becomes
    // {"VMName":"web","VMOSInfo":"","VMState":1,"vtDiskInfo":null}. Pools, hosts and clusters all
    // pass this function to to_list.
    return object({{"VMName", vm.strVMName},
                   {"VMOSInfo", vm.strVMOSInfo},
                   {"VMState", vm.nVMState},
                   {"vtDiskInfo", to_list(vm.vtDiskInfo, [](const VMDISKInfo& disk) {
                        return object({{"type", disk.nType}, {"capInKB", disk.strCapacity}});
                    })}});
}

// Calls itself for the pools inside a pool and ends where vtResPool is empty, as to_list then
// converts nothing. Pool A holding an empty pool B gives
// [{"PoolName":"A","vtResPool":[{"PoolName":"B","vtResPool":null,"vtVM":null}],"vtVM":null}].
static Json::Value recursionVtResPoolToJson(const std::vector<ResPoolInfo>& pools) {
    return to_list(pools, [](const ResPoolInfo& pool) {
        return object({{"PoolName", pool.strPoolName},
                       {"vtVM", to_list(pool.vtVM, machine)},
                       {"vtResPool", recursionVtResPoolToJson(pool.vtResPool)}});
    });
}

static Json::Value host(const HostInfo& host) {
    return object({{"hostIp", host.strHostIp},
                   {"vtHostUuid", to_list(host.vtHostUuid,
                                          [](const UUIDInfo& system) {
                                              // VMState is a text in this list, while machine()
                                              // writes a number under the same name; a reader
                                              // tells them apart by the list they stand in.
                                              return object({{"VMName", system.strHostName},
                                                             {"VMState", system.strUuid}}); // as the console knows them
                                          })},
                   {"vtVM", to_list(host.vtVM, machine)},
                   {"vtResPool", recursionVtResPoolToJson(host.vtResPool)}});
}

static Json::Value cluster(const ClusterInfo& cluster) {
    return object({{"clusterName", cluster.strClusterName},
                   {"vtVM", to_list(cluster.vtVM, machine)},
                   {"vtResPool", recursionVtResPoolToJson(cluster.vtResPool)}});
}

int VMBrowseInfoToJsonString(const VMBrowseInfo* info, std::string& text) {
    try {
        // The whole tree is built and turned into text before the assignment, so an exception on
        // the way leaves `text` untouched. `info` must not be null: it is read without a check,
        // and the catch doesn't cover that.
        text = compact_json(object({{"hostIp", info->strHostIp},
                                    {"apiType", info->strApiType},
                                    {"apiVersion", info->strApiVersion},
                                    {"build", info->strBuild},
                                    {"version", info->strVersion},
                                    {"vtDataCenter", to_list(info->vtDataCenter, [](const DataCenterInfo& datacenter) {
                                         return object({{"dcName", datacenter.strDcName},
                                                        {"vtHost", to_list(datacenter.vtHost, host)},
                                                        {"vtCluster", to_list(datacenter.vtCluster, cluster)}});
                                     })}}));
        return 0;
    } catch (const std::exception& error) {
        PLUGIN_LOG(PL_WARNING, "VMBrowseInfoToJsonString exception %s.", error.what());
        return -1;
    }
}

// The const operator[] gives null for a missing name and adds nothing to the object. A member of
// another type counts as missing: "build":4168 gives an empty text, not "4168". `object` has to be
// an object or null; on an array or a number jsoncpp throws, which the caller's catch turns into
// -1.
static std::string text_member(const Json::Value& object, const char* name) {
    const Json::Value& value = object[name];
    return value.isString() ? value.asString() : "";
}

// Adds to the lists of `info` without clearing them, so pass a fresh VMBrowseInfo. If an exception
// ends the walk, what was read up to then stays in `info` although the answer is -1.
int JsonStringToVMBrowseInfoData(const std::string& text, VMBrowseInfo* info) {
    try {
        Json::Value root;
        if (!parse_json(text, root) || !root.isObject()) return -1;
        info->strHostIp = text_member(root, "hostIp");
        info->strApiType = text_member(root, "apiType");
        info->strApiVersion = text_member(root, "apiVersion");
        info->strBuild = text_member(root, "build");
        info->strVersion = text_member(root, "version");
        // The writer puts null for an empty list, and a loop over null makes no round, so null, []
        // and a missing member all read as no datacenters.
        for (const Json::Value& of_datacenter : root["vtDataCenter"]) {
            DataCenterInfo& datacenter = info->vtDataCenter.emplace_back();
            datacenter.strDcName = text_member(of_datacenter, "dcName");
            // vtCluster and vtHostUuid aren't read, so a machine that the text lists just below a
            // cluster doesn't appear in the result.
            for (const Json::Value& of_host : of_datacenter["vtHost"]) {
                HostInfo& host = datacenter.vtHost.emplace_back();
                host.strHostIp = text_member(of_host, "hostIp");
                for (const Json::Value& of_vm : of_host["vtVM"]) {
                    VMInfo& vm = host.vtVM.emplace_back();
                    vm.strVMName = text_member(of_vm, "VMName");
                    // A missing state, a text or a number too big for int, such as 3000000000,
                    // becomes 0, the same as a machine that is off. Without the isInt test, asInt
                    // would throw on a text and end the whole read.
                    vm.nVMState = of_vm["VMState"].isInt() ? of_vm["VMState"].asInt() : 0;
                }
            }
        }
        return 0;
    } catch (const std::exception& error) {
        PLUGIN_LOG(PL_WARNING, "JsonStringToVMBrowseInfoData exception %s.", error.what());
        return -1;
    }
}

// --- Datastores -----------------------------------------------------------------------------------------------------------

static Json::Value recursionVtDResPoolToJson(const std::vector<DResPoolInfo>& pools) {
    // The name is "poolName" here but "PoolName" for the pools of machines, so the two recursions
    // can't be merged without changing one of the texts.
    return to_list(pools, [](const DResPoolInfo& pool) {
        return object({{"poolName", pool.strPoolName}, {"vtResPool", recursionVtDResPoolToJson(pool.vtResPool)}});
    });
}

int DSListInfoToJsonString(const DSListInfo* info, std::string& text) {
    try {
        text = compact_json(object(
            {{"vtDSDataCenterInfo", to_list(info->vtDSDataCenterInfo, [](const DSDataCenterInfo& datacenter) {
                  return object({{"dcName", datacenter.strDcName},
                                 {"vtDSHostInfo", to_list(datacenter.vtDSHostInfo, [](const DSHostInfo& host) {
                                      return object({{"hostIp", host.strHostIp},
                                                     {"vtDStoreInfo",
                                                      to_list(host.vtDStoreInfo,
                                                              [](const DStoreInfo& datastore) {
                                                                  return object(
                                                                      {{"dsName", datastore.strDsName},
                                                                       {"dsTotalCapacity", datastore.strTotalCapacity},
                                                                       {"dsFreeCapacity", datastore.strFreeCapacity}});
                                                              })},
                                                     {"vtDResPool", recursionVtDResPoolToJson(host.vtDResPool)}});
                                  })}});
              })}}));
        return 0;
    } catch (const std::exception& error) {
        PLUGIN_LOG(PL_WARNING, "DSListInfoToJsonString exception %s.", error.what());
        return -1;
    }
}
