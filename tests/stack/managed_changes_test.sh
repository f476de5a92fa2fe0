#!/usr/bin/env bash
# What each change of a management console means for the next backup: one that can't come into force is refused, and the
# jobs go on as before it, also after a restart.
source "$(dirname "$0")/functions.sh"
random_files "$tree" 4 3000
echo left out >"$tree/one.tmp"
STACK_MANAGED=1 start_system
password=$(sed -n 's/^Password=//p' "$dir/etc/master.conf")
manage() { "$build/tests/tools/manage" "$dir" "$@"; }

answers() { # ERRORNUM WHAT REQUEST
    local answer
    answer=$(manage "$3") || fail "$2: no reply"
    [[ $answer == *"errornum: $1"* ]] || fail "$2: expected error $1: $answer"
}
at_storage="serverip: \"127.0.0.1\" serverport: \"$storage_port\""
client_request() { # Add|Mod FDPORT
    echo "$1ResClientReq { resclient { clientid: 0 userid: 1 name: \"host\" address: \"127.0.0.1\" fdport: \"$2\" catalog: \"\"
        password: \"$password\" fileretention: 0 jobretention: 0 autoprune: 0 maximumconcurrentjobs: 10 maximumbandwidthperjob: 0
        priority: 10 clientgroupid: 0 clientgroupname: \"\" hostname: \"\" usehostname: 0 systeminfo: \"\" online: 1 } }"
}
server_request() { # Add|Mod ADDRESS
    echo "$1ResStorageServerReq { resstorageserver { storageserverid: 0 userid: 1 name: \"server\" address: \"$2\" sdport: \"$storage_port\"
        hostname: \"\" usehostname: 0 systeminfo: \"\" online: 1 } }"
}
unit_request() { # NAME ADDRESS
    echo "AddResStorageUnitReq { resstorageunit { storageunitid: 0 userid: 1 name: \"$1\" address: \"$2\" sdport: \"$storage_port\"
        password: \"$password\" device: \"disk\" devpath: \"\" mediatype: \"Disk\" autochanger: 0 maximumconcurrentjobs: 10 allowcompression: 0
        heartbeatinterval: 0 type: \"disk\" storageserverid: 1 storageserver: \"server\" description: \"\" } }"
}
pool_request() { # Add|Mod NAME RETENTION
    echo "$1ResPoolReq { respool { poolid: 0 userid: 1 name: \"$2\" maximumvoumes: 0 pooltype: \"Backup\" storage: \"\" usevolumeonce: 0
        maximumvolumejobs: 0 maximumvolumefiles: 0 maximumvolumebytes: 0 volumeuseduration: \"\" catalogfiles: \"\" autoprune: 1
        volumeretention: \"$3\" actiononpurge: \"\" scratchpool: \"\" recyclepool: \"\" recycle: 1 recycleoldestvolume: 0
        recyclecurrentvolume: 0 purgeoldestvolume: 0 fileretention: \"\" jobretention: \"\" cleaningprefix: \"\" labelformat: \"\" numvols: 0 } }"
}
policy_request() { # Add|Mod NAME POOL INCLUDE [TYPE [SCHEDULE]]
    echo "$1BackupPolicyReq { backuppolicy { backuppolicyid: 0 userid: 1 name: \"$2\" enabled: 1 type: ${5:-66} agenttype: 70 level: 70
        accurate: 0 estimate: 0 clientid: 0 client: \"host\" include: \"$4\" exclude: \"*.tmp\" base: \"\" poolid: 0 pool: \"$3\"
        fullbackuppool: \"\" diffbackuppool: \"\" incbackuppool: \"\" runmod: 1 schedule: \"${6:-}\" showschedule: \"\" storageunitid: 0
        storageunit: \"unit\" maxruntime: 0 priority: 10 rescheduletimes: 0 rescheduleinterval: 0 compression: 0 signature: 2 vss: 0
        onefs: 0 hardlinks: 0 sparse: 0 runbeforescript: \"\" runafterscript: \"\" createtime: \"\" backupoption: \"\" } }"
}

mkdir "$dir/volumes/disk"
answers 0 "a disk" "AddDiskDeviceReq { $at_storage devicename: \"disk\" devicepath: \"$dir/volumes/disk\" userid: 1 }"
answers 0 "a client" "$(client_request Add "$client_port")"
answers 0 "a server" "$(server_request Add 127.0.0.1)"
answers 0 "a unit" "$(unit_request unit 127.0.0.1)"
answers 0 "a pool" "$(pool_request Add pool 30)"
answers 0 "a policy" "$(policy_request Add policy pool "$tree")"
answers 0 "a volume" "AddMediaReq { userid: 1 storageunit: \"unit\" device: \"\" pool: \"pool\" labelname: \"changes\" drive: 0 slot: 0
    barcode: \"\" capacitybytes: 1000000000 forcelabel: 0 mediatype: 0 }"

backups=0
still_backs_up() { # AFTER WHAT
    answers 0 "a run after $1" 'RunBackupPolicyReq { backuppolicyname: "policy" level: 70 }'
    ((backups += 1))
    ended() { (($(catalog "SELECT COUNT(*) FROM Job WHERE Type='B' AND JobStatus='T' AND JobFiles=5") == backups)); }
    wait_until 100 "a whole backup after $1" ended
}
still_backs_up "the first changes"

# Refused changes
answers 1005 "a port that is none" "$(client_request Mod many)"
answers 1005 "a pool that isn't there" "$(policy_request Mod policy typo "$tree")"
answers 1005 "a type that no job has" "$(policy_request Add odd pool "$tree" 90)"
answers 1005 "folders without a path" "$(policy_request Mod policy pool "home;etc")"
answers 1005 "a schedule that never comes" "$(policy_request Add never pool "$tree" 66 "type=3 level=F time=25:00 info=")"
still_backs_up "refused changes"
answers 0 "a change behind them" "$(pool_request Add other 30)"
kill_daemon director
start_daemon director
still_backs_up "a restart"
answers 0 "the port put right" "$(client_request Mod "$client_port")"
answers 0 "the pool put right" "$(policy_request Mod policy pool "$tree")"

# A server that moves takes its units along.
answers 0 "another address" "$(server_request Mod localhost)"
[[ $(console "show storages") == *"name=unit address=localhost "* ]] || fail "the unit is still looked for at the old place: $(console "show storages")"

# A policy that was switched off or on stays so when the configuration is read again.
shown() { console "show jobs" | grep "name=policy "; }
for state in 0 1; do
    answers 0 "state $state" "ChangeBackupPolicyStateReq { backuppolicyname: \"policy\" state: $state }"
    console reload >/dev/null
    [[ $(shown) == *"Enabled=$state"* ]] || fail "a reload undoes the policy's state $state: $(shown)"
done
still_backs_up "changes that came into force"

# What others need is missed when it goes.
answers 1005 "a pool that a policy needs" 'DelResPoolReq { respoolname: "pool" }'
answers 0 "one that nobody needs" 'DelResPoolReq { respoolname: "other" }'
