#!/usr/bin/env bash
# How the director drives real jobs: levels, duplicates, clones, reruns, priorities, time limits, and a client that the
# storage daemon calls.
source "$(dirname "$0")/../../stack/functions.sh"
common='Type = Backup; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage; Pool = Default
  Messages = Standard'
cat >"$dir/etc/more-director.conf" <<CONF
Job { Name = Chain; Level = Incremental; $common; Max Full Interval = 20 days; Max Diff Interval = 10 days
  Rerun Failed Levels = yes }
Job { Name = Alone; Level = Full; $common; Allow Duplicate Jobs = no; Maximum Concurrent Jobs = 2
  Client Run Before Job = "$work/gate" }
Job { Name = Higher; Level = Full; $common; Allow Duplicate Jobs = no; Cancel Lower Level Duplicates = yes
  Maximum Concurrent Jobs = 2; Client Run Before Job = "$work/gate" }
Job { Name = Family; Level = Full; $common; Run = "Child level=Differential"; Run = "Child level=Full" }
Job { Name = Child; Level = Full; $common; Run = "Child"; Maximum Concurrent Jobs = 2 }
Job { Name = Again; Level = Full; $common; Reschedule On Error = yes; Reschedule Interval = 1; Reschedule Times = 2
  Client Run Before Job = "/bin/false" }
Job { Name = Urgent; Level = Full; $common; Priority = 5 }
Job { Name = Unlisted; Level = Full; ${common/Listed/Endless} }
FileSet { Name = Endless; Include { File = "|/bin/sleep 3600" } }
Job { Name = Short; Level = Full; $common; Client Run Before Job = "/bin/sleep 3600"; Max Run Time = 2 }
Job { Name = Hangs; Level = Full; $common; Run Before Job = "/bin/sleep 3600"; Max Run Time = 2; Priority = 20 }
CONF
cat >"$work/gate" <<GATE
#!/bin/sh
while [ ! -e $work/open ]; do sleep 0.1; done
GATE
chmod +x "$work/gate"
start_system
echo content >"$tree/file"

sql() { mariadb --no-defaults --user=root --socket="$catalog_socket" -BN "$catalog_db" -e "$1"; }
expect() { # WANTED GOT WHAT
    [[ $1 == "$2" ]] || fail "$3: '$2' instead of '$1'"
}
run() { # JOB [MORE]; sets $id and waits for the job's end
    console "run job=$1 ${2:-} yes" >/dev/null
    id=$(sql "SELECT MAX(JobId) FROM Job WHERE Name='$1'")
    end_of_job "$id" >/dev/null
}
level_of() { sql "SELECT CONCAT(Level, JobStatus) FROM Job WHERE JobId=$1"; }
age() { # NAME DAYS: as if its jobs were that much older
    sql "UPDATE Job SET StartTime=StartTime - INTERVAL $2 DAY, EndTime=EndTime - INTERVAL $2 DAY WHERE Name='$1'"
}

# Each Incremental becomes what its predecessors ask for.
run Chain
expect FT "$(level_of "$id")" "an Incremental without a Full"
run Chain
expect IT "$(level_of "$id")" "an Incremental after a Full"
age Chain 11
run Chain
expect DT "$(level_of "$id")" "an Incremental 11 days after the Full"
run Chain
expect IT "$(level_of "$id")" "an Incremental after the Differential"
age Chain 10
run Chain
expect FT "$(level_of "$id")" "an Incremental 21 days after the Full"
sleep 1 # the catalog counts in seconds
id=$(start_job "run job=Chain level=Differential when=\"$(date -d '1 hour' '+%F %T')\" yes")
console "cancel jobid=$id" >/dev/null
end_of_job "$id" >/dev/null
expect DA "$(level_of "$id")" "a cancelled Differential"
run Chain
expect DT "$(level_of "$id")" "an Incremental after a failed Differential"
age Chain -2
run Chain
expect FT "$(level_of "$id")" "an Incremental after the clock was set back"

