#!/usr/bin/env bash
# Objects of a bucket in the whole system: they come back as they were, with their headers, into a bucket that is gone; the
# console registers accounts and looks into them; one that is replaced while it is read fails its job.
source "$(dirname "$0")/../../stack/functions.sh"

coproc stores { exec "$build/tests/tools/object_stores"; }
exec 5<&"${stores[0]}" 6>&"${stores[1]}"
read -r endpoint _ key_id secret <&5
ask() { # COMMAND
    echo "oss $*" >&6
    read -r answer <&5
    echo "$answer"
}

# Around the sizes of records (64 KiB with what stands before the content) and of requests (8 MiB)
sizes=(0 1 65000 65400 65536 65537 131072 8388607 8388608 8388609 25000000)
names=()
for size in "${sizes[@]}"; do names+=("folder/a b+c%/$size"); done
names+=("//odd//" "$(printf 'long%.0s' {1..200})" folder folder/)
sizes+=(10 20 30 40)
put_all() { for i in "${!names[@]}"; do ask put "${sizes[i]}" "${names[i]}" >/dev/null; done; }
show_all() { for name in "${names[@]}"; do ask show "$name"; done; }

job() { # NAME PLUGIN-LINES [MORE]
    echo "FileSet { Name = $1; Include { Options { signature = SHA1 }; $2 } }
Job { Name = $1; Type = Backup; Agent Type = file_system; Client = client; FileSet = $1; Storage = storage
  Pool = Default; Messages = Standard; ${3:-} }"
}
line() { printf 'Plugin = "objstore:/any/shop 1/data/%s"\n' "$1"; }
{
    job Objects "File = \"$tree\"
$(for name in "${names[@]}"; do line "$name/"; done)" "Accurate = yes"
    job One "$(line one)"
    job Unknown 'Plugin = "objstore:/any/unknown/data/one"'
    job Pathless 'Plugin = "objstore:/any/shop 1/data"'
} >"$dir/etc/more-director.conf"
mkdir -p "$dir/log"
printf '[Cfg]\r\nDebug=1\r\nTrace=1\r\n' >"$dir/log/log.ini"
start_system

# --- The console's requests
browse() { ask_client 2 "agenttype=U,msg=$1"; }
account() { echo "{\"strOperType\":\"$1\",\"inst_name\":\"shop 1\",\"end_point\":\"$endpoint\",\"key_id\":\"$key_id\",\"key_secret\":\"$2\"}"; }
[[ $(browse '{"strOperType":"GI"}') == '{"vtInstance":null}' ]] || fail "instances before there are any"
! browse "$(account AI wrong)" || fail "an account with a wrong secret is taken"
browse "$(account AI "$secret")" || fail "the account isn't taken"
! browse "$(account AI "$secret")" || fail "an account is taken twice"
! browse "$(account MI wrong)" || fail "a wrong secret replaces the right one"
[[ $(browse '{"strOperType":"GI"}') == "{\"vtInstance\":[{\"end_point\":\"$endpoint\",\"inst_name\":\"shop 1\",\"key_id\":\"$key_id\",\"key_secret\":\"$secret\"}]}" ]] ||
    fail "the list of instances"
! browse '{"strOperType":"DI"}' || fail "an instance without a name is deleted"
! browse '{"inst_name":"shop 1"}' || fail "a request without an operation is served"
put_all
[[ $(browse '{"strOperType":"GD","inst_name":"shop 1"}') == '{"vtBucketList":[{"bucket":"backup"},{"bucket":"data"}]}' ]] ||
    fail "the list of buckets"
[[ $(browse '{"strOperType":"GT","inst_name":"shop 1","bucket":"data"}' | grep -o '"object"' | wc -l) == "${#names[@]}" ]] ||
    fail "the list of objects"
kill_daemon client
start_daemon client # which reads the instances again

# --- There and back
show_all >"$work/saved"
echo 1 >"$tree/file"
echo 2 >"$tree/gone"
job=Objects
backup Full
full=$jobid
ask clear >/dev/null
expect_ok "$(start_plugin_restore "$full" "objstore:none")" "the restore"
show_all | diff "$work/saved" - || fail "the objects differ"
[[ $(ask uploads) == 0 ]] || fail "uploads are left"

rm "$tree/gone"
ask put 30 "${names[0]}" >/dev/null
show_all >"$work/saved"
backup Incremental
deleted=$(catalog "SELECT CONCAT(Path, Name) FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
    WHERE JobId = $jobid AND FileIndex = 0")
[[ $deleted == "$tree/gone" ]] || fail "deleted files in the catalog: $deleted"
ask clear >/dev/null
expect_ok "$(start_job "restore client=$client where=/ jobid=$jobid all done yes")" "the restore of the Incremental"
show_all | diff "$work/saved" - || fail "the objects of the Incremental differ"

# --- What isn't an object's content must not count as a backup
expect_failure() { # WHAT COMMAND
    failed=$(start_job "$2")
    [[ $(end_of_job "$failed") == [fE] ]] || fail "$1: the job isn't shown as failed"
}
expect_failure "an object that isn't there" "run job=One yes"
for size in 10 20000000; do
    ask put $size one >/dev/null
    ask trouble replaced 1 "GET /data/one" >/dev/null
    expect_failure "$size bytes, replaced while they are read" "run job=One yes"
done
live=$(ask show one) # a restore of that job would make one of two
[[ $(end_of_job "$(start_plugin_restore "$failed" "objstore:none")") == [fE] ]] || fail "half an object is restored"
[[ $(ask show one) == "$live" ]] || fail "half an object took the place of a whole one"
grep -q "/@OBJSTORE/shop 1/data/one: The object changed while it was being saved" "$dir/log/director.log" ||
    fail "nobody says why"
expect_failure "an unknown instance" "run job=Unknown yes"
expect_failure "a command without an object" "run job=Pathless yes"
job=One
backup Incremental

! grep -rl "$secret" "$dir/log" "$dir/data" || fail "the secret can be read"
