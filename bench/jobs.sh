#!/usr/bin/env bash
# What the system adds to small jobs: one on an idle machine, and 500 that are queued as fast as their names allow, which
# is 60 a second. One job has 0.2 s until its first byte is at the storage daemon, and 0.2 s from its last byte to its end
# record: here it has to do it all, report included, within one of them. The director's memory is compared with what it
# may use for the 500.
export BUILD_DIR=$(cd "$(dirname "$0")/.." && pwd)/build/release
source "$(dirname "$0")/../tests/stack/functions.sh"
start_system
echo content >"$tree/file"
backup Full # makes the volume

report() { # NAME RATIO COMPARED_WITH
    printf '%-36s %8.3f   %s\n' "$1" "$2" "$3"
}
ratio() { awk "BEGIN { print ($1) / ($2) }"; }
now() { date +%s.%N; }
ended() { grep -c "Master Server termination status: Backup OK" "$dir/log/director.log" || true; }
wait_for_ends() { # NUMBER
    while (($(ended) < $1)); do
        ((SECONDS < 600)) || fail "only $(ended) of $1 jobs have ended well"
        sleep 0.01
    done
}

jobs=1
best=1e9
run_jobs() { # NUMBER; leaves the shortest time so far in $best
    local commands=() begin time
    for ((i = 0; i < $1; i++)); do commands+=("run job=$job level=Full yes"); done
    begin=$(now)
    console "${commands[@]}" >/dev/null
    wait_for_ends $((jobs += $1))
    time=$(awk "BEGIN { print $(now) - $begin }")
    best=$(awk "BEGIN { print $time < $best ? $time : $best }")
}

for round in {1..10}; do run_jobs 1; done
report "one small job" "$(ratio 0.2 "$best")" "speed against 0.2 s from its command to its report"
best=1e9
for round in 1 2 3; do run_jobs 500; done
report "500 small jobs" "$(ratio 500/60 "$best")" "speed against 60 names a second"
memory=$(awk '/^VmHWM/ { print $2 }' "/proc/$(<"$dir/director.pid")/status")
report "memory of the director, 500 jobs" "$(ratio "$memory" 307200)" "of 300 MB"
