#!/usr/bin/env bash
# Virtual fulls: a new Full out of the last one and what followed it, without the client. It is the folder as the last job
# saw it, and the next jobs build on it.
source "$(dirname "$0")/functions.sh"

# Blocks, stretches and volumes are small: records lie in several blocks, and what is still wanted of an old job in late
# stretches of its volumes. "kept" has a folder of its own, and one device less than it takes to read there while writing.
device() { # NAME MEDIA_TYPE FOLDER
    mkdir -p "$dir/$3"
    echo "Device { Name = $1; Media Type = $2; Device Type = File; Archive Device = \"$dir/$3\"; Label Media = yes
      Random Access = yes; Automatic Mount = yes; Removable Media = no; Always Open = no; Maximum Concurrent Jobs = 5
      Maximum Block Size = 20000; Maximum File Size = 300000 }"
}
{
    for i in 1 2 3; do device "changes$i" Small volumes; done
    device kept1 Small kept
    device kept2 Small kept/ # the same folder
    device single Single single
    device other Single single
} >"$dir/etc/more-storage.conf"
mkdir "$work/unreadable"
export STACK_ENV_client="LD_PRELOAD=$build/tests/preload/unreadable_files.so UNREADABLE_FILES=$work/unreadable"
start_system
password=$(sed -n 's/^Storage {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
pool() { # NAME MEDIA_TYPE NEXT_POOL DEVICE ...
    echo "Storage { Name = $1; Address = 127.0.0.1; SD Port = $storage_port; Password = \"$password\"; Media Type = $2
      Maximum Concurrent Jobs = 5; $(printf 'Device = %s; ' "${@:4}") }
    Pool { Name = $1; Pool Type = Backup; Label Format = \"$1-\"; Storage = $1; Next Pool = $3; Maximum Volume Bytes = 1 MB }"
}
job() { # NAME POOL MORE
    echo "Job { Name = $1; Type = Backup; Agent Type = file_system; Level = Incremental; Client = client; FileSet = Listed
      Pool = $2; Messages = Standard; Allow Duplicate Jobs = yes; Maximum Concurrent Jobs = 5; $3 }"
}
{
    pool changes Small kept changes1 changes2 changes3
    pool kept Small kept kept1 kept2
    pool single Single single single
    pool kept2 Single kept2 other
    job Exact changes "Accurate = yes"
    job Upon changes "Accurate = yes; Base = Upon"
    sed -n '/^Client {/,/}/p' "$dir/etc/director.conf" | sed 's/Name = client/Name = other/'
    job Single single "Accurate = yes"
    job Plain changes ""
    job Again changes "Accurate = yes; Reschedule On Error = yes; Reschedule Interval = 1; Reschedule Times = 1
      Run Before Job = \"/bin/sh -c '! rm $work/fails'\""
    job Moves changes "Selection Type = Job; Purge Migration Job = yes" | sed 's/Type = Backup/Type = Migrate/'
} >"$dir/etc/more-director.conf"
console reload >/dev/null
job=Exact

expect_error() { # JOBID TEXT
    local status
    status=$(end_of_job "$1")
    [[ $status == [Ef] ]] || fail "JobId $1 ended with '$status' instead of an error"
    grep -qF "JobId $1: Fatal error: $2" "$dir/log/director.log" || fail "JobId $1 doesn't say \"$2\""
}

mkdir -p "$tree"/{stays,goes/deep,later,away}
random_files "$tree/away" 3 900
random_files "$tree/stays" 60 1500
random_files "$tree/goes" 40 900
head -c 900000 /dev/urandom >"$tree/large"
printf 'linked' >"$tree/stays/first"
chown 1234:5678 "$tree/stays/first"
for i in 1 2 3; do ln "$tree/stays/first" "$tree/later/link$i"; done
ln -s ../large "$tree/stays/symbolic"
mkfifo "$tree/pipe"
touch -d '2001-02-03 04:05:06' "$tree/stays/5" "$tree/stays"
let_changes_age
backup Full
full=$jobid
rm -r "$tree/goes"
printf 'a file where a folder was' >"$tree/goes"
for i in $(seq 0 2 50); do printf 'new %s' "$i" >"$tree/stays/$i"; done
mv "$tree/away" "$work/"
backup Incremental
without_folder=$jobid
mv "$work/away" "$tree/"
rm "$tree/stays/55"
mv "$tree/large" "$tree/later/moved"
head -c 400000 /dev/urandom >"$tree/new"
backup Differential
printf 'the last change' >"$tree/later/changed"
let_changes_age
backup Incremental
last=$jobid
entries "$tree" >"$work/state"

# A Full of the time when the folder was elsewhere; the Differential behind it was made on another one.
backup VirtualFull "jobid=$without_folder nextpool=changes"
restore "select current"
expect_same "$work/state" "$restored$tree" "the newest state on an earlier one"

# A list brings the state of this client at its last job, or nothing.
expect_error "$(start_job "run job=$job level=VirtualFull jobid=$full,$last nextpool=changes yes")" "The list lacks JobId "
printf 'of another host' >"$tree/secret"
other=$(start_job "run job=$job restoreclient=other level=Full yes")
expect_ok "$other" "the backup of another client"
rm "$tree/secret"
backup VirtualFull "jobid=$full-$other nextpool=changes"
restore "jobid=$jobid"
expect_same "$work/state" "$restored$tree" "the virtual full of a list"
console "delete jobid=$jobid yes" >/dev/null

