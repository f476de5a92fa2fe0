#!/usr/bin/env bash
# A system that is run by its management server alone: a console registers hosts, volumes and a policy, whose job runs by
# its schedule; the lists show it, a restore brings the tree back, and all of it stands after a restart. Rows that the
# director can't read keep no other job from running.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/managed_functions.sh"

clean_up() { "$dir/scripts/device.sh" stop; } # the storage daemon that a request has started again

mkdir -p "$tree/folder"
random_files "$tree/folder" 5 3000
ln -s folder/1 "$tree/link"
entries "$tree" >"$work/saved"
STACK_MANAGED=1 start_system
password=$(sed -n 's/^Password=//p' "$dir/etc/master.conf")
sql() { mariadb --no-defaults --socket="$catalog_socket" --user=root "$catalog_db" -N -e "$1"; }

expect() { # WHAT PATTERN TEXT
    [[ $3 == *$2* ]] || fail "$1: expected '$2' in: $3"
}
succeeds() { # REQUEST ...
    local answer
    answer=$(manage "$@") || fail "no reply to $*"
    [[ $answer != *_status:\ 0* ]] || fail "refused: $* : $answer"
}

# The hosts say what they are, and a disk of the storage server becomes a device.
at_storage="serverip: \"127.0.0.1\" serverport: \"$storage_port\""
mkdir "$dir/volumes/of disk1"
answer=$(manage "SearchResClientReq { clientip: \"127.0.0.1\" clientport: \"$client_port\" }" "SearchResStorageServerReq { $at_storage }" \
    "ApmAgentInfoReq { clientip: \"127.0.0.1\" clientport: \"$client_port\" agentmsg: \"agenttype=F,msg=$tree/\" }")
for host in searchclient searchstorageserver; do
    expect "what the hosts say" "$host {"$'\n'"  hostname: \"$(uname -n)\"" "$answer"
done
expect "the folders of a host" "folder" "$answer"
succeeds "AddDiskDeviceReq { $at_storage devicename: \"disk1\" devicepath: \"$dir/volumes/of disk1\" userid: 1 }" \
    "GetDiskDeviceSizeReq { $at_storage devicepath: \"$dir/volumes\" }"
for refused in 'disk1 of disk1 4001' 'disk2 of disk1 4001' 'dozuze_defdev other 4001' 'disk2 missing 4002'; do
    read -r name folder number <<<"${refused/of disk1/of_disk1}"
    expect "a device that can't be" "errornum: $number" \
        "$(manage "AddDiskDeviceReq { $at_storage devicename: \"$name\" devicepath: \"$dir/volumes/${folder/_/ }\" userid: 1 }")"
done
expect "a host that is off" "errornum: 1013" "$(manage 'GetDeviceInfoReq { serverip: "127.0.0.1" serverport: "1" userid: 1 }')"

succeeds "$(client_request Add host "$client_port")" "$(server_request Add 127.0.0.1)" "$(unit_request unit 127.0.0.1 disk1)" \
    "$(pool_request Add "pool one" 3650)" \
    "$(volume_request "pool one" managed$$)"

# Rows that were made beside the protocol, each wrong in its own way
sql "INSERT INTO ResClient (UserId, Name, Address, FDPort, Password) VALUES (1, 'no port', '127.0.0.1', 'many', 'x'), (1, 'a/b', 'x', '9802', 'x');
     INSERT INTO BackupPolicy (UserId, Name, Enabled, Type, AgentType, Level, Client, Include, Pool, StorageUnit, Priority)
        VALUES (1, 'orphan', 1, 'B', 'F', 'F', 'nobody', '/etc', 'pool one', 'unit', 10), (-5, 'negative', 1, 'B', 'F', 'F', 'host', '/etc', 'pool one', 'unit', 10),
               (1, 'runs|things', 1, 'B', 'F', 'F', 'host', '|touch $work/planted', 'pool one', 'unit', 10);
     INSERT INTO ResStorageUnit (UserId, Name, Address, SDPort, Password, Device, MediaType) VALUES (1, 'no device', 'x', '9803', 'x', '', 'Disk');
     INSERT INTO ResPool (UserId, Name, PoolType, Recycle, VolumeRetention) VALUES (1, 'odd/name', 'Backup', 1, '30');
     INSERT INTO CopyPolicy (UserId, Name, Enabled, Type, SelectionType, SelectionPattern, Pool, NextPool, StorageUnit, Priority, Schedule)
        VALUES (1, 'copy', 1, 'c', 'Job', 'nightly', 'pool one', 'nowhere', 'unit', 10, '');
     INSERT INTO SysConfig (param_key, param_value) VALUES ('SysBackupEnable', '1'), ('SysBackupPool', 'nowhere')"
minute=$(date -d '+100 seconds' +%-M)
succeeds "$(policy_request Add nightly "pool one" "$tree" 66 "type=2 level=F time= info=$minute")"
[[ ! -e $work/planted ]] || fail "an include item ran a program"
for row in 'client "no port"' 'client "a/b"' 'policy "orphan"' 'policy "negative"' 'storage unit "no device"' 'pool "odd/name"' \
    'policy "copy"' "the system's own backup"; do
    grep -rqF "$row" "$dir"/log || fail "no log names the bad row $row"
done

# The job runs by its schedule, and is listed for its owner.
listed() { manage 'GetJobListReq { userid: 1 type: 66 policyname: "nightly" client: "" pool: "" jobstatus: 0 agenttype: 0 starttime: "" endtime: "" limit: 0 }'; }
ended() { [[ $(listed) == *jobstatus:* ]]; }
wait_until ${SECONDS_FOR_JOB:-200} "the end of the policy's job" ended
answer=$(listed)
expect "the list of jobs" "jobstatus: 84" "$answer"
expect "the list of jobs" 'pool: "pool one"' "$answer"
jobid=$(sed -n 's/^ *jobid: //p' <<<"$answer" | head -n 1)

