#!/usr/bin/env bash
# A plug-in beside ordinary files in the whole system: its items come back, a deleted file stays deleted, a failure of the
# plug-in fails the job, and the console can ask about the host.
source "$(dirname "$0")/functions.sh"
mkdir -p "$dir/plugins" "$work/items" "$work/target"
cp "$build/tests/plugins/filed/sample-plugin.so" "$dir/plugins/"
cp "$build/tests/plugins/filed/sample-plugin.so" "$dir/plugins/mysql-plugin.so" # for one that the console may ask
cat >"$dir/etc/more-director.conf" <<CONF
FileSet { Name = Both; Include { Options { signature = SHA1; compression = GZIP }; File = "$tree"; Plugin = "sample:$work/items" } }
FileSet { Name = Ill; Include { File = "$tree"; Plugin = "sample:$work/items:read" } }
Job { Name = Both; Type = Backup; Agent Type = file_system; Client = client; FileSet = Both; Storage = storage
  Pool = Default; Messages = Standard; Accurate = yes }
Job { Name = Ill; Type = Backup; Agent Type = file_system; Client = client; FileSet = Ill; Storage = storage
  Pool = Default; Messages = Standard }
CONF
start_system
random_files "$work/items" 5 70000
random_files "$tree" 3 1000

job=Both
backup Full
full=$jobid
rm "$tree/1"
entries "$tree" >"$work/state"
printf 'new\n' >"$work/items/5"
backup Incremental

# What was deleted is marked as such, and only that.
deleted=$(catalog "SELECT CONCAT(Path, Name) FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
    WHERE JobId = $jobid AND FileIndex = 0")
[[ $deleted == "$tree/1" ]] || fail "deleted files in the catalog: $deleted"

for id in "$full" "$jobid"; do
    expect_ok "$(start_plugin_restore "$id" "sample:$work/target" "$work/files$id")" "the restore of $id"
    [[ $id == "$full" ]] && rm "$work/target/0" # it comes back with the next one
done
diff -r "$work/items" "$work/target" || fail "the plug-in's items differ"
for fault in create open last; do
    id=$(start_plugin_restore "$jobid" "sample:$work/target:$fault")
    [[ $(end_of_job "$id") == E ]] || fail "a restore of which the plug-in reports an error ($fault) ended well"
done
restore "jobid=$jobid,$full"
expect_same "$work/state" "$restored$tree" "the folder"

id=$(start_job "run job=Ill yes")
[[ $(end_of_job "$id") == [fE] ]] || fail "a job whose plug-in failed isn't shown as failed"
# The director gives up a failed job's file records, so only its report tells what was saved.
grep -q "JobId $id: .*Client Server Files Written: 11" "$dir/log/director.log" || fail "the other items of a failed job are missing"
backup Incremental

[[ $(ask_client 1) == "clientinfo hostname=\"$(uname -n)\" osinfo=\"Linux "* ]] || fail "no client information"
[[ $(ask_client 2 "agenttype=F,msg=") == '{"fileinfo":"/","ostype":1}' ]] || fail "where the browsing begins"
[[ $(ask_client 2 "agenttype=M,msg=two words") == $'two\nwords' ]] || fail "the plug-in's answers"
! ask_client 2 "agenttype=M,msg=refuse" 2>"$work/reason" || fail "a refused request counts as served"
grep -q "browse failed" "$work/reason" || fail "a refusal doesn't tell why"
echo 'odd=a"b\c' >>"$dir/env" # a password stays in the file, and is a JSON text in the request
[[ $(ask_client 2 'agenttype=M,msg="@odd@":@odd@:@none@') == '"a\"b\\c":a"b\c:@none@' ]] || fail "a request with a password"
! ask_client 2 "agenttype=F,msg=$work/nothing here" || fail "a folder that isn't there can be listed"
