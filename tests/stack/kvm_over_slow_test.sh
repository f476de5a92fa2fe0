#!/usr/bin/env bash
# Restores over the machine itself: only when that can do no harm, and to nothing else. And what the console is told.
source "$(dirname "$0")/kvm_functions.sh"
machine_user=root # whom no right keeps out
save_machines 'web01$db01'
cat >>"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Second; Include { Plugin = "virtual:/@VIRTUAL/QEMU/second" } }
Job { Name = Second; FileSet = Second; $job_settings }
CONF
export STACK_ENV_client="ASAN_OPTIONS=detect_leaks=0 LD_PRELOAD=$preload$build/tests/preload/slow_starts.so"
start_systems
for disk in a b c; do new_disk $disk qcow2 8; done
define_machine web01 a.qcow2 c.qcow2
sed -i "s|</devices>|<graphics type='vnc' passwd='secret'><listen type='none'/></graphics></devices>|" "$work/web01.xml"
virsh undefine web01 >/dev/null
virsh define "$work/web01.xml" >/dev/null
define_machine db01 b.qcow2
virsh start web01 >/dev/null
virsh start db01 >/dev/null
change() { # BYTE
    write_disk web01 a $(($1 * 300)) 100 "$1"
    write_disk db01 b $(($1 * 300)) 100 "$1"
}
expect_refused() { # WHAT JOBID,... OPTIONS [FOLDER]
    local status
    status=$(end_of_job "$(start_plugin_restore "${@:2}")")
    [[ $status == [fE] ]] || fail "$1 ended with '$status'"
}

change 1
cp "$images/a.model" "$work/a.full"
backup Full; full=$jobid
sleep 1 # an image is known by its size and the second of its last change
ids=$full
for step in 2 3; do
    change $step
    backup Incremental
    ids+=,$jobid
done
for disk in a c; do cp "$images/$disk.model" "$work/$disk.last"; done
write_disk web01 c 300 100 9 # in its overlay alone

original='virtual:$QEMU$R$0$F$Y$web01'
new='virtual:$QEMU$N$0$F$Y$web01$new'
mkdir -p "$work/new$images"
install -m 400 /dev/null "$work/new$images/a.qcow2" # as a machine that was saved there has left it
expect_ok "$(start_plugin_restore "$full" "$new" "$work/new")" "the restore as a new machine"
expect_refused "a restore over a running machine" "$full" "$original"
expect_refused "a new machine with the name of another one" "$full" 'virtual:$QEMU$N$0$F$Y$web01$db01' "$work/other"
expect_refused "a new machine without a folder" "$full" 'virtual:$QEMU$N$0$F$Y$web01$other'
expect_refused "a restore over the disks of another machine" "$full" 'virtual:$QEMU$N$0$F$Y$web01$other' "$work/new"
expect_refused "the old description for a machine that is there" "$full" 'virtual:$QEMU$B$0$F$Y$web01' "$work/other"
mount -t tmpfs -o size=4m tmpfs /mnt # in this test's namespace
expect_refused "a restore without room" "$full" 'virtual:$QEMU$N$0$F$Y$web01$other' /mnt
! virsh domstate other >/dev/null 2>&1 || fail "a machine is defined on half of its disks"
expect_disk "$work/a.full" "$(images_of new | sed -n 1p)" "the disk of the new machine"
virsh start new >/dev/null || fail "the new machine doesn't start"
virsh destroy new >/dev/null

virsh destroy web01 >/dev/null
# It is another one of the same name by now.
virsh dumpxml --inactive --security-info web01 | sed "/<uuid>/d" >"$work/another.xml"
virsh undefine web01 >/dev/null
virsh define "$work/another.xml" >/dev/null
expect_refused "a restore into a folder for a machine that is there" "$full" "$original" "$work/other"

# What others stand on, and snapshots: nothing is written before it is refused.
expect_machine() { # MODEL OF DISK a, WHAT
    expect_disk "$1" "$(images_of web01 | grep /a)" "disk a after $2"
    expect_disk "$images/c.model" "$(images_of web01 | grep /c)" "disk c after $2"
}
qemu-img create -q -f qcow2 -b "$images/a.qcow2" -F qcow2 "$images/clone.qcow2"
expect_refused "a restore over an image on which a clone stands" "$full" "$original"
rm "$images/clone.qcow2"
virsh snapshot-create-as web01 before >/dev/null
expect_refused "a restore over snapshots" "$full" "$original"
virsh snapshot-delete web01 before >/dev/null
qemu-img snapshot -c forgotten "$images/a.qcow2" # as a restore brings it from a machine that had snapshots
replace=never expect_refused "a restore that replaces nothing, over a machine" "$full" "$original"
grep -q "web01 is there already, and stays as it is: replace=always" "$dir/log/director.log" || fail "no word of replace=always"
replace=ifnewer expect_refused "a restore of older images over others" "$full" 'virtual:$QEMU$F$0$F$Y$web01' "$work/new"
expect_machine "$images/a.model" "refused restores"
expect_disk "$work/a.full" "$(images_of new | sed -n 1p)" "an image that stays"

