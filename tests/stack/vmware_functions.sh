# A vSphere server with its machines, and the whole system beside it. Source it behind functions.sh. Both are played by the
# stand-ins of tests/standin: a disk of a machine is the raw file that disk_of names, and writing to it is what a guest does.
command -v python3 >/dev/null || { echo "There is no python3 here: skipped" >&2; exit 77; }
vsphere=$work/vsphere
password='p&w$`#1'
address=(127.0.0.1 0) # and port; 0: a free one
mkdir -p "$vsphere/store"

clean_up() { [[ ! ${server_pid:-} ]] || kill -KILL "$server_pid" 2>/dev/null || true; }

disk_of() { echo "$vsphere/store/$1/$1${2:+_$2}.vmdk"; } # MACHINE [NUMBER]: 1 for the second disk

new_machine() { # NAME MEGABYTES ...: a disk each, half of it random bytes, the rest never written
    local name=$1 number=0 file megabytes
    mkdir "$vsphere/store/$name"
    for megabytes in "${@:2}"; do
        file=$(disk_of "$name" "${number#0}")
        head -c "$((megabytes * 512))K" /dev/urandom >"$file"
        truncate -s "${megabytes}M" "$file"
        echo "scsi0:$number.fileName = \"${file##*/}\"" >>"$vsphere/store/$name/$name.vmx"
        number=$((number + 1))
    done
}

# With its machines, before the system.
start_vsphere() {
    openssl req -x509 -newkey rsa:2048 -nodes -days 30 -subj "/CN=${address[0]}" -addext "subjectAltName=IP:${address[0]},DNS:localhost" \
        -keyout "$work/vsphere.key" -out "$work/vsphere.pem" 2>/dev/null || fail "no certificate"
    printf '%s\n' backup "$password" "$(openssl x509 -in "$work/vsphere.pem" -noout -fingerprint -sha1 | cut -d = -f 2)" "${address[0]}" >"$vsphere/login"
    "$top/tests/standin/vsphere/server" "$vsphere" "$work/vsphere.pem" "$work/vsphere.key" "${address[@]}" >"$work/vsphere.log" 2>&1 </dev/null &
    server_pid=$!
    disown # its end is no news
    wait_until 120 "the start of the vSphere server" test -s "$vsphere/port"
    server=${address[0]}:$(<"$vsphere/port")
    export STACK_ENV_client="SSL_CERT_FILE=$work/vsphere.pem VSPHERE_STANDIN=$vsphere"
    mkdir -p "$dir"/{sbin,lib/vddklib/lib64}
    ln -s "$build/bin/dsxfer" "$dir/sbin/"
    ln -s "$build/tests/standin/libvixDiskLib.so" "$dir/lib/vddklib/lib64/"
    ln -s libvixDiskLib.so "$dir/lib/vddklib/lib64/libvixDiskLibPart.so" # which it has to find
}

# The list of fields that the plug-in reads: their lengths, then they themselves.
fields() {
    local lengths= all= field
    for field in "$@"; do
        lengths+=${lengths:+:}${#field}
        all+=$field
    done
    printf '%s' "$lengths&$all"
}

# Before the system starts: the Job that saves these machines.
save_machines() { # NAME ...
    local name machines=()
    for name in "$@"; do machines+=("$(fields "$name" dc host)"); done
    cat >>"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Machines; Include { Options { signature = SHA1 }; Plugin = "vmware:/@VMWARE/$(fields policy "$server" "" "")/$(fields "${machines[@]}")" } }
Job { Name = Machines; Type = Backup; Agent Type = file_system; Client = client; FileSet = Machines; Storage = storage; Pool = Default
  Messages = Standard }
CONF
}

start_systems() {
    start_system
    job=Machines
    ask_client 2 "agenttype=v,msg={\"strOperType\":\"AI\",\"strHost\":\"$server\",\"strUser\":\"backup\",\"strPasswd\":\"$password\"}" ||
        fail "the vSphere server can't be registered"
}

# What a guest does.
write_disk() { # MACHINE NUMBER OFFSET_IN_KB KB
    dd if=/dev/urandom of="$(disk_of "$1" "${2#0}")" bs=1K seek="$3" count="$4" conv=notrunc status=none
}

# Starts a backup and waits for its first read (or that number). The disks as they were at its snapshot are then $work/LEVEL.0
# and .1, its job $jobid.
hold_backup() { # LEVEL MACHINE [READ]
    echo "${3:-1}" >"$vsphere/faults/hold"
    cp "$(disk_of "$2")" "$work/$1.0"
    cp "$(disk_of "$2" 1)" "$work/$1.1"
    jobid=$(start_job "run job=$job level=$1 yes")
    wait_until 120 "the first read of the $1 backup" test -e "$vsphere/faults/held"
}

save_state() { # LEVEL MACHINE, which writes on while it is saved
    hold_backup "$1" "$2"
    write_disk "$2" 0 100 300
    write_disk "$2" 0 20000 50
    write_disk "$2" 1 7000 1000
    rm "$vsphere/faults/held"
    expect_ok "$jobid" "the $1 backup"
}

expect_state() { # LEVEL MACHINE
    cmp "$work/$1.0" "$(disk_of "$2")" >&2 || fail "the first disk of $2 isn't as the $1 backup saved it"
    cmp "$work/$1.1" "$(disk_of "$2" 1)" >&2 || fail "the second disk of $2 isn't as the $1 backup saved it"
}

start_machine_restore() { # JOBID LEVEL(F, I or D) [NEW_NAME]: into a new machine, or the same one; prints the JobId
    local options=(N "$2" "$1" policy "$server" backup "$password" "${3:-}" store host dc)
    [[ ${3:-} ]] || options[0]=S
    start_plugin_restore "$1" "vmware:$(fields "${options[@]}")"
}
restore_machine() { expect_ok "$(start_machine_restore "$@")" "the restore of job $1"; }

no_snapshots() { [[ -z $(ls "$vsphere/snapshots") ]]; }
expect_no_snapshots() { # the client tidies up after the job's end
    wait_until 60 "the end of the snapshots" no_snapshots
    [[ -z $(ls "$vsphere/barred") ]] || fail "a machine can't be moved any more"
}
