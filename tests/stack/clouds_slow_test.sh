#!/usr/bin/env bash
# Backups into buckets of both kinds of store and restores from them: names that need care, and stores, clients and daemons
# that fail in the middle. No object is ever there without all that belongs to it.
source "$(dirname "$0")/functions.sh"

coproc stores { exec "$build/tests/tools/object_stores"; }
exec 5<&"${stores[0]}" 6>&"${stores[1]}"
read -r oss_endpoint s3_endpoint key_id secret <&5
ask() { # COMMAND for the store of $kind
    echo "$kind $*" >&6
    read -r answer <&5
    echo "$answer"
}

device() { # NAME ENDPOINT
    echo "Device { Name = $1; Media Type = $1; Device Type = $1; Archive Device = backup; Maximum Concurrent Jobs = 50
  Cloud Node = \"$2\"; Cloud Key Id = \"$key_id\"; Cloud Key Info = \"$secret\" }"
}
{ device ali_dev "http://$oss_endpoint"; device s3_dev "$s3_endpoint"; } >"$dir/etc/more-storage.conf"
mkdir "$dir"/{log,plugins} "$work/items"
cp "$build/tests/plugins/filed/sample-plugin.so" "$dir/plugins/"
printf '[Cfg]\r\nDebug=1\r\nTrace=1\r\n' >"$dir/log/log.ini"
start_system

# No restore would find what lies in a bucket under another media type.
sed 's/Media Type = s3_dev/Media Type = s3/' "$dir/etc/more-storage.conf" >"$dir/etc/wrong-devices.conf"
sed 's/more-storage.conf/wrong-devices.conf/' "$dir/etc/storage.conf" >"$dir/etc/wrong.conf"
answer=$(cd "$dir/bin" && ./dozuzedevice -t -c "$dir/etc/wrong.conf" 2>&1) && fail "a bucket's device may have any media type"
[[ $answer == *"it needs the line: Media Type = s3_dev"* ]] || fail "the refusal of a media type doesn't say what is right: $answer"

storage_password=$(sed -n 's/^Storage {.*Password = "\([^"]*\)".*/\1/p' "$dir/etc/director.conf")
for type in ali_dev s3_dev; do
    echo "Storage { Name = $type; Address = 127.0.0.1; SD Port = $storage_port; Password = \"$storage_password\"
  Media Type = $type; Device = $type; Maximum Concurrent Jobs = 50 }
Pool { Name = $type; Pool Type = Backup; Storage = $type }"
done >"$dir/etc/more-director.conf"
cat >>"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Both; Include { Options { signature = SHA1; Base Job = pmugs1; Accurate = mcs }; File = "$tree"; Plugin = "sample:$work/items" } }
Job { Name = Both; Type = Backup; Agent Type = file_system; Client = client; FileSet = Both; Storage = storage
  Pool = Default; Messages = Standard }
Job { Name = OnBase; Type = Backup; Agent Type = file_system; Client = client; FileSet = Both; Storage = storage
  Pool = Default; Messages = Standard; Accurate = yes; Base = Both }
CONF
console reload
catalog "INSERT INTO User (Name, PassWord) VALUES ('anna', 'Secret 1')"
printf 'management_user=anna\nmanagement_password=Secret 1\n' >>"$dir/env"
job=Both
random_files "$work/items" 5 70000

# Names as they come, and data that fills several parts.
mkdir -p "$tree"/{"a b+c%20d",'$(x)',ümläut/日本,empty,x,'x;'}
echo in >"$tree/x;/in"
head -c 40000000 /dev/urandom >"$tree/large"
random_files "$tree/a b+c%20d" 50 100
for name in "a b+c%20d" 'back\slash' back/slash $'latin\xe4' $'line\nend' '?#&<>"'"'" '*'; do
    mkdir -p "$(dirname "$tree/x/$name")"
    echo "$name" >"$tree/x/$name"
done
: >"$tree/nothing"
mkdir "$tree/links"
for i in {1..9}; do # the data lies with one of the two names, the other one may come back first
    echo "$i" >"$tree/links/a$i"
    ln "$tree/links/a$i" "$tree/links/z$i"
done
ln -s large "$tree/soft"
entries "$tree" >"$work/saved"

last_restore() { catalog "SELECT COALESCE(MAX(JobId), 0) FROM Job WHERE Type = 'R'"; }

restore_names() { # JOBID LIST [STATUS]: into $work/back
    rm -rf "$work"/{back,target}
    local before
    before=$(last_restore)
    grep -q 'oper_status: 1' < <("$build/tests/tools/manage" "$dir" "RestoreReq { jobid: $1 resname: \"back\" srcclient: \"$client\" desclient: \"$client\"
        where: \"$work/back\" replace: \"always\" before_script: \"\" after_script: \"\" unit_name: \"$type\"
        restore_option: \"sample:$work/target\" restoreinfo: \"$2\" }") || fail "no restore of job $1"
    is_there() { (($(last_restore) > before)); }
    wait_until 60 "the restore of job $1" is_there
    [[ $(end_of_job "$(last_restore)") == "${3:-T}" ]] || fail "the restore of '$2' of job $1 didn't end with '${3:-T}'"
}

