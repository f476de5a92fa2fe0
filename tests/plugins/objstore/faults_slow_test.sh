#!/usr/bin/env bash
# Every step of an object's backup and restore fails once, by the store, a cancel and a storage daemon that dies. Each time the
# job is shown as failed, the store has the object that it had before, and the file daemon keeps nothing of the job.
source "$(dirname "$0")/../../stack/functions.sh"

coproc stores { exec "$build/tests/tools/object_stores"; }
exec 5<&"${stores[0]}" 6>&"${stores[1]}"
read -r endpoint _ key_id secret <&5
ask() { # COMMAND
    echo "oss $*" >&6
    read -r answer <&5
    echo "$answer"
}
cat >"$dir/etc/more-director.conf" <<CONF
FileSet { Name = One; Include { Options { signature = SHA1 }; Plugin = "objstore:/any/shop/data/one" } }
Job { Name = One; Type = Backup; Agent Type = file_system; Client = client; FileSet = One; Storage = storage
  Pool = Default; Messages = Standard }
CONF
start_system
ask_client 2 "agenttype=U,msg={\"strOperType\":\"AI\",\"inst_name\":\"shop\",\"end_point\":\"$endpoint\",\"key_id\":\"$key_id\",\"key_secret\":\"$secret\"}"
job=One

save() { start_job "run job=One level=Full yes"; }
bring_back() { start_plugin_restore "$good" "objstore:none"; }
requests() { ask requests "$1 /data/one"; }

kept() { ls "/proc/$(<"$dir/client.pid")/$1" | wc -l; } # fd or task
has_at_most() { (($(kept fd) <= fds && $(kept task) <= tasks)); }
is_asked() { (($(requests "$method") > before)); }

expect_trouble() { # WHAT START TROUBLE METHOD [COMMAND, once the request has come]
    local id status old method=$4 before
    old=$(ask show one)
    before=$(requests "$method")
    [[ ! $3 ]] || ask trouble "$3" >/dev/null
    id=$($2)
    if (($# > 4)); then
        wait_until 60 "$1: the request" is_asked
        $5 "$id"
    fi
    status=$(end_of_job "$id")
    [[ $status == [fEA] ]] || fail "$1: the job ended with '$status'"
    ask calm >/dev/null
    [[ $(ask show one) == "$old" ]] || fail "$1: the object isn't what it was"
    wait_until 60 "$1: the file daemon lets go of the job" has_at_most
    [[ $(ask uploads) == 0 ]] || fail "$1: an upload is left in the store"
}
cancel() { console "cancel jobid=$1 yes" >/dev/null; }
lose_storage() {
    kill_daemon storage
    ask calm >/dev/null
    start_daemon storage
}

ask put 40000000 one >/dev/null
good=$(save)
expect_ok "$good" "the first backup"
expect_ok "$(bring_back)" "the first restore"
ask put 30000000 one >/dev/null # what the restores below leave alone
fds=$(($(kept fd) + 8)) # connections that wait for their next use
tasks=$(kept task)

expect_trouble "start" save "denied 1 HEAD /data/one" HEAD
expect_trouble "read" save "denied -1 GET /data/one" GET
ask trouble whole_object 1 HEAD /data/one >/dev/null # no trouble for the first of the two
expect_trouble "end" save "denied 1 HEAD /data/one" HEAD
expect_trouble "cancel of a backup" save "silence -1 GET /data/one" GET cancel
expect_trouble "backup without storage daemon" save "silence -1 GET /data/one" GET lose_storage

expect_trouble "begin of an upload" bring_back "denied 1 POST /data/one?uploads" POST
expect_trouble "write" bring_back "denied 1 PUT /data/one?partNumber=3" PUT
expect_trouble "last step of an upload" bring_back "denied 1 POST /data/one?uploadId" POST
expect_trouble "cancel of a restore" bring_back "silence -1 PUT /data/one" PUT cancel
expect_trouble "restore without storage daemon" bring_back "silence -1 PUT /data/one" PUT lose_storage

# The next jobs do as if nothing had been.
backup Incremental
before=$(ask show one)
ask clear >/dev/null
expect_ok "$(start_plugin_restore "$jobid" "objstore:none")" "the last restore"
[[ $(ask show one) == "$before" ]] || fail "the object differs"
