# A libvirt of its own for tests with virtual machines, and the whole system beside it. Source it instead of functions.sh.
# All lies in a mount namespace that only this test sees, so that it disturbs no libvirt of the host and no other test. The
# machines run without the processor's help and without a system: the test itself writes to their disks.
if [[ ! ${KVM_NAMESPACE:-} ]]; then
    for program in libvirtd virsh qemu-img qemu-system-x86_64; do
        command -v $program >/dev/null || { echo "There is no $program here: skipped" >&2; exit 77; }
    done
    unshare --mount true 2>/dev/null || { echo "No mount namespace can be made here: skipped" >&2; exit 77; }
    # libvirt waits until each qemu that it has ended is gone, and a container's first process may take seconds to notice.
    # This shell does so at once: it becomes the parent of all that its programs leave behind (PR_SET_CHILD_SUBREAPER).
    export KVM_NAMESPACE=1
    exec perl -e 'syscall(157, 36, 1, 0, 0, 0); exec @ARGV' unshare --mount --propagation private bash "$0" "$@"
fi
source "$(dirname "${BASH_SOURCE[0]}")/functions.sh"
# A build with the address sanitizer looks for the functions of this library as the daemon starts, and calls nothing when
# libvirt brings it in later. Programs that the daemon starts get the sanitizer, too: their leaks are none of ours.
asan=$(ldd "$build/bin/zazodevodovi" | awk '/libasan/ { print $3 }')
preload=${asan:+$asan:libtirpc.so.3:} # before anything else that a test wants to have there
[[ ! $asan ]] || export STACK_ENV_client="ASAN_OPTIONS=detect_leaks=0 LD_PRELOAD=$preload"
host=$work/host
images=$work/images
mkdir -p "$images"
chmod 711 "$work" # the machines run as a user of their own

virsh() { command virsh -q -c qemu:///system "$@"; }

clean_up() { # nothing of it is needed afterwards
    local file
    for file in "$host"/run/libvirt/qemu/*.pid "$host/libvirtd.pid"; do
        [[ ! -s $file ]] || kill -KILL "$(<"$file")" 2>/dev/null || true
    done
}

start_libvirtd() {
    libvirtd -f /etc/libvirt/libvirtd.conf -p "$host/libvirtd.pid" >>"$host/libvirtd.log" 2>&1 </dev/null &
    local pid=$!
    disown # its end is no news
    for ((i = 0; i < 1200; i++)); do
        virsh list >/dev/null 2>&1 && return
        kill -0 $pid 2>/dev/null || { tail "$host/libvirtd.log" >&2; fail "libvirtd doesn't start"; }
        sleep 0.05
    done
    fail "libvirtd doesn't answer"
}

# A process that is ending may still hold its files, and with them their locks.
has_ended() { [[ ! -e /proc/$1 || $(ps -o stat= -p "$1") == Z* ]]; } # PID

kill_libvirtd() {
    local pid
    pid=$(<"$host/libvirtd.pid")
    kill -KILL "$pid"
    wait_until 60 "the end of libvirtd" has_ended "$pid"
}

start_host() {
    local folder
    for folder in /run/libvirt /var/lib/libvirt /var/cache/libvirt /var/log/libvirt /etc/libvirt; do
        mkdir -p "$host$folder" "$folder"
        mount --bind "$host$folder" "$folder"
    done
    # Where the processor's help seems to be there libvirt asks qemu about itself again at each definition, for seconds. This file
    # can be written by nobody, not even root.
    if [[ -e /dev/kvm ]]; then
        install -m 0 /dev/null "$host/kvm"
        mount --bind "$host/kvm" /dev/kvm
        mount -o remount,bind,ro /dev/kvm
    fi
    # Debian's libvirt looks for these even when they aren't used.
    { cat /etc/passwd; echo "libvirt-qemu:x:64055:64055::/:/usr/sbin/nologin"; } >"$host/passwd"
    { cat /etc/group; printf 'kvm:x:64055:\nlibvirt-qemu:x:64056:\n'; } >"$host/group"
    mount --bind "$host/passwd" /etc/passwd
    mount --bind "$host/group" /etc/group
    cat >/etc/libvirt/qemu.conf <<CONF
user = "${machine_user:-libvirt-qemu}"
group = "kvm"
security_driver = "none"
remember_owner = 0
cgroup_controllers = [ ]
namespaces = [ ]
stdio_handler = "file"
CONF
    echo 'auth_unix_rw = "none"' >/etc/libvirt/libvirtd.conf
    start_libvirtd
}

start_systems() {
    start_host
    start_system
    job=Machines
}

# Before the start: the Job that saves these machines, with more settings for it.
save_machines() { # NAME[$NAME ...] [SETTINGS]
    job_settings="Type = Backup; Agent Type = file_system; Client = client; Storage = storage; Pool = Default; Messages = Standard"
    cat >>"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Machines; Include { Options { signature = SHA1 }; Plugin = "virtual:/@VIRTUAL/QEMU/$1" } }
Job { Name = Machines; FileSet = Machines; $job_settings; ${2:-} }
CONF
}

# Each disk has a model beside it: a raw file that holds what the machine should see on it.
new_disk() { # NAME raw|qcow2 MEGABYTES: random bytes
    head -c "$3M" /dev/urandom >"$images/$1.model"
    qemu-img convert -f raw -O "$2" "$images/$1.model" "$images/$1.$2"
}

define_machine() { # NAME DISK.FORMAT ...; the disks become vda, vdb ...
    local name=$1 letters=(a b c d) disks= image
    shift
    for image in "$@"; do
        disks+="<disk type='file' device='disk'><driver name='qemu' type='${image##*.}'/>
            <source file='$images/$image'/><target dev='vd${letters[0]}' bus='virtio'/></disk>"
        letters=("${letters[@]:1}")
    done
    cat >"$work/$name.xml" <<XML
<domain type='qemu'><name>$name</name><memory unit='MiB'>32</memory><os><type arch='x86_64' machine='pc'>hvm</type></os>
<devices>$disks
<disk type='file' device='cdrom'><driver name='qemu' type='raw'/><source file='$images/system.iso'/><target dev='hdc' bus='ide'/><readonly/></disk>
<disk type='file' device='cdrom'><target dev='hdd' bus='ide'/><readonly/></disk>
</devices></domain>
XML
    [[ -e $images/system.iso ]] || head -c 1M /dev/urandom >"$images/system.iso"
    virsh define "$work/$name.xml" >/dev/null
}

# The machine's device whose image belongs to a model: a.qcow2 and all that stand on it to a.model
device_of() { # MACHINE MODEL
    virsh dumpxml "$1" | perl -0ne 'for (split /<disk /) { next if !m{<source file=.[^\x27]*/'"$2"'\.};
        print "/machine/peripheral/$1", $1 =~ /virtio/ ? "/virtio-backend" : "" if /<alias name=.([^\x27]*)/ }' | grep . ||
        fail "$1 has no disk $2"
}

