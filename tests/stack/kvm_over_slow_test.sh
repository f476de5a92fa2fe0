#!/usr/bin/env bash
# Restores over the machine itself: only when that can do no harm, and to nothing else. And what the console is told.
source "$(dirname "$0")/kvm_functions.sh"
save_machines 'web01$db01'
start_systems
for disk in a b; do new_disk $disk qcow2 8; done
define_machine web01 a.qcow2
define_machine db01 b.qcow2
virsh start web01 >/dev/null
virsh start db01 >/dev/null
change() { # BYTE
    write_disk web01 0 a $(($1 * 300)) 100 "$1"
    write_disk db01 0 b $(($1 * 300)) 100 "$1"
}
expect_refused() { # WHAT JOBID,... OPTIONS [FOLDER]
    local status
    status=$(end_of_job "$(start_plugin_restore "${@:2}")")
    [[ $status == [fE] ]] || fail "$1 ended with '$status'"
}

change 1
cp "$images/a.model" "$work/a.full"
backup Full; full=$jobid
change 2
backup Incremental

original='virtual:$QEMU$R$0$F$Y$web01'
new='virtual:$QEMU$N$0$F$Y$web01$new'
expect_ok "$(start_plugin_restore "$full" "$new" "$work/new")" "the restore as a new machine"
expect_refused "a restore over a running machine" "$full" "$original"
expect_refused "a new machine with the name of another one" "$full" 'virtual:$QEMU$N$0$F$Y$web01$db01' "$work/other"
expect_refused "a new machine without a folder" "$full" 'virtual:$QEMU$N$0$F$Y$web01$other'
expect_refused "a restore over the disks of another machine" "$full" 'virtual:$QEMU$N$0$F$Y$web01$other' "$work/new"
expect_refused "the old description for a machine that is there" "$full" 'virtual:$QEMU$B$0$F$Y$web01' "$work/other"
mount -t tmpfs -o size=4m tmpfs /mnt # in this test's namespace
expect_refused "a restore without room" "$full" 'virtual:$QEMU$N$0$F$Y$web01$other' /mnt
! virsh domstate other >/dev/null 2>&1 || fail "a machine is defined on half of its disks"
expect_disk "$work/a.full" "$(images_of new)" "the disk of the new machine"

virsh destroy web01 >/dev/null
# It is another one of the same name by now.
virsh dumpxml --inactive web01 | sed '/<uuid>/d' >"$work/another.xml"
virsh undefine web01 >/dev/null
virsh define "$work/another.xml" >/dev/null
expect_refused "a restore into a folder for a machine that is there" "$full" "$original" "$work/other"
expect_ok "$(start_plugin_restore "$full" "$original")" "the restore over the machine"
[[ $(images_of web01) == "$images/a.qcow2" ]] || fail "the machine is on $(images_of web01)"
expect_disk "$work/a.full" "$images/a.qcow2" "the machine's disk"
[[ ! $(ls "$images" | grep snapshot_web01) ]] || fail "left behind: $(ls "$images")"
list=$(ask_client 2 'agenttype=Q,msg={"strOperType":"GV","strDriverType":"QEMU"}')
for machine in '"bActive":true,"bAuto":false,"bPersistent":true,"strName":"db01","strState":"RUNNING"' \
    '"bActive":false,"bAuto":false,"bPersistent":true,"strName":"web01","strState":"SHUTOFF"'; do
    [[ $list == '{"vtVM":['*"{$machine}"* ]] || fail "the console's list is $list"
done

# What comes next is saved on top of both: the machine that was restored, and the one that went on.
cp "$work/a.full" "$images/a.model"
virsh start web01 >/dev/null
change 3
for disk in a b; do cp "$images/$disk.model" "$work/$disk.after"; done
ids=$full,$jobid
backup Incremental
for machine in web01:a db01:b; do
    name=${machine%:*}
    expect_ok "$(start_plugin_restore "$ids,$jobid" "virtual:\$QEMU\$N\$0\$I\$Y\$$name\$after$name" "$work/after$name")" "the last restore"
    expect_disk "$work/${machine#*:}.after" "$(images_of "after$name")" "the disk of $name"
done
