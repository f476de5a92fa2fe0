# What the tests share of a system that a management console runs. Source it behind functions.sh.

manage() { "$build/tests/tools/manage" "$dir" "$@"; }

answers() { # ERRORNUM WHAT REQUEST
    local answer
    answer=$(manage "$3") || fail "$2: no reply"
    [[ $answer == *"errornum: $1"* ]] || fail "$2: expected error $1: $answer"
}
with() { # REQUEST FIELD=VALUE ...: the request with other values
    local request=$1 field
    shift
    for field in "$@"; do
        request=$(sed -E "s#\\b${field%%=*}: (\"[^\"]*\"|[0-9]+)#${field%%=*}: ${field#*=}#" <<<"$request")
    done
    echo "$request"
}
client_request() { # Add|Mod NAME FDPORT
    echo "$1ResClientReq { resclient { clientid: 0 userid: 1 name: \"$2\" address: \"127.0.0.1\" fdport: \"$3\" catalog: \"\"
        password: \"$password\" fileretention: 0 jobretention: 0 autoprune: 0 maximumconcurrentjobs: 10 maximumbandwidthperjob: 0
        priority: 10 clientgroupid: 0 clientgroupname: \"\" hostname: \"\" usehostname: 0 systeminfo: \"\" online: 1 } }"
}
server_request() { # Add|Mod ADDRESS
    echo "$1ResStorageServerReq { resstorageserver { storageserverid: 0 userid: 1 name: \"server\" address: \"$2\" sdport: \"$storage_port\"
        hostname: \"\" usehostname: 0 systeminfo: \"\" online: 1 } }"
}
unit_request() { # NAME ADDRESS [DEVICE]
    echo "AddResStorageUnitReq { resstorageunit { storageunitid: 0 userid: 1 name: \"$1\" address: \"$2\" sdport: \"$storage_port\"
        password: \"$password\" device: \"${3:-disk}\" devpath: \"\" mediatype: \"Disk\" autochanger: 0 maximumconcurrentjobs: 10 allowcompression: 0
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

volume_request() { # POOL NAME
    echo "AddMediaReq { userid: 1 storageunit: \"unit\" device: \"\" pool: \"$1\" labelname: \"$2\" drive: 0 slot: 0 barcode: \"\"
        capacitybytes: 1000000000 forcelabel: 0 mediatype: 0 }"
}

# Starts the system and registers what a policy needs: the client "host", the unit "unit" and the pool "pool" with a volume.
start_managed_system() {
    STACK_MANAGED=1 start_system
    password=$(sed -n 's/^Password=//p' "$dir/etc/master.conf")
    mkdir "$dir/volumes/disk"
    answers 0 "a disk" "AddDiskDeviceReq { serverip: \"127.0.0.1\" serverport: \"$storage_port\" devicename: \"disk\"
        devicepath: \"$dir/volumes/disk\" userid: 1 }"
    answers 0 "a second device for it" "AddDiskDeviceReq { serverip: \"127.0.0.1\" serverport: \"$storage_port\" devicename: \"disk2\"
        devicepath: \"$dir/volumes/disk/\" userid: 1 }"
    answers 0 "a client" "$(client_request Add host "$client_port")"
    answers 0 "a server" "$(server_request Add 127.0.0.1)"
    answers 0 "a unit" "$(unit_request unit 127.0.0.1 disk,disk2)"
    answers 0 "a pool" "$(pool_request Add pool 30)"
    answers 0 "a volume" "$(volume_request pool volume)"
}
