# What the tests of the whole system share. Source it: it starts a system of its own in $dir, beside $tree, the folder
# that its Job backs up, and removes both at the end.
set -euo pipefail
top=$(cd "$(dirname "${BASH_SOURCE[0]}")/../.." && pwd)
build=$(realpath "${BUILD_DIR:-$top/build/dev}") # its programs are linked to from other folders
work=$(mktemp -d "${TMPDIR:-/tmp}/stack.XXXXXX")
dir=$work/system
tree=$work/tree
mkdir -p "$tree" "$dir/etc"

fail() {
    echo "FAILED: $*" >&2
    tail -n 40 "$dir"/log/director.log >&2 || true
    exit 1
}

clean_up() { :; } # what else a test has to undo

finish() {
    local status=$?
    clean_up
    "$top/tests/stack/down" "$dir" || status=1
    # What the sanitizers of a build found, and daemons that ended by a signal
    if grep -lE 'Sanitizer|SUMMARY:|Kaboom!' "$dir"/log/*.out >/dev/null 2>&1; then
        grep -hE -m 60 -A 40 'Sanitizer' "$dir"/log/*.out >&2 || true
        echo "FAILED: a daemon crashed or was found at fault" >&2
        status=1
    fi
    if ((status == 0)) || [[ ! ${KEEP:-} ]]; then rm -rf "$work"; else echo "kept: $work" >&2; fi
    exit $status
}
trap finish EXIT

# Starts the system. What it is to be configured with beyond the usual stands in $dir/etc/more-*.conf by then.
start_system() {
    "$top/tests/stack/up" "$dir" || fail "the system doesn't start"
    source "$dir/env"
    [[ -s $fileset_list ]] || printf '%s\n' "$tree" >"$fileset_list"
}

# Files named by their numbers, of 0, STEP, 2 * STEP ... random bytes.
random_files() { # FOLDER COUNT STEP
    perl -e 'my ($folder, $count, $step) = @ARGV;
        open my $random, "<:raw", "/dev/urandom" or die;
        for (0 .. $count - 1) {
            read $random, my $bytes, $_ * $step;
            open my $file, ">:raw", "$folder/$_" or die;
            print $file $bytes;
            close $file or die;
        }' "$@"
}

console() { "$build/tests/tools/console" "$dir" "$@"; }

# Starts a job and prints its JobId.
start_job() { # COMMAND [ANSWER ...]
    local answer
    answer=$(console "$@") || fail "$1: the director doesn't answer: $answer"
    sed -n 's/^.*Job queued\. JobId=\([0-9]*\).*/\1/p' <<<"$answer" | tail -n 1 | grep . ||
        fail "$1 started no job: $answer"
}

# Waits for a job and prints the letter of its status.
end_of_job() { # JOBID
    console "wait jobid=$1" | sed -n 's/^JobStatus=.*(\(.\))$/\1/p'
}

expect_ok() { # JOBID WHAT
    local status
    status=$(end_of_job "$1")
    [[ $status == T ]] || fail "$2 (JobId $1) ended with '$status'"
}

backup() { # LEVEL [MORE ARGUMENTS]; leaves the JobId in $jobid
    jobid=$(start_job "run job=$job level=$1 ${2:-} yes")
    expect_ok "$jobid" "the $1 backup"
}

# Restores into $restored, a new folder that then holds the tree as it was saved.
restore() { # ARGUMENTS, such as "jobid=7" or "select current"
    restored=$(mktemp -d "$work/restored.XXXXXX")
    local id
    id=$(start_job "restore client=$client where=$restored $1 all done yes")
    expect_ok "$id" "the restore of $1"
}

catalog() { # STATEMENT
    mariadb --no-defaults --socket="$catalog_socket" --user=root "$catalog_db" --batch --raw --skip-column-names -e "$1"
}

# What has changed by now is old to the jobs that begin after this: times of files count in whole seconds, and a client may
# take its clock to be a second behind the director's.
let_changes_age() {
    local second
    second=$(date +%s)
    until (($(date +%s) > second + 1)); do sleep 0.05; done
}

