#!/usr/bin/env bash
# What the rarer settings of a policy do, which only the console's own tables hold: patterns, scripts, limits, parallel runs,
# another try after an error, and the system's own backup.
source "$(dirname "$0")/functions.sh"
source "$(dirname "$0")/managed_functions.sh"
mkdir "$tree"/{cache,keep}
touch "$tree"/{a.log,b.txt,keep/c.log,cache/d.txt}
start_managed_system

cat >"$work/script" <<END
#!/bin/sh
echo "\$#:\$*" >>$work/ran
[ "\$1" != fail ] || [ -e $work/failed ] || { touch $work/failed; exit 1; }
END
chmod +x "$work/script"
printf '%s\n' "backup_script = $work/script" "backup_include = $dir/etc;$dir/scripts" >"$dir/etc/sysbackup.conf"

rows=()
row() { # NAME COLUMN=VALUE,... [AGENT INCLUDE]
    rows+=("INSERT INTO BackupPolicy SET UserId=1, Name='$1', Enabled=1, Type='B', AgentType='${3:-F}', Level='F', Client='host',
        Include='${4:-$tree}', Exclude='', Pool='pool', StorageUnit='unit', Priority=10, $2;")
}
row wild "Wild='0-0-*.log', Compression=1"
row folders "Wild='0-1-*/cache;0-2-*/a.log'"
row regex "Regex='0-0-\\\\.log\$;0-1-/cache\$'"
row scripts "RunBeforeScript='$work/script one two', RunAfterScript='\"$work/script three\"'"
row again "RunBeforeScript='$work/script fail', RescheduleTimes=1, RescheduleInterval=1"
row exact "Accurate=1"
row limits "ExternValue='365-100-0'"
row channels "ExternValue=''" O 'a$x#y#z#1-1-1-1-1-1-1-1-1-3-2-1-1-1'
row streams "ExternValue='0-0-0-2'" v x
catalog "${rows[*]} INSERT INTO SysConfig (param_key, param_value) VALUES ('SysBackupEnable', '1'), ('SysBackupPool', 'pool'),
    ('SysBackupUnit', 'unit'), ('SysBackupTime', 'type=3 level=F time=22:00 info=')"
answers 0 "a reload" 'ResReloadConfigReq { restype: RES_POLICY resname: "" }'

ended() { (($(catalog "SELECT COUNT(*) FROM Job WHERE Name='$policy' AND JobStatus='T'") == 1)); }
saves() { # POLICY FILE ...
    policy=$1
    shift
    answers 0 "a run of $policy" "RunBackupPolicyReq { backuppolicyname: \"$policy\" level: 70 }"
    wait_until 100 "the good end of $policy" ended
    local saved
    saved=$(catalog "SELECT CONCAT(Path, Filename.Name) FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId) JOIN Job
        USING (JobId) WHERE Job.Name='$policy' AND Filename.Name<>''" | sed "s|^$tree/||" | sort | xargs)
    [[ $saved == "$*" ]] || fail "$policy has saved $saved"
}
saves wild b.txt cache/d.txt
saves folders b.txt keep/c.log
saves regex b.txt
saves scripts a.log b.txt cache/d.txt keep/c.log
[[ $(<"$work/ran") == $'2:one two\n1:three' ]] || fail "the scripts have got: $(<"$work/ran")"
saves again a.log b.txt cache/d.txt keep/c.log
saves exact a.log b.txt cache/d.txt keep/c.log
rm "$tree/b.txt"
answers 0 "an Incremental" 'RunBackupPolicyReq { backuppolicyname: "exact" level: 73 }'
is_missed() { (($(catalog "SELECT COUNT(*) FROM File JOIN Job USING (JobId) WHERE Job.Name='exact' AND FileIndex=0") == 1)); }
wait_until 100 "the backup that notes a deleted file" is_missed

show=$(console "show jobs")
lines_of() { sed -n "/^Job: name=$1 /,/^Job: /p" <<<"$show" | grep -c -- "$2" || true; }
(($(lines_of limits MaximumBandwidth=100000000) == 1)) || fail "no limit: $show"
(($(lines_of channels "Run=channels level=%l") == 2)) || fail "not three channels: $show"
(($(lines_of streams "Run=streams level=%l") == 1)) || fail "not two streams: $show"
show=$(console "show filesets")
for folder in etc scripts; do
    grep -qE "^ +I $dir/$folder\$" <<<"$show" || fail "the system's own backup leaves out $folder: $show"
done
