#!/usr/bin/env bash
# What each change of a management console means for the next backup: one that can't come into force is refused, and the
# jobs go on as before it, also after a restart.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/managed_functions.sh"
random_files "$tree" 4 3000
echo left out >"$tree/one.tmp"
start_managed_system
answers 0 "a policy" "$(policy_request Add policy pool "$tree")"

backups=0
still_backs_up() { # AFTER WHAT
    answers 0 "a run after $1" 'RunBackupPolicyReq { backuppolicyname: "policy" level: 70 }'
    ((backups += 1))
    ended() { (($(catalog "SELECT COUNT(*) FROM Job WHERE Type='B' AND JobStatus='T' AND JobFiles=5") == backups)); }
    wait_until 100 "a whole backup after $1" ended
}
still_backs_up "the first changes"

# What somebody needs isn't deleted, and the answer names it.
answers 0 "a scratch pool" "$(pool_request Add scratch 30)"
answers 0 "a pool that names it" "$(with "$(pool_request Add fed 30)" scratchpool='"scratch"')"
answers 0 "a pool for Fulls" "$(pool_request Add fulls 365)"
answers 0 "a policy that names it" "$(with "$(policy_request Add levels pool "$tree")" fullbackuppool='"fulls"')"
for needed in "ResClient host" "ResStorageUnit unit" "ResPool pool" "ResPool scratch" "ResPool fulls"; do
    read -r table name <<<"$needed"
    answer=$(manage "Del${table}Req { ${table,,}name: \"$name\" }")
    [[ $answer == *"\"$name\""* ]] || fail "the deletion of $needed names nothing: $answer"
    [[ $answer == *"errornum: 1007"* ]] || fail "$needed can be deleted: $answer"
    (($(catalog "SELECT COUNT(*) FROM $table WHERE Name='$name'") == 1)) || fail "$needed is gone behind a refusal"
done
answers 0 "a scratch pool and all who name it" 'DelResPoolReq { respoolname: "scratch" respoolname: "fed" }'

