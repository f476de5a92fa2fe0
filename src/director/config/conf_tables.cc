// The vocabulary of the director's configuration: resource types, the keywords of each, and the words that some values
// are chosen from.
#include "director/config/conf.h"
#include "lib/net/address.h"

// Ties each word of the configuration file to the code and memory that handle it. `resources`
// leads from a resource word to its items, and each item row names the function that stores the
// value, the address it goes to, a code for that function, flags and a default. The rows of all
// resource types point into the one `res_all`, so two parses at once would overwrite each other's
// values; the reload mutex in generation.cc keeps them apart. The word tables turn chosen words
// into short codes, and `level_to_str` goes back from a level to its word. Each table ends in a
// null row, so new rows belong above it.
URES res_all;
// Taken from the object itself, so it follows by itself when a resource structure grows.
int32_t res_all_size = sizeof(res_all);
// First and last type number are both inclusive. generation.cc keeps one list head for each type
// at index type - R_FIRST, R_LAST - R_FIRST + 1 heads in all.
int32_t r_first = R_FIRST;
// A type number above this has no list head: `first_resource` answers null for it, and the loop in
// `free_generation` never reaches it. A new type therefore has to lie within the two bounds.
int32_t r_last = R_LAST;

// Marks an item that has to be given a value. No row joins it with DEFAULT, and the last column of
// such a row is 0, so nothing in the table stands in for a value left out.
static constexpr uint32_t REQUIRED = ITEM_FLAG_REQUIRED;
// Makes the last column count. With this flag a 0 there is a real default, as for a counter's
// `minimum`; without it the 0 only fills the column, as for `tlsenable`, and the table states no
// default at all.
static constexpr uint32_t DEFAULT = ITEM_FLAG_DEFAULT;
// For items that are followed directly by a block of their own and not by an equals sign and a
// value: `include` and `exclude` of a fileset, and `runscript` of a job.
static constexpr uint32_t BLOCK = ITEM_FLAG_NO_EQUALS;

// In seconds, 86400 of them, as the time items hold seconds. The product is a 32-bit number, so a
// default may be at most 24855 days; the longest one here, 1860 * DAY, is 160704000 and fits well.
static constexpr int32_t DAY = 24 * 60 * 60;
// The default column holds numbers, so the two answers of a yes/no item are written as 0 and 1. NO
// together with DEFAULT states the answer openly, which differs from a row that has neither.
static constexpr int32_t NO = 0;
// Must stay 1 and of the same integer type as the other defaults, since it goes into the same
// column as ports and times.
static constexpr int32_t YES = 1;

// clang-format off

