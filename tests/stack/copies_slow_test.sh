#!/usr/bin/env bash
# Copies and migrations: backups come back from their new volumes, as of each point, when the old ones are gone.
source "$(dirname "$0")/functions.sh"
for name in from1 from2 to1 to2 only; do
    mkdir -p "$dir/${name%[12]}"
    echo "Device { Name = $name; Media Type = ${name%[12]}; Device Type = File; Archive Device = \"$dir/${name%[12]}\"; Label Media = yes
      Random Access = yes; Automatic Mount = yes; Removable Media = no; Always Open = no; Maximum Concurrent Jobs = 5 }"
done >"$dir/etc/more-storage.conf"
echo 'Autochanger { Name = single; Device = only; Changer Device = /dev/null; Changer Command = /dev/null }' >>"$dir/etc/more-storage.conf"
start_system
password=$(sed -n 's/^Storage {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
pool() { # NAME NEXT_POOL DEVICE ...
    echo "Storage { Name = $1; Address = 127.0.0.1; SD Port = $storage_port; Password = \"$password\"; Media Type = $1
      Maximum Concurrent Jobs = 5; $(printf 'Device = %s; ' "${@:3}") }
    Pool { Name = $1; Pool Type = Backup; Label Format = \"$1-\"; Storage = $1; Next Pool = $2; Maximum Volume Bytes = 20 MB }"
}
job() { # NAME TYPE POOL MORE
    echo "Job { Name = $1; Type = $2; Agent Type = file_system; Client = client; FileSet = Listed; Pool = $3; Messages = Standard
      Allow Duplicate Jobs = yes; Maximum Concurrent Jobs = 5; $4 }"
}
{
    pool from to from1 from2
    pool to from to1 to2
    pool only only single | sed 's/Device = single;/& Autochanger = yes;/'
    pool disk disk disk1 | sed 's/Device = disk1;/& Autochanger = yes;/; s/Media Type = disk/Media Type = Disk/' # it has no changer
    job Saved Backup from "Level = Incremental"
    job Exact Backup from "Level = Incremental; Accurate = yes; Write Bootstrap = \"$dir/exact.bsr\""
    job Copies Copy from "Selection Type = PoolUncopiedJobs; Maximum Spawned Jobs = 10"
    job Moves Migrate from "Selection Type = Job; Selection Pattern = Exact"
    job Back Migrate to "Selection Type = Job; Selection Pattern = Exact"
    job Single Backup only ""
    job Alone Copy only "Selection Type = PoolUncopiedJobs"
    job AloneOnDisk Copy disk "Selection Type = PoolUncopiedJobs"
} >"$dir/etc/more-director.conf"
console reload >/dev/null

no_job_runs() { [[ $(console "status director") == *"No Jobs running."* ]]; }
states=()
save() { # LEVEL
    backup "$1"
    entries "$tree" >"$work/state$jobid"
    states+=("$jobid")
}
value() { catalog "SELECT $1 FROM Job WHERE JobId=$2"; }

mkdir -p "$tree/folder"
random_files "$tree/folder" 80 2500
head -c 3000000 /dev/urandom >"$tree/large"
printf 'linked' >"$tree/one"
chown 1234:5678 "$tree/one"
ln "$tree/one" "$tree/folder/two"
ln -s ../large "$tree/folder/symbolic"
mkfifo "$tree/pipe"
touch -d '2001-02-03 04:05:06' "$tree/large" "$tree/folder"