# The guest writes one byte again and again.
write_disk() { # MACHINE MODEL OFFSET_IN_KB KB BYTE
    local answer device
    device=$(device_of "$1" "$2")
    answer=$(virsh qemu-monitor-command "$1" --hmp "qemu-io -d $device \"write -P $5 $3k $4k\"")
    [[ $answer != *rror* ]] || fail "the guest can't write: $answer"
    write_model "$2" "$3" "$4" "$5"
}
write_model() { # MODEL OFFSET_IN_KB KB BYTE
    perl -e 'my ($file, $offset, $size, $byte) = @ARGV; open my $f, "+<:raw", $file or die; seek $f, $offset * 1024, 0;
        print $f chr($byte) x ($size * 1024); close $f or die' "$images/$1.model" "$2" "$3" "$4"
}

images_of() { virsh domblklist "$1" "${@:2}" | awk '$1 ~ /^(vd|hd[ab])/ { print $2 }'; } # MACHINE [--inactive]

# From its next start on the first disk is on another bus, and others have changed places.
rename_disks() { # MACHINE
    virsh dumpxml --inactive --security-info "$1" | perl -0pe 's| *<address type=.pci.*?/>\n||g; s| *<address type=.drive.*?/>\n||g;
        my %new = ("vda\x27 bus=\x27virtio" => "hda\x27 bus=\x27ide", "hda\x27 bus=\x27ide" => "vdb\x27 bus=\x27virtio",
            "vdb\x27 bus=\x27virtio" => "vda\x27 bus=\x27virtio");
        s|(?<=<target dev=\x27)(.*?)(?=\x27/>)|$new{$1} // $1|ge' >"$work/renamed.xml"
    virsh define "$work/renamed.xml" >/dev/null
}

# What a job says of an overlay that is attached as raw
attach_as_told() { # MACHINE DISK JOBID
    local told
    told=$(sed -n "s/.*JobId $3: .*disk $2 of $1 .* detach the disk and attach \(.*\) with \(--subdriver [^ ]*\)\. Then run .*/\1 $2 \2/p" \
        "$dir/log/director.log" | grep .) || fail "job $3 has no word of the image to attach"
    virsh detach-disk "$1" "$2" --config >/dev/null
    virsh attach-disk "$1" $told --config >/dev/null
}

# A machine that is off is copied as the usual tools do it: whole images, and all else of its definition.
clone_machine() { # MACHINE CLONE
    virsh dumpxml --inactive --security-info "$1" | clone=$2 perl -0pe 's/<uuid>.*?\n//; s/<name>\K[^<]*/$ENV{clone}/;
        s{<disk type=.file. device=.disk.>.*? type=.(\w+).*?<source file=.\K([^\x27]*)}{
            system("qemu-img", "convert", "-f", $1, "-O", $1, $2, "$2-$ENV{clone}") == 0 or die; "$2-$ENV{clone}" }gse' >"$work/$2.xml"
    virsh define "$work/$2.xml" >/dev/null
}
remove_machine() { # CLONE
    virsh destroy "$1" >/dev/null
    images_of "$1" | xargs rm
    virsh undefine "$1" >/dev/null
}

# What a running machine reads, which its definition decides, too.
expect_guest_disk() { # MACHINE DISK MODEL WHAT
    virsh blockcopy "$1" "$2" --dest "$work/seen" --format raw --transient-job --wait --finish >/dev/null
    cmp "$work/seen" "$3" >&2 || fail "$4: $1 reads something else on $2"
    rm "$work/seen"
}

# A job's disks stand still from here on.
wait_for_snapshot() { # JOBID MACHINE
    wait_until 120 "the snapshot of $2" grep -q "JobId $1: do .*snapshot for vmname:$2 OK" "$dir/log/director.log"
}

expect_disk() { # MODEL IMAGE WHAT
    [[ -e $2 ]] || fail "$3: there is no $2"
    local format
    format=$(qemu-img info "$2" | sed -n 's/^file format: //p')
    [[ $2 != *.raw ]] || format=raw
    qemu-img compare -f raw -F "$format" "$1" "$2" >"$work/compared" 2>&1 || { cat "$work/compared" >&2; fail "$3 differs"; }
    [[ $format == raw ]] || qemu-img check -q -f "$format" "$2" || fail "$3 is damaged"
}