restore_request() { # SELECTION
    echo "RestoreReq { jobid: $jobid resname: \"back\" srcclient: \"host\" desclient: \"host\" where: \"$work/back\" replace: \"always\"
        before_script: \"\" after_script: \"\" unit_name: \"unit\" restore_option: \"\" restoreinfo: \"$1\" }"
}
restored_jobs() { manage 'GetJobListReq { userid: 1 type: 82 policyname: "" client: "" pool: "" jobstatus: 0 agenttype: 0 starttime: "" endtime: "" limit: 0 }' | grep -c 'jobstatus: 84'; }
succeeds "$(restore_request '*')"
one_restored() { (($(restored_jobs) == 1)); }
wait_until 100 "the restore" one_restored
expect_same "$work/saved" "$work/back$tree" "the restored tree"

# A catalog of years has more jobs than a reply holds: the newest come.
sql "INSERT INTO Job (Job, Name, Type, Level, JobStatus, UserId, ClientId, PoolId, StartTime, EndTime, JobTDate)
     SELECT CONCAT('years.', seq), 'years', 'B', 'F', 'T', 7, 1, 1, '2020-01-01', '2020-01-01', 1577836800 FROM seq_1_to_100000"
newest=$(sql "SELECT MAX(JobId) FROM Job")
for request in "GetJobResSetReq { userid: 7 agenttype: 0 starttime: \"\" endtime: \"\" }" \
    "GetJobListReq { userid: 7 type: 66 policyname: \"\" client: \"\" pool: \"\" jobstatus: 0 agenttype: 0 starttime: \"\" endtime: \"\" limit: 0 }"; do
    manage "$request" >"$work/jobs"
    grep -q "jobid: $newest\$" "$work/jobs" || fail "a list of many jobs lacks the newest: $(head -c 300 "$work/jobs")"
done
sql "DELETE FROM Job WHERE UserId=7"
sql "INSERT INTO Log (JobId, Time, LogText) SELECT 7, '2020-01-01', CONCAT(REPEAT('x', 200), seq) FROM seq_1_to_30000"
manage "GetJobLogReq { jobid: 7 }" >"$work/log"
grep -q 'x30000"' "$work/log" || fail "a long log lacks its end: $(head -c 300 "$work/log")"

# Files alone, after a restart of everything
succeeds "RebootStorageServerReq { $at_storage }"
for daemon in director client; do kill_daemon $daemon; done
for daemon in client director; do start_daemon $daemon; done
answer=$(manage "GetDeviceInfoReq { $at_storage userid: 1 }")
expect "the devices after a restart" 'devicename: "disk1"' "$answer"
expect "their folders" "devicepath: \"$dir/volumes/of disk1\"" "$answer"
[[ $answer != *"size: 0"* ]] || fail "a disk has no size: $answer"
rm -r "$work/back"
succeeds "$(restore_request "$tree/folder/2;")"
two_restored() { (($(restored_jobs) == 2)); }
wait_until 100 "the restore of one file" two_restored
[[ $(find "$work/back" -type f) == "$work/back$tree/folder/2" ]] || fail "not only the selected file was restored: $(find "$work/back")"

# A catalog that can't tell the clients: the configuration of before stays in force, also after a restart.
sql "RENAME TABLE ResClient TO Hidden"
kill_daemon director
start_daemon director
succeeds 'RunBackupPolicyReq { backuppolicyname: "nightly" level: 70 }'
[[ $(manage 'ResReloadConfigReq { restype: RES_CLIENT resname: "" }') == *"errornum: 1005"* ]] || fail "a rebuild without clients succeeds"
sql "RENAME TABLE Hidden TO ResClient"
succeeds 'ResReloadConfigReq { restype: RES_CLIENT resname: "" }'
# Only volumes of disk devices can be deleted by a request.
touch "$dir/volumes/of disk1/NDISK1" "$dir/volumes/of disk1/NDISK 3" "$work/NDISK2"
answer=$(manage "GetDiskFileInfoReq { $at_storage devicepath: \"$dir/volumes/of disk1\" }")
for file in NDISK1 "NDISK 3"; do expect "the volumes of a folder" "filename: \"$file\"" "$answer"; done
succeeds "DelDiskMediaFileReq { $at_storage filepath: \"$dir/volumes/of disk1/NDISK1\" }"
[[ ! -e $dir/volumes/of\ disk1/NDISK1 ]] || fail "the volume is still there"
expect "another file" "errornum: 1032" "$(manage "DelDiskMediaFileReq { $at_storage filepath: \"$dir/volumes/of disk1/../../../NDISK2\" }")"

# Whatever a console sends, it gets its reply, and what it didn't name stays.
expect "a volume without a name" "errornum: 1007" "$(manage 'DelMediaReq { volumename: "" }')"
[[ $(sql "SELECT COUNT(*) FROM Media") == 1 ]] || fail "a deletion without a name took a volume"
expect "a job without a number" "errornum: 1019" "$(manage 'CancelJobReq { jobid: 0 }')"
for seed in 1 2 3; do
    "$build/tests/tools/any_requests" "$dir" $seed 9 clientip=127.0.0.1 clientport="$client_port" serverip=127.0.0.1 serverport="$storage_port" >"$work/any" 2>&1 ||
        fail "not every request has a reply: $(tail -n 1 "$work/any")"
done
succeeds 'RunBackupPolicyReq { backuppolicyname: "nightly" level: 70 }'
! grep -r "$password" "$dir/log" || fail "a log holds the password"
