#!/usr/bin/env bash
# A machine as real sites have it: another one has its name, it has disks on two datastores and some that no snapshot holds, and
# its server can't always merge a snapshot. The right machine is saved and restored over, whole, and nothing else changes.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/vmware_functions.sh"
new_machine web 12
folder=$vsphere/store/web
mkdir -p "$vsphere/large" "$vsphere/store/test" "$vsphere/sizes"
disks=("$folder/web.vmdk" "$folder/thin-sesparse.vmdk" "$vsphere/large/data.vmdk") # those that are saved
others=("$folder/alone.vmdk" "$folder/lun-rdmp.vmdk" "$vsphere/store/test/web.vmdk")
for file in "${disks[@]:1}" "${others[@]}"; do head -c 3M /dev/urandom >"$file"; done
cat >>"$folder/web.vmx" <<VMX
scsi0:0.uuid = "6000C29-system"
scsi0:1.fileName = "thin-sesparse.vmdk"
scsi0:2.fileName = "[large] data.vmdk"
scsi0:3.fileName = "alone.vmdk"
scsi0:3.mode = "independent-persistent"
scsi0:4.fileName = "lun-rdmp.vmdk"
VMX
touch "$folder/pool"
start_vsphere
save_machines web
start_systems

sums=$(sha1sum "${others[@]}")
keep() { for i in 0 1 2; do cp "${disks[i]}" "$work/$1.$i"; done; }
expect() { # STATE [FILE ...]: of these disks
    local i=0 file
    for file in "${@:2}"; do
        cmp "$work/$1.$i" "$file" >&2 || fail "$file isn't as $1 was"
        i=$((i + 1))
    done
    sha1sum --check --status <<<"$sums" || fail "a disk that isn't the job's business has changed"
}
tells() { grep "JobId $1: .*$2" "$dir/log/director.log" >/dev/null || fail "job $1 doesn't say: $2"; }
expect_refusal() { # JOBID WHAT REASON
    [[ $(end_of_job "$1") == [fE] ]] || fail "$2 is called good"
    tells "$1" "$3"
}
write() { dd if=/dev/urandom of="${disks[$1]}" bs=1K seek="$2" count=100 conv=notrunc status=none; }
copy_of() { echo "$vsphere/store/$1/$1"{,_1,_2}.vmdk; }

keep first
backup Full
first=$jobid
for file in alone.vmdk lun-rdmp.vmdk; do tells "$first" "$file.*isn't saved"; done

# Its name is also that of a machine that a search meets first.
echo 'scsi0:0.fileName = "web.vmdk"' >"$vsphere/store/test/web.vmx"
touch "$vsphere/store/test/register"
write 0 100
keep second
backup Incremental
second=$jobid
tells "$second" "2 machines have the name web: .store. web/web.vmx is taken"

# Where there is no room nothing is taken away. A disk is made anew where it lay, and from then on in its own place.
echo 5 >"$vsphere/sizes/large"
echo 30 >"$vsphere/sizes/store"
expect_refusal "$(start_machine_restore "$first" F copy)" "a new machine without room" "Datastore store has no room"
expect_refusal "$(start_machine_restore "$first" F)" "a restore without room" "Datastore large has no room"
grep -qF data.vmdk "$folder/web.vmx" || fail "a disk is detached that can't be replaced"
expect second "${disks[@]}"
echo 7 >"$vsphere/sizes/large"
disks=("$folder/web.vmdk" "$folder/web_1.vmdk" "$vsphere/large/web_2.vmdk")
for _ in once again; do
    restore_machine "$first" F
    expect first "${disks[@]}"
done
grep -qF alone.vmdk "$folder/web.vmx" || fail "an independent disk is detached"

