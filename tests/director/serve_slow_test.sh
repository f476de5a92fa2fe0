#!/usr/bin/env bash
# A director at work: its start, reloads by signal, its stop, and the next start.
set -uo pipefail
top=$(cd "$(dirname "$0")/../.." && pwd)
work=$(mktemp -d)
dir=$work/stack
trap '"$top/tests/stack/down" "$dir" 2>/dev/null; rm -rf "$work"' EXIT

failed=0
fail() { printf '%s\n' "$1"; failed=1; }
within() { # SECONDS COMMAND ...: waits until the command succeeds
    for ((i = 0; i < $1 * 20; i++)); do
        "${@:2}" >/dev/null 2>&1 && return 0
        sleep 0.05
    done
    fail "after $1 s still not: ${*:2}"
    return 1
}
console() { timeout 60 "${BUILD_DIR:-$top/build/dev}/tests/tools/console" "$dir" "$@"; }
expect() { # TEXT COMMAND ...: what a console shows
    local shown
    shown=$(console "${@:2}" 2>&1) || fail "console ${*:2}: status $?"
    [[ $shown == *"$1"* ]] || fail "no \"$1\" in the answer to ${*:2}: $shown"
}
shows() { console "$2" 2>&1 | grep -q -- "$1"; }
gone() { ! kill -0 "$1"; }

STACK_DAEMONS=director "$top/tests/stack/up" "$dir" || exit 1
pid=$(<"$dir/director.pid")
port=$(sed -n 's/^director_port=//p' "$dir/env")
config=$dir/etc/director.conf
more=$dir/etc/more-director.conf
start() { # OPTIONS
    (cd "$dir/bin" && exec timeout 60 ./duvezederevu "$@" -c "$config" 2>&1)
}
expect "director Version: 4.0" version
start -t || fail "the test of the configuration: status $?"
second=$(start -f) && fail "a second director runs beside the first: $second"
expect "director Version: 4.0" version

# A signal makes it read its configuration again; one with a fault changes nothing.
cat >"$more" <<'CONF'
Pool { Name = Fresh; Pool Type = Backup }
Job { Name = Nothing; Type = Admin; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard }
CONF
kill -HUP "$pid"
within 60 shows Fresh .pools
expect "| Fresh" "list pools"
cp "$more" "$work/good"
refused() { grep -c "Resetting previous configuration" "$dir/log/director.log"; }
for fault in 'Colour = red' 'Maximum Volumes = 5000000000' 'Label Format = "x' '@none.conf' ''; do # the last has no end
    before=$(refused)
    { cat "$work/good"; printf 'Pool { Name = Faulty; Pool Type = Backup; %s\n' "$fault"; } >"$more"
    kill -HUP "$pid"
    within 60 eval '(($(refused) > before))'
    tail -n 12 "$dir/log/director.log" | grep -q "line [0-9]*, col [0-9]* of file" || fail "no place named for: $fault"
    expect Fresh .pools
done
cp "$work/good" "$more"
for ((i = 0; i < 20; i++)); do kill -HUP "$pid"; done # many signals, consoles and a job at once
for ((i = 0; i < 5; i++)); do console "show pools" "list pools" >/dev/null & done
expect "| Nothing" "run job=Nothing yes" "wait" "list jobs"
wait

# It stops although a console is connected and a job waits for its daemons, says so in the job's log, and leaves what the
# next one needs.
expect "Job queued" "run job=Backup yes"
mkfifo "$work/typed"
console <"$work/typed" >/dev/null 2>&1 &
exec 7>"$work/typed"
within 60 shows "Console connected" "status dir"
kill -TERM "$pid"
within 60 gone "$pid"
exec 7>&-
[[ ! -e $dir/working/duvezederevu.$port.pid ]] || fail "the pid file is still there"
grep -q "Error: The director was stopped" "$dir/log/director.log" || fail "the job that was given up has no error"
[[ ! -s $dir/log/director.out ]] || fail "it ended with: $(<"$dir/log/director.out")"

# The next one goes into the background, and knows the jobs of the last one.
mariadb --no-defaults --socket="$dir/database/socket" --user=root dozuze -e "UPDATE Job SET JobStatus='R'"
start || fail "the start in the background: status $?"
within 60 test -s "$dir/working/duvezederevu.$port.pid"
cp "$dir/working/duvezederevu.$port.pid" "$dir/director.pid"
pid=$(<"$dir/director.pid")
within 60 shows Nothing "status dir"
status=$(mariadb --no-defaults --socket="$dir/database/socket" --user=root dozuze -BNe "SELECT DISTINCT JobStatus FROM Job")
[[ $status == f ]] || fail "a job that the last director left running has the status $status"

# A reload waits for a catalog that doesn't answer, the stop doesn't wait for the reload.
database=$(<"$dir/database/pid")
kill -STOP "$database"
kill -HUP "$pid"
sleep 1
kill -TERM "$pid"
within 20 gone "$pid"
kill -CONT "$database"
exit $failed
