#!/usr/bin/env bash
# What the system adds to small jobs: one on an idle machine, and 500 that are queued as fast as their names allow, which
# is 60 a second. The director's memory is compared with what it may use for them.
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
        ((SECONDS < 300)) || fail "only $(ended) of $1 jobs have ended well"
    done
}

best=1e9
for ((round = 2; round < 12; round++)); do
    begin=$(now)
    console "run job=$job level=Full yes" >/dev/null
    wait_for_ends "$round"
    best=$(awk "BEGIN { t = $(now) - $begin; print t < $best ? t : $best }")
done
report "one small job" "$(ratio 0.4 "$best")" "speed against 0.4 s from its command to its report"

commands=()
for ((i = 0; i < 500; i++)); do commands+=("run job=$job level=Full yes"); done
begin=$(now)
console "${commands[@]}" >/dev/null
wait_for_ends 511
report "500 small jobs" "$(ratio 500/60 "$(now) - $begin")" "speed against 60 names a second"
memory=$(awk '/^VmHWM/ { print $2 }' "/proc/$(<"$dir/director.pid")/status")
report "memory of the director, 500 jobs" "$(ratio "$memory" 307200)" "of 300 MB"
