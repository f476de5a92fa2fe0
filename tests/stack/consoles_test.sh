#!/usr/bin/env bash
# Consoles that may do little, and consoles that behave badly: the first see and restore nothing but their own, and no
# job and no other console notices the second.
source "$(dirname "$0")/functions.sh"
cat >"$dir/etc/more-director.conf" <<'CONF'
Job { Name = Payroll; Type = Backup; Agent Type = file_system; Level = Full; Client = client; FileSet = Listed; Storage = storage
  Pool = Default; Messages = Standard }
FileSet { Name = Wages; Include { Options { signature = SHA1 }; File = /etc/passwd } }
Console { Name = helpdesk; Password = helpful; Command ACL = list, restore, run, wait, estimate, .bvfs_lsfiles; Job ACL = Backup, Restore
  Client ACL = client; Storage ACL = storage; Pool ACL = Default; FileSet ACL = Listed; Catalog ACL = *all*; Where ACL = *all* }
CONF
start_system
mkdir "$work/helpdesk"
sed 's/^console_password=.*/console_password=helpful\nconsole_name=helpdesk/' "$dir/env" >"$work/helpdesk/env"
helpdesk() { timeout 60 "$build/tests/tools/console" "$work/helpdesk" "$@"; }

for ((i = 0; i < 2000; i++)); do printf '%s\n' "$i" >"$tree/a file with a rather long name $i"; done
backup Full
entries "$tree" >"$work/saved"
printf 'all salaries\n' >"$tree/salaries"
own=$jobid
job=Payroll backup Full
payroll=$jobid
wages=$(start_job "run job=Backup fileset=Wages level=Full yes")
expect_ok "$wages" "the backup of another file set"
console "restore client=client jobid=$payroll all done bootstrap=$work/payroll.bsr" no >/dev/null
[[ -s $work/payroll.bsr ]] || fail "there is no bootstrap file"
cp "$work/payroll.bsr" "$work/before"

for attempt in "restore client=client jobid=$payroll all done yes" "restore client=client file=$tree/salaries yes" \
    "restore client=client jobid=$own all done yes bootstrap=$work/payroll.bsr" "run job=Payroll yes" \
    "run job=Restore bootstrap=$work/payroll.bsr yes" "run job=Restore jobid=$payroll yes" "estimate job=Payroll listing" \
    "restore client=client jobid=$wages all done yes" "restore client=client file=/etc/passwd yes" \
    "list files jobid=$wages" ".bvfs_lsfiles path=/etc/ jobid=$wages" \
    "list jobid=$payroll" "list files jobid=$payroll" "list joblog jobid=$payroll" "list jobs" "list files ujobid=Payroll" \
    "query" "messages" "status director" ".sql query=\"select * from Job\""; do
    answer=$(helpdesk "$attempt")
    [[ $answer != *"Job queued"* && $answer != *@(salaries|passwd)[$' \n']* && $answer != *"| Payroll"* ]] ||
        fail "$attempt: $answer"
done
cmp "$work/before" "$work/payroll.bsr" || fail "a limited console has changed a file"
restoring=$(helpdesk "restore client=client jobid=$own all done yes where=$work/own" | sed -n 's/^.*Job queued\. JobId=//p')
expect_ok "$restoring" "the restore by a limited console"
expect_same "$work/saved" "$work/own$tree" "what a limited console has restored"

# Some say nothing or rubbish, one is killed in a dialogue, and one asks for much and reads nothing of it.
exec {silent}<>"/dev/tcp/127.0.0.1/$console_port" {rubbish}<>"/dev/tcp/127.0.0.1/$console_port"
printf 'GET / HTTP/1.0\r\n\r\n' >&"$rubbish"
mkfifo "$work/typed"
"$build/tests/tools/console" "$dir" <"$work/typed" >"$work/shown" &
leaving=$!
exec {typed}>"$work/typed"
echo "restore client=client fileset=Listed select" >&"$typed"
wait_until 60 "the selection of files" grep -q 'cwd is: /' "$work/shown"
kill -KILL "$leaving"
mkfifo "$work/unread"
exec {unread}<>"$work/unread"
"$build/tests/tools/console" "$dir" ".sql query=\"select repeat('x', 1000) from File, File other limit 100000\"" >&"$unread" &
stopped=$!
clean_up() { kill -KILL "$stopped" 2>/dev/null || true; }
head -c 1000 <&"$unread" >/dev/null

backup Incremental
console reload "status director" "list files jobid=$own" >"$work/shown"
grep -q 'a file with a rather long name 1999' "$work/shown" || fail "no list beside a console that doesn't read"
restore "fileset=Listed select current"
left_alone() { (($(console "status director" | grep -c "Console connected") == 3)); } # this one, and two that are silent
wait_until 60 "the end of the other consoles" left_alone
