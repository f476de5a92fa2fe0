// Puts together the text of a backup script.
#include "plugins/oracle/script_text.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>

#include "plugins/common/daemon.h"
#include "plugins/common/plugin_util.h"
#include "plugins/oracle/namepipe.h"

namespace {

constexpr int MOST_CHANNELS = 255; // that RMAN can have

// One word for the shell, whatever it holds.
std::string quoted(const std::string& value) {
    std::string word = "'";
    for (char character : value) word += character == '\'' ? "'\\''" : std::string(1, character);
    return word + "'";
}

// --- What RMAN has to do ------------------------------------------------------------------------------------------------
// It stands between double quotes, where the script puts in its variables.

std::string channels(int count, const char* level) {
    std::string text;
    for (int i = 0; i < count; i++) {
        text += FormatString("   ALLOCATE CHANNEL CH%d DEVICE TYPE 'sbt_tape'%s;\n", i,
                             level ? "" : " PARMS='ENV=(JOBID=$BACKUP_JOBID)'");
    }
    return text + "   BACKUP\n";
}

// The server counts in each instance from 1, and the pipes of all have one folder.
std::string format(const char* part) {
    return "   FORMAT '" + beginning_of_pieces(part) + "${ORACLE_SID}_%s_%p_%t'\n";
}

std::string release(int count) {
    std::string text;
    for (int i = 0; i < count; i++) text += FormatString("   RELEASE CHANNEL CH%d;\n", i);
    return text;
}

std::string database_section(const Options& options, const char* level) {
    std::string text = channels(options[DATABASE_CHANNELS], level) + "   " + (level ? level : "$BACKUP_TYPE") + "\n";
    if (options.has(SKIP_INACCESSIBLE)) text += "   SKIP INACCESSIBLE\n";
    if (options.has(SKIP_READONLY)) text += "   SKIP READONLY\n";
    if (options.has(SKIP_OFFLINE)) text += "   SKIP OFFLINE\n";
    text += FormatString("   FILESPERSET %d\n", options[DATABASE_FILESPERSET]);
    text += format("database") + "   DATABASE;\n";
    if (options.has(SWITCH_LOG)) text += "   sql 'alter system archive log current';\n";
    return text + release(options[DATABASE_CHANNELS]) + "\n";
}

// Before logs are deleted, also those are saved that RMAN has saved before and may be configured to leave out: that backup may
// be lost.
std::string logs_section(const Options& options, const char* level) {
    return channels(options[LOG_CHANNELS], level) + FormatString("   FILESPERSET %d\n", options[LOG_FILESPERSET]) +
           format("archive") + "   ARCHIVELOG ALL" + (options.has(DELETE_LOGS) ? " FORCE;" : ";") +
           (level ? "\r\n" : "\n") + release(options[LOG_CHANNELS]) + "\n";
}

std::string run_block(const Options& options, const char* level) {
    std::string text = "RUN {\n";
    if (options.has(SAVE_DATABASE)) text += database_section(options, level);
    if (options.has(SAVE_LOGS)) text += logs_section(options, level);
    if (options.has(SAVE_SPFILE) || level)
        text += channels(1, level) + format("spfile") + "   SPFILE;\n" + release(1) + "\n";
    if (options.has(SAVE_CONTROLFILE))
        text += channels(1, level) + format("controlfile") + "   CURRENT CONTROLFILE;\n" + release(1);
    return text + "}\n";
}

// --- The script ---------------------------------------------------------------------------------------------------------

constexpr char LEVELS[] = R"(if [ "$#" != 2 ]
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
export ORACLE_SID ORACLE_HOME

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
)";

// A script that the daemon runs leaves word of its process and, at the end, of its result.
constexpr char BEGINNING[] = "echo $$ >\"$0.state\"\n", END[] = "echo $$ $RSTAT >\"$0.state\"\n";

// Whether the script can hold these values: RMAN takes one line for the login, and the inner shell has the home and the
// instance between single quotes.
bool fits_script(const Conf_Item& item) {
    auto is_control = [](char character) { return static_cast<unsigned char>(character) < ' '; };
    for (const auto& field : Conf_Item::FIELDS) {
        if (std::ranges::any_of(item.*field.text, is_control)) return false;
    }
    return (item.strInsName + item.strOraHomePath).find('\'') == std::string::npos;
}

ScriptError fail(ScriptError error, const std::string& text) {
    PLUGIN_LOG(PL_ERROR, "%s", text.c_str());
    return error;
}

