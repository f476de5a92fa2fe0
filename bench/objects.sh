#!/usr/bin/env bash
# An object of 1 GiB through the real daemons into a volume, and back, against one curl of it into a file and one from there.
# Digest and checksum are on, the catalog is written. All lies in memory.
[[ ! -w /dev/shm ]] || export TMPDIR=/dev/shm
export BUILD_DIR=$(cd "$(dirname "$0")/.." && pwd)/build/release
source "$(dirname "$0")/../tests/stack/functions.sh"

coproc stores { exec "$build/tests/tools/object_stores"; }
exec 5<&"${stores[0]}" 6>&"${stores[1]}"
read -r endpoint _ key_id secret <&5
ask() { # COMMAND
    echo "oss $*" >&6
    read -r answer <&5
}
ask measured
cat >"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Object; Include { Options { signature = SHA1 }; Plugin = "objstore:/any/shop/data/large" } }
Job { Name = Object; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Object; Storage = storage
  Pool = Default; Messages = Standard }
CONF
start_system
ask_client 2 "agenttype=U,msg={\"strOperType\":\"AI\",\"inst_name\":\"shop\",\"end_point\":\"$endpoint\",\"key_id\":\"$key_id\",\"key_secret\":\"$secret\"}"

timed() { # COMMAND ...; leaves the shortest of its times in $best
    local start=$EPOCHREALTIME
    "$@"
    best=$(awk -v old="${best:-1e9}" "BEGIN { now = $EPOCHREALTIME - $start; print now < old ? now : old }")
}
save() { expect_ok "$(start_job "run job=Object yes")" "the backup"; }
bring_back() { expect_ok "$(start_plugin_restore "$(catalog "SELECT MAX(JobId) FROM Job WHERE Type = 'B'")" "objstore:none")" "the restore"; }
download() { curl -sSf -o "$work/copy" "http://$endpoint/data/large"; }
upload() { curl -sSf -T "$work/copy" "http://$endpoint/data/copy"; }

steps=(download save upload bring_back)
for round in 1 2 3 4 5; do
    ask put $((1 << 30)) large
    for i in "${!steps[@]}"; do
        best=${times[i]:-}
        timed "${steps[i]}"
        times[i]=$best
    done
    rm "$work/copy"
    for volume in $(ls "$volumes"); do
        console "purge volume=$volume" "delete volume=$volume yes" >/dev/null
        rm "$volumes/$volume"
    done
done
report() { awk "BEGIN { printf \"%-36s %8.3f   %s\n\", \"$1\", $2 / $3, \"$4\" }"; }
report "Full of an object of 1 GiB" "${times[0]}" "${times[1]}" "speed against one curl of it into a file"
report "restore of an object of 1 GiB" "${times[2]}" "${times[3]}" "speed against one curl of it out of a file"
