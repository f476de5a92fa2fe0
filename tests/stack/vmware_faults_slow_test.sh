#!/usr/bin/env bash
# Jobs with a virtual machine of a vSphere server that go wrong: whatever ends one, no snapshot is left, and the next
# Incremental brings all that has changed since the last good one.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/vmware_functions.sh"
new_machine guest 24 8
start_vsphere
save_machines guest
second=$(sed 's/Machines/Second/; s/policy/second/' "$dir/etc/more-director.conf") # a Job that saves it, too
echo "$second" >>"$dir/etc/more-director.conf"
start_systems

expect_failure() { # JOBID WHAT
    local status
    status=$(end_of_job "$1")
    [[ $status == [fEA] ]] || fail "$2 (JobId $1) ended with '$status'"
    expect_no_snapshots
}

number=0
chain=()
next_state() { # a good Incremental, restored on those before it
    number=$((number + 1))
    write_disk guest 1 $((number * 300)) 70
    save_state Incremental guest
    chain+=("$jobid")
    restore_machine "$jobid" I copy
    expect_state Incremental copy
    expect_no_snapshots
}

save_state Full guest
full=$jobid
restore_machine "$full" F copy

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

# A server that hangs holds up only its own jobs, and a cancel reaches them.
no_jobs() { [[ $(console "status client=$client") == *"No Jobs running."* ]]; }
echo "$server" >"$vsphere/faults/hang"
jobid=$(start_job "run job=$job level=Incremental yes")
wait_until 120 "a call that gets no answer" test -e "$vsphere/faults/hung"
timeout 120 "$build/tests/tools/ask_client" "$dir" 2 "agenttype=v,msg={\"strOperType\":\"GD\",\"strHost\":\"localhost:${server#*:}\",\"strUser\":\"backup\",\"strPasswd\":\"$password\"}" ||
    fail "a server that hangs holds up another one"
console "cancel jobid=$jobid" >/dev/null
expect_failure "$jobid" "the backup of a server that hangs"
wait_until 120 "the end of the cancelled job on its client" no_jobs
rm "$vsphere/faults/hang"
next_state

# Nor does one that hangs while the disk library opens a disk: another job only waits for its own disk, until it is cancelled.
echo 1 >"$vsphere/faults/hold_open"
id=$(start_job "run job=Second level=Full yes")
wait_until 120 "the opening of a disk" test -e "$vsphere/faults/held"
jobid=$(start_job "run job=$job level=Incremental yes")
both_have_snapshots() { (($(ls "$vsphere/snapshots" | wc -l) == 2)); }
wait_until 120 "the snapshot of a job beside one that hangs" both_have_snapshots
console "cancel jobid=$jobid" >/dev/null
one_runs() { [[ $(console "status client=$client") == *" running=1."* ]]; }
wait_until 120 "the end of a cancelled job beside one that hangs" one_runs
rm "$vsphere/faults/held"
expect_ok "$id" "the backup that hung"
next_state

write_disk guest 0 6000 500
hold_backup Incremental guest 2
kill_daemon storage
rm "$vsphere/faults/held"
expect_failure "$jobid" "the backup whose storage daemon died"
start_daemon storage
next_state

# The client and the storage daemon call this one good, the director doesn't: the next one has to hold what it held.
write_disk guest 0 6500 500
catalog "RENAME TABLE File TO Hidden"
failed=$(start_job "run job=$job level=Incremental yes")
expect_failure "$failed" "the backup whose files don't get into the catalog"
catalog "RENAME TABLE Hidden TO File"
[[ -e $dir/data/policy/guest_${failed}_vmdk.info ]] || fail "the client knew that the job failed"
next_state

