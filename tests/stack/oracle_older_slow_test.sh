#!/usr/bin/env bash
# The older build of the Oracle plug-in: the file daemon runs one script at a time. Jobs that begin meanwhile take part in it,
# but wait when they are to save another instance.
source "$(dirname "$0")/functions.sh"
[[ -x $build/tests/standin/rman ]] || exit 77
home=$work/oracle
database=$home/oradata/ORCL
mkdir -p "$home"/{bin,lib} "$database"/{database,archive,spfile,controlfile} "$dir"/{plugins,data/ora_scripts}
cp "$build/agents/older/SbtLink-plugin.so" "$dir/plugins/"
touch "$home/lib/libobk.so"
echo "$$00" >"$database/sets" # the pieces are numbered on from here: /tmp is shared with others
random_files "$database/database" 6 400000
random_files "$database/spfile" 2 5
cp -r "$database" "$home/oradata/TEST"

# The media library of that time knows no JobId: channels have no parameters, announcements only the piece.
mkdir -p "$work/media"/{standin,tools} "$work/commands"
cp "$build/tests/standin/rman" "$work/media/standin/"
cat >"$work/media/tools/ask_client" <<SCRIPT
#!/bin/bash
exec "$build/tests/tools/ask_client" "\$1" "\$2" "\${3/P\\\$0\\\$/P\\\$}"
SCRIPT
cat >"$home/bin/rman" <<SCRIPT
#!/bin/bash
sed "s/'sbt_tape';/'sbt_tape' PARMS='ENV=(JOBID=0)';/" | "$home/bin/rman.real" "\$@"
SCRIPT
ln -s "$work/media/standin/rman" "$home/bin/rman.real"
# There may be no user "oracle" here. Its login takes as long as the file "slow" is there, and keeps nothing of the environment.
cat >"$work/commands/su" <<SCRIPT
#!/bin/sh
while [ -e "$work/slow" ]; do sleep 0.1; done
[ "\$*" = "- oracle" ] && exec env -u ORACLE_HOME -u ORACLE_SID /bin/sh
SCRIPT
chmod +x "$work"/{media/tools/ask_client,commands/su} "$home/bin/rman"
cat >"$dir/data/ora_scripts/Check_DB.sh" <<SCRIPT
read -r login
case "\$login" in "sys/secret & word@ORCL as sysdba" | "sys/secret & word@TEST as sysdba") [ "\$1" = "$home" ] ;; *) exit 1 ;; esac
SCRIPT

cat >"$dir/etc/more-director.conf" <<'CONF'
FileSet { Name = Oracle; Include { Options { signature = SHA1 }; Plugin = "SbtLink:$0#ORCL#nightly#0-0-1-0-0-0-0-0-0-2-0-1-0" } }
FileSet { Name = Test; Include { Options { signature = SHA1 }; Plugin = "SbtLink:$0#TEST#nightly#0-0-1-0-0-0-0-0-0-2-0-1-0" } }
Job { Name = Oracle; Type = Backup; Agent Type = oracle_rman; Client = client; FileSet = Oracle; Storage = storage
  Pool = Default; Messages = Standard; Maximum Concurrent Jobs = 10; Allow Duplicate Jobs = yes }
Job { Name = Test; Type = Backup; Agent Type = oracle_rman; Client = client; FileSet = Test; Storage = storage
  Pool = Default; Messages = Standard }
CONF
export STACK_ENV_client="PATH=$work/commands:$PATH"
start_system
cp "$dir/env" "$home/env"
! ask_client 2 "agenttype=O,msg=A\$ORCL\$$home\$sys\$wrong" || fail "an instance with a wrong login is taken"
ask_client 2 "agenttype=O,msg=A\$ORCL\$$home\$sys\$secret & word" || fail "the instance isn't taken"
[[ $(ask_client 2 "agenttype=O,msg=L") == "ORCL&$home&sys&secret & word&\$" ]] || fail "the list of instances"
ask_client 2 "agenttype=O,msg=A\$TEST\$$home\$sys\$secret & word" || fail "the other instance isn't taken"
kill_daemon client
start_daemon client # which knows them from its file

expect_no_remains() { # WHAT
    wait_until 60 "the end of rman after $1" eval "! pgrep -f '^$home/bin/rman'"
    wait_until 60 "the end of the pipes after $1" eval "! find /tmp -maxdepth 1 -name 'dozuze_*_$$[0-9][0-9]_1_*' | grep ."
}

expect_pieces() { # INSTANCE JOBID,...
    catalog "SELECT Name FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
        WHERE JobId IN ($2) AND Path = '/@SBTLINK/$1/' AND Name != '' ORDER BY Name" >"$work/saved"
    cut -d ' ' -f 5 "$home/oradata/$1/pieces" | sort -u | diff - "$work/saved" || fail "the jobs haven't saved what rman has of $1"
}

# Jobs at once: what rman has saved of an instance is in one of its own.
touch "$work/slow"
first=$(start_job "run job=Oracle level=Full yes")
wait_until 300 "the script" grep -q "JobId $first: .*Start Rman Backup Script" "$dir/log/director.log"
second=$(start_job "run job=Oracle level=Full yes")
other=$(start_job "run job=Test level=Full yes")
wait_until 300 "the other instance's turn" grep -q "JobId $other: .*this one waits" "$dir/log/director.log"
rm "$work/slow"
expect_ok "$first" "the first job"
expect_ok "$second" "the second job"
expect_ok "$other" "the other instance's job"
expect_no_remains "a backup"
expect_pieces ORCL "$first,$second"
expect_pieces TEST "$other"

for fault in "cut 2" "die 1" "exit 3"; do
    echo "$fault" >"$home/faults"
    first=$(start_job "run job=Oracle level=Full yes")
    [[ $(end_of_job "$first") == [fE] ]] || fail "the job counts in spite of '$fault'"
    expect_no_remains "'$fault'"
done
echo "hang 1" >"$home/faults"
first=$(start_job "run job=Oracle level=Full yes")
wait_until 300 "the first piece" pgrep -f "^$home/bin/rman.real"
console "cancel jobid=$first yes" >/dev/null
[[ $(end_of_job "$first") == A ]] || fail "the job isn't shown as cancelled"
expect_no_remains "a cancel"
rm "$home/faults"
expect_ok "$(start_job "run job=Oracle level=Full yes")" "the job after all this"
! grep -rlF "secret & word" "$dir/log" "$dir/working" || fail "the password stands in a log"
