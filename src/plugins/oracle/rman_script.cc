#include "plugins/oracle/rman_script.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>

#include "plugins/common/daemon.h"
#include "plugins/common/plugin_util.h"
#include "plugins/oracle/namepipe.h"
#include "plugins/oracle/store_browse.h"

namespace {

enum Option {
    SAVE_SPFILE,
    SAVE_CONTROLFILE,
    SAVE_DATABASE,
    SAVE_LOGS,
    DELETE_LOGS,
    SWITCH_LOG,
    SKIP_OFFLINE,
    SKIP_READONLY,
    SKIP_INACCESSIBLE,
    DATABASE_CHANNELS,
    LOG_CHANNELS,
    DATABASE_FILESPERSET,
    LOG_FILESPERSET,
    OVERWRITE,
    OPTIONS
};

constexpr int MOST_CHANNELS = 255; // that RMAN can have

struct Options {
    int numbers[OPTIONS] = {};

    explicit Options(const std::string& text) {
        int* n = numbers;
        sscanf(text.c_str(), "%d-%d-%d-%d-%d-%d-%d-%d-%d-%d-%d-%d-%d-%d", n, n + 1, n + 2, n + 3, n + 4, n + 5, n + 6,
               n + 7, n + 8, n + 9, n + 10, n + 11, n + 12, n + 13);
    }
    bool has(Option option) const { return numbers[option] == 1; }
    int operator[](Option option) const { return numbers[option]; }
};

// One word for the shell, whatever it holds.
std::string quoted(const std::string& value) {
    std::string word = "'";
    for (char character : value) word += character == '\'' ? "'\\''" : std::string(1, character);
    return word + "'";
}

// --- What RMAN has to do ------------------------------------------------------------------------------------------------
// It stands between double quotes, where the script puts in BACKUP_TYPE and BACKUP_JOBID.

std::string channels(int count) {
    std::string text;
    for (int i = 0; i < count; i++) {
        text += FormatString("   ALLOCATE CHANNEL CH%d DEVICE TYPE 'sbt_tape' PARMS='ENV=(JOBID=$BACKUP_JOBID)';\n", i);
    }
    return text + "   BACKUP\n";
}

std::string release(int count) {
    std::string text;
    for (int i = 0; i < count; i++) text += FormatString("   RELEASE CHANNEL CH%d;\n", i);
    return text;
}

std::string database_section(const Options& options) {
    std::string text = channels(options[DATABASE_CHANNELS]) + "   $BACKUP_TYPE\n";
    if (options.has(SKIP_INACCESSIBLE)) text += "   SKIP INACCESSIBLE\n";
    if (options.has(SKIP_READONLY)) text += "   SKIP READONLY\n";
    if (options.has(SKIP_OFFLINE)) text += "   SKIP OFFLINE\n";
    text += FormatString("   FILESPERSET %d\n", options[DATABASE_FILESPERSET]);
    text += "   FORMAT 'dozuze_database_%s_%p_%t'\n   DATABASE;\n";
    if (options.has(SWITCH_LOG)) text += "   sql 'alter system archive log current';\n";
    return text + release(options[DATABASE_CHANNELS]) + "\n";
}

std::string logs_section(const Options& options) {
    return channels(options[LOG_CHANNELS]) + FormatString("   FILESPERSET %d\n", options[LOG_FILESPERSET]) +
           "   FORMAT 'dozuze_archive_%s_%p_%t'\n" +
           (options.has(DELETE_LOGS) ? "   ARCHIVELOG ALL DELETE INPUT;\n" : "   ARCHIVELOG ALL;\n") +
           release(options[LOG_CHANNELS]) + "\n";
}

std::string run_block(const Options& options) {
    std::string text = "RUN {\n";
    if (options.has(SAVE_DATABASE)) text += database_section(options);
    if (options.has(SAVE_LOGS)) text += logs_section(options);
    if (options.has(SAVE_SPFILE))
        text += channels(1) + "   FORMAT 'dozuze_spfile_%s_%p_%t'\n   SPFILE;\n" + release(1) + "\n";
    if (options.has(SAVE_CONTROLFILE))
        text += channels(1) + "   FORMAT 'dozuze_controlfile_%s_%p_%t'\n   CURRENT CONTROLFILE;\n" + release(1);
    return text + "}\n";
}

// --- The script ---------------------------------------------------------------------------------------------------------

constexpr char LEVELS[] = R"(

if [ "$#" != 2 ]
then
   echo "Usage: runscripts level jobid"
   exit 1;
fi;

if [ $1 = "F" ]
then
   BACKUP_TYPE="INCREMENTAL LEVEL=0"
elif [ $1 = "D" ]
then
   BACKUP_TYPE="INCREMENTAL LEVEL=1"
elif [ $1 = "I" ]
then
   BACKUP_TYPE="INCREMENTAL LEVEL=1 CUMULATIVE"
else
   BACKUP_TYPE="INCREMENTAL LEVEL=0"
fi

BACKUP_JOBID=$2
)";

// CMD_STR is the text of a second script, which a shell of the Oracle user reads from its standard input: so the login
// stands in no argument. What that shell reads goes between single quotes, and RMAN's input isn't read by it at all. RMAN
// takes the shell's place: one that waited for it would tell of its violent end with the whole command, input included.
constexpr char COMMANDS[] = R"(RMAN=$ORACLE_HOME/bin/rman