RES_ITEM dir_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"messages", store_res, &res_all.res_dir.messages, R_MSGS, 0, 0},
    {"dirport", store_addresses_port, &res_all.res_dir.diraddresses, 0, DEFAULT, 9801},
    {"diraddress", store_addresses_address, &res_all.res_dir.diraddresses, 0, DEFAULT, 9801},
    {"diraddresses", store_addresses, &res_all.res_dir.diraddresses, 0, DEFAULT, 9801},
    {"dirsourceaddress", store_addresses_address, &res_all.res_dir.dirsourceaddress, 0, DEFAULT, 0},
    {"queryfile", store_dir, &res_all.res_dir.queryfile, 0, REQUIRED, 0},
    {"workingdirectory", store_dir, &res_all.res_dir.workingdirectory, 0, REQUIRED, 0},
    {"plugindirectory", store_dir, &res_all.res_dir.plugindirectory, 0, 0, 0},
    {"scriptsdirectory", store_dir, &res_all.res_dir.scriptsdirectory, 0, 0, 0},
    {"piddirectory", store_dir, &res_all.res_dir.piddirectory, 0, REQUIRED, 0},
    {"subsysdirectory", store_dir, &res_all.res_dir.subsysdirectory, 0, 0, 0},
    {"maximumconcurrentjobs", store_pint32, &res_all.res_dir.maximumconcurrentjobs, 0, DEFAULT, 100},
    {"maximumconsoleconnections", store_pint32, &res_all.res_dir.maximumconsoleconnections, 0, DEFAULT, 500},
    {"password", store_password, &res_all.res_dir.password, 0, REQUIRED, 0},
    {"fdconnecttimeout", store_time, &res_all.res_dir.fdconnecttimeout, 0, DEFAULT, 180},
    {"sdconnecttimeout", store_time, &res_all.res_dir.sdconnecttimeout, 0, DEFAULT, 1800},
    {"heartbeatinterval", store_time, &res_all.res_dir.heartbeatinterval, 0, DEFAULT, 60},
    {"tlsauthenticate", store_bool, &res_all.res_dir.tlsauthenticate, 0, 0, 0},
    {"tlsenable", store_bool, &res_all.res_dir.tlsenable, 0, 0, 0},
    {"tlsrequire", store_bool, &res_all.res_dir.tlsrequire, 0, 0, 0},
    {"tlsverifypeer", store_bool, &res_all.res_dir.tlsverifypeer, 0, DEFAULT, YES},
    {"tlscacertificatefile", store_dir, &res_all.res_dir.tlscacertificatefile, 0, 0, 0},
    {"tlscacertificatedir", store_dir, &res_all.res_dir.tlscacertificatedir, 0, 0, 0},
    {"tlscertificate", store_dir, &res_all.res_dir.tlscertificate, 0, 0, 0},
    {"tlskey", store_dir, &res_all.res_dir.tlskey, 0, 0, 0},
    {"tlsdhfile", store_dir, &res_all.res_dir.tlsdhfile, 0, 0, 0},
    {"tlsallowedcn", store_alist_str, &res_all.res_dir.tlsallowedcn, 0, 0, 0},
    {"statisticsretention", store_time, &res_all.res_dir.statisticsretention, 0, DEFAULT, 1860 * DAY},
    {"verid", store_str, &res_all.res_dir.verid, 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// `fdaddress` and `fdpassword` store to the very fields of `address` and `password`, so they are
// second spellings and not settings of their own; only the first of each pair carries REQUIRED.
// The code R_CATALOG tells `store_res` which type of resource the name refers to. Files are kept
// for 60 days by default (5184000 seconds) and jobs for 180 (15552000).
RES_ITEM cli_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"address", store_str, &res_all.res_client.address, 0, REQUIRED, 0},
    {"fdaddress", store_str, &res_all.res_client.address, 0, 0, 0},
    {"fdport", store_port, &res_all.res_client.fdport, 0, DEFAULT, 9802},
    {"password", store_password, &res_all.res_client.password, 0, REQUIRED, 0},
    {"fdpassword", store_password, &res_all.res_client.password, 0, 0, 0},
    {"fdstorageaddress", store_str, &res_all.res_client.fdstorageaddress, 0, 0, 0},
    {"catalog", store_res, &res_all.res_client.catalog, R_CATALOG, REQUIRED, 0},
    {"fileretention", store_time, &res_all.res_client.fileretention, 0, DEFAULT, 60 * DAY},
    {"jobretention", store_time, &res_all.res_client.jobretention, 0, DEFAULT, 180 * DAY},
    {"heartbeatinterval", store_time, &res_all.res_client.heartbeatinterval, 0, DEFAULT, 60},
    {"autoprune", store_bool, &res_all.res_client.autoprune, 0, DEFAULT, YES},
    {"sdcallsclient", store_bool, &res_all.res_client.sdcallsclient, 0, DEFAULT, NO},
    {"maximumconcurrentjobs", store_pint32, &res_all.res_client.maximumconcurrentjobs, 0, DEFAULT, 20},
    {"tlsauthenticate", store_bool, &res_all.res_client.tlsauthenticate, 0, 0, 0},
    {"tlsenable", store_bool, &res_all.res_client.tlsenable, 0, 0, 0},
    {"tlsrequire", store_bool, &res_all.res_client.tlsrequire, 0, 0, 0},
    {"tlscacertificatefile", store_dir, &res_all.res_client.tlscacertificatefile, 0, 0, 0},
    {"tlscacertificatedir", store_dir, &res_all.res_client.tlscacertificatedir, 0, 0, 0},
    {"tlscertificate", store_dir, &res_all.res_client.tlscertificate, 0, 0, 0},
    {"tlskey", store_dir, &res_all.res_client.tlskey, 0, 0, 0},
    {"tlsallowedcn", store_alist_str, &res_all.res_client.tlsallowedcn, 0, 0, 0},
    {"maximumbandwidthperjob", store_speed, &res_all.res_client.maximumbandwidthperjob, 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// Here too `sdaddress` and `sdpassword` share their fields with `address` and `password`. `sdport`
// and `sddport` differ by one letter but are two fields: the first defaults to 9103, the second
// has no default. `device` has its own store function and refers to the type R_DEVICE, whose row
// in `resources` has no items.
RES_ITEM store_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"sdport", store_port, &res_all.res_store.sdport, 0, DEFAULT, 9103},
    {"address", store_str, &res_all.res_store.address, 0, REQUIRED, 0},
    {"sdaddress", store_str, &res_all.res_store.address, 0, 0, 0},
    {"password", store_password, &res_all.res_store.password, 0, REQUIRED, 0},
    {"fdstorageaddress", store_str, &res_all.res_store.fdstorageaddress, 0, 0, 0},
    {"sdpassword", store_password, &res_all.res_store.password, 0, 0, 0},
    {"device", store_device, &res_all.res_store.device, R_DEVICE, REQUIRED, 0},
    {"mediatype", store_strname, &res_all.res_store.mediatype, 0, REQUIRED, 0},
    {"autochanger", store_bool, &res_all.res_store.autochanger, 0, DEFAULT, NO},
    {"enabled", store_bool, &res_all.res_store.enabled, 0, DEFAULT, YES},
    {"allowcompression", store_bool, &res_all.res_store.allowcompression, 0, DEFAULT, YES},
    {"heartbeatinterval", store_time, &res_all.res_store.heartbeatinterval, 0, DEFAULT, 60},
    {"maximumconcurrentjobs", store_pint32, &res_all.res_store.maximumconcurrentjobs, 0, DEFAULT, 20},
    {"maximumconcurrentreadjobs", store_pint32, &res_all.res_store.maximumconcurrentreadjobs, 0, DEFAULT, 20},
    {"sddport", store_port, &res_all.res_store.sddport, 0, 0, 0},
    {"tlsauthenticate", store_bool, &res_all.res_store.tlsauthenticate, 0, 0, 0},
    {"tlsenable", store_bool, &res_all.res_store.tlsenable, 0, 0, 0},
    {"tlsrequire", store_bool, &res_all.res_store.tlsrequire, 0, 0, 0},
    {"tlscacertificatefile", store_dir, &res_all.res_store.tlscacertificatefile, 0, 0, 0},
    {"tlscacertificatedir", store_dir, &res_all.res_store.tlscacertificatedir, 0, 0, 0},
    {"tlscertificate", store_dir, &res_all.res_store.tlscertificate, 0, 0, 0},
    {"tlskey", store_dir, &res_all.res_store.tlskey, 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// `multipleconnections` is accepted and changes nothing: its mask is empty.
RES_ITEM cat_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"address", store_str, &res_all.res_cat.address, 0, 0, 0},
    {"dbaddress", store_str, &res_all.res_cat.address, 0, 0, 0},
    {"dbport", store_port, &res_all.res_cat.dbport, 0, 0, 0},
    {"password", store_str, &res_all.res_cat.password, 0, 0, 0},
    {"dbpassword", store_str, &res_all.res_cat.password, 0, 0, 0},
    {"dbuser", store_str, &res_all.res_cat.dbuser, 0, 0, 0},
    {"user", store_str, &res_all.res_cat.dbuser, 0, 0, 0},
    {"dbname", store_str, &res_all.res_cat.dbname, 0, REQUIRED, 0},
    {"dbdriver", store_str, &res_all.res_cat.dbdriver, 0, 0, 0},
    {"dbsocket", store_str, &res_all.res_cat.dbsocket, 0, 0, 0},
    {"multipleconnections", store_bit, &res_all.res_cat.multipleconnections, 0, 0, 0},
    {"disablebatchinsert", store_bool, &res_all.res_cat.disablebatchinsert, 0, DEFAULT, YES},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// `run` has neither REQUIRED nor DEFAULT, so a schedule that has a name and nothing else still
