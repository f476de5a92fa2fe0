#!/usr/bin/env bash
# Jobs over several small volumes, volumes that are used again once their retention is over, and one with a bad place.
source "$(dirname "$0")/functions.sh"
mkdir -p "$dir/etc"
cat >"$dir/etc/more-director.conf" <<CONF
Pool { Name = Small; Pool Type = Backup; Label Format = "Small-"; Storage = storage; Recycle = yes; Auto Prune = yes
  Maximum Volume Bytes = 3 MB; Maximum Volumes = 4; Volume Retention = 1 second }
CONF
start_system

head -c 5000000 /dev/urandom >"$tree/big"
random_files "$tree" 300 20
entries "$tree" >"$work/saved"

backup Full pool=Small
restore "jobid=$jobid"
expect_same "$work/saved" "$restored$tree" "the tree over several volumes"
(($(ls "$volumes" | grep -c '^Small-') >= 2 )) || fail "one volume took more than its limit"
for file in "$volumes"/Small-*; do
    (($(stat -c %s "$file") <= 3000000)) || fail "$file is larger than its limit"
done

# Volumes that are out of use can be read all the same, and the catalog still knows what they hold.
row() { catalog "SELECT VolumeName,VolBytes,VolFiles,VolBlocks,VolStatus,VolJobs FROM Media ORDER BY MediaId"; }
row >"$work/before"
catalog "UPDATE Media SET Enabled=0"
restore "jobid=$jobid"
row | diff "$work/before" - || fail "a restore from a disabled volume changes what the catalog says of it"
catalog "UPDATE Media SET Enabled=1"

sleep 2.5 # until the retention is over, in whole seconds
backup Full pool=Small
restore "jobid=$jobid"
expect_same "$work/saved" "$restored$tree" "the tree on volumes used again"
(($(ls "$volumes" | grep -c '^Small-') <= 4)) || fail "more volumes than the pool may have"

# A bad place in the middle of a volume, which is the middle of the large file: the job says how to bring back all the others,
# and then which file is wrong.
backup Full pool=Default
damaged=$volumes/$(catalog "SELECT VolumeName FROM JobMedia JOIN Media USING (MediaId) WHERE JobId=$jobid LIMIT 1")
dd if=/dev/zero of="$damaged" bs=4096 seek=$(($(stat -c %s "$damaged") / 8192)) count=1 conv=notrunc status=none
restore_damaged() { # leaves what the job said in $work/said
    local id
    id=$(start_job "restore client=$client where=$work/salvaged jobid=$jobid all done yes")
    [[ $(end_of_job "$id") == [Ef] ]] || fail "a restore from a damaged volume ended well"
    catalog "SELECT LogText FROM Log WHERE JobId=$id" >"$work/said"
}
restore_damaged
grep -q 'start the storage daemon with the option -p' "$work/said" || fail "the job doesn't say how to go on: $(<"$work/said")"
grep -q "Restored only in part: $work/salvaged$tree/big\$" "$work/said" || fail "the job doesn't name the file that it broke off in: $(<"$work/said")"
kill_daemon storage
start_daemon storage -p
restore_damaged
grep -q "1 of the restored files .* may be wrong: $tree/big\$" "$work/said" || fail "the job doesn't name the file: $(<"$work/said")"
entries "$work/salvaged$tree" >"$work/now"
diff <(grep -v '[/	]big\b' "$work/saved") <(grep -v '[/	]big\b' "$work/now") || fail "other files differ"
! cmp -s "$tree/big" "$work/salvaged$tree/big" || fail "nothing was damaged"
