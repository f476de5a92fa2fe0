#!/usr/bin/env bash
# The older build of the vSphere plug-in: a machine with two disks comes back bit for bit from a Full and from an Incremental. Its
# host has no vCenter.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/vmware_functions.sh"
mkdir -p "$dir/plugins"
cp "$build/agents/older/vmware-plugin.so" "$dir/plugins/"
password=simple
address=(127.$((RANDOM % 250 + 1)).$((RANDOM % 250 + 1)).$((RANDOM % 250 + 1)) 443) # its commands have no place for a port
python3 -c 'import socket, sys; socket.create_server((sys.argv[1], 443))' "${address[0]}" 2>/dev/null ||
    { echo "Port 443 can't be used here: skipped" >&2; exit 77; }
new_machine guest 24 8
start_vsphere
touch "$vsphere/faults/alone"
cat >"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Machines; Include { Options { signature = SHA1 }; Plugin = "vmware:/@VMWARE/policy\$${address[0]}\$-\$-/guest&dc&esx" } }
Job { Name = Machines; Type = Backup; Agent Type = file_system; Client = client; FileSet = Machines; Storage = storage; Pool = Default
  Messages = Standard }
CONF
start_system
job=Machines
ask_client 2 "agenttype=v,msg=H\$A\$${address[0]}&backup&$password" || fail "the vSphere server can't be registered"

restore_older() { # JOBID LEVEL
    expect_ok "$(start_plugin_restore "$1" "vmware:N\$$2\$$1\$policy\$${address[0]}\$backup\$$password\$copy\$store\$esx\$dc")" \
        "the restore of job $1"
    expect_no_snapshots
}

save_state Full guest
restore_older "$jobid" F
expect_state Full copy
save_state Incremental guest
restore_older "$jobid" I
expect_state Incremental copy
grep -q '^Log: GetVddkTranMode=' "$dir/log/vddk.log" || fail "the disk library has no log"
