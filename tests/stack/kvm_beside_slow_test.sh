#!/usr/bin/env bash
# What an administrator does with machines beside their backup: snapshots, templates, clones, saved memory, definitions that are
# stored again, a folder that fills up. After each job the guests see on their disks what they wrote, and every snapshot and clone
# is as it was.
source "$(dirname "$0")/kvm_functions.sh"
save_machines 'web01$db01$ci01'
cat >>"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Other; Include { Plugin = "virtual:/@VIRTUAL/QEMU/other\$web01" } }
Job { Name = Other; FileSet = Other; $job_settings }
FileSet { Name = Small; Include { Plugin = "virtual:/@VIRTUAL/QEMU/small" } }
Job { Name = Small; FileSet = Small; $job_settings }
FileSet { Name = Waiting; Include { Plugin = "virtual:/@VIRTUAL/QEMU/small\$web01" } }
Job { Name = Waiting; FileSet = Waiting; $job_settings }
CONF
start_systems

declare -A disk=([web01]=a [db01]=b [ci01]=c)
byte=0
change() { # MACHINE ...: the guests write
    local machine
    byte=$((byte + 1))
    for machine in "$@"; do write_disk "$machine" "${disk[$machine]}" $((byte * 100)) 80 $byte; done
}
expect_guest() { # MACHINE WHAT: its disk holds what it wrote
    local image format
    image=$(images_of "$1")
    [[ $(virsh domstate "$1") == running ]] || fail "$2: $1 is $(virsh domstate "$1" --reason)"
    virsh qemu-monitor-command "$1" --hmp 'qemu-io -d /machine/peripheral/virtio-disk0/virtio-backend flush' >/dev/null
    [[ $image == *.raw ]] && format=raw || format=qcow2
    qemu-img compare -q -U -f raw -F $format "$images/${disk[$1]}.model" "$image" || fail "$2: $1 has another disk, $image"
}
save_all() { # LEVEL
    backup "$1"
    for machine in "${!disk[@]}"; do expect_guest "$machine" "after the $1 backup $jobid"; done
}
snapshot() { # MACHINE NAME
    virsh snapshot-create-as "$1" "$2" >/dev/null
    cp "$images/${disk[$1]}.model" "$work/$1.$2"
}
revert() { # MACHINE NAME
    virsh snapshot-revert "$1" "$2" >/dev/null || fail "snapshot $2 of $1 doesn't revert"
    cp "$work/$1.$2" "$images/${disk[$1]}.model"
    expect_guest "$1" "snapshot $2"
}
restart() { # MACHINE
    virsh destroy "$1" >/dev/null
    virsh start "$1" >/dev/null || fail "$1 doesn't start again"
    expect_guest "$1" "started again"
}

new_disk template qcow2 4
cp "$images/template.model" "$images/a.model"
qemu-img create -q -f qcow2 -b "$images/template.qcow2" -F qcow2 "$images/a.qcow2"
new_disk b qcow2 4
new_disk c raw 4
define_machine web01 a.qcow2
define_machine db01 b.qcow2
define_machine ci01 c.raw
for machine in web01 db01 ci01; do virsh start $machine >/dev/null; done

# --- Snapshots of before, between and after the backups -----------------------------------------------------------------------
change web01
snapshot web01 before
change web01 db01 ci01
save_all Full
save_all Incremental
snapshot db01 between # in the overlay, which it keeps from here on
change web01 db01 ci01
save_all Full
revert db01 between
revert web01 before

# --- A clone of a machine that is shut off, and memory that is saved in a file ---------------------------------------------------
save_all Incremental
virsh destroy ci01 >/dev/null
clone=$images/clone.qcow2
qemu-img create -q -f qcow2 -b "$(images_of ci01)" -F qcow2 "$clone"
backup Full
expect_disk "$images/c.model" "$clone" "the clone"
rm "$clone"
virsh start ci01 >/dev/null
save_all Full
[[ $(images_of ci01) == "$images/c.raw" ]] || fail "ci01 stays on $(images_of ci01)"
virsh dumpxml --inactive ci01 >"$work/ci01.full"
save_all Incremental
virsh save ci01 "$work/ci01.memory" >/dev/null
backup Full
grep -q "JobId $jobid: ci01 keeps .* the machine is off" "$dir/log/director.log" || fail "no word of the overlay that stays"
virsh restore "$work/ci01.memory" >/dev/null || fail "ci01 doesn't go on from its saved memory"
expect_guest ci01 "from its saved memory"

# --- A definition that is stored again, and one that isn't stored ---------------------------------------------------------------
change ci01
save_all Incremental
has_its_disk() { virsh domblklist --inactive ci01 | grep -qF " $(images_of ci01)"; }
virsh define "$work/ci01.full" >/dev/null # it names the image of before the Incrementals
wait_until 120 "ci01 with its newest data at its next start" has_its_disk
restart ci01
virsh destroy ci01 >/dev/null
kill -STOP "$(<"$dir/client.pid")" # somebody is faster than it
virsh define "$work/ci01.full" >/dev/null
! virsh start ci01 2>/dev/null || fail "ci01 has started on old data"
kill -CONT "$(<"$dir/client.pid")"
wait_until 120 "ci01 on its newest data" virsh start ci01
expect_guest ci01 "defined anew while it was off"
change ci01
save_all Incremental
restart ci01
virsh undefine ci01 >/dev/null
save_all Incremental
change ci01
virsh destroy ci01 >/dev/null
virsh define "$work/ci01.full" >/dev/null
virsh start ci01 >/dev/null
expect_guest ci01 "defined anew"

# --- A machine with a disk that can't be saved -----------------------------------------------------------------------------------
define_machine other template.qcow2
virsh undefine other >/dev/null
sed -i "s|<devices>|&<disk type='network'><source protocol='nbd'><host name='127.0.0.1'/></source><target dev='vdb'/></disk>|" "$work/other.xml"
virsh define "$work/other.xml" >/dev/null
id=$(start_job "run job=Other level=Full yes")
[[ $(end_of_job "$id") == [fE] ]] || fail "a job without one of the disks ended well"
grep -q "JobId $id: .*disk vdb of other lies in no file but in nbd" "$dir/log/director.log" || fail "no word of the disk"
expect_ok "$(start_plugin_restore "$id" 'virtual:$QEMU$N$0$F$Y$web01$again' "$work/again")" "the restore of the other machine"
expect_disk "$images/a.model" "$(images_of again)" "the machine beside the other one"

# --- A folder that fills up -------------------------------------------------------------------------------------------------------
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
images=/mnt write_disk small small 1024 19000 7
images=/mnt write_disk small small 20024 $((($(free_in_folder) - $(stat -c %b "$overlay") * 512 - 600000) / 2048)) 8
is_on_its_image() { [[ $(images_of small) == /mnt/small.qcow2 && ! -e $overlay ]]; }
wait_until 120 "the machine in the full folder back on its image" is_on_its_image
console "setbandwidth limit=0 client=$client" >/dev/null
[[ $(end_of_job "$id") == [fE] ]] || fail "a job whose machine had to go back to its images ended well"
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
