#!/usr/bin/env bash
# Eight jobs and a restore at once, with status, lists and a reload in between; every tree comes back whole.
source "$(dirname "$0")/functions.sh"
start_system

mkdir "$tree"/{1..20}
for folder in "$tree"/*; do random_files "$folder" 20 740; done
head -c 2000000 /dev/urandom >"$tree/large"
entries "$tree" >"$work/saved"
backup Full
first=$jobid

jobs=()
for ((i = 0; i < 8; i++)); do jobs+=("$(start_job "run job=$job level=Full yes")"); done
where=$work/meanwhile
restoring=$(start_job "restore client=$client where=$where jobid=$first all done yes")
console "status director" "status storage=$storage" "status client=$client" "list jobs" "list volumes" reload >/dev/null
expect_ok "$restoring" "the restore beside eight jobs"
expect_same "$work/saved" "$where$tree" "the tree restored beside eight jobs"
for id in "${jobs[@]}"; do
    expect_ok "$id" "one of eight jobs"
    restore "jobid=$id"
    expect_same "$work/saved" "$restored$tree" "the tree of JobId $id"
    rm -rf "$restored"
done
