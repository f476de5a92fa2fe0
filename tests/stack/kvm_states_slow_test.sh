#!/usr/bin/env bash
# Machines as they are found: suspended, shut off, started and stopped while they are saved, with disks that grow or stand on
# a template.
source "$(dirname "$0")/kvm_functions.sh"
save_machines 'web01$db01' "Accurate = yes"
start_systems
new_disk a raw 8
new_disk b qcow2 8
define_machine web01 a.raw b.qcow2
new_disk template qcow2 8
cp "$images/template.model" "$images/c.model"
qemu-img create -q -f qcow2 -b "$images/template.qcow2" -F qcow2 "$images/c.qcow2"
define_machine db01 c.qcow2
sha1sum "$images/template.qcow2" >"$work/untouched"
virsh start web01 >/dev/null
virsh start db01 >/dev/null

byte=0
change() { # the disks of all machines
    byte=$((byte + 1))
    write_disk web01 a $((byte * 300)) 100 $byte
    write_disk web01 b $((byte * 300)) 100 $byte
    write_disk db01 c $((byte * 300)) 100 $byte
}
keep() { for model in a b c; do cp "$images/$model.model" "$work/$model.$1"; done; } # STATE
restored=0
expect_state() { # STATE JOBID,JOBID ...
    restored=$((restored + 1))
    local new=new$restored
    expect_ok "$(start_plugin_restore "$2" "virtual:\$QEMU\$N\$0\$I\$Y\$web01\$$new" "$work/$new")" "the restore of $1"
    expect_disk "$work/a.$1" "$(images_of $new | sed -n 1p)" "disk a, $1"
    expect_disk "$work/b.$1" "$(images_of $new | sed -n 2p)" "disk b, $1"
    expect_ok "$(start_plugin_restore "$2" "virtual:\$QEMU\$N\$0\$I\$Y\$db01\$db$new" "$work/db$new")" "the restore of $1"
    expect_disk "$work/c.$1" "$(images_of db$new)" "disk c, $1"
}

# --- Suspended, grown, shut off ---------------------------------------------------------------------------------------------
change; keep suspended
virsh suspend web01 >/dev/null
backup Full; full=$jobid
[[ $(virsh domstate web01) == paused ]] || fail "the machine is $(virsh domstate web01)"
virsh resume web01 >/dev/null
[[ $(qemu-img info -U "$images/c.qcow2") != *backing* ]] || fail "a Full leaves the disk on its template"
expect_state suspended "$full"

backup Incremental; ids=$full,$jobid
virsh blockresize web01 vda 10M
truncate -s 10M "$images/a.model"
write_disk web01 a 9000 1000 77
change; keep grown
backup Incremental; ids+=,$jobid
virsh destroy web01 >/dev/null
chown 64055:64055 "$(images_of web01 | sed -n 1p)" # some hosts leave it so
backup Incremental; ids+=,$jobid
rights=$(stat -c '%u %a' "$(images_of web01 | sed -n 1p)")
[[ $rights == "64055 600" ]] || fail "the rights of the new image are $rights, not those of the one below"
expect_state grown "$ids"

# A Differential stands on the Full alone, and an Incremental on it.
virsh start web01 >/dev/null
change
backup Differential; differential=$full,$jobid
[[ $(images_of web01 | xargs) == "$images/a.raw $images/b.qcow2" ]] || fail "a Differential leaves the machine on $(images_of web01)"
change; keep later
backup Incremental
expect_state later "$differential,$jobid"

# One whose memory is in a file goes on with the images that it had.
ids=$differential,$jobid
change; keep asleep
virsh managedsave web01 >/dev/null
backup Incremental; ids+=,$jobid
virsh start web01 >/dev/null
expect_state asleep "$ids"
change; keep awake
backup Incremental; ids+=,$jobid
expect_state awake "$ids"