# One of its disks: the other one keeps what it has, whatever their names are by now. Then an Incremental without those before it, which would fit no more.
names=$(catalog "SELECT GROUP_CONCAT(FileIndex ORDER BY FileIndex) FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
    WHERE JobId = $full AND Path LIKE '%/web01/%' AND Name != 'c.qcow2'")
rename_disks web01
rm "$dir/data/kvm/web01.json" # as on a host that was set up anew
expect_ok "$(items=$names start_plugin_restore "$full" "$original")" "the restore of one disk"
[[ $(stat -c %A "$images/a.qcow2") == -rw* ]] || fail "the machine can't write to its restored disk"
expect_machine "$work/a.full" "the restore of one disk"
[[ $(images_of web01 | grep /a) == "$images/a.qcow2" ]] || fail "the machine is on $(images_of web01)"
expect_refused "an Incremental alone" "$jobid" "$original"
expect_machine "$work/a.full" "an Incremental alone"
grep -q "passwd='secret'" < <(virsh dumpxml --security-info web01) || fail "the console has lost its password"
no_descriptions() { [[ ! $(ls "$dir/data/kvm" | grep restored) ]]; }
wait_until 120 "the end of the restored descriptions" no_descriptions
[[ ! $(ls "$images" | grep 'a\..*snapshot_web01') ]] || fail "left behind: $(ls "$images")"
list=$(ask_client 2 'agenttype=Q,msg={"strOperType":"GV","strDriverType":"QEMU"}')
for machine in '"bActive":true,"bAuto":false,"bPersistent":true,"strName":"db01","strState":"RUNNING"' \
    '"bActive":false,"bAuto":false,"bPersistent":true,"strName":"web01","strState":"SHUTOFF"'; do
    [[ $list == '{"vtVM":['*"{$machine}"* ]] || fail "the console's list is $list"
done

# The images of one disk alone, up to the last Incremental, for a machine that is on the first of them.
expect_ok "$(items=1 start_plugin_restore "$ids" 'virtual:$QEMU$R$0$I$Y$web01')" "the restore of a disk without a description"
expect_machine "$work/a.last" "the restore of a disk without a description"

# All of it, on a host that knows nothing of its backups. A definition of before doesn't take the machine back from there.
kill_daemon client
rm "$dir"/data/kvm/*
start_daemon client
virsh dumpxml --inactive --security-info web01 >"$work/old.xml"
expect_refused "a chain with a gap" "$full,${ids##*,}" 'virtual:$QEMU$R$0$I$Y$web01'
grep -q "If this breaks off, restore it again, from the Full on" "$dir/log/director.log" || fail "no word of half a restore"
! virsh start web01 2>/dev/null || fail "the machine has started on half of its disks"
expect_ok "$(start_plugin_restore "$ids" 'virtual:$QEMU$R$0$I$Y$web01')" "the restore of a chain"
for disk in a c; do cp "$work/$disk.last" "$images/$disk.model"; done
restored=$(images_of web01)
virsh define "$work/old.xml" >/dev/null
on_restored_disks() { [[ $(images_of web01) == "$restored" ]]; }
wait_until 120 "the restored disks in place of $(images_of web01)" on_restored_disks
expect_machine "$images/a.model" "an old definition"

# What comes next is saved on top of both: the machine that was restored, and the one that went on.
virsh start web01 >/dev/null
change 4
for disk in a b; do cp "$images/$disk.model" "$work/$disk.after"; done
backup Incremental
for machine in web01:a db01:b; do
    name=${machine%:*}
    expect_ok "$(start_plugin_restore "$ids,$jobid" "virtual:\$QEMU\$N\$0\$I\$Y\$$name\$after$name" "$work/after$name")" "the last restore"
    expect_disk "$work/${machine#*:}.after" "$(images_of "after$name" | sed -n 1p)" "the disk of $name"
done

# An older overlay that somebody attaches as raw isn't what the machine wrote last, though it runs on that. The job says which one is.
virsh destroy web01 >/dev/null
newest=$(images_of web01 | grep /a)
older=$(qemu-img info "$newest" | sed -n 's/^backing file: //p')
target=$(virsh domblklist web01 | awk -v image="$newest" '$2 == image { print $1 }')
virsh detach-disk web01 $target --config >/dev/null
virsh attach-disk web01 "$older" $target --config >/dev/null
virsh start web01 >/dev/null
refused=$(start_job "run job=Machines level=Incremental yes")
[[ $(end_of_job "$refused") == [fE] ]] || fail "garbage is saved from an older overlay"
[[ $(stat -c %A "$newest") == *w* && $(stat -c %A "$older") != *w* ]] || fail "an older overlay takes the place of the newest one"
virsh destroy web01 >/dev/null
attach_as_told web01 $target "$refused"
virsh start web01 >/dev/null
expect_guest_disk web01 $target "$images/a.model" "after an older overlay attached as raw"
virsh destroy db01 >/dev/null # which isn't told to take what web01 has
virsh attach-disk db01 "$older" vdd --config >/dev/null
refused=$(start_job "run job=Machines level=Incremental yes")
[[ $(end_of_job "$refused") == [fE] ]] || fail "garbage of another machine is saved"
grep -q "JobId $refused: .*disk vdd of db01 .* detach the disk, which belongs to machine web01\." "$dir/log/director.log" ||
    fail "no word of the machine that has the disk"
virsh detach-disk db01 vdd --config >/dev/null
virsh start db01 >/dev/null

# Somebody takes the machine back to its own images in between: what earlier jobs have of its overlays is no part of it any more. And
# whoever looks for the last sound state restores one after the other.
ids+=,$jobid
cp "$images/c.model" "$work/c.after"
# Its folder has another name in the definition from here on.
ln -s "$images" "$work/moved"
virsh dumpxml --inactive --security-info web01 | sed "s|'$images/\([ac]\)|'$work/moved/\1|" >"$work/moved.xml"
virsh define "$work/moved.xml" >/dev/null
virsh destroy web01 >/dev/null
virsh start web01 >/dev/null
above=$(images_of web01 | grep /a)
chmod u+w "$images/a.qcow2"
virsh blockcommit web01 "$above" --active --pivot >/dev/null
for disk in a c; do write_disk web01 $disk 0 1000 5; done
backup Incremental
cp "$images/a.model" "$work/a.back"
cp "$images/c.model" "$work/c.back"
virsh destroy web01 >/dev/null
restore_over() { # STATE JOBID,...
    expect_ok "$(start_plugin_restore "$2" 'virtual:$QEMU$R$0$I$Y$web01')" "the restore of state $1"
    virsh start web01 >/dev/null || fail "the machine doesn't start on state $1"
    virsh destroy web01 >/dev/null
    for disk in a c; do expect_disk "$work/$disk.$1" "$(images_of web01 | grep /$disk)" "disk $disk of state $1"; done
}
restore_over back "$ids,$jobid"
virsh undefine web01 >/dev/null
restore_over after "$ids"
virsh undefine web01 >/dev/null
expect_ok "$(start_plugin_restore "$ids" 'virtual:$QEMU$R$0$I$Y$web01' "$work/beside")" "the restore into a folder"
grep -q "web01 is defined as it was: .* not with those that came back below $work/beside" "$dir/log/director.log" ||
    fail "no word of where the images are"
virsh undefine web01 >/dev/null
restore_over last "${ids%,*}"

# Where nothing is known of its overlays, as on another host with the same folder, they are found beside the images. Two machines
# can't have them.
for disk in a c; do cp "$work/$disk.last" "$images/$disk.model"; done
kill_daemon client
rm "$dir"/data/kvm/*
start_daemon client
virsh dumpxml --inactive --security-info web01 | sed "s/\.dozuze_backup_snapshot_[^']*//" >"$work/usual.xml"
sed "/<uuid>/d; /<mac /d; s|<name>web01|<name>second|" "$work/usual.xml" >"$work/second.xml"
virsh define "$work/second.xml" >/dev/null
[[ $(end_of_job "$(start_job "run job=Second level=Full yes")") == [fE] ]] || fail "a machine is saved with old data"
grep -q "disk vd. of second is out of date" "$dir/log/director.log" || fail "no word of the newer disk"
virsh undefine second >/dev/null
virsh define "$work/usual.xml" >/dev/null
backup Full
expect_machine "$images/a.model" "a Full where nothing was known"
