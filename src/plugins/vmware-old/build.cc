// The older build: its commands and options are split at '$', and every job saves its whole list; the first machine that fails
// ends the command.
//
//     vmware:/@VMWARE/policy$host$-$-/machine&datacenter&host$...      without a ':' in any name
//     vmware:S or N$level$JobId$policy$host$user$password$new name$datastore$host$datacenter
#include "plugins/vsphere/jobs/build.h"

#include "plugins/vmware-old/session.h"
#include "plugins/vmware-old/vm_node.h"

// Fixed text, not taken from the compiler, so each has to be edited by hand for a new build.
// load() writes DATE and VERSION to the log, which tells afterwards which build was running.
const char build::DATE[] = "2016-05-31", build::VERSION[] = "4165", build::DESCRIPTION[] = "vmware backup online agent";
// Positional values: they follow the order in which WalkTexts declares its fields, so a field
// inserted or moved there changes what these mean without an error. WALK in entry.cc holds the
// same six values.
const WalkTexts build::BACKUP = {6, 5, true, false, JOB_ERROR, false};
// A copy, so backup and restore go by the same values and an edit of BACKUP reaches both.
const WalkTexts build::RESTORE = build::BACKUP;
const char build::WRONG_ROOT[] =
    "VMLog: Invalid backup path specified, must start with '\" PLUGIN_PATH_PREFIX_BASE \"' \n";
const char build::WRONG_RESTORE_ROOT[] = "VMLog: Invalid restore path specified, must start with '/@VMWARE/'\n";
const char* const build::OPENING = "VMLog: pluginIoOpen_Node\n";
const char* const build::CLOSING = "VMLog: pluginIoClose_Node\n";
const char* const build::DISK_LOG = "log/vddk.log";
const bool build::STORES_TEXT = true;
const bool build::SAVES_WHOLE_DISKS = true;
const bool build::STORES_SCRUB = false;

// Most of these are printf formats, so the number, order and kind of the placeholders must fit the
// arguments passed for them: "%s_dozuze_restore_snapeshot_%d" with "vm1" and 7 gives
// "vm1_dozuze_restore_snapeshot_7". Designated initialisers must keep the order of the
// declaration, and a plain pointer left out becomes null. reverting_snapshot is null on purpose
// here and must be tested before it is used as a format. A text ending in _new is an entry of its
// own even where it reads like its partner, so new wording has to go into both.
const RestoreTexts build::RESTORE_TEXTS = {
    .type = JOB_ERROR,
    .snapshot = "%s_dozuze_restore_snapeshot_%d",
    .no_devices = "VMLog: Read the Virtual Machine<%s> VMDiskDevice FileName=%s failed!\n",
    .no_login =
        "VMLog: Login VMWare Webservice failed by username %s.Please check your username and password are correct.\n",
    .no_sectors = "VMLog: Read the Virtual Machine<%s> backup sector information failed!\n",
    .no_map = "VMLog: Read the Virtual Machine<%s> Uuid VMDK vmres File failed.Please Restore Full Backup Before!\n",
    .no_configuration = "VMLog: Upload the Vmx file of the Virtual Machine<%s> failed. Path=%s!\n",
    .missing = "VMLog: The Virtual Machine<%s> to restore no exist!\n",
    .missing_new = "VMLog: The Virtual Machine<%s> to restore does not exist!\n",
    .running = "VMLog: The Virtual Machine<%s> is Power On, Please Power off it and to restore retry!\n",
    .running_new = "VMLog: The Virtual Machine<%s> is Power On, Please Power off it and to restore retry!\n",
    .exists = "VMLog: The Virtual Machine<%s> to restore exist!\n",
    .no_folder = "VMLog: Create of the Virtual Machine<%s> directory failed.\n",
    .no_registration = "VMLog: Register the Virtual Machine<%s> failed. VMXPath=%s.\n",
    .no_removal_of_snapshots = "VMLog: Remove the Virtual Machine<%s> all snapshot failed.\n",
    .no_removal_of_snapshots_new = "VMLog: Remove the Virtual Machine<%s> all snapshot failed.\n",
    .no_removal_of_disks = "VMLog: Remove the Virtual Machine<%s> all disk failed.\n",
    .no_removal_of_disks_new = "VMLog: Remove the Virtual Machine<%s> all disk failed.\n",
    .no_path = "VMLog: Get the Virtual Machine<%s> vmx file path failed!\n",
    .no_disks = "VMtLog: Add the Virtual Machine<%s> need disks failed!\n",
    .map_not_saved = "Save the Virtual Machine<%s> Uuid VMDK vmres File failed!\n",
    .no_snapshot = "VMLog: Create the Virtual Machine<%s> Snapshot:%s failed.\n",
    .disk_unknown = "VMLog: Find the Virtual Machine<%s> sector information failed!\n",
    .disk_unknown_again = "VMLog: Find the Virtual Machine<%s> backup sector information failed!\n",
    .reading_map = "VMLog: Read the Virtual Machine<%s> Uuid VMDK vmres File.\n",
    .registering = "VMLog: Register the Virtual Machine<%s>.\n",
    .taking_snapshot = "VMLog: Create the Virtual Machine<%s> Snapshot:%s.\n",
    .no_references = "VMLog: Get the Virtual Machine<%s> VmxSpec and SnapRef failed.\n",
    .references = "VMLog: VMName=%s,VMSnapname=%s,VMXSpec=%s,SnapRef=%s\n",
    .reverting = "VMLog: Revert the Virtual Machine<%s>,Snapshot:%s\n",
    .reverting_snapshot = nullptr,
    .revert_failed = "VMLog: Revert the Machine Failed.",
    .reading_sectors = "VMLog: Read the Virtual Machine<%s> backup sector information.\n",
    .uploading = "VMLog: Upload the Vmx file of the Virtual Machine<%s>.\n",
    .adding_disks = "VMLog: Add the Virtual Machine<%s> need disks.\n",
    .saving_map = "VMLog: Save the Virtual Machine<%s> Uuid VMDK vmres File.\n",
    .reverted = "VMLog: Revert the Machine OK.",
    .removing_snapshot = "VMLog: Remove the Virtual Machine<%s> Snapshot:%s\n",
    .removed_snapshot = "VMLog: Remove the Virtual Machine<%s> Snapshot:%s OK.\n",
};