// meets the demands of this table.
RES_ITEM sch_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"run", store_run, &res_all.res_sch.run, 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// `include` and `exclude` get the address of the whole fileset, not of one field, because
// `store_inc` serves both and fills in more than a single value. Only the code column tells it
// which of them it has met: 0 for `include`, 1 for `exclude`. Swapping the codes would turn the
// meaning of every fileset around.
RES_ITEM fs_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"include", store_inc, &res_all.res_fs, 0, BLOCK, 0},
    {"exclude", store_inc, &res_all.res_fs, 1, BLOCK, 0},
    {"ignorefilesetchanges", store_bool, &res_all.res_fs.ignorefilesetchanges, 0, DEFAULT, NO},
    {"enablevss", store_bool, &res_all.res_fs.enablevss, 0, DEFAULT, YES},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// A pool can refer to other pools: `nextpool`, `recyclepool` and `scratchpool` take one each,
// while `copypool` and `storage` use `store_alist_res` and gather a list. `fileretention` and
// `jobretention` have no default here, unlike the items of the same names in a client, so a pool
// that leaves them out states nothing about them. `volumeretention` does have one, 365 days or
// 31536000 seconds.
RES_ITEM pool_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"pooltype", store_strname, &res_all.res_pool.pooltype, 0, REQUIRED, 0},
    {"labelformat", store_strname, &res_all.res_pool.labelformat, 0, 0, 0},
    {"labeltype", store_label, &res_all.res_pool.labeltype, 0, 0, 0},
    {"cleaningprefix", store_strname, &res_all.res_pool.cleaningprefix, 0, 0, 0},
    {"usecatalog", store_bool, &res_all.res_pool.usecatalog, 0, DEFAULT, YES},
    {"usevolumeonce", store_bool, &res_all.res_pool.usevolumeonce, 0, 0, 0},
    {"purgeoldestvolume", store_bool, &res_all.res_pool.purgeoldestvolume, 0, 0, 0},
    {"actiononpurge", store_actiononpurge, &res_all.res_pool.actiononpurge, 0, 0, 0},
    {"recycleoldestvolume", store_bool, &res_all.res_pool.recycleoldestvolume, 0, 0, 0},
    {"recyclecurrentvolume", store_bool, &res_all.res_pool.recyclecurrentvolume, 0, 0, 0},
    {"maximumvolumes", store_pint32, &res_all.res_pool.maximumvolumes, 0, 0, 0},
    {"maximumvolumejobs", store_pint32, &res_all.res_pool.maximumvolumejobs, 0, 0, 0},
    {"maximumvolumefiles", store_pint32, &res_all.res_pool.maximumvolumefiles, 0, 0, 0},
    {"maximumvolumebytes", store_size64, &res_all.res_pool.maximumvolumebytes, 0, 0, 0},
    {"catalogfiles", store_bool, &res_all.res_pool.catalogfiles, 0, DEFAULT, YES},
    {"volumeretention", store_time, &res_all.res_pool.volumeretention, 0, DEFAULT, 365 * DAY},
    {"volumeuseduration", store_time, &res_all.res_pool.volumeuseduration, 0, 0, 0},
    {"migrationtime", store_time, &res_all.res_pool.migrationtime, 0, 0, 0},
    {"migrationhighbytes", store_size64, &res_all.res_pool.migrationhighbytes, 0, 0, 0},
    {"migrationlowbytes", store_size64, &res_all.res_pool.migrationlowbytes, 0, 0, 0},
    {"nextpool", store_res, &res_all.res_pool.nextpool, R_POOL, 0, 0},
    {"storage", store_alist_res, &res_all.res_pool.storage, R_STORAGE, 0, 0},
    {"autoprune", store_bool, &res_all.res_pool.autoprune, 0, DEFAULT, YES},
    {"recycle", store_bool, &res_all.res_pool.recycle, 0, DEFAULT, YES},
    {"recyclepool", store_res, &res_all.res_pool.recyclepool, R_POOL, 0, 0},
    {"scratchpool", store_res, &res_all.res_pool.scratchpool, R_POOL, 0, 0},
    {"copypool", store_alist_res, &res_all.res_pool.copypool, R_POOL, 0, 0},
    {"catalog", store_res, &res_all.res_pool.catalog, R_CATALOG, 0, 0},
    {"fileretention", store_time, &res_all.res_pool.fileretention, 0, 0, 0},
    {"jobretention", store_time, &res_all.res_pool.jobretention, 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// The bounds matter beyond parsing: on a reload `continue_counters` carries a running value over
// only if it lies from `minimum` to `maximum`, both included. With the defaults that is 0 to
// 2147483647. If a counter stands at 12 and the new file says `maximum` 10, the 12 is not carried
// over. The two items have different store functions, one for any integer and one for positive
// ones.
RES_ITEM counter_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"minimum", store_int32, &res_all.res_counter.minimum, 0, DEFAULT, 0},
    {"maximum", store_pint32, &res_all.res_counter.maximum, 0, DEFAULT, INT32_MAX},
    {"wrapcounter", store_res, &res_all.res_counter.wrapcounter, R_COUNTER, 0, 0},
    {"catalog", store_res, &res_all.res_counter.catalog, R_CATALOG, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// The rows ending in `acl` all pass the same address, the `ACL_lists` of the console, and differ
// only in the code, which picks the list that the names go to. A new list therefore needs a code
// of its own; with a borrowed one its names would end up among those of another list.
RES_ITEM con_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"password", store_password, &res_all.res_con.password, 0, REQUIRED, 0},
    {"jobacl", store_acl, &res_all.res_con.ACL_lists, JOB_ACL, 0, 0},
    {"clientacl", store_acl, &res_all.res_con.ACL_lists, CLIENT_ACL, 0, 0},
    {"storageacl", store_acl, &res_all.res_con.ACL_lists, STORAGE_ACL, 0, 0},
    {"scheduleacl", store_acl, &res_all.res_con.ACL_lists, SCHEDULE_ACL, 0, 0},
    {"runacl", store_acl, &res_all.res_con.ACL_lists, RUN_ACL, 0, 0},
    {"poolacl", store_acl, &res_all.res_con.ACL_lists, POOL_ACL, 0, 0},
    {"commandacl", store_acl, &res_all.res_con.ACL_lists, COMMAND_ACL, 0, 0},
    {"filesetacl", store_acl, &res_all.res_con.ACL_lists, FILESET_ACL, 0, 0},
    {"catalogacl", store_acl, &res_all.res_con.ACL_lists, CATALOG_ACL, 0, 0},
    {"whereacl", store_acl, &res_all.res_con.ACL_lists, WHERE_ACL, 0, 0},
    {"pluginoptionsacl", store_acl, &res_all.res_con.ACL_lists, PLUGIN_OPTIONS_ACL, 0, 0},
    {"tlsauthenticate", store_bool, &res_all.res_con.tlsauthenticate, 0, 0, 0},
    {"tlsenable", store_bool, &res_all.res_con.tlsenable, 0, 0, 0},
    {"tlsrequire", store_bool, &res_all.res_con.tlsrequire, 0, 0, 0},
    {"tlsverifypeer", store_bool, &res_all.res_con.tlsverifypeer, 0, DEFAULT, YES},
    {"tlscacertificatefile", store_dir, &res_all.res_con.tlscacertificatefile, 0, 0, 0},
    {"tlscacertificatedir", store_dir, &res_all.res_con.tlscacertificatedir, 0, 0, 0},
    {"tlscertificate", store_dir, &res_all.res_con.tlscertificate, 0, 0, 0},
    {"tlskey", store_dir, &res_all.res_con.tlskey, 0, 0, 0},
    {"tlsdhfile", store_dir, &res_all.res_con.tlsdhfile, 0, 0, 0},
    {"tlsallowedcn", store_alist_str, &res_all.res_con.tlsallowedcn, 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// A Job's required items may also come from its JobDefs: check_resources asks for them.
RES_ITEM job_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"type", store_jobtype, &res_all.res_job.type, 0, REQUIRED, 0},
    {"agenttype", store_agenttype, &res_all.res_job.agenttype, 0, REQUIRED, 0},
    {"userid", store_pint32, &res_all.res_job.userid, 0, DEFAULT, 0},
    {"CopySame", store_pint32, &res_all.res_job.CopySame, 0, DEFAULT, 0},
    {"RecopyTime", store_pint32, &res_all.res_job.RecopyTime, 0, DEFAULT, 0},
    {"RecopyType", store_pint32, &res_all.res_job.RecopyType, 0, DEFAULT, 0},
    {"level", store_level, &res_all.res_job.level, 0, 0, 0},
    {"messages", store_res, &res_all.res_job.messages, R_MSGS, REQUIRED, 0},
    {"storage", store_alist_res, &res_all.res_job.storage, R_STORAGE, 0, 0},
    {"pool", store_res, &res_all.res_job.pool, R_POOL, REQUIRED, 0},
    {"nextpool", store_res, &res_all.res_job.nextpool, R_POOL, 0, 0},
    {"fullbackuppool", store_res, &res_all.res_job.fullbackuppool, R_POOL, 0, 0},
    {"incrementalbackuppool", store_res, &res_all.res_job.incrementalbackuppool, R_POOL, 0, 0},
    {"differentialbackuppool", store_res, &res_all.res_job.differentialbackuppool, R_POOL, 0, 0},
    {"client", store_res, &res_all.res_job.client, R_CLIENT, REQUIRED, 0},
    {"fileset", store_res, &res_all.res_job.fileset, R_FILESET, REQUIRED, 0},
    {"schedule", store_res, &res_all.res_job.schedule, R_SCHEDULE, 0, 0},
    {"verifyjob", store_res, &res_all.res_job.verifyjob, R_JOB, 0, 0},
    {"jobtoverify", store_res, &res_all.res_job.verifyjob, R_JOB, 0, 0},
    {"jobdefs", store_res, &res_all.res_job.jobdefs, R_JOBDEFS, 0, 0},
    {"run", store_alist_str, &res_all.res_job.run, 0, 0, 0},
    {"where", store_dir, &res_all.res_job.where, 0, 0, 0},
    {"regexwhere", store_str, &res_all.res_job.regexwhere, 0, 0, 0},
    {"stripprefix", store_str, &res_all.res_job.stripprefix, 0, 0, 0},
    {"addprefix", store_str, &res_all.res_job.addprefix, 0, 0, 0},
    {"addsuffix", store_str, &res_all.res_job.addsuffix, 0, 0, 0},
    {"bootstrap", store_dir, &res_all.res_job.bootstrap, 0, 0, 0},
    {"writebootstrap", store_dir, &res_all.res_job.writebootstrap, 0, 0, 0},
    {"writeverifylist", store_dir, &res_all.res_job.writebootstrap, 0, 0, 0},
    {"replace", store_replace, &res_all.res_job.replace, 0, 0, 0},
    {"maximumbandwidth", store_speed, &res_all.res_job.maximumbandwidth, 0, 0, 0},
    {"maxrunschedtime", store_time, &res_all.res_job.maxrunschedtime, 0, 0, 0},
    {"maxruntime", store_time, &res_all.res_job.maxruntime, 0, 0, 0},
    {"fullmaxwaittime", store_time, &res_all.res_job.fullmaxruntime, 0, 0, 0},
    {"incrementalmaxwaittime", store_time, &res_all.res_job.incrementalmaxruntime, 0, 0, 0},
    {"differentialmaxwaittime", store_time, &res_all.res_job.differentialmaxruntime, 0, 0, 0},
    {"fullmaxruntime", store_time, &res_all.res_job.fullmaxruntime, 0, 0, 0},
    {"incrementalmaxruntime", store_time, &res_all.res_job.incrementalmaxruntime, 0, 0, 0},
    {"differentialmaxruntime", store_time, &res_all.res_job.differentialmaxruntime, 0, 0, 0},
    {"maxwaittime", store_time, &res_all.res_job.maxwaittime, 0, 0, 0},
    {"maxstartdelay", store_time, &res_all.res_job.maxstartdelay, 0, 0, 0},
    {"maxfullinterval", store_time, &res_all.res_job.maxfullinterval, 0, 0, 0},
    {"maxdiffinterval", store_time, &res_all.res_job.maxdiffinterval, 0, 0, 0},
    {"prefixlinks", store_bool, &res_all.res_job.prefixlinks, 0, DEFAULT, NO},
    {"prunejobs", store_bool, &res_all.res_job.prunejobs, 0, DEFAULT, NO},
    {"JobRetention", store_time, &res_all.res_job.JobRetention, 0, 0, 0},
    {"prunefiles", store_bool, &res_all.res_job.prunefiles, 0, DEFAULT, NO},
    {"prunevolumes", store_bool, &res_all.res_job.prunevolumes, 0, DEFAULT, NO},
    {"purgemigrationjob", store_bool, &res_all.res_job.purgemigrationjob, 0, DEFAULT, NO},
    {"enabled", store_bool, &res_all.res_job.enabled, 0, DEFAULT, YES},
    {"spoolattributes", store_bool, &res_all.res_job.spoolattributes, 0, DEFAULT, NO},
    {"spooldata", store_bool, &res_all.res_job.spooldata, 0, DEFAULT, NO},
    {"spoolsize", store_size64, &res_all.res_job.spoolsize, 0, 0, 0},
    {"rerunfailedlevels", store_bool, &res_all.res_job.rerunfailedlevels, 0, DEFAULT, NO},
    {"prefermountedvolumes", store_bool, &res_all.res_job.prefermountedvolumes, 0, DEFAULT, YES},
    {"runbeforejob", store_short_runscript, &res_all.res_job.runscript, 0, 0, 0},
    {"runafterjob", store_short_runscript, &res_all.res_job.runscript, 0, 0, 0},
    {"runafterfailedjob", store_short_runscript, &res_all.res_job.runscript, 0, 0, 0},
    {"clientrunbeforejob", store_short_runscript, &res_all.res_job.runscript, 0, 0, 0},
    {"clientrunafterjob", store_short_runscript, &res_all.res_job.runscript, 0, 0, 0},
    {"maximumconcurrentjobs", store_pint32, &res_all.res_job.maximumconcurrentjobs, 0, DEFAULT, 1},
    {"maximumspawnedjobs", store_pint32, &res_all.res_job.maximumspawnedjobs, 0, DEFAULT, 600},
    {"rescheduleonerror", store_bool, &res_all.res_job.rescheduleonerror, 0, DEFAULT, NO},
    {"rescheduleinterval", store_time, &res_all.res_job.rescheduleinterval, 0, DEFAULT, 1800},
    {"rescheduletimes", store_pint32, &res_all.res_job.rescheduletimes, 0, 0, 0},
    {"priority", store_pint32, &res_all.res_job.priority, 0, DEFAULT, 10},
    {"allowmixedpriority", store_bool, &res_all.res_job.allowmixedpriority, 0, DEFAULT, NO},
    {"writepartafterjob", store_bool, &res_all.res_job.writepartafterjob, 0, DEFAULT, YES},
    {"selectionpattern", store_str, &res_all.res_job.selectionpattern, 0, 0, 0},
    {"runscript", store_runscript, &res_all.res_job.runscript, 0, BLOCK, 0},
    {"selectiontype", store_migtype, &res_all.res_job.selectiontype, 0, 0, 0},
    {"accurate", store_bool, &res_all.res_job.accurate, 0, 0, 0},
    {"allowduplicatejobs", store_bool, &res_all.res_job.allowduplicatejobs, 0, DEFAULT, YES},
    {"allowhigherduplicates", store_bool, &res_all.res_job.allowhigherduplicates, 0, DEFAULT, YES},
    {"cancellowerlevelduplicates", store_bool, &res_all.res_job.cancellowerlevelduplicates, 0, DEFAULT, NO},
    {"cancelqueuedduplicates", store_bool, &res_all.res_job.cancelqueuedduplicates, 0, DEFAULT, NO},
    {"cancelrunningduplicates", store_bool, &res_all.res_job.cancelrunningduplicates, 0, DEFAULT, NO},
    {"pluginoptions", store_str, &res_all.res_job.pluginoptions, 0, 0, 0},
    {"base", store_alist_res, &res_all.res_job.base, R_JOB, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

// The last column is the same type number that the item tables use as the code for `store_res`, so
// it must agree with them. `job` and `jobdefs` share `job_items`, and so a change to that table
// affects both. `device` is a known word with a null item table, which whoever walks the items has
// to allow for.
RES_TABLE resources[] = {
    {"director", dir_items, R_DIRECTOR},
    {"client", cli_items, R_CLIENT},
    {"job", job_items, R_JOB},
    {"storage", store_items, R_STORAGE},
    {"catalog", cat_items, R_CATALOG},
    {"schedule", sch_items, R_SCHEDULE},
    {"fileset", fs_items, R_FILESET},
    {"pool", pool_items, R_POOL},
    {"messages", msgs_items, R_MSGS},
    {"counter", counter_items, R_COUNTER},
    {"console", con_items, R_CONSOLE},
    {"jobdefs", job_items, R_JOBDEFS},
    {"device", nullptr, R_DEVICE},
    {nullptr, nullptr, 0},
};

// Gives the bytes that one resource of a type takes. The sizes come from the structures, so a new
// field needs no change here, but a new type needs a case of its own or it is answered with 0.
int resource_size(int type) {
    // All 13 types in `resources` have a case.
    switch (type) {
    case R_DIRECTOR: return sizeof(DIRECTOR);
    case R_CLIENT: return sizeof(CLIENT);
    case R_JOB:
    // Shares the size of a job because both are filled through `job_items`, whose addresses lie in
    // `res_job`.
    case R_JOBDEFS: return sizeof(JOB);
    case R_STORAGE: return sizeof(STORE);
    case R_CATALOG: return sizeof(CAT);
    case R_SCHEDULE: return sizeof(SCHEDULE);
    case R_FILESET: return sizeof(FILESET);
    case R_POOL: return sizeof(POOL);
    case R_MSGS: return sizeof(MSGS);
    case R_COUNTER: return sizeof(COUNTER);
    case R_CONSOLE: return sizeof(CONSOLE);
    // A device has no items beyond the common header, so the bare header is its whole size.
    case R_DEVICE: return sizeof(RES);
    // Zero stands for an unknown type, and a caller has to tell it from a real size before
    // reserving memory with it.
    default: return 0;
    }
}

// --- Words of values ------------------------------------------------------------------------------------------------

const s_jt jobtypes[] = {
    {"backup", 'B'}, {"admin", 'D'}, {"verify", 'V'}, {"restore", 'R'}, {"migrate", 'g'}, {"copy", 'c'}, {nullptr, 0},
};

// The columns are the word, the letter of the level and the letter of the job type it belongs to.
// The same letter means different things in the two columns: 'D' is Differential as a level and
// admin as a type. Case counts as well, as 'S' is Since and 's' is SqlserverFile. Rows that share
// a level letter must also share the word, because `level_to_str` looks at the letter alone. Admin
// and restore jobs have a blank for both word and level.
const s_jl joblevels[] = {
    {"Full", 'F', 'B'},
    {"Base", 'B', 'B'},
    {"Incremental", 'I', 'B'},
    {"Differential", 'D', 'B'},
    {"Since", 'S', 'B'},
    {"VirtualFull", 'f', 'B'},
    {"SqlserverFile", 's', 'B'},
    {"SqlserverLog", 'L', 'B'},
    {"OracleFull", 'X', 'B'},
    {"OracleLevel0", 'Y', 'B'},
    {"OracleLevel1", 'Z', 'B'},
    {"Catalog", 'C', 'V'},
    {"InitCatalog", 'V', 'V'},
    {"VolumeToCatalog", 'O', 'V'},
    {"DiskToCatalog", 'd', 'V'},
    {"Data", 'A', 'V'},
    {"Full", 'F', 'c'},
    {"Incremental", 'I', 'c'},
    {"Differential", 'D', 'c'},
    {"Full", 'F', 'g'},
    {"Incremental", 'I', 'g'},
    {"Differential", 'D', 'g'},
    {" ", ' ', 'D'},
    {" ", ' ', 'R'},
    {nullptr, 0, 0},
};

// These letters are a set apart from those of `jobtypes`: 'B' is sybase here and backup there, so
// a letter means nothing without knowing which table it came from. Within this table each letter
// occurs once, with case telling 'D' (db2) from 'd' (dameng).
const s_jt agenttypes[] = {
    {"file_system", 'F'},
    {"raw_device", 'R'},
    {"dozuze_database", 'A'},
    {"oracle_rman", 'O'},
    {"sql_server", 'S'},
    {"mysql", 'M'},
    {"db2", 'D'},
    {"sybase", 'B'},
    {"exchange", 'E'},
    {"lotus_notes", 'L'},
    {"infomix", 'I'},
    {"virtual_machine", 'v'},
    {"share_point", 'P'},
    {"active_directory", 'C'},
    {"dbmaker", 'K'},
    {"lnetbook", 'N'},
    {"oss", 'U'},
    {"aws", 'Y'},
    {"hyperv", 'H'},
    {"virtual", 'Q'},
    {"virtual", 'X'}, // only names the letter
    {"dameng", 'd'},
    {nullptr, 0},
};

// Uses the same row type as the job types, but with numbers in place of letters. They start at 1,
// which leaves 0 to the closing row, so no word shares its code with the end of the table.
const s_jt migtypes[] = {
    {"smallestvolume", 1},
    {"oldestvolume", 2},
    {"pooloccupancy", 3},
    {"pooltime", 4},
    {"pooluncopiedjobs", 5},
    {"client", 6},
    {"volume", 7},
    {"job", 8},
    {"sqlquery", 9},
    {nullptr, 0},
};

// The code is not always the first letter of the word: 'n' belongs to `never`, and `ifnewer` has
// 'w'.
const s_kw ReplaceOptions[] = {{"always", 'a'}, {"ifnewer", 'w'}, {"ifolder", 'o'}, {"never", 'n'}, {nullptr, 0}};

// clang-format on

const char* level_to_str(int level) {
    // The end is found by the null name, not by the level. The rows for admin and restore have a
    // blank word, which is not null, so the search passes over them properly.
    for (const s_jl* row = joblevels; row->level_name; row++) {
        // The first match wins and the job type is ignored. 'F' stands in three rows, for backup,
        // copy and migrate, but all say Full, so the first gives the right answer for each of
        // them.
        if (row->level == level) return row->level_name;
    }
    // Static, so that the text outlives the call, and one for each thread, so that threads don't
    // write over each other. Two unknown levels in one thread still share it: the second call
    // replaces the text of the first, which shows when both results go into one message. The
    // longest text is one character, a blank, two brackets and a number of up to 11 characters, 15
    // in all, so 30 bytes are ample.
    static thread_local char unknown[30];
    // Shows the level both as a letter and as a number, since an unknown one may not be printable:
    // 113 becomes "q (113)".
    bsnprintf(unknown, sizeof(unknown), "%c (%d)", level, level);
    // The caller must not free the result, whether it comes from here or from the table. This one
    // has to be copied if it is to be kept past the next unknown level or the end of the thread.
    return unknown;
}
