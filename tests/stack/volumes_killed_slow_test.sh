#!/usr/bin/env bash
# The storage daemon is killed while eight jobs write. What was finished before stays whole, what was cut is reported as
# failed, and the next jobs write behind the last whole block. A volume that lost data is never written to again.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<CONF
Job { Name = Slow; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Maximum Concurrent Jobs = 50; Allow Duplicate Jobs = yes
  Maximum Bandwidth = 1 mb/s }
Pool { Name = Single; Pool Type = Backup; Label Format = "Single-"; Storage = storage; Recycle = yes; Auto Prune = yes
  Volume Retention = 1 year; Maximum Volume Jobs = 1; Maximum Volumes = 2; Purge Oldest Volume = yes }
CONF
start_system

random_files "$tree" 1000 40
head -c 40000000 /dev/urandom >"$tree/large"
entries "$tree" >"$work/saved"

volume=$volumes/Volume-0001
size() { stat -c %s "$volume"; }
has_grown() { (($(size) > $1)); }
all_write() { (($(console "status storage=$storage" | grep -cE 'Files=[0-9,]+ Bytes=[0-9]+,[0-9]{3},[0-9]{3} ') == 8)); } # a block each

backup Full
finished=("$jobid")
for round in 1 2; do
    jobs=()
    size=$(size)
    for ((i = 0; i < 8; i++)); do jobs+=("$(start_job "run job=Slow level=Full yes")"); done
    wait_until 60 "eight jobs that write" all_write
    wait_until 60 "more of their data" has_grown $((size + 5000000 + RANDOM * 500))
    kill_daemon storage
    # It may have been in the middle of a block, but that can't be counted on.
    ((round == 1)) || truncate -s -1 "$volume"
    start_daemon storage
    for id in "${jobs[@]}"; do
        status=$(end_of_job "$id")
        [[ $status == [Ef] ]] || fail "JobId $id was cut and ended with '$status'"
    done
    backup Full
    finished+=("$jobid")
done
[[ ! -e $volumes/Volume-0002 ]] || fail "a volume was given up"
"$top/tests/tools/read_volume" "$volume" >"$work/read" || fail "the volume doesn't hold to its format"
(($(grep -c 'status=unfinished$' "$work/read") == 16 && $(grep -c 'status=T$' "$work/read") == 3)) ||
    fail "other sessions than those of the jobs: $(<"$work/read")"
for id in "${finished[@]}"; do
    restore "jobid=$id"
    expect_same "$work/saved" "$restored$tree" "JobId $id"
done

truncate -s -1 "$volume"
size=$(size)
jobid=$(start_job "run job=$job level=Full yes")
[[ $(end_of_job "$jobid") == W ]] || fail "no warning about the short volume"
(($(size) == size)) || fail "a volume that is shorter than it was has been written to"
restore "jobid=$jobid"
expect_same "$work/saved" "$restored$tree" "the backup on another volume"
grep -q 'Volume-0001.*Error' < <(console "list volumes") || fail "the short volume isn't marked"

# Whichever daemon is killed while a volume for one job gets its first data: the next job writes behind them, so no backup is
# given up for it.
backup Full pool=Single
finished=("$jobid")
size() { cat "$volumes"/Single-* | wc -c; }
for daemon in director storage; do
    size=$(size)
    jobid=$(start_job "run job=Slow level=Full pool=Single yes")
    wait_until 60 "its first data" has_grown $((size + 1000000))
    kill_daemon "$daemon"
    start_daemon "$daemon"
    end_of_job "$jobid" >/dev/null
done
backup Full pool=Single
for id in "${finished[@]}" "$jobid"; do
    restore "jobid=$id"
    expect_same "$work/saved" "$restored$tree" "JobId $id in a full pool"
done
