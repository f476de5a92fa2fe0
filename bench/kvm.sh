#!/usr/bin/env bash
# A running machine's disk of 2 GiB in a Full on the real daemons, against the same file in an ordinary job: each from the
# console's command to its end.
top=$(cd "$(dirname "$0")/.." && pwd)
export BUILD_DIR=${BUILD_DIR:-$top/build/release}
[[ ${KVM_NAMESPACE:-} ]] || cmake --build "$BUILD_DIR" -j "${JOBS:-3}" --target virtual-plugin >&2
source "$top/tests/stack/kvm_functions.sh"
save_machines web01
start_host
start_system
head -c 2G /dev/urandom >"$images/a.raw"
define_machine web01 a.raw
virsh start web01 >/dev/null
printf '%s\n' "$images/a.raw" >"$fileset_list"

# The end of a job is seen to a fifth of a second, so all rounds count, but for the first, which brings the file to memory.
declare -A sum=([Backup]=0 [Machines]=0)
for round in 0 1 2 3 4 5 6 7 8; do
    for job in Backup Machines; do
        start=$(date +%s%N)
        backup Full
        ((round == 0)) || sum[$job]=$((sum[$job] + $(date +%s%N) - start))
        catalog "UPDATE Media SET VolStatus = 'Used'" # the next job takes a new one, and the disk needn't keep up
        rm "$volumes"/*
    done
done
awk -v file="${sum[Backup]}" -v machine="${sum[Machines]}" 'BEGIN {
    printf "%-36s %8.3f   %s\n", "Full of a running machine", file / machine, "speed against its 2 GiB image as an ordinary file" }'