# --- Copies ---------------------------------------------------------------------------------------------------------
job=Saved
save Full
printf 'later' >"$tree/folder/2"
ln "$tree/one" "$tree/three"
save Incremental
chmod 640 "$tree/folder/3"
head -c 700000 /dev/urandom >"$tree/folder/4"
save Incremental
originals=$(IFS=,; echo "${states[*]}")
expect_ok "$(start_job "run job=Copies yes")" "the copy"
wait_until 300 "the copies that it has started" no_job_runs
copies=$(catalog "SELECT COUNT(*) FROM Job N JOIN Job O ON (N.PriorJobId=O.JobId) WHERE O.JobId IN ($originals) AND N.Type='C'
    AND N.JobStatus='T' AND O.Type='B' AND N.StartTime=O.StartTime AND N.JobTDate=O.JobTDate AND N.Level=O.Level")
((copies == 3)) || fail "$copies of 3 backups have a copy in their place"
expect_ok "$(start_job "run job=Copies yes")" "a second copy job"
[[ $(catalog "SELECT COUNT(*) FROM Job WHERE Type='C'") == 3 ]] || fail "a backup was copied twice"

# The originals are lost with their disk: their copies are backups now.
rm -r "$dir/from"/*
for volume in $(catalog "SELECT VolumeName FROM Media WHERE VolumeName LIKE 'from-%'"); do console "purge volume=$volume" >/dev/null; done
for id in "${states[@]}"; do
    copy=$(catalog "SELECT JobId FROM Job WHERE PriorJobId=$id AND Type='B'")
    [[ $copy ]] || fail "no copy has taken the place of JobId $id"
    restored=$work/at$id
    expect_ok "$(start_job "restore client=$client where=$restored all done yes" 12 "$copy")" "the restore of a state"
    expect_same "$work/state$id" "$restored$tree" "the state at JobId $id, from its copy"
done
printf 'after the copy' >"$tree/folder/9"
save Incremental
restore "select current"
expect_same "$work/state$jobid" "$restored$tree" "an Incremental on top of copies"

# --- Migrations there and back, and what can't be ---------------------------------------------------------------------
job=Exact
save Full
rm "$tree/folder/5"
save Incremental
moved=${states[*]: -2}
expect_ok "$(start_job "run job=Moves yes")" "the migration"
wait_until 300 "the migrations that it has started" no_job_runs
expect_ok "$(start_job "run job=Back yes")" "the migration back"
wait_until 300 "the migrations that it has started" no_job_runs
for id in $moved; do [[ $(value Type "$id") == M ]] || fail "JobId $id hasn't moved"; done
rm -r "$dir/to"/*
restored=$work/bootstrap
expect_ok "$(start_job "run job=Restore restoreclient=$client bootstrap=$dir/exact.bsr where=$restored yes")" "the restore by the bootstrap file"
rm "$restored$tree/folder/5" # such a file only adds
touch -r "$tree/folder" "$restored$tree/folder"
expect_same "$work/state${states[-1]}" "$restored$tree" "what the bootstrap file names after migrations"
printf 'after the migration' >"$tree/folder/9"
save Incremental
restored=$work/moved
expect_ok "$(start_job "restore client=$client where=$restored all done yes" 12 "$jobid")" "the restore after migrations"
expect_same "$work/state$jobid" "$restored$tree" "an Incremental on top of moved backups"

# A copy to the device that it reads from would wait for ever, and hold up the others there.
job=Single
backup Full
for refused in "Alone" "Alone jobid=$jobid" "AloneOnDisk" "Single level=VirtualFull"; do
    console "run job=$refused yes" >/dev/null
    id=$(catalog "SELECT MAX(JobId) FROM Job WHERE Name='${refused%% *}'")
    [[ $(end_of_job "$id") == [Ef] ]] || fail "$refused: from a device to itself, and it doesn't fail"
    grep -q "JobId $id: .*reads\? from the device that it writes to" "$dir/log/director.log" || fail "$refused wasn't refused by name"
done
backup Full

job=Exact
backup Full
catalog "UPDATE JobMedia SET FirstIndex=2 WHERE JobId=$jobid ORDER BY JobMediaId LIMIT 1"
console "run job=Moves jobid=$jobid yes" >/dev/null
[[ $(end_of_job "$(catalog "SELECT MAX(JobId) FROM Job WHERE Name='Moves'")") == [Ef] && $(value Type "$jobid") == B ]] ||
    fail "a migration gives up a backup of which it can't move all files"
