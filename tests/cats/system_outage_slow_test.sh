#!/usr/bin/env bash
# The database server dies while jobs run, and comes back, under the whole system: no job is called good whose files
# aren't all in the catalog, and the next one works without a restart of ours, by both roads of files.
set -uo pipefail
cd "$(dirname "$0")/../.." || exit 1
work=$(mktemp -d "${TMPDIR:-/tmp}/outage.XXXXXX")
stack=$work/stack
trap 'tests/stack/down "$stack" >/dev/null 2>&1; rm -rf "$work"' EXIT
failed=0
fail() { printf '%s\n' "$1"; failed=1; }

mkdir -p "$work/data"
for ((i = 0; i < 100; i++)); do
    mkdir "$work/data/$i"
    (cd "$work/data/$i" && seq -f "file %g of $i" 300 | tr '\n' '\0' | xargs -0 touch)
done
files=$(find "$work/data" | wc -l)
tests/stack/up "$stack" || exit 1
echo "$work/data" >"$stack/fileset.list"

# The same catalog once more, with files gathered in batches. The address keeps it from sharing the other's handle.
value() { sed -n "s/^$1 .*$2 = \"\([^\"]*\)\".*/\1/p" "$stack/etc/director.conf"; }
source "$stack/env"
cat >"$stack/etc/more-director.conf" <<CONF
Catalog { Name = Batch; DB Name = dozuze; DB User = dozuze; DB Password = "$(value Catalog "DB Password")"
  DB Address = localhost; DB Socket = "$catalog_socket"; Disable Batch Insert = no }
Client { Name = second; Address = 127.0.0.1; FD Port = $client_port; Password = "$(value Client Password)"; Catalog = Batch
  Maximum Concurrent Jobs = 50 }
Job { Name = ByBatch; Type = Backup; Agent Type = file_system; Level = Full; Client = second; FileSet = Listed
  Storage = storage; Pool = Default; Messages = Standard; Maximum Concurrent Jobs = 50; Allow Duplicate Jobs = yes }
CONF

console() { timeout 100 "${BUILD_DIR:-build/dev}/tests/tools/console" "$stack" "$@" >>"$work/shown" 2>&1; }
sql() { mariadb --no-defaults --user=root --socket="$stack/database/socket" -N dozuze -e "$1"; }
console reload

mapfile -d '' -t server <"/proc/$(<"$stack/database/pid")/cmdline"
power_off() {
    local pid
    pid=$(<"$stack/database/pid")
    kill -KILL "$pid"
    while grep -qs '^State:.[^Z]' "/proc/$pid/status"; do sleep 0.01; done
}
power_on() {
    setsid "${server[@]}" >>"$stack/log/database.log" 2>&1 </dev/null &
    disown
    for ((i = 0; i < 600; i++)); do sql "SELECT 1" >/dev/null 2>&1 && return; sleep 0.1; done
    fail "the server doesn't come back"
}

# A job runs while the server goes, when so much of its data is on the volume; then the same in peace. The limit keeps
# it from being through before anybody has looked.
size() { du -sb "$stack/volumes" | cut -f1; }
for job in Backup ByBatch; do
    [[ $job == Backup ]] && client=client || client=second
    for megabytes in 1 3 4; do
        before=$(size)
        console "setbandwidth client=$client limit=1000"
        console "run job=$job level=Full yes"
        for ((i = 0; i < 3000; i++)); do
            (($(size) > before + megabytes * 1000000)) && break
            sleep 0.01
        done
        power_off
        sleep 1
        power_on
        console "setbandwidth client=$client limit=0" wait
        console "run job=$job level=Full yes" wait
        [[ $(sql "SELECT CONCAT(Name,JobStatus) FROM Job ORDER BY JobId DESC LIMIT 1") == "${job}T" ]] ||
            fail "$job doesn't work after the server came back"
    done
done

open=$(sql "SELECT GROUP_CONCAT(JobId) FROM Job WHERE JobStatus NOT IN ('T','W','E','f')")
[[ $open == NULL ]] || fail "jobs that have ended run on in the catalog: $open"

# A job is good with all its files or not at all.
((!$(sql "SELECT COUNT(*) FROM Job WHERE JobStatus NOT IN ('T','W')"))) && fail "the server never went in the middle of a job"
cut=$(sql "SELECT JobId, JobFiles, COUNT(FileId) FROM Job LEFT JOIN (File JOIN Path USING (PathId) JOIN Filename USING
    (FilenameId)) USING (JobId) WHERE JobStatus IN ('T','W') GROUP BY JobId HAVING COUNT(FileId)<>$files OR JobFiles<>$files")
[[ -z $cut ]] || fail "jobs that are called good but lack files: $cut"
if ((failed)); then
    sql "SELECT JobId, Name, JobStatus, JobFiles FROM Job"
    tail -n 40 "$work/shown" "$stack/log/director.log"
fi
exit "$failed"
