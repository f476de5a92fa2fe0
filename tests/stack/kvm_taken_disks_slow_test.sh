#!/usr/bin/env bash
# web01 had a disk that another machine has by now, and is restored over itself: that is refused as long as both would have it, and
# before anything is written. What others may have beside it is no reason to refuse.
source "$(dirname "$0")/kvm_functions.sh"
save_machines web01
start_systems
new_disk a qcow2 2
new_disk b qcow2 2
new_disk template qcow2 2
for disk in c d; do # on a template that has a machine of its own
    cp "$images/template.model" "$images/$disk.model"
    qemu-img create -q -f qcow2 -b "$images/template.qcow2" -F qcow2 "$images/$disk.qcow2"
done
define_machine template template.qcow2
define_machine db01 c.qcow2
define_machine web01 a.qcow2 b.qcow2
give_read_only() { virsh attach-disk $1 "$images/d.qcow2" vdd --subdriver qcow2 --mode readonly --config >/dev/null; } # MACHINE
give_read_only web01
virsh pool-define-as images dir --target "$images" >/dev/null

virsh start web01 >/dev/null
backup Full
ids=$jobid
write_disk web01 a 0 100 1
backup Incremental
ids+=,$jobid
virsh destroy web01 >/dev/null
newest=$(images_of web01 | sed -n 2p)
for machine in web01 db01; do virsh dumpxml --inactive $machine >"$work/$machine.xml"; done
kill_daemon client
cp -a "$images" "$work/kept"
cp "$dir/data/kvm/web01.json" "$work"
start_daemon client

set_up() { # all as it was after the backups
    local machine
    kill_daemon client
    for machine in web01 db01; do virsh undefine --snapshots-metadata $machine >/dev/null 2>&1 || true; done
    virsh pool-destroy images >/dev/null 2>&1 || true
    rm -r "${images:?}"/*
    cp -a "$work/kept/." "$images"
    cp "$work/web01.json" "$dir/data/kvm"
    for machine in web01 db01; do virsh define "$work/$machine.xml" >/dev/null; done
    start_daemon client
    jobs=$ids
    taken=$newest
    cp "$images/b.model" "$images/given.model"
}
take_out() { virsh detach-disk web01 vdb --config >/dev/null; }
give() { virsh attach-disk db01 "$taken" vdb --subdriver qcow2 --config >/dev/null; }
change() { # what db01 writes to it
    qemu-io -f qcow2 -c "write -q -P 2 200k 100k" "$taken" >/dev/null
    write_model given 200 100 2
}
expect_data() { # MACHINE MODEL IMAGE; leaves what is wrong in $problem
    if ! virsh start "$1" >/dev/null 2>"$work/answer"; then
        problem+="; $1 doesn't start: $(xargs <"$work/answer")"
        return
    fi
    virsh destroy "$1" >/dev/null
    qemu-img compare -q -f raw -F qcow2 "$images/$2.model" "$3" >/dev/null 2>&1 || problem+="; $1 has other data on $2"
}

# --- Refused ---------------------------------------------------------------------------------------------------------------
by_file() { take_out; give; change; }
by_another_path() { ln -sfn "$images" "$work/link"; taken=$work/link/${newest##*/}; by_file; }
by_its_pool() { # which is off
    take_out
    echo "<disk type='volume' device='disk'><driver name='qemu' type='qcow2'/><source pool='images' volume='${newest##*/}'/>
        <target dev='vdb' bus='virtio'/></disk>" >"$work/volume.xml"
    virsh pool-start images >/dev/null
    virsh attach-device db01 "$work/volume.xml" --config >/dev/null
    virsh pool-destroy images >/dev/null
    change
}
after_a_full() { # by its own image
    virsh start web01 >/dev/null
    backup Full
    virsh destroy web01 >/dev/null
    taken=$images/b.qcow2
    by_file
}
in_the_full_alone() { # the state to restore has it no more
    after_a_full
    jobs=$jobid
    virsh start web01 >/dev/null
    backup Incremental
    virsh destroy web01 >/dev/null
    jobs+=,$jobid
}
from_a_deleted_machine() { virsh undefine web01 >/dev/null; give; change; }
below_a_snapshot() {
    take_out
    give
    virsh snapshot-create-as db01 s --disk-only --diskspec vda,snapshot=no >/dev/null
    taken=$(images_of db01 | sed -n 2p)
    change
}
below_a_clone() { # of the newest image, or of IMAGE
    take_out
    taken=$images/clone.qcow2
    qemu-img create -q -f qcow2 -b "${1:-$newest}" -F qcow2 "$taken"
    give
    change
}

