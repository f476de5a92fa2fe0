#!/usr/bin/env bash
# Jobs with a virtual machine of a vSphere server that go wrong: whatever ends one, no snapshot is left, and the next
# Incremental brings all that has changed since the last good one.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/vmware_functions.sh"
new_machine guest 24 8
start_vsphere
save_machines guest
start_systems

expect_failure() { # JOBID WHAT
    local status
    status=$(end_of_job "$1")
    [[ $status == [fEA] ]] || fail "$2 (JobId $1) ended with '$status'"
    expect_no_snapshots
}

number=0
next_state() { # a good Incremental, restored on those before it
    number=$((number + 1))
    write_disk guest 1 $((number * 300)) 70
    save_state Incremental guest
    restore_machine "$jobid" I copy
    expect_state Incremental copy
    expect_no_snapshots
}

save_state Full guest
restore_machine "$jobid" F copy

# Without an answer about the changes the whole disk is read.
echo 2 >"$vsphere/faults/QueryChangedDiskAreas"
next_state
[[ ! -e $vsphere/faults/QueryChangedDiskAreas ]] || fail "the query didn't fail"

for fault in CreateSnapshot_Task open read; do
    write_disk guest 0 $((number * 1000)) 500
    echo 2 >"$vsphere/faults/$fault"
    [[ $fault != CreateSnapshot_Task ]] || echo 1 >"$vsphere/faults/$fault"
    expect_failure "$(start_job "run job=$job level=Incremental yes")" "the backup with a fault in $fault"
    next_state
done

write_disk guest 0 5000 500
hold_backup Incremental guest 2
console "cancel jobid=$jobid" >/dev/null
rm "$vsphere/faults/held"
expect_failure "$jobid" "the cancelled backup"
next_state

write_disk guest 0 6000 500
hold_backup Incremental guest 2
kill_daemon storage
rm "$vsphere/faults/held"
expect_failure "$jobid" "the backup whose storage daemon died"
start_daemon storage
next_state

# A client that dies leaves its snapshot to the next job.
write_disk guest 0 7000 500
hold_backup Incremental guest 2
kill_daemon client
rm "$vsphere/faults/held"
[[ $(end_of_job "$jobid") == [fE] ]] || fail "the backup whose client died didn't fail"
[[ $(ls "$vsphere/snapshots") ]] || fail "there is no snapshot to remove"
(export "${STACK_ENV_client%% *}" "${STACK_ENV_client#* }"; start_daemon client)
next_state

# A restore that can't write says so; the next one is whole.
echo 2 >"$vsphere/faults/write"
expect_failure "$(start_machine_restore "$jobid" I copy)" "the restore that can't write"
restore_machine "$jobid" I copy
expect_state Incremental copy
expect_no_snapshots
