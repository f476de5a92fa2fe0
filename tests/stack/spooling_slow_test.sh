#!/usr/bin/env bash
# Jobs that spool on a small disk, for volumes that fill while their spool files empty: two at once, one after a storage
# daemon that was killed while it spooled, and one whose director can't read the file with the attributes.
source "$(dirname "$0")/functions.sh"
spool=$work/spool
mkdir "$spool"
if mount -t tmpfs -o size=2m tmpfs "$spool" 2>/dev/null; then
    clean_up() { "$top/tests/stack/down" "$dir"; umount "$spool"; }
else
    echo "No file system of its own can be mounted here: the spool disk doesn't fill up." >&2
    spool_is_large=yes
fi
cat >"$dir/etc/more-storage.conf" <<CONF
Device { Name = spooled; Media Type = Spooled; Device Type = File; Archive Device = "$dir/volumes"; Label Media = yes
  Random Access = yes; Removable Media = no; Always Open = no; Maximum Concurrent Jobs = 5; Spool Directory = "$spool" }
CONF
start_system
password=$(sed -n 's/^Storage {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
add_job() { # NAME ITEMS
    echo "Job { Name = $1; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Storage = spooled
      Pool = Small; Messages = Standard; Spool Data = yes; Maximum Concurrent Jobs = 5; Allow Duplicate Jobs = yes; ${2:-} }"
}
{
    add_job Unlimited
    add_job Limited "Spool Size = 1200000"
    add_job Slow "Maximum Bandwidth = 200 kb/s"
} >"$dir/etc/more-director.conf"
cat >>"$dir/etc/more-director.conf" <<CONF
Storage { Name = spooled; Address = 127.0.0.1; SD Port = $storage_port; Password = "$password"; Media Type = Spooled; Device = spooled
  Maximum Concurrent Jobs = 5 }
Pool { Name = Small; Pool Type = Backup; Label Format = "Small-"; Storage = spooled; Maximum Volume Bytes = 3 MB }
CONF
console reload >/dev/null

random_files "$tree" 300 20
head -c 5000000 /dev/urandom >"$tree/large"
entries "$tree" >"$work/saved"

expect_saved() { # JOBID WHAT
    expect_ok "$1" "$2"
    restore "jobid=$1"
    expect_same "$work/saved" "$restored$tree" "$2"
}
expect_no_files() {
    local files
    files=$(find "$spool" "$dir/working" "$work/far" -name '*.spool' 2>/dev/null) || true
    [[ ! $files ]] || fail "spool files are left behind: $files"
}

one=$(start_job "run job=Unlimited yes")
two=$(start_job "run job=Limited yes")
expect_saved "$one" "a job on a full spool disk"
expect_saved "$two" "a job with a limit"
expect_no_files
(($(ls "$volumes" | grep -c '^Small-') >= 4)) || fail "the volumes have no limit"
[[ ${spool_is_large:-} ]] || grep -q 'Error writing to the spool file' "$dir/log/director.log" || fail "the spool disk wasn't full"
[[ $(console "status storage=spooled") == *"Data spooling: 0 active jobs, 0 bytes; 2 total jobs"* ]] || fail "the status counts wrongly"

spools() { find "$spool" -name '*.spool' -size +100k | grep .; }
three=$(start_job "run job=Slow yes")
wait_until 60 "a job that spools" spools
kill_daemon storage
start_daemon storage
[[ $(end_of_job "$three") == [Ef] ]] || fail "the job of a killed daemon didn't fail"
expect_no_files

# Behind a name of this length the director doesn't look for the file: it is as if it were on another host.
far=$work/far/$(printf 'folder-%.0s' {1..30})
mkdir -p "$far"
kill_daemon storage
sed -i "s|Working Directory = .*|Working Directory = \"$far\"|" "$dir/etc/storage.conf"
start_daemon storage
four=$(start_job "run job=Limited yes")
expect_saved "$four" "a job whose attributes went over the connection"
expect_no_files