void build::load() {
    constexpr unsigned STARTUP = 1;
    PLUGIN_LOG(STARTUP, "load vmware plugin.bdate<%s> bversion<%s>.", DATE, VERSION);
    // When the program's path can't be found, the client's base path stays as it was and isn't
    // overwritten with an empty text.
    std::string base;
    if (GetProgramBasePath(base)) SetClientBasePath(base);
}

void build::unload() {
    constexpr unsigned SHUTDOWN = 2;
    PLUGIN_LOG(SHUTDOWN, "unload vmware plugin.");
}

// --- Commands and options ------------------------------------------------------------------------------------------------------

std::string build::path_of_command(vmware_fd_context_t* job, const std::string& text) {
    const size_t start = text.find(':') + 1; // 0 when there is none
    // The path ends at the next ':' or, when there is none, at the end of the text, since substr
    // cuts an oversized count. "vmware:/@VMWARE/p$h$-$-/vm1" has its first ':' at 6, so start is 7
    // and the path is "/@VMWARE/p$h$-$-/vm1". A ':' in a name would cut the path short there.
    const std::string path = text.substr(start, text.find(':', start) - start);
    // A bare "/@VMWARE/p" is refused although it begins with '/', because start is 0 without a
    // ':'. The caller recognises a refusal by the empty text, which an accepted path can't be.
    if (start != 0 && path.starts_with('/')) return path;
    JOB_MESSAGE(job->context, JOB_ERROR, "Path does not begin with a '/'\n");
    PLUGIN_LOG(PL_ERROR, "Path does not begin with a '/'.");
    return "";
}

// No field may hold a '$' itself: it would count as a separator and move the later fields up by
// one.
std::vector<std::string> build::read_fields(const std::string& text) {
    std::vector<std::string> fields;
    SplitString(text, '$', fields);
    return fields;
}

std::vector<std::string> build::read_options(const std::string& text) {
    // Only the first ':' counts, so later ones stay inside their fields. "vmware:S$F$12" gives
    // "S", "F" and "12"; without a ':' npos + 1 wraps to 0 and the whole text is split.
    return read_fields(text.substr(text.find(':') + 1));
}

// Writes nothing: the options include the password, which must not get into the job's messages.
void build::tell_options(vmware_fd_context_t*, const std::vector<std::string>&) {}

// --- Machines --------------------------------------------------------------------------------------------------------------------

bool build::start_list(vmware_fd_context_t* job, const std::vector<std::string>& machines) {
    JOB_MESSAGE(job->context, JOB_INFO, "VMLog: Buildling Virtual Machine Backup List.\n");
    // Replaces the list, so no name of an earlier command is left. next_machine() uses up this
    // copy, while the caller's own list stays whole.
    job->machines.assign(machines.begin(), machines.end());
    // An empty list counts as a failed item and ends the command here; false tells the caller that
    // there is no machine to go on with.
    if (machines.empty()) {
        JOB_MESSAGE(job->context, JOB_ERROR, "startBackupNode VMNames size=0.\n");
        job->job_end.item_failed();
        job->job_end.end_command(job->context);
        return false;
    }
    JOB_MESSAGE(job->context, JOB_INFO, "VMLog: Buildling Virtual Machine Backup List Size=%d.\n",
                static_cast<int>(machines.size()));
    return true;
}

bool build::next_machine(vmware_fd_context_t* job, std::string& name) {
    // At the end of the list name keeps its old value, so the caller must go by the result and not
    // by the text.
    if (job->machines.empty()) return false;
    // Copied before the pop, which destroys the front element.
    name = job->machines.front();
    job->machines.pop_front();
    return true;
}

// The caller owns the result. parent is a plain pointer back up the tree and must outlive the new
// node.
std::unique_ptr<vmware_node_t> build::new_machine(const char* name, vmware_node_t* parent) {
    return std::make_unique<vm_node_t>(name, parent);
}

// Handed out as the base class. The snapshot removal and logout in ~COlderSession are reached
// through that pointer only as long as the base destructor is virtual.
std::unique_ptr<CWebSerWrapper> build::new_session() {
    return std::make_unique<COlderSession>();
}

bool build::browse(const std::string& request, std::string& reply) {
    // Each request gets a session of its own. It ends with this call, after reply has been filled,
    // and its destructor logs out if a login was made.
    COlderSession session;
    return session.AgentBrowse(request, reply);
}