# --- Started and stopped meanwhile --------------------------------------------------------------------------------------------
for action in "destroy web01" "start web01"; do
    [[ $(virsh domstate web01) != running ]] || change
    keep "$action"
    console "setbandwidth limit=400 client=$client" >/dev/null
    jobid=$(start_job "run job=Machines level=Full yes")
    wait_for_snapshot "$jobid" web01
    virsh $action >/dev/null
    [[ $action != start* ]] || change
    console "setbandwidth limit=0 client=$client" >/dev/null
    expect_ok "$jobid" "the Full during $action"
    [[ $(images_of web01 | xargs) == "$images/a.raw $images/b.qcow2" ]] || fail "after $action the machine is on $(images_of web01)"
done
[[ ! $(ls "$images" | grep snapshot) ]] || fail "left behind: $(ls "$images")"

# One that nobody may write to is a template itself, and stays one.
virsh destroy db01 >/dev/null
chmod a-w "$images/c.qcow2"
for level in Incremental Full; do
    backup $level
    [[ $(images_of db01) == "$images/c.qcow2" && $(stat -c %A "$images/c.qcow2") != *w* ]] || fail "db01 is on $(images_of db01)"
done
sha1sum --quiet -c "$work/untouched" || fail "the template has changed"

# A disk that is put back without its format shows the guest garbage. The job doesn't save that, but says what to type. One that
# rightly is raw is saved, whatever its guest writes to it.
backup Incremental
backup Incremental # the disk stands on an image that holds nothing, and needs it all the same
write_disk web01 b 0 100 76
virsh destroy web01 >/dev/null
newest=$(images_of web01 | sed -n 2p)
virsh detach-disk web01 vdb --config >/dev/null
virsh attach-disk db01 "$newest" vdb --config >/dev/null
cp "$dir/data/kvm/web01.json" "$work"
for hidden in "" snapshot; do # on top of it
    cp "$work/web01.json" "$dir/data/kvm" # the overlays that may have to go
    [[ ! $hidden ]] || virsh snapshot-create-as db01 $hidden --disk-only --no-metadata --diskspec vda,snapshot=no >/dev/null
    jobid=$(start_job "run job=Machines level=Full yes")
    [[ $(end_of_job "$jobid") == [fE] ]] || fail "garbage of another machine is saved ${hidden:+below a snapshot}"
    qemu-img info --backing-chain "$newest" >/dev/null || fail "an image has gone that another machine needs"
    [[ $(stat -c %A "$images/b.qcow2") != *w* ]] || fail "old data of another machine are given away"
done
grep -q "JobId $jobid: .*disk vdb of db01 .* attach $newest with --subdriver qcow2" "$dir/log/director.log" ||
    fail "no word of the image to attach"
rm "$(images_of db01 | sed -n 2p)"
virsh detach-disk db01 vdb --config >/dev/null
raw=$images/d.raw.dozuze_backup_snapshot_web01_1
qemu-img create -q -f qcow2 -b /etc/passwd -F raw "$raw"
virsh attach-disk web01 "$newest" vdb --config >/dev/null
virsh attach-disk web01 "$raw" vdc --config >/dev/null
virsh start web01 >/dev/null
write_disk web01 a 0 100 76
jobid=$(start_job "run job=Machines level=Full yes")
[[ $(end_of_job "$jobid") == [fE] && $(stat -c %A "$images/b.qcow2") != *w* ]] || fail "garbage is saved, or old data are given away"
virsh destroy web01 >/dev/null
attach_as_told web01 vdb "$jobid"
virsh start web01 >/dev/null
expect_guest_disk web01 vda "$images/a.model" "after a disk without its format"
expect_guest_disk web01 vdb "$images/b.model" "with its format again"
backup Full
virsh destroy web01 >/dev/null
expect_disk "$images/b.model" "$images/b.qcow2" "the disk that was garbage"
virsh detach-disk web01 vdc --config >/dev/null
virsh start web01 >/dev/null

# A disk that is put back into its machine by its own name has its newest image, from the second start on.
backup Incremental
virsh destroy web01 >/dev/null
newest=$(images_of web01)
virsh detach-disk web01 vdb --config >/dev/null
virsh attach-disk web01 "$images/b.qcow2" vdb --subdriver qcow2 --config >/dev/null
! virsh start web01 2>/dev/null || fail "the machine has started on old data"
wait_until 60 "the machine on its newest data" virsh start web01
[[ $(images_of web01) == "$newest" ]] || fail "the machine is on $(images_of web01)"
virsh destroy web01 >/dev/null

