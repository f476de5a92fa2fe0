#!/usr/bin/env bash
# A Full and its restore on a virtual tape, against the same ones on a file device, through the real daemons.
# All lies in memory: what is compared is our own work, not a disk's.
[[ ! -w /dev/shm ]] || export TMPDIR=/dev/shm
export BUILD_DIR=$(cd "$(dirname "$0")/.." && pwd)/build/release
source "$(dirname "$0")/../tests/stack/functions.sh"
mkdir -p "$dir/etc" "$work/tape"
cat >"$dir/etc/more-storage.conf" <<CONF
Device { Name = drive; Media Type = Tape; Device Type = vtape; Archive Device = "$work/tape/drive"
  Removable Media = yes; Always Open = no; Automatic Mount = yes; Maximum Concurrent Jobs = 1 }
CONF
start_system
password=$(sed -n 's/^Storage .*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
cat >"$dir/etc/more-director.conf" <<CONF
Storage { Name = drive; Address = 127.0.0.1; SD Port = $storage_port; Password = "$password"; Media Type = Tape; Device = drive }
Pool { Name = Tapes; Pool Type = Backup; Storage = drive; Recycle = no; Auto Prune = no }
Job { Name = ToTape; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Storage = drive
  Pool = Tapes; Messages = Standard }
Job { Name = ToFile; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard }
CONF
console reload >/dev/null
: >"$work/tape/drive" # an empty tape
console "label storage=drive pool=Tapes volume=Tape slot=0 drive=0" >/dev/null
head -c 256M /dev/urandom >"$tree/large"

now() { date +%s.%N; }
timed() { # COMMAND ...; leaves the seconds in $time
    local start
    start=$(now)
    "$@"
    time=$(awk "BEGIN { print $(now) - $start }")
}
run_job() { # NAME
    id=$(start_job "run job=$1 yes")
    expect_ok "$id" "$1"
}
declare -A best
keep() { # NAME; the shortest time of all rounds
    best[$1]=$(awk "BEGIN { print ${best[$1]:-1e9} < $time ? ${best[$1]:-1e9} : $time }")
}
for ((round = 0; round < 4; round++)); do
    for job in ToFile ToTape; do
        timed run_job "$job"
        keep "$job"
        timed restore "jobid=$id"
        keep "restore$job"
        rm -rf "$restored"
    done
done
report() { # NAME RATIO
    printf '%-36s %8.3f   %s\n' "$1" "$(awk "BEGIN { print $2 }")" "speed against a file device, 256 MiB"
}
report "Full on a virtual tape" "${best[ToFile]} / ${best[ToTape]}"
report "restore from a virtual tape" "${best[restoreToFile]} / ${best[restoreToTape]}"