# A client that dies leaves its snapshot to the next job, and a machine that can't be moved until then.
lose_client() { # JOBID WHAT
    kill_daemon client
    rm "$vsphere/faults/held"
    [[ $(end_of_job "$1") == [fE] ]] || fail "$2 whose client died didn't fail"
    [[ $(ls "$vsphere/snapshots") && $(ls "$vsphere/barred") ]] || fail "there is nothing to tidy up"
    (export "${STACK_ENV_client%% *}" "${STACK_ENV_client#* }"; start_daemon client)
}
write_disk guest 0 7000 500
hold_backup Incremental guest 2
lose_client "$jobid" "the backup"
next_state

# A restore that can't write says so, also when it learns of it at the end; the next one is whole.
for fault in write lost; do
    echo 2 >"$vsphere/faults/$fault"
    expect_failure "$(start_machine_restore "$jobid" I copy)" "the restore with a fault in $fault"
done
restore_machine "$jobid" I copy
expect_state Incremental copy
expect_no_snapshots

# Nor does a restore leave one for good.
echo 2 >"$vsphere/faults/hold"
id=$(start_machine_restore "$full" F)
wait_until 120 "the second write of the restore" test -e "$vsphere/faults/held"
lose_client "$id" "the restore"
backup Incremental
expect_no_snapshots
chain+=("$jobid")
restore_machine "$jobid" I copy

# One that can't be removed is told of, and the next job tries it again.
write_disk guest 0 8000 500
hold_backup Incremental guest
echo 1 >"$vsphere/faults/RemoveSnapshot_Task"
rm "$vsphere/faults/held"
expect_ok "$jobid" "the backup whose snapshot stays"
grep -q "guest_dozuze_bk_snap_$jobid can't be removed" "$dir/log/director.log" || fail "there is no word of a snapshot that stays"
[[ $(ls "$vsphere/snapshots") ]] || fail "the snapshot is gone"
chain+=("$jobid")
restore_machine "$jobid" I copy
next_state

# A chain comes back in its order only, whatever breaks off meanwhile.
restore_machine "$full" F again
refuses() { [[ $(end_of_job "$(start_machine_restore "$1" I again)") == [fE] ]] || fail "job $1 is restored on $2"; }
refuses "${chain[1]}" "the Full alone"
echo 2 >"$vsphere/faults/write"
refuses "${chain[0]}" "a server that can't write"
refuses "${chain[1]}" "half a restore"
for id in "${chain[@]}"; do restore_machine "$id" I again; done
expect_state Incremental again

# Nobody knows what the machine has written after its client died.
echo 2 >"$vsphere/faults/hold"
id=$(start_machine_restore "$jobid" I again)
wait_until 120 "the second write of the restore" test -e "$vsphere/faults/held"
lose_client "$id" "the restore of an Incremental"
refuses "$jobid" "what a killed client has left"

# What is being restored isn't saved meanwhile, neither a machine that was there nor one that is made; nor the other way round.
for name in "" guest; do
    [[ ! $name ]] || rm -r "$vsphere/store/guest"
    echo 2 >"$vsphere/faults/hold"
    id=$(start_machine_restore "$full" F $name)
    wait_until 120 "the second write of the restore" test -e "$vsphere/faults/held"
    [[ $(end_of_job "$(start_job "run job=$job level=Full yes")") == [fE] ]] || fail "a machine is saved while it is being restored"
    rm "$vsphere/faults/held"
    expect_ok "$id" "the restore of a machine that was to be saved"
done
save_state Full guest
restore_machine "$jobid" F last
expect_state Full last
hold_backup Full guest
[[ $(end_of_job "$(start_machine_restore "$full" F)") == [fE] ]] || fail "a machine is restored while it is being saved"
grep -q "VM:guest isn't restored while another job" "$dir/log/director.log" || fail "nobody says why a restore is refused"
expect_ok "$(start_job "run job=Second level=Full yes")" "the backup of a machine that another job saves"
[[ $(ls "$vsphere/barred") ]] || fail "a machine can be moved while a job reads it"
rm "$vsphere/faults/held"
expect_ok "$jobid" "the backup of a machine that was to be restored"