# Some datastores make every disk thin. An Incremental doesn't go on top of what the new machine has written.
touch "$vsphere/sizes/store.thin"
restore_machine "$first" F tried
expect first $(copy_of tried)
write_disk tried 0 200 100
expect_refusal "$(start_machine_restore "$second" I tried)" "an Incremental on a machine that has run" "has written to it since a restore"
rm "$vsphere/sizes"/*

# The next Full holds what the restore wrote. One that can't register a machine leaves nothing that is in the way.
backup Full
echo 1 >"$vsphere/faults/RegisterVM_Task"
expect_refusal "$(start_machine_restore "$jobid" F copy)" "a machine that isn't registered" "A fault was played"
restore_machine "$jobid" F copy
expect first $(copy_of copy)
touch "$vsphere/faults/untracked"
restore_machine "$first" F chain
rm "$vsphere/faults/untracked"
echo 2 >"$vsphere/faults/ReconfigVM_Task" # when the tracking is switched on again
id=$(start_machine_restore "$second" I chain)
expect_ok "$id" "an Incremental where nobody knows whether the machine has run"
tells "$id" "doesn't know whether VM:chain has written"
expect second $(copy_of chain)
expect_refusal "$(start_machine_restore "$second" I chain)" "an Incremental on an untracked machine" "has written to it since a restore, or may have"

# What is discarded while nothing tracks the changes is gone in the restore, too.
echo off >"$folder/tracking"
backup Incremental
restore_machine "$jobid" I copy
echo on >"$folder/tracking"
dd if=/dev/zero of="${disks[0]}" bs=1M seek=2 count=1 conv=notrunc status=none
keep discarded
backup Incremental
restore_machine "$jobid" I copy
expect discarded $(copy_of copy)

# A snapshot that the server can't merge is told of in every job, until it can.
touch "$vsphere/faults/locked"
backup Incremental
tells "$jobid" "can't be removed"
backup Incremental
tells "$jobid" "grow until its disks are consolidated"
rm "$vsphere/faults/locked"
backup Incremental
expect_no_snapshots

# Where nobody can know which machine or which disk is meant, nothing is done.
mv "$dir/data/policy/web_reference.info" "$work/"
for job_of in "start_job \"run job=$job level=Full yes\"" "start_machine_restore $first F"; do
    expect_refusal "$(eval "$job_of")" "$job_of" "has 2 machines of the name web"
done
mv "$work/web_reference.info" "$dir/data/policy/"
cp "$folder/web.vmx" "$work/"
cat >>"$folder/web.vmx" <<VMX
scsi0:5.fileName = "alone.vmdk"
scsi0:5.uuid = "$(cut -d : -f 1 "$dir/data/policy/web_${jobid}_vmdisk.info")"
VMX
expect_refusal "$(start_job "run job=$job level=Full yes")" "a machine with two disks of one UUID" "has the UUID of another disk"
expect discarded "${disks[@]}"

# When the machine is gone, that other one is saved in its place, and isn't restored over while it has disks.
rm "$folder/web.vmx"
backup Incremental
tells "$jobid" "another machine than before, or was registered anew: .store. test/web.vmx"
backup Full
settings=$(<"$vsphere/store/test/web.vmx")
expect_refusal "$(start_machine_restore "$first" F)" "a restore over another machine" "has none of the disks"
[[ $(<"$vsphere/store/test/web.vmx") == "$settings" ]] || fail "another machine has changed"
mv "$vsphere/store/test" "$vsphere/store/elsewhere"
mkdir "$vsphere/store/bare"
touch "$vsphere/store/bare"/{web.vmx,register}
restore_machine "$first" F
cmp "$work/first.0" "$vsphere/store/bare/web.vmdk" || fail "a machine without disks isn't restored"
rm -r "$vsphere/store/bare"
sed '/scsi0:0.uuid/d; s/^scsi0:0.fileName.*/scsi0:0.fileName = "spare.vmdk"/' "$work/web.vmx" >"$folder/web.vmx"
truncate -s 1M "$folder/spare.vmdk"
touch "$folder/register"
restore_machine "$first" F
[[ $(grep -c "spare.vmdk isn't replaced but detached" "$dir/log/director.log") == 1 ]] || fail "a detached disk isn't told of once"
cmp "$work/first.0" "$folder/$(sed -n 's/^scsi0:0.fileName = "\(.*\)"/\1/p' "$folder/web.vmx")" || fail "a machine that was registered anew isn't restored"

# Another Plugin line means another machine.
old=$(fields "$(fields web dc host)") new=$(fields "$(fields web away away)")
touch "$vsphere/store/elsewhere"/{away,register}
sed -i "s/$old/${new//&/\\&}/" "$dir/etc/more-director.conf"
console reload >/dev/null
backup Full
tells "$jobid" "VMDK File=.store. elsewhere/web.vmdk"
