#!/usr/bin/env bash
# A machine that writes all the time is saved by a Full and two Incrementals; each of the three states comes back as a new
# machine, bit for bit.
source "$(dirname "$0")/kvm_functions.sh"
save_machines web01 "Maximum Bandwidth = 20 mb/s" # so that the machine writes while it is saved
cp -r /usr/share/qemu "$work/qemu"
mkdir -p "$work/qemu/firmware"
perl -e 'print "\0" x 65520, "\xf4\xeb\xfd", "\0" x 13' >"$work/firmware" # it halts
cat >"$work/qemu/firmware/1.json" <<JSON
{"description": "", "interface-types": ["uefi"], "features": [], "tags": [], "targets": [{"architecture": "x86_64", "machines": ["*"]}],
"mapping": {"device": "flash", "executable": {"filename": "$work/firmware", "format": "raw"},
    "nvram-template": {"filename": "$work/firmware", "format": "raw"}}}
JSON
mount --bind "$work/qemu" /usr/share/qemu
start_systems
new_disk a raw 16
new_disk b qcow2 16
define_machine web01 a.raw b.qcow2
# The host chooses what it runs with.
sed -i "s|<os>|<features><acpi/></features><cpu mode='host-model'/>\
    <os firmware='efi'><firmware><feature enabled='no' name='secure-boot'/></firmware>|" "$work/web01.xml"
virsh undefine web01 >/dev/null
virsh define "$work/web01.xml" >/dev/null
virsh start web01 >/dev/null
cp "$images/system.iso" "$images/drivers.iso"
virsh change-media web01 hdd "$images/drivers.iso" --insert --live --config >/dev/null

# Each job saves what the disks hold as it starts; the machine writes at both ends of them while it reads.
jobs=()
save() { # LEVEL
    local number=${#jobs[@]} id at
    write_disk web01 a $((number * 100)) 64 $((number * 10 + 1))
    write_disk web01 b $((number * 100)) 64 $((number * 10 + 2))
    for model in a b; do cp "$images/$model.model" "$work/$model$number"; done
    id=$(start_job "run job=$job level=$1 yes")
    wait_for_snapshot "$id" web01
    for at in 0 8000 16000; do
        write_disk web01 a $at 200 $((number * 10 + 3))
        write_disk web01 b $at 200 $((number * 10 + 4))
    done
    expect_ok "$id" "the $1 backup"
    jobs+=("$id")
}
restore_machine() { # STATE
    local ids=${jobs[*]:0:$(($1 + 1))} folder=$work/new$1
    expect_ok "$(start_plugin_restore "${ids// /,}" "virtual:\$QEMU\$N\$0\$I\$Y\$web01\$new$1" "$folder")" "the restore of state $1"
    local new
    mapfile -t new < <(images_of "new$1")
    [[ ${new[0]} == "$folder"/* && ${new[1]} == "$folder"/* ]] || fail "the new machine has the disks ${new[*]}"
    expect_disk "$work/a$1" "${new[0]}" "disk a of state $1"
    expect_disk "$work/b$1" "${new[1]}" "disk b of state $1"
}

save Full
[[ $(images_of web01 | xargs) == "$images/a.raw $images/b.qcow2" ]] || fail "the machine isn't back on its images"
save Incremental
write_disk web01 a 5000 1000 0
save Incremental
virsh change-media web01 hdd --eject --live --config >/dev/null
rm "$images/drivers.iso"
for state in 0 1 2; do restore_machine $state; done
find "$work/new2" -type d -exec chmod a+x {} + # this system's daemons keep their folders to themselves
clone_machine new2 copy
virsh start copy >/dev/null
expect_guest_disk copy vda "$work/a2" "the clone of the restored machine"
virsh destroy copy >/dev/null
virsh start new2 >/dev/null || fail "the restored machine doesn't start"
grep -q "<cpu mode='host-model'" < <(virsh dumpxml --inactive new2) || fail "the restored machine wants the processor of its old host"
grep -q "drive hdd is empty now: there is no $images/drivers.iso" "$dir/log/director.log" || fail "no word of the missing medium"

# The next Full has all disks whole again, and no overlay is left. From its next start on they have other names.
rename_disks web01
save Full
[[ $(images_of web01 | xargs) == "$images/a.raw $images/b.qcow2" ]] || fail "the machine isn't back on its images"
[[ ! $(ls "$images" | grep snapshot) ]] || fail "left behind: $(ls "$images")"
write_disk web01 a 9000 64 99
write_disk web01 b 9000 64 98
virsh destroy web01 >/dev/null
virsh start web01 >/dev/null || fail "the machine doesn't start with disks of other names"
[[ $(images_of web01 | sort | xargs) == "$images/a.raw $images/b.qcow2" ]] || fail "the machine has started on $(images_of web01)"

# Somebody stores a definition of while the machine was on an overlay. It has written to the image below since.
overlay=$images/a.raw.dozuze_backup_snapshot_web01_1
qemu-img create -q -u -f qcow2 -b "$images/a.raw" -F raw "$overlay" 16M
virsh dumpxml --inactive web01 | perl -0pe "s|type='raw'(.*?)$images/a.raw'|type='qcow2'\$1$overlay'|s" >"$work/overlay.xml"
grep -q "$overlay" "$work/overlay.xml"
virsh define "$work/overlay.xml" >/dev/null
names_its_image() { [[ $(virsh domblklist --inactive web01) == *"$images/a.raw"$'\n'* ]]; }
wait_until 60 "a definition that names the image of the machine" names_its_image
virsh shutdown web01 >/dev/null; virsh destroy web01 >/dev/null
expect_disk "$images/a.model" "$images/a.raw" "disk a of the machine"
expect_disk "$images/b.model" "$images/b.qcow2" "disk b of the machine"

# It was saved on a host that guards its machines in another way.
virsh dumpxml --inactive web01 | sed "s|<devices>|<seclabel type='dynamic' model='apparmor' relabel='yes'/>&|" >"$work/guarded.xml"
virsh define "$work/guarded.xml" >/dev/null
! virsh start web01 2>/dev/null || fail "the machine has started"
backup Full
expect_ok "$(start_plugin_restore "$jobid" 'virtual:$QEMU$R$0$F$Y$web01')" "the restore over the machine"
virsh start web01 >/dev/null || fail "the machine doesn't start without the old host's guard"

# The definition of a clone may name images of its model, which the clone's jobs don't save.
virsh destroy web01 >/dev/null
virsh dumpxml --inactive web01 | perl -0pe "s| *<backingStore/>\n||g; s|b.qcow2'/>\K|<backingStore type='file'><format type='raw'/><source file='$images/system.iso'/></backingStore>|" >"$work/clone.xml"
virsh define "$work/clone.xml" >/dev/null
backup Full
expect_ok "$(start_plugin_restore "$jobid" 'virtual:$QEMU$N$0$F$Y$web01$clone' "$work/clone")" "the restore of a clone"
grep -q "can't start: its definition wants $work/clone$images/system.iso" "$dir/log/director.log" || fail "no word of the missing image"
