#!/usr/bin/env bash
# Machines in a folder that fills up, while they are saved and between jobs: none stops for good or loses anything for a backup's sake.
source "$(dirname "$0")/kvm_functions.sh"
save_machines web01
cat >>"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Small; Include { Plugin = "virtual:/@VIRTUAL/QEMU/small" } }
Job { Name = Small; FileSet = Small; $job_settings }
FileSet { Name = Second; Include { Plugin = "virtual:/@VIRTUAL/QEMU/second" } }
Job { Name = Second; FileSet = Second; $job_settings }
FileSet { Name = Waiting; Include { Plugin = "virtual:/@VIRTUAL/QEMU/small\$web01" } }
Job { Name = Waiting; FileSet = Waiting; $job_settings }
CONF
export STACK_ENV_client="ASAN_OPTIONS=detect_leaks=0 LD_PRELOAD=$preload$build/tests/preload/slow_merges.so SLOW_MERGES=$work/slow"
start_systems
new_disk a qcow2 4
define_machine web01 a.qcow2
virsh start web01 >/dev/null

# Its boot sector fills the disk from the first megabyte on with one byte, again and again.
perl -e 'print pack("H*", "fa31c08ed88ec08ed0bc0070fbbf0080b85a5ab90040fcf3ab66c706477c00080000be3f7cb80043b280cd13668306477c4066813e477cc0bf000076e5ebda1000400000800000000800000000000000"), "\0" x 430, "\x55\xaa", "\0" x (1048576 - 512), "Z" x (23 * 1048576)' >"$work/full.model"
head -c 1M "$work/full.model" >"$work/small.model"
truncate -s 24M "$work/small.model"
mount -t tmpfs -o size=44m tmpfs /mnt # in this test's namespace
new_small() { # raw|qcow2: a disk that takes no room yet
    ! virsh destroy small >/dev/null 2>&1 || virsh undefine small >/dev/null
    rm -f /mnt/*
    ln -s "$work/small.model" /mnt/small.model
    qemu-img convert -f raw -O "$1" "$work/small.model" "/mnt/small.$1"
    images=/mnt define_machine small "small.$1"
    virsh start --paused small >/dev/null
}
free_in_folder() { df --output=avail -B 1 /mnt | tail -n 1; }

# It stops for the lack of room while the job that holds it waits for another one, and goes on as soon as there is some.
new_small qcow2
for level in Full Incremental; do expect_ok "$(start_job "run job=Small level=$level yes")" "the $level backup of the small machine"; done
[[ $(images_of small) != /mnt/small.qcow2 ]] || fail "the small machine isn't on an overlay"
console "setbandwidth limit=40 client=$client" >/dev/null
slow=$(start_job "run job=Machines level=Full yes")
wait_for_snapshot "$slow" web01
waiting=$(start_job "run job=Waiting level=Full yes")
wait_until 120 "the waiting job" grep -q "JobId $waiting: Using Device" "$dir/log/director.log"
mount -o remount,size="$(($(df --output=used -B 1 /mnt | tail -n 1) + 2000000))" /mnt
virsh resume small >/dev/null
has_stopped() { [[ $(virsh domstate small --reason) == "paused (I/O error)" ]]; }
wait_until 120 "a machine without room" has_stopped
mount -o remount,size=100m /mnt
has_written_all() { qemu-img compare -q -U -f raw -F qcow2 "$work/full.model" "$(images_of small)"; }
wait_until 120 "all that the guest writes, on its disk" has_written_all
console "cancel jobid=$waiting" >/dev/null
[[ $(end_of_job "$waiting") == A ]] || fail "a waiting job can't be cancelled"
console "setbandwidth limit=0 client=$client" >/dev/null
expect_ok "$slow" "the job that was waited for"

# One that writes while it is saved goes back before what it has written has no room in its image any more.
head -c 1M /dev/urandom | dd of="$work/small.model" bs=1M seek=23 conv=notrunc status=none # so that the job takes its time
new_small qcow2
mount -o remount,size=44m /mnt
console "setbandwidth limit=10 client=$client" >/dev/null
id=$(start_job "run job=Small level=Full yes")
wait_for_snapshot "$id" small
overlay=$(images_of small)
images=/mnt write_disk small small 1024 14000 7
for ((at = 15024; at < 20000; at += 400)); do # until it is back, or should be
    taken=$(stat -c %b "$overlay" 2>/dev/null) || break
    (($(free_in_folder) > taken * 512 * 14 / 10)) || break
    images=/mnt write_disk small small $at 400 8
done
is_on_its_image() { [[ $(images_of small) == /mnt/small.qcow2 && ! -e $overlay ]]; }
wait_until 120 "the machine in the full folder back on its image" is_on_its_image
console "setbandwidth limit=0 client=$client" >/dev/null
[[ $(end_of_job "$id") == [fE] ]] || fail "a job whose machine had to go back to its images ended well"
virsh qemu-monitor-command small --hmp 'qemu-io -d /machine/peripheral/virtio-disk0/virtio-backend flush' >/dev/null
qemu-img compare -q -U -f raw -F qcow2 "$work/small.model" /mnt/small.qcow2 || fail "the small machine has lost what it wrote"

# What has no room in the image below isn't merged, and nothing is written there.
head -c 1M "$work/full.model" >"$work/small.model"
truncate -s 24M "$work/small.model"
new_small raw
virsh destroy small >/dev/null
virsh dumpxml --inactive small >"$work/small.old"
for level in Full Incremental; do expect_ok "$(start_job "run job=Small level=$level yes")" "the $level backup of the new disk"; done
overlay=$(images_of small)
qemu-io -f qcow2 -c "write -P 7 2M 12M" "$overlay" >/dev/null
head -c "$(($(free_in_folder) - 5000000))" /dev/zero >/mnt/filler
expect_ok "$(start_job "run job=Small level=Full yes")" "the Full without room for a merge"
grep -q "small: disk vda stays on its overlay: .* would have to be free" "$dir/log/director.log" || fail "no word of the room"
cmp "$work/small.model" /mnt/small.raw || fail "a part of the overlay has come into the image"
virsh define "$work/small.old" >/dev/null
is_on_its_overlay() { [[ $(images_of small) == "$overlay" ]]; }
wait_until 120 "the small machine on its overlay again" is_on_its_overlay
rm /mnt/filler
expect_ok "$(start_job "run job=Small level=Full yes")" "the Full with room again"
[[ $(images_of small) == /mnt/small.raw ]] || fail "the small machine stays on $(images_of small)"

# --- Two machines in a folder that has room for one merge at a time ----------------------------------------------------------------
virsh destroy small >/dev/null 2>&1 || true
virsh undefine small >/dev/null
umount /mnt
mount -t tmpfs tmpfs /mnt
rm "$work/small.model"
for machine in small second; do
    truncate -s 64M "$work/$machine.model"
    ln -s "$work/$machine.model" /mnt/
    qemu-img create -q -f qcow2 "/mnt/$machine.qcow2" 64M
    images=/mnt define_machine $machine $machine.qcow2
    virsh start --paused $machine >/dev/null
    for level in Full Incremental; do expect_ok "$(start_job "run job=${machine^} level=$level yes")" "the $level backup of $machine"; done
    images=/mnt write_disk $machine $machine 1000 5000 5
done
leave_room() { mount -o remount,size="$(($(df --output=used -B 1 /mnt | tail -n 1) + $1))" /mnt; } # BYTES
has_its_data() { # MACHINE
    virsh qemu-monitor-command "$1" --hmp 'qemu-io -d /machine/peripheral/virtio-disk0/virtio-backend flush' >/dev/null
    qemu-img compare -q -U -f raw -F qcow2 "$work/$1.model" "$(images_of "$1")"
}
touch "$work/slow"
leave_room 9800000 # so that a machine may also go to an overlay while the other one's is merged
first=$(start_job "run job=Small level=Full yes")
expect_ok "$(start_job "run job=Second level=Full yes")" "the Full beside another one"
expect_ok "$first" "the Full with another one beside it"
for machine in small second; do
    [[ $(images_of $machine) == /mnt/$machine.qcow2 ]] || fail "$machine is on $(images_of $machine)"
    has_its_data $machine || fail "$machine has lost what it wrote"
done

# A merge without room begins as soon as there is enough for it, and not only when there is plenty.
rm "$work/slow"
expect_ok "$(start_job "run job=Small level=Incremental yes")" "the last backup of the small machine"
overlay=$(images_of small)
leave_room 100000000
images=/mnt write_disk small small 12000 20000 6
count_refusals() { cat "$dir"/log/zazodevodovi*.log | grep -c "what small writes: disk vda stays on its overlay: .* would have to be free"; }
before=$(count_refusals) || true
leave_room 22000000
is_refused() { (($(count_refusals) > before)); }
wait_until 120 "word of the room that is missing" is_refused
leave_room 29000000
wait_until 120 "the small machine on its image" is_on_its_image
has_its_data small || fail "the small machine has lost what it wrote before there was room"

# One that is being merged for the lack of room writes on, to both images: that ends while there still is some.
virsh destroy second >/dev/null
virsh undefine second >/dev/null
virsh destroy small >/dev/null
virsh undefine small >/dev/null
mount -o remount,size=1g /mnt
rm /mnt/* "$work/small.model"
truncate -s 128M "$work/small.model"
ln -s "$work/small.model" /mnt/
qemu-img create -q -f qcow2 /mnt/small.qcow2 128M
images=/mnt define_machine small small.qcow2
virsh start --paused small >/dev/null
for level in Full Incremental; do expect_ok "$(start_job "run job=Small level=$level yes")" "the $level backup before a long merge"; done
overlay=$(images_of small)
images=/mnt write_disk small small 1000 40000 7
echo 1 >"$work/slow" # byte per second, after a first part of 16 MB
leave_room 54000000
has_merge() { [[ $(virsh blockjob small vda --info 2>&1) == *"Active Block Commit"* ]]; }
wait_until 120 "a merge for the lack of room" has_merge
images=/mnt write_disk small small 50000 12000 8
has_no_merge() { ! has_merge; }
wait_until 60 "the end of a merge without room" has_no_merge
(($(free_in_folder) > 20000000)) || fail "only $(free_in_folder) bytes are left"
is_on_its_overlay || fail "the small machine is on $(images_of small)"
has_its_data small || fail "the small machine has lost what it wrote during a merge"
rm "$work/slow"
leave_room 100000000
expect_ok "$(start_job "run job=Small level=Full yes")" "the Full after a merge without room"
is_on_its_image || fail "the small machine stays on $(images_of small)"
has_its_data small || fail "the small machine has lost what it wrote before it was merged"

# A cancelled Full ends its merge, and doesn't begin it anew when the job is over.
expect_ok "$(start_job "run job=Small level=Incremental yes")" "the Incremental before a cancelled merge"
overlay=$(images_of small)
images=/mnt write_disk small small 1000 30000 9
echo 1 >"$work/slow"
id=$(start_job "run job=Small level=Full yes")
wait_until 120 "the merge of a Full" has_merge
console "cancel jobid=$id" >/dev/null
[[ $(end_of_job "$id") == A ]] || fail "a job that merges can't be cancelled"
sleep 2
{ has_no_merge && is_on_its_overlay; } || fail "the merge of a cancelled job goes on"
rm "$work/slow"

# A restore over a machine needs no more room than the machine had.
job=Small backup Full
ids=$jobid
for at in 1000 32000; do
    images=/mnt write_disk small small $at 30000 10
    job=Small backup Incremental
    ids+=,$jobid
done
cp "$work/small.model" "$work/small.saved"
images=/mnt write_disk small small 70000 1000 11
virsh destroy small >/dev/null
chmod 755 /mnt # where anybody may write, not even root opens others' files as new ones
leave_room 12000000
expect_ok "$(start_plugin_restore "$ids" 'virtual:$QEMU$R$0$I$Y$small')" "the restore in a small folder"
qemu-img compare -q -f raw -F qcow2 "$work/small.saved" "$(images_of small)" || fail "the restore in a small folder has brought something else"