ScriptError find_instance(const std::string& instance, Conf_Item& item) {
    if (!instances().get_ConfItem(instance, item))
        return fail(NO_SUCH_INSTANCE, "GetConfItem failed. InsName=" + instance + ".");
    if (!fits_script(item)) return fail(INVALID_ARGUMENT, "invalid paramter.");
    while (item.strOraHomePath.ends_with('/')) item.strOraHomePath.pop_back();
    return SCRIPT_WRITTEN;
}

// The script, up to its last line. `levels`: what it does with its arguments.
std::string shell_text(const Conf_Item& item, const std::string& base, const std::string& levels,
                       const std::string& commands) {
    std::string text = "CUSER=`id |cut -d\"(\" -f2 | cut -d \")\" -f1`\n";
    text += "ORACLE_HOME=" + quoted(item.strOraHomePath) + "\nexport ORACLE_HOME\n";
    text += "ORACLE_LIB=" + quoted(base + "agents") + "\nexport ORACLE_LIB\n";
    text += "ORACLE_SID=" + quoted(item.strInsName) + "\nexport ORACLE_SID\n";
    text += "ORACLE_USER=" + (item.strOraUser.empty() ? "oracle" : quoted(item.strOraUser)) + "\n\n\n" + levels;
    text += "TARGET_CONNECT_STR=" + quoted(item.strSysUser + "/" + item.strSysPwd) + "\n";
    return text + COMMANDS + commands + RUN_THEM;
}

} // namespace

Options::Options(const std::string& text) {
    int* n = numbers;
    sscanf(text.c_str(), "%d-%d-%d-%d-%d-%d-%d-%d-%d-%d-%d-%d-%d-%d", n, n + 1, n + 2, n + 3, n + 4, n + 5, n + 6,
           n + 7, n + 8, n + 9, n + 10, n + 11, n + 12, n + 13);
}

ScriptError make_script(const std::string& instance, const std::string& prefix, const std::string& option_text,
                        const char* level, std::string& path, std::string& text) {
    const Options options(option_text);
    if (option_text.empty() || !is_plain_name(instance) || !is_plain_name(prefix) ||
        std::max(options[DATABASE_CHANNELS], options[LOG_CHANNELS]) > MOST_CHANNELS)
        return fail(INVALID_ARGUMENT, "invalid paramter.");
    std::string base;
    if (!GetClientBasePath(base)) return fail(NO_BASE_PATH, "GetClientBasePath failed.");
    const std::string data = base + "data", folder = data + "/ora_scripts";
    if (!CreateDir(data)) return fail(NO_DATA_FOLDER, "CreateDir [" + data + "] failed.");
    if (!CreateDir(folder)) return fail(NO_SCRIPT_FOLDER, "CreateDir [" + folder + "] failed.");
    path = folder + "/" + prefix + "_" + instance + "_backup.sh";

    Conf_Item item;
    if (ScriptError error = find_instance(instance, item); error != SCRIPT_WRITTEN) return error;
    text = std::string("#!/bin/sh\n") + (level ? BEGINNING : "") +
           shell_text(item, base, level ? "" : LEVELS, run_block(options, level)) + (level ? END : "") +
           "exit $RSTAT\n";
    return SCRIPT_WRITTEN;
}

std::string beginning_of_pieces(const std::string& part) {
    return "dozuze_" + part + "_";
}

ScriptError make_log_deletion(const std::string& instance, long long seconds, std::string& text) {
    std::string base;
    if (!GetClientBasePath(base)) return fail(NO_BASE_PATH, "GetClientBasePath failed.");
    Conf_Item item;
    if (ScriptError error = find_instance(instance, item); error != SCRIPT_WRITTEN) return error;
    // Counted back from the server's own clock, whatever its time zone.
    text = shell_text(
               item, base, "",
               FormatString("DELETE NOPROMPT ARCHIVELOG ALL COMPLETED BEFORE 'SYSDATE-%lld/86400' BACKED UP 1 TIMES "
                            "TO DEVICE TYPE sbt;\n",
                            seconds)) +
           "exit $RSTAT\n";
    return SCRIPT_WRITTEN;
}

ScriptError write_script(const std::string& path, const std::string& text) {
    if (!ReplaceFile(path, text)) return fail(NOT_WRITTEN, "WriteFile[" + path + "] failed.");
    chmod(path.c_str(), 0700); // it holds a password
    return SCRIPT_WRITTEN;
}
