#!/usr/bin/env bash
# The older build of the Oracle plug-in: the file daemon runs one script at a time, and jobs that begin meanwhile take part
# in it.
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
# There may be no user "oracle" here.
printf '#!/bin/sh\n[ "$*" = "- oracle" ] && exec /bin/sh\n' >"$work/commands/su"
chmod +x "$work"/{media/tools/ask_client,commands/su} "$home/bin/rman"
cat >"$dir/data/ora_scripts/Check_DB.sh" <<SCRIPT
read -r login
[ "\$login" = "sys/secret word@ORCL as sysdba" ] && [ "\$1" = "$home" ]
SCRIPT

cat >"$dir/etc/more-director.conf" <<'CONF'
FileSet { Name = Oracle; Include { Options { signature = SHA1 }; Plugin = "SbtLink:$0#ORCL#nightly#0-0-1-0-0-0-0-0-0-2-0-1-0" } }
Job { Name = Oracle; Type = Backup; Agent Type = oracle_rman; Client = client; FileSet = Oracle; Storage = storage
  Pool = Default; Messages = Standard; Maximum Concurrent Jobs = 10; Allow Duplicate Jobs = yes }
CONF
export STACK_ENV_client="PATH=$work/commands:$PATH"
start_system
cp "$dir/env" "$home/env"
! ask_client 2 "agenttype=O,msg=A\$ORCL\$$home\$sys\$wrong" || fail "an instance with a wrong login is taken"
ask_client 2 "agenttype=O,msg=A\$ORCL\$$home\$sys\$secret word" || fail "the instance isn't taken"
[[ $(ask_client 2 "agenttype=O,msg=L") == "ORCL&$home&sys&secret word&\$" ]] || fail "the list of instances"

expect_no_remains() { # WHAT
    wait_until 60 "the end of rman after $1" eval "! pgrep -f '^$home/bin/rman'"
    wait_until 60 "the end of the pipes after $1" eval "! find /tmp -maxdepth 1 -name 'dozuze_*_$$[0-9][0-9]_1_*' | grep ."
}

# Two jobs at once: what rman has saved is in one of them, or in a script of its own when the first was too fast.
first=$(start_job "run job=Oracle level=Full yes")
second=$(start_job "run job=Oracle level=Full yes")
expect_ok "$first" "the first job"
expect_ok "$second" "the second job"
expect_no_remains "a backup"
catalog "SELECT Name FROM File JOIN Path USING (PathId) JOIN Filename USING (FilenameId)
    WHERE JobId IN ($first, $second) AND Path = '/@SBTLINK/ORCL/' AND Name != '' ORDER BY Name" >"$work/saved"
cut -d ' ' -f 5 "$database/pieces" | sort -u | diff - "$work/saved" || fail "the jobs haven't saved what rman has"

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
! grep -rlF "secret word" "$dir/log" "$dir/working" || fail "the password stands in a log"
