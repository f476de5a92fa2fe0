#!/usr/bin/env bash
# Two consoles change clients while a third has everything read again and jobs run: at the end every change is in force, and
# every job has saved all of its folder.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/managed_functions.sh"
random_files "$tree" 20 900
echo "race:tzset_internal" >"$work/known" # the C library has a lock there that the thread sanitizer can't see
export TSAN_OPTIONS="suppressions=$work/known ${TSAN_OPTIONS:-}"
STACK_MANAGED=1 start_system
password=$(sed -n 's/^Password=//p' "$dir/etc/master.conf")

succeeds() { # REQUEST ...
    local answer
    answer=$(manage "$@") || fail "no reply to $*"
    [[ $answer != *_status:\ 0* ]] || fail "refused: $* : $answer"
}

mkdir "$dir/volumes/disk"
succeeds "AddDiskDeviceReq { serverip: \"127.0.0.1\" serverport: \"$storage_port\" devicename: \"disk\" devicepath: \"$dir/volumes/disk\" userid: 1 }" \
    "$(client_request Add host "$client_port")"
catalog "INSERT INTO ResStorageUnit (UserId, Name, Address, SDPort, Password, Device, MediaType)
        VALUES (1, 'unit', '127.0.0.1', '$storage_port', '$password', 'disk', 'Disk');
    INSERT INTO ResPool (UserId, Name, PoolType, Recycle, VolumeRetention) VALUES (1, 'pool', 'Backup', 1, '30');
    INSERT INTO BackupPolicy (UserId, Name, Enabled, Type, AgentType, Level, Client, Include, Exclude, Pool, StorageUnit, Priority, Schedule, ShowSchedule)
        VALUES (1, 'policy', 1, 'B', 'F', 'F', 'host', '$tree', '', 'pool', 'unit', 10, '', '')"
reload='ResReloadConfigReq { restype: RES_POLICY resname: "" }'
succeeds "$reload" "$(volume_request pool changes)"

working=()
for console in 1 2; do
    for ((i = 0; i < 8; i++)); do
        succeeds "$(client_request Add "of-$console-$i" 1000)" "$(client_request Mod "of-$console-$i" "2$console$i")"
    done &
    working+=($!)
done
for ((i = 0; i < 8; i++)); do succeeds "$reload"; done &
working+=($!)
for ((i = 0; i < 4; i++)); do succeeds 'RunBackupPolicyReq { backuppolicyname: "policy" level: 70 }'; done
for pid in "${working[@]}"; do wait "$pid" || fail "a console had no success"; done

show=$(console "show clients")
for console in 1 2; do
    for ((i = 0; i < 8; i++)); do
        grep -A 1 "name=of-$console-$i " <<<"$show" | grep -q "FDport=2$console$i " || fail "client of-$console-$i isn't in force: $show"
    done
done
ended() { (($(catalog "SELECT COUNT(*) FROM Job WHERE Type='B' AND JobStatus='T' AND JobFiles=21") == 4)); }
wait_until 200 "the good end of four jobs" ended
