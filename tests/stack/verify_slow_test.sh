#!/usr/bin/env bash
# Verify jobs of every level find a changed owner, changed content of the same size, a new and a missing file, and nothing
# else.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<'CONF'
Job { Name = Exact; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Accurate = yes }
Job { Name = Check; Type = Verify; Agent Type = file_system; Level = DiskToCatalog; Client = client; FileSet = Listed
  Storage = storage; Pool = Default; Messages = Standard; Verify Job = Exact }
Job { Name = Ground; Type = Backup; Agent Type = file_system; Level = Base; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Accurate = yes }
Job { Name = Upon; Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Accurate = yes; Base = Ground }
CONF
start_system
job=Exact

verify() { # LEVEL STATUS [MORE ARGUMENTS]
    local id status
    id=$(start_job "run job=Check level=$1 ${3:-} yes")
    status=$(end_of_job "$id")
    catalog "SELECT LogText FROM Log WHERE JobId=$id ORDER BY LogId" >"$work/log"
    [[ $status == "$2" ]] || { cat "$work/log" >&2; fail "the verify of level $1 (JobId $id) ended with '$status'"; }
}

expect_changes() { # LEVEL NEW MISSING [MORE ARGUMENTS]
    verify "$1" D "${4:-}"
    grep -aoE '(New file:|File:|      (st_|SHA1|/)).*' "$work/log" | sed -E "s|$tree||; s/ (Cat:|File=).*//" | sort >"$work/found"
    printf '%s\n' "File: /other/content" "      SHA1 digest differs." "File: /other/owner" "      st_uid   differ." \
        "New file: /other/$2" "      /other/$3" | sort | diff - "$work/found" >&2 || fail "$1 found something else"
}

mkdir -p "$tree"/{folder/deep,other}
random_files "$tree/folder" 40 1500
for name in owner content goes stays; do printf '%s\n' "$name" >"$tree/other/$name"; done
ln "$tree/other/stays" "$tree/other/a link"
ln -s nowhere "$tree/link"
truncate -s 1M "$tree/holes" && printf 'x' >>"$tree/holes" && truncate -s 2M "$tree/holes"
mkfifo "$tree/fifo"
perl -MIO::Socket::UNIX -e 'IO::Socket::UNIX->new(Local => shift, Listen => 1) or die' "$tree/socket" # isn't saved
touch "$tree/empty"
backup Full
full=$jobid
verify InitCatalog T
for level in DiskToCatalog VolumeToCatalog Catalog; do verify "$level" T; done

chown 1234 "$tree/other/owner"
touch -r "$tree/other/content" "$work/time"
printf 'CONTENT\n' >"$tree/other/content"
touch -r "$work/time" "$tree/other/content"
printf 'new\n' >"$tree/other/new"
rm "$tree/other/goes"
expect_changes DiskToCatalog new goes
expect_changes Catalog new goes

# With the Incremental on top, the disk is as the catalog has it, and so is the volume, with its note of the deletion.
backup Incremental
verify DiskToCatalog T
verify VolumeToCatalog T

# The same changes between the first backup's volume and the catalog.
row() { echo "JobId=$full AND FilenameId=(SELECT FilenameId FROM Filename WHERE Name='$1')"; }
catalog "UPDATE File SET LStat=CONCAT(SUBSTRING_INDEX(LStat,' ',4),' BNI ',SUBSTRING_INDEX(LStat,' ',-11)) WHERE $(row owner);
    UPDATE File SET MD5=REVERSE(MD5) WHERE $(row content);
    UPDATE File SET FilenameId=(SELECT FilenameId FROM Filename WHERE Name='new') WHERE $(row goes)"
expect_changes VolumeToCatalog goes new "jobid=$full"

# A Full on a base job: its volume names the base's files too.
job=Ground backup Base
printf 'changed\n' >"$tree/other/stays"
job=Upon backup Full
(($(catalog "SELECT COUNT(*) FROM BaseFiles") > 40)) || fail "the Full has taken nothing from its base job"
verify VolumeToCatalog T "jobid=$jobid"
verify DiskToCatalog T "jobid=$jobid"
