#!/usr/bin/env bash
# A schedule starts its job on the minute, once.
source "$(dirname "$0")/functions.sh"
minute() { printf '%02d' $(((10#$(date +%M) + $1) % 60)); }
cat >"$dir/etc/more-director.conf" <<CONF
Schedule { Name = Often; Run = Level=Full hourly at 0:$(minute 1); Run = Level=Full hourly at 0:$(minute 2) }
Job { Name = Scheduled; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard; Schedule = Often }
CONF
start_system
printf 'content' >"$tree/file"

jobs() { console "list jobs" | grep -c 'Scheduled.* T '; }
wait_until 130 "the scheduled job" jobs
start=$(catalog "SELECT SECOND(MIN(StartTime)) FROM Job")
((start < 30)) || fail "the job began $start s after its minute"
sleep 3
(($(catalog "SELECT COUNT(*) = COUNT(DISTINCT MINUTE(StartTime)) FROM Job"))) || fail "the job ran twice"
