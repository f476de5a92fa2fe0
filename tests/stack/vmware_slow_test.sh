#!/usr/bin/env bash
# A virtual machine of a vSphere server with two disks is saved while it writes, and comes back bit for bit as it was at each
# backup: as a new machine, and over itself. The backups after that restore are as good. Its disks grow meanwhile, it moves to
# another host, and its name holds what separates fields elsewhere.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/vmware_functions.sh"
guest='gu$est'
folder=$vsphere/store/$guest
new_machine "$guest" 24 8
start_vsphere
save_machines "$guest"
start_systems

touch "$folder/running"
save_state Full "$guest"
full=$jobid
touch "$vsphere/faults/slow"
restores=()
for name in copy twin third; do restores+=("$(start_machine_restore "$full" F $name)"); done
for id in "${restores[@]}"; do expect_ok "$id" "one of several restores at once"; done
for name in copy twin third; do expect_state Full $name; done
rm "$vsphere/faults/slow"

truncate -s 12M "$(disk_of "$guest" 1)"
write_disk "$guest" 1 9000 10
hold_backup Incremental "$guest"
touch "$folder/moved"
rm "$vsphere/faults/held"
expect_ok "$jobid" "the backup of a machine that moves"
expect_no_snapshots
incremental=$jobid
write_disk "$guest" 1 10 1
save_state Differential "$guest" # still there
rm "$folder/moved"
differential=$jobid
restore_machine "$incremental" I copy
expect_state Incremental copy
restore_machine "$differential" D copy
expect_state Differential copy

# Over itself, once it is off: only the disk that comes is replaced. Those that the backup doesn't know are detached.
[[ $(end_of_job "$(start_machine_restore "$full" F)") == [fE] ]] || fail "a running machine is restored over"
rm "$folder/running"
mkdir "$vsphere/store/other"
later=$folder/${guest}_2.vmdk
foreign=$vsphere/store/other/other.vmdk
for file in "$later" "$foreign"; do head -c 1M /dev/urandom | tee "$file" >"$work/${file##*/}"; done
printf '%s\n' "scsi0:2.fileName = \"${later##*/}\"" 'scsi0:3.fileName = "[store] other/other.vmdk"' >>"$folder/$guest.vmx"
write_disk "$guest" 0 4000 100
cp "$(disk_of "$guest")" "$work/Partly.0"
cp "$work/Full.1" "$work/Partly.1"
second=$(catalog "SELECT FileIndex FROM File WHERE JobId = $full ORDER BY FileIndex LIMIT 1, 1")
expect_ok "$(items=$second start_machine_restore "$full" F)" "the restore of one disk"
expect_state Partly "$guest"
for file in "$later" "$foreign"; do
    cmp "$work/${file##*/}" "$file" || fail "a disk that the backup doesn't know has lost its data"
    grep -qF "${file##*/} isn't replaced but detached" "$dir/log/director.log" || fail "nobody is told of ${file##*/}"
    ! grep -qF "${file##*/}" "$folder/$guest.vmx" || fail "${file##*/} isn't detached"
done
first=$(catalog "SELECT MIN(FileIndex) FROM File WHERE JobId = $incremental")
[[ $(end_of_job "$(items=$first start_machine_restore "$incremental" I)") == [fE] ]] ||
    fail "an Incremental is restored on a disk whose Full isn't"
expect_state Partly "$guest"

# All of it: what it has written since is gone.
restore_machine "$full" F
expect_state Full "$guest"
restore_machine "$differential" D
expect_state Differential "$guest"
restore_machine "$full" F
write_disk "$guest" 1 3000 10
cp "$(disk_of "$guest")" "$work/Written.0"
cp "$(disk_of "$guest" 1)" "$work/Written.1"
second=$(catalog "SELECT FileIndex FROM File WHERE JobId = $differential ORDER BY FileIndex LIMIT 1, 1")
for chosen in "" "$second"; do
    [[ $(end_of_job "$(items=$chosen start_machine_restore "$differential" D)") == [fE] ]] ||
        fail "a Differential is restored on a disk that was written since"
    expect_state Written "$guest" # also the disk that comes first
done

# It gets one of them back. Where that is restored, somebody's file has its usual name.
echo "scsi0:2.fileName = \"${later##*/}\"" >>"$folder/$guest.vmx"
touch "$folder/running"
write_disk "$guest" 0 3000 100
save_state Incremental "$guest"
restore_machine "$full" F later
restore_machine "$differential" D later
echo somebody >"$vsphere/store/later/later_2.vmdk"
restore_machine "$jobid" I later
expect_state Incremental later
cmp "$later" "$vsphere"/store/later/later_*_2.vmdk || fail "a disk that came after the Full isn't restored"
[[ $(<"$vsphere/store/later/later_2.vmdk") == somebody ]] || fail "a file in the way of a restored disk is lost"

# One disk alone comes back through all of them, too.
chain=("$full:F" "$differential:D" "$jobid:I")
write_disk "$guest" 0 5000 100
cp "$(disk_of "$guest")" "$work/last.0"
backup Incremental
write_disk "$guest" 0 5000 200
rm "$folder/running"
for each in "${chain[@]}" "$jobid:I"; do
    first=$(catalog "SELECT MIN(FileIndex) FROM File WHERE JobId = ${each%:*}")
    expect_ok "$(items=$first start_machine_restore "${each%:*}" "${each#*:}")" "the restore of the first disk from job ${each%:*}"
done
cmp "$work/last.0" "$(disk_of "$guest")" || fail "the first disk isn't as it was saved last"

# On a client that has lost its own files these come first.
rm -r "$dir/data/policy"
[[ $(end_of_job "$(start_machine_restore "$full" F last)") == [fE] ]] || fail "a machine is restored without its state files"
files=$(printf " file=/@VMWARE/$server/policy/%s" "${guest}_$full"{_vmdksector.info,_vmdisk.info,.vmx})
expect_ok "$(start_job "restore client=$client where=/ jobid=$full $files all done yes")" "the restore of the state files"
restore_machine "$full" F last
expect_state Full last

expect_no_snapshots
grep -rlF -e "$password" "$dir/log" "$dir/working" "$dir/data" "$dir/sbin" && fail "the password stands in a file"
exit 0
