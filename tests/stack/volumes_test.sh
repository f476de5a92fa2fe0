#!/usr/bin/env bash
# Jobs over several small volumes, and volumes that are used again once their retention is over.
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
