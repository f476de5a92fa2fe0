#!/usr/bin/env bash
# What backups out of backups cost on the real daemons: a virtual full and a copy within one storage daemon, against cat of
# the same volume into a new file. All lies in memory.
[[ ! -w /dev/shm ]] || export TMPDIR=/dev/shm
export BUILD_DIR=$(cd "$(dirname "$0")/.." && pwd)/build/release
source "$(dirname "$0")/../tests/stack/functions.sh"
cat >"$dir/etc/more-director.conf" <<'CONF'
Job { Name = Whole; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Pool = First
  Messages = Standard; Accurate = yes }
Job { Name = Copies; Type = Copy; Agent Type = file_system; Client = client; FileSet = Listed; Pool = First; Messages = Standard
  Selection Type = Job; Selection Pattern = none }
Pool { Name = First; Pool Type = Backup; Label Format = "First-"; Storage = storage; Next Pool = Second }
Pool { Name = Second; Pool Type = Backup; Label Format = "Second-"; Storage = storage }
CONF
start_system
head -c 3G /dev/urandom >"$tree/large"
full=$(start_job "run job=Whole yes")
expect_ok "$full" "the Full"
rm "$tree/large"

now() { date +%s.%N; }
measure() { # COMMAND ...; leaves the shortest of the times in $best, each command in turn
    local round i start time
    best=()
    for round in 1 2 3 4 5; do
        for ((i = 1; i <= $#; i++)); do
            start=$(now)
            ${!i}
            time=$(awk "BEGIN { print $(now) - $start }")
            best[i]=$(awk "BEGIN { print ${best[i]:-1e9} < $time ? ${best[i]:-1e9} : $time }")
            rm -f "$work/copy"
            for volume in $(ls "$volumes" | grep Second- || true); do
                console "purge volume=$volume" "delete volume=$volume yes" >/dev/null
                rm "$volumes/$volume"
            done
        done
    done
}
cat_volume() { cat "$volumes"/First-* >"$work/copy"; }
virtual_full() { expect_ok "$(start_job "run job=Whole level=VirtualFull yes")" "the virtual full"; }
copy() { expect_ok "$(start_job "run job=Copies jobid=$full yes")" "the copy"; }
report() { printf '%-36s %8.3f   %s\n' "$1" "$(awk "BEGIN { print $2 }")" "speed against cat of the volume, 3 GiB"; }
measure cat_volume virtual_full copy
report "virtual full" "${best[1]} / ${best[2]}"
report "copy within one daemon" "${best[1]} / ${best[3]}"
