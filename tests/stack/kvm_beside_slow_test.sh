#!/usr/bin/env bash
# What an administrator does with machines beside their backup: snapshots, templates, clones, saved memory, definitions that are
# stored again. After each job the guests see on their disks what they wrote, and every snapshot and clone
# is as it was.
source "$(dirname "$0")/kvm_functions.sh"
save_machines 'web01$db01$ci01'
cat >>"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Other; Include { Plugin = "virtual:/@VIRTUAL/QEMU/other\$web01" } }
Job { Name = Other; FileSet = Other; $job_settings }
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

# --- Clones of a machine that is shut off, and memory that is saved in a file ----------------------------------------------------
save_all Incremental
write_disk ci01 c 0 1000 0
virsh destroy ci01 >/dev/null
clone_machine ci01 ci02
virsh start ci02 >/dev/null
expect_guest_disk ci02 vda "$images/c.model" "the running clone"
clone=$images/clone.qcow2
qemu-img create -q -f qcow2 -b "$(images_of ci01)" -F qcow2 "$clone"
backup Full
expect_disk "$images/c.model" "$clone" "the clone"
rm "$clone"
virsh start ci01 >/dev/null
save_all Full
[[ $(images_of ci01) == "$images/c.raw" ]] || fail "ci01 stays on $(images_of ci01)"
remove_machine ci02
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
virsh destroy ci01 >/dev/null
virsh "define $work/ci01.full; start ci01" >/dev/null 2>&1 || true # by one program
wait_until 120 "ci01 on its newest data once more" virsh start ci01
expect_guest ci01 "defined and started in one go"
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
