#!/usr/bin/env bash
# A virtual machine's disk of 2 GiB in a Full on the real daemons, from its first read to the job's end, against the same file in
# an ordinary job, from the console's command to its end. The server and its disk library are stand-ins: what the server takes for
# a snapshot isn't counted.
top=$(cd "$(dirname "$0")/.." && pwd)
export BUILD_DIR=${BUILD_DIR:-$top/build/release}
cmake --build "$BUILD_DIR" -j "${JOBS:-3}" --target vmware-plugin dsxfer standin_vddk tool_ask_client >&2
source "$top/tests/stack/functions.sh"
source "$top/tests/stack/vmware_functions.sh"
new_machine guest 1
head -c 2G /dev/urandom >"$(disk_of guest)"
start_vsphere
save_machines guest
start_systems
disk_of guest >"$fileset_list"

declare -A sum=([Backup]=0 [Machines]=0)
for ((round = 0; round <= ${ROUNDS:-5}; round++)); do # the first brings the file to memory
    for job in Backup Machines; do
        [[ $job == Backup ]] || echo 1 >"$vsphere/faults/hold"
        start=$(date +%s%N)
        jobid=$(start_job "run job=$job level=Full yes")
        if [[ $job == Machines ]]; then
            wait_until 300 "the first read" test -e "$vsphere/faults/held"
            start=$(date +%s%N)
            rm "$vsphere/faults/held"
        fi
        expect_ok "$jobid" "the backup"
        ((round == 0)) || sum[$job]=$((sum[$job] + $(date +%s%N) - start))
        catalog "UPDATE Media SET VolStatus = 'Used'" # the next job takes a new one, and the disk needn't keep up
        rm -f "$volumes"/* "$vsphere/states"/*
    done
done
awk -v file="${sum[Backup]}" -v machine="${sum[Machines]}" 'BEGIN {
    printf "%-36s %8.3f   %s\n", "Full of a vSphere machine", file / machine, "speed against its 2 GiB disk as an ordinary file" }'