# --- Restored ----------------------------------------------------------------------------------------------------------------
below_a_clone_of_its_own_image() { below_a_clone "$images/b.qcow2"; }
under_another_target() { take_out; virsh attach-disk web01 "$newest" vdc --subdriver qcow2 --config >/dev/null; }
lost() { rm "$images"/[ab].qcow2*; }
deleted() { # and others may read one of its disks
    virsh undefine web01 >/dev/null
    give_read_only db01
}

faults=0
for row in by_file by_another_path by_its_pool after_a_full in_the_full_alone from_a_deleted_machine below_a_snapshot below_a_clone \
    restored: below_a_clone_of_its_own_image under_another_target lost deleted; do
    [[ $row != restored: ]] || { restored=1; continue; }
    set_up
    $row
    id=$(start_plugin_restore "$jobs" 'virtual:$QEMU$R$0$I$Y$web01')
    status=$(end_of_job "$id")
    problem=
    virsh pool-start images >/dev/null
    if [[ ${restored:-} ]]; then
        [[ $status == T ]] || problem+="; the restore ended with $status"
        expect_data web01 b "$(images_of web01 | grep /b)"
    else
        [[ $status == [fE] ]] || problem+="; the restore ended with $status"
        grep -q "JobId $id: .*$images/b[^ ]* is a disk of machine db01 by now: restore web01 as a new machine" "$dir/log/director.log" ||
            problem+="; no word of db01"
    fi
    if [[ $row != from_a_deleted_machine ]]; then
        expect_data web01 a "$(images_of web01 | grep /a)"
    elif virsh domstate web01 >/dev/null 2>&1; then
        problem+="; web01 is defined"
    fi
    [[ $taken == "$newest" && ${restored:-} ]] || expect_data db01 given "$taken"
    echo "$row: ${problem:-good}"
    [[ ! $problem ]] || faults=$((faults + 1))
done
((faults == 0)) || fail "$faults rows"

# A machine that was renamed keeps its disks, also when another one gets its name and is saved. What is known of them outlasts that: a
# new disk in the place of an old one never gets what the old machine wrote on top of it.
set_up
virsh domrename web01 old01 >/dev/null
new_disk again qcow2 2
define_machine web01 again.qcow2
backup Full
for jobs in "$ids" "$jobid"; do
    refused=$(start_plugin_restore "$jobs" 'virtual:$QEMU$R$0$I$Y$web01')
    [[ $(end_of_job "$refused") == [fE] ]] || fail "web01 is restored while old01 has its former disks"
    grep -q "JobId $refused: .*is a disk of machine old01 by now" "$dir/log/director.log" || fail "no word of old01"
done
problem=
expect_data web01 again "$(images_of web01)"
expect_data old01 a "$(images_of old01 | sed -n 1p)"
[[ ! $problem ]] || fail "after a refused restore$problem"
for machine in web01 old01; do virsh undefine $machine >/dev/null; done
cp "$images/again.qcow2" "$images/a.qcow2" # keeps the rights that it has
define_machine web01 a.qcow2
[[ $(end_of_job "$(start_job "run job=Machines level=Full yes")") == [fE] ]] || fail "a new disk is saved with old data on top of it"
expect_disk "$images/again.model" "$images/a.qcow2" "the new disk"
[[ $(images_of web01) == "$images/a.qcow2" ]] || fail "the new machine is on $(images_of web01)"