if [ ! -f "$ORACLE_HOME/lib/libobk.so" ]
then
   ln -s "$ORACLE_LIB/libobk.so" "$ORACLE_HOME/lib/libobk.so"
echo "ln -s libobk.so"
fi

CMD_STR="
ORACLE_HOME='$ORACLE_HOME'
ORACLE_SID='$ORACLE_SID'
export ORACLE_SID

exec '$RMAN' nocatalog append <<'EOF'
CONNECT TARGET \"$TARGET_CONNECT_STR\"
)";

constexpr char RUN_THEM[] = R"(EOF
"

if [ "$CUSER" = "root" ]
then
   printf '%s\n' "$CMD_STR" | su - "$ORACLE_USER"
   RSTAT=$?
else
   printf '%s\n' "$CMD_STR" | /bin/sh
   RSTAT=$?
fi
exit $RSTAT
)";

std::string script_text(const Conf_Item& item, const std::string& library, const Options& options) {
    return "#!/bin/sh\n"
           "CUSER=`id |cut -d\"(\" -f2 | cut -d \")\" -f1`\n"
           "ORACLE_HOME=" +
           quoted(item.strOraHomePath) +
           "\nexport ORACLE_HOME\n"
           "ORACLE_LIB=" +
           quoted(library) +
           "\nexport ORACLE_LIB\n"
           "ORACLE_SID=" +
           quoted(item.strInsName) +
           "\nexport ORACLE_SID\n"
           "ORACLE_USER=" +
           (item.strOraUser.empty() ? "oracle" : quoted(item.strOraUser)) + "\n" + LEVELS +
           "TARGET_CONNECT_STR=" + quoted(item.strSysUser + "/" + item.strSysPwd) + "\n" + COMMANDS +
           run_block(options) + RUN_THEM;
}

// Whether the script can hold these values: RMAN takes one line for the login, and the inner shell has the home and the
// instance between single quotes.
bool fits_script(const Conf_Item& item) {
    auto is_control = [](char character) { return static_cast<unsigned char>(character) < ' '; };
    for (const auto& field : Conf_Item::FIELDS) {
        if (std::ranges::any_of(item.*field.text, is_control)) return false;
    }
    return (item.strInsName + item.strOraHomePath).find('\'') == std::string::npos;
}

// Whether the script is there and usable. One of an earlier version doesn't hand on the JobId: its pieces would reach no job.
bool is_usable(const std::string& script) {
    std::string text;
    return ReadFile(script, text) && text.find("BACKUP_JOBID") != std::string::npos;
}

ScriptError fail(ScriptError error, const std::string& text) {
    PLUGIN_LOG(PL_ERROR, "%s", text.c_str());
    return error;
}

const char* level_argument(int job_level) {
    return job_level == 'Y' ? " I" : job_level == 'Z' ? " D" : " F";
}

} // namespace

ScriptError CreateBackupScripts(const std::string& instance, const std::string& prefix, const std::string& option_text,
                                int job_level, std::string& command_line, uint32_t jobid) {
    const Options options(option_text);
    if (option_text.empty() || !is_plain_name(instance) || !is_plain_name(prefix) ||
        std::max(options[DATABASE_CHANNELS], options[LOG_CHANNELS]) > MOST_CHANNELS)
        return fail(INVALID_ARGUMENT, "invalid paramter.");
    std::string base;
    if (!GetClientBasePath(base)) return fail(NO_BASE_PATH, "GetClientBasePath failed.");
    const std::string data = base + "data", folder = data + "/ora_scripts";
    if (!CreateDir(data)) return fail(NO_DATA_FOLDER, "CreateDir [" + data + "] failed.");
    if (!CreateDir(folder)) return fail(NO_SCRIPT_FOLDER, "CreateDir [" + folder + "] failed.");

    Conf_Item item;
    if (!instances().get_ConfItem(instance, item))
        return fail(NO_SUCH_INSTANCE, "GetConfItem failed. InsName=" + instance + ".");
    if (!fits_script(item)) return fail(INVALID_ARGUMENT, "invalid paramter.");
    while (item.strOraHomePath.ends_with('/')) item.strOraHomePath.pop_back();

    const std::string script = folder + "/" + prefix + "_" + instance + "_backup.sh";
    const std::string text = script_text(item, base + "agents", options);
    if (options[OVERWRITE] == 0 && is_usable(script)) {
        ReplaceFile(script + ".temp", text);
    } else if (!ReplaceFile(script, text)) {
        return fail(NOT_WRITTEN, "WriteFile[" + script + "] failed.");
    }
    chmod(script.c_str(), 0700); // it holds a password
    command_line = script + level_argument(job_level) + " " + std::to_string(jobid);
    return SCRIPT_WRITTEN;
}

void save_backup_script(const std::string& instance, const std::string& prefix, const std::string& options) {
    std::string command_line;
    CreateBackupScripts(instance, prefix, options, 'F', command_line, 0);
}

std::vector<std::string> build_sh_argc_argv(const std::string& command_line) {
    size_t jobid = command_line.rfind(' '), level = command_line.rfind(' ', jobid - 1);
    return {"/bin/sh", command_line.substr(0, level), command_line.substr(level + 1, jobid - level - 1),
            command_line.substr(jobid + 1)};
}
