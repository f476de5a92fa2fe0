#!/usr/bin/env bash
# Jobs with virtual machines that go wrong: whatever ends one, its machine goes back to its own images, nothing of the job is
# left, and the next jobs save and restore right.
source "$(dirname "$0")/kvm_functions.sh"
save_machines web01 "Allow Duplicate Jobs = yes; Maximum Concurrent Jobs = 5"
cat >>"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Unknown; Include { Plugin = "virtual:/@VIRTUAL/QEMU/web01\$nobody" } }
Job { Name = Unknown; FileSet = Unknown; $job_settings }
CONF
export STACK_ENV_client="ASAN_OPTIONS=detect_leaks=0 LD_PRELOAD=$preload$build/tests/preload/unreadable_files.so:$build/tests/preload/slow_merges.so UNREADABLE_FILES=$work/unreadable SLOW_MERGES=$work/slow"
mkdir "$work/unreadable"
start_systems
new_disk a raw 30
define_machine web01 a.raw
printf '#!/bin/sh\nexec qemu-system-x86_64 "$@"\n' >"$work/qemu"
chmod 755 "$work/qemu"
sed -i "s|<devices>|&<emulator>$work/qemu</emulator>|" "$work/web01.xml"
virsh undefine web01 >/dev/null
virsh define "$work/web01.xml" >/dev/null
virsh start web01 >/dev/null

byte=0
state() { # NUMBER: the guest writes, and what its disk then holds is kept
    byte=$((byte + 1))
    write_disk web01 a $((byte * 300)) 100 $byte
    cp "$images/a.model" "$work/state$1"
}
uses_images() {
    [[ $(images_of web01) == "$images/$1" ]] &&
        [[ $(cd "$images" && ls | grep -v -e model -e iso) == "$(printf '%s\n' "$@" | sort)" ]]
}
# The images that the machine has, and no other files lie beside them. The client tidies up after the job's end.
expect_images() { # FILE ...
    wait_until 120 "$* as the images of the machine, instead of $(images_of web01) and $(ls "$images" | xargs)" uses_images "$@"
}
expect_failure() { # JOBID WHAT
    local status
    status=$(end_of_job "$1")
    [[ $status == [fEA] ]] || fail "$2 (JobId $1) ended with '$status'"
}
# Starts a job that would take minutes, and returns while it sends the first image.
start_slow_job() { # LEVEL; leaves the JobId in $id
    write_disk web01 a 10000 6000 $((byte + 50))
    console "setbandwidth limit=40 client=$client" >/dev/null
    id=$(start_job "run job=Machines level=$1 yes")
    wait_for_snapshot "$id" web01
}
restored=0
expect_state() { # NUMBER JOBID,JOBID ...
    restored=$((restored + 1))
    expect_ok "$(start_plugin_restore "$2" "virtual:\$QEMU\$N\$0\$I\$Y\$web01\$new$restored" "$work/new$restored")" "the restore of $2"
    expect_disk "$work/state$1" "$(images_of "new$restored")" "the disk restored from $2"
}
client_is_clean() {
    local pid
    pid=$(<"$dir/client.pid")
    [[ ! $(pgrep -P "$pid") && ! $(ls -l "/proc/$pid/fd" | grep "$images") ]]
}

# --- Images that can't be read, cancelled jobs, no storage daemon ------------------------------------------------------------
unreadable=$work/unreadable/$(stat -c %i "$images/a.raw")
for level in Full Incremental; do
    for bytes in "" 5000000; do
        echo "$bytes" >"$unreadable"
        expect_failure "$(start_job "run job=Machines level=$level yes")" "the $level job that can read ${bytes:-no} bytes"
        expect_images a.raw
    done
    rm "$unreadable"
    for fault in cancel storage; do
        start_slow_job $level
        write_disk web01 a 0 100 $((byte + 100))
        if [[ $fault == cancel ]]; then console "cancel jobid=$id" >/dev/null; else kill_daemon storage; fi
        expect_failure "$id" "the $level job ($fault)"
        [[ $fault == cancel ]] || start_daemon storage
        wait_until 120 "the end of the job in the client" client_is_clean
        expect_images a.raw
    done
    console "setbandwidth limit=0 client=$client" >/dev/null
    state "$level"
    backup "$level"
    ids=${ids:+$ids,}$jobid
done
expect_state Full "${ids%,*}"
expect_state Incremental "$ids"
overlay=a.raw.dozuze_backup_snapshot_web01_$jobid
expect_images "$overlay" a.raw

# --- A client that dies with its job: the next one takes its overlay away ---------------------------------------------------
start_slow_job Incremental
kill_daemon client
expect_failure "$id" "the job of a killed client"
(export $STACK_ENV_client; start_daemon client)
state killed
backup Incremental
ids+=,$jobid
expect_images "a.raw.dozuze_backup_snapshot_web01_$jobid" "$overlay" a.raw
expect_state killed "$ids"

# --- A libvirt that is started anew meanwhile: the machine runs on, and goes back. Its emulator has gone with an upgrade -----------
start_slow_job Full
kill_libvirtd
mv "$work/qemu" "$work/new-qemu"
start_libvirtd
console "setbandwidth limit=0 client=$client" >/dev/null
expect_ok "$id" "the Full during a restart of libvirt"
expect_images a.raw
virsh dumpxml --inactive web01 >"$work/old.xml"
backup Incremental
ids=$id,$jobid
mv "$work/new-qemu" "$work/qemu"

