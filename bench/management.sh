#!/usr/bin/env bash
# What a management console waits for with 3,000 clients and 3,000 policies: a change, a hundred changes at once, a list of
# 10,000 jobs.
set -euo pipefail
top=$(cd "$(dirname "$0")/.." && pwd)
export BUILD_DIR=${BUILD_DIR:-$top/build/release}
work=$(mktemp -d "${TMPDIR:-/tmp}/management.XXXXXX")
trap '"$top/tests/stack/down" "$work/system" >/dev/null 2>&1; rm -rf "$work"' EXIT
STACK_MANAGED=1 STACK_DAEMONS=director "$top/tests/stack/up" "$work/system"
source "$work/system/env"
manage() { "$BUILD_DIR/tests/tools/manage" "$work/system" "$@"; }
sql() { mariadb --no-defaults --socket="$catalog_socket" --user=root "$catalog_db" -e "$1"; }
measure() { # NAME COMMAND ...; leaves the seconds of the fastest of five in the variable
    local best=1000 start
    for _ in 1 2 3 4 5; do
        start=$EPOCHREALTIME
        "${@:2}" >/dev/null
        best=$(awk -v start="$start" -v end="$EPOCHREALTIME" -v best="$best" 'BEGIN { t = end - start; print t < best ? t : best }')
    done
    printf -v "$1" '%s' "$best"
}
report() { # NAME OTHER OURS COMPARED_WITH
    awk -v name="$1" -v other="$2" -v ours="$3" -v text="$4" 'BEGIN { printf "%-36s %8.3f   %s\n", name, other / ours, text }'
}

sql "INSERT INTO ResClient (UserId, Name, Address, FDPort, Password) SELECT 1, CONCAT('client-', seq), 'host', '9802', 'x' FROM seq_1_to_3000;
    INSERT INTO ResStorageUnit (UserId, Name, Address, SDPort, Password, Device, MediaType) VALUES (1, 'unit', 'host', '9803', 'x', 'disk', 'Disk');
    INSERT INTO ResPool (UserId, Name, PoolType, Recycle, VolumeRetention) VALUES (1, 'pool', 'Backup', 1, '30');
    INSERT INTO BackupPolicy (UserId, Name, Enabled, Type, AgentType, Level, Client, Include, Exclude, Pool, StorageUnit, Priority, RunMod, Schedule, ShowSchedule)
        SELECT 1, CONCAT('policy-', seq), 1, 'B', 'F', 'F', CONCAT('client-', seq), '/etc;/home', '', 'pool', 'unit', 10, 1, 'type=2 level=F time= info=7', '' FROM seq_1_to_3000;
    INSERT INTO Client (ClientId, Name, Uname) VALUES (9000, 'old', '');
    INSERT INTO Pool (PoolId, Name, PoolType) VALUES (9000, 'old', 'Backup');
    INSERT INTO Job (Job, UserId, Name, Type, Level, JobStatus, ClientId, PoolId, SchedTime, StartTime, EndTime, RealEndTime)
        SELECT CONCAT('nightly.', seq), 7, 'nightly', 'B', 'F', 'T', 9000, 9000, NOW(), NOW(), NOW(), NOW() FROM seq_1_to_10000"
client() { # NAME
    echo "ModResClientReq { resclient { clientid: 0 userid: 1 name: \"$1\" address: \"host\" fdport: \"9802\" catalog: \"\" password: \"x\"
        fileretention: 30 jobretention: 180 autoprune: 0 maximumconcurrentjobs: 10 maximumbandwidthperjob: 0 priority: 10 clientgroupid: 0
        clientgroupname: \"\" hostname: \"\" usehostname: 0 systeminfo: \"\" online: 1 } }"
}
manage "$(client client-1)" >/dev/null
measure change manage "$(client client-1)"
report "one change of 6,000 rows" 1 "$change" "times a second"
all_at_once() {
    for ((i = 1; i <= 100; i++)); do manage "$(client "client-$i")" & done
    wait
}
measure hundred all_at_once
report "a hundred changes at once" "$hundred" "$change" "times as long as one"

measure query sql "SELECT Job.*, Client.Name, Pool.Name FROM Job JOIN Client USING (ClientId) JOIN Pool ON Pool.PoolId=Job.PoolId
    WHERE Job.UserId=7 AND JobStatus IN ('T','W','E','e','f','A') ORDER BY JobId DESC"
jobs='GetJobListReq { userid: 7 type: 66 policyname: "" client: "" pool: "" jobstatus: 0 agenttype: 0 starttime: "" endtime: "" limit: 0 }'
items=$(manage "$jobs" | grep -c "jobitem {")
((items == 10000)) || { echo "the list has $items jobs" >&2; exit 1; }
measure list manage --sizes "$jobs"
report "a list of 10,000 jobs" "$list" "$query" "times as long as the catalog's own client takes"