# Volumes outlive the name of their Storage.
catalog "UPDATE Storage SET Name='formerly' WHERE Name='changes'"
backup VirtualFull
first=$jobid
catalog "UPDATE Storage SET Name='changes' WHERE Name='formerly'"
[[ $(catalog "SELECT CONCAT(A.Type,A.Level,A.JobStatus) FROM Job A JOIN Job B USING (StartTime,EndTime,JobTDate)
    WHERE A.JobId=$first AND B.JobId=$last") == BFT ]] || fail "the virtual full hasn't taken the place of the last job"
restore "jobid=$first"
expect_same "$work/state" "$restored$tree" "the virtual full"
restore "select current"
expect_same "$work/state" "$restored$tree" "the newest state after the virtual full"
restored=$work/one_link
expect_ok "$(start_job "restore client=$client where=$restored jobid=$first" "cd $tree/later" "mark link2" "done" yes)" "the restore of a link"
[[ $(<"$restored$tree/later/link2") == linked ]] || fail "a link that was picked alone has other data"

# The next jobs save what has changed since the last real one, and find nothing else.
printf 'changed after the virtual full' >"$tree/later/changed"
rm "$tree/later/link1"
backup Incremental
[[ $(catalog "SELECT COUNT(*) FROM File WHERE JobId=$jobid AND FileIndex>0") -le 8 ]] || fail "the Incremental on top saves too much"
printf 'and once more' >"$tree/stays/7"
backup Incremental
entries "$tree" >"$work/state"
catalog "UPDATE Storage SET Name='formerly' WHERE Name='kept'" # another one has the same media
restore "select current"
catalog "UPDATE Storage SET Name='kept' WHERE Name='formerly'"
expect_same "$work/state" "$restored$tree" "a virtual full and what follows it in another folder"
rm "$volumes"/changes-000[1-3] # of the first Full: nothing may need them any more
backup VirtualFull
restore "select current"
expect_same "$work/state" "$restored$tree" "the second virtual full"

# What the last job couldn't read is still to be saved by the next one, also when others have taken its place by then and
# are gone themselves.
newest_backup() { catalog "SELECT MAX(JobId) FROM Job WHERE Type='B'"; }
job=Plain
backup Full
printf 'unreadable for a night' >"$tree/stays/9"
touch "$work/unreadable/$(stat -c %i "$tree/stays/9")"
[[ $(end_of_job "$(start_job "run job=$job level=Incremental yes")") == [TW] ]] || fail "an unreadable file fails the job"
rm "$work/unreadable"/*
let_changes_age
for pool in changes kept; do expect_ok "$(start_job "run job=Moves jobid=$(newest_backup) pool=$pool yes")" "the migration from $pool"; done
moved=$(newest_backup)
[[ $(end_of_job "$(start_job "run job=$job level=VirtualFull yes")") == [TW] ]] || fail "no virtual full with a job that had warnings"
console "delete jobid=$moved yes" >/dev/null
[[ $(catalog "SELECT COUNT(*) FROM Job WHERE Name='$job' AND Level='I'") == 0 ]] || fail "the job with the unreadable file is still there"
backup Incremental
restore "jobid=$jobid"
[[ $(<"$restored$tree/stays/9") == 'unreadable for a night' ]] || fail "a file that couldn't be read is forgotten"

# Backups that ran at the same time on one device lie among each other.
mkdir "$tree/large"
head -c 6000000 /dev/urandom >"$tree/large/one"
cp "$tree/large/one" "$tree/large/two"
job=Single
one=$(start_job "run job=$job level=Full yes")
two=$(start_job "run job=$job level=Full yes")
expect_ok "$one" "the first of two at once"
expect_ok "$two" "the second of two at once"
expect_error "$(start_job "run job=$job level=VirtualFull yes")" "The job would read from the device that it writes to"
expect_ok "$(start_job "run job=$job level=VirtualFull alljobid=$one,$two nextpool=kept2 yes")" "a virtual full of two at once"
entries "$tree" >"$work/state"
restore "jobid=$(newest_backup)"
expect_same "$work/state" "$restored$tree" "the virtual full of two that ran at once"

# A Full that has taken every file from its base job.
job=Upon
backup Base
backup Full
console "run job=Moves jobid=$jobid yes" >/dev/null
grep -q "JobId $((jobid + 1)): Fatal error: Cannot Copy/Migrate job using BaseJob" "$dir/log/director.log" || fail "nobody says why"
printf 'new' >"$tree/on top"
backup Incremental
backup VirtualFull
entries "$tree" >"$work/state"
restore "jobid=$jobid"
expect_same "$work/state" "$restored$tree" "the virtual full on a base job"

# One that fails before it begins runs again as what it was.
job=Again
backup Full
touch "$work/fails"
jobid=$(start_job "run job=$job level=VirtualFull yes")
wait_until 60 "the second try of a virtual full" grep -q "JobId $jobid: Start Virtual Backup" "$dir/log/director.log"
expect_ok "$jobid" "the second try of a virtual full"

# What can't be made is told at once.
job=Exact
newest=$(catalog "SELECT JobId FROM Job WHERE Type='B' AND Level='F' AND JobStatus IN ('T','W')
    ORDER BY JobTDate DESC,JobId DESC LIMIT 1")
catalog "UPDATE JobMedia SET FirstIndex=1,LastIndex=1 WHERE JobId=$newest"
expect_error "$(start_job "run job=$job level=VirtualFull yes")" "No Volume holds the data of "
catalog "UPDATE Job SET PurgedFiles=1 WHERE JobId=$newest; DELETE FROM File WHERE JobId=$newest"
expect_error "$(start_job "run job=$job level=VirtualFull yes")" "The catalog has no file records of JobId $newest,"