# --- A client that dies while an overlay goes back into its image: an old definition doesn't start the machine on the mixture ------
overlay=$(images_of web01)
write_disk web01 a 0 20000 95
state merging
before=$(md5sum <"$images/a.raw")
has_changed() { [[ $(md5sum <"$images/a.raw") != "$before" ]]; }
touch "$work/slow"
id=$(start_job "run job=Machines level=Full yes")
wait_until 120 "a part of the overlay in its image" has_changed
kill_daemon client
rm "$work/slow"
expect_failure "$id" "the job of a killed client"
(export $STACK_ENV_client; start_daemon client)
has_no_merge() { [[ ! $(virsh blockjob web01 vda --info 2>&1) ]]; }
wait_until 120 "the end of the merge that a killed client has left" has_no_merge
kill_daemon client
virsh destroy web01 >/dev/null
virsh define "$work/old.xml" >/dev/null
! virsh start web01 2>/dev/null || fail "the machine has started on a mixture"
(export $STACK_ENV_client; start_daemon client)
is_on_overlay() { [[ $(images_of web01) == "$overlay" ]]; }
wait_until 120 "the machine on its newest data" is_on_overlay
virsh start web01 >/dev/null
backup Incremental
ids+=,$jobid
expect_state merging "$ids"

# --- Two jobs for one machine, and a machine that isn't there ---------------------------------------------------------------
state both
first=$(start_job "run job=Machines level=Incremental yes")
second=$(start_job "run job=Machines level=Incremental yes")
expect_ok "$first" "the first of two jobs"
expect_ok "$second" "the second of two jobs"
expect_state both "$ids,$first,$second"
expect_failure "$(start_job "run job=Unknown level=Full yes")" "a job with an unknown machine"
expect_images a.raw
grep -q "vmname:nobody is no exsist" "$dir/log/director.log" || fail "no word of the unknown machine"

# --- A machine that is put back on its image by hand: what it wrote to the lost job's overlay isn't lost --------------------------
start_slow_job Full
write_disk web01 a 0 100 98
kill_daemon client
expect_failure "$id" "the job of a killed client"
overlay=$(images_of web01)
virsh destroy web01 >/dev/null
virsh dumpxml web01 | sed "s|$overlay|$images/a.raw|; s|type='qcow2'|type='raw'|" |
    perl -0pe "s|<backingStore type.*?</backingStore>||s" >"$work/by_hand.xml"
virsh define "$work/by_hand.xml" >/dev/null
! virsh start web01 2>/dev/null || fail "the machine has started on old data"
(export $STACK_ENV_client; start_daemon client)
wait_until 120 "the machine on its newest data" is_on_overlay
virsh start web01 >/dev/null
backup Full
expect_images a.raw
expect_disk "$images/a.model" "$images/a.raw" "the disk that was put back"

# One without a stored definition has gone when it is off, and its description doesn't know of the overlay.
virsh undefine web01 >/dev/null
knows_nothing_to_merge() { ! grep -q vtPending "$dir/data/kvm/web01.json"; }
for fault in "" client; do # saved to a file it goes on from there, with the images that it had
    start_slow_job Full
    write_disk web01 a 0 100 95
    [[ ! $fault ]] || kill_daemon $fault
    virsh save web01 "$work/memory" >/dev/null
    if [[ $fault ]]; then
        expect_failure "$id" "the job of a killed client"
        (export $STACK_ENV_client; start_daemon client)
    else
        console "setbandwidth limit=0 client=$client" >/dev/null
        expect_ok "$id" "the Full of a machine that is saved to a file"
    fi
    wait_until 120 "the client to let the machine's overlay alone" knows_nothing_to_merge
    virsh restore "$work/memory" >/dev/null || fail "the machine doesn't go on from its saved memory"
done
start_slow_job Full
write_disk web01 a 0 100 96
kill_daemon client
expect_failure "$id" "the job of a killed client"
virsh destroy web01 >/dev/null
! virsh create "$work/by_hand.xml" 2>/dev/null || fail "the machine without a definition has started on old data"
(export $STACK_ENV_client; start_daemon client)
starts_again() { virsh create "$work/by_hand.xml" >/dev/null 2>&1; }
wait_until 120 "a machine without a definition that starts again" starts_again
cmp "$images/a.model" "$images/a.raw" || fail "it lacks what it wrote last"
virsh define "$work/by_hand.xml" >/dev/null

# When that is meant, and it runs there: the overlay with its last data stays, and the one below, which holds none.
overlays=()
for i in 1 2; do
    backup Incremental
    overlays+=("a.raw.dozuze_backup_snapshot_web01_$jobid")
done
write_disk web01 a 0 100 99
kill_daemon client
virsh destroy web01 >/dev/null
virsh define "$work/by_hand.xml" >/dev/null
chmod u+w "$images/a.raw"
virsh start web01 >/dev/null
write_disk web01 a 200 100 97
(export $STACK_ENV_client; start_daemon client)
backup Full
expect_images a.raw "${overlays[@]}"
grep -q "the overlay $images/${overlays[1]} stays" "$dir/log/director.log" || fail "no word of the overlay that stays"
