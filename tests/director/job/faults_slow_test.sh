#!/usr/bin/env bash
# A client and a storage daemon that hang or die, and a director that is killed: only their own jobs fail, in time, and
# everything goes on.
source "$(dirname "$0")/../../stack/functions.sh"
common='Type = Backup; Agent Type = file_system; Level = Full; FileSet = Listed'
clean_up() { # daemons that "down" doesn't know
    for name in other_client other_storage; do
        kill -KILL "$(cat "$dir/$name.pid")" || true
    done 2>/dev/null
}
printf '#!/bin/sh\nwhile [ -e %s ]; do sleep 1; done\n' "$work" >"$work/hangs"
chmod +x "$work/hangs"
start_system
head -c 30000000 /dev/urandom >"$tree/large"

# A second client and a second storage daemon, which the faults befall.
coproc ports { "$top/tests/stack/free_ports" 2; }
read -r other_client_port other_storage_port <&"${ports[0]}"
mkdir "$dir/volumes/other"
sed "s/Name = client/Name = other/; s/port = $client_port/port = $other_client_port/" "$dir/etc/client.conf" \
    >"$dir/etc/other_client.conf"
sed "s/Name = storage/Name = other/; s/port = $storage_port/port = $other_storage_port/; s/Media Type = Disk/Media Type = Other/
    s#\"$dir/volumes\"#\"$dir/volumes/other\"#" "$dir/etc/storage.conf" >"$dir/etc/other_storage.conf"
{
    sed -n '/^Client/,/}/p' "$dir/etc/director.conf" | sed "s/Name = client/Name = other/; s/$client_port/$other_client_port/"
    sed -n '/^Storage/,/}/p' "$dir/etc/director.conf" |
        sed "s/Name = storage/Name = other/; s/$storage_port/$other_storage_port/; s/Media Type = Disk/Media Type = Other/"
    cat <<CONF
Pool { Name = Other; Pool Type = Backup; Label Format = "Other-"; Storage = other }
Job { Name = Usual; $common; Messages = Standard; Client = client; Storage = storage; Pool = Default; Maximum Concurrent Jobs = 5 }
Job { Name = AtClient; $common; Messages = Standard; Client = other; Storage = storage; Pool = Default; Maximum Concurrent Jobs = 5
  Maximum Bandwidth = 200 kb/s; Max Run Time = 20 }
Job { Name = AtStorage; $common; Messages = Standard; Client = client; Storage = other; Pool = Other; Maximum Concurrent Jobs = 5
  Maximum Bandwidth = 200 kb/s; Max Run Time = 20 }
Messages { Name = Hangs; Mail Command = "$work/hangs"; mail = root = all }
Job { Name = Mute; $common; Messages = Hangs; Client = client; Storage = storage; Pool = Default }
Job { Name = NoClient; $common; Messages = Standard; Client = other; Storage = storage; Pool = Default; Max Run Sched Time = 2 }
Job { Name = NoStorage; $common; Messages = Standard; Client = client; Storage = other; Pool = Other; Max Run Sched Time = 2 }
CONF
} >"$dir/etc/more-director.conf"
program[other_client]=zazodevodovi program[other_storage]=dozuzedevice
start_daemon other_client
start_daemon other_storage
console reload >/dev/null
sql() { mariadb --no-defaults --user=root --socket="$catalog_socket" -BN "$catalog_db" -e "$1"; }

status_of() { sql "SELECT JobStatus FROM Job WHERE JobId=$1"; }
expect_status() { # LETTERS JOBID
    [[ $(status_of "$2") == [$1] ]] || fail "JobId $2 ended with '$(status_of "$2")'"
}
ended() { [[ $(status_of "$1") != [CR] ]]; }
writes() { console "status director" | grep -q "^ *$1 .* [1-9][0-9,.]*[KMG]\? *[KMG]\? .*is running"; }

# Both hang: two jobs are in the middle of their data, two can't begin.
jobs=("$(start_job "run job=AtClient yes")" "$(start_job "run job=AtStorage yes")")
for id in "${jobs[@]}"; do wait_until 60 "data of JobId $id" writes "$id"; done
kill -STOP "$(<"$dir/other_client.pid")" "$(<"$dir/other_storage.pid")"
jobs+=("$(start_job "run job=NoClient yes")" "$(start_job "run job=NoStorage yes")")
SECONDS=0
for id in "${jobs[@]}"; do
    until ended "$id"; do
        begin=$SECONDS
        expect_ok "$(start_job "run job=Usual yes")" "a job beside those that hang"
        ((SECONDS - begin < 25)) || fail "a job waited $((SECONDS - begin)) s for daemons that aren't its own"
        ((SECONDS < 120)) || fail "JobId $id is still there after $SECONDS s"
        sleep 1
    done
    expect_status A "$id"
done

# They go on where they stood, and die in the middle of the next jobs.
kill -CONT "$(<"$dir/other_client.pid")" "$(<"$dir/other_storage.pid")"
sed -i 's/; Max Run Time = 20//' "$dir/etc/more-director.conf"
console reload >/dev/null
jobs=("$(start_job "run job=AtClient yes")" "$(start_job "run job=AtStorage yes")")
for id in "${jobs[@]}"; do wait_until 60 "data of JobId $id" writes "$id"; done
kill_daemon other_client
kill_daemon other_storage
for id in "${jobs[@]}"; do
    wait_until 60 "the end of JobId $id" ended "$id"
    expect_status fE "$id"
done

# So does the director. The next one knows what has failed, and the daemons take its jobs.
start_daemon other_client
start_daemon other_storage
jobs=("$(start_job "run job=AtClient yes")" "$(start_job "run job=AtStorage yes")")
for id in "${jobs[@]}"; do wait_until 60 "data of JobId $id" writes "$id"; done
kill_daemon director
start_daemon director
for id in "${jobs[@]}"; do expect_status f "$id"; done
sed -i 's/Maximum Bandwidth = 200 kb.s/Priority = 10/' "$dir/etc/more-director.conf"
console reload >/dev/null
entries "$tree" >"$work/saved"
for name in AtClient AtStorage; do
    id=$(start_job "run job=$name yes")
    expect_ok "$id" "$name after everything"
    restore "jobid=$id"
    expect_same "$work/saved" "$restored$tree" "the tree of $name"
done

# It stops in time beside a mail program that hangs.
id=$(start_job "run job=Mute yes")
wait_until 60 "the end of JobId $id" ended "$id"
kill -TERM "$(<"$dir/director.pid")"
stopped() { ! kill -0 "$(<"$dir/director.pid")"; }
wait_until 60 "the director's stop" stopped
