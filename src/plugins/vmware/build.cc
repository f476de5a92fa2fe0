// The newer build: its commands and options are lists of fields with their lengths (parsePluginOption), its messages are short.
// A file set names machines as
//
//     vmware:/@VMWARE/TARGET/MACHINES      TARGET: policy, host and two more fields; MACHINES: one field for each machine
//
// and a restore has the options
//
//     vmware:FIELDS      'S' the same machine or 'N' a new one; 'F', 'I' or 'D', the backup's level; its JobId; policy; host;
//                        user; password; then for a new machine its name, datastore, host, datacenter and, if any, pool
#include "plugins/vsphere/jobs/build.h"

#include "plugins/vmware/browse.h"
#include "plugins/vmware/names_map.h"
#include "plugins/vmware/vm_node.h"

// Supplies what is particular to this build: message texts and switches, the reading of commands
// and options, and the making of machine nodes and sessions. A backup command goes through
// path_of_command, which strips the plug-in's name, and a restore's options through read_options,
// which leaves the splitting to read_fields. The machines go into a map shared by the jobs of one
// parent: start_list enters them under job->run() and job->command, and next_machine takes them
// out under the same pair, so it finds nothing until a start_list has run. load and unload both
// empty that map.
const char build::DATE[] = "2017-11-01", build::VERSION[] = "4168", build::DESCRIPTION[] = "vmware backup agent";
// The two differ in one value, the message type: JOB_ERROR for a backup, JOB_FATAL for a restore.
// The values go by position, so a change to the order of WalkTexts' members must be followed here.
const WalkTexts build::BACKUP = {6, 5, true, true, JOB_ERROR, false};
const WalkTexts build::RESTORE = {6, 5, true, true, JOB_FATAL, false};
const char build::WRONG_ROOT[] = "VMLog: Invalid vmware backup path specified.\n";
const char build::WRONG_RESTORE_ROOT[] = "VMLog: Invalid restore path specified.\n";
const char* const build::OPENING = nullptr;
const char* const build::CLOSING = nullptr;
const char* const build::DISK_LOG = nullptr;
const bool build::STORES_TEXT = false;
const bool build::SAVES_WHOLE_DISKS = false;
const bool build::STORES_SCRUB = true;

// These are printf formats, so the conversions must fit the arguments that the printing code
// passes. A "%1$.0s" takes an argument and prints none of it: taking_snapshot with "web" and
// "snap1" gives "VMLog: Create Snapshot:snap1." Once one conversion has a position, all in that
// text need one. The entries at the end that are null hold no format at all and can't be printed.
const RestoreTexts build::RESTORE_TEXTS = {
    .type = JOB_FATAL,
    .snapshot = "%s_dozuze_re_snap_%d",
    .no_devices = "VMLog: Read VM:%s VMDiskDevice from File=%s failed!\n",
    .no_login = "VMLog: Login VMWare Webservice failed.\n",
    .no_sectors = "VMLog: Read VM:%s Backup Sector Info failed!\n",
    .no_map = "VMLog: Read VM:%s VMDK Files failed.Please Restore Full Backup Before!\n",
    .no_configuration = "VMLog: Restore VM:%s config failed!\n",
    .missing = "VMLog: VM:%s does not exist!\n",
    .missing_new = "VMLog: VM:%s does not exist!\n",
    .running = "VMLog: VM:%s is running! Please power off and try again.\n",
    .running_new = "VMLog: VM:%s is running.\n",
    .exists = "VMLog: VM:%s already exists!\n",
    .no_folder = "VMLog: Make VM:%s path failed.\n",
    .no_registration = "VMLog: Register VM:%s failed.\n",
    .no_removal_of_snapshots = "VMLog: Remove the VM:%s all snapshot failed.\n",
    .no_removal_of_snapshots_new = "VMLog: Remove VM:%s all snapshot failed.\n",
    .no_removal_of_disks = "VMLog: Remove the VM:%s all disk failed.\n",
    .no_removal_of_disks_new = "VMLog: Remove VM:%s all disk failed.\n",
    .no_path = "VMLog: Get the VM:%s vmx file path failed!\n",
    .no_disks = "VMtLog: Add VM:%s Disks failed!\n",
    .map_not_saved = "Save VM:%s VMDK Files failed!\n",
    .no_snapshot = "VMLog: Create VM:%s Snapshot:%s failed.\n",
    .disk_unknown = "VMLog: Find VM:%s Sector Info failed!\n",
    .disk_unknown_again = "VMLog: Find VM:%s Backup Sector Info failed!\n",
    .reading_map = "VMLog: Read VM:%s VMDK Files.\n",
    .registering = "VMLog: Register VM :%s.\n",
    .taking_snapshot = "VMLog: Create Snapshot:%1$.0s%2$s.\n",
    .no_references = "VMLog: Get VM:%s VmxSpec and SnapRef failed.\n",
    .references = "VMLog:%1$.0s%2$.0sVMXSpec=%3$s,SnapRef=%4$s\n",
    .reverting = "VMLog: Revert VM:%s\n",
    .reverting_snapshot = "VMLog: Revert VM Snapshot:%s\n",
    .revert_failed = "VMLog: Revert VM Failed.",
    .reading_sectors = nullptr,
    .uploading = nullptr,
    .adding_disks = nullptr,
    .saving_map = nullptr,
    .reverted = nullptr,
    .removing_snapshot = nullptr,
    .removed_snapshot = nullptr,
};

