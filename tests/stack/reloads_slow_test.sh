#!/usr/bin/env bash
# Hundreds of reloads while jobs run: running jobs count in the new configurations too, and nothing grows.
source "$(dirname "$0")/functions.sh"
common="Type = Admin; Agent Type = file_system; Client = client; FileSet = Listed; Storage = storage; Pool = Default; Messages = Standard"
cat >"$dir/etc/more-director.conf" <<CONF
Job { Name = One; $common; Maximum Concurrent Jobs = 1; Run Before Job = "/bin/sh -c 'until [ -e $work/go_on ]; do sleep 0.2; done'" }
Job { Name = Quick; $common; Maximum Concurrent Jobs = 50 }
CONF
start_system
running=$(start_job "run job=One yes")
waiting=$(start_job "run job=One yes")

work_on() { # reloads with jobs in between, while another console is in the middle of a command
    local commands=()
    for ((i = 0; i < 100; i++)); do commands+=(reload "run job=Quick yes"); done
    console "${commands[@]}" >/dev/null
    console "wait jobname=Quick" >/dev/null
}
console "wait jobid=$running" >/dev/null &
director=$(<"$dir/director.pid")
size() { # BYTES DESCRIPTORS THREADS
    console memory | sed -n 's/.*smbytes=\([0-9,]*\).*/\1/p' | tr -d ,
    ls "/proc/$director/fd" | wc -l
    ls "/proc/$director/task" | wc -l
}
work_on
mapfile -t before < <(size)
work_on
work_on
is_as_before() { # idle threads stay for some time
    mapfile -t after < <(size)
    ((after[0] < before[0] + 100000 && after[1] < before[1] + 10 && after[2] < before[2] + 10))
}
wait_until 60 "a director of ${before[*]} bytes, descriptors and threads after 200 reloads" is_as_before
[[ $(console "status director" | grep -c "One .*is running") == 1 ]] || fail "the limit of a Job isn't kept after reloads"
touch "$work/go_on"
expect_ok "$running" "the job that ran through all reloads"
expect_ok "$waiting" "the job that waited through all reloads"
wait
