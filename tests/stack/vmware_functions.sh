# A vSphere server with its machines, and the whole system beside it. Source it behind functions.sh. Both are played by the
# stand-ins of tests/standin: a disk of a machine is the raw file that disk_of names, and writing to it is what a guest does.
command -v python3 >/dev/null || { echo "There is no python3 here: skipped" >&2; exit 77; }
vsphere=$work/vsphere
password='p&w$`#1'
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
    openssl req -x509 -newkey rsa:2048 -nodes -days 30 -subj /CN=127.0.0.1 -addext subjectAltName=IP:127.0.0.1 \
        -keyout "$work/vsphere.key" -out "$work/vsphere.pem" 2>/dev/null || fail "no certificate"
    printf '%s\n' backup "$password" "$(openssl x509 -in "$work/vsphere.pem" -noout -fingerprint -sha1 | cut -d = -f 2)" >"$vsphere/login"
    "$top/tests/standin/vsphere/server" "$vsphere" "$work/vsphere.pem" "$work/vsphere.key" >"$work/vsphere.log" 2>&1 </dev/null &
    server_pid=$!
    disown # its end is no news
    wait_until 120 "the start of the vSphere server" test -s "$vsphere/port"
    server=127.0.0.1:$(<"$vsphere/port")
    export STACK_ENV_client="SSL_CERT_FILE=$work/vsphere.pem VSPHERE_STANDIN=$vsphere"
    mkdir -p "$dir"/{sbin,lib/vddklib}
    ln -s "$build/bin/dsxfer" "$dir/sbin/"
    ln -s "$build/tests/standin/libvixDiskLib.so" "$dir/lib/vddklib/"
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

restore_machine() { # JOBID LEVEL(F, I or D) [NEW_NAME]: into a new machine, or the same one
    local options=(N "$2" "$1" policy "$server" backup "$password" "${3:-}" store host dc)
    [[ ${3:-} ]] || options[0]=S
    expect_ok "$(start_plugin_restore "$1" "vmware:$(fields "${options[@]}")")" "the restore of job $1"
}

expect_disk() { # WANTED FILE WHAT
    cmp "$1" "$2" >&2 || fail "$3 differs"
}