# One that is taken out is as it was: others may write to it.
virsh detach-disk web01 vdb --config >/dev/null
backup Incremental
is_as_it_was() { [[ $(stat -c %A "$images/b.qcow2") == -rw* && ! $(ls "$images" | grep '^b.*snapshot') ]]; }
wait_until 60 "a disk that anybody may take" is_as_it_was

# Images that are copied to another folder still stand on the old ones: the job changes nothing, and says what to do.
mkdir "$images/new"
cp "$images"/a.raw* "$images/new"
virsh dumpxml --inactive web01 | sed "0,\|$images/a|s||$images/new/a|" >"$work/moved.xml"
sed "0,/type='qcow2'/s//type='raw'/" "$work/moved.xml" >"$work/raw.xml"
virsh define "$work/raw.xml" >/dev/null
jobid=$(start_job "run job=Machines level=Full yes")
[[ $(end_of_job "$jobid") == [fE] ]] || fail "garbage is saved from another folder"
grep -q "JobId $jobid: .*disk vda of web01 is attached as raw" "$dir/log/director.log" || fail "no word of the format in another folder"
virsh define "$work/moved.xml" >/dev/null
moved=$(images_of web01)
jobid=$(start_job "run job=Machines level=Full yes")
[[ $(end_of_job "$jobid") == [fE] && $(images_of web01) == "$moved" ]] || fail "web01 is saved from $(images_of web01)"
eval "$(sed -n "s/.*JobId $jobid: .*disk vda of web01 .*While the machine is off, run this, then the job again: //p" "$dir/log/director.log")"
rm "$images"/a.raw*
virsh start web01 >/dev/null || fail "the machine doesn't start in its new folder"
virsh destroy web01 >/dev/null
backup Full
[[ $(images_of web01) == "$images/new/a.raw" ]] || fail "web01 is on $(images_of web01)"
expect_disk "$images/a.model" "$images/new/a.raw" "the disk in its new folder"

# One that is set up anew under its name has its newest data. With a new image in the place of the old one it waits until somebody
# says that it's to go on without them.
virsh dumpxml --inactive web01 | sed "/<uuid>/d" >"$work/anew.xml"
backup Incremental
newest=$(images_of web01)
virsh undefine web01 >/dev/null
virsh define "$work/anew.xml" >/dev/null
is_on_newest() { [[ $(images_of web01) == "$newest" ]]; }
wait_until 60 "the newest data of a machine that is set up anew" is_on_newest
virsh start web01 >/dev/null
write_disk web01 a 0 100 78 # which the Full merges first
console "setbandwidth limit=400 client=$client" >/dev/null
jobid=$(start_job "run job=Machines level=Full yes")
wait_for_snapshot "$jobid" web01
write_disk web01 a 100 100 79
virsh destroy web01 >/dev/null
virsh undefine web01 >/dev/null
virsh define "$work/anew.xml" >/dev/null
console "setbandwidth limit=0 client=$client" >/dev/null
expect_ok "$jobid" "the Full of a machine that is set up anew meanwhile"
expect_disk "$images/a.model" "$(images_of web01)" "the disk of a machine that was set up anew during its Full"
backup Incremental
virsh undefine web01 >/dev/null
head -c 10M /dev/urandom | tee "$images/a.model" >"$images/new/a.raw"
virsh define "$work/anew.xml" >/dev/null
jobid=$(start_job "run job=Machines level=Full yes")
[[ $(end_of_job "$jobid") == [fE] && $(images_of web01) == "$images/new/a.raw" ]] || fail "the new machine is on $(images_of web01)"
for ((i = 0; i < 20; i++)); do # it must never be taken for one that runs
    ! virsh start web01 2>/dev/null || fail "the machine has started on what may be old data"
done
eval "$(sed -n "s/.*JobId $jobid: .*disk vda of web01 .*run this to go on without it: //p" "$dir/log/director.log")"
backup Full
virsh start web01 >/dev/null || fail "the new machine doesn't start"
virsh destroy web01 >/dev/null
expect_disk "$images/a.model" "$(images_of web01)" "the disk of the new machine"