# Nothing that a refused change says reaches the volumes, or sends a job to another host.
kept() { catalog "SELECT Recycle, VolRetention DIV 86400 FROM Media WHERE VolumeName='volume'"; }
copies=$(pool_request Mod pool 1)
copies=${copies/pooltype: \"Backup\" storage: \"\"/pooltype: \"Copy\" storage: \"nowhere\"}
for request in "$(pool_request Mod pool "1 year")" "$(pool_request Mod pool "")" "$(pool_request Mod pool abc)" "$copies"; do
    answers 1005 "a pool that can't be" "$request"
    [[ $(kept) == $'1\t30' ]] || fail "the volume follows a refused change: $(kept): $request"
    [[ $(console "show pools" | grep -A 2 "name=pool ") == *"VolRetention=1 month"* ]] ||
        fail "the pool follows a refused change: $(console "show pools")"
done
answers 0 "the pool put right" "$(pool_request Mod pool 40)"
[[ $(kept) == $'1\t40' ]] || fail "the volume doesn't follow its pool: $(kept)"
# A volume with backups that a lost catalog didn't know is only let go of by a request that says so.
catalog "UPDATE Media SET Recycle=0"
answers 0 "other limits" "$(with "$(pool_request Mod pool 50)" maximumvolumejobs=90)"
[[ $(kept) == $'0\t50' && $(catalog "SELECT MaxVolJobs FROM Media") == 90 ]] || fail "after other limits: $(kept)"
for recycle in 0 1; do
    answers 0 "recycling" "$(with "$(pool_request Mod pool 40)" recycle=$recycle)"
    [[ $(kept) == "$recycle"$'\t40' ]] || fail "the volume doesn't follow the pool's recycle=$recycle: $(kept)"
done
host=$(client_request Mod host "$client_port")
for nowhere in "${host/127.0.0.1/}" "${host/127.0.0.1/0.0.0.0}" "${host/usehostname: 0/usehostname: 1}"; do
    answers 1005 "a client without an address" "$nowhere"
done
answers 1005 "a unit without an address" "$(unit_request lost "")"
answers 0 "a client that is to prune" "${host/autoprune: 0/autoprune: 1}"
[[ $(console "show clients" | grep -A 1 "name=host ") == *"AutoPrune=0"* ]] ||
    fail "a client prunes what its pool keeps: $(console "show clients")"

# A policy of which a part can't be used goes on as it was.
plan=$(policy_request Mod policy pool "$tree") program='\\|touch'
answers 1005 "a folder without a path among others" "$(policy_request Mod policy pool "$tree/1;etc")"
answers 1005 "a program to run on the client" "${plan/\*.tmp/"$program"}"

restore="RestoreReq { jobid: $(catalog "SELECT MIN(JobId) FROM Job WHERE Type='B'") resname: \"back\" srcclient: \"host\" desclient: \"host\" where: \"$work/back\"
    replace: \"always\" before_script: \"\" after_script: \"\" unit_name: \"unit\" restore_option: \"\" restoreinfo: \"*\" }"
answers 0 "a restore" "$restore"
restored() { (($(catalog "SELECT COUNT(*) FROM Job WHERE Type='R' AND JobStatus='T'") == $1)); }
wait_until 100 "the restore" restored 1
catalog "UPDATE Storage SET Name='formerly' WHERE Name='unit'"
answers 0 "a restore from a unit that had another name" "${restore/unit_name: \"unit\"/unit_name: \"\"}"
wait_until 100 "the restore from a unit that had another name" restored 2
catalog "UPDATE Storage SET Name='unit' WHERE Name='formerly'"
answers 1005 "a restore below the client's program" "${restore/$work\//}"

# A device whose name the daemon couldn't read again isn't taken.
for name in disk@nas Süd "disk(1)" "$(printf 'long%.0s' {1..40})"; do
    answer=$(manage "AddDiskDeviceReq { serverip: \"127.0.0.1\" serverport: \"$storage_port\" devicename: \"$name\"
        devicepath: \"$dir/etc\" userid: 1 }")
    [[ $answer != *"errornum: 0"* ]] || fail "the device $name is taken"
done
kill_daemon storage
start_daemon storage
still_backs_up "requests that were refused"

# Refused changes
answers 1005 "a port that is none" "$(client_request Mod host many)"
answers 1005 "a pool that isn't there" "$(policy_request Mod policy typo "$tree")"
answers 1005 "a type that no job has" "$(policy_request Add odd pool "$tree" 90)"
answers 1005 "folders without a path" "$(policy_request Mod policy pool "home;etc")"
answers 1005 "a schedule that never comes" "$(policy_request Add never pool "$tree" 66 "type=3 level=F time=25:00 info=")"
still_backs_up "refused changes"
shown() { console "show jobs" | grep "name=policy "; }
for state in 0 1; do
    answers 0 "state $state" "ChangeBackupPolicyStateReq { backuppolicyname: \"policy\" state: $state }"
    [[ $(shown) == *"Enabled=$state"* ]] || fail "a policy with a mistake can't be switched to $state: $(shown)"
    answers 1005 "a change with another mistake" "$(policy_request Mod policy typo "$tree")"
    [[ $(shown) == *"Enabled=$state"* ]] || fail "a refused change switches a policy on: $(shown)"
done
answers 0 "a change behind them" "$(pool_request Add other 30)"
kill_daemon director
start_daemon director
still_backs_up "a restart"
answers 0 "the port put right" "$(client_request Mod host "$client_port")"
answers 0 "the pool put right" "$(policy_request Mod policy pool "$tree")"

# A server that moves takes its units along.
answers 0 "another address" "$(server_request Mod localhost)"
[[ $(console "show storages") == *"name=unit address=localhost "* ]] || fail "the unit is still looked for at the old place: $(console "show storages")"

# A policy that was switched off or on stays so when the configuration is read again.
for state in 0 1 2 1; do # only 1 is on
    answers 0 "state $state" "ChangeBackupPolicyStateReq { backuppolicyname: \"policy\" state: $state }"
    console reload >/dev/null
    [[ $(shown) == *"Enabled=$((state == 1))"* ]] || fail "a reload undoes the policy's state $state: $(shown)"
done
still_backs_up "changes that came into force"

# What goes before a wrong name doesn't run on.
answers 1007 "policies that aren't all there" 'DelBackupPolicyReq { backuppolicyname: "levels" backuppolicyname: "typo" }'
[[ $(console "show jobs") != *"name=levels "* ]] || fail "a deleted policy still runs: $(console "show jobs")"

# A pool that was changed before it had a volume keeps the first one as long as it says now.
answers 1006 "a pool without volumes" "$(pool_request Mod other 3650)"
answers 0 "its first volume" "$(volume_request other late)"
[[ $(catalog "SELECT VolRetention DIV 86400 FROM Media WHERE VolumeName='late'") == 3650 ]] || fail "the new volume doesn't follow its pool"
answers 0 "a pool with limits" "$(with "$(pool_request Add limited 30)" maximumvolumejobs=7 volumeuseduration='"9"' recyclepool='"pool"')"
answers 0 "its first volume" "$(volume_request limited short)"
limits=$(catalog "SELECT MaxVolJobs, VolUseDuration DIV 86400, RecyclePoolId=(SELECT PoolId FROM Pool WHERE Name='pool') FROM Media WHERE VolumeName='short'")
[[ $limits == $'7\t9\t1' ]] || fail "the pool's limits don't reach its volume: $limits"
answers 0 "the end of pools that nobody needs" 'DelResPoolReq { respoolname: "other" respoolname: "limited" }'

# A job whose pool has no volume holds one of the folder's devices: backups and restores go on with the other one.
answers 0 "a pool without a volume" "$(pool_request Add empty 30)"
answers 0 "a policy for it" "$(policy_request Add waits empty "$tree")"
answers 0 "its run" 'RunBackupPolicyReq { backuppolicyname: "waits" level: 70 }'
holds_device() { [[ $(console "status storage=unit") == *'pool="empty" device="disk'* ]]; }
wait_until 60 "the job that waits" holds_device
still_backs_up "a job without a volume"
answers 0 "a restore beside it" "$restore"
wait_until 60 "the restore beside it" restored 3