restore_tree() { # JOBID [STATUS]: everything that it has saved
    restore_names "$1" "*" "${2:-T}"
    expect_same "$work/saved" "$work/back$tree" "the tree from the $kind store"
    diff -r "$work/items" "$work/target" || fail "the plug-in's items from the $kind store differ"
}

not_there() { # JOBID WHAT
    (($(ask keys "$1$tree/large") == 0)) || fail "$2: the $kind store has an object that isn't whole"
}

must_fail() { # JOBID WHAT
    local status
    status=$(end_of_job "$1")
    [[ $status == [AfEe] ]] || fail "$2: the job ended with '$status'"
    not_there "$1" "$2"
}

# Starts a job and waits until a part of its large file is on the way to a store that never answers.
start_stuck_job() {
    ask trouble silence -1 "/large?partNumber" >/dev/null
    jobid=$(start_job "run job=$job level=Full pool=$type yes")
    sent() { (($(ask requests "$jobid$tree/large?partNumber") > 0)); }
    wait_until 60 "a part of job $jobid" sent
}

for kind in oss s3; do
    type=ali_dev
    [[ $kind == oss ]] || type=s3_dev
    ask page 3 >/dev/null
    ask trouble error 1 "?uploads" >/dev/null
    ask trouble error 1 "partNumber=2&" >/dev/null
    ask trouble cut 1 "/large?uploadId" >/dev/null
    backup Full "pool=$type"
    ask trouble short_range 1 "GET /backup/$jobid$tree/large" >/dev/null
    whole=$jobid
    restore_tree "$whole"

    # The data of all these links lie with other names. A name may hold a line break, and end in what separates others.
    restore_names "$whole" "$tree/links/z1;$tree/links/z2;$tree/x/line\\nend;$tree/x;/;"
    (cd "$work/back$tree" && find . -type f -print0 | sort -z | xargs -0 sha1sum) >"$work/found"
    (cd "$tree" && sha1sum "./links/z1" "./links/z2" $'./x/line\nend' "./x;/in") | diff - "$work/found" ||
        fail "some names from the $kind store"
    touch -r "$tree/x;" "$work/time"
    rm "$tree/x;/in"
    expect_ok "$(start_job "orarestore restoreclient=$client backupclient=$client storage=$type include=\"$tree/x;/in\"")" "the restore of one file"
    [[ $(<"$tree/x;/in") == in ]] || fail "one file from the $kind store"
    touch -r "$work/time" "$tree/x;"

    # One object that can't be read costs no other one, whichever comes last.
    ask trouble denied -1 "GET /backup/$whole$tree/x/?#" >/dev/null
    cp "$work/saved" "$work/all"
    sed -i '/x\/?#/d' "$work/saved"
    restore_tree "$whole" E
    mv "$work/all" "$work/saved"
    ask calm >/dev/null

    console "purge files jobid=$whole" >/dev/null
    restore_tree "$whole"

    ask trouble denied -1 "/large?partNumber=3&" >/dev/null
    must_fail "$(start_job "run job=$job level=Full pool=$type yes")" "a part that the store refuses"
    ask calm >/dev/null

    start_stuck_job
    restore_tree "$whole" # others use the bucket meanwhile
    console "cancel jobid=$jobid yes" >/dev/null
    must_fail "$jobid" "a cancel"

    victim=client
    [[ $kind == oss ]] || victim=storage
    start_stuck_job
    kill_daemon $victim
    must_fail "$jobid" "the $victim was killed"
    ask calm >/dev/null
    start_daemon $victim
done

# What a Full leaves to its base job lies among the objects of that one.
backup Base "pool=$type"
echo new >"$tree/new"
rm "$tree/x/back/slash" # in a folder that stays, whose own folder does so, too
let_changes_age
entries "$tree" >"$work/saved"
job=OnBase
backup Full "pool=$type"
(($(catalog "SELECT COUNT(*) FROM BaseFiles WHERE JobId = $jobid") > 50)) || fail "the Full saved what its base job has"
restore_tree "$jobid"

# An Incremental on a disk that stands on what lies in a bucket says so while something can be done about it.
warns() { (($(catalog "SELECT COUNT(*) FROM Log WHERE JobId = $jobid AND LogText LIKE '%which lies $1:%'") > 0)); }
backup Incremental
warns "in a bucket" || fail "nobody says that no restore reads a bucket and a disk at once"
backup Incremental "pool=$type"
warns "on Volumes" || fail "nor the other way round"

# A catalog that begins anew gives the same numbers again: what the bucket has under one stays.
kept=$(ask keys "$jobid/")
catalog "DELETE FROM Job WHERE JobId >= $jobid; ALTER TABLE Job AUTO_INCREMENT = $jobid"
[[ $(end_of_job "$(start_job "run job=Both level=Full pool=$type yes")") == [fE] ]] ||
    fail "a job took a number that the bucket knows"
(($(ask keys "$jobid/") == kept)) || fail "the objects of an older catalog aren't what they were"
grep -rqs "already holds a backup with the JobId $jobid" "$dir/log" || fail "nobody says whose objects are in the way"

# Every line of the application log was wanted.
grep -rqs "cloud_open(bucket_name = backup" "$dir/log" || fail "no application log"
for text in "$secret" "Signature=" "OSS $key_id:"; do
    found=$(grep -rlF "$text" "$dir"/{log,working} || true)
    [[ ! $found ]] || fail "$found: a secret, or what is made of it"
done
