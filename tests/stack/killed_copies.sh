# A daemon or the catalog dies in the middle of a job that makes backups out of backups: those are as before, what it has
# written never counts, and the next Incremental saves what has changed meanwhile. Sourced with what follows "run" in
# $command, in which FULL stands for the JobId of a Full.
source "$(dirname "$0")/functions.sh"
for name in from1 from2 from3 half1 half2 half3; do
    mkdir -p "$dir/${name%?}"
    echo "Device { Name = $name; Media Type = ${name%?}; Device Type = File; Archive Device = \"$dir/${name%?}\"; Label Media = yes
      Random Access = yes; Automatic Mount = yes; Removable Media = no; Always Open = no; Maximum Concurrent Jobs = 5 }"
done >"$dir/etc/more-storage.conf"
start_system
password=$(sed -n 's/^Storage {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
pool() { # NAME MORE; half a job fits into "half", then it waits for an operator
    echo "Storage { Name = $1; Address = 127.0.0.1; SD Port = $storage_port; Password = \"$password\"; Media Type = $1
      Maximum Concurrent Jobs = 9; Device = ${1}1; Device = ${1}2; Device = ${1}3 }
    Pool { Name = $1; Pool Type = Backup; Label Format = \"$1-\"; Storage = $1; $2 }"
}
{
    pool from "Next Pool = half"
    pool half "Maximum Volume Bytes = 2 MB; Maximum Volumes = 1"
    for job in "Saved Backup" "Copies Copy" "Moves Migrate"; do
        echo "Job { Name = ${job% *}; Type = ${job#* }; Agent Type = file_system; Client = client; FileSet = Listed; Pool = from
          Level = Full; Messages = Standard; Accurate = yes; Maximum Concurrent Jobs = 9; Selection Type = Job; Selection Pattern = none }"
    done
} >"$dir/etc/more-director.conf"
console reload >/dev/null
job=Saved

mkdir "$tree/folder"
random_files "$tree/folder" 90 1000
backup Full
full=$jobid
printf 'later' >"$tree/folder/1"
backup Incremental

backups() { # all that other jobs would build on or restore
    catalog "SELECT JobId,Type,Level,JobStatus,StartTime,JobFiles,PurgedFiles,(SELECT COUNT(*) FROM File WHERE File.JobId=Job.JobId)
        FROM Job WHERE Type IN ('B','C','M') AND JobStatus IN ('T','W') ORDER BY JobId"
}
kill_it() { # NAME
    if [[ $1 == catalog ]]; then
        local server
        server=$(<"$dir/database/pid")
        kill -KILL "$server"
        wait_until 60 "the end of the catalog's server" test ! -e "/proc/$server"
        "$top/tests/stack/database" start "$dir/database"
        console "cancel jobid=$id yes" >/dev/null
    else
        kill_daemon "$1"
        start_daemon "$1"
    fi
}
has_ended() { [[ $(catalog "SELECT COUNT(*) FROM Job WHERE JobId>=$id AND JobStatus IN ('C','R','S','M','m','i')") == 0 ]]; }

changes=0
command=${command/FULL/$full}
for victim in storage director catalog; do
    what="a killed $victim during $command"
    backups >"$work/before"
    id=$(start_job "run $command yes")
    wait_until 120 "half of $command" grep "JobId $((id)).*annot find any appendable volumes\|JobId $((id + 1)).*annot find any appendable volumes" "$dir/log/director.log"
    printf 'changed %s' "$((++changes))" >"$tree/folder/$changes"
    kill_it "$victim"
    wait_until 180 "the end of $what" has_ended
    backups | diff "$work/before" - >&2 || fail "$what has changed the backups"

    backup Incremental
    [[ $(catalog "SELECT Level FROM Job WHERE JobId=$jobid") == I ]] || fail "a Full was needed after $what"
    for volume in $(ls "$dir/half"); do
        wait_until 180 "the release of $volume" eval "console 'purge volume=$volume' 'delete volume=$volume yes' >/dev/null
            [[ \$(catalog \"SELECT COUNT(*) FROM Media WHERE VolumeName='$volume'\") == 0 ]]"
        rm "$dir/half/$volume"
    done
done
entries "$tree" >"$work/state"
restore "select current"
expect_same "$work/state" "$restored$tree" "the newest state"
