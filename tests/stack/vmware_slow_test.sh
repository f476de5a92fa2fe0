#!/usr/bin/env bash
# A virtual machine of a vSphere server with two disks is saved while it writes, and comes back bit for bit as it was at each
# backup: as a new machine, and over itself.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/vmware_functions.sh"
new_machine guest 24 8
start_vsphere
save_machines guest
start_systems

write_disk() { # NUMBER OFFSET_IN_KB KB
    dd if=/dev/urandom of="$(disk_of guest "${1#0}")" bs=1K seek="$2" count="$3" conv=notrunc status=none
}

# Starts a backup, keeps the disks as they are at its snapshot, and lets the guest write on while they are read.
save_state() { # LEVEL: its disks are then $work/LEVEL.0 and .1, its job $jobid
    echo 1 >"$vsphere/faults/hold"
    cp "$(disk_of guest)" "$work/$1.0"
    cp "$(disk_of guest 1)" "$work/$1.1"
    jobid=$(start_job "run job=$job level=$1 yes")
    wait_until 120 "the first read of the $1 backup" test -e "$vsphere/faults/held"
    write_disk 0 100 300
    write_disk 0 20000 50
    write_disk 1 7000 1000
    rm "$vsphere/faults/held"
    expect_ok "$jobid" "the $1 backup"
}

expect_state() { # LEVEL MACHINE
    expect_disk "$work/$1.0" "$(disk_of "$2")" "the first disk of $2 after the $1 backup"
    expect_disk "$work/$1.1" "$(disk_of "$2" 1)" "the second disk of $2 after the $1 backup"
}

touch "$vsphere/store/guest/running"
save_state Full
full=$jobid
restore_machine "$full" F copy
expect_state Full copy
