#!/usr/bin/env bash
# A backup that a copy, a migration, a virtual full or a verify reads just then stays, whoever wants it away, and so does
# its volume. Such a job can be cancelled while it has more to read than it can write. Copies that read from each other's
# target take turns.
source "$(dirname "$0")/functions.sh"
for name in from1 from2 half1 half2 left right; do
    mkdir -p "$dir/${name%[12]}"
    echo "Device { Name = $name; Media Type = ${name%[12]}; Device Type = File; Archive Device = \"$dir/${name%[12]}\"; Label Media = yes
      Random Access = yes; Automatic Mount = yes; Removable Media = no; Always Open = no; Maximum Concurrent Jobs = 5 }"
done >"$dir/etc/more-storage.conf"
start_system
password=$(sed -n 's/^Storage {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
pool() { # NAME NEXT_POOL MORE DEVICE ...
    echo "Storage { Name = $1; Address = 127.0.0.1; SD Port = $storage_port; Password = \"$password\"; Media Type = $1
      Maximum Concurrent Jobs = 9; $(printf 'Device = %s; ' "${@:4}") }
    Pool { Name = $1; Pool Type = Backup; Label Format = \"$1-\"; Storage = $1; Next Pool = $2; $3 }"
}
job() { # NAME TYPE POOL MORE
    echo "Job { Name = $1; Type = $2; Agent Type = file_system; Client = client; FileSet = Listed; Pool = $3; Storage = $3; Level = $4
      Messages = Standard; Accurate = yes; Maximum Concurrent Jobs = 9; Allow Duplicate Jobs = yes }"
}
{
    pool from half "" from1 from2
    pool half half "Maximum Volume Bytes = 2 MB; Maximum Volumes = 1" half1 half2 # half a job fits, then it waits
    pool left right "" left
    pool right left "" right
    job Saved Backup from Full
    job Check Verify from "DiskToCatalog; Verify Job = Saved; Client Run Before Job = \"/bin/sh -c 'while test -e $work/wait; do sleep 0.1; done'\""
    for kind in "Copies Copy" "Moves Migrate"; do job $kind from "Full; Selection Type = Job; Selection Pattern = none"; done
    for side in left right; do
        job "$side" Backup "$side" Full
        job "from_$side" Copy "$side" "Full; Selection Type = Job; Selection Pattern = none"
    done
} >"$dir/etc/more-director.conf"
console reload >/dev/null

# --- Jobs in use ----------------------------------------------------------------------------------------------------
mkdir "$tree/folder"
random_files "$tree/folder" 20 1000
head -c 20M /dev/urandom >"$tree/large"
job=Saved
backup Full
full=$jobid
volume=$(catalog "SELECT VolumeName FROM Media JOIN JobMedia USING (MediaId) WHERE JobId=$full LIMIT 1")
catalog "UPDATE Job SET JobTDate=1000 WHERE JobId=$full; UPDATE Media SET VolStatus='Used' WHERE VolumeName='$volume'" # long over
state() {
    catalog "SELECT Type,JobStatus,PurgedFiles,VolumeName,VolStatus,(SELECT COUNT(*) FROM File WHERE File.JobId=Job.JobId) FROM Job
        JOIN JobMedia USING (JobId) JOIN Media USING (MediaId) WHERE JobId=$full"
}
before=$(state)
touch "$work/wait"
for command in "job=Copies jobid=$full" "job=Moves jobid=$full" "job=Saved level=VirtualFull" "job=Check"; do
    id=$(start_job "run $command yes")
    if [[ $command == job=Check ]]; then
        wait_until 120 "the start of $command" grep "JobId $id: Start Verify" "$dir/log/director.log"
    else
        wait_until 120 "half of $command" grep -E "JobId ($id|$((id + 1))).*annot find any appendable volumes" "$dir/log/director.log"
    fi
    for road in "prune files client=$client yes" "prune jobs client=$client yes" "prune volume=$volume yes" "purge files client=$client" \
        "purge jobs client=$client" "purge volume=$volume" "delete volume=$volume yes" "delete jobid=$full yes"; do
        console "$road" >/dev/null
        [[ $(state) == "$before" ]] || fail "\"$road\" takes away what $command reads: $(state)"
    done
    console "cancel jobid=$id yes" >/dev/null
    [[ $(end_of_job "$id") == A ]] || fail "$command isn't cancelled"
done
console "delete jobid=$full yes" >/dev/null
[[ ! $(state) ]] || fail "a backup that nobody reads any more can't be deleted"

# --- Each other's target ----------------------------------------------------------------------------------------------
rm "$tree/large" "$work/wait"
for job in left right; do
    backup Full
    declare "$job=$jobid"
done
ids=()
for round in 1 2 3; do
    ids+=("$(start_job "run job=from_left jobid=$left yes")" "$(start_job "run job=from_right jobid=$right yes")")
done
for id in "${ids[@]}"; do expect_ok "$id" "one of the copies that cross"; done