# Starts a restore of everything that these jobs have saved, with options for a plug-in, and prints its JobId. Without a
# folder everything goes to where it was. $items limits it to those of their files, such as "1,3-4"; $replace is the rule for
# what is there.
start_plugin_restore() { # JOBID[,JOBID ...] OPTIONS [FOLDER]
    local bootstrap
    bootstrap=$(mktemp "$work/bootstrap.XXXXXX")
    catalog "SELECT CONCAT('Storage=\"$storage\"\nVolume=\"', VolumeName, '\"\nMediaType=\"', MediaType,
                '\"\nVolSessionId=', VolSessionId, '\nVolSessionTime=', VolSessionTime,
                '\nVolAddr=', (StartFile << 32) + StartBlock, '-', (JobMedia.EndFile << 32) + JobMedia.EndBlock,
                '\nFileIndex=', IF('${items:-}' = '', CONCAT(FirstIndex, '-', LastIndex), '${items:-}'))
        FROM JobMedia JOIN Job USING (JobId) JOIN Media USING (MediaId) WHERE JobId IN ($1) ORDER BY JobMediaId" >"$bootstrap"
    start_job "run job=Restore client=$client restoreclient=$client storage=$storage bootstrap=$bootstrap where=\"${3:-}\" pluginoptions=\"$2\" ${replace:+replace=$replace} yes"
}

# Asks the file daemon for the management console: see src/tools/ask_client.cc.
ask_client() { "$build/tests/tools/ask_client" "$dir" "$@"; }

# One line for each entry of a folder: all that a restore has to bring back. Times count in whole seconds, those of links
# not at all, and links of one file show its first name.
entries() { # FOLDER
    (
        cd "$1"
        find . ! -type s -printf '%y%i\t%P\t%m\t%U:%G\t%Ts\t%l\0' | tr '\n\0' '\1\n' | sort -t $'\t' -k 2 |
            awk -F '\t' 'BEGIN { OFS = "\t" } {
                if (!($1 in first)) first[$1] = $2
                kind = substr($1, 1, 1)
                $1 = kind "\t" first[$1]
                if (kind == "l") $5 = ""
                print }'
        find . -type f -print0 | sort -z | xargs -0r sha1sum
    )
}

expect_same() { # LIST FOLDER WHAT: the folder holds what `entries` once said
    entries "$2" >"$work/now"
    diff "$1" "$work/now" >"$work/differences" || { head -n 30 "$work/differences" >&2; fail "$3 differs"; }
}

declare -A program=([director]=duvezederevu [client]=zazodevodovi [storage]=dozuzedevice)

kill_daemon() { # NAME
    local pid
    pid=$(<"$dir/$1.pid")
    kill -KILL "$pid"
    wait_until 60 "the end of the $1" test ! -e "/proc/$pid"
}

start_daemon() { # NAME [OPTION ...], after it was killed
    local config=$1_config settings=STACK_ENV_$1
    (cd "$dir/bin" || exit 1
        umask 026 # as daemon_start has it
        setsid env ${!settings:-} "./${program[$1]}" -f "${@:2}" -c "${!config:-$dir/etc/$1.conf}" >>"$dir/log/$1.out" 2>&1 </dev/null &
        echo $! >"$dir/$1.pid")
    local port=$1_port
    for ((i = 0; i < 1200; i++)); do
        (exec 8<>"/dev/tcp/127.0.0.1/${!port}") 2>/dev/null && return
        sleep 0.05
    done
    fail "the $1 doesn't start again"
}

# Waits until a condition holds.
wait_until() { # SECONDS WHAT COMMAND ...
    local seconds=$1 what=$2
    shift 2
    for ((i = 0; i < seconds * 10; i++)); do
        "$@" >/dev/null 2>&1 && return
        sleep 0.1
    done
    fail "$what: not within $seconds s"
}
