#!/usr/bin/env bash
# The file daemon's program: the configuration that it writes for itself, what it refuses, its start and its stop.
set -uo pipefail
top=$(cd "$(dirname "$0")/../.." && pwd)
program=${BUILD_DIR:-$top/build/dev}/bin/zazodevodovi
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
mkdir -p "$work/bin" "$work/etc" "$work/working"
cd "$work/bin" || exit 1
failed=0
fail() { printf '%s\n' "$1"; failed=1; }

expect() { # STATUS TEXT ARGUMENTS ...
    local status=$1 text=$2 output
    shift 2
    output=$("$program" "$@" 2>&1)
    local got=$?
    [[ $got == "$status" && $output == *"$text"* ]] ||
        fail "zazodevodovi $*: status $got instead of $status, or no \"$text\" in: $output"
}

# --- The generated file
umask 0
printf 'SerName = dir1\nPassword = p"w\nsername=x\nCliPort=1\nCliPort=2\nHeartbeatInterval=7\nx=y\n' >"$work/etc/client.conf"
touch "$work/etc/zazodevodovi.conf" # an old one that everybody can read
expect 0 "" -t -c ../etc/zazodevodovi.conf
cat >"$work/wanted" <<END
Director {
   Name = dir1
   Password =" p\\"w"
}

FileDaemon {
   Name =zazodevodovi
   FDport =1
   WorkingDirectory = "$work/working"
   PidDirectory = "$work/working"
   plugindirectory = "$work/agents"
   Maximum Concurrent Jobs =200
   Heartbeat Interval =60
   Messages = Standard
}

Messages {
   Name = Standard
   director = dir1 = all, !skipped, !restored
}

END
diff "$work/wanted" "$work/etc/zazodevodovi.conf" || fail "the generated configuration differs"
[[ $(stat -c %a "$work/etc/zazodevodovi.conf") == 600 ]] || fail "others can read the generated configuration"
rm "$work/etc/client.conf"
expect 0 "" -t -c ../etc/zazodevodovi.conf
[[ -z $(ls "$work/working") ]] || fail "a test of the configuration left files behind"

# --- Configurations that can't be used
check() { # TEXT CLIENT-ITEMS DIRECTOR-ITEMS MORE
    cat >"$work/a.conf" <<END
Director { Name = d; Password = p; $3 }
Client { Name = c; Working Directory = $work/working; Pid Directory = $work/working; $2 }
Messages { Name = m; stdout = all }
$4
END
    if [[ $1 ]]; then expect 1 "$1" -t -c "$work/a.conf"; else expect 0 "" -t -c "$work/a.conf"; fi
}
check "" "Disable Command = st; PKI Pigest = SHA256; PKI Cipher = blowfish" "Disable Command = run" ""
check 'Disable Command "start" not found.' "Disable Command = start" "" ""
check 'Disable Command "x" not found.' "" "Disable Command = x" ""
check "Neither \"TLS CA Certificate\"" "TLS Enable = yes" "" ""
check "\"TLS Key\" file not defined for Director \"d\"" "" "TLS Enable = yes" ""
check "TLS required but not configured" "TLS Require = yes" "" ""
check "PKI encryption/signing enabled but not compiled" "PKI Encryption = yes" "" ""
check "Expected a Cipher Type keyword, got: rot13" "PKI Cipher = rot13" "" ""
check "Only one Client resource permitted" "" "" "FileDaemon { Name = e; WorkingDirectory = /tmp; PidDirectory = /tmp }"
check "password item is required in director resource" "" "" "Director { Name = e }"
check 'Attempt to define second director resource named "d"' "" "" "Director { Name = d; Password = p }"
expect 1 "Usage: zazodevodovi" '-?'
expect 1 "Usage: zazodevodovi" a.conf b.conf
expect 1 "-k option has no meaning" -k -t -c "$work/a.conf"

# --- Start and stop
coproc ports { "$top/tests/stack/free_ports" 1; }
read -r port <&"${ports[0]}"
cat >"$work/a.conf" <<END
Director { Name = d; Password = p }
Client { Name = c; FDport = $port; Working Directory = $work/working; Pid Directory = $work/working }
Messages { Name = m; stdout = all }
END
"$program" -f -c "$work/a.conf" >"$work/output" 2>&1 &
daemon=$!
for ((tries = 0; tries < 1200; tries++)); do
    (exec 3<>"/dev/tcp/127.0.0.1/$port") 2>/dev/null && break
    sleep 0.05
done
[[ $tries -lt 1200 ]] || { fail "the daemon doesn't answer: $(<"$work/output")"; kill "$daemon"; exit 1; }
exec 3<>"/dev/tcp/127.0.0.1/$port"
printf '\0\0\0\4Ping' >&3
read -r -t 60 answer <&3
[[ $answer == *"2000 Ping OK" ]] || fail "no answer to Ping: $answer"
exec 3<&-
[[ $(<"$work/working/zazodevodovi.$port.pid") == "$daemon" ]] || fail "no pid file"
grep -q "client start" "$work"/log/zazodevodovi*.log || fail "no log beside the folder that it was started in"
kill "$daemon"
wait "$daemon"
status=$?
[[ $status == 15 ]] || fail "stopped with status $status"
[[ $(ls "$work/working") == "zazodevodovi.$port.state" ]] || fail "the stop left $(ls "$work/working")"
grep Orphaned "$work/output" && fail "memory wasn't freed"
exit $failed