void build::load() {
    constexpr unsigned STARTUP = 1;
    PLUGIN_LOG(STARTUP, "load vmware backup agent. bdate<%s> bversion<%s> fileversion<%s>.", DATE, VERSION, "18020801");
    initVMNamesMap();
}

// Drops the lists that are left, so that a later load starts with none; names still waiting there
// are lost.
void build::unload() {
    constexpr unsigned SHUTDOWN = 2;
    initVMNamesMap();
    PLUGIN_LOG(SHUTDOWN, "unload vmware backup agent.");
}

// --- Commands and options ------------------------------------------------------------------------------------------------------

static std::string refuse(const char* why) {
    // The text goes in as an argument of "%s", so a percent sign in it would do no harm. The empty
    // result means refusal, which path_of_command can't confuse with a path: one it accepts holds
    // at least a '/'.
    PLUGIN_LOG(PL_ERROR, "%s", why);
    return "";
}

// "vmware:/@VMWARE/T/M" has its first '/' at 7; the 7 characters before it must be "vmware:", and
// "@VMWARE/T/M" is returned, without the leading '/'. "vmware:/@VMWARE" is refused because no
// further '/' follows.
std::string build::path_of_command(vmware_fd_context_t*, const std::string& text) {
    const size_t end = text.find('/');
    if (end == text.npos) return refuse("invalid backup command");
    if (text.substr(0, end) != "vmware:") return refuse("invalid pluginName");
    const std::string path = text.substr(end + 1);
    return path.find('/') == path.npos ? refuse("invalid strcommand") : path;
}

std::vector<std::string> build::read_fields(const std::string& text) {
    std::vector<std::string> fields;
    parsePluginOption(text, fields);
    return fields;
}

std::vector<std::string> build::read_options(const std::string& text) {
    return read_fields(text.compare(0, 7, "vmware:") == 0 ? text.substr(7) : "");
}

// Reads fields[2] to fields[10] without a check, so the caller must have made sure of eleven
// fields; the twelfth, the pool, is optional. Level and target come from job->restore, which has
// to be filled before. fields[6], the password, is left out of the messages on purpose of the
// field list: it must stay out of the job's log.
void build::tell_options(vmware_fd_context_t* job, const std::vector<std::string>& fields) {
    const int level = job->restore.level;
    const char* level_text = level == 'F'   ? "Restore Level Full,"
                             : level == 'I' ? "Restore Level Increment,"
                             : level == 'D' ? "Restore Level Difference,"
                                            : "Restore Level Invalid,";
    JOB_MESSAGE(job->context, JOB_INFO, "VMLog: Restore to %s virtual machine.\n",
                job->restore.target == 'S' ? "original" : "new");
    JOB_MESSAGE(job->context, JOB_INFO, "%s JobId: %s, PolicyName: %s.\n", level_text, fields[2].c_str(),
                fields[3].c_str());
    JOB_MESSAGE(job->context, JOB_INFO, " Restore Esx/VC IP: %s, Login User: %s.\n", fields[4].c_str(),
                fields[5].c_str());
    const std::string pool = fields.size() > 11 ? " New Pool Name: " + fields[11] + "." : "";
    JOB_MESSAGE(job->context, JOB_INFO,
                " Restore New VMName: %s, New Datastore: %s, New HostName: %s, New DC Name: %s.%s\n", fields[7].c_str(),
                fields[8].c_str(), fields[9].c_str(), fields[10].c_str(), pool.c_str());
}

// --- Machines: the jobs of one parent share the list ------------------------------------------------------------------------------

bool build::start_list(vmware_fd_context_t* job, const std::vector<std::string>& machines) {
    if (machines.empty()) {
        JOB_MESSAGE(job->context, JOB_FATAL, "VMLog: No vmware virtual machine selected to backup.\n");
        return false;
    }
    // If another job of the same parent has entered this command's list, that list stays as it is,
    // so names already taken don't come back. The size reported next is that of this command, not
    // the number still left.
    addVMNamesToMap(job->run(), job->command, machines);
    JOB_MESSAGE(job->context, JOB_INFO, "VMLog: Buildling Virtual Machine BackupList.List Size=%d.\n",
                static_cast<int>(machines.size()));
    return true;
}

// Taking a name removes it under the map's lock, so two jobs can't get the same entry. On false
// `name` is unchanged; a name once taken isn't put back if its backup fails.
bool build::next_machine(vmware_fd_context_t* job, std::string& name) {
    return getBackupVMName(job->run(), job->command, name);
}

std::unique_ptr<vmware_node_t> build::new_machine(const char* name, vmware_node_t* parent) {
    return std::make_unique<vm_node_t>(name, parent);
}

std::unique_ptr<CWebSerWrapper> build::new_session() {
    return std::make_unique<CWebSerWrapper>();
}

// The session lives for this one request, so nothing is carried over to the next.
bool build::browse(const std::string& request, std::string& reply) {
    CBrowseSession session;
    return session.AgentBrowse(request, reply);
}
