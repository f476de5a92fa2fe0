#!/usr/bin/env bash
# What comes after a backup that is whole, a script that fails or hangs, a cancel, a missing folder: the backup counts, and a
# mail tells. And jobs that can't run: who waits for a mail about them gets it, and nobody waits for a lost disk for ever.
export STACK_DEVICES=1
source "$(dirname "$0")/functions.sh"
common='Type = Backup; Agent Type = file_system; FileSet = Listed; Storage = storage; Pool = Default; Accurate = yes
  Reschedule On Error = yes'
cat >"$dir/etc/more-director.conf" <<CONF
Job { Name = Night; Level = Incremental; Client = client; $common; Messages = Mailed; Reschedule Interval = 1
  Run After Job = "$work/after director"; Client Run After Job = "$work/after client"; Write Bootstrap = "$work/bootstraps/%n"
  Run Script { Runs When = After; Runs On Client = no; Fail Job On Error = no; Command = "/bin/false" }
  Run Script { Runs When = After; Runs On Client = yes; Fail Job On Error = no; Command = "/bin/false" } }
Messages { Name = Mailed; append = "$dir/log/director.log" = all, !skipped, !saved
  Mail Command = "$work/mail %n"; Mail On Error = root = all, !skipped, !saved }
Client { Name = away; Address = 127.0.0.1; FD Port = 1; Password = none; Catalog = Catalog }
Job { Name = Away; Level = Full; Client = away; $common; Messages = Mailed; Max Run Sched Time = 1 hour }
Job { Name = Waits; Level = Full; Client = client; $common; Messages = Standard }
Job { Name = WaitsBehind; Level = Full; Client = client; $common; Messages = Standard; Max Wait Time = 3 }
CONF
cat >"$work/after" <<SCRIPT
#!/bin/sh
case \$(cat $work/\$1) in
fails) exit 1 ;;
hangs) echo "\$1 hangs"; until [ -e $work/go-on ]; do sleep 0.1; done; touch $work/\$1.ended; echo "\$1 ends" ;;
esac
SCRIPT
printf '#!/bin/sh\ncat >%s/$1.$$.new && mv %s/$1.$$.new %s/$1.$$.mail\n' "$work" "$work" "$work" >"$work/mail"
chmod +x "$work/after" "$work/mail"
mkdir "$work/bootstraps"
start_system
log=$dir/log/director.log

mailed() { cat "$work/$1".*.mail 2>/dev/null | grep -q "$2"; }
begin_night() { # DIRECTOR'S-SCRIPT CLIENT'S-SCRIPT
    rm -f "$work"/*.mail "$work"/*.ended "$work/go-on"
    echo "$1" >"$work/director"
    echo "$2" >"$work/client"
    mktemp "$tree/XXXXXX" >/dev/null
    entries "$tree" >"$work/saved"
    id=$(start_job "run job=Night yes")
}
expect_saved() { # WHAT
    restore "select current"
    expect_same "$work/saved" "$restored$tree" "the newest state after $1"
}
end_night() { # WHAT TEXT-OF-THE-MAIL
    local status
    status=$(end_of_job "$id")
    [[ $status == W ]] || fail "a backup with $1 ended with '$status'"
    wait_until 60 "the mail about $1" mailed Night "$2"
    expect_saved "$1"
}
hangs() { [[ $(grep -c "JobId $id: .*: $1 hangs" "$log") == 1 ]]; }
scripts_go_on() {
    touch "$work/go-on"
    wait_until 60 "the end of both scripts" test -e "$work/client.ended" -a -e "$work/director.ended"
}

begin_night ends ends
expect_ok "$id" "a backup whose scripts are good or may fail"
(($(grep -c "JobId $id: Warning: Runscript: .*AfterJob returned non-zero status=1" "$log") == 2)) || fail "the log hides a script that has failed"
begin_night fails ends
end_night "a script that fails" "AfterJob returned non-zero status=1"
begin_night ends fails
end_night "a client's script that fails" "ClientAfterJob returned non-zero status=1"

# Both scripts hang, one behind the other. The backup is there meanwhile, and a cancel leaves it and them.
begin_night hangs hangs
for script in client director; do
    wait_until 60 "the $script's script" hangs $script
    expect_saved "the backup whose $script's script still runs"
    console "cancel jobid=$id" >/dev/null
done
end_night "scripts that hang" "Runscript: AfterJob still runs"
scripts_go_on
sed -i 's/Reschedule Interval = 1$/&; Max Run Time = 20/' "$dir/etc/more-director.conf"
console reload >/dev/null
begin_night hangs hangs
end_night "scripts that hang for longer than the job may" "Max run time exceeded"
scripts_go_on

rm -r "$work/bootstraps"
begin_night ends ends
end_night "no folder for its bootstrap file" "Could not open WriteBootstrap file"
! grep "Rescheduled Job Night" "$log" || fail "a good backup was made again"

# The next try is due in half an hour, but the director doesn't live to see it.
id=$(start_job "run job=Away yes")
wait_until 120 "the mail about a client that is away" mailed Away "Rescheduled Job Away"
kill_daemon director
start_daemon director
grep -q "so they have failed: Away (JobId $id)" "$log" || fail "nobody is told that the next try won't come"
[[ $(catalog "SELECT JobStatus FROM Job WHERE JobId=$id") == f ]] || fail "a client that is away didn't fail the job"

# Without the disk of the volumes one job asks for it, and the other one waits behind that.
mv "$volumes" "$volumes.away"
first=$(start_job "run job=Waits yes")
waits() { console "status storage=storage" | grep -qi "waiting for"; }
wait_until 60 "the job that asks for the disk" grep -q "JobId $first: .*\(mount\|label\)" "$log"
second=$(start_job "run job=WaitsBehind yes")
[[ $(end_of_job "$second") == A ]] || fail "the job behind the one that waits wasn't ended by its limit"
grep -q "JobId $second: Fatal error: Max wait time exceeded" "$log" || fail "its reason is missing"
mv "$volumes.away" "$volumes"
console "cancel jobid=$first" >/dev/null
