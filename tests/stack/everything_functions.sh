# The kinds of jobs of everything_slow_test.sh, and what else goes on there. Sourced behind kvm_functions.sh.
#
# A kind has a Job of its name, and two functions: change_KIND changes what is saved and notes in $states/KIND.NUMBER how it
# is then, check_KIND restores that and compares. Those that save folders share theirs.
kinds=${KINDS:-plain exact spooled moved recycled oss s3 policy mysql kvm vsphere objects}
folders=" plain exact spooled moved recycled oss s3 policy "
trees=$work/trees
states=$work/states
records=$work/records # a file for each kind, with a line "JOBID STATE" for each job
mkdir "$states" "$records"
touch "$work/added"

# --- The system ---------------------------------------------------------------------------------------------------------

device() { # NAME MEDIA_TYPE FOLDER [MORE]
    mkdir -p "$dir/$3"
    echo "Device { Name = $1; Media Type = $2; Device Type = File; Archive Device = \"$dir/$3\"; Label Media = yes
      Random Access = yes; Automatic Mount = yes; Removable Media = no; Always Open = no; Maximum Concurrent Jobs = 10; ${4:-} }"
}

cloud_device() { # TYPE ENDPOINT
    echo "Device { Name = $1; Media Type = $1; Device Type = $1; Archive Device = backup; Maximum Concurrent Jobs = 10
      Cloud Node = \"$2\"; Cloud Key Id = \"$key_id\"; Cloud Key Info = \"$key_secret\" }"
}

pool() { # NAME DEVICES [MORE]; a storage and a pool in it
    local devices
    devices=$(printf 'Device = %s; ' $2)
    echo "Storage { Name = $1; Address = 127.0.0.1; SD Port = $storage_port; Password = \"$storage_password\"; Media Type = $1
      Maximum Concurrent Jobs = 20; $devices }
    Pool { Name = $1; Pool Type = Backup; Storage = $1; ${3:-} }"
}

job() { # NAME POOL [MORE]
    echo "Job { Name = $1; Type = Backup; Agent Type = file_system; Level = Incremental; Client = client; FileSet = $1; Pool = $2
      Messages = Kept; Spool Attributes = yes; ${3:-} }"
}