# A duplicate gives way, or the lower level does.
first=$(start_job "run job=Alone yes")
run Alone
expect FA "$(level_of "$id")" "a second job where one alone may run"
lower=$(start_job "run job=Higher level=Incremental yes") # becomes a Full, for want of one
run Higher level=Incremental
expect IA "$(level_of "$id")" "a job that gives way to one of the same level"
touch "$work/open"
expect_ok "$first" "the first of two"
expect_ok "$lower" "the first of two levels"
rm "$work/open"
lower=$(start_job "run job=Higher level=Incremental yes")
higher=$(start_job "run job=Higher level=Full yes")
end_of_job "$lower" >/dev/null
expect IA "$(level_of "$lower")" "an Incremental when a Full begins"
run Higher level=Incremental
expect IA "$(level_of "$id")" "an Incremental while a Full runs"
touch "$work/open"
expect_ok "$higher" "the Full that ended an Incremental"

# A job starts its clones, which start none.
run Family
clones_end() { [[ $(sql "SELECT COUNT(*) FROM Job WHERE Name='Child' AND JobStatus='T'") == 2 ]]; }
wait_until 60 "two clones" clones_end
run Child
expect 4 "$(sleep 1; sql "SELECT COUNT(*) FROM Job WHERE Name='Child'")" "the clone and its clone"

# A backup that failed before it wrote anything runs again as the same job.
id=$(start_job "run job=Again yes")
reruns() { (($(grep -c "Rescheduled Job Again" "$dir/log/director.log") == 2)) && [[ $(level_of "$id") == F[fE] ]]; }
wait_until 60 "two reruns" reruns
expect 1 "$(sql "SELECT COUNT(*) FROM Job WHERE Name='Again'")" "the jobs of three runs"

# Other priorities wait for the one that runs.
rm "$work/open"
first=$(start_job "run job=Alone yes")
wait_until 60 "the first job" grep -q "Start Backup JobId $first," "$dir/log/director.log"
late=$(start_job "run job=Backup level=Full priority=20 yes")
urgent=$(start_job "run job=Urgent yes")
console "status director" >"$work/shown"
grep -q "Urgent .*waiting for higher priority" "$work/shown" || fail "the urgent job doesn't wait: $(<"$work/shown")"
touch "$work/open"
for id in "$first" "$urgent" "$late"; do expect_ok "$id" "a job of its priority"; done
started() { grep -n "Start Backup JobId $1," "$dir/log/director.log" | cut -d: -f 1; }
(($(started "$urgent") < $(started "$late"))) || fail "the less urgent job came first"

for name in Short Hangs; do
    run $name
    expect FA "$(level_of "$id")" "$name, a job beyond its run time"
    grep -q "JobId $id: Fatal error: Max run time exceeded" "$dir/log/director.log" || fail "its reason is missing"
done

# A program that never gives its list of files holds no cancelled job.
id=$(start_job "run job=Unlisted yes")
wait_until 60 "the program" pgrep -P "$(<"$dir/director.pid")" -x sleep
console "cancel jobid=$id" >/dev/null
end_of_job "$id" >/dev/null
expect FA "$(level_of "$id")" "a job whose list of files never comes"

# The storage daemon may call the client.
{
    sed -n '/^Client/,/}/p' "$dir/etc/director.conf" | sed 's/Name = client/Name = called; SD Calls Client = yes/'
    echo "Job { Name = Called; Level = Full; ${common/Client = client/Client = called} }"
} >>"$dir/etc/more-director.conf"
console reload >/dev/null
entries "$tree" >"$work/saved"
run Called
expect FT "$(level_of "$id")" "a backup whose client is called"
id=$(start_job "restore client=called where=$work/back jobid=$id all done yes")
expect_ok "$id" "the restore to a client that is called"
expect_same "$work/saved" "$work/back$tree" "the tree of a client that is called"
