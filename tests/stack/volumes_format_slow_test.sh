#!/usr/bin/env bash
# Volumes are read back by their format alone, with none of the daemons' code: those of many jobs at once, those with a
# size limit, and those that are used again or relabelled.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<CONF
Pool { Name = Small; Pool Type = Backup; Label Format = "Small-"; Storage = storage; Recycle = yes; Auto Prune = yes
  Maximum Volume Bytes = 3 MB; Volume Retention = 365 days }
Pool { Name = Ring; Pool Type = Backup; Label Format = "Ring-"; Storage = storage; Recycle = yes; Auto Prune = yes
  Maximum Volume Bytes = 3 MB; Maximum Volumes = 2; Volume Retention = 1 second }
Job { Name = Spread; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Small; Messages = Standard; Maximum Concurrent Jobs = 50; Allow Duplicate Jobs = yes; Prefer Mounted Volumes = no }
CONF
start_system

read_volumes() { # ARGUMENTS
    "$top/tests/tools/read_volume" "$@" >"$work/read" || { cat "$work/read" >&2; fail "the volumes don't hold to their format"; }
}
expect_saved() { # JOBID VOLUME...
    rm -rf "$work/extracted"
    read_volumes --job="$1" --extract="$work/extracted" "${@:2}"
    expect_same "$work/saved" "$work/extracted$tree" "what the volumes hold of JobId $1"
}

mkdir "$tree/folder"
random_files "$tree/folder" 300 20
head -c 2000000 /dev/urandom >"$tree/large"
truncate -s 3M "$tree/holes"
echo end >>"$tree/holes"
ln "$tree/large" "$tree/folder/linked"
ln -s large "$tree/soft"
entries "$tree" >"$work/saved"

# On one device, and spread over all of them
for name in "$job" Spread; do
    jobs=()
    for ((i = 0; i < 8; i++)); do jobs+=("$(start_job "run job=$name level=Full pool=Small yes")"); done
    for id in "${jobs[@]}"; do expect_ok "$id" "one of eight jobs"; done
    for id in "${jobs[@]}"; do expect_saved "$id" "$volumes"/Small-*; done
done
! grep -A 1 'Warning: For Volume' "$dir/log/director.log" || fail "a volume isn't what the catalog knows"

storage_pid=$(<"$dir/storage.pid")
if ! grep -q 'lib[at]san' "/proc/$storage_pid/maps"; then
    used=$(awk '/^VmHWM/ { print $2 }' "/proc/$storage_pid/status")
    ((used < 20000 + 8 * 2 * 504)) || fail "eight jobs take $used kB of the storage daemon's memory"
fi

# Two volumes take three backups: the first is used again from its beginning. Of jobs that end within one second the later
# ones are dated on.
retention_is_over() { (($(catalog "SELECT MAX(JobTDate) + 2 FROM Job") < EPOCHSECONDS)); }
for _ in 1 2 3; do
    backup Full pool=Ring
    wait_until 60 "the end of the retention" retention_is_over
done
grep -q 'Recycled volume "Ring-' "$dir/log/director.log" || fail "no volume was used again"
grep -q 'Recycled volume "Ring-.*previous data lost' "$dir"/log/dozuzedevice*.log || fail "the storage host's log doesn't name it"
expect_saved "$jobid" "$volumes"/Ring-*

old=$(basename "$(ls "$volumes"/Ring-* | head -n 1)")
console "purge volume=$old" "relabel storage=$storage drive=0 oldvolume=$old volume=Ring-new pool=Ring" >"$work/relabelled"
grep -q 'OK label' "$work/relabelled" || fail "no new label: $(<"$work/relabelled")"
[[ ! -s $volumes/$old ]] || fail "the old label's volume still holds data"
rm "$volumes/$old"
backup Full pool=Ring
expect_saved "$jobid" "$volumes"/Ring-*