director_resources() {
    echo "Client { Name = client; Address = 127.0.0.1; FD Port = $client_port; Password = \"$client_password\"; Catalog = MyCatalog
      Maximum Concurrent Jobs = 50 }
    Messages { Name = Kept; console = all, !skipped, !saved, !restored; catalog = all, !skipped, !saved, !restored
      append = \"$dir/log/director.log\" = all, !skipped, !saved, !restored }"
    local small="Maximum Volume Bytes = 4 MB" kind
    pool Disk "disk1 disk2 disk3 disk4" "Label Format = Disk-; $small; Next Pool = Fulls"
    pool Fulls "fulls1 fulls2 fulls3" "Label Format = Fulls-; $small; Next Pool = Fulls"
    pool From "from1 from2 from3" "Label Format = From-; $small; Next Pool = To"
    pool To "to1 to2 to3" "Label Format = To-; $small"
    pool Spooled spooled "Label Format = Spooled-; $small"
    pool Recycled recycled "Label Format = Recycled-; Maximum Volumes = 12; Maximum Volume Jobs = 1; Volume Retention = 1 sec
      Recycle = yes; Auto Prune = yes"
    pool ali_dev ali_dev
    pool s3_dev s3_dev
    for kind in $folders; do
        echo "FileSet { Name = $kind; Include { Options { signature = SHA1 }; File = \"$trees/$kind\" } }"
    done
    job plain Disk
    job exact Disk "Accurate = yes; Maximum Concurrent Jobs = 3"
    job spooled Spooled "Accurate = yes; Spool Data = yes; Spool Size = 700000"
    job moved From "Accurate = yes"
    job recycled Recycled
    job oss ali_dev
    job s3 s3_dev
    echo "FileSet { Name = mysql; Include { Options { signature = SHA1 }; Plugin = \"mysql:/@MYSQL/shop/[--single-transaction]\" } }
    FileSet { Name = kvm; Include { Options { signature = SHA1 }; Plugin = \"virtual:/@VIRTUAL/QEMU/web01\" } }
    FileSet { Name = vsphere; Include { Options { signature = SHA1 }; Plugin = \"vmware:/@VMWARE/$vsphere_item\" } }
    FileSet { Name = objects; Include { Options { signature = SHA1 }"
    printf 'Plugin = "objstore:/any/shop/data/object%s"\n' {1..6}
    echo "} }"
    for kind in mysql kvm vsphere objects; do job $kind Disk; done
    echo "Job { Name = Copies; Type = Copy; Agent Type = file_system; Client = client; FileSet = moved; Pool = From; Messages = Kept
      Selection Type = PoolUncopiedJobs; Maximum Concurrent Jobs = 5 }
    Job { Name = Moves; Type = Migrate; Agent Type = file_system; Client = client; FileSet = moved; Pool = From; Messages = Kept
      Selection Type = Job; Selection Pattern = moved; Maximum Concurrent Jobs = 5 }
    Job { Name = Check; Type = Verify; Agent Type = file_system; Level = VolumeToCatalog; Client = client; FileSet = exact
      Storage = Disk; Pool = Disk; Messages = Kept; Verify Job = exact }"
}

# The functions of the kinds have the same names: in a shell of its own each has its own.
be_ready_for() { # KIND
    case $1 in
    mysql) source "$stack/mysql_functions.sh" ;;
    vsphere)
        source "$stack/vmware_functions.sh"
        server=$(cat "$work/vsphere_server" 2>/dev/null) || true
        ;;
    esac
}

clean_up() {
    local pid
    [[ ! ${KEEP:-} ]] || mariadb-dump --no-defaults --socket="$dir/database/socket" --user=root dozuze >"$work/catalog.sql" || true
    for pid in ${working[@]+"${working[@]}"} $(grep -h . "$work"/*.server "$work"/{shop,empty}/pid "$host"/run/libvirt/qemu/*.pid \
        "$host/libvirtd.pid" 2>/dev/null); do
        kill -KILL "$pid" 2>/dev/null || true
    done
}

prepare_vsphere() {
    new_machine guest 6 4
    start_vsphere
    echo "$server_pid" >"$work/vsphere.server"
    echo "$server" >"$work/vsphere_server"
    echo "$STACK_ENV_client" >"$work/client_environment"
    echo "$(fields policy "$server" "" "")/$(fields "$(fields guest dc host)")" >"$work/vsphere_item"
}

register_vsphere() {
    ask_client 2 "agenttype=v,msg={\"strOperType\":\"AI\",\"strHost\":\"$server\",\"strUser\":\"backup\",\"strPasswd\":\"$password\"}" ||
        fail "the vSphere server can't be registered"
}

prepare_mysql() {
    start_server shop
    start_server empty
    sql shop "CREATE DATABASE stock; CREATE DATABASE orders; CREATE TABLE stock.moves (id INT PRIMARY KEY AUTO_INCREMENT, what BLOB);
        CREATE TABLE orders.total (number INT); INSERT INTO orders.total VALUES (0)"
}

ask_store() { # COMMAND: see tests/tools/object_stores.cc
    {
        flock 7
        echo "oss $*" >&6
        read -r answer <&5
        echo "$answer"
    } 7>"$work/store.lock"
}

start_everything() {
    coproc stores { exec "$build/tests/tools/object_stores" 9>&-; }
    exec 5<&"${stores[0]}" 6>&"${stores[1]}"
    echo "$stores_PID" >"$work/stores.server"
    read -r oss_endpoint s3_endpoint key_id key_secret <&5
    {
        for name in fulls1 fulls2 fulls3 from1 from2 from3 to1 to2 to3; do
            kind=${name%?}
            device "$name" "${kind^}" "$kind"
        done
        mkdir "$work/spool"
        device spooled Spooled spooled "Spool Directory = \"$work/spool\""
        device recycled Recycled recycled
        device managed Managed managed
        cloud_device ali_dev "http://$oss_endpoint"
        cloud_device s3_dev "$s3_endpoint"
    } >"$dir/etc/more-storage.conf"
    (be_ready_for vsphere && prepare_vsphere) || fail "no vSphere server"
    vsphere_item=$(<"$work/vsphere_item")
    export STACK_ENV_client="${STACK_ENV_client:-} $(<"$work/client_environment")"
    start_host
    STACK_MANAGED=director start_system
    storage=Disk
    storage_password=$(sed -n 's/^Director {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/storage.conf")
    director_resources >"$dir/etc/more-director.conf"
    console reload >"$work/reload"
    [[ $(console "show jobs") == *name=Check* ]] || fail "the configuration isn't taken: $(<"$work/reload")"

    local kind
    for kind in $folders; do mkdir -p "$trees/$kind"; done
    (be_ready_for mysql && prepare_mysql) &
    working=($!)
    (new_disk a raw 6 && define_machine web01 a.raw && virsh start web01 >/dev/null) &
    working+=($!)
    (be_ready_for vsphere && register_vsphere) || exit 1
    ask_client 2 "agenttype=U,msg={\"strOperType\":\"AI\",\"inst_name\":\"shop\",\"end_point\":\"$oss_endpoint\",\"key_id\":\"$key_id\",\"key_secret\":\"$key_secret\"}" ||
        fail "the object store can't be registered"
    start_management
    wait_for "${working[@]}"
}

# --- The management session --------------------------------------------------------------------------------------------------

manage() { "$build/tests/tools/manage" "$dir" "$@"; }

succeeds() { # REQUEST ...
    local answer
    answer=$(manage "$@" 2>&1) && [[ $answer == *_status:* && $answer != *_status:\ 0* ]] || { echo "$answer"; return 1; }
}

client_request() { # Add|Mod NAME PORT
    echo "$1ResClientReq { resclient { clientid: 0 userid: 1 name: \"$2\" address: \"127.0.0.1\" fdport: \"$3\" catalog: \"\"
        password: \"$client_password\" fileretention: 0 jobretention: 0 autoprune: 0 maximumconcurrentjobs: 10 maximumbandwidthperjob: 0
        priority: 10 clientgroupid: 0 clientgroupname: \"\" hostname: \"\" usehostname: 0 systeminfo: \"\" online: 1 } }"
}

policy_request() { # NAME FOLDER
    echo "AddBackupPolicyReq { backuppolicy { backuppolicyid: 0 userid: 1 name: \"$1\" enabled: 1 type: 66 agenttype: 70 level: 70
        accurate: 0 estimate: 0 clientid: 0 client: \"host\" include: \"$2\" exclude: \"\" base: \"\" poolid: 0 pool: \"pool\"
        fullbackuppool: \"\" diffbackuppool: \"\" incbackuppool: \"\" runmod: 0 schedule: \"\" showschedule: \"\" storageunitid: 0
        storageunit: \"unit\" maxruntime: 0 priority: 10 rescheduletimes: 0 rescheduleinterval: 0 compression: 1 signature: 2 vss: 0
        onefs: 0 hardlinks: 0 sparse: 0 runbeforescript: \"\" runafterscript: \"\" createtime: \"\" backupoption: \"\" } }"
}

start_management() {
    succeeds "$(client_request Add host "$client_port")" \
        "AddResStorageUnitReq { resstorageunit { storageunitid: 0 userid: 1 name: \"unit\" address: \"127.0.0.1\" sdport: \"$storage_port\"
            password: \"$storage_password\" device: \"managed\" devpath: \"\" mediatype: \"Managed\" autochanger: 0 maximumconcurrentjobs: 10
            allowcompression: 0 heartbeatinterval: 0 type: \"disk\" storageserverid: 0 storageserver: \"\" description: \"\" } }" \
        "AddResPoolReq { respool { poolid: 0 userid: 1 name: \"pool\" maximumvoumes: 0 pooltype: \"Backup\" storage: \"\" usevolumeonce: 0
            maximumvolumejobs: 0 maximumvolumefiles: 0 maximumvolumebytes: 0 volumeuseduration: \"\" catalogfiles: \"\" autoprune: 1
            volumeretention: \"3650\" actiononpurge: \"\" scratchpool: \"\" recyclepool: \"\" recycle: 1 recycleoldestvolume: 0
            recyclecurrentvolume: 0 purgeoldestvolume: 0 fileretention: \"\" jobretention: \"\" cleaningprefix: \"\" labelformat: \"\" numvols: 0 } }" \
        "AddMediaReq { userid: 1 storageunit: \"unit\" device: \"\" pool: \"pool\" labelname: \"managed\" drive: 0 slot: 0 barcode: \"\"
            capacitybytes: 10000000000 forcelabel: 0 mediatype: 0 }" \
        "$(policy_request policy "$trees/policy")" || fail "the management session can't begin"
}

# Adds clients and policies, and notes the clients that are in force now.
change_configuration() {
    local number=0
    while [[ -e $work/storm ]]; do
        number=$((number + 1))
        if succeeds "$(client_request Add "added-$number" 1000)" "$(client_request Mod "added-$number" $((1000 + number)))" \
            >"$work/answer.management"; then
            echo "added-$number $((1000 + number))" >>"$work/added"
        fi
        succeeds "$(policy_request "idle-$number" /etc)" 'GetRunJobListReq { userid: 1 }' 'ListBackupPolicyReq { userid: 1 }' \
            'GetJobListReq { userid: 1 type: 66 policyname: "" client: "" pool: "" jobstatus: 0 agenttype: 0 starttime: "" endtime: "" limit: 9 }' \
            >"$work/answer.management" || sleep 0.2
    done
}

check_management() {
    local clients name port
    clients=$(console "show clients")
    while read -r name port; do
        grep -A 1 "name=$name " <<<"$clients" | grep -q "FDport=$port " || fail "the client $name isn't in force"
    done <"$work/added"
}

# --- Others --------------------------------------------------------------------------------------------------------------------

copy_jobs() {
    while [[ -e $work/storm ]]; do
        for job in Copies Moves; do
            console "run job=$job yes" wait >/dev/null 2>&1 || sleep 0.3
        done
    done
}

# While everything else goes on, too, what a restore calls OK is whole.
restore_jobs() {
    local kind id number restore where=$work/back/meanwhile
    mkdir -p "$work/back"
    while [[ -e $work/storm ]]; do
        sleep 0.2
        kind=$(shuf -n 1 -e plain exact spooled moved)
        read -r id number < <(grep -sv same "$records/$kind" | shuf -n 1) || continue
        [[ $(ask "SELECT JobStatus FROM Job WHERE JobId = $id") == T ]] || continue
        restore=$(start_restore "$kind" "$id" "$where" 2>/dev/null) || continue
        while [[ $(ask "SELECT 1 FROM Job WHERE JobId = $restore AND NOT $ENDED") ]]; do sleep 0.2; done
        if [[ $(ask "SELECT JobStatus FROM Job WHERE JobId = $restore") == T ]]; then compare_folder "$kind" "$id" "$number" "$where"; fi
        rm -rf "$where"
    done
}

verify_jobs() {
    while [[ -e $work/storm ]]; do console "run job=Check yes" "wait jobname=Check" >/dev/null 2>&1 || sleep 0.3; done
}

look_around() {
    while [[ -e $work/storm ]]; do
        console "status director" "status client=client" "status storage=Disk" "list jobs" "list volumes" "list jobmedia" "prune volume expired yes" \
            "prune files client=client yes" "prune jobs client=client yes" "estimate job=plain" messages memory >"$work/answer.look" 2>&1 ||
            sleep 0.3
    done
}

each_has_saved() {
    local kind
    for kind in $kinds; do [[ -s $records/$kind ]] || return 1; done
}

kill_and_start() { # storage|client|director|catalog
    if [[ $1 != catalog ]]; then
        kill_daemon "$1"
        sleep "0.$((RANDOM % 10))"
        start_daemon "$1"
        return
    fi
    local server
    server=$(<"$dir/database/pid")
    kill -KILL "$server"
    wait_until 60 "the end of the catalog's server" test ! -e "/proc/$server"
    "$stack/database" start "$dir/database"
}

# --- Afterwards ------------------------------------------------------------------------------------------------------------------

unended() { ask "SELECT CONCAT(JobId, ' ', Name, ' ', JobStatus) FROM Job WHERE NOT $ENDED"; }

wait_for() { # PID ...
    local pid nothing end=$((SECONDS + ${PATIENCE:-150}))
    exec {nothing}<> <(:)
    for pid in "$@"; do
        while [[ -e /proc/$pid ]]; do
            ((SECONDS < end)) || fail "something hangs; jobs without an end: $(unended)"
            read -rt 0.1 -u "$nothing" || true # a sleep may get the number of one that has ended, and bash forgets how
        done
        wait "$pid" || fail "not everything was as it should be"
    done
    exec {nothing}<&-
}

no_job_is_left() {
    [[ ! $(catalog "SELECT 1 FROM Job WHERE NOT $ENDED LIMIT 1") && $(console "status director") == *"No Jobs running."* &&
        $(console "status client=client") == *"No Jobs running."* && $(console "status storage=Disk") == *"No Jobs running."* ]]
}

expect_calm() {
    local end=$((SECONDS + ${PATIENCE:-150}))
    until no_job_is_left; do
        ((SECONDS < end)) || fail "jobs have no end: $(unended) $(console "status director" "status client=client" "status storage=Disk")"
        sleep 0.2
    done
}

expect_nothing_left() {
    local left
    [[ $(catalog "SELECT COUNT(*) FROM Job WHERE Type = 'V' AND JobStatus = 'D'") == 0 ]] || fail "a verify job found differences"
    left=$(
        find "$dir/working" "$work/spool" ! -type d ! -name '*.pid' ! -name '*.state' ! -name '*.conmsg'
        find "$dir/data" -name 'mysql_client*'
        find "$work/vsphere/snapshots" -mindepth 1
        find "$images" -name '*snapshot*'
    )
    [[ ! $left ]] || fail "left behind: $left"
}

# --- Kinds of jobs --------------------------------------------------------------------------------------------------------

change_folder() { # KIND NUMBER
    local deletes=0
    [[ " exact spooled moved " != *" $1 "* ]] || deletes=1 # an accurate job sees what is gone
    perl -e 'my ($folder, $deletes) = @ARGV;
        open my $random, "<:raw", "/dev/urandom" or die;
        for (1 .. 15) {
            my $place = "$folder/" . int rand 5;
            mkdir $place;
            my $file = "$place/" . int rand 20;
            my $what = int rand 12;
            if ($what == 0) { unlink $file if $deletes }
            elsif ($what == 1) { rename $file, "$place/" . int rand 20 if $deletes }
            elsif ($what == 2) { link $file, "$place/link" . int rand 1000 }
            elsif ($what == 3) { chmod 0600 + int rand 64, $file }
            elsif ($what == 4) { chown 1000 + int rand 9, 1000, $file }
            elsif ($what == 5) { symlink "../$what/" . int rand 20, "$place/symbolic" . int rand 1000 }
            else {
                read $random, my $bytes, rand() ** 5 * 900000;
                open my $out, ">:raw", $file or die "$file: $!";
                print $out $bytes;
                close $out or die;
            }
        }' "$trees/$1" $deletes
    entries "$trees/$1" >"$states/$1.$2"
}

change_mysql() {
    sql shop "INSERT INTO stock.moves (what) SELECT RANDOM_BYTES(500) FROM stock.seq_1_to_200; UPDATE orders.total SET number = number + $2;
        DELETE FROM stock.moves WHERE id % 7 = $2 % 7"
    sums shop stock orders >"$states/mysql.$2"
}

change_kvm() {
    write_disk web01 a $(($2 * 61 % 5000)) 64 $(($2 % 250 + 1))
    cp "$images/a.model" "$states/kvm.$2"
}

change_vsphere() {
    write_disk guest 0 $(($2 * 97 % 5000)) 70
    write_disk guest 1 $(($2 * 53 % 3000)) 40
    cp "$(disk_of guest)" "$states/vsphere.$2"
    cp "$(disk_of guest 1)" "$states/vsphere.$2.second"
}

show_objects() { for i in {1..6}; do ask_store show "object$i"; done; }
change_objects() {
    [[ $2 != 1 ]] || for i in {1..6}; do ask_store put $((i * 1000)) "object$i" >/dev/null; done
    ask_store put $((RANDOM * 30)) "object$((RANDOM % 6 + 1))" >/dev/null
    show_objects >"$states/objects.$2"
}

change() { # KIND NUMBER
    if [[ $folders == *" $1 "* ]]; then change_folder "$@"; else "change_$1" "$@"; fi
}

save() { # KIND LEVEL
    if [[ $1 == policy ]]; then
        manage "RunBackupPolicyReq { backuppolicyname: \"policy\" level: $(printf %d "'$2") }"
    else
        console "run job=$1 level=$2 yes"
    fi
}

choose_level() { # KIND NUMBER
    case $1 in
    recycled | oss | s3) echo Full ;;
    exact) shuf -n 1 -e Incremental Incremental Incremental Differential Full VirtualFull ;;
    *) shuf -n 1 -e Incremental Incremental Incremental Incremental Differential Full ;;
    esac
}

# The catalog's answer, whenever it comes.
ask() { # QUERY
    local answer
    until answer=$(catalog "$1" 2>/dev/null); do sleep 0.2; done
    [[ ! $answer ]] || echo "$answer"
}
ENDED="JobStatus IN ('T','W','E','e','f','A','D','I')"

run_job() { # KIND LEVEL NUMBER
    local newer
    newer="Name = '$1' AND Type IN ('B','M') AND PriorJobId = 0 AND JobId > $(ask "SELECT COALESCE(MAX(JobId), 0) FROM Job")"
    save "$1" "$2" >"$work/answer.$1" 2>&1 || sleep 0.3
    while [[ $(ask "SELECT 1 FROM Job WHERE $newer AND NOT $ENDED LIMIT 1") ]]; do sleep 0.2; done
    ask "SELECT CONCAT(JobId, ' $3') FROM Job WHERE $newer ORDER BY JobId" >>"$records/$1"
}

go_on_with() { # KIND
    be_ready_for "$1"
    local number=0 level
    while [[ -e $work/storm ]]; do
        level=$(choose_level "$1")
        if [[ $level == VirtualFull ]]; then # what the last job saw
            run_job "$1" $level same
        else
            number=$((number + 1))
            change "$1" $number
            run_job "$1" "$level" $number
        fi
    done
}

last_job() { # KIND
    be_ready_for "$1"
    local level=Incremental id number=1000000
    [[ $1 != @(kvm|mysql|recycled|oss|s3) ]] || level=Full
    change "$1" $number
    run_job "$1" $level $number
    id=$(tail -n 1 "$records/$1")
    [[ $id == *" $number" && $(ask "SELECT JobStatus FROM Job WHERE JobId = ${id% *}") == T ]] ||
        fail "the last job of $1 ($id) isn't OK: $(<"$work/answer.$1")"
}

# --- What comes back --------------------------------------------------------------------------------------------------------

start_restore() { # KIND JOBID FOLDER
    local moved
    moved=$(ask "SELECT JobId FROM Job WHERE PriorJobId = $2 AND Type = 'B'")
    start_job "restore client=${clients[$1]:-client} restoreclient=client where=$3 all done yes" 12 "${moved:-$2}"
}
declare -A clients=([policy]=host)

compare_folder() { # KIND JOBID NUMBER FOLDER
    entries "$4$trees/$1" >"$4.now"
    diff "$states/$1.$3" "$4.now" >"$4.differences" || { head -n 30 "$4.differences" >&2; fail "$1 differs from what JobId $2 has saved"; }
    rm -r "$4"
}

check_folder() { # KIND JOBID NUMBER
    local id where=$work/back/$1
    mkdir -p "$work/back"
    if [[ $1 == @(oss|s3) ]]; then
        local unit=ali_dev
        [[ $1 == oss ]] || unit=s3_dev
        manage "RestoreReq { jobid: $2 resname: \"back-$1-$2\" srcclient: \"client\" desclient: \"client\" where: \"$where\" replace: \"always\"
            before_script: \"\" after_script: \"\" unit_name: \"$unit\" restore_option: \"\" restoreinfo: \"*\" }" >"$work/answer.$1"
        id=$(ask "SELECT MAX(JobId) FROM Job WHERE Type = 'R' AND Job LIKE 'back-$1-$2%'")
    else
        id=$(start_restore "$1" "$2" "$where")
    fi
    expect_ok "$id" "the restore of $1, JobId $2"
    compare_folder "$1" "$2" "$3" "$where"
}

# The jobs that together hold the state of this one, of a kind that doesn't leave that to the catalog
chain_of() { # KIND JOBID
    ask "SELECT JobId, Level FROM Job WHERE Name = '$1' AND Type = 'B' AND JobStatus IN ('T','W') AND JobId <= $2 ORDER BY JobId" |
        awk '$2 == "F" { full = chain = $1 } $2 == "D" { chain = full "," $1 } $2 == "I" { chain = chain "," $1 } END { print chain }'
}

check_mysql() {
    local chain
    chain=$(chain_of mysql "$2")
    sql empty "DROP DATABASE IF EXISTS stock; DROP DATABASE IF EXISTS orders"
    expect_ok "$(start_plugin_restore "$chain" "mysql:$([[ $chain == *,* ]] && echo "I&A" || echo F)")" "the restore of the MySQL jobs $chain"
    sums empty stock orders | diff "$states/mysql.$3" - >&2 || fail "the databases from $chain differ"
}

check_kvm() {
    local chain
    chain=$(chain_of kvm "$2")
    expect_ok "$(start_plugin_restore "$chain" "virtual:\$QEMU\$N\$0\$I\$Y\$web01\$new$2" "$work/new$2")" "the restore of the KVM jobs $chain"
    expect_disk "$states/kvm.$3" "$(images_of "new$2")" "the disk from $chain"
    virsh undefine "new$2"
    rm -r "$work/new$2"
}

# Each goes on top of those before it.
check_vsphere() {
    local level
    level=$(ask "SELECT Level FROM Job WHERE JobId = $2")
    [[ $level != F ]] || copy=copy$2
    restore_machine "$2" "$level" "$copy"
    cmp "$states/vsphere.$3" "$(disk_of "$copy")" >&2 && cmp "$states/vsphere.$3.second" "$(disk_of "$copy" 1)" >&2 ||
        fail "the vSphere machine differs from what JobId $2 has saved"
}

check_objects() {
    ask_store clear >/dev/null
    expect_ok "$(start_plugin_restore "$2" "objstore:none")" "the restore of the objects from JobId $2"
    show_objects | diff "$states/objects.$3" - >&2 || fail "the objects from JobId $2 differ"
}

check() { # KIND: every job that has said OK
    be_ready_for "$1"
    [[ $1 != mysql ]] || request MI shop strHostIp=localhost strUser=backup strPasswd="$password" "strSocket=$work/empty/socket" \
        "strRunBinPath=$tools" "strLogPath=$work/empty/data" || fail "the instance can't be moved to another server"
    local id number state= checked=0
    while read -r id number <&3; do
        [[ $(ask "SELECT JobStatus FROM Job WHERE JobId = $id AND (PurgedFiles = 0 OR Type = 'M')") == [TW] ]] || continue # or pruned
        [[ $number == same ]] || state=$number
        if [[ $folders == *" $1 "* ]]; then check_folder "$1" "$id" "$state"; else "check_$1" "$1" "$id" "$state"; fi
        checked=$((checked + 1))
    done 3<"$records/$1"
    echo "$1: $checked of $(wc -l <"$records/$1") jobs came back"
}
