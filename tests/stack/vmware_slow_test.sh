#!/usr/bin/env bash
# A virtual machine of a vSphere server with two disks is saved while it writes, and comes back bit for bit as it was at each
# backup: as a new machine, and over itself. The backups after that restore are as good.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/vmware_functions.sh"
new_machine guest 24 8
start_vsphere
save_machines guest
start_systems

touch "$vsphere/store/guest/running"
save_state Full guest
full=$jobid
restore_machine "$full" F copy
expect_state Full copy

write_disk guest 0 1000 10
save_state Incremental guest
incremental=$jobid
write_disk guest 1 10 1
save_state Differential guest
differential=$jobid
restore_machine "$incremental" I copy
expect_state Incremental copy
restore_machine "$differential" D copy
expect_state Differential copy

# Over itself, once it is off; what it has written since is gone.
[[ $(end_of_job "$(start_machine_restore "$full" F)") == [fE] ]] || fail "a running machine is restored over"
rm "$vsphere/store/guest/running"
restore_machine "$full" F
expect_state Full guest
restore_machine "$differential" D
expect_state Differential guest

touch "$vsphere/store/guest/running"
write_disk guest 0 3000 100
save_state Incremental guest
restore_machine "$full" F later
restore_machine "$differential" D later
restore_machine "$jobid" I later
expect_state Incremental later

# On a client that has lost its own files these come first.
rm -r "$dir/data/policy"
[[ $(end_of_job "$(start_machine_restore "$full" F last)") == [fE] ]] || fail "a machine is restored without its state files"
files=$(printf " file=/@VMWARE/$server/policy/guest_$full%s" _vmdksector.info _vmdisk.info .vmx)
expect_ok "$(start_job "restore client=$client where=\"\" jobid=$full $files all done yes")" "the restore of the state files"
restore_machine "$full" F last
expect_state Full last

expect_no_snapshots
grep -rlF -e "$password" "$dir/log" "$dir/working" "$dir/data" "$dir/sbin" && fail "the password stands in a file"
exit 0
